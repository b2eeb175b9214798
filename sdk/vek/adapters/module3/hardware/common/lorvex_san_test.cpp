/*
 * Checks the SAN address, prefix, boot and capabilities calls through the public API against an
 * EEPROM model. The tests plant pointer words and sections with SetWords, call the API, and
 * compare both the answers and the resulting EEPROM words. Failures are injected into single
 * EEPROM steps to see that they are reported, or turned into the value for "not known".
 */
#include "module3/hardware/common/lorvex_san.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "machine/models/lorvex/lorvex_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

using BYTES = std::vector<uint8_t>;
using WORDS = std::vector<uint16_t>;

const BYTES kAddress = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};
const BYTES kNoAddress(6, 0xFF);

// Expects success even without an address, because the getter shows that by the bytes and not by
// its status.
BYTES SanAddressOf(lorvex_hw* hw) {
    BYTES address(6);
    EXPECT_EQ(lorvex_get_san_mac_addr(hw, address.data()), LORVEX_SUCCESS);
    return address;
}

TEST(SanAddress, OfTheSecondPortStandsBehindThatOfTheFirst) {
    LORVEX_READY_BENCH bench("", "adapter 0:3:0.1 lorvex\n");
    lorvex_hw* second = bench.AttachReadyHw("0:3:0.1");
    bench.SetWords(0x28, {0x120});
    bench.SetWords(0x120, {0x0201, 0x0403, 0x0605});
    // The words are compared as a whole, so a write to a wrong place shows up too.
    WORDS expected = bench.Words();
    ASSERT_EQ(lorvex_set_san_mac_addr(second, kAddress.data()), LORVEX_SUCCESS);
    // The second port starts at 0x120 + 3, and bytes 0x02, 0x11 make the word 0x1102.
    std::ranges::copy(WORDS{0x1102, 0x3322, 0x5544}, expected.begin() + 0x123);
    EXPECT_EQ(bench.Words(), expected);
    EXPECT_EQ(SanAddressOf(second), kAddress);
    EXPECT_EQ(SanAddressOf(bench.Hw), (BYTES{1, 2, 3, 4, 5, 6}));

    // The first two count as unset pointers. 0xFFFE does not, but 0xFFFE + 3 = 0x10001 exceeds 16
    // bits, so the write is refused with another status.
    for (const uint16_t pointer : {0x0000, 0xFFFF, 0xFFFE}) {  // the last would wrap to word 1
        bench.SetWords(0x28, {pointer});
        expected = bench.Words();
        EXPECT_EQ(lorvex_set_san_mac_addr(second, kAddress.data()),
                  pointer == 0xFFFE ? LORVEX_FAIL_EEPROM : LORVEX_FAIL_NO_SAN_ADDRESS);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(SanAddressOf(second), kNoAddress);
    }
}

TEST(SanAddress, IsNeitherHalfReadNorSaidToBeWrittenAfterAFailedStep) {
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    bench.SetWords(0x28, {0x120});
    FailEachStep(bench.FailingNvmSteps(), [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(lorvex_set_san_mac_addr(bench.Hw, kAddress.data()) == LORVEX_SUCCESS);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    });
    // Relies on the loop above having left kAddress in the EEPROM. A failure at any of the words
    // must give six times 0xFF, not a mixture.
    FailEachStep(bench.FailingNvmSteps(), [&](FAILING_STEP& step) {
        step.Arm();
        const BYTES address = SanAddressOf(bench.Hw);
        EXPECT_EQ(address, step.Disarm() ? kNoAddress : kAddress);
    });
}

TEST(SanWords, GivePrefixesAndBootStatusOnlyWhereTheyAreAnnounced) {
    // Both pointers lead to 0x120, so first_word heads both sections at once. 0xFFDF has every bit
    // but bit 5, the one that announces the boot status.
    struct {
        const char* what;
        uint16_t pointer;
        uint16_t first_word;
        uint16_t word_0x33;
        uint16_t node;
        uint16_t port;
        uint16_t boot;
    } const cases[] = {
        {"all there", 0x120, 1, 0x20, 0x1000, 0x2000, 1},
        {"bit 0 clear", 0x120, 0xFFFE, 0x20, 0xFFFF, 0xFFFF, 0},
        {"no boot status", 0x120, 1, 0xFFDF, 0x1000, 0x2000, 0xFFFF},
        {"no sections", 0, 1, 0x20, 0xFFFF, 0xFFFF, 0xFFFF},
    };
    LORVEX_READY_BENCH bench(VEK_DEVICE_V129_P1);
    bench.SetWords(0x127, {0x1000, 0x2000});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bench.SetWords(0x17, {c.pointer});
        bench.SetWords(0x27, {c.pointer});
        bench.SetWords(0x33, {c.word_0x33});
        bench.SetWords(0x120, {c.first_word});
        // No case expects 7, so an output that a getter leaves unwritten is found.
        WORDS found(3, 7);
        EXPECT_EQ(lorvex_get_wwn_prefix(bench.Hw, &found[0], &found[1]), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_get_fcoe_boot_status(bench.Hw, &found[2]), LORVEX_SUCCESS);
        EXPECT_EQ(found, (WORDS{c.node, c.port, c.boot}));
    }

    uint16_t word = 7;
    LorvexModelFailNvmStep(bench.Device, 1);
    EXPECT_EQ(lorvex_get_fcoe_boot_status(bench.Hw, &word), LORVEX_FAIL_EEPROM);
    LorvexModelFailNvmStep(bench.Device, 1);
    // The boot getter has just left 0xFFFF in word, so the 0 expected below must come from this
    // call.
    EXPECT_EQ(lorvex_get_device_caps(bench.Hw, &word), LORVEX_SUCCESS);
    EXPECT_EQ(word, 0);
}

}  // namespace
