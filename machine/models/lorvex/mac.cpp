// Control and status of a port, its reset and pins, its counters, and bits that cannot be written.
#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/lorvex_model.h"

namespace lorvex_model {
namespace {

// Describes the general registers of a port to the register layer as tables, one common and two by
// controller type, with handlers where a plain cell is not enough. A write to CONTROL can reset
// the function, STATUS is computed at each read, and the pins pass through the readers and writers
// that the port has collected. Bus mastership is decided in IsMaster, which both ReadStatus and
// MayReachMemory ask, so what the driver sees and what the port may do are tied together.
constexpr uint32_t CONTROL_RESETS = Bit(26) | Bit(3);
constexpr uint32_t CONTROL_MASTER_DISABLE = Bit(2);

constexpr uint32_t STATUS = 0x8;
constexpr uint32_t STATUS_MASTER_ENABLED = Bit(19);
constexpr BITS STATUS_FUNCTION = {3, 2};

constexpr uint32_t LED_CONTROL = 0x200;
constexpr uint32_t DMA_COALESCING = 0x2400;  // outlasts a reset; no frame is held back
constexpr uint32_t RECEIVE_BUFFER_SIZE = 0x3C00;
constexpr uint32_t TRANSMIT_BUFFER_SIZE = 0xCC00;
constexpr uint32_t BUFFER_SIZE_BITS = 0xF'FC00;
constexpr uint32_t RING_ALIGNMENT = BITS{6, 0}.Mask();
constexpr uint32_t FIRST_ADDRESS = 0x5400;
constexpr uint32_t ADDRESS_VALID = Bit(31);
constexpr uint32_t MANAGEMENT_CONTROL = 0x5820;

constexpr uint32_t PCI_DEVICE_STATUS = 0xAA;
constexpr uint32_t PCI_TRANSACTIONS_PENDING = Bit(5);
constexpr uint32_t IOV_CONTROL = 0x168;
constexpr uint32_t IOV_CONTROL_ENABLE = Bit(0);

constexpr uint32_t NVM_FIRST_PORT_POINTER = 9;

constexpr uint64_t kResetUs = 4;

struct MAC {
    // While set, the function stays master even though the driver has set CONTROL_MASTER_DISABLE.
    bool KeepsMastering = false;
};

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & CONTROL_RESETS)) return Store(function, offset, value);
    // Saved before the restore, which would otherwise put the register back to its initial value.
    const uint32_t coalescing = Cell(function, DMA_COALESCING);
    RestoreRegisters(function);
    Cell(function, DMA_COALESCING) = coalescing;
    ResetFunction(function, RESET::FUNCTION);
    // Comes after the restore so that the reset bits stay visible for 4 us; the other bits of the
    // written value are dropped. Writing 0x0400'0004 reads back as 0x0400'0000 and later as 0.
    Cell(function, CONTROL) = value & CONTROL_RESETS;
    After(function, kResetUs, [&function] { Cell(function, CONTROL) &= ~CONTROL_RESETS; });
}

bool IsMaster(FUNCTION& function) {
    return !(Cell(function, CONTROL) & CONTROL_MASTER_DISABLE) ||
           function.State.Of<MAC>().KeepsMastering;
}

uint32_t ReadStatus(FUNCTION& function, uint32_t offset) {
    // Function 1 as a master reads 0x8'0004: its number in bits 3:2 and bit 19.
    return STATUS_FUNCTION.With(function.Number) | (IsMaster(function) ? STATUS_MASTER_ENABLED : 0);
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    uint32_t pins = Cell(function, offset);
    // Each reader gets the result of the one before it, so a later reader can override an earlier
    // one.
    for (const auto read : PortOf(function).PinReaders) pins = read(function, pins);
    return pins;
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The exchange hands the writers both values, from which they can tell an edge from a level.
    // The cell already holds the new value when they run.
    const uint32_t before = Cell(function, offset).exchange(value);
    for (const auto written : PortOf(function).PinWriters) written(function, before, value);
}

void Reset(FUNCTION& function, RESET kind) {
    // Even functions take their pointer from word 9 and odd ones from word 10; function 3 uses
    // word 10.
    const uint32_t block = ReadNvm(function, NVM_FIRST_PORT_POINTER + function.Number % 2);
    // The address lies in three words, lowest first: 0x1100, 0x3322, 0x5544 become 0x3322'1100 and
    // 0x8000'5544. The cast keeps the shift unsigned, since a 16-bit word would be promoted to a
    // signed int.
    Cell(function, FIRST_ADDRESS) =
        ReadNvm(function, block + 1) | uint32_t{ReadNvm(function, block + 2)} << 16;
    Cell(function, FIRST_ADDRESS + 4) = ReadNvm(function, block + 3) | ADDRESS_VALID;
    Cell(function, RECEIVE_BUFFER_SIZE) = TypeOf(function) <= V129 ? 0x8'0000 : 0x6'0000;
}

// The host cannot write a counter, and a read sets it back to 0. With a stride of 0x40,
// Counters(0x1030, 16, 0x40) covers 0x1030, 0x1070 and so on up to 0x13F0.
constexpr REGISTER Counters(uint32_t offset, uint32_t count, uint32_t stride = 4) {
    return {.Offset = offset,
            .Count = count,
            .Stride = stride,
            .ReadOnly = ALL_BITS,
            .ClearOnRead = ALL_BITS};
}

constexpr REGISTER RingBases(uint32_t offset, uint32_t count) {
    // The low seven bits cannot be written, which keeps a ring's base on a multiple of 128 bytes.
    return {.Offset = offset, .Count = count, .Stride = 0x40, .ReadOnly = RING_ALIGNMENT};
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .Write = WriteControl},
    {.Offset = STATUS, .ReadOnly = ALL_BITS, .Read = ReadStatus},
    {.Offset = PINS, .Read = ReadPins, .Write = WritePins},
    {.Offset = MANAGEMENT_CONTROL, .Shared = true},  // the firmware's: it outlasts a reset
    RingBases(0x1000, 64),
    Counters(0x1030, 16, 0x40),
    Counters(0x1034, 16, 0x40),
    Counters(0x3F00, 16),
    Counters(0x3F60, 2, 8),
    Counters(0x3FA0, 16),
    Counters(0x4000, 3),
    Counters(0x4010, 1),
    Counters(0x4034, 2),
    Counters(0x4040, 1),
    Counters(0x405C, 10),
    Counters(0x4088, 4),
    Counters(0x40A4, 6),
    Counters(0x40C0, 2),
    Counters(0x40D0, 10),
    Counters(0x4120, 1),
    Counters(0x6030, 16, 0x40),
    Counters(0xCF90, 1),
};

// The masks are complements: the constant behind each ~ lists the bits that can be written.
constexpr REGISTER kRegistersOfV128[] = {
    {.Offset = LED_CONTROL, .ReadOnly = ~0xCFCF'CFEFu},
    {.Offset = RECEIVE_BUFFER_SIZE, .Count = 8, .ReadOnly = ~BUFFER_SIZE_BITS},
    {.Offset = 0x5008, .ReadOnly = ~0x3'4FFFu},
    {.Offset = TRANSMIT_BUFFER_SIZE, .Count = 8, .ReadOnly = ~BUFFER_SIZE_BITS},
    {.Offset = 0x11010, .ReadOnly = ~0xF800'000Fu},
    RingBases(0x6000, 32),
    Counters(0x6034, 16, 0x40),
    Counters(0xCF00, 16),
    Counters(0xCF60, 2, 8),
};

constexpr REGISTER kRegistersFromV129[] = {
    {.Offset = 0x11010, .ReadOnly = ~0xF800'00FFu},
    RingBases(0x6000, 128),
    RingBases(0xD000, 64),
    Counters(0x1038, 16, 0x40),
    Counters(0x1430, 16, 0x40),
    Counters(0x3240, 8),
    Counters(0x4140, 16),
    Counters(0x41A4, 2),
    Counters(0x8700, 32),
};

}  // namespace

bool MayReachMemory(FUNCTION& function) {
    // With IOV enabled in the configuration space, memory stays within reach even after the
    // function has given up mastership.
    return IsMaster(function) ||
           (MachinePeekConfig(function.Device, IOV_CONTROL, 2) & IOV_CONTROL_ENABLE) != 0;
}

extern const TOPIC kMacTopic = {.Registers = kRegisters, .Reset = Reset};
extern const TOPIC kMacOfV128Topic = {.Registers = kRegistersOfV128};
extern const TOPIC kMacFromV129Topic = {.Registers = kRegistersFromV129};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelKeepMastering(MACHINE_DEVICE* device, bool transactions_pending) {
    const ENTRY entry(device);
    entry.Function.State.Of<MAC>().KeepsMastering = true;
    // Passing false writes 0 to the device status, which takes back a pending state set by an
    // earlier call.
    MachinePokeConfig(device, PCI_DEVICE_STATUS, 2,
                      transactions_pending ? PCI_TRANSACTIONS_PENDING : 0);
}
