// The internal PHYs of the embedded variants, the sideband to them, and the board's constants.
// A PHY takes its settings over when it is restarted, and keeps them through a reset of the MAC.
#include <map>
#include <optional>
#include <utility>

#include "machine/models/lorvex/embedded.h"
#include "machine/models/lorvex/embedded_model.h"

namespace lorvex_model {
namespace {

// Models PHY registers that are reached indirectly, and derives from them the speeds that a port
// offers. The sideband registers, the firmware command and the functions for tests mostly meet in
// Load and Save, which first let Route find the port that owns an address. Save stores a setting,
// but Offered follows only when a write counts as a restart; Link then compares Offered with the
// far end. An access by registers starts with the address, and data to be written has to follow
// before the driver has read the control register as done.
constexpr uint16_t DEVICE_WITH_KX4 = 0x71C1;
constexpr uint16_t DEVICE_WITH_NATIVE_SFP = 0x7202;

// ---- Registers of the MAC

constexpr uint32_t SIDEBAND_CONTROL = 0x11144;
constexpr BITS TARGET = {31, 28};
constexpr BITS ADDRESS = {27, 0};
constexpr uint32_t BUSY = Bit(31);
// Comes to 0x05A40000.
constexpr uint32_t FAILED = BITS{27, 20}.With(0x5A) | Bit(18);
constexpr uint32_t SIDEBAND_DATA = 0x11148;

constexpr uint32_t FUSES = 0x11158;
constexpr uint32_t BOARD_SELECTION = 0x11178;
constexpr BITS SELECTED_PHY = {7, 3};
constexpr uint32_t SELECTS_PHY = Bit(1);

constexpr uint32_t LINKS = 0x42A4;
constexpr uint32_t LINKS_NEGOTIATED = Bit(31);
constexpr uint32_t BACKPLANE_PARTNER = 0x42B0;
constexpr BITS BACKPLANE_PAUSE = {11, 10};

// ---- Sideband addresses, as on port 0

constexpr uint32_t PORT_RANGE = 0x4000;
constexpr uint32_t STATUS = 0x4200;
constexpr uint32_t STATUS_NEGOTIATED = Bit(28);
constexpr uint32_t LINK_CONTROL = 0x420C;
constexpr uint32_t RESTART = Bit(31);  // also in MODE and KX4_CONTROL
constexpr uint32_t NEGOTIATES = Bit(29);
constexpr uint32_t OFFERS_10G = Bit(18);
constexpr uint32_t OFFERS_1G = Bit(16);
constexpr BITS FORCED_SPEED = {10, 8};
constexpr uint32_t PARTNER = 0x436C;
constexpr uint32_t MODE = 0x5054;
constexpr BITS MODE_SPEED = {30, 28};
constexpr uint32_t FIBER_PARTNER = 0x591C;
constexpr BITS FIBER_PAUSE = {3, 2};

constexpr uint32_t KX4_TARGET = 2;
constexpr uint32_t KX4_CONTROL = 0x4C;
constexpr uint32_t KX4_OFFERS_10G = Bit(17);

// ---- The firmware's command

constexpr BYTES IS_WRITE = {5, 1};
constexpr BYTES COMMAND_ADDRESS = {6, 2};
constexpr BYTES COMMAND_VALUE = {10, 4};
constexpr BYTES REPLY_VALUE = {4, 4};

constexpr uint64_t kAccessUs = 5;

constexpr std::pair<uint16_t, uint32_t> kBoardSelections[] = {
    {0x7200, 0x0000'0500},
    {0x7201, 0x0000'0500},
    {0x7202, 0x2000'0001},
    {0x15CE, 0x2900'20FB},
};

struct PLACE {
    uint32_t Target;
    uint32_t Address;
    auto operator<=>(const PLACE&) const = default;
};

struct INTERNAL_PHY {
    std::map<PLACE, uint32_t> Registers;
    // A copy made at the last restart, so settings written since then do not affect the link yet.
    std::vector<uint32_t> Offered;  // Mb/s, from the fastest down
    uint32_t Restarts = 0;
};

struct SIDEBAND {
    std::optional<PLACE> Open;  // from the address until the driver has seen the end
    uint64_t DoneAt = 0;
    bool Fails = false;
    uint32_t AccessesToFailure = 0;
    // Stays set until LorvexModelFailSidebandAccess hands it out.
    bool Failed = false;
};

INTERNAL_PHY& InternalPhyOf(FUNCTION& function) { return function.State.Of<INTERNAL_PHY>(); }
SIDEBAND& SidebandOf(FUNCTION& function) { return function.State.Of<SIDEBAND>(); }

// The port that owns the place, which becomes the same place of port 0. What lies in the range of
// no port is the asker's own.
FUNCTION& Route(FUNCTION& function, PLACE& place) {
    for (FUNCTION* port : function.Controller->Functions) {
        // Port n has the addresses from 0x4000 * (n + 1): 0x8200 belongs to port 1 and becomes
        // 0x4200.
        if (place.Target == 0 && place.Address / PORT_RANGE == port->Number + 1) {
            place.Address -= PORT_RANGE * port->Number;
            return *port;
        }
    }
    return function;
}

// Link takes the first speed that fits, so the faster one has to come first.
std::vector<uint32_t> Advertised(bool fast, bool slow) {
    std::vector<uint32_t> speeds;
    if (fast) speeds.push_back(10'000);
    if (slow) speeds.push_back(1'000);
    return speeds;
}

// Works on the stored registers, so Save has to store a value before it calls this. A forced speed
// that is not known here gives an empty list and with it no link.
std::vector<uint32_t> SpeedsAsSet(FUNCTION& function) {
    auto& registers = InternalPhyOf(function).Registers;
    if (DeviceIdOf(function) == DEVICE_WITH_KX4) {
        const uint32_t control = registers[{KX4_TARGET, KX4_CONTROL}];
        if (control & NEGOTIATES) return Advertised(control & KX4_OFFERS_10G, control & OFFERS_1G);
        return FORCED_SPEED.Of(control) == 7 ? std::vector{2'500u} : std::vector<uint32_t>{};
    }
    if (DeviceIdOf(function) == DEVICE_WITH_NATIVE_SFP) {
        const uint32_t mode = MODE_SPEED.Of(registers[{0, MODE}]);
        return Advertised(mode == 3, mode == 2);
    }
    const uint32_t control = registers[{0, LINK_CONTROL}];
    if (control & NEGOTIATES) return Advertised(control & OFFERS_10G, control & OFFERS_1G);
    return Advertised(FORCED_SPEED.Of(control) == 4, FORCED_SPEED.Of(control) == 2);
}

uint32_t Link(FUNCTION& function) {
    if (MediaOf(function) == MEDIA::SFP && !HasModule(function)) return 0;
    // If 10'000 and 1'000 are offered and the far end has only 1'000, the result is 1'000. 0 means
    // no link.
    for (const uint32_t speed : InternalPhyOf(function).Offered) {
        if (FarEndOf(function).Speeds.contains(speed)) return speed;
    }
    return 0;
}

// place is a copy, so the caller does not see what Route makes of it. Status and partner registers
// are derived from the MAC's at each read, whatever was saved there; other places give 0 until
// they are written.
uint32_t Load(FUNCTION& function, PLACE place) {
    FUNCTION& port = Route(function, place);
    if (place == PLACE{0, STATUS}) {
        return ReadRegister(port, LINKS) & LINKS_NEGOTIATED ? STATUS_NEGOTIATED : 0;
    }
    if (place == PLACE{0, PARTNER} || place == PLACE{0, FIBER_PARTNER}) {
        // Pause bits of 0x400 in the MAC's register stay 0x400 in PARTNER and become 0x4 in
        // FIBER_PARTNER.
        const uint32_t pause = BACKPLANE_PAUSE.Of(ReadRegister(port, BACKPLANE_PARTNER));
        return (place.Address == PARTNER ? BACKPLANE_PAUSE : FIBER_PAUSE).With(pause);
    }
    return InternalPhyOf(port).Registers[place];
}

// On a V345A only the restart bit of the mode register counts; a KX4 PHY needs none.
void Save(FUNCTION& function, PLACE place, uint32_t value) {
    FUNCTION& port = Route(function, place);
    INTERNAL_PHY& phy = InternalPhyOf(port);
    const bool kx4 = place == PLACE{KX4_TARGET, KX4_CONTROL};
    const bool has_restart_bit = kx4 || place == PLACE{0, LINK_CONTROL} || place == PLACE{0, MODE};
    // The restart bit is dropped, so a driver that polls it finds the restart finished at once.
    phy.Registers[place] = has_restart_bit ? value & ~RESTART : value;
    if (kx4 ||
        (place == PLACE{0, TypeOf(port) == V345A ? MODE : LINK_CONTROL} && (value & RESTART))) {
        phy.Offered = SpeedsAsSet(port);
        phy.Restarts++;
    }
}

bool AccessFails(SIDEBAND& sideband) {
    // 0 means that no failure is due, and 1 makes this very access fail. Accesses by register and
    // by firmware command use up the same count.
    if (sideband.AccessesToFailure == 0 || --sideband.AccessesToFailure != 0) return false;
    return sideband.Failed = true;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    SIDEBAND& sideband = SidebandOf(function);
    sideband.Open = {TARGET.Of(value), ADDRESS.Of(value)};
    sideband.DoneAt = MachineTime() + kAccessUs;
    sideband.Fails = AccessFails(sideband);
    // Loaded at once for reads and writes alike, since the address does not tell which is meant.
    // After a failure the data register keeps its old value.
    if (!sideband.Fails) Cell(function, SIDEBAND_DATA) = Load(function, *sideband.Open);
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    SIDEBAND& sideband = SidebandOf(function);
    if (MachineTime() < sideband.DoneAt) return BUSY;
    // From here on, data that is written goes no further than the data register. While BUSY is
    // returned the access stays open.
    sideband.Open.reset();
    return sideband.Fails ? FAILED : 0;
}

void WriteData(FUNCTION& function, uint32_t offset, uint32_t value) {
    const SIDEBAND& sideband = SidebandOf(function);
    Cell(function, offset) = value;
    if (sideband.Open && !sideband.Fails) Save(function, *sideband.Open, value);
}

uint16_t AccessForDriver(FUNCTION& function, COMMAND& command) {
    FUNCTION* port = PortNamedBy(function, command);
    // AccessFails comes last, so a malformed command does not use up the count. The count is that
    // of the asking port, not of the named one.
    if (GetBigEndian(command, COMMAND_LENGTH) != 10 || port == nullptr ||
        AccessFails(SidebandOf(function))) {
        return REPLY_REFUSED;
    }
    // Route still goes by the address, so the named port matters only for addresses that are in no
    // port's range.
    const PLACE place = {0, GetBigEndian(command, COMMAND_ADDRESS)};
    if (GetBigEndian(command, IS_WRITE) != 0) {
        Save(*port, place, GetBigEndian(command, COMMAND_VALUE));
    } else {
        // Put gets the value with its bytes reversed, as the reply is big-endian like the command.
        Put(command.Bytes, REPLY_VALUE, __builtin_bswap32(Load(*port, place)));
        command.ReplyLength = REPLY_VALUE.Size;
    }
    return REPLY_GOOD;
}

uint32_t ReadBoardSelection(FUNCTION& function, uint32_t offset) {
    for (const auto& [device_id, selection] : kBoardSelections) {
        if (device_id == DeviceIdOf(function)) return selection;
    }
    // Address 0 stands for no selected PHY; address 2 gives 2 << 3 | 2 = 0x12.
    const uint32_t address = PhyOf(function).Address;
    return address != 0 ? SELECTED_PHY.With(address) | SELECTS_PHY : 0;
}

bool Create(FUNCTION& function) {
    const MEDIA media = MediaOf(function);
    if (media == MEDIA::SFP || media == MEDIA::BACKPLANE) PortOf(function).Link = Link;
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // Settings and offered speeds outlast the other kinds of reset. Restarts is not set back even
    // here, so tests should compare counts and not expect 0.
    if (kind != RESET::POWER) return;
    INTERNAL_PHY& phy = InternalPhyOf(function);
    phy.Registers = {
        {{0, LINK_CONTROL}, NEGOTIATES | OFFERS_10G | OFFERS_1G},
        {{0, MODE}, MODE_SPEED.With(3)},
        {{KX4_TARGET, KX4_CONTROL}, NEGOTIATES | KX4_OFFERS_10G | OFFERS_1G},
    };
    // Without this the defaults would not count until a first restart.
    phy.Offered = SpeedsAsSet(function);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SIDEBAND_CONTROL, .Read = ReadControl, .Write = WriteControl},
    {.Offset = SIDEBAND_DATA, .Write = WriteData},
    {.Offset = FUSES, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = BOARD_SELECTION, .ReadOnly = ALL_BITS, .Read = ReadBoardSelection},
};

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<AccessForDriver>(0x0B),
};

}  // namespace

uint32_t SidebandRegister(FUNCTION& function, uint32_t target, uint32_t address) {
    return Load(function, {target, address});
}

extern const TOPIC kInternalPhyTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kSidebandCommandTopic = {.Commands = kCommands};

}  // namespace lorvex_model

using namespace lorvex_model;

uint32_t LorvexModelSideband(MACHINE_DEVICE* device, uint32_t address, uint32_t target) {
    // The arguments come as address and target, but PLACE has the target first.
    return Load(ENTRY(device).Function, {target, address});
}

void LorvexModelSetSideband(MACHINE_DEVICE* device, uint32_t address, uint32_t value,
                            uint32_t target) {
    const ENTRY entry(device);
    PLACE place = {target, address};
    FUNCTION& port = Route(entry.Function, place);
    // Goes past Save: the restart bit is stored as given, nothing is restarted, and the offered
    // speeds stay as they were.
    InternalPhyOf(port).Registers[place] = value;
}

uint32_t LorvexModelInternalPhyRestarts(MACHINE_DEVICE* device) {
    return InternalPhyOf(ENTRY(device).Function).Restarts;
}

bool LorvexModelFailSidebandAccess(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    SIDEBAND& sideband = SidebandOf(entry.Function);
    sideband.AccessesToFailure = n;
    // Tells whether an access was made to fail since the last call and forgets it, so a call with
    // 0 both asks and cancels.
    return std::exchange(sideband.Failed, false);
}
