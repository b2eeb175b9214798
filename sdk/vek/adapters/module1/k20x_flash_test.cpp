#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "machine/model.h"
#include "module1/k20x_fixture.h"

namespace {

constexpr VEK_INIT_FLAGS kFlags = VEK_INIT_FLASH | VEK_INIT_PCI_COMMAND;

TEST(K20xFlash, IsFoundWhereTheBoardHasOne) {
    struct {
        const char* what;
        const char* settings;
        uint16_t word3;
        bool rom_on;
        uint16_t id;
    } const cases[] = {
        {"a card", "", 0, false, 0xBFD5},
        {"an unknown part", "flashid=0x7A7A", 0, false, 0},
        {"a motherboard without expansion ROM", "", 0x800, false, 0},
        {"mini-PCI", "subsystem=0x4D0F", 0x800, true, 0xBFD5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K20X_BENCH bench(c.settings, 0);
        K20xModelSetWord(bench.Device, 3, c.word3);
        ASSERT_EQ(bench.Open(kFlags), VEK_SUCCESS);
        EXPECT_EQ(bench.Handle->Flash.FlashId, c.id);
        EXPECT_EQ(bench.Handle->Flash.FlashSize, c.id != 0 ? 0x1'0000u : 0);
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0x30, 4),
                  c.rom_on ? MachinePeekConfig(bench.Device, 0x18, 4) | 1 : 0);
        bench.Close();
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0x30, 4), 0u);
    }
}

TEST(K20xFlash, TakesAnImageOverAnOldOneAndRefusesOneBeyondTheWindow) {
    K20X_BENCH bench("", kFlags);
    const std::span<uint8_t> flash = K20xModelFlash(bench.Device);
    std::ranges::fill(flash, 0x5A);
    std::vector<uint8_t> image(0x1'0001);
    std::iota(image.begin(), image.end(), 0);
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(flash[0], 0x5A);
    ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), 3000, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(std::ranges::equal(flash.first(3000), std::span(image).first(3000)));
    EXPECT_EQ(ModelRegister(bench.Device, 0xC) & 3, 2u) << "writes are off again";
}

}  // namespace
