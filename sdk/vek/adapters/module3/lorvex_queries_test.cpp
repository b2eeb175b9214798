#include <gtest/gtest.h>

#include <algorithm>

#include "adapter.h"
#include "machine/models/lorvex/flash_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter_fixture.h"

namespace {

TEST(LorvexQueries, ReceiveAddressesEndWithTheTable) {
    LORVEX_OPEN_BENCH bench(kLorvexV128);
    const std::vector<uint8_t> address = {2, 3, 4, 5, 6, 7};
    std::vector<uint8_t> read(6);
    EXPECT_EQ(VekWriteReceiveAddress(bench.Handle, 16, address.data()), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteReceiveAddress(bench.Handle, 0, address.data()), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5404), 0x8000'0706u);
    EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, read.data()), VEK_SUCCESS);
    EXPECT_EQ(read, address);
}

TEST(LorvexQueries, TheBoardNumberNeedsElevenBytes) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    LorvexModelSetNvmWord(bench.Device, 0x15, 0xE123);
    LorvexModelSetNvmWord(bench.Device, 0x16, 0x4567);
    uint32_t number = 0;
    EXPECT_EQ(VekReadPbaNumber(bench.Handle, &number), VEK_SUCCESS);
    EXPECT_EQ(number, 0xE123'4567u);

    char text[11] = {};
    uint32_t length = 10;
    EXPECT_EQ(VekReadPbaString(bench.Handle, text, &length), VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(length, 11u);
    EXPECT_EQ(VekReadPbaString(bench.Handle, text, &length), VEK_SUCCESS);
    EXPECT_STREQ(text, "E12345-067");

    LorvexModelFailNvmStep(bench.Device, 1);
    EXPECT_EQ(VekReadPbaString(bench.Handle, text, &length), VEK_EEPROM_READ_FAILED);
    LorvexModelFailNvmStep(bench.Device, 1);
    EXPECT_EQ(VekReadPbaNumber(bench.Handle, &number), VEK_EEPROM_READ_FAILED);
}

TEST(LorvexQueries, AVirtualFunctionHasNoBoardNumber) {
    LORVEX_ADAPTER_BENCH bench(kLorvexV129, "",
                               "adapter 0:4:0.0 lorvex port=0:3:0.0 vf=5 device=0x10ED\n");
    const VEK_ADAPTER_HANDLE function = bench.OpenAnother("0:4:0.0", 0);
    uint32_t number = 0;
    char text[11] = {};
    uint32_t length = 11;
    EXPECT_EQ(VekReadPbaNumber(function, &number), VEK_EEPROM_READ_FAILED);
    EXPECT_EQ(VekReadPbaString(function, text, &length), VEK_NOT_IMPLEMENTED);
}

TEST(LorvexQueries, ThePciExpressRecordHasItsFieldsReversed) {
    const auto bits = [](std::initializer_list<int> numbers) {
        uint64_t raw = 0;
        for (const int number : numbers) raw |= uint64_t{1} << number;
        return raw;
    };
    const struct {
        uint16_t device;
        uint64_t raw;
        std::vector<uint32_t> fields;  // Valid, then as in the record
    } cases[] = {
        {kLorvexV128,
         bits({0, 2, 6, 12, 22, 35, 36, 37, 49, 50}),
         {1, 2, 8, 0x20, 0x200, 0x200, 1, 0x20, 1, 1, 0, 1}},
        {kLorvexV129,
         bits({1, 3, 4, 11, 13, 19, 25, 26, 31, 56, 63}),
         {1, 1, 6, 1, 0x10, 0x200'0001, 0, 0x20, 0, 1, 1, 1}},
        {kLorvexV345, bits({2, 3, 5, 12}), {0, 0, 13, 0, 0, 0, 0, 0, 1, 0, 0, 0}},
        {kLorvexV345, 0, std::vector<uint32_t>(12)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.raw);
        LORVEX_OPEN_BENCH bench(c.device, 0);
        const uint32_t reg = c.device == kLorvexV128 ? 0x16004 : 0x1603C;
        ModelSetRegister(bench.Device, reg, static_cast<uint32_t>(c.raw));
        ModelSetRegister(bench.Device, reg + 4, c.raw >> 32);
        VEK_PCI_EXPRESS_INFO i;
        EXPECT_EQ(VekGetPciExpressInfo(bench.Handle, &i),
                  c.fields[0] != 0 ? VEK_SUCCESS : VEK_NOT_IMPLEMENTED);
        EXPECT_EQ(i.Raw, c.raw);
        EXPECT_EQ((std::vector<uint32_t>{i.Valid, i.Field1, i.Field2, i.Field3, i.Field4, i.Field5,
                                         i.Field6, i.Field7, i.Flag7, i.Field8, i.Flag8, i.Field9}),
                  c.fields);
    }
}

TEST(LorvexQueries, OnlyANewHeaderLayoutCountsAsAChange) {
    LORVEX_OPEN_BENCH bench;
    VEK_ADAPTER_CONFIGURATION configuration = {};
    configuration.Packet = 0x12;
    configuration.PayloadLength = 100;
    ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &configuration), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Configuration.Changed, 0);
    EXPECT_EQ(bench.Handle->Configuration.PayloadLength, 100);
    configuration.TunnelLength = 8;
    ASSERT_EQ(VekSetAdapterConfiguration(bench.Handle, &configuration), VEK_SUCCESS);
    EXPECT_EQ(bench.Handle->Configuration.Changed, 1);
    EXPECT_EQ(bench.Handle->Configuration.TunnelLength, 8);
    EXPECT_EQ(VekSetAdapterConfiguration(bench.Handle, nullptr), VEK_INVALID_PARAMETER);
}

TEST(LorvexHealth, OverheatingIsTheFirmwaresOrThePhysToTell) {
    const auto overheated = [](VEK_ADAPTER_HANDLE handle) {
        uint8_t flag = 0xEE;
        EXPECT_EQ(VekCheckOverheating(handle, &flag), VEK_SUCCESS);
        return flag;
    };
    {
        LORVEX_OPEN_BENCH bench(kLorvexV344, 0);
        ModelForceBits(bench.Device, 0x8, 1u << 20, 1u << 20);
        EXPECT_EQ(overheated(bench.Handle), 0);
        ModelSetRegister(bench.Device, 0x10148, 1);
        EXPECT_EQ(overheated(bench.Handle), 1);
        ModelForceBits(bench.Device, 0x8, 0, 0);
        EXPECT_EQ(overheated(bench.Handle), 0);
    }
    LORVEX_OPEN_BENCH bench(kLorvexV345A, 0);
    EXPECT_EQ(overheated(bench.Handle), 0);
    LorvexModelPhy(bench.Device).Forced[MachinePhyPlace(30, 0xCC00)] = {0x4000, 0x4000};
    EXPECT_EQ(overheated(bench.Handle), 1);
}

TEST(LorvexHealth, TheFirmwaresStateIsReadWhereTheGenerationKeepsIt) {
    for (const auto& [device, reg] : {std::pair{kLorvexV344, 0x10148}, {kLorvexV345A, 0x15F74}}) {
        LORVEX_OPEN_BENCH bench(device, 0);
        uint32_t corrupted = 7;
        EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &corrupted), VEK_SUCCESS);
        EXPECT_EQ(corrupted, 0u);
        ModelSetRegister(bench.Device, reg, ~0x8000u);
        EXPECT_EQ(VekGetFirmwareStatus(bench.Handle, &corrupted), VEK_SUCCESS);
        EXPECT_EQ(corrupted, 1u);
    }
}

TEST(LorvexHealth, TheV344sFirmwareVersionStandsAtTheEndOfItsModule) {
    LORVEX_OPEN_BENCH bench(kLorvexV344, VEK_INIT_FLASH);
    const std::span<uint8_t> module = LorvexModelFlash(bench.Device).subspan(0x5000);
    std::ranges::copy(std::vector<uint8_t>{0x20, 0x80}, &module[8]);  // bit 15 does not count
    std::ranges::copy(std::vector<uint8_t>{0x14, 0x0B, 0x07, 0xEE, 0x03, 0x02}, &module[0x4A]);
    LorvexModelSetNvmWord(bench.Device, 15, 0x8005);
    char text[64] = {};
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_SUCCESS);
    EXPECT_STREQ(text, "DATE:11-20-7 REV:2.3");
    LorvexModelSetNvmWord(bench.Device, 15, 0xFFFF);
    EXPECT_EQ(VekGetFirmwareVersionString(bench.Handle, text), VEK_INVALID_PARAMETER);
}

TEST(LorvexHealth, ManageabilityIsAskedForOnlyOnRequest) {
    LORVEX_ADAPTER_BENCH bench;
    for (const uint32_t active : {0, 1}) {
        for (const VEK_INIT_FLAGS flags : {0u, VEK_INIT_MANAGEABILITY_QUERY}) {
            ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
            ModelSetRegister(bench.Device, 0x42D0, active);
            EXPECT_EQ(VekIsManageabilityEnabled(bench.Handle), active && flags);
        }
    }
}

TEST(LorvexHealth, OnlyTheFirstPortOfAV129HasSensors) {
    LORVEX_OPEN_BENCH bench(kLorvexV129, 0);
    LorvexModelSetNvmWord(bench.Device, 0x26, 0x300);
    LorvexModelSetNvmWord(bench.Device, 0x300, 0x0001);  // one sensor,
    LorvexModelSetNvmWord(bench.Device, 0x301, 0x0950);  // the second, at location 2
    uint8_t record[12] = {};
    EXPECT_EQ(VekReadThermalData(bench.Handle, record), VEK_SUCCESS);
    EXPECT_EQ(record[1], 42);
    EXPECT_EQ(VekReadThermalData(bench.OpenAnother("0:3:0.1", 0), record), VEK_NOT_IMPLEMENTED);
}

}  // namespace
