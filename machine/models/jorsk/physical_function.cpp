// A physical function's identity, its reset, its fault registers and its MSI-X vectors.
#include "machine/models/jorsk/controller.h"

namespace jorsk_model {
namespace {

constexpr uint32_t CONTROL = Word(0);
constexpr uint32_t CONTROL_MAY_USE_SWITCH = Bit(2);
constexpr uint32_t FAULT_VALID = Bit(15);
constexpr uint32_t ADDRESS_LOW = Word(0x28);
constexpr uint32_t ADDRESS_HIGH = Word(0x29);
constexpr uint32_t DMA_STATUS = Word(0x20C4);
constexpr uint32_t DMA_STATUS_SWITCH_READY = Bit(13);
constexpr uint32_t RESET_STATUS = Word(0x1'3000);
constexpr uint32_t RESET_STATUS_DONE = Bit(8);
constexpr uint32_t PLATFORM = Word(0x1'886A);

constexpr uint32_t VECTORS = 768;  // those of the virtual functions included
constexpr uint32_t VECTOR_TABLE = Word(0x1'1000);
constexpr uint32_t VECTOR_STRIDE = Word(4);
constexpr uint32_t VECTOR_ADDRESS_HIGH = Word(1);
constexpr uint32_t VECTOR_DATA = Word(2);
constexpr uint32_t VECTOR_CONTROL = Word(3);
constexpr uint32_t VECTOR_MASKED = Bit(0);
constexpr uint32_t VECTOR_CHOICE = Word(0x1'2000);
constexpr uint32_t VECTOR_CHOSEN = Bit(10);
constexpr uint32_t TRIGGERS = Word(0x1'2400);
constexpr uint32_t TRIGGER_SEND = 0x9000'0000;

constexpr uint64_t kResetUs = 600;

void WriteDmaControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if ((value & DMA_CONTROL_RESET) == 0) {
        // Taken before the store, because it compares with the old value: transmission resumes
        // when its bit goes from 0 to 1, not when a 1 is written again.
        const bool starts = value & ~Cell(function, offset) & DMA_CONTROL_TRANSMIT;
        Store(function, offset, value);
        if (starts) ResumeTransmit(function);
        return;
    }
    // The other bits written along with the reset bit are dropped, and Reset below leaves the
    // register at 0. The status loses its done bit until the delay has passed, so a driver can
    // wait for it.
    ResetFunction(function, RESET::FUNCTION);
    Cell(function, RESET_STATUS) = 0;
    // The function is captured by reference, so it must still exist when this runs.
    After(function, kResetUs, [&function] { Cell(function, RESET_STATUS) = RESET_STATUS_DONE; });
}

// Sends the vector's message as a 32-bit DMA write if each condition holds: both send bits, MSI-X
// enabled, the vector chosen and not masked. A trigger that fails one is forgotten, not kept for
// later.
void WriteTrigger(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t vector = (offset - TRIGGERS) / 4;
    const uint32_t entry = VECTOR_TABLE + vector * VECTOR_STRIDE;
    const auto& defects = function.State.Of<JORSK_MODEL_VECTOR_DEFECTS>();
    if ((value & TRIGGER_SEND) != TRIGGER_SEND || !IsMsixEnabled(function)) return;
    // Vector 5 must have been chosen as 5 | Bit(10) = 0x405; the choice of another vector does not
    // count.
    if (Cell(function, VECTOR_CHOICE) != (vector | VECTOR_CHOSEN) || vector == defects.Dead) return;
    if ((Cell(function, entry + VECTOR_CONTROL) & VECTOR_MASKED) && vector != defects.Unmaskable)
        return;
    // 64 bits wide, so that the shift by 32 keeps the upper half of the address.
    const uint64_t high = Cell(function, entry + VECTOR_ADDRESS_HIGH);
    const uint64_t address = high << 32 | Cell(function, entry);
    const uint32_t data = Cell(function, entry + VECTOR_DATA);
    if (address != 0) MachineDmaWrite(function.Device, address, &data, sizeof data);
}

// The valid bit is cleared by writing a one to it; the host cannot change the other bits. Group 8
// has this register at word 11.
constexpr REGISTER FaultSource(uint32_t group) {
    return {.Offset = Word(group + 3), .ReadOnly = ~FAULT_VALID, .ClearOnOne = FAULT_VALID};
}

// Of each four-word vector entry the control word alone is listed, hence the stride. It starts
// masked, so a vector sends nothing before the driver has unmasked it.
constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .ReadOnly = ALL_BITS},
    FaultSource(8),
    FaultSource(16),
    FaultSource(28),
    {.Offset = DMA_CONTROL,
     .ReadOnly = DMA_CONTROL_RECEIVE_BUSY | DMA_CONTROL_TRANSMIT_BUSY,
     .Write = WriteDmaControl},
    {.Offset = DMA_STATUS, .PowerOnValue = DMA_STATUS_SWITCH_READY, .ReadOnly = ALL_BITS},
    {.Offset = VECTOR_TABLE + VECTOR_CONTROL,
     .Count = VECTORS,
     .Stride = VECTOR_STRIDE,
     .PowerOnValue = VECTOR_MASKED},
    {.Offset = TRIGGERS, .Count = VECTORS, .Write = WriteTrigger},
    {.Offset = RESET_STATUS, .PowerOnValue = RESET_STATUS_DONE, .ReadOnly = ALL_BITS},
    {.Offset = PLATFORM, .ReadOnly = ALL_BITS},
};

// Reset copies two of these settings into registers at power-on, so they have to be read before
// that. By default the function may use the switch, is no test platform and has no virtual
// functions enabled.
bool Create(FUNCTION& function) {
    const MACHINE_DEVICE* device = function.Device;
    ENDPOINT& endpoint = EndpointOf(function);
    endpoint.MayUseSwitch = MachineNumberSetting(device, "bar4", 1, 1) != 0;
    endpoint.IsTestPlatform = MachineNumberSetting(device, "platform", 0, 1) != 0;
    endpoint.VirtualFunctions =
        static_cast<uint32_t>(MachineNumberSetting(device, "vfs", 0, VIRTUAL_FUNCTIONS));
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    Cell(function, DMA_CONTROL) = 0;
    // A lesser reset stops DMA but keeps the permission, the platform and the address, which are
    // set at power-on.
    if (kind != RESET::POWER) return;
    const ENDPOINT& endpoint = EndpointOf(function);
    Cell(function, CONTROL) = endpoint.MayUseSwitch ? CONTROL_MAY_USE_SWITCH : 0;
    Cell(function, PLATFORM) = endpoint.IsTestPlatform;
    // A test platform gets no address from here.
    if (endpoint.IsTestPlatform) return;
    // 02:54:56, then bus, device and function.
    const MACHINE_PLACE place = function.Device->Place;
    Cell(function, ADDRESS_HIGH) = 0x0254'56FF;
    // Bus 3, device 0, function 1 gives 0xFF03'0001, so functions at different places have
    // different addresses.
    Cell(function, ADDRESS_LOW) =
        0xFF00'0000 | place.Bus << 16 | place.Device << 8 | place.Function;
}

}  // namespace

extern const TOPIC kPhysicalFunctionTopic = {
    .Registers = kRegisters,
    .Create = Create,
    .Reset = Reset,
};

}  // namespace jorsk_model

// WriteTrigger looks at this same object at each trigger, so a test's change counts from the next
// one.
JORSK_MODEL_VECTOR_DEFECTS& JorskModelVectorDefects(MACHINE_DEVICE* device) {
    return kit::ENTRY(device).Function.State.Of<JORSK_MODEL_VECTOR_DEFECTS>();
}
