#include "module5/flash/brenq_blank_flash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "module5/brenq_fixture.h"
#include "module5/shadow_ram/brenq_mac_addresses.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t kBank = 0x1'0000;
constexpr BRENQ_MAC_ADDRESS kNew = {0x10, 0x21, 0x32, 0x43, 0x54, 0x65};

// Banks and the first module.
using BYTES = std::vector<uint8_t>;
BYTES Snapshot(const BRENQ_BENCH& bench) {
    const auto flash = BrenqModelFlash(bench.Device).first(3 * kBank);
    return {flash.begin(), flash.end()};
}

void PutWord(std::span<uint8_t> bytes, uint32_t offset, uint16_t value) {
    std::memcpy(&bytes[offset], &value, sizeof value);
}

void MoveToSecondBank(const BRENQ_BENCH& bench) {
    const auto flash = BrenqModelFlash(bench.Device);
    std::copy_n(flash.begin(), kBank, flash.begin() + kBank);
    std::fill_n(flash.begin(), kBank, 0);
}

TEST(BrenqBlankFlash, TheBankMarksDecideWhereSectionsLie) {
    struct {
        uint16_t first, second, pointer;
        VEK_STATUS status;
        uint32_t offset;
    } const cases[] = {
        {0xFF7F, 0xFFFF, 0x0123, VEK_SUCCESS, 0x246},
        {0x0080, 0x0040, 0x0123, VEK_SUCCESS, 0x1'0246},
        {0x00C0, 0x0000, 0x0123, VEK_SUCCESS, 0x1'0246},
        {0x0000, 0x0040, 0x8021, VEK_SUCCESS, 0x2'1000},
        {0x0040, 0x0040, 0x0123, VEK_FLASH_INDEX_BAD, 0},
    };
    BRENQ_OPEN_BENCH bench("blank=1");
    const auto flash = BrenqModelFlash(bench.Device);
    uint32_t offset = 0;
    EXPECT_EQ(_VekBrenqBlankFlashGetSectionPointer(bench.Handle, 34, &offset),
              VEK_INVALID_PARAMETER);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        PutWord(flash, 0, c.first);
        PutWord(flash, kBank, c.second);
        for (const uint32_t base : {0u, kBank}) PutWord(flash, base + 2 * 0x4E, c.pointer);
        offset = 0;
        EXPECT_EQ(_VekBrenqBlankFlashGetSectionPointer(bench.Handle, 33, &offset), c.status);
        EXPECT_EQ(offset, c.offset);
    }
}

TEST(BrenqBlankFlash, TheChecksumIsTheFirmwares) {
    struct {
        const char* what;
        const char* settings;
        uint32_t base;
        uint16_t vpd, auto_load;
    } const cases[] = {
        {"blocks apart", "blank=1", 0, 0x1000, 0x3000},
        {"one right behind the other", "blank=1", kBank, 0x1200, 0x1000},
        {"overlapping, and cut by the end", "blank=1 device=0x37CC", kBank, 0x7F00, 0x7E80},
        {"outside of the bank", "blank=1", kBank, 0x8001, 0xFFFF},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench(c.settings);
        if (c.base != 0) MoveToSecondBank(bench);
        BrenqModelSetWord(bench.Device, 0x2F, c.vpd);
        BrenqModelSetWord(bench.Device, 0x3E, c.auto_load);
        BYTES expected = Snapshot(bench);
        PutWord(expected, c.base + 0x7E, BrenqModelChecksum(bench.Device));
        ASSERT_TRUE(Snapshot(bench) != expected);
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
        EXPECT_TRUE(Snapshot(bench) == expected);
    }
}

TEST(BrenqBlankFlash, AnAddressChangesItsOwnWordsOfTheValidBank) {
    struct {
        const char* what;
        const char* settings;
        uint32_t base, kind, index;
        std::vector<uint32_t> words;  // threes: the address, then its fields
    } const cases[] = {
        {"port", "", kBank, 3, 1, {0x148, 0x149, 0x151, 0x542, 0x546, 0x54A}},
        {"serial", "device=0x37CC", kBank, 5, 0, {0x141, 0x142, 0x143, 0x544, 0x548, 0x54C}},
        {"port of a flat NVM", "nvm=flat", 0, 3, 0, {0x146, 0x147, 0x14F}},
        {"across two sectors", "", 0, 1, 0, {0x17FF, 0x1800, 0x1801}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench(std::string("blank=1 ") + c.settings);
        BrenqModelSetWord(bench.Device, 0x28, 0x17FE);
        if (c.base != 0) MoveToSecondBank(bench);
        BYTES expected = Snapshot(bench);
        for (size_t i = 0; i < c.words.size(); ++i) {
            std::copy_n(&kNew[2 * (i % 3)], 2, &expected[c.base + 2 * c.words[i]]);
        }
        EXPECT_EQ(VekWriteMacAddressByIndex(bench.Handle, c.kind, kNew.data(), c.index),
                  VEK_SUCCESS);
        EXPECT_TRUE(Snapshot(bench) == expected);
    }
}

TEST(BrenqBlankFlash, AFieldIsFoundInAModuleBehindTheBanks) {
    BRENQ_OPEN_BENCH bench("blank=1");
    BrenqModelSetWord(bench.Device, 0x4E, 0x8021);
    const auto flash = BrenqModelFlash(bench.Device);
    PutWord(flash, 0x2'1000, 0x802);
    PutWord(flash, 0x2'1004, 7);  // a value
    PutWord(flash, 0x2'1FFE, 7);
    BYTES expected = Snapshot(bench);
    PutWord(expected, 0x2'2000, 0x1234);
    EXPECT_EQ(_VekBrenqBlankFlashWriteImmediateField(bench.Handle, 7, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(_VekBrenqBlankFlashWriteImmediateField(bench.Handle, 8, 0x1234),
              VEK_NOT_SUPPORTED_IN_MODE);
    EXPECT_TRUE(Snapshot(bench) == expected);
}

TEST(BrenqBlankFlash, AnErasedModuleHasNoFieldAlsoWhenOneSeemsToLieBehindIt) {
    BRENQ_OPEN_BENCH bench("blank=1");
    BrenqModelSetWord(bench.Device, 0x4E, 0x8021);
    const auto flash = BrenqModelFlash(bench.Device);
    std::fill_n(&flash[0x2'1000], 4096, 0xFF);
    PutWord(flash, 0x2'2002, 7);
    const BYTES before = Snapshot(bench);
    EXPECT_EQ(_VekBrenqBlankFlashWriteImmediateField(bench.Handle, 7, 0x1234),
              VEK_NOT_SUPPORTED_IN_MODE);
    EXPECT_TRUE(Snapshot(bench) == before);
}

TEST(BrenqBlankFlash, AnAddressIsWrittenAlsoWhenItsFieldsCannotBe) {
    BRENQ_OPEN_BENCH bench("blank=1");
    BrenqModelSetWord(bench.Device, 0x4E, 0xFFFE);  // behind the part
    BYTES expected = Snapshot(bench);
    for (uint32_t word = 0; word < 3; ++word) {
        std::copy_n(&kNew[2 * word], 2, &expected[2 * (0x141 + word)]);
    }
    EXPECT_NE(VekWriteMacAddressByIndex(bench.Handle, 5, kNew.data(), 0), VEK_SUCCESS);
    EXPECT_TRUE(Snapshot(bench) == expected);
}

TEST(BrenqBlankFlash, WhatIsRefusedLeavesTheFlashAlone) {
    BRENQ_OPEN_BENCH bench("blank=1");
    BrenqModelSetWord(bench.Device, 0x28, 0x7FFE);
    const BYTES before = Snapshot(bench);
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    EXPECT_EQ(VekWriteMacAddressByIndex(handle, 3, kNew.data(), 4), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteMacAddressByIndex(handle, 1, kNew.data(), 0), VEK_EEPROM_INDEX_BAD);

    uint8_t sector[4096] = {};
    uint32_t size = 4095;
    EXPECT_EQ(_VekBrenqReadFlashSector(handle, 0, sector, &size), VEK_FLASH_READ_FAILED);
    EXPECT_EQ(_VekBrenqWriteFlashSector(handle, 0, sector, 4095), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqWriteFlashSector(handle, 1024, sector, 4096), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqEraseFlashSector(handle, 0x2000), VEK_INVALID_PARAMETER);
    ModelForceBits(bench.Device, 0xB6108, 0x4000'0030, 0x4000'0030);
    EXPECT_EQ(_VekBrenqWriteFlashSector(handle, 0, sector, 4096), VEK_FLASH_WRITE_FAILED);
    EXPECT_TRUE(Snapshot(bench) == before);
}

TEST(BrenqBlankFlash, AnEraseThatNeverEndsFailsTheWrite) {
    BRENQ_OPEN_BENCH bench("blank=1");
    ModelForceBits(bench.Device, 0xB6108, 1 << 30, 1 << 30);
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekWriteMacAddressByIndex(bench.Handle, 1, kNew.data(), 0), VEK_FLASH_WRITE_FAILED);
    EXPECT_NEAR(MachineTime() - start, 2'000'000, 100'000);
}

// A write reads, erases and programs a whole sector.
TEST(BrenqBlankFlash, ALostRequestLosesNothingAroundAWord) {
    for (const char* settings : {"blank=1", "blank=1 device=0x37CC"}) {
        SCOPED_TRACE(settings);
        BRENQ_OPEN_BENCH bench(settings, kBrenqToolsFlags, kDriverMode);
        const uint16_t field = BrenqModelWord(bench.Device, 0x543);
        const BYTES before = Snapshot(bench);
        BYTES after = before;
        PutWord(after, 2 * 0x544, 0x1234);
        FailEachStep({.Event = MACHINE_REQUEST, .Stride = 4999, .StrideFrom = 20},
                     [&](FAILING_STEP& step) {
                         std::ranges::copy(before, BrenqModelFlash(bench.Device).begin());
                         step.Arm();
                         const VEK_STATUS status =
                             _VekBrenqBlankFlashWriteImmediateField(bench.Handle, field, 0x1234);
                         step.Disarm();
                         EXPECT_TRUE(Snapshot(bench) == (status == VEK_SUCCESS ? after : before));
                     });
    }
}

// The part takes no byte before its erase is over.
TEST(BrenqBlankFlash, ALostRequestAroundTheEraseLosesNoByte) {
    BRENQ_OPEN_BENCH bench("blank=1", kBrenqToolsFlags, kDriverMode);
    const BYTES old(4096, 0);
    const BYTES sector(4096, 0x5A);
    FailEachStep({.Event = MACHINE_REQUEST, .Last = 16}, [&](FAILING_STEP& step) {
        const auto flash = BrenqModelFlash(bench.Device).first(4096);
        std::ranges::copy(old, flash.begin());
        step.Arm();
        const VEK_STATUS status = _VekBrenqWriteFlashSector(bench.Handle, 0, sector.data(), 4096);
        step.Disarm();
        EXPECT_TRUE(std::ranges::equal(flash, status == VEK_SUCCESS ? sector : old));
    });
}

}  // namespace
