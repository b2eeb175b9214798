// The I2C lines of a port, the module in its cage, and the pins that belong to the two.
#include <algorithm>

#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

// Turns register writes into levels on an I2C bus and fills the cage with a module's memories.
// Each access to a lines register goes through ReadLines, which drives the bus if ReachesBus lets
// the port through. I2cBusOf decides which bus that is: the port's own, or one for the whole
// controller on boards with an arbiter or a multiplexer. With a multiplexer, merely asking for the
// bus connects the port's cage, so bus and module have to be reached through I2cBusOf.
constexpr uint16_t DEVICE_WITH_DUAL_RATE_OPTICS = 0x155C;
constexpr uint16_t DEVICE_WITH_MULTIPLEXER = 0x15AC;

constexpr uint32_t PIN_BUS_REQUEST = Bit(0);  // these two on the QSFP+ board
constexpr uint32_t PIN_BUS_GRANT = Bit(1);
constexpr uint32_t PIN_MULTIPLEXER = Bit(1);  // of port 1
constexpr uint32_t PIN_MODULE_OF_V129 = Bit(2);
constexpr uint32_t PIN_MODULE_OF_EMBEDDED = Bit(0);

struct LINE_BITS {
    uint32_t In;
    uint32_t Out;
    uint32_t Release;  // 0: the output is always on
};

struct LINES_REGISTER {
    uint32_t Offset;
    LINE_BITS Clock;
    LINE_BITS Data;
    uint32_t BitBang;  // 0: the lines are always the software's

    // Both lines high or released: 0x0A for kFirstLines and 0x2E00 for kLaterLines. BitBang is not
    // included, so on the later register software has to take the lines over first.
    constexpr uint32_t Idle() const { return Clock.Out | Clock.Release | Data.Out | Data.Release; }
};

constexpr LINES_REGISTER kFirstLines = {0x28, {Bit(0), Bit(1), 0}, {Bit(2), Bit(3), 0}, 0};
constexpr LINES_REGISTER kLaterLines = {
    0x15F5C, {Bit(14), Bit(9), Bit(13)}, {Bit(12), Bit(10), Bit(11)}, Bit(8)};

using MODULE = LORVEX_MODEL_MODULE;

struct MODULE_BYTE {
    MODULE Module;
    uint8_t Offset;
    uint8_t Value;
};

// clang-format off
constexpr MODULE_BYTE kModuleBytes[] = {
    {MODULE::PASSIVE_CABLE, 8, 0x04},
    {MODULE::ACTIVE_CABLE, 8, 0x08}, {MODULE::ACTIVE_CABLE, 60, 0x04},
    {MODULE::SR, 3, 0x10},
    {MODULE::LR, 3, 0x20},
    {MODULE::DUAL_RATE, 3, 0x10}, {MODULE::DUAL_RATE, 6, 0x01},
    {MODULE::GIGABIT_COPPER, 6, 0x08},
    {MODULE::QSFP_PASSIVE_CABLE, 131, 0x08},
    {MODULE::QSFP_SR, 131, 0x10},
};
// clang-format on

constexpr uint8_t SFP_CODES_10G = 3;
constexpr uint8_t SFP_CODES_1G = 6;
constexpr uint8_t kOwnOui[] = {0x00, 0x54, 0x56};
constexpr uint8_t SFP_OUI = 37;
constexpr uint8_t QSFP_OUI = 165;
constexpr uint8_t kModuleAddresses[] = {MACHINE_I2C_MODULE, MACHINE_I2C_MODULE_MONITOR};

struct SHARED_BUS {
    MACHINE_I2C_BUS Bus;
    FUNCTION* Granted = nullptr;        // by the arbiter of the QSFP+ board
    FUNCTION* ConnectedCage = nullptr;  // by the multiplexer
};

// Holds a port's module while the multiplexer is connected to another port.
struct DISCONNECTED_CAGE {
    MACHINE_I2C_MEMORIES Module;
};

struct BOARD {
    MEDIA Media;
};

bool IsQsfp(FUNCTION& function) { return function.State.Of<BOARD>().Media == MEDIA::QSFP; }

// An address without a memory yields an empty node, whose insertion does nothing, so empty cages
// can be moved too. Other devices on the bus stay where they are.
void MoveModule(MACHINE_I2C_MEMORIES& from, MACHINE_I2C_MEMORIES& to) {
    for (const uint8_t address : kModuleAddresses) to.insert(from.extract(address));
}

void Plug(FUNCTION& function, MODULE module) {
    MACHINE_I2C_MEMORIES& memories = I2cBusOf(function).Memories;
    // merge() does not replace entries that exist, so the old module has to go first.
    for (const uint8_t address : kModuleAddresses) memories.erase(address);
    if (module == MODULE::NONE) return;
    // Relies on the QSFP modules standing last in the enumeration.
    const bool qsfp = module >= MODULE::QSFP_PASSIVE_CABLE;
    memories.merge(MachineI2cModule(qsfp ? MACHINE_MODULE_QSFP_PLUS : MACHINE_MODULE_SFP));
    auto& page = memories[MACHINE_I2C_MODULE];
    for (const MODULE_BYTE& byte : kModuleBytes) {
        if (byte.Module == module) page[byte.Offset] = byte.Value;
    }
    // These two cables keep the OUI that MachineI2cModule gave them.
    if (module == MODULE::PASSIVE_CABLE || module == MODULE::ACTIVE_CABLE) return;
    std::ranges::copy(kOwnOui, page.begin() + (qsfp ? QSFP_OUI : SFP_OUI));
}

MODULE UsualModule(const FUNCTION& function) {
    if (DeviceIdOf(function) == DEVICE_WITH_DUAL_RATE_OPTICS) return MODULE::DUAL_RATE;
    if (MediaOf(function) == MEDIA::QSFP) return MODULE::QSFP_PASSIVE_CABLE;
    if (MediaOf(function) != MEDIA::SFP) return MODULE::NONE;
    return TypeOf(function) == V128 ? MODULE::SR : MODULE::PASSIVE_CABLE;
}

// A port keeps the bus as long as it asks for it.
FUNCTION* Arbitrate(FUNCTION& function) {
    const auto asks = [](FUNCTION* port) { return Cell(*port, PINS) & PIN_BUS_REQUEST; };
    FUNCTION*& granted = function.Controller->State.Of<SHARED_BUS>().Granted;
    // Nothing runs when a request bit falls. The grant is settled anew whenever a port drives the
    // lines or reads its pins, and goes to the first asking port in the controller's order.
    if (granted && asks(granted)) return granted;
    const auto next = std::ranges::find_if(function.Controller->Functions, asks);
    return granted = next == function.Controller->Functions.end() ? nullptr : *next;
}

bool ReachesBus(FUNCTION& function) {
    if (IsQsfp(function)) {
        const FUNCTION* granted = Arbitrate(function);
        // While no port asks, each one reaches the bus; once there is a grant, only its holder
        // does.
        return !granted || granted == &function;
    }
    return DeviceIdOf(function) != DEVICE_WITH_MULTIPLEXER || function.Number == 0 ||
           (Cell(function, PINS) & PIN_MULTIPLEXER);
}

template <const LINES_REGISTER& AT>
uint32_t ReadLines(FUNCTION& function, uint32_t offset) {
    const uint32_t value = Cell(function, offset);
    // A line is low only if its output bit and its release bit are both 0. A port that does not
    // reach the bus reads back just these levels of its own.
    MACHINE_I2C_LINES lines = {.Clock = (value & (AT.Clock.Out | AT.Clock.Release)) != 0,
                               .Data = (value & (AT.Data.Out | AT.Data.Release)) != 0};
    if (ReachesBus(function)) {
        MACHINE_I2C_BUS& bus = I2cBusOf(function);
        lines = MachineI2cDrive(&bus, lines, (value & AT.BitBang) == AT.BitBang);
        for (const auto watch : function.State.Of<I2C_WATCHERS>().Routines) watch(function, bus);
    }
    return value | (lines.Clock ? AT.Clock.In : 0) | (lines.Data ? AT.Data.In : 0);
}

template <const LINES_REGISTER& AT>
void WriteLines(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The input bits are not stored, since ReadLines can only add them and a low line would
    // otherwise read as high.
    Cell(function, offset) = value & ~(AT.Clock.In | AT.Data.In);
    // Called for its effect on the bus: without it, a clock edge would be lost when two writes
    // follow each other without a read.
    ReadLines<AT>(function, offset);
}

template <const LINES_REGISTER& AT>
constexpr REGISTER kLines[] = {
    {.Offset = AT.Offset,
     .PowerOnValue = AT.Idle(),
     .Read = ReadLines<AT>,
     .Write = WriteLines<AT>},
};

uint32_t WithInput(uint32_t pins, uint32_t pin, bool level) {
    return level ? pins | pin : pins & ~pin;
}

uint32_t ReadCagePins(FUNCTION& function, uint32_t pins) {
    if (IsQsfp(function)) pins = WithInput(pins, PIN_BUS_GRANT, Arbitrate(function) == &function);
    return WithInput(pins, TypeOf(function) == V129 ? PIN_MODULE_OF_V129 : PIN_MODULE_OF_EMBEDDED,
                     HasModule(function));
}

bool Create(FUNCTION& function) {
    // Has to come before Plug, which gets to IsQsfp through I2cBusOf and needs the stored medium
    // there.
    const MEDIA media = function.State.Of<BOARD>().Media = MediaOf(function);
    Plug(function, UsualModule(function));
    if ((media == MEDIA::SFP || media == MEDIA::QSFP) && TypeOf(function) != V128) {
        PortOf(function).PinReaders.push_back(ReadCagePins);
    }
    if (DeviceIdOf(function) == DEVICE_WITH_MULTIPLEXER) {
        I2cBusOf(function).Combined = MACHINE_I2C_COMBINED_DEVICE{.WritesAtStop = true};
    }
    return true;
}

}  // namespace

MACHINE_I2C_BUS& I2cBusOf(FUNCTION& function) {
    const bool multiplexed = DeviceIdOf(function) == DEVICE_WITH_MULTIPLEXER;
    if (!multiplexed && !IsQsfp(function)) return function.State.Of<MACHINE_I2C_BUS>();
    SHARED_BUS& shared = function.Controller->State.Of<SHARED_BUS>();
    if (multiplexed && shared.ConnectedCage != &function) {
        // The connected module moves out before the port's own moves in, as both use the same
        // addresses and an insertion does not replace an entry.
        if (FUNCTION* other = shared.ConnectedCage) {
            MoveModule(shared.Bus.Memories, other->State.Of<DISCONNECTED_CAGE>().Module);
        }
        MoveModule(function.State.Of<DISCONNECTED_CAGE>().Module, shared.Bus.Memories);
        shared.ConnectedCage = &function;
    }
    return shared.Bus;
}

bool HasModule(FUNCTION& function) {
    return I2cBusOf(function).Memories.contains(MACHINE_I2C_MODULE);
}

bool ModuleCarries(FUNCTION& function, uint32_t speed) {
    if (!HasModule(function)) return false;
    const auto& page = I2cBusOf(function).Memories.at(MACHINE_I2C_MODULE);
    // Without a code for either speed the module sets no limit. DUAL_RATE has 0x10 at 3 and 0x01
    // at 6 and so carries both speeds.
    if (page[SFP_CODES_10G] == 0 && page[SFP_CODES_1G] == 0) return true;
    return page[speed == 1'000 ? SFP_CODES_1G : SFP_CODES_10G] != 0;
}

extern const TOPIC kI2cTopic = {.Registers = kLines<kFirstLines>, .Create = Create};
extern const TOPIC kI2cFromV345Topic = {.Registers = kLines<kLaterLines>, .Create = Create};

}  // namespace lorvex_model

using namespace lorvex_model;

MACHINE_I2C_BUS& LorvexModelI2cBus(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    return I2cBusOf(entry.Function);
}

void LorvexModelPlugModule(MACHINE_DEVICE* device, LORVEX_MODEL_MODULE module) {
    const ENTRY entry(device);
    Plug(entry.Function, module);
}

// at() throws if the cage is empty or the module has no memory at this address.
std::array<uint8_t, 256>& LorvexModelModulePage(MACHINE_DEVICE* device, uint8_t address) {
    return LorvexModelI2cBus(device).Memories.at(address);
}
