#include "module0/eeprom/k30x_otp.h"

#include <gtest/gtest.h>

#include "module0/eeprom/k30x_storage_fixture.h"
#include "testing/log_fixture.h"

namespace {

TEST(K461Otp, ProgramsWordsUntilTheirPairIsLocked) {
    K30X_STORAGE_BENCH bench(K30X_K462);
    uint32_t value = 0;
    EXPECT_EQ(VekGetOtpSize(bench.Handle, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 256u);
    MachineClearLog();
    EXPECT_EQ(VekWriteOtp32(bench.Handle, 40, 0xFFFF'FFFE), VEK_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Order({0x1'2324, 0x1'2148}), "w12324 w12148 w12324");
    EXPECT_EQ(bench.Register(0x1'2148), 0xFFFF'FFFEu);

    MachineClearLog();
    EXPECT_EQ(_VekK461WriteOtp32(bench.Handle, 40, 0xFFFF'FFFE), VEK_SUCCESS);
    EXPECT_EQ(LoggedWrites().size(), 2u);

    EXPECT_EQ(VekSetOtpLockBit(bench.Handle, 40, 1), VEK_SUCCESS);
    for (const uint32_t offset : {36, 44, 48}) {
        uint8_t locked = 7;
        EXPECT_EQ(VekGetOtpLockBit(bench.Handle, offset, &locked), VEK_SUCCESS);
        EXPECT_EQ(locked, offset == 44);
    }
    MachineClearLog();
    EXPECT_EQ(_VekK461WriteOtp32(bench.Handle, 44, 1), VEK_OTP_ACCESS_FAILED);
    EXPECT_EQ(LoggedWritesTo(0x1'214C).size(), 10u);
    EXPECT_EQ(LoggedWrites().back(), std::pair(0x1'2324u, 0u));

    ModelForceBits(bench.Device, 0x1'2324, 4, 4);
    MachineClearLog();
    EXPECT_EQ(VekWriteOtp32(bench.Handle, 80, 1), VEK_OTP_ACCESS_FAILED);
    EXPECT_EQ(LoggedWrites().size(), 2u);

    bench.Set(0x1'2114, 3);
    EXPECT_EQ(VekGetOtpProtectionStatus(bench.Handle, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 1u);
}

TEST(K461Otp, AShadowImageReplacesAllWords) {
    K30X_STORAGE_BENCH bench(K30X_K461);
    const FLASH_BYTES image = K30xPattern(4098);
    EXPECT_EQ(_VekK30xWriteShadowRamImage(bench.Handle, image.data(), 4098), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekK30xWriteShadowRamImage(bench.Handle, image.data(), 5), VEK_SUCCESS);
    EXPECT_EQ(bench.Read(0, 3), (NVM_WORDS{0x0D00, 0x271A, 0}));
    EXPECT_EQ(bench.Read(2047, 1)[0], 0);
    DovraModelFailEepromStep(bench.Device, 2050);
    EXPECT_EQ(_VekK30xWriteShadowRamImage(bench.Handle, image.data(), 4097), VEK_TIMEOUT);
}

}  // namespace
