// A host interface opened for its flash, with views of the part and of the commands that it got.
#pragma once
#include <cstdio>
#include <vector>

#include "module6/jorsk_fixture.h"

using JORSK_BYTES = std::vector<uint8_t>;

inline JORSK_BYTES JorskPattern(uint32_t size, uint32_t seed) {
    JORSK_BYTES bytes(size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>((seed = seed * 69'069 + 1) >> 24);
    return bytes;
}

struct JORSK_FLASH_BENCH : JORSK_OPEN_BENCH {
    explicit JORSK_FLASH_BENCH(const std::string& settings = "",
                               VEK_INIT_FLAGS flags = VEK_INIT_FLASH)
        : JORSK_OPEN_BENCH(settings, "", flags) {}

    JORSK_MODEL_FLASH& Flash() const { return JorskModelFlash(Device); }
    JORSK_BYTES Content(uint32_t offset, uint32_t size) const {
        const auto part = Flash().Bytes.subspan(offset, size);
        return {part.begin(), part.end()};
    }

    // Since the last call, without the status reads: "own 6 2@100 4". "own" takes the semaphore, at
    // which the library looks twice.
    std::string Commands() const {
        std::string text;
        for (const MACHINE_LOG_ROW& row : LOG_VIEW().Commands().Rows) {
            if (row.Place == 0x05 || row.Place == 0xD7) continue;
            char word[24];
            std::snprintf(word, sizeof word, row.Value != 0 ? " %X@%X" : " %X",
                          static_cast<uint32_t>(row.Place), static_cast<uint32_t>(row.Value));
            const bool owns = row.Place == JORSK_MODEL_SEMAPHORE;
            if (!owns || !text.ends_with(" own")) text += owns ? " own" : word;
        }
        MachineClearLog();
        return text.empty() ? text : text.substr(1);
    }

    // Part deselected, controller off, ownership given back, and nothing sent without it.
    bool IsAtRest() const {
        const auto read = [&](uint32_t n) {
            return ModelRegister(Device, JorskModelSwitchRegister(n));
        };
        return !Flash().Selected && Flash().UnownedCommands == 0 && (read(0xC29) & 0x400) == 0 &&
               read(0x442) != UINT32_MAX && !Handle->Flash.ReadOwned && !Handle->Flash.WriteOwned;
    }
};
