#include "module3/eeprom/lorvex_eeprom_records.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module3/flash/lorvex_storage_fixture.h"

namespace {

const BYTE_LIST kAddress = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};
const WORD_LIST kAddressWords = {0x1102, 0x3322, 0x5544};
constexpr uint16_t kTable = 0x300;

void PutAddress(WORD_LIST* words, uint32_t first) {
    std::ranges::copy(kAddressWords, words->begin() + first);
}

BYTE_LIST AddressOf(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    BYTE_LIST address(6);
    EXPECT_EQ(VekReadMacAddressFromNvm(handle, kind, address.data()), VEK_SUCCESS);
    return address;
}

TEST(LorvexEepromRecords, ALanAddressGoesToItsPortAndItsCopies) {
    const struct {
        const char* What;
        uint16_t Device;
        uint32_t Function;
        uint16_t Control;  // in word 1 and in the block of word 6
        uint32_t Port;
        int TableEntry;
        bool Word6;
    } cases[] = {
        {"V128", 0x7040, 0, 0, 0, -1, false},
        {"V128 swapped", 0x7040, 0, 0x400, 1, -1, false},
        {"V128 that ignores the swap", kLorvexV128, 0, 0x400, 0, -1, false},
        {"V129 port 0", kLorvexV129, 0, 0x400, 0, 0, true},
        {"V129 port 1", kLorvexV129, 1, 0, 1, 1, false},
        {"V129 swapped, function 0", kLorvexV129, 0, 0x8, 1, 0, false},
        {"V129 swapped, function 1", kLorvexV129, 1, 0x8, 0, 1, true},
        {"V344 swapped", kLorvexV344, 0, 0x8, 1, 0, false},
        {"V345", kLorvexV345, 0, 0x8, 0, 0, false},
        {"V345 swapped", kLorvexV345, 1, 0x8000, 0, 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        LORVEX_STORAGE_BENCH bench(c.Device);
        const VEK_ADAPTER_HANDLE handle =
            c.Function == 0 ? bench.Handle : bench.OpenAnother("0:3:0.1", kStorageFlags);
        bench.SetWords(c.Device == kLorvexV345 ? 1 : bench.Word(6) + 5, {c.Control});
        bench.SetWords(0x37, {kTable});
        WORD_LIST expected = bench.Words();
        PutAddress(&expected, expected[9 + c.Port] + 1);
        if (c.TableEntry >= 0) PutAddress(&expected, kTable + 3 * c.TableEntry);
        if (c.Word6) PutAddress(&expected, expected[6] + 17);

        EXPECT_EQ(VekGetPortNumber(handle), c.Port);
        EXPECT_EQ(AddressOf(handle, 0), (BYTE_LIST{2, 0x54, 0x56, 3, 0, uint8_t(c.Port)}));
        EXPECT_EQ(VekWriteMacAddressToEeprom(handle, 0, kAddress.data()), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(AddressOf(handle, 0), kAddress);
        EXPECT_EQ(AddressOf(handle, 6) == kAddress, c.TableEntry == 0);

        if (c.Function != 0) continue;
        ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
        EXPECT_EQ(VekGetPortNumber(bench.Handle), c.Port) << "open for traffic alone";
    }
}

TEST(LorvexEepromRecords, EveryNewLanAddressCountsFromTheNextReset) {
    for (const uint16_t device : kLorvexGenerations) {
        SCOPED_TRACE(device);
        LORVEX_OPEN_BENCH bench(device, kTrafficFlags | kStorageFlags);
        for (BYTE_LIST address = kAddress; address[5] != 0x57; ++address[5]) {
            ASSERT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, address.data()), VEK_SUCCESS);
            ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
            ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            BYTE_LIST found(6);
            EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, found.data()), VEK_SUCCESS);
            EXPECT_EQ(found, address);
        }
    }
}

TEST(LorvexEepromRecords, AFailedStepOfAnAddressIsReported) {
    LORVEX_STORAGE_BENCH bench(kLorvexV345);
    bench.SetWords(1, {0x8000});
    const WORD_LIST before = bench.Words();
    const uint32_t table_pointer_read = 6;
    FailEachStep({.PassedOver = {table_pointer_read}}, [&](FAILING_STEP& step) {
        bench.SetWords(0, before);
        step.Arm();
        step.ExpectReported(VekWriteMacAddressToEeprom(bench.Handle, 0, kAddress.data()) == 0);
        EXPECT_EQ(bench.Word(before[9] + 1), before[before[9] + 1]);  // the other port's
        EXPECT_TRUE(bench.HoldsNothing());
    });
    FailEachStep({}, [&](FAILING_STEP& step) {
        BYTE_LIST address(6);
        step.Arm();
        step.ExpectReported(VekReadMacAddressFromNvm(bench.Handle, 0, address.data()) == 0);
    });
}

TEST(LorvexEepromRecords, AnUnsetPointerLeadsToNoWrite) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129);
    BYTE_LIST address(6);
    for (const uint16_t pointer : {0x0000, 0xFFFF, 0x2000}) {
        SCOPED_TRACE(pointer);
        bench.SetWords(5, {0x8008, pointer});  // the first is no word of a block
        EXPECT_EQ(VekGetPortNumber(bench.Handle), 0u);
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, kAddress.data()), VEK_SUCCESS);
        const uint16_t port = bench.Word(9);
        bench.SetWords(9, {pointer, pointer});
        const WORD_LIST before = bench.Words();
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, kAddress.data()),
                  VEK_EEPROM_INDEX_BAD);
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 5, kAddress.data()),
                  VEK_FEATURE_NOT_SUPPORTED);
        EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, 5, address.data()),
                  VEK_FEATURE_NOT_SUPPORTED);
        EXPECT_EQ(bench.Words(), before);
        bench.SetWords(9, {port, port});
    }
}

TEST(LorvexEepromRecords, TheWord6AddressMovesWithTheGeneration) {
    const std::pair<uint16_t, uint32_t> cases[] = {
        {kLorvexV128, 0}, {kLorvexV344, 17}, {kLorvexV345, 4}, {kLorvexV345X, 0}};
    for (const auto& [device, distance] : cases) {
        SCOPED_TRACE(device);
        LORVEX_STORAGE_BENCH bench(device);
        WORD_LIST expected = bench.Words();
        if (distance != 0) PutAddress(&expected, expected[6] + distance);
        const VEK_STATUS status = distance != 0 ? VEK_SUCCESS : VEK_FEATURE_NOT_SUPPORTED;
        BYTE_LIST address(6);
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 5, kAddress.data()), status);
        EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, 5, address.data(), 6), status);
        EXPECT_EQ(address == kAddress, distance != 0);
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 6, kAddress.data()),
                  VEK_FEATURE_NOT_SUPPORTED);
        EXPECT_EQ(bench.Words(), expected);
    }
}

TEST(LorvexEepromRecords, AStorageAddressHasACopyForEachFunction) {
    LORVEX_STORAGE_BENCH bench(kLorvexV129);
    EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 1, kAddress.data()),
              VEK_FEATURE_NOT_SUPPORTED);
    bench.SetWords(0x27, {0x310, 0x300});
    WORD_LIST expected = bench.Words();
    const VEK_ADAPTER_HANDLE handles[] = {bench.Handle,
                                          bench.OpenAnother("0:3:0.1", kStorageFlags)};
    for (const uint32_t function : {0, 1}) {
        PutAddress(&expected, 0x300 + 3 * function);
        PutAddress(&expected, 0x311 + 3 * function);
        EXPECT_EQ(VekWriteMacAddressToEeprom(handles[function], 1, kAddress.data()), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(), expected);
        EXPECT_EQ(AddressOf(handles[function], 1), kAddress);
    }
}

TEST(LorvexEepromRecords, TellsItsVersions) {
    for (const auto& [device, version] :
         {std::pair{kLorvexV129, "2010.0004"}, {kLorvexV344, "1.23.4"}}) {
        LORVEX_STORAGE_BENCH bench(device);
        bench.SetWords(0x18, {0x1234});
        char text[64] = {};
        EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text), VEK_SUCCESS);
        EXPECT_STREQ(text, version);

        uint32_t id = 0;
        EXPECT_EQ(VekWriteETrackId(bench.Handle, 0x8234'5678), VEK_SUCCESS);
        EXPECT_EQ(bench.Words(0x2D, 2), (WORD_LIST{0x5678, 0x8234}));
        EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_SUCCESS);
        EXPECT_EQ(id, 0x8234'5678);
    }
}

}  // namespace
