#include "module3/hardware/common/lorvex_addresses.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"

namespace {

constexpr uint8_t kList[] = {2, 1, 2, 3, 0x12, 0x34, 4, 0, 0, 0, 0xFF, 0xFF, 6, 0, 0, 0, 0, 0};

const uint8_t* Next(lorvex_hw*, const uint8_t** cursor, uint32_t* pool) {
    *pool = **cursor;
    return std::exchange(*cursor, *cursor + 6);
}

TEST(LorvexAddresses, SetsAndClearsAnEntry) {
    LORVEX_GENERIC_BENCH bench;
    bench.Set(0xA284, 0xFFFF'FFFF);
    EXPECT_EQ(lorvex_set_rar(bench.Hw, 15, kList, 1, 1), 0);
    EXPECT_EQ(lorvex_set_rar(bench.Hw, 16, kList, 33, 0), 0);
    EXPECT_EQ(lorvex_set_rar(bench.Hw, 128, kList, 0, 1), -32);
    EXPECT_EQ(lorvex_clear_rar(bench.Hw, 128), -32);
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xA678, 2},
                                               {0x5478, 0x0302'0102},
                                               {0x547C, 0x8000'3412},
                                               {0xA684, 2},
                                               {0xA280, 0x0302'0102},
                                               {0xA284, 0x7FFF'3412}}));
    EXPECT_EQ(lorvex_clear_rar(bench.Hw, 16), 0);
    EXPECT_EQ(bench.Register(0xA280) | bench.Register(0xA684), 0u);
    EXPECT_EQ(bench.Register(0xA284), 0x7FFF'0000u);

    ModelForceBits(bench.Device, 0xA678, ~0u, ~0u);  // as on a device that is gone
    EXPECT_EQ(lorvex_clear_rar(bench.Hw, 15), 0);
}

TEST(LorvexAddresses, KeepsTheHardwaresAddressUnlessItHasAValidOne) {
    for (const uint8_t first_byte : {0, 1, 2}) {
        SCOPED_TRACE(first_byte);
        LORVEX_GENERIC_BENCH bench;
        bench.Hw->mac.addr[0] = first_byte;
        bench.Hw->mac.mta_hash_mode = 3;
        const auto cleared = {0x5408, 0xA5FC, 0xA600, 0x53FC, 0xF5FC};
        for (uint32_t reg : cleared) bench.Set(reg, 6);
        EXPECT_EQ(lorvex_init_rx_addrs(bench.Hw), 0);
        for (uint32_t reg : cleared) EXPECT_EQ(bench.Register(reg), 0u) << reg;
        EXPECT_EQ(bench.Register(0x5090), 3u);
        EXPECT_EQ(bench.Register(0x5400), first_byte == 2 ? 2u : 0x0356'5402u);
        EXPECT_EQ(bench.Register(0x5404), 0x8000'0000u);
        EXPECT_EQ(bench.Hw->mac.addr[1], first_byte == 2 ? 0 : 0x54);
    }
}

TEST(LorvexAddresses, IsPromiscuousWhileTheUnicastListDoesNotFit) {
    for (const bool by_user : {false, true}) {
        LORVEX_GENERIC_BENCH bench;
        bench.Hw->mac.rar_entry_count = 3;
        bench.Hw->addr_filter.user_set_promisc = by_user;
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(lorvex_update_uc_addr_list(bench.Hw, kList, 3, Next), 0);
        }
        EXPECT_EQ(bench.Register(0x5414), 0x8000'FFFFu);
        EXPECT_EQ(bench.Register(0xA610), 0x10u);
        EXPECT_EQ(bench.Register(0x5418), 0u);
        EXPECT_EQ(lorvex_update_uc_addr_list(bench.Hw, kList, 1, Next), 0);
        EXPECT_EQ(bench.Register(0x540C), 0x8000'3412u);
        EXPECT_EQ(bench.Register(0x5414), 0u);
        EXPECT_EQ(LoggedWritesTo(0x5080),
                  by_user ? std::vector<uint32_t>{} : (std::vector<uint32_t>{0x200, 0}));
    }
}

TEST(LorvexAddresses, HashesMulticastAddresses) {
    LORVEX_GENERIC_BENCH bench;
    for (const uint32_t vector : {0x341, 0x682, 0xD04, 0x412, 0}) {
        EXPECT_EQ(lorvex_mta_vector(bench.Hw, kList), vector);
        ++bench.Hw->mac.mta_hash_mode;
    }
    bench.Hw->mac.mta_hash_mode = 1;
    EXPECT_EQ(lorvex_update_mc_addr_list(bench.Hw, kList, 1, Next, true), 0);
    EXPECT_EQ(lorvex_update_mc_addr_list(bench.Hw, kList + 6, 1, Next, false), 0);
    EXPECT_EQ(bench.Register(0x52D0), 4u);
    EXPECT_EQ(bench.Register(0x53FC), 0x8000'0000u);
    EXPECT_EQ(lorvex_disable_mc(bench.Hw), 0);
    EXPECT_EQ(lorvex_enable_mc(bench.Hw), 0);
    EXPECT_EQ(lorvex_update_mc_addr_list(bench.Hw, nullptr, 0, Next, true), 0);
    EXPECT_EQ(lorvex_enable_mc(bench.Hw), 0);
    EXPECT_EQ(bench.Register(0x52D0), 0u);
    EXPECT_EQ(LoggedWritesTo(0x5090), (std::vector<uint32_t>{5, 5, 1, 5}));
}

}  // namespace
