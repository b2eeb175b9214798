// A chipset LAN: what it shares with the firmware, what it tells of resets, and its PHY's power.
#include <utility>

#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/phy.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_PHY_POWER = Bit(17);
constexpr uint32_t CONTROL_PHY_POWER_OVERRIDE = Bit(16);
constexpr uint32_t STATUS_PHY_WAS_RESET = Bit(10);
constexpr uint32_t STATUS_INITIALISED = Bit(9);

constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t POWER_CYCLE_DONE = Bit(2);

constexpr uint32_t SOFTWARE_CONFIGURATION = 0x28;
constexpr uint32_t CONFIGURATION_CONTROL = 0xF00;
constexpr uint32_t SOFTWARE_FLAG = Bit(5);
constexpr uint32_t CONFIGURATION_SIZE = 0xF08;
constexpr uint32_t PACKET_BUFFER = 0x1000;

constexpr uint32_t kReceiveBufferKb = 26;  // ZWBD and ZWBR
constexpr uint64_t kInitialisationUs = 12 * MILLISECOND;
constexpr uint64_t kPowerCycleUs = 18 * MILLISECOND;

struct CHIPSET {
    void (*ResetPhy)(FUNCTION& function) = nullptr;  // the PHY's own routine
    bool FirmwareHoldsFlag = false;
    bool AddressesLocked = false;
    bool PhyIsOff = false;
    uint32_t Initialisations = 0;  // only the latest one ends
};

CHIPSET& ChipsetOf(FUNCTION& function) { return function.State.Of<CHIPSET>(); }

void WriteConfigurationControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // While the firmware holds the flag, bit 5 is dropped and the rest is stored: 0x21 becomes
    // 0x01. The driver learns that it was refused by reading the flag back as zero.
    Store(function, offset, ChipsetOf(function).FirmwareHoldsFlag ? value & ~SOFTWARE_FLAG : value);
}

void WriteSharedAddress(FUNCTION& function, uint32_t offset, uint32_t value) {
    // A write to a locked address leaves the old value in place and reports nothing.
    if (!ChipsetOf(function).AddressesLocked) Store(function, offset, value);
}

// Takes the initialised bit away and gives it back after the delay. Each call gets a number, and a
// timer sets the bit only if its number is still the latest: when a second reset comes 5 ms after
// the first, the first timer finds 2 instead of its 1 and does nothing, so the bit returns 12 ms
// after the second.
void Initialise(FUNCTION& function, uint64_t microseconds = kInitialisationUs) {
    Cell(function, STATUS) &= ~STATUS_INITIALISED;
    const uint32_t run = ++ChipsetOf(function).Initialisations;
    After(function, microseconds, [&function, run] {
        if (run == ChipsetOf(function).Initialisations)
            Cell(function, STATUS) |= STATUS_INITIALISED;
    });
}

// Stands in front of the PHY routine that Create saved, which may be null, and adds what the MAC
// shows of a PHY reset.
void ResetPhy(FUNCTION& function) {
    if (ChipsetOf(function).ResetPhy) ChipsetOf(function).ResetPhy(function);
    Cell(function, STATUS) |= STATUS_PHY_WAS_RESET;
    Initialise(function);
}

// The PHY is off only with the override bit set and the power bit clear: 0x10000 switches it off,
// while 0x30000, 0x20000 and 0 mean on.
void SwitchPhyPower(FUNCTION& function, uint32_t control) {
    const bool off =
        (control & (CONTROL_PHY_POWER | CONTROL_PHY_POWER_OVERRIDE)) == CONTROL_PHY_POWER_OVERRIDE;
    // The port calls this after every write of the control register, so a write that leaves the
    // power as it was must end here, or it would start another power-up.
    if (std::exchange(ChipsetOf(function).PhyIsOff, off) == off) return;
    if (off) {
        Cell(function, EXTENDED_CONTROL) &= ~POWER_CYCLE_DONE;
        return SetPhyPower(function, false);
    }
    After(function, kPowerCycleUs, [&function] {
        SetPhyPower(function, true);
        if (TypeOf(function) >= ZWBD) Cell(function, EXTENDED_CONTROL) |= POWER_CYCLE_DONE;
    });
}

bool Create(FUNCTION& function) {
    PORT& port = PortOf(function);
    // Wraps the routine already entered in the port. The PHY's topic must therefore be created
    // first; entered later, its routine would replace this one.
    ChipsetOf(function).ResetPhy = std::exchange(port.ResetPhy, ResetPhy);
    if (TypeOf(function) >= ZWB1) port.WritePins = SwitchPhyPower;
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // This register outlasts a reset, so the flag has to be released by hand.
    Cell(function, CONFIGURATION_CONTROL) &= ~SOFTWARE_FLAG;
    if (TypeOf(function) >= ZWBD) Cell(function, PACKET_BUFFER) = kReceiveBufferKb;
    Initialise(function, kind == RESET::POWER ? 0 : kInitialisationUs);
}

// These stand for what the NVM loads, so they outlast a reset.
constexpr REGISTER kRegisters[] = {
    {.Offset = SOFTWARE_CONFIGURATION, .Shared = true},
    {.Offset = CONFIGURATION_CONTROL, .Shared = true, .Write = WriteConfigurationControl},
    {.Offset = CONFIGURATION_SIZE, .Shared = true},
};

constexpr REGISTER kZwb2Addresses[] = {
    {.Offset = 0x5438, .Count = 2 * 4, .Write = WriteSharedAddress}};
constexpr REGISTER kDmkAddresses[] = {
    {.Offset = 0x5408, .Count = 2 * 11, .Write = WriteSharedAddress}};

}  // namespace

extern const TOPIC kChipsetTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kZwb2AddressTopic = {.Registers = kZwb2Addresses};
extern const TOPIC kDmkAddressTopic = {.Registers = kDmkAddresses};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelFirmwareHoldsFlag(MACHINE_DEVICE* device, bool holds) {
    const ENTRY entry(device);
    ChipsetOf(entry.Function).FirmwareHoldsFlag = holds;
}

void DovraModelLockSharedAddresses(MACHINE_DEVICE* device, bool locked) {
    const ENTRY entry(device);
    ChipsetOf(entry.Function).AddressesLocked = locked;
}
