/*
 * Models a PCI bridge whose slot can cut the power of what lies below it. Create lays out the
 * configuration space, MachineNumberBuses fills in the bus numbers at the computer's start, and
 * ConfigWritten then looks at the stored registers after a configuration write and switches the
 * functions below with MachineSetPower. BRIDGE::Connected carries the state between those calls:
 * cut slot power or a reset clears it, and it comes back once the slot has power and the register
 * holds the expected secondary bus number.
 */
#include "machine/bus/bridge.h"

namespace {

constexpr uint32_t HEADER_TYPE = 0x0E;
constexpr uint32_t HEADER_TYPE_BRIDGE = 1;
constexpr uint32_t BUS_NUMBERS = 0x18;  // its own, the secondary and the subordinate one
constexpr uint32_t SECONDARY_BUS = 0x19;

constexpr uint32_t EXPRESS = 0xA0;
constexpr uint32_t PORT_KIND = EXPRESS + 0x02;
constexpr uint32_t PORT_KIND_DOWNSTREAM_WITH_SLOT = 0x0162;
constexpr uint32_t SLOT_FEATURES = EXPRESS + 0x14;
constexpr uint32_t SLOT_FEATURES_POWER = 1 << 1;
constexpr uint32_t SLOT_FEATURES_INDICATOR = 1 << 4;
constexpr uint32_t SLOT_FEATURES_HOT_PLUG = 1 << 6;
constexpr uint32_t SLOT_FEATURES_NUMBER_SHIFT = 19;
constexpr uint32_t SLOT_CONTROL = EXPRESS + 0x18;
constexpr uint32_t SLOT_CONTROL_INTERRUPT = 1 << 5;
constexpr uint32_t SLOT_CONTROL_INDICATOR = 3 << 8;
constexpr uint32_t SLOT_CONTROL_POWER_OFF = 1 << 10;
constexpr uint32_t SLOT_STATUS = EXPRESS + 0x1A;
constexpr uint32_t SLOT_STATUS_CARD = 1 << 6;
constexpr uint32_t SLOT_STATUS_EVENTS = 0x011F;

constexpr MACHINE_IDENTITY kIdentity = {
    .VendorId = 0x7A7A, .DeviceId = 0x0002, .SubsystemVendorId = 0, .Class = 0x06'04'00};

struct BRIDGE {
    uint32_t Secondary;
    uint32_t Subordinate;
    bool Connected;  // the functions on the secondary bus can be reached
};

BRIDGE& BridgeOf(MACHINE_DEVICE* device) { return *static_cast<BRIDGE*>(device->Data); }

void AddSlot(MACHINE_DEVICE* device) {
    const auto when = [&](const char* setting, uint32_t bits, bool otherwise = false) {
        return MachineNumberSetting(device, setting, otherwise, 1) ? bits : 0;
    };
    const uint32_t number = MachineNumberSetting(device, "slot", 0, 0x1FFF);
    const uint32_t features = when("power", SLOT_FEATURES_POWER) |
                              when("indicator", SLOT_FEATURES_INDICATOR) |
                              when("hotplug", SLOT_FEATURES_HOT_PLUG);
    const uint32_t switches =
        when("hotplug", SLOT_CONTROL_INTERRUPT) | when("indicator", SLOT_CONTROL_INDICATOR) |
        (when("power", SLOT_CONTROL_POWER_OFF) & ~when("stuck", SLOT_CONTROL_POWER_OFF));
    // The usual capabilities describe an endpoint at PORT_KIND, so they must be added first; the
    // definitions below then replace their values.
    MachineAddUsualCapabilities(device);
    MachineDefineConfig(device, PORT_KIND, 2, PORT_KIND_DOWNSTREAM_WITH_SLOT);
    // With slot=5, hotplug=1 and power=1 this is 5 << 19 | 0x42, or 0x28'0042.
    MachineDefineConfig(device, SLOT_FEATURES, 4, features | number << SLOT_FEATURES_NUMBER_SHIFT);
    // The initial value leaves the power-off bit clear, so a slot starts with power. With stuck=1
    // the bit is not writable either, and a driver's write to it has no effect.
    MachineDefineConfig(device, SLOT_CONTROL, 2, switches & SLOT_CONTROL_INTERRUPT, switches);
    MachineDefineConfig(device, SLOT_STATUS, 2, when("card", SLOT_STATUS_CARD, true), 0,
                        SLOT_STATUS_EVENTS);
}

MACHINE_DEVICE* Create(const char* settings) {
    MACHINE_DEVICE* device = MachineNewDevice(kIdentity);
    const uint32_t secondary =
        MachineNumberSetting(device, "secondary", (device->Place.Bus + 1) & 0xFF, 0xFF);
    const uint32_t subordinate = MachineNumberSetting(device, "subordinate", secondary, 0xFF);
    device->Data = new BRIDGE{secondary, subordinate, false};
    MachineDefineConfig(device, HEADER_TYPE, 1, HEADER_TYPE_BRIDGE);
    MachineDefineConfig(device, BUS_NUMBERS, 3, 0, 0xFF'FFFF);
    if (MachineNumberSetting(device, "express", 1, 1)) AddSlot(device);
    return device;
}

// Works from the stored registers, whatever offset was written. Without power the functions below
// are switched off; with power they come on at the first write that finds the right bus number
// while Connected is false; otherwise nothing happens.
void ConfigWritten(MACHINE_DEVICE* device, uint32_t offset, uint32_t bytes, uint32_t value) {
    BRIDGE& bridge = BridgeOf(device);
    const bool powered = !(MachinePeekConfig(device, SLOT_CONTROL, 2) & SLOT_CONTROL_POWER_OFF);
    const bool connect = powered && !bridge.Connected &&
                         MachinePeekConfig(device, SECONDARY_BUS, 1) == bridge.Secondary;
    if (powered && !connect) return;

    bridge.Connected = connect;
    // Connecting wakes the secondary bus alone, since a bridge on it comes up with cleared bus
    // numbers. With buses 2 to 4 below, a power cut reaches all three and connecting reaches just
    // bus 2.
    const uint32_t last_bus = connect ? bridge.Secondary : bridge.Subordinate;
    for (MACHINE_DEVICE* below : MachineDevices()) {
        if (below != device && below->Place.Segment == device->Place.Segment &&
            below->Place.Bus >= bridge.Secondary && below->Place.Bus <= last_bus) {
            MachineSetPower(below, connect);
        }
    }
}

// It has no resources, so nothing reaches these two.
uint64_t Read(MACHINE_DEVICE*, uint32_t, uint64_t, uint32_t) { return UINT64_MAX; }
void Write(MACHINE_DEVICE*, uint32_t, uint64_t, uint32_t, uint64_t) {}

void Reset(MACHINE_DEVICE* device) { BridgeOf(device).Connected = false; }

void Free(MACHINE_DEVICE* device) { delete &BridgeOf(device); }

}  // namespace

constinit const MACHINE_MODEL kBridgeModel = {
    .Family = "bridge",
    .Create = Create,
    .Read = Read,
    .Write = Write,
    .Reset = Reset,
    .Free = Free,
    .Settings = "secondary subordinate slot hotplug power indicator stuck card express",
    .ConfigWritten = ConfigWritten,
};

// The model's address tells whether Data is a BRIDGE. MachinePokeConfig runs no ConfigWritten
// hook, so Connected is set by hand. On bus 0 with buses 1 to 3 behind it, the register becomes
// 0x03'0100.
void MachineNumberBuses(MACHINE_DEVICE* device) {
    if (device->Model != &kBridgeModel) return;
    BRIDGE& bridge = BridgeOf(device);
    MachinePokeConfig(device, BUS_NUMBERS, 3,
                      device->Place.Bus | bridge.Secondary << 8 | bridge.Subordinate << 16);
    bridge.Connected = true;
}
