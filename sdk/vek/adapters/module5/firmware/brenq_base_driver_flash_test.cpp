#include "module5/firmware/brenq_base_driver_flash.h"

#include <utility>

#include "module5/firmware/brenq_base_driver_fixture.h"
#include "testing/progress_fixture.h"

namespace {

constexpr uint32_t kSmall = 0x2000;

// ---- With this system's base driver, which offers none of the services

TEST(BrenqBaseDriverFlash, ReadsAreCheckedAgainstTheFlashAndTheModule) {
    BRENQ_IMAGE_BENCH bench;
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint16_t word = 0;
    uint32_t dword = 0;
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash16(handle, 0xFFF, &word), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash16(handle, 0x3F'FFFF, &word), VEK_FLASH_INDEX_BAD);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash32(handle, 0x3F'FFFC, &dword), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash32(handle, 0xFFFF'FFFE, &dword), VEK_FLASH_INDEX_BAD);

    uint8_t* buffer = bench.Image.data();
    uint32_t length = 1;
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashImage(handle, buffer, &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(length, bench.Length());
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashImage(handle, buffer, &length, nullptr),
              VEK_NOT_IMPLEMENTED);

    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 3, 0x1FFF, buffer, 2),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 0, 0, buffer, 2), VEK_NOT_IMPLEMENTED);
    BrenqModelSetWord(bench.Device, 0, 0);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 0, 0, buffer, 2), VEK_NO_EEPROM);
}

TEST(BrenqBaseDriverFlash, TheSizeIsProbedOnlyWhenTheAdapterLacksIt) {
    BRENQ_OPEN_BENCH bench;
    const uint32_t known = std::exchange(bench.Handle->Flash.FlashSize, 0);
    uint32_t size = 1;
    EXPECT_EQ(_VekBrenqBaseDriverGetFlashSize(bench.Handle, &size), VEK_NO_FLASH);
    EXPECT_EQ(size, 0u);
    bench.Handle->Flash.FlashSize = known;
    EXPECT_EQ(_VekBrenqBaseDriverGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 4u << 20);
}

TEST(BrenqBaseDriverFlash, OnlyWholeModulesAreWrittenAndNoRefusalIsASuccess) {
    struct {
        uint32_t module;
        uint32_t offset;
        uint32_t length;
        VEK_STATUS status;
    } const cases[] = {
        {8, 0, 0x2000, VEK_WRONG_MODULE_FOR_DEVICE}, {0, 0, 0x1'0000, VEK_INVALID_PARAMETER},
        {3, 0, 0x1000, VEK_INVALID_PARAMETER},       {3, 2, 0x2000, VEK_INVALID_PARAMETER},
        {3, 0, 0x2000, VEK_NOT_IMPLEMENTED},
    };
    BRENQ_IMAGE_BENCH bench;
    uint8_t* data = bench.Image.data();
    for (const auto& c : cases) {
        EXPECT_EQ(
            _VekBrenqBaseDriverWriteFlashModule(bench.Handle, c.module, c.offset, data, c.length),
            c.status);
    }
    EXPECT_EQ(_VekBrenqBaseDriverEraseFlashModule(bench.Handle, 24), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverEraseFlashModule(bench.Handle, 3), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverUpdateFlashModule(bench.Handle, 3, 0, data, 0x2000),
              VEK_IO_FAILURE);
    EXPECT_EQ(_VekBrenqBaseDriverWaitForStatus(bench.Handle, 1, 1000), VEK_IO_FAILURE);
    EXPECT_EQ(_VekBrenqBaseDriverWaitForStatus(bench.Handle, 1, 1001), VEK_SUCCESS);
}

// ---- With one that does

TEST(BrenqBaseDriverFlash, ReadsStopAtTheEndOfAPageButForADword) {
    BRENQ_DRIVERLESS_BENCH bench;
    const uint32_t start = StartOf(bench.Adapter.Flash, 0x05);
    const FLASH_BYTES content = FlashPattern(0x3000);
    std::ranges::copy(content, &bench.Adapter.Flash[start]);
    FLASH_BYTES buffer(5000);
    EXPECT_EQ(VekReadFlashModule(bench.Handle, 7, 0xF00, buffer.data(), 5000), VEK_SUCCESS);
    EXPECT_TRUE(std::equal(buffer.begin(), buffer.end(), &content[0xF00]));
    EXPECT_EQ(bench.Driver.Requests(), "read:5:F00+100 read:5:1000+1000 read:5:2000+288 ");

    std::ranges::copy(FLASH_BYTES{1, 2, 3, 4}, &bench.Adapter.Flash[0x3F'0FFE]);
    uint8_t byte = 0;
    uint16_t words[2] = {};
    uint32_t dword = 0;
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0x3F'1001, &byte), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash16(bench.Handle, 0x3F'0FFE, &words[0]), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash16(bench.Handle, 0x3F'0FFF, &words[1]), VEK_SUCCESS);
    EXPECT_EQ(VekReadFlash32(bench.Handle, 0x3F'0FFE, &dword), VEK_SUCCESS);
    EXPECT_TRUE(byte == 4 && words[0] == 0x0201 && words[1] == 0x0302 && dword == 0x0403'0201);
    EXPECT_EQ(bench.Driver.Requests(),
              "read:0:3F1001+1 read:0:3F0FFE+2 read:0:3F0FFF+1 read:0:3F1000+1 read:0:3F0FFE+4 ");
}

TEST(BrenqBaseDriverFlash, AFlashWithoutWindowOrKnownIdIsProbedAndReadWhole) {
    BRENQ_DRIVERLESS_BENCH bench("flash=2 window=none");
    bench.Adapter.Flash.back() = 0x5A;
    FLASH_BYTES buffer(3 << 20);
    uint32_t length = 3 << 20;
    ASSERT_EQ(VekReadFlashImage(bench.Handle, buffer.data(), &length, RecordProgress), VEK_SUCCESS);
    ASSERT_EQ(length, 2u << 20);
    buffer.resize(length);
    EXPECT_TRUE(bench.Adapter.FlashEquals(buffer));
    EXPECT_TRUE(bench.Driver.Requests().starts_with(
        "read:0:7FFFFF+1 read:0:3FFFFF+1 read:0:1FFFFF+1 read:0:0+1000 "));
    ASSERT_EQ(RecordedProgress().size(), 512u);
    EXPECT_EQ(RecordedProgress().back(), 99u);
}

TEST(BrenqBaseDriverFlash, ARequestIsRepeatedWhileAnotherAgentHoldsTheFlash) {
    BRENQ_DRIVERLESS_BENCH bench;
    uint8_t byte = 0;
    BrenqModelOtherAgentHoldsNvm(bench.Adapter.Device, 179'000);
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_SUCCESS);
    BrenqModelOtherAgentHoldsNvm(bench.Adapter.Device, 181'000);
    EXPECT_EQ(VekReadFlash8(bench.Handle, 0, &byte), VEK_FLASH_BUSY);
}

TEST(BrenqBaseDriverFlash, TheStatusByteDecidesWhetherToWait) {
    struct {
        uint8_t byte;
        VEK_STATUS status;
        uint32_t polls;
    } const cases[] = {
        {0, VEK_SUCCESS, 1},    {1, VEK_FLASH_READ_ACTIVE, 1}, {2, VEK_FLASH_WRITE_ACTIVE, 1},
        {3, VEK_FLASH_BUSY, 5}, {4, VEK_FLASH_BUSY, 5},        {5, VEK_FLASH_READ_FAILED, 5},
    };
    BRENQ_DRIVERLESS_BENCH bench;
    uint32_t polls = 0;
    bench.Driver.Refuse = [&](const std::string&) { return ++polls, VEK_SUCCESS; };
    for (const auto& c : cases) {
        SCOPED_TRACE(+c.byte);
        bench.Driver.StatusByte = c.byte;
        EXPECT_EQ(_VekBrenqBaseDriverReadStatus(bench.Handle), c.status);
        polls = 0;
        EXPECT_EQ(_VekBrenqBaseDriverWaitForStatus(bench.Handle, 100, 20'000),
                  c.polls == 1 ? VEK_SUCCESS : VEK_TIMEOUT);
        EXPECT_EQ(polls, c.polls);
    }
}

TEST(BrenqBaseDriverFlash, AModuleIsErasedWrittenInPhasesAndEndedWhenAPageFails) {
    constexpr char kWhole[] = "erase:46*2 write0:9:0+1000 write2:9:1000+1000 ";
    struct {
        const char* refused;
        const char* slow;  // it keeps the driver busy for `seconds`
        uint32_t seconds;
        VEK_STATUS status;
        std::string requests;
    } const cases[] = {
        {"", "", 0, VEK_SUCCESS, kWhole},
        {"status", "", 0, VEK_IO_FAILURE, ""},
        {"erase", "", 0, VEK_FLASH_WRITE_FAILED, "erase:46*2 "},
        {"write0", "", 0, VEK_FLASH_WRITE_FAILED, "erase:46*2 write0:9:0+1000 write2:9:0+1 "},
        {"write2:9:1000", "", 0, VEK_FLASH_WRITE_FAILED, std::string(kWhole) + "write2:9:0+1 "},
        {"", "erase", 179, VEK_SUCCESS, kWhole},
        {"", "erase", 181, VEK_TIMEOUT, "erase:46*2 "},
        {"", "write0", 3, VEK_SUCCESS, kWhole},
        {"", "write0", 5, VEK_TIMEOUT, "erase:46*2 write0:9:0+1000 "},
        {"", "write2", 179, VEK_SUCCESS, kWhole},
        {"", "write2", 181, VEK_TIMEOUT, kWhole},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.refused << "/" << c.slow << c.seconds);
        BRENQ_DRIVERLESS_BENCH bench;
        const std::span<uint8_t> flash = bench.Adapter.Flash;
        std::ranges::fill(flash.subspan(StartOf(flash, 0x46), kSmall), 0);
        bench.Driver.Refuse = [&](const std::string& request) {
            bench.Driver.BusyUs = request.starts_with(c.slow) ? c.seconds * 1'000'000 + 1000 : 1000;
            return *c.refused && request.starts_with(c.refused) ? VEK_FLASH_WRITE_FAILED
                                                                : VEK_SUCCESS;
        };
        const FLASH_BYTES old = ModuleOf(flash, 0x09, kSmall);
        FLASH_BYTES data = FlashPattern(kSmall);
        EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 3, data.data(), kSmall), c.status);
        EXPECT_EQ(bench.Driver.Requests(), c.requests);
        EXPECT_TRUE(ModuleOf(flash, 0x09, kSmall) == (c.requests == kWhole ? data : old));
        if (c.status != VEK_TIMEOUT) bench.ExpectAtRest();
    }
}

TEST(BrenqBaseDriverFlash, AFlatModuleIsNotErasedForDataOfTheWrongSize) {
    BRENQ_DRIVERLESS_BENCH bench("nvm=flat");
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 7, bench.Adapter.Image.data(), kSmall),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Driver.Requests(), "");
}

TEST(BrenqBaseDriverFlash, AWholeImageIsValidatedWrittenAndVerified) {
    BRENQ_DRIVERLESS_BENCH bench("nvm=far-metadata");
    FLASH_BYTES& image = bench.Adapter.Image;
    const uint32_t length = bench.Adapter.Length();
    for (const uint32_t pointer : {0x03, 0x05, 0x0B, 0x4D})
        image[StartOf(image, pointer) + 0x1000] ^= 1;
    SetWordOf(image, 0x7000, 0x1234);
    uint32_t module = 0;
    uint32_t mismatch = 0;
    EXPECT_NE(VekVerifyNvm(bench.Handle, image.data(), length, &module, &mismatch, nullptr),
              VEK_SUCCESS);
    EXPECT_TRUE(module == 1 && mismatch == 0x1000);

    uint8_t& key = image[StartOf(image, 0x0B) + 0x80];
    key ^= 1;
    EXPECT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), length, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(bench.Driver.Requests().find("write"), std::string::npos);
    key ^= 1;

    ASSERT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), length, nullptr), VEK_SUCCESS);
    EXPECT_TRUE(bench.Driver.Requests().ends_with(
        "write1:B:120000+1000 write2:B:121000+1000 admin:720 fetch:20 fetch:20 "));
    EXPECT_EQ(ModelRegister(bench.Adapter.Device, 0xB8188), 0u) << "the reset is over";
    EXPECT_EQ(VekVerifyNvm(bench.Handle, image.data(), length, &module, &mismatch, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(WordOf(bench.Adapter.Flash, 0x7000), 0x1234);
    EXPECT_EQ(WordOf(bench.Adapter.Flash, 0x3F), BrenqModelChecksum(bench.Adapter.Device));
    bench.ExpectAtRest();
}

TEST(BrenqBaseDriverFlash, AFirmwareResetThatIsNotSeenToEndCostsOnlyTime) {
    BRENQ_DRIVERLESS_BENCH bench;
    bench.Driver.BusyUs = 0;
    ModelForceBits(bench.Adapter.Device, 0xB6008, 0x18, 0);
    FLASH_BYTES data = FlashPattern(0x12'2000);
    const uint64_t start = MachineTime();
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 15, data.data(), data.size()), VEK_SUCCESS);
    EXPECT_NEAR((MachineTime() - start) / 1e6, 0.3 + 2 + 5, 0.3);
}

}  // namespace
