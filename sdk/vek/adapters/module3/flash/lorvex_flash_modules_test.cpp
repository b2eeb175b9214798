#include "module3/flash/lorvex_flash_modules.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "adapter.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_storage_fixture.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint32_t RESOURCES = 0x10160;
constexpr uint32_t kSizeOfV345 = 0x1'0000;

// A firmware that the model accepts, and in which a V344's checksum walk finds nothing to do.
BYTE_LIST NewFirmware(uint32_t length) {
    BYTE_LIST module = LorvexPattern(length, 5);
    std::fill_n(module.begin(), 0x40, 0);
    module[0x3C] = 0x01;
    return module;
}

VEK_STATUS Update(LORVEX_STORAGE_BENCH& bench, uint32_t module, BYTE_LIST data) {
    return VekUpdateFlashModule(bench.Handle, module, data.data(), data.size());
}

TEST(LorvexFlashModules, ReadsAsFarAsTheModuleGoes) {
    for (const auto& [device, size] :
         {std::pair{kLorvexV344, 0x4'0000u}, {kLorvexV345, kSizeOfV345}}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        BYTE_LIST found(14);
        const auto read = [&, size = size](uint32_t back) {
            return VekReadFlashModule(bench.Handle, 9, size - back, found.data(), found.size());
        };
        BYTE_LIST expected = bench.Flash(bench.Place(4) + size - 10, 10);
        expected.resize(14, 0xFF);
        EXPECT_EQ(read(10), VEK_SUCCESS);
        EXPECT_EQ(found, expected);
        EXPECT_EQ(read(0), VEK_INVALID_PARAMETER);

        const uint16_t at_the_end = 0x8000 | (0x20'0000 - size) / 0x1000;
        bench.SetWords(4, {at_the_end});
        LorvexModelFlash(bench.Device).back() = 0x5A;
        EXPECT_EQ(read(10), VEK_SUCCESS);
        EXPECT_EQ(found[9], 0x5A);
        bench.SetWords(4, {uint16_t(at_the_end + 1)});
        EXPECT_EQ(read(10), VEK_INVALID_PARAMETER);
        bench.SetWords(4, {0xFFFF});
        EXPECT_EQ(read(10), VEK_SHADOW_RAM_POINTERS_CORRUPT);
    }
}

TEST(LorvexFlashModules, TheShadowRamOfAV344IsItsActiveBankAndNotCompared) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    BYTE_LIST image = bench.Flash(0, 0x2010);
    ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    LorvexModelFlash(bench.Device)[0x1FFF] = 0x5A;
    uint8_t byte = 0;
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 0, 0xFFF, &byte, 1), VEK_SUCCESS);
    EXPECT_EQ(byte, 0x5A);
    image[0x2000] = 0;
    uint32_t mismatch = 0;
    EXPECT_EQ(VekVerifyFlash(bench.Handle, 0, image.data(), image.size(), &mismatch, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(mismatch, 0x2000u);
}

TEST(LorvexFlashModules, TheOptionRomOfAV344EndsWithTheFlash) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344, "flash=512");
    uint32_t size = 0;
    bench.SetWords(5, {0x8070});
    EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, 7, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x1'0000u);
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 7, nullptr, 0x20'0000, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x8'0000u);
    bench.SetWords(5, {0x8080});
    EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, 7, &size), VEK_SHADOW_RAM_POINTERS_CORRUPT);
}

TEST(LorvexFlashModules, ANewFirmwareChangesPlacesWithTheFreeArea) {
    const struct {
        uint16_t Device;
        uint32_t Firmware;
        uint32_t Free;
        uint32_t Starts;
    } cases[] = {{kLorvexV344, 15, 62, 0}, {kLorvexV345, 58, 64, 2}, {kLorvexV345A, 58, 64, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Device);
        LORVEX_STORAGE_BENCH bench(c.Device);
        const BYTE_LIST firmware = NewFirmware(0x1001);
        const BYTE_LIST old = bench.Module(c.Firmware, 0x1001);
        WORD_LIST expected = bench.Words();
        std::swap(expected[c.Firmware], expected[c.Free]);
        EXPECT_EQ(Update(bench, 15, firmware), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(bench.Module(c.Firmware, 0x1001), firmware);
        EXPECT_EQ(bench.Module(c.Free, 0x1001), old);
        EXPECT_EQ(ModelRegister(bench.Device, 0x15F40), c.Starts);
        EXPECT_TRUE(bench.IsSealed());
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlashModules, AV345KeepsAUsableFirmwareWhicheverCommandFails) {
    const BYTE_LIST firmware = NewFirmware(0x802);
    FailEachStep({}, [&](FAILING_STEP& step) {
        LORVEX_STORAGE_BENCH bench(kLorvexV345, "flash=512 words=512");
        const BYTE_LIST old = bench.Module(58, 0x802);
        const WORD_LIST address = bench.Words(bench.Word(9) + 1, 3);
        const TRACE_RECORDER trace(VEK_TRACE_FLASH);
        step.Arm();
        const VEK_STATUS status = Update(bench, 15, firmware);
        // Behind the switch-over some copies and CRCs are written on a best-effort basis.
        if (!trace.Has("Reverting MAC Address")) step.ExpectReported(status == VEK_SUCCESS);
        step.Disarm();
        const BYTE_LIST now = bench.Module(58, 0x802);
        EXPECT_TRUE(now == firmware || (now == old && status != VEK_SUCCESS));
        EXPECT_EQ(bench.Words(bench.Word(9) + 1, 3), address);
        EXPECT_TRUE(bench.IsSealed());
        EXPECT_TRUE(bench.HoldsNothing());
    });
}

TEST(LorvexFlashModules, AV344KeepsItsOldFirmwareUntilBothPointersAreExchanged) {
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    const WORD_LIST before = bench.Words();
    const BYTE_LIST old = bench.Module(15, 0x100);
    const auto expect_failure = [&](VEK_STATUS status) {
        EXPECT_EQ(Update(bench, 15, NewFirmware(0x100)), status);
        EXPECT_EQ(bench.Words(), before);
        EXPECT_EQ(bench.Module(15, 0x100), old);
        EXPECT_TRUE(bench.HoldsNothing());
    };
    for (const uint32_t write : {1, 2}) {
        LorvexFailWordWrite(bench.Handle, write);
        expect_failure(VEK_EEPROM_WRITE_FAILED);
    }
    for (const uint32_t word : {15, 62}) {
        LorvexFailWordRead(bench.Handle, word);
        expect_failure(VEK_EEPROM_READ_FAILED);
    }
    LorvexFailWordRead(bench.Handle, UINT32_MAX);
    ModelSetRegister(bench.Device, 0x1013C, 0);  // the part ignores the erase
    LorvexModelFlash(bench.Device)[bench.Place(62) + 0x50] = 0;
    expect_failure(VEK_FLASH_WRITE_FAILED);
}

TEST(LorvexFlashModules, AV344CommitsOnlyAWholeExchangeWhicheverStepFails) {
    for (const uint8_t revision : {1, 0}) {  // the first silicon commits twice
        LORVEX_STORAGE_BENCH bench(kLorvexV344);
        _VekLorvexHw(bench.Handle)->revision_id = revision;
        const WORD_LIST before = bench.Words(0, 0x40);
        const BYTE_LIST old = bench.Module(15, 0x100);
        FailEachStep(bench.FailingNvmSteps(31, 12), [&](FAILING_STEP& step) {
            bench.SetWords(0, before);
            ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            step.Arm();
            const VEK_STATUS status = Update(bench, 15, NewFirmware(0x100));
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            const std::pair committed = {LorvexModelCommittedWord(bench.Device, 15),
                                         LorvexModelCommittedWord(bench.Device, 62)};
            if (status == VEK_SUCCESS || committed.first != before[15]) {
                EXPECT_EQ(committed, std::pair(before[62], before[15]));
                EXPECT_TRUE(status == VEK_SUCCESS || revision == 0);
            } else {
                EXPECT_EQ(committed, std::pair(before[15], before[62]));
            }
            EXPECT_NE(bench.Word(62), committed.first);  // the next update erases the free area
            EXPECT_EQ(bench.Flash((before[15] & 0x7FFF) * 0x1000, 0x100), old);
            EXPECT_TRUE(bench.HoldsNothing());
        });
    }
}

TEST(LorvexFlashModules, AnUpdateWorksUnderTheCallersOwnership) {
    for (const auto& [device, pointer_word] : {std::pair{kLorvexV344, 15u}, {kLorvexV345, 58}}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        ASSERT_EQ(VekAcquireFlashOwnership(bench.Handle, 1), VEK_SUCCESS);
        const BYTE_LIST firmware = NewFirmware(0x100);
        EXPECT_EQ(Update(bench, 15, firmware), VEK_SUCCESS);
        EXPECT_EQ(bench.Module(pointer_word, 0x100), firmware);
        EXPECT_TRUE(bench.Handle->Flash.WriteOwned);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 1u);
    }
}

// The other port's last attempt comes right before the pointers are exchanged for good.
TEST(LorvexFlashModules, OneUpdateAtATime) {
    static VEK_ADAPTER_HANDLE other;
    static VEK_STATUS others;
    static const auto try_other = [] {
        BYTE_LIST firmware = NewFirmware(0x200);
        others = LorvexUpdateModuleAtOnce(other, 15, firmware);
    };
    for (const auto& [device, pointer_word] : {std::pair{kLorvexV344, 15u}, {kLorvexV345, 58}}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        other = bench.OpenAnother("0:3:0.1", kStorageFlags);
        if (device == kLorvexV344) {
            bench.Handle->Table.UpdateEepromChecksum = [](VEK_ADAPTER_HANDLE handle) {
                try_other();
                return other->Table.UpdateEepromChecksum(handle);
            };
        } else {
            bench.Handle->Table.AcquireFlashOwnership = [](VEK_ADAPTER_HANDLE handle,
                                                           uint8_t mode) {
                try_other();
                return other->Table.AcquireFlashOwnership(handle, mode);
            };
        }
        const BYTE_LIST firmware = NewFirmware(0x100);
        EXPECT_EQ(Update(bench, 15, firmware), VEK_SUCCESS);
        EXPECT_EQ(others, VEK_OTHER_UPDATE_IN_PROGRESS);
        EXPECT_EQ(bench.Module(pointer_word, 0x100), firmware);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlashModules, NothingIsErasedForAnUpdateThatCannotWork) {
    const struct {
        const char* What;
        uint16_t Device;
        uint32_t Word;
        uint16_t Value;
        uint32_t Length;
        VEK_STATUS Status;
    } cases[] = {
        {"too long", kLorvexV344, 0x30, 0, 0x4'0001, VEK_FLASH_IMAGE_BAD},
        {"free area on the banks", kLorvexV344, 62, 0x8001, 64, VEK_SHADOW_RAM_POINTERS_CORRUPT},
        {"free area behind the flash", kLorvexV344, 62, 0x8200, 64, VEK_FLASH_IMAGE_BAD},
        {"free area on the banks", kLorvexV345, 64, 0, 64, VEK_SHADOW_RAM_POINTERS_CORRUPT},
        {"free area without a size", kLorvexV345, 65, 0, 64, VEK_SHADOW_RAM_POINTERS_CORRUPT},
        {"no MAC address", kLorvexV345, 9, 0xFFFF, 64, VEK_EEPROM_INDEX_BAD},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_STORAGE_BENCH bench(c.Device);
        bench.SetWords(c.Word, {c.Value});
        const BYTE_LIST before = bench.Flash();
        EXPECT_EQ(Update(bench, 15, NewFirmware(c.Length)), c.Status);
        EXPECT_TRUE(bench.Flash() == before);
    }
}

TEST(LorvexFlashModules, AnUpdateGivesWayToAProgramAtWorkAndNotToOneThatWasKilled) {
    for (const auto& [device, used] : {std::pair{kLorvexV344, LORVEX_RESOURCE_EEPROM},
                                       {kLorvexV345, LORVEX_RESOURCE_HOST_INTERFACE}}) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        VEK_ADAPTER_HANDLE other = bench.OpenAnother("0:3:0.1", kStorageFlags);
        const BYTE_LIST before = bench.Flash();
        ASSERT_EQ(_VekLorvexBeginImageUpdate(other), VEK_SUCCESS);
        std::atomic<bool> is_on_clock = false;
        std::thread worker([&, used = used] {
            for (uint32_t i = 0; i < 3; ++i) {
                VekDelayMilliseconds(1'200);
                EXPECT_EQ(lorvex_acquire_swfw_semaphore(_VekLorvexHw(other), used), LORVEX_SUCCESS);
                is_on_clock = true;
                VekDelayMilliseconds(500);
                lorvex_release_swfw_semaphore(_VekLorvexHw(other), used);
            }
        });
        while (!is_on_clock) {
        }
        EXPECT_EQ(Update(bench, 15, NewFirmware(64)), VEK_OTHER_UPDATE_IN_PROGRESS);
        MachineAway(true);
        worker.join();
        MachineAway(false);
        EXPECT_TRUE(bench.Flash() == before);
        EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0x200u);

        EXPECT_EQ(Update(bench, 15, NewFirmware(64)), VEK_SUCCESS);
        EXPECT_TRUE(bench.HoldsNothing());
    }
}

TEST(LorvexFlashModules, ARefusalOfTheFirmwareStopsAnUpdate) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    const WORD_LIST before = bench.Words();
    MachineClearLog();
    EXPECT_EQ(Update(bench, 15, LorvexPattern(64, 1)), VEK_IMAGE_AUTHENTICATION_FAILED);
    EXPECT_NE(std::ranges::count(LoggedWritesTo(RESOURCES), 0x8000'0601), 0);
    EXPECT_EQ(bench.Words(), before);

    ModelForceBits(bench.Device, 0x15F40, UINT32_MAX, 1);
    EXPECT_EQ(Update(bench, 15, NewFirmware(64)), VEK_FIRMWARE_AUTHENTICATION_TIMEOUT);
    EXPECT_TRUE(bench.HoldsNothing());
}

TEST(LorvexFlashModules, APatchOfThePhysModuleKeepsTheRestAndRestartsThePhy) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    BYTE_LIST patch = {0x12, 0x34};
    BYTE_LIST expected = bench.Module(4, kSizeOfV345);
    std::ranges::copy(patch, &expected[0x5FE]);
    MachineClearLog();
    EXPECT_EQ(_VekV345UpdateFlashModule(bench.Handle, 9, 0x5FE, patch.data(), 2), VEK_SUCCESS);
    EXPECT_TRUE(bench.Module(4, kSizeOfV345) == expected);
    EXPECT_EQ(bench.Word(0x19), 0x1234);
    EXPECT_TRUE(bench.IsSealed());
    EXPECT_EQ(LoggedWritesTo(0x10210), (std::vector<uint32_t>{0x40, 0}));
    uint16_t value = 0;
    EXPECT_EQ(VekReadPhyRegister16Ex(bench.Handle, 30, 0xC442, &value), VEK_SUCCESS);
    EXPECT_EQ(value & 1, 1);

    // The free area still holds the old module's trailer, so the firmware takes this one too.
    EXPECT_EQ(Update(bench, 9, LorvexPattern(0x5FF, 1)), VEK_SUCCESS);
    EXPECT_EQ(bench.Word(0x19), 0x1234);
}

TEST(LorvexFlashModules, ANewShadowRamKeepsTheAddressesOfBothPorts) {
    for (const uint32_t length : {0x4000, 0x70}) {  // the shorter one ends before the addresses
        SCOPED_TRACE(length);
        LORVEX_STORAGE_BENCH bench(kLorvexV345);
        WORD_LIST expected = bench.Words();
        BYTE_LIST bank = bench.Flash(0, 0x4000);
        for (const uint32_t port : {9, 10}) bank[2 * (expected[port] + 1)] = 0x66;
        bank[2 * 0x30] = 0x66;
        bank.resize(length);
        EXPECT_EQ(Update(bench, 0, bank), VEK_SUCCESS);
        EXPECT_TRUE(bench.IsSealed());
        expected[0x30] = 0x66;
        expected[0x3F] = bench.Word(0x3F);
        EXPECT_EQ(bench.Words(), expected);
    }
    LORVEX_STORAGE_BENCH bench(kLorvexV344);
    EXPECT_EQ(Update(bench, 0, bench.Flash(0, 0x1000)), VEK_NOT_IMPLEMENTED);
}

TEST(LorvexFlashModules, TellsTheFirmwaresRevision) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345X);
    char text[64] = {};
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_SUCCESS);
    EXPECT_STREQ(text, "REV:1.9");
    bench.SetWords(58, {0xFFFF});
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_SHADOW_RAM_POINTERS_CORRUPT);
}

}  // namespace
