#include "machine/parts/otp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "machine/model.h"
#include "registers/register_paths.h"
#include "storage/otp_generic.h"
#include "testing/empty_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// ---- A made-up controller, which shows its memory in the second mapped region

constexpr uint32_t kRegionBytes = 0x1000;
// Dword indexes.
constexpr uint32_t STATE = 0x000;
constexpr uint32_t STATE_PRESENT = 0x1;
constexpr uint32_t STATE_BUSY = 0x2;
constexpr uint32_t FIRST_LOCK = 0x100;  // one dword for each lock bit
constexpr uint32_t FIRST_WORD = 0x200;

struct FUSES {
    BYTES Data;
    BYTES Locks;
    MACHINE_OTP Part = {};
    bool Present = true;
    uint32_t Writes = 0;  // to words
    // For the family.
    uint32_t BrokenOffset = UINT32_MAX;
    uint32_t ShadowLength = 0;
} fuses;

uint64_t Read(MACHINE_DEVICE*, uint32_t, uint64_t offset, uint32_t) {
    const uint32_t index = offset / 4;
    if (index >= FIRST_WORD) return MachineOtpRead(&fuses.Part, index - FIRST_WORD);
    if (index >= FIRST_LOCK) return MachineOtpLocked(&fuses.Part, index - FIRST_LOCK);
    return (fuses.Present ? STATE_PRESENT : 0) | (MachineOtpBusy(&fuses.Part) ? STATE_BUSY : 0);
}

void Write(MACHINE_DEVICE*, uint32_t, uint64_t offset, uint32_t, uint64_t value) {
    const uint32_t index = offset / 4;
    if (index >= FIRST_WORD) {
        ++fuses.Writes;
        MachineOtpProgram(&fuses.Part, index - FIRST_WORD, value);
    } else if (index >= FIRST_LOCK && value != 0) {
        MachineOtpLock(&fuses.Part, index - FIRST_LOCK);
    }
}

MACHINE_DEVICE* Create(const char*) {
    MACHINE_DEVICE* device = MachineNewDevice({.VendorId = 0x7A7A, .DeviceId = 0x0003});
    MachineAddResource(device, 0, MACHINE_RESOURCE_KIND::MEMORY64, kRegionBytes);
    return device;
}

constexpr MACHINE_MODEL kModel = {"otpboard", Create, Read, Write, nullptr, nullptr};

struct OTP_MODEL {
    OTP_MODEL() { MachineAddModel(&kModel); }
    ~OTP_MODEL() {
        MachineStart("");
        MachineRemoveModel(&kModel);
    }
};

// ---- Its family

uint32_t Get(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    uint32_t value = 0;
    EXPECT_EQ(_VekReadAuxiliaryRegister32(handle, index, &value), VEK_SUCCESS);
    return value;
}

// Only reading back shows whether the part took the value.
VEK_STATUS Program(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value) {
    const VEK_STATUS status = _VekWriteAuxiliaryRegister32(handle, index, value);
    if (status != VEK_SUCCESS) return status;
    while ((Get(handle, STATE) & STATE_BUSY) != 0) VekDelayMicroseconds(fuses.Part.BitTime);
    return Get(handle, index) == value ? VEK_SUCCESS : VEK_OTP_ACCESS_FAILED;
}

uint32_t LockOf(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return FIRST_LOCK + offset / 4 / handle->Otp.AccessUnitsPerLockBit;
}

struct OTP_ADAPTER : OTP_MODEL, EMPTY_ADAPTER {
    explicit OTP_ADAPTER(uint16_t words = 64, uint8_t words_per_lock = 2)
        : EMPTY_ADAPTER("adapter 0:3:0.0 otpboard\n") {
        fuses = {BYTES(words * 4), BYTES(words_per_lock != 0 ? words / words_per_lock : 0)};
        fuses.Part = {fuses.Data, fuses.Locks, words_per_lock};
        Handle->Otp = {4, words, words_per_lock, 0};
        VEK_MAPPED_REGION& region = Handle->Auxiliary;
        region.PhysicalAddress = MachineDevice("0:3:0.0")->Resources[0].Base;
        EXPECT_EQ(VekMapPhysicalAddress(&region.Address, region.PhysicalAddress, &kRegionBytes),
                  VEK_SUCCESS);

        Table.IsOtpAvailable = [](VEK_ADAPTER_HANDLE handle, uint8_t* available) {
            *available = Get(handle, STATE) & STATE_PRESENT;
            return VEK_SUCCESS;
        };
        Table.ReadOtp32 = [](VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
            *value = Get(handle, FIRST_WORD + offset / 4);
            return offset == fuses.BrokenOffset ? VEK_OTP_ACCESS_FAILED : VEK_SUCCESS;
        };
        Table.WriteOtp32 = [](VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
            return Program(handle, FIRST_WORD + offset / 4, value);
        };
        Table.GetOtpLockBit = [](VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t* bit) {
            *bit = Get(handle, LockOf(handle, offset));
            return VEK_SUCCESS;
        };
        Table.SetOtpLockBit = [](VEK_ADAPTER_HANDLE handle, uint32_t offset, uint8_t bit) {
            return Program(handle, LockOf(handle, offset), bit);
        };
        Table.UpdateOtpShadow = [](VEK_ADAPTER_HANDLE, const uint8_t*, uint32_t length) {
            fuses.ShadowLength = length;
            return VEK_SUCCESS;
        };
        Table.GetOtpSize = _VekGetOtpSize;
        Table.ReadOtp = _VekReadOtp;
        Table.WriteOtp = _VekWriteOtp;
        Table.GetAvailableOtpSize = _VekGetAvailableOtpSize;
    }

    ~OTP_ADAPTER() {
        VEK_MAPPED_REGION& region = Handle->Auxiliary;
        (void)VekUnmapPhysicalAddress(region.Address, region.PhysicalAddress, kRegionBytes);
        region = {};
    }
};

BYTES Counting(size_t length) {
    BYTES bytes(length);
    std::iota(bytes.begin(), bytes.end(), 1);
    return bytes;
}

TEST(Otp, AWordIsWrittenOnlyWhenThatAddsBits) {
    const struct {
        uint32_t offset, value;
        VEK_STATUS status;
        uint32_t writes;
    } cases[] = {
        {8, 0x0F, VEK_SUCCESS, 1},           {8, 0x03, VEK_SUCCESS, 0},
        {8, 0x0D, VEK_OTP_NOT_UPDATABLE, 0}, {10, 0x0F, VEK_INVALID_PARAMETER, 0},
        {252, 0x0F, VEK_SUCCESS, 1},         {256, 0x0F, VEK_INVALID_PARAMETER, 0},
    };
    for (const auto& c : cases) {
        OTP_ADAPTER adapter;
        fuses.Data[8] = 0x03;
        EXPECT_EQ(VekWriteOtp32(adapter.Handle, c.offset, c.value), c.status);
        EXPECT_EQ(fuses.Writes, c.writes);
    }
}

TEST(Otp, ALockBitIsSetByOneAloneAndNeverCleared) {
    OTP_ADAPTER adapter;
    EXPECT_EQ(VekSetOtpLockBit(adapter.Handle, 17, 2), VEK_SUCCESS);
    EXPECT_EQ(fuses.Locks[2], 0);
    EXPECT_EQ(VekSetOtpLockBit(adapter.Handle, 17, 1), VEK_SUCCESS);
    EXPECT_EQ(fuses.Locks[2], 1);
    EXPECT_EQ(VekSetOtpLockBit(adapter.Handle, 17, 0), VEK_OTP_NOT_UPDATABLE);
    EXPECT_EQ(VekSetOtpLockBit(adapter.Handle, 256, 1), VEK_INVALID_PARAMETER);
}

TEST(Otp, AnImageIsWrittenToItsLastByteAndLockedBehind) {
    OTP_ADAPTER adapter;
    fuses.Data[19] = 0x80;  // in the word that the image ends in
    const BYTES image = Counting(18);
    BYTES locks(32, 1);
    locks[0] = 0;
    uint32_t length = 18, lock_count = 32;
    ASSERT_EQ(VekWriteOtp(adapter.Handle, image.data(), &length, locks.data(), &lock_count),
              VEK_SUCCESS);
    EXPECT_EQ(std::tuple(length, lock_count, fuses.ShadowLength), std::tuple(18, 2, 18));

    BYTES data(256), expected = image, expected_locks(32);
    expected.resize(256);
    expected[19] = 0x80;
    expected_locks[1] = 1;
    length = 256, lock_count = 32;
    ASSERT_EQ(VekReadOtp(adapter.Handle, data.data(), &length, locks.data(), &lock_count),
              VEK_SUCCESS);
    EXPECT_EQ(data, expected);
    EXPECT_EQ(locks, expected_locks);
}

TEST(Otp, AFailedWriteSaysHowFarItCameAndLocksNothingUnwritten) {
    OTP_ADAPTER adapter;
    fuses.BrokenOffset = 12;
    const BYTES image = Counting(32), locks(32, 1);
    uint32_t length = 32, lock_count = 32;
    const TRACE_RECORDER trace(VEK_TRACE_EEPROM);
    EXPECT_EQ(VekWriteOtp(adapter.Handle, image.data(), &length, locks.data(), &lock_count),
              VEK_OTP_ACCESS_FAILED);
    EXPECT_EQ(std::tuple(length, lock_count, fuses.ShadowLength), std::tuple(12, 1, 0));
    EXPECT_EQ(fuses.Locks[1], 0);
    EXPECT_EQ(trace.Count("c86a1009 - "), 4u);  // a line for each level
}

TEST(Otp, ThePartKeepsItsOnesAndItsLockedWords) {
    OTP_ADAPTER adapter;
    ASSERT_EQ(VekWriteOtp32(adapter.Handle, 8, 0x03), VEK_SUCCESS);
    // Past the public operation, which would refuse it.
    EXPECT_EQ(adapter.Table.WriteOtp32(adapter.Handle, 8, 0x0C), VEK_OTP_ACCESS_FAILED);
    ASSERT_EQ(VekSetOtpLockBit(adapter.Handle, 12, 1), VEK_SUCCESS);
    EXPECT_EQ(VekWriteOtp32(adapter.Handle, 8, 0xFF), VEK_OTP_ACCESS_FAILED);
    EXPECT_EQ(fuses.Data[8], 0x0F);
    EXPECT_EQ(VekWriteOtp32(adapter.Handle, 16, 0xFF), VEK_SUCCESS);
}

TEST(Otp, NoLostWritePassesForSuccessAndTheImageCanBeFinished) {
    const BYTES image = Counting(16), locks(32, 1);
    FailEachStep({MACHINE_WRITE}, [&](FAILING_STEP& step) {
        OTP_ADAPTER adapter;
        const auto write = [&] {
            uint32_t length = image.size(), lock_count = locks.size();
            return VekWriteOtp(adapter.Handle, image.data(), &length, locks.data(), &lock_count);
        };
        step.Arm();
        const VEK_STATUS status = write();
        const bool lost = step.Disarm();
        EXPECT_EQ(status, lost ? VEK_OTP_ACCESS_FAILED : VEK_SUCCESS);
        EXPECT_EQ(write(), VEK_SUCCESS);
        EXPECT_TRUE(std::equal(image.begin(), image.end(), fuses.Data.begin()));
        EXPECT_EQ(std::ranges::count(fuses.Locks, 1), 2);
        if (lost) return;
        EXPECT_EQ(step.Number - 1, 6u);  // four words and two locks
    });
}

TEST(Otp, TransfersCheckTheirRoom) {
    const struct {
        const char* what;
        uint16_t words;
        uint8_t words_per_lock;
        uint32_t length, lock_count;
        VEK_STATUS read, write;
    } cases[] = {
        {"all", 64, 2, 256, 32, VEK_SUCCESS, VEK_NOT_ENOUGH_SPACE},
        {"one more than is writable", 64, 2, 249, 32, VEK_NOT_ENOUGH_SPACE, VEK_NOT_ENOUGH_SPACE},
        {"all that is writable", 64, 2, 248, 32, VEK_NOT_ENOUGH_SPACE, VEK_SUCCESS},
        {"too few lock bits to read", 64, 2, 256, 31, VEK_NOT_ENOUGH_SPACE, VEK_NOT_ENOUGH_SPACE},
        {"too few lock bits to write", 64, 2, 8, 31, VEK_NOT_ENOUGH_SPACE, VEK_NOT_ENOUGH_SPACE},
        {"a short last span has no lock bit", 7, 2, 28, 3, VEK_SUCCESS, VEK_NOT_ENOUGH_SPACE},
        {"no lock bits at all", 64, 0, 248, 1, VEK_NOT_ENOUGH_SPACE, VEK_SUCCESS},
        {"smaller than the unwritable tail", 1, 1, 4, 1, VEK_SUCCESS, VEK_NOT_ENOUGH_SPACE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        OTP_ADAPTER adapter(c.words, c.words_per_lock);
        BYTES data(c.length), locks(c.lock_count);
        uint32_t length = c.length, count = c.lock_count;
        EXPECT_EQ(VekReadOtp(adapter.Handle, data.data(), &length, locks.data(), nullptr),
                  VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekReadOtp(adapter.Handle, data.data(), &length, locks.data(), &count), c.read);
        length = c.length, count = c.lock_count;
        EXPECT_EQ(VekWriteOtp(adapter.Handle, data.data(), &length, locks.data(), &count), c.write);
    }
}

TEST(Otp, TheAvailableSizeIsTheFirstBlankUnlockedRun) {
    const struct {
        const char* what;
        uint16_t words;
        uint32_t written;
        std::vector<uint32_t> locked;
        uint32_t stray_byte, available;
    } cases[] = {
        {"ten words written", 64, 40, {}, 0, 200},
        {"blank words of a locked span", 64, 36, {4, 5}, 0, 192},
        {"ended by a lock", 64, 40, {7}, 0, 16},
        {"ended by a word's last byte", 64, 40, {}, 51, 8},
        {"full", 64, 240, {}, 0, 0},
        {"smaller than the reserved tail", 2, 1, {}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        OTP_ADAPTER adapter(c.words);
        std::fill_n(fuses.Data.begin(), c.written, 1);
        for (const uint32_t span : c.locked) fuses.Locks[span] = 1;
        fuses.Data[c.stray_byte] = 1;
        uint32_t available = 999;
        EXPECT_EQ(VekGetAvailableOtpSize(adapter.Handle, &available), VEK_SUCCESS);
        EXPECT_EQ(available, c.available);
    }
}

TEST(Otp, AnAdapterWithoutItSaysSo) {
    OTP_ADAPTER adapter;
    fuses.Present = false;
    uint32_t value = 0;
    VEK_OTP_INFO information = {};
    EXPECT_EQ(VekReadOtp32(adapter.Handle, 0, &value), VEK_NOT_ENABLED);
    EXPECT_EQ(VekWriteOtp32(adapter.Handle, 0, 1), VEK_NOT_ENABLED);
    EXPECT_EQ(VekGetAvailableOtpSize(adapter.Handle, &value), VEK_NOT_ENABLED);
    EXPECT_EQ(VekGetOtpProtectionStatus(adapter.Handle, &value), VEK_NOT_ENABLED);
    EXPECT_EQ(VekGetOtpInfoStructure(adapter.Handle, &information), VEK_SUCCESS);
    EXPECT_EQ(information.SizeInAccessUnits, 0);
    EXPECT_EQ(VekDetectOtp(adapter.Handle), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(VekDetectOtp(nullptr), VEK_INVALID_PARAMETER);
}

}  // namespace
