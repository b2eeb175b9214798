// For tests of flash modules and whole images: an adapter together with an image of its flash. The
// layout is worked out here from the bytes alone, without the library.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "adapter.h"
#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"

using FLASH_BYTES = std::vector<uint8_t>;

constexpr char kIntegrated[] = "device=0x37CC revision=1";

inline uint32_t BankOf(std::span<const uint8_t> image) {
    return (image[0] & 0xC0) == 0x40 ? 0 : 0x1'0000;
}

inline uint16_t WordOf(std::span<const uint8_t> image, uint32_t word) {
    const uint32_t at = BankOf(image) + 2 * word;
    return static_cast<uint16_t>(image[at] | image[at + 1] << 8);
}

inline void SetWordOf(std::span<uint8_t> image, uint32_t word, uint16_t value) {
    std::memcpy(&image[BankOf(image) + 2 * word], &value, sizeof value);
}

inline uint32_t StartOf(std::span<const uint8_t> image, uint32_t pointer_word) {
    const uint16_t pointer = WordOf(image, pointer_word);
    return pointer & 0x8000 ? (pointer & 0x7FFF) * 4096 : pointer * 2;
}

inline FLASH_BYTES ModuleOf(std::span<const uint8_t> image, uint32_t pointer_word, uint32_t size) {
    const auto module = image.subspan(StartOf(image, pointer_word), size);
    return {module.begin(), module.end()};
}

inline void MoveToSecondBank(FLASH_BYTES& image) {
    std::copy_n(image.begin(), 0x1'0000, image.begin() + 0x1'0000);
    std::fill_n(image.begin(), 0x1'0000, 0xFF);
}

// No two pages are alike, and no byte is 0xFF.
inline FLASH_BYTES FlashPattern(uint32_t size) {
    FLASH_BYTES bytes(size);
    for (uint32_t i = 0; i < size; ++i) bytes[i] = (i + i / 4096) % 251;
    return bytes;
}

struct BRENQ_IMAGE_BENCH : BRENQ_OPEN_BENCH {
    explicit BRENQ_IMAGE_BENCH(const std::string& settings = "",
                               VEK_INIT_FLAGS flags = kBrenqToolsFlags,
                               const std::string& more = "")
        : BRENQ_OPEN_BENCH(settings, flags, more) {
        BrenqModelForgetCommands(Device);
    }

    uint32_t Length() const { return static_cast<uint32_t>(Image.size()); }
    bool FlashEquals(const FLASH_BYTES& bytes) const {
        return std::memcmp(Flash.data(), bytes.data(), bytes.size()) == 0;
    }

    std::vector<BRENQ_MODEL_COMMAND> Commands(uint16_t opcode) const {
        auto commands = BrenqModelCommands(Device);
        std::erase_if(commands, [&](const auto& c) { return c.Request.Opcode() != opcode; });
        return commands;
    }

    // The lock too, unless it was the very command that gives it back that failed.
    void ExpectAllGivenBack(bool lock_too = true) const {
        EXPECT_FALSE(Handle->Flash.ReadOwned || Handle->Flash.WriteOwned);
        for (const uint32_t tools_ring_length : {0x8'0240, 0x8'02C0}) {
            EXPECT_EQ(ModelRegister(Device, tools_ring_length), 0u);
        }
        EXPECT_FALSE(lock_too && BrenqModelNvmAccess(Device) != 0);
    }

    std::span<uint8_t> Flash = BrenqModelFlash(Device);
    FLASH_BYTES Image{Flash.begin(), Flash.end()};  // at first as the factory made the flash
    BRENQ_MODEL_SWITCHES& Switches = BrenqModelSwitches(Device);
};
