#include "module3/hardware/common/lorvex_bypass.h"

#include <gtest/gtest.h>

#include "machine/models/lorvex/bypass_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

using COMMANDS = std::vector<uint32_t>;

TEST(Bypass, ExchangesFramesOnThePinsOfEitherGeneration) {
    for (const uint16_t device : {VEK_DEVICE_V129_F1, VEK_DEVICE_V344_T4}) {
        SCOPED_TRACE(device);
        LORVEX_READY_BENCH bench(device);
        LORVEX_MODEL_BYPASS& chip = LorvexModelBypass(bench.Device);
        chip.Pages[1] = 0x1234'5679;
        chip.Eeprom[0x34] = 0xC5;
        uint32_t answer = 0;
        EXPECT_EQ(MillisecondsOf([&] {
                      EXPECT_EQ(lorvex_bypass_rw(bench.Hw, 0x4000'0001, &answer), LORVEX_SUCCESS);
                  }),
                  132u);
        EXPECT_EQ(answer, 0x5234'5679u);
        uint8_t byte = 0;
        EXPECT_EQ(lorvex_bypass_rd_eep(bench.Hw, 0x1234, &byte), LORVEX_SUCCESS);
        EXPECT_EQ(byte, 0xC5);
        EXPECT_EQ(chip.Commands, (COMMANDS{0x4000'0001, 0xA000'3400, 0x8000'3400}));
        EXPECT_EQ(lorvex_bypass_rw(bench.Hw, 0, nullptr), LORVEX_FAIL_RANGE);
    }
    LORVEX_BENCH other(VEK_DEVICE_V345_T1);
    uint32_t answer = 0;
    EXPECT_EQ(lorvex_bypass_rw_generic(other.Hw, 0, &answer), LORVEX_FAIL_UNKNOWN_DEVICE);
    EXPECT_EQ(lorvex_bypass_set_generic(other.Hw, 0, 0, 0), LORVEX_FAIL_ARGUMENT);
}

TEST(Bypass, ReplacesTheGivenBitsAndReadsTheFirstPageBack) {
    struct {
        const char* what;
        uint32_t command;
        bool deaf;
        lorvex_status status;
        COMMANDS commands;
    } const cases[] = {
        {"page 0", 0, false, LORVEX_SUCCESS, {0, 0x2000'0524, 0}},
        {"page 0 never agrees",
         0,
         true,
         LORVEX_FAIL_BYPASS_WRITE,
         {0, 0x2000'0524, 0, 0, 0, 0, 0, 0}},
        {"page 1 is not read back", 0x4000'0000, true, LORVEX_SUCCESS, {0x4000'0000, 0x6000'0020}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V129_F1);
        LORVEX_MODEL_BYPASS& chip = LorvexModelBypass(bench.Device);
        chip = {.Pages = {0x514, 0}, .IgnoresWrites = c.deaf};
        EXPECT_EQ(lorvex_bypass_set(bench.Hw, c.command, 0x30, 0x20), c.status);
        EXPECT_EQ(chip.Commands, c.commands);
    }
}

TEST(Bypass, JudgesAReadBackByItsPage) {
    struct {
        uint32_t written;
        uint32_t read;
        bool valid;
    } const cases[] = {
        {0x2007'3FF0, 0x0087'FFF9, true},  {0x2000'0010, 0x0000'0013, false},
        {0x2004'0000, 0x0000'0004, false}, {0x6200'0001, 0x4600'0001, true},
        {0x6200'0001, 0x4000'0001, false}, {0xA000'0001, 0x8000'0002, true},
        {0xA000'0000, 0xC000'0000, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(lorvex_bypass_valid_rd_generic(c.written, c.read), c.valid) << std::hex << c.read;
}

}  // namespace
