// The line buffers that a text is wrapped into, for the life of a block.
#pragma once
#include "rof/console.h"
#include "vek/os.h"

struct ROF_TEXT_LINES {
    // At most ROF_MAX_SCREEN_ROWS lines.
    ROF_TEXT_LINES(uint32_t lines, uint32_t width)
        : Block(VekAllocate<char>(lines * (width + 1) + 1)) {
        for (uint32_t i = 0; Block != nullptr && i < lines; ++i) Lines[i] = Block + i * (width + 1);
    }
    ROF_TEXT_LINES(const ROF_TEXT_LINES&) = delete;
    ~ROF_TEXT_LINES() { VekFreeMemory(Block); }

    char* const Block;  // null: no memory
    char* Lines[ROF_MAX_SCREEN_ROWS] = {};
    uint8_t Count = 0;
    uint8_t Longest = 0;
};
