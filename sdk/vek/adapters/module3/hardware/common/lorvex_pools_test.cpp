/*
 * Checks the address, VLAN and anti-spoofing calls on a register bench by their status, the
 * register values they leave and the exact list of writes. Where a list of writes matters after
 * some setup, the log is emptied first, so that it covers just the calls under test. The VLAN test
 * is one sequence on a single bench.
 */
#include "module3/hardware/common/lorvex_pools.h"

#include <gtest/gtest.h>

#include "module3/hardware/common/lorvex_generic_fixture.h"
#include "module3/hardware/lorvex_api.h"
#include "testing/log_fixture.h"

namespace {

int Insert(lorvex_hw* hw, uint8_t last_byte, uint32_t pool) {
    const uint8_t address[] = {0x02, 0x54, 0x56, 3, 0, last_byte};
    return lorvex_insert_mac_addr_generic(hw, address, pool);
}

TEST(LorvexPools, InsertsAnAddressWhereItWillBeReceived) {
    LORVEX_GENERIC_BENCH bench;
    // Three entries let the test reach a full table with the addresses 0, 1 and 2.
    bench.Hw->mac.rar_entry_count = 3;
    bench.Set(0xA600, 1);
    EXPECT_EQ(Insert(bench.Hw, 0, 5), 0);  // the port's own
    EXPECT_EQ(bench.Register(0xA600), 0x20u);
    EXPECT_EQ(Insert(bench.Hw, 1, 1), 1);
    EXPECT_EQ(Insert(bench.Hw, 2, 2), 2);
    EXPECT_EQ(Insert(bench.Hw, 2, 63), 2);
    // Pool 2 is bit 2 of the low half and pool 63 is bit 31 of the high half; the second insert of
    // the address added to its entry instead of taking another.
    EXPECT_EQ(bench.Register(0xA610) | bench.Register(0xA614), 0x8000'0004u);
    MachineClearLog();
    // A fourth address is refused without a single write.
    EXPECT_EQ(Insert(bench.Hw, 3, 0), -10);
    EXPECT_EQ(LoggedWrites(), REGISTER_WRITES{});

    bench.Set(0x540C, 0x0100);  // both entries invalid, with their addresses still there
    bench.Set(0x5414, 0x0200);
    // Address 2 is still in entry 2, but without the valid bit it does not match, so the first
    // empty entry, 1, takes it.
    EXPECT_EQ(Insert(bench.Hw, 2, 0), 1);
    EXPECT_EQ(bench.Register(0x540C), 0x8000'0200u);
}

TEST(LorvexPools, AnOrdinaryEntryGoesWithItsLastPool) {
    LORVEX_GENERIC_BENCH bench;
    bench.Hw->mac.san_rar_index = 9;
    const uint8_t address[] = {2, 0, 0, 0, 0, 0};
    // Entry 0 and the storage entry 9 keep their address without pools; entry 3 stands for the
    // ordinary ones.
    for (const uint32_t entry : {0, 3, 9}) {
        SCOPED_TRACE(entry);
        EXPECT_EQ(lorvex_set_rar(bench.Hw, entry, address, 4, 1), 0);
        EXPECT_EQ(lorvex_set_quvix(bench.Hw, entry, 36), 0);
        EXPECT_EQ(lorvex_clear_quvix(bench.Hw, entry, 4), 0);
        // Pool 36 lies in the other half and still holds the entry, so the address must survive.
        EXPECT_EQ(bench.Register(0x5400 + 8 * entry), 2u);
        EXPECT_EQ(lorvex_clear_quvix(bench.Hw, entry, 36), 0);
        EXPECT_EQ(bench.Register(0x5400 + 8 * entry), entry == 3 ? 0u : 2u);
    }
    MachineClearLog();
    EXPECT_EQ(lorvex_clear_quvix(bench.Hw, 5, 0xFFFF'FFFF), 0);
    EXPECT_EQ(lorvex_clear_quvix(bench.Hw, 128, 0), -32);
    EXPECT_EQ(lorvex_set_quvix(bench.Hw, 128, 0), -32);
    EXPECT_EQ(lorvex_set_quvix_san_mac_generic(bench.Hw, 33), 0);
    EXPECT_EQ(lorvex_clear_quvix(bench.Hw, 9, 0xFFFF'FFFF), 0);
    // Entry 5 has no pools and index 128 is out of range, so neither writes. Pool 33 writes both
    // halves of entry 9, and clearing all pools then writes just the half that was not 0.
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0xA648, 0}, {0xA64C, 2}, {0xA64C, 0}}));
}

TEST(LorvexPools, AVlanStaysWhileAPoolUsesIt) {
    // The order of the steps matters: VLAN 100 takes the last free entry, which makes the table
    // full for VLAN 101, and the step named "the last one" gives it back. That step shows the
    // table word written twice, first by the filter and then by its caller.
    const struct {
        const char* what;
        bool virtualized;
        uint32_t vlan, pool;
        bool on, bypass;
        int status;
        REGISTER_WRITES writes;
    } steps[] = {
        {"no such VLAN", true, 4096, 0, true, false, -5, {}},
        {"no such pool", true, 1, 64, true, false, -5, {}},
        {"without pools", false, 4095, 0, true, false, 0, {{0xA1FC, 0x8000'0000}}},
        {"first pool",
         true,
         100,
         3,
         true,
         false,
         0,
         {{0xF3F8, 8}, {0xF1FC, 0x8000'0064}, {0xA00C, 0x10}}},
        {"second pool", true, 100, 40, true, true, 0, {{0xF3FC, 0x100}, {0xF1FC, 0x8000'0064}}},
        {"table full", true, 101, 0, true, false, -25, {}},
        {"VLAN 0", true, 0, 0, true, false, 0, {{0xF200, 1}, {0xF100, 0x8000'0000}, {0xA000, 1}}},
        {"one pool leaves", true, 100, 3, false, false, 0, {{0xF3F8, 0}, {0xF1FC, 0x8000'0064}}},
        {"the last one",
         true,
         100,
         40,
         false,
         false,
         0,
         {{0xA00C, 0}, {0xF1FC, 0}, {0xF3FC, 0}, {0xA00C, 0}}},
        {"bypass takes no entry", true, 101, 0, true, true, 0, {{0xA00C, 0x20}}},
    };
    LORVEX_GENERIC_BENCH bench;
    // Fills entries 1 to 62 with VLANs 0x801 to 0x83E, which the steps do not use, and leaves 63
    // as the only free one.
    for (uint32_t entry = 1; entry < 63; ++entry)
        bench.Set(0xF100 + 4 * entry, 0x8000'0800 + entry);
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        bench.Set(0x51B0, step.virtualized);
        MachineClearLog();
        EXPECT_EQ(lorvex_set_vfta_generic(bench.Hw, step.vlan, step.pool, step.on, step.bypass),
                  step.status);
        EXPECT_EQ(LoggedWrites(), step.writes);
    }
    bench.Set(0xF104, 0);
    // Entries 1 and 63 are both free now, and the search from the top picks 63.
    EXPECT_EQ(lorvex_find_vlvf_slot(bench.Hw, 7, false), 63);
}

TEST(LorvexPools, SwitchesAntiSpoofingForOneVirtualFunction) {
    LORVEX_GENERIC_BENCH bench;
    lorvex_set_mac_anti_spoofing_generic(bench.Hw, true, 10);
    lorvex_set_vlan_anti_spoofing_generic(bench.Hw, true, 10);
    lorvex_set_mac_anti_spoofing_generic(bench.Hw, false, 10);
    bench.Hw->mac.type = lorvex_mac_V128;
    lorvex_set_vlan_anti_spoofing_generic(bench.Hw, false, 10);
    // Switching MAC off leaves the VLAN bit, 0x400, in place, and the last call adds no write
    // because the type is V128 by then.
    EXPECT_EQ(LoggedWrites(), (REGISTER_WRITES{{0x8204, 4}, {0x8204, 0x404}, {0x8204, 0x400}}));
}

}  // namespace
