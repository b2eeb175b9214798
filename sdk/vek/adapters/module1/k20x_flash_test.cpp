#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "machine/model.h"
#include "module1/k20x_fixture.h"
#include "testing/fail_each_step_fixture.h"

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

TEST(K20xFlash, NoLostWritePassesForAWrittenImage) {
    std::vector<uint8_t> expected = {0x12, 0xA5, 0x00};
    std::vector<uint8_t> image = expected;
    expected.resize(0x1'0000, 0xFF);
    uint32_t reported = 0;
    std::vector<uint32_t> left_writable;
    const uint32_t steps = FailEachStep({.Event = MACHINE_WRITE}, [&](FAILING_STEP& step) {
        // A new part each time: one left in the middle of a command would shift the steps.
        K20X_BENCH bench("", kFlags);
        const std::span<uint8_t> window = K20xModelFlash(bench.Device).first(0x1'0000);
        std::ranges::fill(window, 0x5A);
        step.Arm();
        const VEK_STATUS status =
            VekWriteFlashImage(bench.Handle, image.data(), image.size(), nullptr);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        EXPECT_EQ(status == VEK_SUCCESS, std::ranges::equal(window, expected));
        reported += status != VEK_SUCCESS;
        if ((ModelRegister(bench.Device, 0xC) & 3) != 2) left_writable.push_back(step.Number);
    });
    EXPECT_EQ(reported, 1u + 3 * 4)
        << "the write enable and four writes a byte; erasing is retried";
    EXPECT_EQ(left_writable, std::vector{steps}) << "only when the write disable itself is lost";
}

TEST(K20xFlash, AWindowThatCannotBeMappedLeavesNoIdAndTakesNoImage) {
    K20X_BENCH bench("", 0);
    std::vector<uint32_t> part_sizes;
    FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        step.Arm();
        const VEK_STATUS status = bench.Open(kFlags);
        step.Disarm();
        if (status == VEK_SUCCESS && bench.Handle->Flash.FlashBarAddress != 0 &&
            bench.Handle->Flash.FlashWindow == nullptr) {
            const VEK_FLASH_INFO& flash = bench.Handle->Flash;
            EXPECT_EQ(std::tuple(flash.FlashId, flash.FlashSize), std::tuple(0, 0u));
            part_sizes.push_back(flash.FlashDeviceSize);
            uint8_t byte = 0;
            EXPECT_NE(VekWriteFlashImage(bench.Handle, &byte, 1, nullptr), VEK_SUCCESS);
        }
        bench.Close();
    });
    EXPECT_EQ(part_sizes, (std::vector{0u, 0x2'0000u})) << "the probe, then the window itself";
    bench.ExpectLeftovers = true;  // one of the requests unmaps the probe
}

}  // namespace
