// Control and status of a port, its reset, and what it loads from the NVM.
#include <string_view>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/loopback.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_ALIAS = 0x4;
constexpr uint32_t CONTROL_PHY_RESET = Bit(31);
constexpr uint32_t CONTROL_RESET = Bit(26);
constexpr uint32_t CONTROL_MASTER_DISABLE = Bit(2);

constexpr uint32_t STATUS_MASTER_ENABLED = Bit(19);
constexpr uint32_t STATUS_PCI_66_MHZ_64_BITS = Bit(12) | Bit(11);
constexpr uint32_t STATUS_WRITABLE = Bit(10) | Bit(9);
constexpr uint32_t STATUS_1000 = Bit(7);
constexpr uint32_t STATUS_100 = Bit(6);
constexpr BITS STATUS_FUNCTION = {3, 2};
constexpr uint32_t STATUS_LINK = Bit(1);
constexpr uint32_t STATUS_FULL_DUPLEX = Bit(0);

constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t EXTENDED_CONTROL_RELOAD = Bit(13);

constexpr uint32_t CONFIGURATION = 0x1010;
constexpr BITS CONFIGURATION_DONE = {21, 18};
constexpr uint32_t FIRST_COUNTER = 0x4000;
constexpr uint32_t LAST_COUNTER = 0x4138;
constexpr uint32_t FIRST_ADDRESS = 0x5400;
constexpr uint32_t FIRST_ADDRESS_OF_K302 = 0x40;
constexpr uint32_t ADDRESS_VALID = Bit(31);
constexpr uint32_t MANAGEMENT_CONTROL = 0x5820;

constexpr uint64_t kConfigurationUs = 2 * MILLISECOND;

void LoadFromNvm(FUNCTION& function) {
    // StationAddress calls ReadNvm without a check, so a port that has none must stop here; its
    // address registers stay as they are.
    if (PortOf(function).ReadNvm == nullptr) return;
    const uint32_t entry = TypeOf(function) == K302 ? FIRST_ADDRESS_OF_K302 : FIRST_ADDRESS;
    const uint64_t address = StationAddress(function);
    // The first four bytes go into one dword, the last two into the next beside the valid bit. An
    // address of 0x060504030201 becomes 0x04030201 and 0x80000605.
    Cell(function, entry) = static_cast<uint32_t>(address);
    Cell(function, entry + 4) = static_cast<uint32_t>(address >> 32) | ADDRESS_VALID;
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    const uint32_t control = Cell(function, offset);
    return PortOf(function).ReadPins ? PortOf(function).ReadPins(function, control) : control;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The reset bits are orders and are not stored, so a host that waits for them to fall has
    // nothing to wait for.
    Cell(function, offset) = value & ~(CONTROL_PHY_RESET | CONTROL_RESET);
    if (value & CONTROL_RESET) {
        // These bits have to be saved before RestoreRegisters and put back after it. ResetFunction
        // comes last, because resets such as the one below write into registers and their work
        // would otherwise be undone.
        const uint32_t lasting =
            Cell(function, EXTENDED_CONTROL) & PortOf(function).LastingExtendedControl;
        RestoreRegisters(function);
        Cell(function, EXTENDED_CONTROL) |= lasting;
        ResetFunction(function, RESET::FUNCTION);
    }
    if ((value & CONTROL_PHY_RESET) && PortOf(function).ResetPhy)
        PortOf(function).ResetPhy(function);
    // The pins follow the cell and not the written value: after a reset that is what the reset has
    // left there.
    if (PortOf(function).WritePins) PortOf(function).WritePins(function, Cell(function, offset));
}

// The host's view is put together at each read; the cell gives just the stored bits. Function 1
// adds 0x4.
uint32_t ReadStatus(FUNCTION& function, uint32_t offset) {
    uint32_t status = Cell(function, offset) | STATUS_FUNCTION.With(function.Number);
    if (TypeOf(function) <= K307B) status |= STATUS_PCI_66_MHZ_64_BITS;
    // Follows CONTROL at once, so a host that disables the master sees it stopped at its next
    // read.
    if (!(Cell(function, CONTROL) & CONTROL_MASTER_DISABLE)) status |= STATUS_MASTER_ENABLED;
    const LINK link = LinkOfPort(function);
    if (!link.Up) return status;
    // A link at another speed, such as 10, sets neither bit. Without a link the speed and the
    // duplex are not reported at all.
    if (link.Speed == 1000) status |= STATUS_1000;
    if (link.Speed == 100) status |= STATUS_100;
    return status | STATUS_LINK | (link.FullDuplex ? STATUS_FULL_DUPLEX : 0);
}

void WriteExtendedControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~EXTENDED_CONTROL_RELOAD;
    // The pins get the value as written, with the reload bit still in it.
    if (PortOf(function).WriteExtendedPins) PortOf(function).WriteExtendedPins(function, value);
    if (value & EXTENDED_CONTROL_RELOAD) LoadFromNvm(function);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .Read = ReadControl, .Write = WriteControl},
    {.Offset = STATUS, .ReadOnly = ~STATUS_WRITABLE, .Read = ReadStatus},
    {.Offset = EXTENDED_CONTROL, .Write = WriteExtendedControl},
    {.Offset = FIRST_COUNTER,
     .Count = (LAST_COUNTER - FIRST_COUNTER) / 4 + 1,
     .ReadOnly = ALL_BITS,
     .ClearOnRead = ALL_BITS},
    {.Offset = MANAGEMENT_CONTROL, .Shared = true},  // the firmware's: it outlasts a reset
};

bool Create(FUNCTION& function) {
    const std::string_view name = MachineTextSetting(function.Device, "media", "");
    MEDIA& media = PortOf(function).Media;
    if (name.empty()) {
        // No setting: the medium follows from the device ID.
        media = UsualMedia(function.Device->Identity.DeviceId);
    } else if (name == "copper") {
        media = MEDIA::COPPER;
    } else if (name == "fiber") {
        media = MEDIA::FIBER;
    } else if (name == "serdes") {
        media = MEDIA::SERDES;
    } else {
        // MachineRefuse returns a pointer, and the comparison makes of it the bool that Create
        // needs.
        return MachineRefuse("media is copper, fiber or serdes") != nullptr;
    }
    return true;
}

// Puts the station address back after a reset without the host having to ask for a reload.
void Reset(FUNCTION& function, RESET kind) { LoadFromNvm(function); }

// Both handlers pass CONTROL instead of their own offset, so the two addresses share one cell and
// one behaviour.
constexpr REGISTER kAliasRegisters[] = {
    {.Offset = CONTROL_ALIAS,
     .Read = [](FUNCTION& function, uint32_t) { return ReadControl(function, CONTROL); },
     .Write = [](FUNCTION& function, uint32_t,
                 uint32_t value) { WriteControl(function, CONTROL, value); }},
};

constexpr REGISTER kConfigurationRegisters[] = {
    {.Offset = CONFIGURATION, .ReadOnly = CONFIGURATION_DONE.Mask()},
};

void StartConfiguration(FUNCTION& function, RESET kind) {
    // At power-on there is no delay; after another reset the host has to wait 2 ms. Each function
    // sets a bit of its own: function 1 sets bit 18 + 1 = 19.
    After(function, kind == RESET::POWER ? 0 : kConfigurationUs, [&function] {
        Cell(function, CONFIGURATION) |= CONFIGURATION_DONE.With(Bit(function.Number));
    });
}

}  // namespace

// K330, K475 and K476 have a section for each port. The ports of the others share one address, and
// differ in the low bits of its last byte.
uint64_t StationAddress(FUNCTION& function) {
    const bool own_section = IsType(function, K330, K476);
    // Function 0 starts at word 0, function 1 at 0x80 and function 2 at 0xC0; 0x40 is left out.
    const uint32_t first = own_section && function.Number != 0 ? 0x40 * (function.Number + 1) : 0;
    uint64_t address = 0;
    for (uint32_t i = 0; i < 3; i++) {
        // The first word is the lowest: 0x0201, 0x0403 and 0x0605 give 0x060504030201. The port
        // must have a ReadNvm.
        address |= uint64_t{PortOf(function).ReadNvm(function, first + i)} << 16 * i;
    }
    // Bit 40 is the lowest of the last byte. If that byte is 0x0B, function 1 gets 0x0A: the
    // number flips bits and is not added.
    return own_section ? address : address ^ uint64_t { function.Number } << 40;
}

extern const TOPIC kMacTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kControlAliasTopic = {.Registers = kAliasRegisters};
extern const TOPIC kConfigurationDoneTopic = {.Registers = kConfigurationRegisters,
                                              .Reset = StartConfiguration};

}  // namespace dovra_model
