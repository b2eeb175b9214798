#include "module0/k30x_identity.h"

#include <gtest/gtest.h>

#include <cstring>

#include "module0/k30x_fixture.h"

namespace {

TEST(K30xStationAddress, IsTheNvmsAlsoAfterAStartAndWhenTheRegistersAreEmpty) {
    for (const VEK_MAC_TYPE index : {K30X_K302, K30X_K366}) {
        SCOPED_TRACE(index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(index));
        const auto expect_address = [&] {
            uint16_t words[3] = {};
            ASSERT_EQ(VekReadAdapterMacAddress(bench.Handle, reinterpret_cast<uint8_t*>(words)),
                      VEK_SUCCESS);
            for (uint32_t i = 0; i < 3; ++i) {
                EXPECT_EQ(words[i], DovraModelEepromWord(bench.Device, i));
            }
            EXPECT_EQ(memcmp(words, bench.Hw()->mac.perm_addr, 6), 0);
        };
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        expect_address();
        const uint32_t first = index == K30X_K302 ? 0x40 : 0x5400;
        bench.Set(first, 0);
        bench.Set(first + 4, 0x8000'0000);
        expect_address();
    }
}

TEST(K30xBoardNumber, TellsTheRoomThatItNeeds) {
    const struct {
        uint16_t device;
        std::vector<std::pair<uint32_t, uint16_t>> words;
        std::string text;
    } cases[] = {
        {VEK_DEVICE_K366_T1, {{8, 0x1234}, {9, 0x5678}}, "123456-078"},
        {VEK_DEVICE_K366_T1,
         {{8, 0xFAFA},
          {9, 0x100},
          {0x100, 7},
          {0x101, 0x4142},
          {0x102, 0x4344},
          {0x103, 0x4546},
          {0x104, 0x4748},
          {0x105, 0x494A},
          {0x106, 0x4B4C}},
         "ABCDEFGHIJKL"},
        {VEK_DEVICE_K462_T1, {}, "N/A"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        K30X_OPEN_BENCH bench(c.device, "", VEK_INIT_SHADOW_RAM);
        for (const auto& [word, value] : c.words)
            DovraModelSetEepromWord(bench.Device, word, value);
        std::vector<char> text(3);
        uint32_t length = 3;
        EXPECT_EQ(VekReadPbaString(bench.Handle, text.data(), &length), VEK_NOT_ENOUGH_SPACE);
        ASSERT_EQ(length, c.text.size() + 1);
        text.resize(length);
        ASSERT_EQ(VekReadPbaString(bench.Handle, text.data(), &length), VEK_SUCCESS);
        EXPECT_EQ(text.data(), c.text);
    }
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, "", VEK_INIT_EXCLUSIVE);
    char text[11];
    uint32_t length = sizeof text;
    EXPECT_EQ(VekReadPbaString(bench.Handle, text, &length), VEK_EEPROM_READ_FAILED);
}

TEST(K30xChipMarks, AreReadWithTheirBitsReversed) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1, "", 0);
    VEK_PCI_EXPRESS_INFO info;
    const auto decode = [&](uint64_t marks) {
        bench.Set(0x5B7C, static_cast<uint32_t>(marks));
        bench.Set(0x5B80, static_cast<uint32_t>(marks >> 32));
        return VekGetPciExpressInfo(bench.Handle, &info);
    };
    // The lowest bit of each field, and one more in four of them.
    uint64_t marks = 0;
    for (const int bit : {0, 2, 3, 6, 12, 22, 35, 36, 42, 44, 50}) marks |= uint64_t{1} << bit;
    ASSERT_EQ(decode(marks), VEK_SUCCESS);
    EXPECT_EQ((std::vector<uint32_t>{info.Valid, info.Field1, info.Field2, info.Field3, info.Field4,
                                     info.Field5, info.Field6, info.Field7, info.Flag7, info.Field8,
                                     info.Flag8, info.Field9}),
              (std::vector<uint32_t>{1, 2, 12, 32, 512, 512, 1, 1, 1, 32, 0, 1}));

    EXPECT_EQ(decode(marks | 1 << 5), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(info.Field2, 13);
    EXPECT_EQ(info.Valid, 0);
}

}  // namespace
