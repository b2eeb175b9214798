#include "module5/brenq_base_driver.h"

#include <gtest/gtest.h>

#include "module5/brenq_descriptor.h"
#include "module5/brenq_fixture.h"

namespace {

TEST(BrenqBaseDriver, RepeatsOnlyWhileTheFlashIsBusyAndFor180Seconds) {
    COMPUTER computer;
    uint32_t requests = 0;
    const auto third_answers = [&] { return ++requests < 3 ? VEK_FLASH_BUSY : VEK_IO_FAILURE; };
    EXPECT_EQ(_VekBrenqBaseDriverRetry(third_answers), VEK_IO_FAILURE);
    EXPECT_EQ(requests, 3u);

    const uint64_t start = MachineTime();
    EXPECT_EQ(_VekBrenqBaseDriverRetry([] { return VEK_FLASH_BUSY; }), VEK_FLASH_BUSY);
    EXPECT_NEAR((MachineTime() - start) / 1e6, 180, 0.2);
}

// This system's base driver offers none of the services.
TEST(BrenqBaseDriver, ChecksArgumentsFirstAndNeverReportsARefusalAsSuccess) {
    BRENQ_OPEN_BENCH bench;
    uint16_t words[2] = {};
    EXPECT_EQ(_VekBrenqBaseDriverReadEeprom16(bench.Handle, 0x8000, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverReadEeprom16(bench.Handle, 0x7FFF, words), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadEepromBuffer16(bench.Handle, 0xFFFF'FFFF, 2, words),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverWriteEeprom16(bench.Handle, 0x8000, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverWriteEeprom16(bench.Handle, 0, 0), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverUpdateEepromChecksum(bench.Handle), VEK_NOT_IMPLEMENTED);

    brenq_aq_desc desc = brenq_aq_build(0x0701);
    uint16_t length = sizeof words;
    EXPECT_EQ(_VekBrenqBaseDriverSendAdminCommand(bench.Handle, &desc, nullptr, &length, true),
              VEK_INVALID_PARAMETER);
    EXPECT_NE(_VekBrenqBaseDriverSendAdminCommand(bench.Handle, &desc, words, &length, true),
              VEK_SUCCESS);
}

}  // namespace
