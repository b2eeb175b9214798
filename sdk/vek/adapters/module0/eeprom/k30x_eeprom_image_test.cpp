// Images and manageability checksums.
#include "module0/eeprom/k30x_eeprom_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "module0/eeprom/k30x_nvm_identity.h"
#include "module0/eeprom/k30x_storage_fixture.h"

namespace {

// No manageability area, no alternate address, and a chipset's signature.
NVM_WORDS NewImage(uint32_t count) {
    NVM_WORDS image(count, 0);
    for (uint32_t word : {0, 1, 2, 7, 0x80, 0x81, 0xC0, 0x102}) {
        if (word < count) image[word] = 0x7700 + word;
    }
    if (count > 0x13) image[0x13] = 0x8000;
    return image;
}

// With the adapter's addresses, and with its protected blocks of the `kinds` if there are any.
VEK_STATUS WriteKeeping(VEK_ADAPTER_HANDLE handle, uint32_t kinds, NVM_WORDS& image) {
    if (kinds == 0) return VekWriteEepromImage(handle, image.data(), image.size(), 0, nullptr);
    return VekWriteEepromImageKeepConfig(handle, image.data(), image.size(), 1, nullptr, kinds,
                                         nullptr, 0);
}

TEST(K30xEepromImage, KeepsTheAddressesOfThePortsThatTheControllerHas) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        uint32_t ports;
    } cases[] = {
        {K30X_K305, "", 1}, {K30X_K361, "words=1024", 2}, {K30X_K363, "nvm=flash", 4},
        {K30X_QXV9, "", 1}, {K30X_K366, "", 1},           {K30X_K475, "", 4},
        {K30X_K461, "", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_STORAGE_BENCH bench(c.index, c.settings);
        const uint32_t size = std::min(bench.Handle->Eeprom.WordCount, 0x108u);
        const NVM_WORDS before = bench.Read(0, size);
        const NVM_WORDS original = NewImage(0x108);
        NVM_WORDS image = original;
        ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x108, 0, nullptr), VEK_SUCCESS);
        const NVM_WORDS after = bench.Read(0, size);
        uint32_t port = 0;
        for (const uint32_t word : {2, 0x81, 0xC0, 0x102}) {
            if (word >= size) break;
            const bool kept = port++ < c.ports && before[word] != 0xFFFF;
            EXPECT_EQ(after[word], (kept ? before : original)[word]) << word;
        }
        EXPECT_EQ(after[7], 0x7707);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);

        // Only what differs from the reference is written.
        image = after;
        NVM_WORDS reference = after;
        image[0] = 0x1002;
        image[7] = reference[7] = 0x5555;
        ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), size, 1, reference.data()),
                  VEK_SUCCESS);
        EXPECT_EQ(bench.Read(0, 1)[0], 0x1002);
        EXPECT_EQ(bench.Read(7, 1)[0], 0x7707);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }
}

TEST(K30xEepromImage, GetsTheWordsOfTheFlashThatHoldsIt) {
    K30X_STORAGE_BENCH bench(K30X_K364, "nvm=flash flash=524288");
    NVM_WORDS image(0x4B, 0xFFFF);
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x4B, 0, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x0F, 4), (NVM_WORDS{0xFCFF, 0xFFFF, 0x20FF, 0x7ED7}));
    EXPECT_EQ(bench.Words(0x4A, 1)[0], 0xC700);
}

// With another one the next update of the NVM would erase nothing.
TEST(K30xEepromImage, KeepsTheSectorEraseOfAFlashThatNamesNone) {
    const struct {
        const char* settings;
        uint16_t chip_erase;
    } cases[] = {
        {"nvm=flash flash_id=0x202011", 0xC700},    // has only blocks
        {"nvm=flash flash_access=hidden", 0xC700},  // taken for a part with another sector erase
        {"nvm=flash flash_access=hidden", 0x6200},  // taken for one that has only blocks
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_STORAGE_BENCH bench(K30X_K364, c.settings, false);
        bench.SetWord(0x4A, c.chip_erase);
        MachineRestart();
        bench.OpenAndDetect();
        const NVM_WORDS before = bench.Words(0x11, 2);
        NVM_WORDS image = bench.Words(0, 0x4B);
        ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 0x4B, 0, nullptr), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(0x11, 2), before);
    }
}

// Else a new pointer could stay without what it leads to, and the next checksum would seal that.
TEST(K30xEepromImage, AFailedWriteGivesAShadowRamItsOldWordsBack) {
    uint32_t reported = 0;
    FailEachStep(NvmSteps(29), [&](FAILING_STEP& step) {
        K30X_STORAGE_BENCH bench(K30X_K461);
        const NVM_WORDS before = bench.Read(0, 0x80);
        NVM_WORDS image = before;
        image[7] = image[0x50] = image[0x7F] = 0x1234;
        step.Arm();
        const VEK_STATUS status =
            VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, nullptr);
        step.Disarm();
        reported += status != VEK_SUCCESS;
        const NVM_WORDS after = bench.Read(0, 0x80);
        EXPECT_EQ(after[7] == 0x1234, after[0x7F] == 0x1234);
        EXPECT_EQ(after[7] == 0x1234, after[0x50] == 0x1234);
        EXPECT_TRUE(status != VEK_SUCCESS || after[7] == 0x1234);
        EXPECT_EQ(bench.Address(), (FLASH_BYTES{0x02, 0x54, 0x56, 3, 0, 0}));
    });
    EXPECT_GT(reported, 3u);
}

TEST(K30xEepromImage, KeepsTheAddressThatAFailedWriteHasErased) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t kinds;
    } cases[] = {{K30X_K366, 0}, {K30X_K461, 0}, {K30X_K366, 0x41}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_STORAGE_BENCH bench(c.index);
        NVM_WORDS image = bench.Read(0, 0x40);
        const FLASH_BYTES address = bench.Address();
        for (uint32_t word = 1; word < 3; ++word) {
            ASSERT_EQ(VekWriteEeprom16(bench.Handle, word, 0xFFFF), VEK_SUCCESS);
        }
        ASSERT_EQ(WriteKeeping(bench.Handle, c.kinds, image), VEK_SUCCESS);
        EXPECT_EQ(bench.Address(), address);
    }
}

// Before the first word is written the other port gets a new one.
TEST(K30xEepromImage, KeepsTheNewestAddressOfTheOtherPort) {
    static VEK_ADAPTER_HANDLE other;
    static const FLASH_BYTES address = {2, 4, 6, 8, 10, 12};
    const struct {
        VEK_MAC_TYPE index;
        uint32_t kinds;
        uint16_t alternates;
    } cases[] = {
        {K30X_K361, 0, 0},   {K30X_K330, 0, 0},    {K30X_K475, 0, 0},
        {K30X_K330, ~0u, 0}, {K30X_K475, 0x41, 0}, {K30X_K475, ~0u, 0x140},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        K30X_STORAGE_BENCH bench(c.index, "\n" + K30xAdapterLine("0:3:0.1", K30xDeviceOf(c.index)));
        other = bench.OpenAnother("0:3:0.1", kStorageFlags);
        bench.SetWord(0x37, c.alternates);
        NVM_WORDS image = bench.Read(0, 0x150);
        image[7] = 0x7707;
        bench.Handle->Table.UpdateEepromSizeWord = [](VEK_ADAPTER_HANDLE, uint16_t*, uint32_t,
                                                      uint8_t*) {
            return VekWriteMacAddressToEeprom(other, 0, address.data());
        };
        EXPECT_EQ(WriteKeeping(bench.Handle, c.kinds, image), VEK_SUCCESS);
        for (const uint32_t kind : {K30X_ADDRESS_OWN, K30X_ADDRESS_ALTERNATE}) {
            FLASH_BYTES found(6);
            EXPECT_EQ(VekReadMacAddressFromNvm(other, kind, found.data()), VEK_SUCCESS);
            EXPECT_EQ(found, address) << kind;
        }
        EXPECT_EQ(bench.Read(7, 1)[0], 0x7707);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }
}

TEST(K30xEepromImage, UnlocksTheSizeWord) {
    K30X_STORAGE_BENCH bench(K30X_K361, "words=1024", false);
    bench.SetWord(0x12, 0x5000);
    bench.OpenAndDetect();
    NVM_WORDS image = NewImage(64);
    image[0x12] = 0x4040;
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), 64, 0, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x12, 1)[0], 0x5040);
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
}

TEST(K30xEepromImage, AFailedStepIsReportedOrHarmlessAndTheAddressStays) {
    const struct {
        VEK_MAC_TYPE index;
        const char* settings;
        uint32_t stride;
    } cases[] = {{K30X_K301, "words=64", 47},
                 {K30X_K364, "nvm=flash", 7},
                 {K30X_K475, "words=512", 131},
                 {K30X_K461, "flash=65536", 7}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        uint32_t reported = 0;
        FailEachStep(NvmSteps(c.stride), [&](FAILING_STEP& step) {
            K30X_STORAGE_BENCH bench(c.index, c.settings);
            const FLASH_BYTES address = bench.Address();
            NVM_WORDS image = NewImage(0x13);
            step.Arm();
            const VEK_STATUS status =
                VekWriteEepromImage(bench.Handle, image.data(), 0x13, 0, nullptr);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            EXPECT_EQ(bench.Register(0x10) & 0x40, 0u);
            EXPECT_EQ(bench.Register(0x5B5C), 0u);
            bench.Close();
            MachineRestart();
            bench.OpenAndDetect();
            EXPECT_EQ(bench.Address(), address);
            reported += status != VEK_SUCCESS;
            if (status != VEK_SUCCESS) return;
            EXPECT_EQ(bench.Read(7, 1)[0], 0x7707);
            EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        });
        EXPECT_GT(reported, 1u);
    }
}

TEST(K30xEepromImage, AnyImageEndsInAStatusAndStaysInside) {
    std::mt19937 random(1);
    for (const VEK_MAC_TYPE index : {K30X_K301, K30X_K361, K30X_K390, K30X_K366, K30X_K330}) {
        K30X_STORAGE_BENCH bench(index, "words=512");
        for (uint32_t round = 0; round < 200; ++round) {
            NVM_WORDS image(1 + random() % 700);
            for (uint16_t& word : image) word = random() % 8 ? random() % 700 : random();
            (void)VekUpdateManageabilityChecksums(bench.Handle, image.data(), image.size());
            const NVM_WORDS current = image;
            const VEK_STATUS status = VekWriteEepromImageKeepConfig(
                bench.Handle, image.data(), image.size(), 0, current.data(), ~0u, nullptr, 0);
            EXPECT_TRUE(status == VEK_SUCCESS || status == VEK_EEPROM_READ_FAILED ||
                        status == VEK_NOT_IMPLEMENTED)
                << std::hex << status;
        }
    }
    for (const VEK_MAC_TYPE index : {K30X_K364, K30X_K461}) {
        K30X_STORAGE_BENCH bench(index, index == K30X_K364 ? "nvm=flash" : "");
        const FLASH_BYTES address = bench.Address();
        for (const uint32_t count : {1, 0x0F, 0x10, 0x11, 0x12, 0x37, 0x38, 0x39, 0x4A}) {
            NVM_WORDS image(count, count == 0x39 ? 1 : 0x38);
            EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), count, 0, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(bench.Address(), address);
        }
    }
}

TEST(K30xEepromImage, ABufferForASinglePortKeepsOneAddress) {
    K30X_STORAGE_BENCH bench(K30X_K461);
    NVM_WORDS image(0x110, 0x1111);
    NVM_WORDS buffer(0x110, 0x2222);
    ASSERT_EQ(
        VekWriteEepromImageToBuffer(bench.Handle, image.data(), 0x110, 0, buffer.data(), 0x110),
        VEK_SUCCESS);
    std::fill_n(image.begin(), 3, 0x2222);
    EXPECT_EQ(buffer, image);
}

TEST(K30xEepromImage, ABufferKeepsItsOwnAddressesAndLosesTheAlternateOnes) {
    K30X_STORAGE_BENCH bench(K30X_K475);
    NVM_WORDS image(0x130, 0x1111);
    NVM_WORDS buffer(0x12F, 0x2222);
    image[0x37] = 0x120;
    ASSERT_EQ(
        VekWriteEepromImageToBuffer(bench.Handle, image.data(), 0x130, 0, buffer.data(), 0x12F),
        VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(buffer, 0x2222), 12);
    EXPECT_EQ(buffer[0xC2], 0x2222);
    EXPECT_EQ(std::ranges::count(buffer, 0xFFFF), 12);
    EXPECT_EQ(buffer[0x12B], 0xFFFF);
    EXPECT_EQ(buffer[0x12], 0x1911);

    image.assign(0x922, 0);
    image[0x837] = 0x120;
    _VekK30xBlankAlternateMacAddressesInImage(bench.Handle, image.data(), image.size());
    EXPECT_EQ(NVM_WORDS(image.end() - 3, image.end()), (NVM_WORDS{0, 0xFFFF, 0xFFFF}));
    bench.SetWord(0x37, 0x20);
    EXPECT_EQ(_VekK30xBlankAlternateMacAddresses(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x2B, 2), (NVM_WORDS{0xFFFF, 0}));
}

TEST(K30xEepromImage, CarriesProtectedBlocksOver) {
    K30X_STORAGE_BENCH bench(K30X_K366);
    bench.SetWord(0x30, 0xC0F1);
    bench.SetWord(0x3D, 0x50);
    bench.SetWord(0x51, 8);  // bytes of that block
    const NVM_WORDS current = bench.Words(0, 0x60);
    const auto write = [&](NVM_WORDS& image, uint32_t kinds) {
        return VekWriteEepromImageKeepConfig(bench.Handle, image.data(), 0x60, 1, current.data(),
                                             kinds, nullptr, 0);
    };
    NVM_WORDS image = NewImage(0x60);
    image[0x3D] = 0x50;
    image[0x51] = 10;
    EXPECT_EQ(write(image, 0xC1), VEK_EEPROM_MERGE_FAILED);
    FailEachStep({MACHINE_ALLOCATION}, [&](FAILING_STEP& step) {
        EXPECT_EQ(bench.Words(0, 0x60), current);
        step.Arm();
        const VEK_STATUS status = write(image, 0x41);
        EXPECT_EQ(status, step.Disarm() ? VEK_NOT_ENOUGH_SPACE : VEK_SUCCESS);
    });
    EXPECT_EQ(bench.Words(0, 8), (NVM_WORDS{0x5402, 0x0356, 0, 0, 0, 0, 0, 0x7707}));
    EXPECT_EQ(bench.Words(0x30, 1)[0], 0xC0F1);

    dovra_protected_block own = {8, 1, false, 0, 1, 0xFF00, nullptr};
    image = NewImage(0x60);
    EXPECT_EQ(VekWriteEepromImageKeepConfig(bench.Handle, image.data(), 0x60, 0, current.data(), 0,
                                            &own, 1),
              VEK_SUCCESS);
    EXPECT_EQ(image[8], 0xA100);
    VekFreeMemory(own.data);
}

// Another port's image moves the alternate addresses and writes over their old place.
TEST(K30xEepromImage, ABlockThatMovesWhileItIsReadIsNotMerged) {
    K30X_STORAGE_BENCH bench(K30X_K475);
    bench.SetWord(0x37, 0x140);
    static dovra_status (*read)(dovra_hw*, uint16_t, uint16_t, uint16_t*);
    read = std::exchange(bench.Hw()->nvm.ops.read, [](dovra_hw* hw, uint16_t offset, uint16_t count,
                                                      uint16_t* words) {
        if (offset == 0x140) {
            for (uint32_t i = 0; i < 12; ++i) {
                DovraModelSetEepromWord(RequireDevice("0:3:0.0"), 0x140 + i, 0x5555);
                DovraModelSetEepromWord(RequireDevice("0:3:0.0"), 0x160 + i, 0x1111);
            }
            DovraModelSetEepromWord(RequireDevice("0:3:0.0"), 0x37, 0x160);
        }
        return read(hw, offset, count, words);
    });
    NVM_WORDS image = NewImage(0x180);
    image[0x37] = 0x120;
    const auto merge = [&] {
        return VekWriteEepromImageKeepConfig(bench.Handle, image.data(), image.size(), 0, nullptr,
                                             2, nullptr, 0);
    };
    EXPECT_EQ(merge(), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(std::ranges::count(image, 0x5555), 0);
    EXPECT_EQ(merge(), VEK_SUCCESS);
    EXPECT_EQ(std::ranges::count(image, 0x1111), 12);
}

// Every module is two words long and lies at 0x400 + 4 * its pointer's word.
TEST(K30xManageability, ChecksTheModulesOfEachLayout) {
    const struct {
        VEK_MAC_TYPE index;
        std::vector<std::pair<uint32_t, uint16_t>> words;
        std::vector<uint32_t> pointers;  // of the modules that get a check value
        std::vector<uint32_t> others;    // further words that change
        uint32_t type;
    } cases[] = {
        {K30X_K300, {}, {}, {0xF7}, 1},
        {K30X_K361, {}, {0xFA, 0xFB}, {0xF7}, 2},
        {K30X_K361, {{0x13, 0x200}}, {0xFA, 0xFB, 0xFC, 0xFD}, {0xF7}, 2},
        {K30X_K363, {{0x10, 1}}, {}, {0x137}, 1},
        {K30X_K364, {}, {}, {}, 1},
        {K30X_K390, {{0x44, 0x150}}, {0x45}, {0x207}, 2},
        {K30X_K390, {{0x13, 0x200}}, {0x40, 0x44, 0x45, 0x46, 0x47, 0x48}, {}, 2},
        {K30X_K365, {{0x56, 0}}, {0x50, 0x57}, {}, 2},
        {K30X_K366, {{0x54, 0x200}}, {0x50, 0x56, 0x57, 0x58, 0x59, 0x5B}, {}, 2},
        {K30X_K330, {{0x54, 0x200}}, {0x11, 0x57, 0x91, 0xD1, 0x111}, {}, 0},
        {K30X_K475, {{0x51, 0}}, {}, {}, 0},
        {K30X_K475,
         {{0x51, 0x60}, {0x6C, 0x90}},
         {0x63, 0x67, 0x6B, 0x6F, 0x90, 0x91, 0x92},
         {},
         0},
        {K30X_K461,
         {{0x51, 0x60}, {0x6C, 0xFFFF}, {0x58D, 0x200}},
         {0x63, 0x65, 0x66, 0x67, 0x68, 0x6B, 0x6D, 0x6E, 0x6F},
         {},
         0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << " " << c.pointers.size());
        K30X_STORAGE_BENCH bench(c.index);
        NVM_WORDS before(0x900, 0x0002);
        for (uint32_t word = 0; word < 0x120; ++word) before[word] = 0x400 + 4 * word;
        before[0x13] = before[0x54] = 0;
        for (const auto& [word, value] : c.words) before[word] = value;
        NVM_WORDS image = before;
        const bool has_any = !c.pointers.empty() || !c.others.empty();
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, image.data(), 0x900) != VEK_SUCCESS,
                  has_any);
        EXPECT_EQ(VekUpdateManageabilityChecksums(bench.Handle, image.data(), 0x900), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyManageabilityChecksums(bench.Handle, image.data(), 0x900), VEK_SUCCESS);
        std::vector<uint32_t> pointers, others;
        for (uint32_t word = 0; word < 0x900; ++word) {
            if (image[word] == before[word]) continue;
            word < 0x400 ? others.push_back(word) : pointers.push_back((word - 0x400) / 4);
        }
        EXPECT_EQ(pointers, c.pointers);
        EXPECT_EQ(others, c.others);
        EXPECT_EQ(VekGetManageabilityChecksumType(bench.Handle, nullptr, 0), c.type);
    }
}

}  // namespace
