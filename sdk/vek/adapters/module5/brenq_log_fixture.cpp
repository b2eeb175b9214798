#include "module5/brenq_log_fixture.h"

#include <algorithm>

#include "machine/models/brenq/brenq_model.h"
#include "vek/os.h"

namespace {

// Null for a row that is left out.
const char* KindOf(const MACHINE_LOG_ROW& row, std::initializer_list<uint32_t> registers) {
    if (row.Event == MACHINE_COMMAND) return row.Place >= BRENQ_MODEL_EVENT ? "event" : "cmd";
    if (std::ranges::count(registers, row.Place) == 0) return nullptr;
    if (row.Event == MACHINE_READ) return "r";
    return row.Event == MACHINE_WRITE ? "w" : nullptr;
}

}  // namespace

std::string BrenqTraffic(std::initializer_list<uint32_t> registers) {
    const MACHINE_LOG_ROW* rows = nullptr;
    const uint32_t count = MachineLog(&rows);
    std::string text;
    for (const MACHINE_LOG_ROW& row : std::span(rows, count)) {
        const char* kind = KindOf(row, registers);
        if (kind == nullptr) continue;
        const uint64_t place =
            row.Event == MACHINE_COMMAND ? row.Place % BRENQ_MODEL_EVENT : row.Place;
        char word[24];
        FormatText(word, "%s%s%X", text.empty() ? "" : " ", kind, static_cast<uint32_t>(place));
        text += word;
    }
    return text;
}

bool IsBrenqToolsQueueFree(MACHINE_DEVICE* device) {
    constexpr uint32_t kRegisters[] = {0x80240, 0x802C0, 0x80340, 0x803C0, 0x80440, 0x804C0};
    return std::ranges::all_of(kRegisters,
                               [&](uint32_t offset) { return ModelRegister(device, offset) == 0; });
}
