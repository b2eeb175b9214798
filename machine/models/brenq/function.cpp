// The registers that tell a function who it is and what it owns, and the controller's timer.
#include "machine/models/brenq/function.h"

#include <algorithm>
#include <bitset>

#include "machine/models/brenq/core/reset.h"

namespace brenq_model {
namespace {

constexpr uint32_t ACCESS_MODE = 0x7'8E8C;
constexpr uint32_t ACCESS_DIRECT = Bit(0);
constexpr uint32_t ACCESS_WRITABLE = Bit(1);

constexpr uint32_t PIN_CONTROL = 0x8'8100;
constexpr uint32_t PIN_COUNT = 30;
constexpr BITS PIN_LED_MODE = {16, 12};
constexpr BITS PIN_PURPOSE = {9, 7};
constexpr BITS PIN_PORT = {1, 0};
constexpr uint32_t PURPOSE_LED = 1;
constexpr uint32_t kLedModes[LEDS_PER_PORT] = {10, 1};  // the first is not the host's to change

constexpr uint32_t MICROSECOND_TIMER = 0x8'81BC;
constexpr uint32_t FUNCTION_RESET = 0x9'2400;
constexpr uint32_t FUNCTION_NUMBER = 0x9'C000;

constexpr uint32_t PORT_STATE = 0xB'8120;
constexpr uint32_t PORT_ABSENT = Bit(0);

constexpr uint32_t INTERRUPT_COUNTS = 0xB'E494;
constexpr BITS INTERRUPTS_OF_VIRTUAL_FUNCTION = {23, 13};
constexpr BITS INTERRUPTS_OF_FUNCTION = {12, 2};

constexpr uint32_t BUS_FEATURES = 0xB'E4A8;
constexpr uint32_t WIDE_FUNCTION_NUMBERS = Bit(4);

constexpr uint32_t FILTER_MEMORY = 0xC'20D0;

constexpr uint32_t PREDISABLE = 0xE'6500;
constexpr uint32_t PREDISABLE_TAKE_BACK = Bit(31);
constexpr uint32_t PREDISABLE_ASK = Bit(30);
constexpr BITS PREDISABLE_QUEUE = {10, 0};
// 2048 queues at 128 a register make 16 registers.
constexpr uint32_t QUEUES_PER_PREDISABLE = 128;

constexpr uint32_t QUEUE_RANGE = 0x1C'0400;
constexpr uint32_t RANGE_VALID = Bit(31);
constexpr BITS LAST_QUEUE = {26, 16};
constexpr BITS FIRST_QUEUE = {10, 0};
constexpr uint32_t CONTROLLER_QUEUES = 2048;
constexpr uint32_t DEFAULT_QUEUES = 64;

constexpr uint32_t PORT_NUMBER = 0x1C'0480;

constexpr uint32_t VIRTUAL_FUNCTION_RANGE = 0x1C'0500;
constexpr BITS LAST_VIRTUAL_FUNCTION = {15, 8};
constexpr BITS FIRST_VIRTUAL_FUNCTION = {7, 0};

constexpr uint32_t FUNCTION_COUNT = 0x1C'0AB4;

constexpr uint32_t FRAME_LIMITS = 0x1E'2140;
constexpr BITS LONGEST_FRAME = {31, 16};

struct PREDISABLED {
    // Indexed by the controller's queue numbers, not by those a function counts from 0.
    std::bitset<CONTROLLER_QUEUES> Queues;
};

void WriteAccessMode(FUNCTION& function, uint32_t offset, uint32_t value) {
    auto& cell = Cell(function, offset);
    // The host can change the writable bit alone. ACCESS_DIRECT stays as Reset took it from the
    // device's settings.
    cell = (cell & ~ACCESS_WRITABLE) | (value & ACCESS_WRITABLE);
}

uint32_t ReadTimer(FUNCTION& function, uint32_t offset) {
    // The low 32 bits of the time, so the timer wraps to 0 after 0xFFFF'FFFF. Users should compare
    // differences.
    return static_cast<uint32_t>(MachineTime()) + SwitchesOf(*function.Controller).TimerOffset;
}

uint32_t ReadPortState(FUNCTION& function, uint32_t offset) {
    const uint32_t port = (offset - PORT_STATE) / 4;
    // Worked out at each read from the functions present, so the answer is the same whichever
    // function asks.
    const bool served = std::ranges::any_of(function.Controller->Functions,
                                            [&](FUNCTION* other) { return other->Port == port; });
    return served ? 0 : PORT_ABSENT;
}

uint32_t ReadFunctionCount(FUNCTION& function, uint32_t offset) {
    return function.Controller->Functions.size();
}

void WritePredisable(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The register picks the block of 128 and the value the queue within it. Queue 5 written to
    // 0xE'6504 is 1 * 128 + 5 = 133; writing 133 there gives the same, because of the remainder.
    const uint32_t queue = (offset - PREDISABLE) / 4 * QUEUES_PER_PREDISABLE +
                           PREDISABLE_QUEUE.Of(value) % QUEUES_PER_PREDISABLE;
    auto& queues = function.Controller->State.Of<PREDISABLED>().Queues;
    if (value & PREDISABLE_ASK) queues.set(queue);
    // Comes second, so taking back wins if a write has both bits.
    if (value & PREDISABLE_TAKE_BACK) queues.reset(queue);
    // The two request bits are dropped, so they act once and read as 0.
    Cell(function, offset) = value & ~(PREDISABLE_ASK | PREDISABLE_TAKE_BACK);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = ACCESS_MODE, .Write = WriteAccessMode},
    {.Offset = PIN_CONTROL, .Count = PIN_COUNT, .Shared = true},
    {.Offset = MICROSECOND_TIMER, .Read = ReadTimer},
    {.Offset = FUNCTION_RESET, .Write = WriteFunctionReset},
    {.Offset = FUNCTION_NUMBER, .ReadOnly = ALL_BITS},
    {.Offset = PORT_STATE, .Count = PORT_COUNT, .Read = ReadPortState},
    {.Offset = INTERRUPT_COUNTS,
     .PowerOnValue = INTERRUPTS_OF_VIRTUAL_FUNCTION.With(INTERRUPTS_PER_VIRTUAL_FUNCTION) |
                     INTERRUPTS_OF_FUNCTION.With(INTERRUPTS_PER_FUNCTION),
     .ReadOnly = ALL_BITS},
    {.Offset = BUS_FEATURES, .PowerOnValue = WIDE_FUNCTION_NUMBERS, .ReadOnly = ALL_BITS},
    {.Offset = FILTER_MEMORY, .PowerOnValue = 0x2000, .ReadOnly = ALL_BITS},
    {.Offset = PREDISABLE,
     .Count = CONTROLLER_QUEUES / QUEUES_PER_PREDISABLE,
     .Shared = true,
     .Write = WritePredisable},
    {.Offset = QUEUE_RANGE, .ReadOnly = ALL_BITS},
    {.Offset = PORT_NUMBER, .ReadOnly = ALL_BITS},
    {.Offset = VIRTUAL_FUNCTION_RANGE, .ReadOnly = ALL_BITS},
    {.Offset = FUNCTION_COUNT, .Read = ReadFunctionCount},
    {.Offset = FRAME_LIMITS, .PowerOnValue = LONGEST_FRAME.With(12'288)},
};

bool Create(FUNCTION& function) {
    // Functions beyond the number of ports share ports: number PORT_COUNT is on port 0 again.
    function.Port = function.Number % PORT_COUNT;
    // Ranges lie end to end in the order of creation. After two functions with 64 queues each, the
    // next one starts at 128. This depends on the counts of the earlier functions being final by
    // now.
    for (FUNCTION* other : function.Controller->Functions) {
        QueuesOf(function).First += QueuesOf(*other).Count;
    }
    // What the earlier functions have left is both the upper limit of the setting and a cap on its
    // default, so no range runs past the controller's last queue. It may be 0, and then the
    // function has no queues.
    const uint32_t left = CONTROLLER_QUEUES - QueuesOf(function).First;
    QueuesOf(function).Count =
        MachineNumberSetting(function.Device, "queues", std::min(DEFAULT_QUEUES, left), left);
    return true;
}

void SetUpLeds(FUNCTION& function) {
    for (uint32_t led = 0; led < PORT_COUNT * LEDS_PER_PORT; led++) {
        // The LEDs of one port have neighbouring pins: the remainder chooses the mode and the
        // quotient the port.
        Cell(function, PIN_CONTROL + 4 * (FIRST_LED_PIN + led)) =
            PIN_LED_MODE.With(kLedModes[led % LEDS_PER_PORT]) | PIN_PURPOSE.With(PURPOSE_LED) |
            PIN_PORT.With(led / LEDS_PER_PORT);
    }
}

uint32_t QueueRange(FUNCTION& function) {
    // The register names its last queue inclusively and so can't express an empty range; a cleared
    // valid bit does that. With First = 64 and Count = 64 the range reads 64 to 127.
    if (QueuesOf(function).Count == 0) return 0;
    return RANGE_VALID | LAST_QUEUE.With(QueuesOf(function).First + QueuesOf(function).Count - 1) |
           FIRST_QUEUE.With(QueuesOf(function).First);
}

uint32_t VirtualFunctionRange(const FUNCTION& function) {
    // Each function has a block of the same size, so the number alone gives its place.
    const uint32_t first = function.Number * VIRTUAL_FUNCTIONS_PER_FUNCTION;
    return RANGE_VALID | LAST_VIRTUAL_FUNCTION.With(first + VIRTUAL_FUNCTIONS_PER_FUNCTION - 1) |
           FIRST_VIRTUAL_FUNCTION.With(first);
}

void Reset(FUNCTION& function, RESET kind) {
    auto& predisabled = function.Controller->State.Of<PREDISABLED>().Queues;
    // Every kind of reset clears the marks of the function's own queues. Those of other functions
    // are in the same set and must survive.
    for (uint32_t i = 0; i < QueuesOf(function).Count; i++)
        predisabled.reset(QueuesOf(function).First + i);
    // Clears the request for a reset, so that the host reads 0 once it is over.
    Cell(function, FUNCTION_RESET) = 0;
    // What follows depends on settings and on numbers fixed at creation, so it is written at
    // power-on alone.
    if (kind != RESET::POWER) return;
    const bool direct = MachineNumberSetting(function.Device, "direct", 0, 1) != 0;
    Cell(function, ACCESS_MODE) = direct ? ACCESS_DIRECT : 0;
    Cell(function, FUNCTION_NUMBER) = function.Number;
    Cell(function, PORT_NUMBER) = function.Port;
    Cell(function, QUEUE_RANGE) = QueueRange(function);
    Cell(function, VIRTUAL_FUNCTION_RANGE) = VirtualFunctionRange(function);
    // The pins are shared by the functions; the first one sets them up once for all.
    if (IsFirst(function)) SetUpLeds(function);
}

}  // namespace

extern const TOPIC kFunctionTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

bool IsQueuePredisabled(FUNCTION& function, uint32_t queue) {
    // The queue counts from the function's first one: with First = 64, queue 3 is bit 67.
    return function.Controller->State.Of<PREDISABLED>().Queues.test(QueuesOf(function).First +
                                                                    queue);
}

}  // namespace brenq_model

using namespace brenq_model;

bool BrenqModelIsQueuePredisabled(MACHINE_DEVICE* device, uint32_t queue) {
    // Takes the controller's own queue number, unlike IsQueuePredisabled, and adds no offset. From
    // 2048 on, test() throws std::out_of_range.
    return ENTRY(device).Controller.State.Of<PREDISABLED>().Queues.test(queue);
}
