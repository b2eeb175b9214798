// The windows to the packet buffer and to the memory of the queues, from the K365 on. Before it the
// buffer is plain registers. No frame passes through these memories.
#include <array>
#include <map>

#include "machine/models/dovra/controller.h"

namespace dovra_model {
namespace {

constexpr uint32_t PAGE_BYTES = 0x1000;
constexpr uint32_t LINE_BYTES = 16;
using LINE = std::array<uint32_t, LINE_BYTES / 4>;

// ---- The K365: pages of 4 KB

constexpr uint32_t PAGE_SELECT = 0x3400;
constexpr uint32_t PAGE = 0x1'0000;

// ---- From the K366 on: one line at a time

constexpr uint32_t LINE_CONTROL = 0x3100;
constexpr uint32_t COMMIT = Bit(31);
constexpr uint32_t FETCH = Bit(30);
constexpr BITS LINE_NUMBER = {29, 4};  // with its region
constexpr uint32_t LINE_DATA = 0x3110;

constexpr uint32_t RECEIVE_SIZES = 0x2404;
constexpr uint32_t SWITCH_SIZES = 0x3004;
constexpr uint32_t TRANSMIT_SIZES = 0x3404;

constexpr uint32_t FUNCTION_STATES = 0x5B30;
constexpr uint32_t kPortEnabled[] = {Bit(2), Bit(8), Bit(12), Bit(16)};

// ---- The queues

constexpr uint32_t RECEIVE_QUEUES = 0x6000;
constexpr uint32_t RECEIVE_QUEUE_PAGE = 0x25FC;
constexpr uint32_t TRANSMIT_QUEUES = 0x7000;
constexpr uint32_t TRANSMIT_QUEUE_PAGE = 0x35FC;
constexpr BITS QUEUE_PAGE = {1, 0};

struct MEMORIES {
    std::map<uint32_t, LINE> Lines;
    LINE Gathered = {};
    std::map<uint32_t, uint32_t> QueueDwords;
};

// The ports of K330, K475 and K476 have one memory between them.
MEMORIES& MemoriesOf(FUNCTION& function) {
    return (IsType(function, K330, K476) ? function.Controller->State : function.State)
        .Of<MEMORIES>();
}

LINE& LineOnPage(FUNCTION& function, uint32_t offset) {
    const uint32_t address = Cell(function, PAGE_SELECT) * PAGE_BYTES + offset - PAGE;
    return MemoriesOf(function).Lines[address / LINE_BYTES];
}

uint32_t ReadPage(FUNCTION& function, uint32_t offset) {
    return LineOnPage(function, offset)[offset % LINE_BYTES / 4];
}

// A line is stored with its last dword, from whatever has been gathered.
void WritePage(FUNCTION& function, uint32_t offset, uint32_t value) {
    LINE& gathered = MemoriesOf(function).Gathered;
    gathered[offset % LINE_BYTES / 4] = value;
    if (offset % LINE_BYTES == LINE_BYTES - 4) LineOnPage(function, offset) = gathered;
}

void WriteLineControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~(COMMIT | FETCH);
    LINE& line = MemoriesOf(function).Lines[LINE_NUMBER.Of(value)];
    for (uint32_t i = 0; i < line.size(); i++) {
        if (value & COMMIT) line[i] = Cell(function, LINE_DATA + 4 * i);
        if (value & FETCH) Cell(function, LINE_DATA + 4 * i) = line[i];
    }
}

uint32_t ReadFunctionStates(FUNCTION& function, uint32_t offset) {
    uint32_t states = Cell(function, offset);
    for (const FUNCTION* port : function.Controller->Functions) {
        if (port->Number < std::size(kPortEnabled)) states |= kPortEnabled[port->Number];
    }
    return states;
}

uint32_t& QueueDword(FUNCTION& function, uint32_t offset) {
    const uint32_t select = offset < TRANSMIT_QUEUES ? RECEIVE_QUEUE_PAGE : TRANSMIT_QUEUE_PAGE;
    return MemoriesOf(function).QueueDwords[QUEUE_PAGE.Of(Cell(function, select)) << 16 | offset];
}

// K330, K475 and K476 have codes in these registers, and start with 0.
void ResetSizes(FUNCTION& function, RESET kind) {
    if (TypeOf(function) == K366) {
        Cell(function, RECEIVE_SIZES) = 64;
        Cell(function, TRANSMIT_SIZES) = 40;
        Cell(function, SWITCH_SIZES) = 20;
    } else if (TypeOf(function) >= K461) {
        Cell(function, RECEIVE_SIZES) = 2 << 6 | 34;
        Cell(function, TRANSMIT_SIZES) = 4 << 24 | 20;
    }
}

void ForgetAtPowerOn(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER) MemoriesOf(function) = {};
}

constexpr REGISTER kPageRegisters[] = {
    {.Offset = PAGE, .Count = PAGE_BYTES / 4, .Read = ReadPage, .Write = WritePage},
};
constexpr REGISTER kLineRegisters[] = {{.Offset = LINE_CONTROL, .Write = WriteLineControl}};
constexpr REGISTER kStateRegisters[] = {{.Offset = FUNCTION_STATES, .Read = ReadFunctionStates}};
constexpr REGISTER kQueueRegisters[] = {
    {.Offset = RECEIVE_QUEUES,
     .Count = 2 * PAGE_BYTES / 4,
     .Read = [](FUNCTION& function, uint32_t offset) { return QueueDword(function, offset); },
     .Write = [](FUNCTION& function, uint32_t offset,
                 uint32_t value) { QueueDword(function, offset) = value; }},
};

}  // namespace

extern const TOPIC kPagedBufferTopic = {.Registers = kPageRegisters};
extern const TOPIC kBufferWindowTopic = {.Registers = kLineRegisters, .Reset = ResetSizes};
extern const TOPIC kFunctionStateTopic = {.Registers = kStateRegisters};
extern const TOPIC kQueueMemoryTopic = {.Registers = kQueueRegisters, .Reset = ForgetAtPowerOn};

}  // namespace dovra_model
