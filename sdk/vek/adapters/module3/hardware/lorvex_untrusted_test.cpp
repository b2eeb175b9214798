// Noise in all that a device or a partner supplies. The bench fails a test for a register outside
// the device, and the sanitizer for a byte outside a buffer.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/mailbox_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/common/lorvex_nvm_version.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "module3/hardware/vf/lorvex_vf.h"
#include "vek/pci_ids.h"

namespace {

using WORDS = std::vector<uint16_t>;

// Success and a missing operation pass without being listed, so one list of calls serves
// controllers with different tables. Any other status must be named by the caller.
testing::AssertionResult IsAmong(lorvex_status status, std::initializer_list<int32_t> failures) {
    if (status == LORVEX_SUCCESS || status == LORVEX_NOT_IMPLEMENTED ||
        std::ranges::count(failures, status) != 0) {
        return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "status " << status;
}

// Mostly words that make sense as a pointer or a length, or nearly so.
uint16_t NoisyWord(std::mt19937& random, uint32_t size) {
    // Three draws in ten give 0, 0xFFFF or 0xFAFA as they are. Four add 0 to 15 to a base: for 512
    // words that is 0xFFF0 to 0xFFFF, 496 to 511, or, twice as often, 0 to 15. Two give an offset
    // inside the NVM and the last any 16-bit value.
    const uint32_t choices[] = {0, 0xFFFF, 0xFAFA, 0xFFF0, size - 16, 0, 0};
    const uint32_t choice = random() % 10;
    if (choice < 3) return choices[choice];
    if (choice < 7) return choices[choice] + random() % 16;
    return choice < 9 ? random() % size : random();
}

// The image comes by value because lorvex_write_protected_blocks takes it as writable.
void ReadAllOfTheNvm(lorvex_hw* hw, std::vector<uint16_t> image) {
    EXPECT_TRUE(IsAmong(lorvex_validate_eeprom_checksum(hw, nullptr), {-1, -2, -5, -33}));
    std::vector<uint8_t> text(32);
    EXPECT_TRUE(IsAmong(lorvex_read_pba_string(hw, text.data(), text.size()), {-1, -25, -31, -33}));
    lorvex_nvm_version version;
    lorvex_get_nvm_version(hw, &version);
    uint16_t word = 0;
    EXPECT_TRUE(IsAmong(lorvex_get_fcoe_boot_status(hw, &word), {-1, -33}));
    EXPECT_TRUE(IsAmong(lorvex_init_thermal_sensor_thresh(hw), {-36}));
    EXPECT_TRUE(IsAmong(lorvex_get_thermal_sensor_data(hw), {-1, -36}));

    // One bit at a time, so that whatever is found for the kind is in blocks[0].
    for (const uint32_t kind : {0x1, 0x80, 0x200, 0x1000}) {
        lorvex_protected_block blocks[4] = {};
        uint16_t count = std::size(blocks);
        const lorvex_status listed =
            lorvex_get_protected_blocks(hw, blocks, &count, kind, image.data(), image.size());
        EXPECT_TRUE(IsAmong(listed, {-32}));
        // The blocks start zeroed, so a size of 0 after a success means that nothing was listed.
        if (listed != LORVEX_SUCCESS || blocks[0].size == 0) continue;
        // The size comes out of noise. Allocating exactly that many words lets the sanitizer catch
        // a read of even one word more.
        WORDS saved(blocks[0].size);
        blocks[0].data = saved.data();
        EXPECT_TRUE(IsAmong(lorvex_read_protected_blocks(hw, blocks, 1, image.data(), image.size()),
                            {-32}));
        EXPECT_TRUE(
            IsAmong(lorvex_write_protected_blocks(hw, blocks, 1, image.data(), image.size()),
                    {-1, -32, -33}));
    }
}

TEST(LorvexUntrusted, NvmPointersLengthsAndScripts) {
    for (const uint16_t device : {VEK_DEVICE_V128_P1, VEK_DEVICE_V129_P1, VEK_DEVICE_V344_T1,
                                  VEK_DEVICE_V345_T1, VEK_DEVICE_V345A_P1}) {
        for (uint32_t seed = 0; seed < 12; ++seed) {
            SCOPED_TRACE(testing::Message() << std::hex << device << " seed " << seed);
            // The standard fixes the sequence of mt19937, so the device and seed in the trace are
            // enough to repeat a failure.
            std::mt19937 random(seed);
            LORVEX_READY_BENCH bench(device, "words=512");
            WORDS words(512);
            const auto fill = [&] {
                std::ranges::generate(words, [&] { return NoisyWord(random, 512); });
            };
            fill();
            // Taken before the second fill, so the image handed to the protected-block calls
            // differs from what the device holds.
            const WORDS image = words;
            fill();
            if (seed % 2 == 0) {  // so that the module's script is found, and played
                // Word 0x2B leads to the list at 0x100, whose pair at 0x101 and 0x102 names a
                // module and its script. The script starts at 0x1F0, which is 496, so only 16
                // words of noise remain before the end at 512.
                words[0x2B] = 0x100;
                words[0x101] = device == VEK_DEVICE_V128_P1 ? 1 : 3;
                words[0x102] = 0x1F0;
            }
            bench.SetWords(0, words);
            EXPECT_TRUE(IsAmong(lorvex_init_hw(bench.Hw), {-1, -3, -19, -21}));
            ReadAllOfTheNvm(bench.Hw, image);
            // Holds after the block writes too: they must leave the device's words as they were.
            EXPECT_EQ(bench.Words(), words);
            // Covers the failing paths as well: an early return that keeps a semaphore shows up
            // here.
            EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
        }
    }
}

TEST(LorvexUntrusted, ModuleBytes) {
    for (const uint16_t device : {VEK_DEVICE_V128_P1, VEK_DEVICE_V129_P1, VEK_DEVICE_V129_Q1,
                                  VEK_DEVICE_V345X_P1, VEK_DEVICE_V345A_P1}) {
        for (uint32_t seed = 0; seed < 8; ++seed) {
            SCOPED_TRACE(testing::Message() << std::hex << device << " seed " << seed);
            std::mt19937 random(seed);
            LORVEX_READY_BENCH bench(device);
            lorvex_hw* hw = bench.Hw;
            // A reference, since filling a copy would leave the model's page unchanged. Seed 0
            // overwrites byte 0 too, the other seeds start at byte 1; the AND of two draws leaves
            // about a quarter of the bits set.
            auto& page = LorvexModelModulePage(bench.Device);
            // The identifier mostly stays, or nothing else would be looked at.
            std::generate(page.begin() + (seed != 0), page.end(),
                          [&] { return random() & random(); });
            EXPECT_TRUE(IsAmong(lorvex_init_hw(hw), {-19}));
            EXPECT_TRUE(IsAmong(lorvex_setup_link(hw, 0x80, false), {-8, -19}));
            // Contradictory module bytes may yield no layer, but never two at once.
            EXPECT_LE(std::popcount(lorvex_get_supported_physical_layer(hw)), 1);
            EXPECT_TRUE(hw->phy.module_type <= 16 || hw->phy.module_type == 0xFFFF);
            EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
        }
    }
}

TEST(LorvexUntrusted, FirmwareReplies) {
    for (uint32_t seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        LORVEX_READY_BENCH bench(VEK_DEVICE_V345A_T1);
        lorvex_hw* hw = bench.Hw;
        (void)hw->phy.ops.init(hw);
        // Forces all bits of 16 registers, so no genuine reply shows through. For even seeds the
        // first is forced again with bits 23:16 equal to 1; seeds divisible by 4 also keep its low
        // half at 0x7FF or less.
        for (uint32_t reg = 0x15800; reg < 0x15840; reg += 4)
            ModelForceBits(bench.Device, reg, ~0u, random());
        // Every other reply calls itself good, and half of those are short enough.
        if (seed % 2 == 0)
            ModelForceBits(bench.Device, 0x15800, ~0u,
                           (random() & (seed % 4 ? 0xFF00'FFFF : 0xFF00'07FF)) | 0x1'0000);

        // Only 5 words long, so a reply that claims more and is copied by its own length runs into
        // the sanitizer.
        WORDS words(5);
        uint32_t value = 0;
        EXPECT_TRUE(IsAmong(lorvex_set_fw_drv_ver(hw, 1, 2, 3, 4), {-33}));
        EXPECT_TRUE(IsAmong(lorvex_read_eeprom_buffer(hw, 0, words.size(), words.data()), {-33}));
        EXPECT_TRUE(IsAmong(lorvex_validate_eeprom_checksum(hw, nullptr), {-2, -33}));
        EXPECT_TRUE(IsAmong(lorvex_write_eeprom(hw, 0x30, 1), {-33}));
        EXPECT_TRUE(IsAmong(lorvex_read_mvrx_sb_reg(hw, 0x420C, 0, &value), {-33}));
        EXPECT_TRUE(IsAmong(lorvex_read_phy_reg(hw, 2, 1, words.data()), {-16}));
        // Receive is switched on first, so that the 0 below proves that lorvex_disable_rx cleared
        // it despite useless firmware replies.
        ModelSetRegister(bench.Device, 0x3000, 1);
        lorvex_disable_rx(hw);
        EXPECT_EQ(ModelRegister(bench.Device, 0x3000), 0u);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
    }
}

TEST(LorvexUntrusted, MailboxMessages) {
    for (uint32_t seed = 0; seed < 16; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        // Device 0x10ED is recognised as type 3, a virtual function, so its requests go through
        // the mailbox.
        LORVEX_BENCH bench("", "adapter 0:4:0.0 lorvex device=0x10ED port=0:3:0.0\n");
        lorvex_hw* hw = bench.AttachHw("0:4:0.0");
        ASSERT_EQ(lorvex_init_shared_code(hw), LORVEX_SUCCESS);
        const auto answer = [&](uint32_t first_word) {
            // The first word is given and the other 15 are noise. Without std::ref the generator
            // would be copied and each answer would repeat the same numbers.
            std::vector<uint32_t> words(16, first_word);
            std::generate(words.begin() + 1, words.end(), std::ref(random));
            LorvexModelSetNextAnswer(bench.Device, words);
        };
        answer(seed % 2 == 0 ? 0x8000'0001 : random());  // the first brings a senseless filter type
        EXPECT_EQ(lorvex_reset_hw(hw), seed % 2 == 0 ? LORVEX_SUCCESS : LORVEX_FAIL_ADDRESS);
        answer(random());
        // 0x40000000 has no constant of its own but is still a valid lorvex_status.
        EXPECT_TRUE(IsAmong(lorvex_set_vfta(hw, 1, 0, true, false), {0x4000'0000}));
        answer(random());
        EXPECT_EQ(lorvex_negotiate_api_version_vf(hw, 1), LORVEX_FAIL_ARGUMENT);
        const uint8_t address[6] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
        // Does not move the cursor, which is fine for a count of 1; a longer list would get the
        // same address again.
        const auto next = [](lorvex_hw*, const uint8_t** cursor, uint32_t*) { return *cursor; };
        EXPECT_EQ(lorvex_update_mc_addr_list(hw, address, 1, next, true), LORVEX_SUCCESS);
        // Even an address of all ones must give a value of 12 bits: the multicast table has 128
        // words of 32 bits, 4096 entries, the last being 0xFFF.
        EXPECT_LE(LorvexModelTakeMessages(bench.Device).back()[1], 0xFFFu);
        EXPECT_FALSE(LorvexModelIsMailboxLocked(bench.Device, 0));
    }
}

}  // namespace
