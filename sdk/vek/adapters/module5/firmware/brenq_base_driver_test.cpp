#include "module5/firmware/brenq_base_driver.h"

#include <gtest/gtest.h>

#include "module5/firmware/brenq_base_driver_fixture.h"
#include "module5/hardware/brenq_descriptor.h"
#include "vek/base_driver.h"
#include "winnt_wdm/library/adapter_os.h"

namespace {

template <typename Service, typename... Arguments>
VEK_STATUS Ask(Service service, Arguments... arguments) {
    TEST_BASE_DRIVER* driver = TEST_BASE_DRIVER::Running;
    return driver != nullptr ? (driver->*service)(arguments...) : VEK_NOT_IMPLEMENTED;
}

}  // namespace

// These replace the operating-system layer's in this test program, and answer as those do unless a
// test runs a base driver.
bool _VekIsDriverlessModeOs() { return TEST_BASE_DRIVER::Running != nullptr; }

VEK_STATUS VekBaseDriverReadEeprom16(VEK_ADAPTER_HANDLE, uint32_t word, uint16_t* value) {
    return Ask(&TEST_BASE_DRIVER::ReadWord, word, value);
}

VEK_STATUS VekBaseDriverWriteNvm(VEK_ADAPTER_HANDLE, uint32_t command, uint32_t word,
                                 uint16_t value) {
    return Ask(&TEST_BASE_DRIVER::Write, command, 0, 2 * word, &value, sizeof value);
}

VEK_STATUS VekBaseDriverReadNvm(VEK_ADAPTER_HANDLE, uint8_t module_pointer, uint32_t offset,
                                void* buffer, uint32_t bytes) {
    return Ask(&TEST_BASE_DRIVER::Read, module_pointer, offset, buffer, bytes);
}

VEK_STATUS VekBaseDriverGetStatus(VEK_ADAPTER_HANDLE, uint32_t command, uint8_t module_pointer,
                                  uint32_t offset, void* answer, uint32_t bytes) {
    EXPECT_TRUE(command == 6 && module_pointer == 15 && offset == 0 && bytes == 1);
    return Ask(&TEST_BASE_DRIVER::GetStatus, static_cast<uint8_t*>(answer));
}

VEK_STATUS VekBaseDriverNvmCommand(VEK_ADAPTER_HANDLE, uint32_t command, uint8_t module_pointer,
                                   uint32_t offset, const void* data, uint32_t bytes) {
    return Ask(&TEST_BASE_DRIVER::Write, command, module_pointer, offset, data, bytes);
}

VEK_STATUS VekBaseDriverEraseNvmModule(VEK_ADAPTER_HANDLE, uint8_t module_pointer, uint32_t pages) {
    return Ask(&TEST_BASE_DRIVER::Erase, module_pointer, pages);
}

VEK_STATUS VekBaseDriverSendAdminCommand(VEK_ADAPTER_HANDLE, const void* block, uint32_t bytes) {
    return Ask(&TEST_BASE_DRIVER::SendAdminCommand, block, bytes);
}

VEK_STATUS VekBaseDriverGetAdminWriteBack(VEK_ADAPTER_HANDLE, void* block, uint32_t bytes) {
    return Ask(&TEST_BASE_DRIVER::GetAdminWriteBack, block, bytes);
}

namespace {

constexpr uint32_t kFillingWord = 0x7000;

TEST(BrenqBaseDriver, RepeatsOnlyWhileTheFlashIsBusyAndFor180Seconds) {
    COMPUTER computer;
    uint32_t requests = 0;
    const auto third_answers = [&] { return ++requests < 3 ? VEK_FLASH_BUSY : VEK_IO_FAILURE; };
    EXPECT_EQ(_VekBrenqBaseDriverRetry(third_answers), VEK_IO_FAILURE);
    EXPECT_EQ(requests, 3u);

    const uint64_t start = MachineTime();
    EXPECT_EQ(_VekBrenqBaseDriverRetry([] { return VEK_FLASH_BUSY; }), VEK_FLASH_BUSY);
    EXPECT_NEAR((MachineTime() - start) / 1e6, 180, 0.2);
}

// This system's base driver offers none of the services.
TEST(BrenqBaseDriver, ChecksArgumentsFirstAndNeverReportsARefusalAsSuccess) {
    BRENQ_OPEN_BENCH bench;
    uint16_t words[2] = {};
    EXPECT_EQ(_VekBrenqBaseDriverReadEeprom16(bench.Handle, 0x8000, words), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverReadEeprom16(bench.Handle, 0x7FFF, words), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadEepromBuffer16(bench.Handle, 0xFFFF'FFFF, 2, words),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverWriteEeprom16(bench.Handle, 0x8000, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverWriteEeprom16(bench.Handle, 0, 0), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverUpdateEepromChecksum(bench.Handle), VEK_NOT_IMPLEMENTED);

    brenq_aq_desc desc = brenq_aq_build(0x0701);
    uint16_t length = sizeof words;
    EXPECT_EQ(_VekBrenqBaseDriverSendAdminCommand(bench.Handle, &desc, nullptr, &length, true),
              VEK_INVALID_PARAMETER);
    EXPECT_NE(_VekBrenqBaseDriverSendAdminCommand(bench.Handle, &desc, words, &length, true),
              VEK_SUCCESS);
}

TEST(BrenqBaseDriver, WritesAndReadsWordsAndHasTheChecksumUpdated) {
    BRENQ_DRIVERLESS_BENCH bench;
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, kFillingWord, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(WordOf(bench.Adapter.Flash, kFillingWord), 0x1234);
    EXPECT_EQ(WordOf(bench.Adapter.Flash, 0x3F), BrenqModelChecksum(bench.Adapter.Device));

    uint16_t words[2] = {};
    EXPECT_EQ(VekReadEepromBuffer16(bench.Handle, kFillingWord - 1, 2, words), VEK_SUCCESS);
    EXPECT_EQ(VekReadEeprom16(bench.Handle, kFillingWord, &words[0]), VEK_SUCCESS);
    EXPECT_TRUE(words[0] == 0x1234 && words[1] == 0x1234);
    EXPECT_EQ(bench.Driver.Requests(),
              "write3:0:E000+2 write1:0:7E+2 write4:0:0+1 read:0:DFFE+2 read:0:E000+2 ");
    bench.ExpectAtRest();

    EXPECT_EQ(VekWriteEeprom16(bench.Handle, 0x0B, 0), VEK_FLASH_REGION_PROTECTED);
    bench.Driver.BusyUs = 181'000'000;
    EXPECT_EQ(VekWriteEeprom16(bench.Handle, kFillingWord, 0), VEK_TIMEOUT);
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_TIMEOUT);
}

TEST(BrenqBaseDriver, AShadowRamImageGoesByWordsAtBothEndsAndIsSavedOnlyWhenComplete) {
    // The second failure meets the old words, which are put back after the first.
    for (const uint32_t failures : {0, 1, 2}) {
        SCOPED_TRACE(failures);
        const bool fails = failures != 0;
        BRENQ_DRIVERLESS_BENCH bench;
        const std::vector<uint16_t> current = BrenqModelShadowRam(bench.Adapter.Device);
        std::vector<uint16_t> image = current;
        for (const uint32_t word : {0x0Bu, 0x53u, 0x7FFu, kFillingWord, 0x7800u}) image[word] ^= 1;
        bench.Driver.Refuse = [left = failures](const std::string& request) mutable {
            if (left == 0 || request != "write1:0:F000+2") return VEK_SUCCESS;
            --left;
            return VEK_IO_FAILURE;
        };
        EXPECT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 1, current.data()),
                  fails ? VEK_IO_FAILURE : VEK_SUCCESS);

        // Word 0x0B is known as a pointer; for word 0x53 the firmware's refusal does.
        const std::string requests = bench.Driver.Requests();
        EXPECT_TRUE(requests.find("read:0:F000+1000 write0:0:A6+2 write0:0:FFE+2 "
                                  "write1:0:1000+1000 ") != std::string::npos)
            << requests;
        EXPECT_TRUE(
            requests.ends_with(std::string("write1:0:E000+1000 write1:0:F000+2 ") +
                               (failures == 2 ? "write2:0:0+1 " : "write1:0:7E+2 write4:0:0+1 ")))
            << requests;
        for (const uint32_t word : {0x7FFu, kFillingWord, 0x7800u}) {
            EXPECT_EQ(WordOf(bench.Adapter.Flash, word), (fails ? current : image)[word]);
        }
        bench.ExpectAtRest();
    }
}

TEST(BrenqBaseDriver, CarriesAFeatureRecordToTheFirmwareAndBack) {
    BRENQ_DRIVERLESS_BENCH bench;
    uint16_t record[3] = {0xFFF1, 0, 0x0123};
    EXPECT_EQ(VekWriteNvmFeatureConfig(bench.Handle, record, sizeof record, 1), VEK_SUCCESS);
    EXPECT_EQ(bench.Driver.Requests(),
              "admin:8 fetch:20 fetch:20 admin:705 fetch:20 fetch:26 admin:9 fetch:20 fetch:20 ");
    uint16_t read[3] = {};
    uint16_t count = 0;
    EXPECT_EQ(VekReadNvmFeatureConfig(bench.Handle, 0xFFF1, read, sizeof read, &count),
              VEK_SUCCESS);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(read[2], 0x0123);

    record[0] = 0x4321;  // no such feature
    EXPECT_EQ(VekWriteNvmFeatureConfig(bench.Handle, record, sizeof record, 1),
              VEK_ADMINQ_COMMAND_FAILED);
    bench.ExpectAtRest();
}

TEST(BrenqBaseDriver, AnAdminCommandFetchesNoMoreThanBothSidesHaveAndOutwaitsABusyDriver) {
    struct {
        const char* what;
        uint16_t answered_length;
        bool wait;
        const char* refused;
        VEK_STATUS refusal;
        VEK_STATUS status;
        const char* last_request;
        uint8_t second_byte;
    } const cases[] = {
        {"shorter answer", 1, true, "", VEK_SUCCESS, VEK_SUCCESS, "fetch:21 ", 0},
        {"longer answer", 9, true, "", VEK_SUCCESS, VEK_SUCCESS, "fetch:22 ", 7},
        {"without the wait", 2, false, "", VEK_SUCCESS, VEK_SUCCESS, "fetch:22 ", 7},
        {"no status", 2, true, "status", VEK_NOT_IMPLEMENTED, VEK_IO_FAILURE, "", 0},
        {"always busy", 2, true, "admin:701", VEK_FLASH_BUSY, VEK_FLASH_BUSY, "admin:701 ", 0},
        {"no descriptor", 2, true, "fetch:20", VEK_TIMEOUT, VEK_TIMEOUT, "fetch:20 ", 0},
        {"no data", 2, true, "fetch:22", VEK_TIMEOUT, VEK_TIMEOUT, "fetch:22 ", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_DRIVERLESS_BENCH bench;
        bench.Adapter.Switches.Intercept = [&](BRENQ_MODEL_COMMAND& command) {
            command.Answer.Put(4, 2, c.answered_length);
            command.Reply = {7, 7};
            return true;
        };
        bench.Driver.Refuse = [&](const std::string& request) {
            return request == c.refused ? c.refusal : VEK_SUCCESS;
        };
        brenq_aq_desc desc = brenq_aq_build(0x0701);
        desc.flags |= 0x1000;
        uint8_t buffer[2] = {};
        uint16_t length = sizeof buffer;
        const uint64_t start = MachineTime();
        EXPECT_EQ(_VekBrenqBaseDriverSendAdminCommand(bench.Handle, &desc, buffer, &length, c.wait),
                  c.status);
        EXPECT_NEAR((MachineTime() - start) / 1e6, c.status == VEK_FLASH_BUSY ? 20 : 0, 0.1);
        EXPECT_TRUE(bench.Driver.Requests().ends_with(c.last_request));
        EXPECT_EQ(bench.Driver.Premature != 0, !c.wait);
        EXPECT_EQ(length, c.answered_length);
        EXPECT_EQ(buffer[1], c.second_byte);
    }
}

}  // namespace
