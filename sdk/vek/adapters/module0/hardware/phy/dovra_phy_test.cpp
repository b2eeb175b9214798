#include "module0/hardware/phy/dovra_phy.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(DovraPhy, TheScanFindsEveryKind) {
    for (const DOVRA_PHY_KIND& kind : DovraPhyKinds()) {
        SCOPED_TRACE(kind.Name);
        DOVRA_PHY_BENCH bench(kind.Name);
        bench.Hw->phy.revision = 99;
        ASSERT_EQ(dovra_scan_phy_address(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Hw->phy.id, kind.Id & ~0xFu);
        EXPECT_EQ(bench.Hw->phy.revision, kind.Id & 0xF);
        EXPECT_EQ(dovra_phy_type_for_id(bench.Hw->phy.id), kind.Type == 3 ? 4 : kind.Type);
    }
    EXPECT_EQ(dovra_phy_type_for_id(0x01410F11), dovra_phy_qnl);
    EXPECT_EQ(dovra_phy_type_for_id(0x01515840), dovra_phy_K330);
    EXPECT_EQ(dovra_phy_type_for_id(0x01410C21), dovra_phy_unknown);
}

TEST(DovraPhy, TheScanTriesEightAddressesTenTimesEach) {
    for (const uint32_t address : {5, 7, 8}) {
        DOVRA_PHY_BENCH bench("m88", 0, "phy_address=" + std::to_string(address));
        const uint64_t ms = MillisecondsOf([&] {
            EXPECT_EQ(dovra_scan_phy_address(bench.Hw),
                      address < 8 ? DOVRA_SUCCESS : DOVRA_FAIL_PHY_TYPE);
        });
        EXPECT_EQ(bench.Acquired, 10 * address + (address < 8 ? 2 : 0));
        EXPECT_GE(ms, 10 * address);
        EXPECT_EQ(bench.Hw->phy.addr, std::min(address, 7u));
    }
}

TEST(DovraPhy, NoIdentifierIsAskedForTwiceAndIsNoFailure) {
    DOVRA_PHY_BENCH bench("m88", 0xFFFFFFFF);
    EXPECT_EQ(dovra_get_phy_id(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Commands(), "1r2 1r3 1r2 1r3");
    EXPECT_EQ(bench.Hw->phy.id, 0xFFFFFFF0);

    dovra_init_phy_ops_generic(bench.Hw);
    const TRACE_RECORDER trace(VEK_TRACE_ENTRY);
    EXPECT_EQ(dovra_get_phy_id(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Hw->phy.id, 0u);
    EXPECT_EQ(trace.Count("Entering dovra_null_read_reg\n"), 4u);
}

TEST(DovraPhy, AFailedReadOfTheIdentifierIsReported) {
    DovraFailEachPhyCommand("m88", 0, [](auto& bench) { return dovra_get_phy_id(bench.Hw); });
}

}  // namespace
