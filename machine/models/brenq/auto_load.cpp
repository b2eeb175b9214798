// The registers that core and global resets load from the shadow RAM.
#include <algorithm>

#include "machine/models/brenq/shadow_ram.h"

namespace brenq_model {
namespace {

// By the two stride fields of a record's argument.
constexpr uint32_t kRunStrides[] = {4, 0x20, 0x80, 0};
constexpr uint32_t kBlockStrides[] = {4, 0x20, 0x80, 0, 2, 4, 8, 0x10};

void Load(FUNCTION& function, uint32_t pointer_word) {
    const auto word = [&](uint32_t at) -> uint32_t { return ShadowWord(*function.Controller, at); };
    const auto load = [&](uint32_t offset, uint32_t at) {
        if (offset - LOADED_REGISTERS >= LOADED_REGISTER_BYTES) return;
        Cell(function, offset) = word(at) | word(at + 1) << 16;
    };
    const uint32_t start = word(pointer_word);
    const uint32_t end = std::min(start + word(start), BANK_WORDS);
    for (uint32_t at = start + 1; at < end;) {
        const uint32_t header = word(at) | word(at + 1) << 16;
        const uint32_t offset = RECORD_REGISTER.Of(header);
        const uint32_t type = RECORD_TYPE.Of(header);
        const uint32_t argument = word(at + 2);
        const uint32_t count = RECORD_COUNT.Of(argument);
        at += 3;
        if (type == RECORD_ONE) load(offset, at++ - 1);
        for (uint32_t i = 0; type == RECORD_RUN && i < count; i++, at += 2) {
            load(offset + i * kRunStrides[RECORD_RUN_STRIDE.Of(argument)], at);
        }
        if (type == RECORD_BLOCK || type == RECORD_INDEXED_BLOCK) {
            at += 2 * count * kBlockStrides[RECORD_BLOCK_STRIDE.Of(argument)];
        }
        if (type == RECORD_INDEXED_BLOCK) at += 4 * count;
    }
}

void Reset(FUNCTION& function, RESET kind) {
    if (NvmModeOf(*function.Controller).Blank) return;
    if (kind >= RESET::GLOBAL) Load(function, GLOBAL_LOAD_POINTER);
    if (kind >= RESET::CORE) Load(function, CORE_LOAD_POINTER);
}

}  // namespace

extern const TOPIC kAutoLoadTopic = {.Reset = Reset};

}  // namespace brenq_model
