/*
 * Completes a record with its sub-family's parameters on a simulated device, turns the PHY writes
 * that the device has logged into text, and repeats one NVM update with a failure put at a
 * different step each round. The constructor ends by emptying both logs, so a test sees what its
 * own calls cause. PhyWrites takes the log as it reads it, so two calls in a row do not give the
 * same text.
 */
#include "module0/hardware/dovra_family_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "testing/fail_each_step_fixture.h"
#include "vek/os.h"

DOVRA_FAMILY_BENCH::DOVRA_FAMILY_BENCH(const std::string& settings, const std::string& others)
    : DOVRA_BENCH(settings, others) {
    // The base class has stopped short of the parameters. This second run fills the tables anew
    // and then runs the four init_*_params.
    EXPECT_EQ(dovra_setup_init_funcs(Hw, true), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_get_bus_info(Hw), DOVRA_SUCCESS);
    Hw->mac.autoneg = true;
    PhyWrites();
    MachineClearLog();
}

std::string DOVRA_FAMILY_BENCH::PhyWrites() {
    std::ostringstream text;
    text << std::hex << std::uppercase;
    for (const MACHINE_PHY_WRITE& write : DovraModelTakePhyWrites(Device)) {
        if (write.Device == DOVRA_MODEL_PAGE_SELECTS) continue;
        // The position is 0 until something is written, so no space leads the text. The offset
        // 2F5B stands for page 0x17A, register 0x1B: 0x17A << 5 | 0x1B.
        text << (text.tellp() > 0 ? " " : "") << (write.Device << 5 | write.Register) << '='
             << write.Value;
    }
    return text.str();
}

dovra_status DOVRA_FAMILY_BENCH::Connect(DOVRA_MODEL_COPPER_PARTNER partner) {
    DovraModelSetCopperPartner(Device, partner);
    VekDelayMilliseconds(50);
    Hw->mac.get_link_status = true;
    return dovra_check_for_link(Hw);
}

void ExpectNvmSurvives(const std::string& settings, uint32_t stride) {
    SCOPED_TRACE(settings);
    DOVRA_FAMILY_BENCH bench(settings);
    const auto stored = [&] {
        std::vector<uint16_t> words(64);
        for (uint32_t i = 0; i < words.size(); ++i)
            words[i] = DovraModelEepromWord(bench.Device, i);
        return words;
    };
    const std::vector<uint16_t> before = stored();
    const auto fail = [&](uint32_t n) { return DovraModelFailEepromStep(bench.Device, n); };
    FailEachStep({.Stride = stride, .StrideFrom = 4, .Switch = fail}, [&](FAILING_STEP& step) {
        // A failed round may leave words half updated, so each round starts from the same 64
        // words.
        for (uint32_t i = 0; i < before.size(); ++i)
            DovraModelSetEepromWord(bench.Device, i, before[i]);
        uint16_t words[] = {0x1111, 0x2222, 0x3333};
        step.Arm();
        dovra_status status = dovra_write_nvm(bench.Hw, 0x2F, 3, words);
        if (status == DOVRA_SUCCESS) status = dovra_update_nvm_checksum(bench.Hw);
        step.ExpectReported(status == DOVRA_SUCCESS);
        MachineClearLog();

        std::vector<uint16_t> after = stored();
        if (status == DOVRA_SUCCESS) {
            EXPECT_TRUE(std::equal(words, words + 3, &after[0x2F]));
            // The sum wraps at 16 bits and takes in the checksum word, 0x3F.
            uint16_t sum = 0;
            for (uint16_t word : after) sum += word;
            EXPECT_EQ(sum, 0xBABA);
        } else {
            EXPECT_EQ(status, DOVRA_FAIL_NVM);
            // Here a failed update must leave even the three target words old; with other types
            // they may have changed.
            if (bench.Hw->nvm.type == dovra_nvm_hardware_flash) {
                EXPECT_EQ(after, before);
            }
        }
        // The three written words and the checksum may differ. Putting the old values back lets
        // one comparison cover the other 60.
        for (uint32_t i : {0x2F, 0x30, 0x31, 0x3F}) after[i] = before[i];
        EXPECT_EQ(after, before);
        EXPECT_EQ(bench.Register(0x10) & 0xC0, 0u);
        for (uint32_t lock : {0xF00, 0x5B50, 0x5B5C}) EXPECT_EQ(bench.Register(lock), 0u) << lock;
        bench.Set(0x5B50, 0);  // our look has taken it
    });
}
