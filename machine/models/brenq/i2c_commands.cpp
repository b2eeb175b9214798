// The I2C command registers, and the EEPROMs on their four buses.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t I2C_ORDER = 0x8'81E0;
constexpr uint32_t ORDER_FAILED = Bit(31);
constexpr uint32_t ORDER_DONE = Bit(29);
constexpr uint32_t ORDER_READ = Bit(27);
constexpr BITS ORDER_DEVICE = {26, 24};
constexpr BITS ORDER_REGISTER = {23, 16};
constexpr BITS ORDER_DATA = {15, 0};  // the first byte lowest

constexpr uint64_t TRANSFER_TIME = 450;

constexpr uint8_t PHY_ID_NVM = 0xA8;
constexpr uint32_t PHY_ID_NVM_BUS = 1;

constexpr uint8_t LINK_MANAGEMENT_STOPPED = Bit(5);

struct BUS {
    MACHINE_I2C_MEMORIES Devices = MachineI2cModule(MACHINE_MODULE_QSFP_PLUS);
    JOB Transfer;
};

struct BUSES {
    BUS Bus[PORT_COUNT];
    uint32_t Collisions = 0;
};

BUSES& BusesOf(FUNCTION& function) { return function.Controller->State.Of<BUSES>(); }

// Gives the register as the transfer leaves it.
uint32_t Transfer(BUS& bus, uint32_t order) {
    const uint8_t address = MACHINE_I2C_MODULE | ORDER_DEVICE.Of(order) << 1;
    const uint8_t offset = ORDER_REGISTER.Of(order);
    uint8_t data[2];
    Put(data, {0, sizeof data}, ORDER_DATA.Of(order));
    const bool answered = order & ORDER_READ ? MachineI2cRead(bus.Devices, address, offset, data)
                                             : MachineI2cWrite(bus.Devices, address, offset, data);
    if (!answered) return order | ORDER_FAILED;
    return (order & ~ORDER_DATA.Mask()) | ORDER_DATA.With(Get(data, {0, sizeof data}));
}

uint32_t ReadOrder(FUNCTION& function, uint32_t offset) {
    const uint32_t number = (offset - I2C_ORDER) / 4;
    BUS& bus = BusesOf(function).Bus[number];
    auto& order = Cell(function, offset);
    if (bus.Transfer.Ends()) {
        const bool cut_off = AreI2cPinsDrivenBySoftware(function, number);
        order = ORDER_DONE | (cut_off ? order | ORDER_FAILED : Transfer(bus, order));
    }
    return order;
}

void WriteOrder(FUNCTION& function, uint32_t offset, uint32_t value) {
    ReadOrder(function, offset);
    NoteI2cTransfer(function);
    Cell(function, offset) = value & ~(ORDER_FAILED | ORDER_DONE);
    BusesOf(function).Bus[(offset - I2C_ORDER) / 4].Transfer.Start(TRANSFER_TIME);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = I2C_ORDER,
     .Count = PORT_COUNT,
     .Shared = true,
     .Read = ReadOrder,
     .Write = WriteOrder},
};

bool Create(FUNCTION& function) {
    if (IsFirst(function) && IsSecondGeneration(*function.Controller)) {
        BusesOf(function).Bus[PHY_ID_NVM_BUS].Devices[PHY_ID_NVM].fill(0xFF);
    }
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    if (kind != RESET::POWER || !IsFirst(function)) return;
    for (BUS& bus : BusesOf(function).Bus) bus.Transfer = {};
}

}  // namespace

extern const TOPIC kI2cCommandsTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

void NoteI2cTransfer(FUNCTION& function) {
    if (!(BrenqModelLink(function.Device).PhyDebugFlags & LINK_MANAGEMENT_STOPPED)) {
        BusesOf(function).Collisions++;
    }
}

}  // namespace brenq_model

using namespace brenq_model;

MACHINE_I2C_MEMORIES& BrenqModelI2cDevices(MACHINE_DEVICE* device, uint32_t mdio_port) {
    return BusesOf(ENTRY(device).Function).Bus[mdio_port].Devices;
}

uint32_t BrenqModelI2cCollisions(MACHINE_DEVICE* device) {
    return BusesOf(ENTRY(device).Function).Collisions;
}
