#include "module5/shadow_ram/brenq_shadow_ram_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "module5/shadow_ram/brenq_protected_blocks.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

using WORDS = std::vector<uint16_t>;

constexpr const char* kSecondGeneration = "device=0x37CC";
constexpr uint32_t kChecksum = 0x3F;
constexpr uint32_t kAllKinds = 0x10C0;
constexpr uint32_t kLanAddress = 0x281;  // places in the model's image
constexpr uint32_t kFilling = 0x1000;

// What the adapter would start with.
WORDS SavedWords(MACHINE_DEVICE* device) {
    WORDS words(0x8000);
    std::memcpy(words.data(), &BrenqModelFlash(device)[BrenqModelBank(device)], 0x1'0000);
    return words;
}

void ExpectOneValidBank(MACHINE_DEVICE* device) {
    const auto flash = BrenqModelFlash(device);
    EXPECT_NE((flash[0] & 0xC0) == 0x40, (flash[0x1'0000] & 0xC0) == 0x40);
    MachineRestart();
    EXPECT_EQ(BrenqModelWord(device, kChecksum), BrenqModelChecksum(device));
}

void ExpectNothingHeld(MACHINE_DEVICE* device) {
    EXPECT_EQ(BrenqModelNvmAccess(device), 0u);
    EXPECT_TRUE(IsBrenqToolsQueueFree(device));
}

bool EqualButForChecksum(WORDS a, const WORDS& b) {
    a[kChecksum] = b[kChecksum];
    return a == b;
}

WORDS NewRelease(WORDS words) {
    words[0x18] = 0x6001;
    for (size_t word = kFilling; word < words.size(); ++word) words[word] ^= 0x5A5A;
    return words;
}

// Offset and length in bytes of each write that the firmware was sent.
using WRITES = std::vector<std::pair<uint32_t, uint32_t>>;
WRITES Writes(MACHINE_DEVICE* device) {
    WRITES writes;
    for (const BRENQ_MODEL_COMMAND& command : BrenqModelCommands(device)) {
        if (command.Request.Opcode() != 0x0703) continue;
        writes.emplace_back(command.Request.Get(20, 4), command.Request.Get(18, 2));
    }
    return writes;
}

TEST(BrenqShadowRamImage, AnUpdateKeepsAddressesAndPointers) {
    for (const char* settings : {"", kSecondGeneration, "direct=1"}) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings);
        const WORDS current = BrenqModelShadowRam(bench.Device);
        const WORDS expected = NewRelease(current);
        WORDS image = expected;
        image[kLanAddress] = image[0x03] = image[0x46] = 0x1234;
        image.resize(0x9000);
        ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr),
                  VEK_SUCCESS);
        EXPECT_TRUE(EqualButForChecksum(SavedWords(bench.Device), expected));
        EXPECT_EQ(image[0x46], current[0x46]);
        EXPECT_EQ(image[0x03], settings == kSecondGeneration ? 0x1234 : current[0x03]);
        ExpectNothingHeld(bench.Device);
        bench.Close();
        ExpectOneValidBank(bench.Device);
    }
}

TEST(BrenqShadowRamImage, ARefusedChunkGoesByItsChangedWordsAndTheLastOneIsShort) {
    BRENQ_OPEN_BENCH bench;
    const WORDS current = BrenqModelShadowRam(bench.Device);
    WORDS image(current.begin(), current.begin() + 2 * 2048 + 100);
    image[0x05] = image[kLanAddress] = image.back() = 0x1234;
    BrenqModelForgetCommands(bench.Device);
    ASSERT_EQ(
        VekWriteSharedEepromImage(bench.Handle, image.data(), image.size(), 1, 1, current.data()),
        VEK_SUCCESS);
    EXPECT_EQ(
        Writes(bench.Device),
        (WRITES{{0, 4096}, {10, 2}, {2 * kLanAddress, 2}, {4096, 4096}, {8192, 200}, {126, 2}}));
    WORDS expected = current;
    expected[kLanAddress] = expected[image.size() - 1] = 0x1234;
    EXPECT_TRUE(EqualButForChecksum(SavedWords(bench.Device), expected));
}

TEST(BrenqShadowRamImage, WithABlankNvmTheWordsGoThroughTheRegisters) {
    BRENQ_OPEN_BENCH bench("blank=1");
    const WORDS current = BrenqModelShadowRam(bench.Device);
    const WORDS expected = NewRelease(current);
    WORDS image = expected;
    image[kLanAddress] = image[0x46] = 0x1234;
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, current.data()),
              VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == expected);
    EXPECT_TRUE(SavedWords(bench.Device) == current);
    ExpectNothingHeld(bench.Device);
}

// Its words are read by command, which the firmware does not serve then.
TEST(BrenqShadowRamImage, ABlankSecondGenerationGetsTheImagesOwnPointers) {
    BRENQ_OPEN_BENCH bench(std::string(kSecondGeneration) + " blank=1 flash=1");
    WORDS expected = NewRelease(BrenqModelShadowRam(bench.Device));
    expected[0x46] = 0x1234;
    WORDS image = expected;
    image[kLanAddress] = 0x1234;
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr),
              VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == expected);
    ExpectNothingHeld(bench.Device);
}

TEST(BrenqShadowRamImage, AnErasedNvmHasNoPointersToKeep) {
    BRENQ_OPEN_BENCH bench("nvm=erased");
    WORDS image(0x8000, 0x1234);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 1, nullptr),
              VEK_SUCCESS);
    EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == WORDS(0x8000, 0x1234));
}

// The image has the storage addresses elsewhere, with those of another adapter.
WORDS WithMovedAddresses(WORDS words) {
    words[0x28] = 0x1000;
    words[0x1000] = 48;
    std::fill_n(&words[0x1001], 48, 0x1234);
    words[0x18] = words[0x900] = 0x1234;
    return words;
}

TEST(BrenqShadowRamImage, AFailureAtAnyStepLeavesTheOldWordsAndARepeatKeepsTheAddresses) {
    using enum BRENQ_MODEL_FAILURE;
    struct {
        const char* settings;
        MACHINE_EVENT event;
        BRENQ_MODEL_FAILURE kind;
    } const failures[] = {
        {kSecondGeneration, MACHINE_COMMAND, ERROR},
        {kSecondGeneration, MACHINE_COMMAND, SILENCE},
        {kSecondGeneration, MACHINE_ALLOCATION, ERROR},
        {"", MACHINE_COMMAND, ERROR},
    };
    for (const auto& failure : failures) {
        SCOPED_TRACE(&failure - failures);
        FailEachStep({.Event = failure.event, .Stride = 5}, [&](FAILING_STEP& step) {
            BRENQ_OPEN_BENCH bench(failure.settings);
            BrenqModelSwitches(bench.Device).Failure = failure.kind;
            const WORDS old = BrenqModelShadowRam(bench.Device);
            const WORDS foreign = WithMovedAddresses(old);
            WORDS wanted = foreign;
            std::copy_n(&old[old[0x28] + 1], 48, &wanted[0x1001]);
            const auto write = [&](WORDS image, uint8_t overwrite_mac) {
                image[0x0B] = 0;
                return VekWriteEepromImage(bench.Handle, image.data(), 0x1040, overwrite_mac,
                                           nullptr);
            };
            step.Arm();
            const VEK_STATUS status = write(wanted, 1);
            const bool failed = step.Disarm();
            EXPECT_TRUE(failed || status == VEK_SUCCESS);
            // Only the answer to the last command may have been lost.
            const WORDS saved = SavedWords(bench.Device);
            EXPECT_TRUE(EqualButForChecksum(saved, wanted) ||
                        (status != VEK_SUCCESS && EqualButForChecksum(saved, old)));
            EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));

            EXPECT_EQ(write(foreign, 0), VEK_SUCCESS);
            EXPECT_TRUE(EqualButForChecksum(SavedWords(bench.Device), wanted));
            bench.Close();
            ExpectOneValidBank(bench.Device);
        });
    }
}

// The other agent has the NVM for a second.
void LetAnotherAgentInAtEveryRenewal(bool changes) {
    constexpr uint32_t kWordOfBoth = 0x900;
    SCOPED_TRACE(changes);
    bool had_its_turn = true;
    for (uint32_t turn = 2; had_its_turn; ++turn) {
        SCOPED_TRACE(turn);
        BRENQ_OPEN_BENCH bench;
        const WORDS old = BrenqModelShadowRam(bench.Device);
        WORDS image = WithMovedAddresses(old);
        BRENQ_MODEL_SWITCHES& switches = BrenqModelSwitches(bench.Device);
        switches.LockMilliseconds = 80'000;  // so that it is renewed before every step
        uint32_t requests = 0;
        switches.Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
            const bool asks_to_write =
                command.Request.Opcode() == 0x0008 && command.Request.Get(18, 2) == 2;
            if (asks_to_write && ++requests == turn) {
                BrenqModelOtherAgentHoldsNvm(bench.Device, 1000);
                if (changes) BrenqModelSetWord(bench.Device, kWordOfBoth, 0x1357);
            }
            return false;
        };
        const VEK_STATUS status =
            VekWriteEepromImage(bench.Handle, image.data(), 0x1040, 0, nullptr);
        had_its_turn = requests >= turn;
        const bool lost = had_its_turn && changes;
        EXPECT_EQ(status, lost ? VEK_FLASH_WRITE_FAILED : VEK_SUCCESS);
        EXPECT_TRUE(EqualButForChecksum(BrenqModelShadowRam(bench.Device), lost ? old : image));
    }
}

TEST(BrenqShadowRamImage, AnotherAgentAtARenewalOfTheLockLeavesNoHalfImage) {
    for (const bool changes : {false, true}) LetAnotherAgentInAtEveryRenewal(changes);
}

TEST(BrenqShadowRamImage, EveryWriteHasEightySecondsLeftUnderTheLock) {
    BRENQ_OPEN_BENCH bench;
    BRENQ_MODEL_SWITCHES& switches = BrenqModelSwitches(bench.Device);
    switches.LockMilliseconds = 100'000;
    switches.EventLatency = 15'000'000;
    switches.Intercept = [&](const BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() == 0x0703) {
            EXPECT_GE(_VekBrenqHw(bench.Handle)->nvm.semaphore_deadline, MachineTime() + 79'000'000)
                << command.Request.Get(20, 4);
        }
        return false;
    };
    WORDS image = BrenqModelShadowRam(bench.Device);
    image[0x900] ^= 1;
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x1800, 0, nullptr), VEK_SUCCESS);
}

// The first section of 40 Gb addresses lies elsewhere, with those of another adapter.
WORDS WithMoved40GbAddresses(WORDS words) {
    uint16_t* const entry = &words[0x12F];  // two words whose sum is the section's start
    uint16_t* const old = &words[entry[0] + entry[1]];
    words[kFilling] = old[-1];
    std::fill_n(&words[kFilling + 1], 4, 0x1234);
    std::fill_n(old, 4, 0x5678);
    entry[0] = kFilling;
    entry[1] = 1;
    return words;
}

// Writes an image through the other port when this one takes the flash for the nth time.
struct OTHER_PORTS_TURN {
    static inline VEK_ADAPTER_HANDLE Port;
    static inline WORDS Image;
    static inline uint32_t Left;  // 0: it has had its turn

    OTHER_PORTS_TURN(BRENQ_OPEN_BENCH& bench, const WORDS& image, uint32_t turn) {
        Port = bench.OpenAnother("0:3:0.1", kBrenqToolsFlags);
        Image = image;
        Left = turn;
        bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE handle, uint8_t mode) {
            if (Left != 0 && --Left == 0) {
                EXPECT_EQ(VekWriteEepromImage(Port, Image.data(), 0x8000, 0, nullptr), VEK_SUCCESS);
            }
            return Port->Table.AcquireFlashOwnership(handle, mode);
        };
    }
};

TEST(BrenqShadowRamImage, TheImagesOfTwoPortsDoNotMix) {
    bool has_met = true;
    for (uint32_t step = 1; has_met; ++step) {
        BRENQ_OPEN_BENCH bench;
        const WORDS old = BrenqModelShadowRam(bench.Device);
        WORDS image = WithMoved40GbAddresses(NewRelease(old));
        WORDS expected = image;
        std::copy_n(&old[old[0x12F] + old[0x130]], 4, &expected[kFilling + 1]);
        WORDS others_image = image;
        std::fill(others_image.begin() + 2 * kFilling, others_image.end(), 0x1234);
        const OTHER_PORTS_TURN other(bench, others_image, step);
        EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x8000, 0, nullptr), VEK_SUCCESS);
        EXPECT_TRUE(EqualButForChecksum(SavedWords(bench.Device), expected)) << step;
        has_met = other.Left == 0;
    }
}

TEST(BrenqShadowRamImage, AnAddressIsNotWrittenWhereAnotherPortsImageHasMovedItFrom) {
    constexpr uint8_t kNew[] = {0x10, 0x21, 0x32, 0x43, 0x54, 0x65};
    bool has_met = true;
    for (uint32_t step = 1; has_met; ++step) {
        BRENQ_OPEN_BENCH bench;
        WORDS expected = BrenqModelShadowRam(bench.Device);
        const uint32_t old_section = expected[0x28];
        const OTHER_PORTS_TURN other(bench, WithMovedAddresses(expected), step);
        EXPECT_EQ(VekWriteMacAddressByIndex(bench.Handle, 1, kNew, 0), VEK_SUCCESS);
        has_met = other.Left == 0;
        if (has_met) {
            expected = WithMovedAddresses(expected);
            std::copy_n(&expected[old_section + 1], 48, &expected[0x1001]);
        }
        std::ranges::copy(WORDS{0x2110, 0x4332, 0x6554}, &expected[expected[0x28] + 1]);
        EXPECT_TRUE(EqualButForChecksum(BrenqModelShadowRam(bench.Device), expected)) << step;
    }
}

TEST(BrenqShadowRamImage, AnImageWithoutPlaceForTheAddressesIsNotWritten) {
    BRENQ_OPEN_BENCH bench;
    WORDS image = BrenqModelShadowRam(bench.Device);
    image[kLanAddress] = 0;
    WORDS buffer(0x300, 7);
    EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x310, 0, nullptr),
              VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(VekWriteEepromImageToBuffer(bench.Handle, image.data(), 100, 0, buffer.data(), 0x300),
              VEK_EEPROM_INDEX_BAD);
    EXPECT_EQ(buffer[100], 7);
    EXPECT_EQ(Writes(bench.Device), WRITES{});

    for (const uint8_t overwrite_mac : {1, 0}) {
        image[kLanAddress] = 0;
        EXPECT_EQ(VekWriteEepromImageToBuffer(bench.Handle, image.data(), image.size(),
                                              overwrite_mac, buffer.data(), buffer.size()),
                  VEK_SUCCESS);
        EXPECT_EQ(buffer[kLanAddress], overwrite_mac ? 0 : 0x5402);
    }
}

// This system's base driver takes no request, so a write fails exactly when something is sent.
TEST(BrenqShadowRamImage, TheBaseDriverIsSentChangedWordsAndWholeSectorsButNoPointers) {
    struct {
        uint32_t changed_word, word_count;
        VEK_STATUS status;
    } const cases[] = {
        {0x4D, 2048, VEK_SUCCESS},
        {0x4C, 2048, VEK_NOT_IMPLEMENTED},
        {0x4D, 2049, VEK_NOT_IMPLEMENTED},
    };
    BRENQ_OPEN_BENCH bench;
    const WORDS current = BrenqModelShadowRam(bench.Device);
    for (const auto& c : cases) {
        WORDS image = current;
        image[c.changed_word] = 0x1234;
        BrenqModelForgetCommands(bench.Device);
        EXPECT_EQ(_VekBrenqBaseDriverWriteSharedEepromImage(bench.Handle, image.data(),
                                                            c.word_count, 1, 0, current.data()),
                  c.status);
        const size_t checksum_updates = c.status == VEK_SUCCESS ? 1 : 0;
        EXPECT_EQ(Writes(bench.Device).size(), checksum_updates);
    }
}

// With other contents in all five protected blocks, and the last of them at another place.
WORDS WithOtherSettings(WORDS words) {
    words[0x37] = 0x700;
    words[0x700] = 16;
    for (const uint32_t word : {0x485, 0x4A8, 0x4C1, 0x33, 0x710}) words[word] = 0x1234;
    return words;
}

TEST(BrenqKeepConfig, TheAdaptersBlocksGoIntoTheNewImage) {
    for (const char* settings : {"", kSecondGeneration, "device=0x37CC direct=1"}) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings);
        const WORDS own = BrenqModelShadowRam(bench.Device);
        WORDS image = WithOtherSettings(NewRelease(own));
        WORDS expected = NewRelease(own);
        expected[0x37] = 0x700;
        std::copy_n(&own[own[0x37]], 17, &expected[0x700]);
        image[kLanAddress] = 0;
        ASSERT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 1,
                                                nullptr, kAllKinds, nullptr, 0),
                  VEK_SUCCESS);
        EXPECT_TRUE(EqualButForChecksum(SavedWords(bench.Device), expected));
        ExpectNothingHeld(bench.Device);
    }
}

// Before one of this port's steps the other one changes a word of a protected block.
TEST(BrenqKeepConfig, WhatAnotherPortChangesMeanwhileIsKept) {
    static VEK_ADAPTER_HANDLE other;
    static uint32_t until_turn;
    for (uint32_t step = 1; until_turn == 0; ++step) {
        BRENQ_OPEN_BENCH bench;
        other = bench.OpenAnother("0:3:0.1", kBrenqToolsFlags);
        WORDS image = BrenqModelShadowRam(bench.Device);
        bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE handle, uint8_t mode) {
            if (until_turn != 0 && --until_turn == 0) {
                EXPECT_EQ(VekWriteEeprom16(other, 0x485, 0x1234), VEK_SUCCESS);
            }
            return other->Table.AcquireFlashOwnership(handle, mode);
        };
        until_turn = step;
        EXPECT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 1,
                                                nullptr, kAllKinds, nullptr, 0),
                  VEK_SUCCESS);
        EXPECT_EQ(SavedWords(bench.Device)[0x485] == 0x1234, until_turn == 0) << step;
    }
}

TEST(BrenqKeepConfig, TheCallerChoosesBlocksAndTheirSource) {
    BRENQ_OPEN_BENCH bench;
    const WORDS own = BrenqModelShadowRam(bench.Device);
    const WORDS current = WithOtherSettings(own);
    WORDS image = own;
    EXPECT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 0,
                                            current.data(), 0x80, nullptr, 0),
              VEK_SUCCESS);
    brenq_protected_block block = {0x33, 0x40, false, 0, 1, 0xFFFF, nullptr};
    EXPECT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 0,
                                            current.data(), 0, &block, 1),
              VEK_SUCCESS);
    ASSERT_NE(block.data, nullptr);
    EXPECT_EQ(block.data[0], 0x1234);
    VekFreeMemory(block.data);

    WORDS expected = own;
    expected[0x485] = expected[0x33] = 0x1234;
    EXPECT_TRUE(image == expected);
    EXPECT_EQ(Writes(bench.Device), WRITES{});
}

TEST(BrenqKeepConfig, AnImageThatDoesNotFitIsNotWritten) {
    struct {
        const char* what;
        uint32_t word;
        uint16_t value;
        uint32_t kinds;
        VEK_STATUS status;
    } const cases[] = {
        {"another size", 0x4C0, 13, kAllKinds, VEK_EEPROM_MERGE_FAILED},
        {"no such block", 0x30, 0xFFFF, kAllKinds, VEK_EEPROM_MERGE_FAILED},
        {"pointer beyond the image", 0x30, 0x9000, kAllKinds, VEK_EEPROM_READ_FAILED},
        {"no block chosen", 0x18, 0, 0, VEK_NOT_IMPLEMENTED},
    };
    BRENQ_OPEN_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        WORDS image = BrenqModelShadowRam(bench.Device);
        image[c.word] = c.value;
        EXPECT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 1,
                                                nullptr, c.kinds, nullptr, 0),
                  c.status);
        EXPECT_EQ(Writes(bench.Device), WRITES{});
        ExpectNothingHeld(bench.Device);
    }
}

TEST(BrenqPreservation, TheAllocationOfFunctionsIsKeptWhenItsLengthIsTheSame) {
    BRENQ_OPEN_BENCH bench;
    const WORDS own = BrenqModelShadowRam(bench.Device);
    for (const uint16_t length : {16, 15}) {
        WORDS image(0x100);
        image[0x48] = 0x60;
        image[0x65] = 0x8A;
        image[0xEF] = length;
        WORDS expected = image;
        expected[0x64] = own[0x204];
        if (length == 16) std::copy_n(&own[0x221], 16, &expected[0xF0]);
        EXPECT_EQ(_VekBrenqPreservePfAllocation(bench.Handle, image.data(), 0x100), VEK_SUCCESS);
        EXPECT_EQ(image, expected);
        EXPECT_EQ(_VekBrenqPreservePfAllocation(bench.Handle, image.data(), 0xFF),
                  length == 16 ? VEK_EEPROM_INDEX_BAD : VEK_SUCCESS);
    }
}

TEST(BrenqPreservation, FeaturesThatBothHaveGetTheAdaptersValues) {
    BRENQ_OPEN_BENCH bench;
    WORDS image(0x50);
    image[0x29] = 0x2050;
    image[0x49] = 0x50;
    WORDS expected = image;
    image.insert(image.end(), {8, 0x0002, 7, 0xFF01, 7, 0xFFF1, 7, 0x0002, 7});
    expected.insert(expected.end(), {8, 0x0002, 0x0020, 0xFF01, 7, 0xFFF1, 0x0501, 0x0002, 7});
    EXPECT_EQ(VekPreserveFeatureConfiguration(bench.Handle, image.data(), image.size()),
              VEK_SUCCESS);
    EXPECT_EQ(image, expected);
    image[0x49] = 0x7FFF;
    EXPECT_EQ(VekPreserveFeatureConfiguration(bench.Handle, image.data(), image.size()),
              VEK_NOT_ENABLED);
}

// Each carries something over into the image, and writes nothing to the adapter.
using PRESERVER = VEK_STATUS (*)(VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count);
constexpr PRESERVER kPreservers[] = {
    _VekBrenqWritePointersToImage,
    _VekBrenqPreservePfAllocation,
    VekPreserveFeatureConfiguration,
    [](VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count) {
        return VekWriteEepromImageKeepConfig(handle, image, word_count, 0, nullptr, 0x1040, nullptr,
                                             0);
    },
    [](VEK_ADAPTER_HANDLE handle, uint16_t* image, uint32_t word_count) {
        uint16_t first = 0;
        return VekWriteEepromImageToBuffer(handle, image, word_count, 0, &first, 1);
    },
};

void ExpectNoFailurePassesForData(const char* settings,
                                  std::initializer_list<MACHINE_EVENT> events) {
    SCOPED_TRACE(settings);
    BRENQ_OPEN_BENCH bench(settings, kBrenqOwnQueueFlags);
    WORDS foreign = BrenqModelShadowRam(bench.Device);
    for (const uint32_t word : {0x0B, 0x204, 0x225, 0x504, 0x4A8, 0x141, 0x14F, 0x2BF, 0x310}) {
        foreign[word] = 0x1234;
    }
    for (const PRESERVER preserve : kPreservers) {
        WORDS expected = foreign;
        MachineClearLog();
        ASSERT_EQ(preserve(bench.Handle, expected.data(), expected.size()), VEK_SUCCESS);
        ASSERT_TRUE(expected != foreign);
        // Not every preserver needs memory.
        const bool allocates = !LOG_VIEW().Only(MACHINE_ALLOCATION).Rows.empty();
        for (const MACHINE_EVENT event : events) {
            if (event == MACHINE_ALLOCATION && !allocates) continue;
            // The addresses take hundreds of reads, in a pattern that repeats.
            FailEachStep({.Event = event, .Stride = 23, .StrideFrom = 60}, [&](FAILING_STEP& step) {
                WORDS image = foreign;
                step.Arm();
                const VEK_STATUS status = preserve(bench.Handle, image.data(), image.size());
                if (!step.Disarm()) return;
                ASSERT_TRUE(status != VEK_SUCCESS || image == expected);
            });
        }
    }
}

TEST(BrenqPreservation, NoFailedReadPassesForTheAdaptersData) {
    ExpectNoFailurePassesForData(kSecondGeneration, {MACHINE_COMMAND, MACHINE_ALLOCATION});
    ExpectNoFailurePassesForData("", {MACHINE_READ, MACHINE_WRITE});  // it reads through registers
}

// The address sanitizer guards the ends of the images.
TEST(BrenqPreservation, CutAndDamagedImagesAreNeverOverrun) {
    BRENQ_OPEN_BENCH bench("", kBrenqOwnQueueFlags);
    const WORDS own = BrenqModelShadowRam(bench.Device);
    constexpr uint16_t kPlaces[] = {0x07,  0x28,  0x29,  0x30,  0x37,  0x3B,  0x48,  0x49,
                                    0x4E,  0x107, 0x10B, 0x10E, 0x115, 0x12F, 0x136, 0x178,
                                    0x205, 0x217, 0x218, 0x220, 0x4A0, 0x500, 0x540};
    std::mt19937 random(1);
    for (uint32_t round = 0; round < 200; ++round) {
        const uint32_t size = round % 4 == 0 ? 1 + round * 7 : 0x580;
        WORDS damaged(own.begin(), own.begin() + 0x580);
        damaged[0x2B] = round % 3 == 0 ? 0x4000 : 0x3000;
        const uint32_t limits[] = {0x1'0000, 0x600, 8};
        for (uint32_t i = 0; i < round % 4; ++i) {
            damaged[kPlaces[random() % std::size(kPlaces)]] =
                size - random() % limits[random() % 3];
        }
        if (round % 20 == 1) std::ranges::generate(damaged, [&] { return random() % 0x600; });
        for (const PRESERVER preserve : kPreservers) {
            WORDS image(damaged.begin(), damaged.begin() + size);
            const VEK_STATUS status = preserve(bench.Handle, image.data(), size);
            if (size < 0x200 && preserve != kPreservers[0]) {
                EXPECT_NE(status, VEK_SUCCESS);
            }
        }
    }
    EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == own);
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
}

}  // namespace
