#include "module0/eeprom/k30x_nvm_identity.h"

#include <gtest/gtest.h>

#include "module0/eeprom/k30x_storage_fixture.h"

namespace {

const FLASH_BYTES kAddress = {0x02, 0x11, 0x22, 0x33, 0x44, 0x54};

TEST(K30xNvmAddress, LiesWhereKindAndPortSay) {
    const struct {
        VEK_MAC_TYPE index;
        uint32_t function;
        uint16_t swap_word;
        uint32_t kind, port, first;
        uint16_t last_word;
    } cases[] = {
        {K30X_K361, 0, 0, 0, 0, 0, 0x5444},         {K30X_K361, 1, 0, 0, 1, 0, 0x5544},
        {K30X_K361, 0, 0x1000, 0, 1, 0, 0x5544},    {K30X_K361, 1, 0x1000, 2, 0, 0x42, 0x5444},
        {K30X_K390, 1, 0x1000, 2, 1, 0x52, 0x5444}, {K30X_K301, 0, 0, 2, 0, 0x9B, 0x5444},
        {K30X_K363, 0, 0, 2, 0, 0x80, 0x5444},      {K30X_K366, 1, 0, 2, 1, 0x209, 0x5444},
        {K30X_K330, 2, 0x1000, 0, 2, 0xC0, 0x5444}, {K30X_K475, 3, 0, 0, 3, 0x100, 0x5444},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.index << "." << c.function << " kind " << c.kind);
        const std::string place = "0:3:0." + std::to_string(c.function);
        const uint16_t id = K30xDeviceOf(c.index);
        K30X_BENCH bench(id, "", c.function != 0 ? K30xAdapterLine(place.c_str(), id) : "");
        const VEK_ADAPTER_HANDLE handle = bench.OpenAnother(place.c_str(), VEK_INIT_SHADOW_RAM);
        VekGetEepromInfoStructure(handle);
        DovraModelSetEepromWord(bench.Device, 0x21, c.swap_word);
        DovraModelSetEepromWord(bench.Device, 0x59, 0x200);
        EXPECT_EQ(_VekK30xGetPortNumber(handle), c.port);
        ASSERT_EQ(VekWriteMacAddressToEeprom(handle, c.kind, kAddress.data()), VEK_SUCCESS);
        EXPECT_EQ(DovraModelEepromWord(bench.Device, c.first), 0x1102);
        EXPECT_EQ(DovraModelEepromWord(bench.Device, c.first + 2), c.last_word);
        FLASH_BYTES address(6);
        EXPECT_EQ(VekReadMacAddressFromNvm(handle, c.kind, address.data()), VEK_SUCCESS);
        EXPECT_EQ(address, kAddress);
        EXPECT_EQ(VekWriteMacAddressToEeprom(handle, 6, kAddress.data()),
                  VEK_FEATURE_NOT_SUPPORTED);
    }
}

TEST(K30xNvmAddress, TheAlternateOneFollowsItsPointer) {
    const uint16_t id = K30xDeviceOf(K30X_K475);
    K30X_STORAGE_BENCH bench(K30X_K475, "\n" + K30xAdapterLine("0:3:0.1", id), false);
    bench.Device = RequireDevice("0:3:0.1");
    bench.OpenAndDetect();
    FLASH_BYTES address(6);
    EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 6, address.data()), VEK_EEPROM_INDEX_BAD);
    bench.SetWord(0x37, 0);
    EXPECT_EQ(bench.Address(6), bench.Address());
    bench.SetWord(0x37, 0x200);
    ASSERT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, kAddress.data()), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x202, 2), (NVM_WORDS{0xFFFF, 0x1102}));
    EXPECT_EQ(bench.Address(6), kAddress);
    EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 2, address.data()), VEK_FEATURE_NOT_SUPPORTED);
}

TEST(K30xNvmAddress, AnyWordThatFailsIsReported) {
    K30X_STORAGE_BENCH bench(K30X_K366);
    FailEachStep(NvmSteps(1), [&](FAILING_STEP& step) {
        uint8_t address[6] = {};
        step.Arm();
        step.ExpectReported(VekReadMacAddressFromNvm(bench.Handle, 0, address) == VEK_SUCCESS);
    });
    DovraModelFailEepromStep(bench.Device, 1);
    EXPECT_EQ(VekWriteETrackId(bench.Handle, 1), VEK_EEPROM_WRITE_FAILED);
}

TEST(K30xNvmAddress, GoesStraightIntoAFlashThatTheK461HasNotFound) {
    K30X_STORAGE_BENCH bench(K30X_K461, "flash_access=open");
    std::fill_n(DovraModelFlash(bench.Device).begin(), 6, 0xFF);
    ModelForceBits(bench.Device, 0x1'2010, 0x40, 0);
    EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, kAddress.data()), VEK_SUCCESS);
    EXPECT_EQ(bench.Flash(0, 6), kAddress);
}

TEST(K30xNvmVersion, HasEachGenerationsForm) {
    const struct {
        VEK_MAC_TYPE index;
        uint16_t word3, word5, word8, word9;
        const char* text;  // null: there is none
    } cases[] = {
        {K30X_K305, 0, 0x1234, 1, 2, nullptr},
        {K30X_K301, 0, 0x1234, 0x1234, 0x5678, "12345678"},
        {K30X_K361, 0x800, 0x1234, 0x9235, 0xFFFF, "9.35.5"},
        {K30X_K390, 0x800, 0x9234, 0xFFFF, 0xFFFF, "1.35"},
        {K30X_K390, 0x800, 0xFFFF, 0xFFFF, 0xFFFF, nullptr},
        {K30X_ZWBD, 0, 0x1234, 1, 2, "1.35"},
        {K30X_K330, 0, 0x1234, 1, 2, "1.35"},
        {K30X_K475, 0, 0x1234, 1, 2, "1.34"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.index);
        K30X_STORAGE_BENCH bench(c.index);
        for (const auto& [word, value] : {std::pair(3, c.word3), std::pair(5, c.word5),
                                          std::pair(8, c.word8), std::pair(9, c.word9)}) {
            ASSERT_EQ(VekWriteEeprom16(bench.Handle, word, value), VEK_SUCCESS);
        }
        char text[16] = "none";
        EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text),
                  c.text ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
        EXPECT_STREQ(text, c.text ? c.text : "none");
    }
}

TEST(K30xNvmVersion, OneTimeMemoryAndTrackingIdHaveTheirOwn) {
    char text[16] = "";
    {
        K30X_STORAGE_BENCH bench(K30X_K461, "flash=0");
        EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text), VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(VekGetInvmVersionString(bench.Handle, text), VEK_SUCCESS);
        EXPECT_STREQ(text, "01.2-1");
    }
    K30X_STORAGE_BENCH bench(K30X_K475);
    uint32_t id = 0;
    EXPECT_EQ(VekWriteETrackId(bench.Handle, 0x8000'0ABC), VEK_SUCCESS);
    EXPECT_EQ(bench.Words(0x42, 2), (NVM_WORDS{0x0ABC, 0x8000}));
    EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_SUCCESS);
    EXPECT_EQ(id, 0x8000'0ABCu);
}

}  // namespace
