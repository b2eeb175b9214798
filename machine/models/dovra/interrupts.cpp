// A port's interrupt: its causes and masks, and the pin, message or vector that tells the host.
#include "machine/models/dovra/interrupts.h"

#include "machine/kit/messages.h"
#include "machine/models/dovra/loopback.h"

namespace dovra_model {
namespace {

constexpr uint32_t CAUSE = 0xC0;
constexpr uint32_t CAUSE_SET = 0xC8;
constexpr uint32_t MASK = 0xD0;
constexpr uint32_t MASK_CLEAR = 0xD8;

// K364 and K333: four bits for each of the causes 20 to 24.
constexpr uint32_t VECTOR_ALLOCATION = 0xE4;
// Field i of VECTOR_ALLOCATION belongs to cause 20 + i: the low three bits name a vector, and bit
// 3 says that the field counts at all.
constexpr uint32_t FIRST_ALLOCATED_CAUSE = 20;
constexpr uint32_t ALLOCATED_CAUSES = 5;
constexpr uint32_t ALLOCATION_VALID = Bit(3);
constexpr BITS ALLOCATION_VECTOR = {2, 0};

// From the K365 on. There a bitmap for each vector names its causes; later cause n is vector n.
constexpr uint32_t EXTENDED_CAUSE_SET = 0x1520;
constexpr uint32_t EXTENDED_MASK = 0x1524;
constexpr uint32_t EXTENDED_MASK_CLEAR = 0x1528;
constexpr uint32_t EXTENDED_AUTO_CLEAR = 0x152C;
constexpr uint32_t EXTENDED_CAUSE = 0x1580;
constexpr uint32_t OTHER_CAUSES = Bit(31);  // the K365: any unmasked one of CAUSE
constexpr uint32_t VECTOR_BITMAPS = 0x1600;
constexpr uint32_t PENDING_VECTORS = 0x5B68;

constexpr uint32_t MSI_X_CONTROL = 0x72;
constexpr uint32_t MSI_X_WRITABLE = Bit(15) | Bit(14);
constexpr uint32_t MSI_X_TABLE_PLACE = 0x74;

// Whether the link was up when the host last read CAUSE. It starts as down, so a first read with
// the link up already reports a change.
struct LAST_LINK {
    bool Up = false;
};

constexpr struct {
    uint32_t LastType;
    uint32_t Count;
} kVectors[] = {
    // clang-format off
    {ZWBR, 5},
    {K365, 10},
    {K476, 25},
    {K475_VF, 5},
    // clang-format on
};

uint32_t VectorCount(const FUNCTION& function) {
    return RowOfType(kVectors, TypeOf(function)).Count;
}

// Types before the K365 get 0, so SendPendingVectors clears no extended causes for them. The K365
// looks into the bitmap the host wrote for this vector; on later types vector 3 simply stands for
// 0x8.
uint32_t CausesOfVector(FUNCTION& function, uint32_t vector) {
    if (TypeOf(function) < K365) return 0;
    return TypeOf(function) == K365 ? Cell(function, VECTOR_BITMAPS + 4 * vector).load()
                                    : Bit(vector);
}

void SendPendingVectors(FUNCTION& function) {
    // The result has a bit for each vector that went out. Those vectors alone lose their causes,
    // and of these only the ones that EXTENDED_AUTO_CLEAR names; for the rest the host has to
    // clear the cause itself.
    const uint32_t sent = kit::SendPendingVectors(function, PENDING_VECTORS);
    for (uint32_t vector = 0; vector < VectorCount(function); ++vector) {
        if (!(sent & Bit(vector))) continue;
        Cell(function, EXTENDED_CAUSE) &=
            ~(CausesOfVector(function, vector) & Cell(function, EXTENDED_AUTO_CLEAR));
    }
}

void SignalExtended(FUNCTION& function, uint32_t causes) {
    causes &= Cell(function, EXTENDED_MASK);
    if (causes == 0) return;
    if (!UsesVectors(function)) return SignalWithoutVector(function);
    // Several causes may mark the same vector, and on the K365 one cause may stand in several
    // bitmaps. The marks are gathered first and sent together after the loop.
    for (uint32_t vector = 0; vector < VectorCount(function); ++vector) {
        if (causes & CausesOfVector(function, vector))
            Cell(function, PENDING_VECTORS) |= Bit(vector);
    }
    SendPendingVectors(function);
}

void SetExtendedCauses(FUNCTION& function, uint32_t offset, uint32_t causes) {
    // The causes are stored whatever the mask says, so that Unmask can still find and signal them
    // later.
    Cell(function, EXTENDED_CAUSE) |= causes;
    SignalExtended(function, causes);
}

void SignalAllocatedVectors(FUNCTION& function, uint32_t causes) {
    for (uint32_t i = 0; i < ALLOCATED_CAUSES; ++i) {
        // The shift brings the field of cause 20 + i to the bottom; the fields above it do no
        // harm, as just the low four bits are looked at. With 0xB0 in the register, i = 1 gives
        // 0xB: valid, vector 3, so cause 21 marks pending bit 3.
        const uint32_t allocation = Cell(function, VECTOR_ALLOCATION) >> 4 * i;
        if ((causes & Bit(FIRST_ALLOCATED_CAUSE + i)) && (allocation & ALLOCATION_VALID)) {
            Cell(function, PENDING_VECTORS) |= Bit(ALLOCATION_VECTOR.Of(allocation));
        }
    }
    SendPendingVectors(function);
}

void Signal(FUNCTION& function, uint32_t causes) {
    // A cause must pass MASK before the way to the host is chosen. On the K365 with vectors it
    // then shrinks to OTHER_CAUSES, which has to pass EXTENDED_MASK as well; later types with
    // vectors send nothing from here.
    causes &= Cell(function, MASK);
    if (causes == 0) return;
    if (!UsesVectors(function)) return SignalWithoutVector(function);
    if (TypeOf(function) < K365) SignalAllocatedVectors(function, causes);
    if (TypeOf(function) == K365) SetExtendedCauses(function, EXTENDED_CAUSE_SET, OTHER_CAUSES);
}

// A model has no thread: it notices a change of the link when the host looks.
uint32_t ReadCause(FUNCTION& function, uint32_t offset) {
    const bool up = LinkOfPort(function).Up;
    bool& was_up = function.State.Of<LAST_LINK>().Up;
    // Up and down both count as a change. The bit is stored but not signalled, as the host is
    // reading it at this moment. A link that fell and came back between two reads leaves no trace.
    if (up != was_up) Cell(function, CAUSE) |= CAUSE_LINK_CHANGED;
    was_up = up;
    return Cell(function, CAUSE);
}

void SetCauses(FUNCTION& function, uint32_t offset, uint32_t causes) {
    RaiseCauses(function, causes);
}

void Unmask(FUNCTION& function, uint32_t offset, uint32_t causes) {
    // fetch_or returns the old mask, so this keeps only the bits that were closed before. With a
    // mask of 0x05, writing 0x84 opens 0x80. Causes that were open already were signalled when
    // they were raised and are not signalled again.
    const uint32_t opened = causes & ~Cell(function, offset).fetch_or(causes);
    if (offset == MASK) Signal(function, opened & Cell(function, CAUSE));
    if (offset == EXTENDED_MASK) SignalExtended(function, opened & Cell(function, EXTENDED_CAUSE));
}

void Mask(FUNCTION& function, uint32_t offset, uint32_t causes) {
    // Causes and pending vectors stay as they are; masking just keeps later signals back.
    Cell(function, offset == MASK_CLEAR ? MASK : EXTENDED_MASK) &= ~causes;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CAUSE, .ClearOnRead = ALL_BITS, .ClearOnOne = ALL_BITS, .Read = ReadCause},
    {.Offset = CAUSE_SET, .Write = SetCauses},
    {.Offset = MASK, .Write = Unmask},
    {.Offset = MASK_CLEAR, .Write = Mask},
};

constexpr REGISTER kExtendedRegisters[] = {
    {.Offset = EXTENDED_CAUSE_SET, .Write = SetExtendedCauses},
    {.Offset = EXTENDED_MASK, .Write = Unmask},
    {.Offset = EXTENDED_MASK_CLEAR, .Write = Mask},
    {.Offset = EXTENDED_CAUSE, .ClearOnRead = ALL_BITS, .ClearOnOne = ALL_BITS},
};

constexpr REGISTER kVectorRegisters[] = {{.Offset = PENDING_VECTORS, .ClearOnOne = ALL_BITS}};

}  // namespace

// The way in for other topics, and for a write to CAUSE_SET. A masked cause remains in CAUSE until
// the host clears it or opens its mask.
void RaiseCauses(FUNCTION& function, uint32_t causes) {
    Cell(function, CAUSE) |= causes;
    Signal(function, causes);
}

void ConnectVectorTable(FUNCTION& function) {
    MACHINE_DEVICE* device = function.Device;
    MachineAddResource(device, VECTOR_TABLE_RESOURCE, MACHINE_RESOURCE_KIND::MEMORY32,
                       VECTOR_TABLE_SPACE);
    // MSI-X states the size of its table as the count less one, so 5 vectors are written as 4. The
    // host can change the enable bit and the function mask, not the size.
    MachineDefineConfig(device, MSI_X_CONTROL, 2, VectorCount(function) - 1, MSI_X_WRITABLE);
    // The low three bits of this dword name the resource and the others the offset in it, so the
    // bare number puts the table at offset 0.
    MachineDefineConfig(device, MSI_X_TABLE_PLACE, 4, VECTOR_TABLE_RESOURCE);
}

bool IsVectorTable(const FUNCTION& function, uint32_t resource) {
    return resource == VECTOR_TABLE_RESOURCE && function.InterruptTable != nullptr;
}

void WriteVectorTable(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value) {
    MachineStore(function.InterruptTable, offset, bytes, value);
    // The write may have unmasked an entry, so vectors that are still pending get another chance
    // to go out.
    if (UsesVectors(function)) SendPendingVectors(function);
}

extern const TOPIC kInterruptTopic = {.Registers = kRegisters};
extern const TOPIC kExtendedInterruptTopic = {.Registers = kExtendedRegisters};
extern const TOPIC kVectorTopic = {.Registers = kVectorRegisters};

}  // namespace dovra_model
