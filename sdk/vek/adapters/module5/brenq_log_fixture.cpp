#include "module5/brenq_log_fixture.h"

#include <algorithm>

#include "machine/models/brenq/brenq_model.h"

bool IsBrenqToolsQueueFree(MACHINE_DEVICE* device) {
    constexpr uint32_t kRegisters[] = {0x80240, 0x802C0, 0x80340, 0x803C0, 0x80440, 0x804C0};
    return std::ranges::all_of(kRegisters,
                               [&](uint32_t offset) { return ModelRegister(device, offset) == 0; });
}
