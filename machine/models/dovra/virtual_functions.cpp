#include "machine/models/dovra/virtual_functions.h"

#include <algorithm>

#include "machine/bus/pci_bus.h"
#include "machine/models/dovra/interrupts.h"
#include "machine/models/dovra/traffic.h"

namespace dovra_model {
namespace {

// Configuration space.
constexpr uint32_t CAPABILITY = 0x160;
constexpr uint16_t CAPABILITY_ID = 0x10;
constexpr uint32_t IOV_CONTROL = 0x168;
constexpr uint32_t ROUTING_HIERARCHY = Bit(4);
constexpr uint32_t MEMORY_ENABLE = Bit(3);
constexpr uint32_t ENABLE = Bit(0);
constexpr uint32_t LIMITS = 0x16C;
constexpr uint32_t NUMBER = 0x170;
constexpr uint32_t ROUTING = 0x174;
constexpr uint32_t PAGE_SIZE = 0x180;
constexpr uint32_t REGISTER_BAR = 0x184;
constexpr uint32_t VECTOR_BAR = 0x190;

constexpr uint32_t FIRST_OFFSET = 0x80;
constexpr uint32_t STRIDE = 2;
constexpr uint32_t WINDOW_BYTES = 0x4000;
constexpr uint16_t VIRTUAL_DEVICE_ID = 0x4840;

// Registers of the port.
constexpr uint32_t ACCESS_ADDRESS = 0x5B88;
constexpr uint32_t ACCESS_OPEN = Bit(31);
constexpr BITS ACCESS_FUNCTION = {19, 16};
constexpr BITS ACCESS_OFFSET = {15, 2};
constexpr uint32_t ACCESS_DATA = 0x5B8C;

// Each is made when it is first switched on.
struct OFFSPRING {
    MACHINE_DEVICE* Functions[POOLS] = {};
    uint32_t Count = 0;  // of those that are on
};

MACHINE_DEVICE* MakeFunction(FUNCTION& port, uint32_t number) {
    MACHINE_PLACE place = port.Device->Place;
    place.Device = FIRST_OFFSET / 8 + STRIDE * number;
    place.Function = port.Number % 2 * 4;
    MACHINE_IDENTITY identity = port.Device->Identity;
    identity.DeviceId = VIRTUAL_DEVICE_ID;
    MACHINE_DEVICE* device = MachineMakeFunction(place, port.Device->Model, identity);
    return CreateFunction(device, *FindChip(VIRTUAL_DEVICE_ID), [](FUNCTION&) {});
}

void SwitchOn(FUNCTION& port, uint32_t number) {
    MACHINE_DEVICE*& device = port.State.Of<OFFSPRING>().Functions[number];
    if (device == nullptr) device = MakeFunction(port, number);
    AttachToPort(FunctionOf(device), port, number);
    const auto config = [&](uint32_t offset) { return MachinePeekConfig(port.Device, offset, 4); };
    const uint64_t offset = std::max<uint64_t>(config(PAGE_SIZE) * 4096ull, WINDOW_BYTES) * number;
    MachineOpenHiddenWindow(device, 0, config(REGISTER_BAR) + offset, WINDOW_BYTES);
    MachineOpenHiddenWindow(device, VECTOR_TABLE_RESOURCE, config(VECTOR_BAR) + 2 * offset,
                            WINDOW_BYTES);
}

void SwitchOff(FUNCTION& port, uint32_t number) {
    MACHINE_DEVICE* device = port.State.Of<OFFSPRING>().Functions[number];
    MachineCloseHiddenWindows(device);
    PowerOnFunction(device);
    TrafficOf(port).Virtual[number] = nullptr;
}

FUNCTION* AccessedFunction(FUNCTION& port) {
    const uint32_t address = Cell(port, ACCESS_ADDRESS);
    const uint32_t number = ACCESS_FUNCTION.Of(address);
    return (address & ACCESS_OPEN) && number < POOLS ? TrafficOf(port).Virtual[number] : nullptr;
}

uint32_t AccessedOffset(FUNCTION& port) {
    return ACCESS_OFFSET.Of(Cell(port, ACCESS_ADDRESS)) / 4 * 4;
}

uint32_t ReadAccessData(FUNCTION& port, uint32_t offset) {
    FUNCTION* function = AccessedFunction(port);
    return function ? ReadRegister(*function, AccessedOffset(port)) : 0;
}

void WriteAccessData(FUNCTION& port, uint32_t offset, uint32_t value) {
    if (FUNCTION* function = AccessedFunction(port)) {
        WriteRegister(*function, AccessedOffset(port), value);
    }
}

void Reset(FUNCTION& port, RESET kind) {
    if (kind == RESET::POWER) FollowVirtualCapability(port);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = ACCESS_DATA, .Read = ReadAccessData, .Write = WriteAccessData},
};

}  // namespace

void ConnectVirtualFunctions(FUNCTION& port) {
    MACHINE_DEVICE* device = port.Device;
    MachineAddCapability(device, CAPABILITY, CAPABILITY_ID);
    MachineDefineConfig(device, IOV_CONTROL, 2, 0, ROUTING_HIERARCHY | MEMORY_ENABLE | ENABLE);
    MachineDefineConfig(device, LIMITS, 4, POOLS << 16 | POOLS);
    MachineDefineConfig(device, NUMBER, 2, 0, 0xFFFF);
    MachineDefineConfig(device, ROUTING, 4, STRIDE << 16 | FIRST_OFFSET);
    MachineDefineConfig(device, PAGE_SIZE, 4, 1, ALL_BITS);
    MachineDefineConfig(device, REGISTER_BAR, 4, 0, ~(WINDOW_BYTES - 1));
    MachineDefineConfig(device, VECTOR_BAR, 4, 0, ~(WINDOW_BYTES - 1));
}

void FollowVirtualCapability(FUNCTION& port) {
    const uint32_t control = MachinePeekConfig(port.Device, IOV_CONTROL, 2);
    const bool on = (control & ENABLE) && (control & MEMORY_ENABLE);
    const uint32_t wanted = on ? std::min(MachinePeekConfig(port.Device, NUMBER, 2), POOLS) : 0;
    uint32_t& count = port.State.Of<OFFSPRING>().Count;
    for (uint32_t number = wanted; number < count; number++) SwitchOff(port, number);
    for (uint32_t number = 0; number < wanted; number++) SwitchOn(port, number);
    count = wanted;
}

extern const TOPIC kVirtualCapabilityTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace dovra_model
