// The table of flow filters and the commands that change it.
#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/flow_filter_model.h"

namespace lorvex_model {
namespace {

constexpr uint32_t FILTER_CONTROL = 0xEE00;
constexpr uint32_t INITIALISED = Bit(3);
constexpr uint32_t FIRST_FIELD = 0xEE0C;
constexpr uint32_t HASH = 0xEE28;

constexpr uint32_t FILTER_COMMAND = 0xEE2C;
constexpr uint32_t CLEAR_TABLE = Bit(8);
constexpr uint32_t EXISTS = Bit(2);
constexpr BITS CODE = {1, 0};
constexpr uint32_t ADD = 1;
constexpr uint32_t REMOVE = 2;
constexpr uint32_t QUERY = 3;

constexpr uint32_t STATISTICS = 0xEE4C;

constexpr uint64_t kLatencyUs = 5;

struct TABLE {
    std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> Filters;
};

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~INITIALISED;
    After(function, kLatencyUs, [&function] { Cell(function, FILTER_CONTROL) |= INITIALISED; });
}

void Add(FUNCTION& function, uint32_t command) {
    if (!(Cell(function, FILTER_CONTROL) & INITIALISED)) return;
    LORVEX_MODEL_FLOW_FILTER& filter = function.State.Of<TABLE>().Filters[Cell(function, HASH)];
    filter.Command = command;
    for (uint32_t i = 0; i < std::size(filter.Fields); i++) {
        filter.Fields[i] = Cell(function, FIRST_FIELD + 4 * i);
    }
}

// A command takes effect at once, for signature filters follow each other without a wait.
void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t command) {
    auto& filters = function.State.Of<TABLE>().Filters;
    Cell(function, offset) = command & ~EXISTS;
    if (command & CLEAR_TABLE) filters.clear();
    if (CODE.Of(command) == 0) return;
    if (CODE.Of(command) == ADD) Add(function, command);
    if (CODE.Of(command) == REMOVE) filters.erase(Cell(function, HASH));
    const bool found = CODE.Of(command) == QUERY && filters.contains(Cell(function, HASH));
    After(function, kLatencyUs, [&function, command, found] {
        if (Cell(function, FILTER_COMMAND) != (command & ~EXISTS)) return;  // a later one runs
        Cell(function, FILTER_COMMAND) = (command & ~(CODE.Mask() | EXISTS)) | (found ? EXISTS : 0);
    });
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<TABLE>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = FILTER_CONTROL, .Write = WriteControl},
    {.Offset = FILTER_COMMAND, .Write = WriteCommand},
    {.Offset = STATISTICS, .Count = 5, .ReadOnly = ALL_BITS, .ClearOnRead = ALL_BITS},
};

}  // namespace

extern const TOPIC kFlowFilterTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

std::map<uint32_t, LORVEX_MODEL_FLOW_FILTER> LorvexModelFlowFilters(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    return entry.Function.State.Of<TABLE>().Filters;
}
