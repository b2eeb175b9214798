// The second generation's sideband. A command fetches its register into the data register, unless
// data are written while it is still busy: these go the other way.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t SIDEBAND_ORDER = 0xB'E708;
constexpr uint32_t ORDER_BUSY = Bit(31);
constexpr BITS ORDER_DESTINATION = {30, 28};
constexpr BITS ORDER_ERROR = {19, 18};
constexpr BITS ORDER_PORT = {16, 16};
constexpr BITS ORDER_REGISTER = {15, 0};
constexpr uint32_t SIDEBAND_DATA = 0xB'E70C;

constexpr uint64_t ORDER_TIME = 40;

using UNITS = std::map<uint32_t, uint32_t>;  // by the bits of an order that name a register

struct ORDER {
    JOB Job;
    bool HasData = false;
};

// Masks out the busy and error bits, so an order finds the same register whatever its state. A
// register springs up as zero on first use, and later insertions into the map leave the reference
// valid.
uint32_t& Target(FUNCTION& function, uint32_t order) {
    constexpr uint32_t NAME = ORDER_DESTINATION.Mask() | ORDER_PORT.Mask() | ORDER_REGISTER.Mask();
    return function.Controller->State.Of<UNITS>()[order & NAME];
}

// Orders complete lazily: the first access that finds the job ended carries it out, whichever of
// the two registers is read.
uint32_t Read(FUNCTION& function, uint32_t offset) {
    ORDER& state = function.State.Of<ORDER>();
    if (!state.Job.Ends()) return Cell(function, offset);
    auto& order = Cell(function, SIDEBAND_ORDER);
    auto& data = Cell(function, SIDEBAND_DATA);
    order &= ~ORDER_BUSY;
    if (!IsSecondGeneration(*function.Controller) ||
        ORDER_DESTINATION.Of(order) >= BRENQ_MODEL_SIDEBAND_DESTINATIONS) {
        // A failed order leaves both the data register and the target untouched.
        order |= ORDER_ERROR.With(1);
    } else if (state.HasData) {
        Target(function, order) = data;
    } else {
        data = Target(function, order);
    }
    return Cell(function, offset);
}

void WriteOrder(FUNCTION& function, uint32_t offset, uint32_t value) {
    // Goes through Read so that an order already due is finished first. While one is still
    // running, the new one is dropped.
    if (Read(function, offset) & ORDER_BUSY) return;
    Cell(function, offset) = (value & ~ORDER_ERROR.Mask()) | ORDER_BUSY;
    ORDER& state = function.State.Of<ORDER>();
    // Forgets data written before this order. Only a data write that follows the order turns it
    // into a store; otherwise it fetches.
    state.HasData = false;
    state.Job.Start(ORDER_TIME);
}

void WriteData(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    function.State.Of<ORDER>().HasData = true;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = SIDEBAND_ORDER, .Read = Read, .Write = WriteOrder},
    {.Offset = SIDEBAND_DATA, .Read = Read, .Write = WriteData},
};

void Reset(FUNCTION& function, RESET kind) {
    // Other kinds of reset leave a running job and its direction alone.
    if (kind == RESET::POWER) function.State.Of<ORDER>() = {};
}

}  // namespace

extern const TOPIC kSidebandTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace brenq_model

using namespace brenq_model;

// Builds the same key as an order from this device's port would, so a test sees and changes what
// the driver does.
uint32_t& BrenqModelSidebandRegister(MACHINE_DEVICE* device, uint32_t destination, uint32_t reg) {
    const ENTRY entry(device);
    return Target(entry.Function, ORDER_DESTINATION.With(destination) |
                                      ORDER_PORT.With(entry.Function.Port) |
                                      ORDER_REGISTER.With(reg));
}
