#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "device_generic.h"
#include "empty_adapter_fixture.h"

namespace {

using BYTES = std::vector<uint8_t>;

// Bits only go from 0 to 1, and a locked span takes no more.
struct FUSES {
    BYTES Data;
    BYTES Locks;
    uint32_t Span;
    bool Present = true;
    uint32_t BrokenOffset = UINT32_MAX;
    uint32_t Writes = 0;
    uint32_t ShadowLength = 0;
} fuses;

struct OTP_ADAPTER : EMPTY_ADAPTER {
    explicit OTP_ADAPTER(uint16_t words = 64, uint8_t words_per_lock = 2) {
        Handle->Otp = {4, words, words_per_lock, 0};
        fuses = {BYTES(words * 4), BYTES(words), words_per_lock != 0 ? words_per_lock * 4u : 4096};
        Table.IsOtpAvailable = [](VEK_ADAPTER_HANDLE, uint8_t* available) {
            *available = fuses.Present;
            return VEK_SUCCESS;
        };
        Table.ReadOtp32 = [](VEK_ADAPTER_HANDLE, uint32_t offset, uint32_t* value) {
            memcpy(value, &fuses.Data.at(offset), 4);
            return offset == fuses.BrokenOffset ? VEK_OTP_ACCESS_FAILED : VEK_SUCCESS;
        };
        Table.WriteOtp32 = [](VEK_ADAPTER_HANDLE, uint32_t offset, uint32_t value) {
            if (fuses.Locks[offset / fuses.Span] != 0) return VEK_OTP_ACCESS_FAILED;
            for (uint32_t i = 0; i < 4; ++i) fuses.Data.at(offset + i) |= value >> 8 * i;
            ++fuses.Writes;
            return VEK_SUCCESS;
        };
        Table.GetOtpLockBit = [](VEK_ADAPTER_HANDLE, uint32_t offset, uint8_t* bit) {
            *bit = fuses.Locks.at(offset / fuses.Span);
            return VEK_SUCCESS;
        };
        Table.SetOtpLockBit = [](VEK_ADAPTER_HANDLE, uint32_t offset, uint8_t bit) {
            fuses.Locks.at(offset / fuses.Span) |= bit;
            return VEK_SUCCESS;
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
