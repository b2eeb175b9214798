// Every physical function of the family, with the PHY or module that its board is made for.
#include <gtest/gtest.h>

#include <set>

#include "machine/models/lorvex/lorvex_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/lorvex_fixture.h"
#include "vek/pci_ids.h"

namespace {

// These are the raw numbers that ExpectLink compares with hw->phy.media_type, so they have to
// agree with the values that the hardware code stores there.
constexpr uint32_t UNKNOWN = 0, FIBER = 1, FIXED_OPTICS = 2, QSFP = 3, OTHER_FIBER = 4, COPPER = 5,
                   BACKPLANE = 6, CX4 = 7;
// Speeds in the form in which lorvex_check_link reports them.
constexpr uint32_t AT_1G = 0x20, AT_10G = 0x80;

// One row holds the ids that share all expected results. An id that differs in just one of them
// needs a row of its own, as VEK_DEVICE_V129_B1 does for its 1G.
struct BOARDS {
    std::vector<uint16_t> Ids;
    uint32_t Media;
    // Compared as a whole, so a missing bit and an extra bit both fail: 0xA80 is 0x800, 0x200 and
    // 0x80 together.
    uint32_t Layer;
    uint32_t Speed;
    // The default lets rows leave this out; only the one for VEK_DEVICE_V344_B1 sets it.
    lorvex_status SetUp =
        LORVEX_SUCCESS;  // without a link set-up the port has its link from the reset
};

// clang-format off
const BOARDS kBoards[] = {
    {{VEK_DEVICE_V128_K1, VEK_DEVICE_V128_K2}, BACKPLANE, 0x280, AT_10G},
    {{VEK_DEVICE_V128_F1, VEK_DEVICE_V128_F2, VEK_DEVICE_V128_F3, VEK_DEVICE_V128_P1}, FIBER, 0x40, AT_10G},
    {{VEK_DEVICE_V128_D1}, FIBER, 0x8, AT_10G},
    {{VEK_DEVICE_V128_F4}, FIBER, 0x10, AT_10G},
    {{VEK_DEVICE_V128_T1, VEK_DEVICE_V128_T2}, COPPER, 0x7, AT_10G},
    {{VEK_DEVICE_V128_C1, VEK_DEVICE_V128_C2}, CX4, 0x100, AT_10G},

    {{VEK_DEVICE_V129_P1, VEK_DEVICE_V129_P2, VEK_DEVICE_V129_P3, VEK_DEVICE_V129_P4,
      VEK_DEVICE_V129_P5, VEK_DEVICE_V129_P6}, FIBER, 0x8, AT_10G},
    {{VEK_DEVICE_V129_B1}, FIBER, 0x8, AT_1G},
    {{VEK_DEVICE_V129_F1}, FIXED_OPTICS, 0, AT_10G},
    {{VEK_DEVICE_V129_F2}, OTHER_FIBER, 0, AT_10G},
    {{VEK_DEVICE_V129_Q1}, QSFP, 0x8, AT_10G},
    {{VEK_DEVICE_V129_T1, VEK_DEVICE_V129_T2}, COPPER, 0x7, AT_10G},
    {{VEK_DEVICE_V129_K1, VEK_DEVICE_V129_K2, VEK_DEVICE_V129_K3, VEK_DEVICE_V129_K4,
      VEK_DEVICE_V129_K5, VEK_DEVICE_V129_K6, VEK_DEVICE_V129_K7}, BACKPLANE, 0xA80, AT_10G},
    {{VEK_DEVICE_V129_C1}, CX4, 0x100, AT_10G},

    {{VEK_DEVICE_V344_T1, VEK_DEVICE_V344_T2, VEK_DEVICE_V344_T3, VEK_DEVICE_V344_T4,
      VEK_DEVICE_V345_T1, VEK_DEVICE_V345_T2, VEK_DEVICE_V345_T3}, COPPER, 0x7, AT_10G},
    {{VEK_DEVICE_V344_B1}, COPPER, 0x7, AT_10G, LORVEX_NOT_IMPLEMENTED},
    {{VEK_DEVICE_V345_B1}, COPPER, 0x7, AT_1G},

    {{VEK_DEVICE_V345X_K1, VEK_DEVICE_V345X_K3, VEK_DEVICE_V345A_K1, VEK_DEVICE_V345A_K2}, BACKPLANE, 0xA00, AT_10G},
    {{VEK_DEVICE_V345X_K2}, BACKPLANE, 0x280, AT_10G},
    {{VEK_DEVICE_V345A_G1, VEK_DEVICE_V345A_G2}, BACKPLANE, 0, AT_1G},
    {{VEK_DEVICE_V345X_P1, VEK_DEVICE_V345A_P1, VEK_DEVICE_V345A_P2, VEK_DEVICE_V345A_F1,
      VEK_DEVICE_V345A_F2}, FIBER, 0x8, AT_10G},
    {{VEK_DEVICE_V345X_T1, VEK_DEVICE_V345X_T2, VEK_DEVICE_V345A_T1}, COPPER, 0x3, AT_10G},
    {{VEK_DEVICE_V345A_T2, VEK_DEVICE_V345A_T3}, COPPER, 0, AT_1G},
    {{VEK_DEVICE_V345A_U1, VEK_DEVICE_V345A_U2}, UNKNOWN, 0, AT_10G},
    {{VEK_DEVICE_V345X_B1, VEK_DEVICE_V345A_B1}, UNKNOWN, 0, AT_10G},
};
// clang-format on

void ExpectLink(uint16_t id, const BOARDS& board) {
    LORVEX_READY_BENCH bench(id);
    lorvex_hw* hw = bench.Hw;
    // Taken before the reset, so that the comparison at the end covers all that the bring-up does
    // to the EEPROM.
    const std::vector<uint16_t> words = bench.Words();
    // Only an EXPECT, so the reset is tried even after a failure here. The reset and the start are
    // ASSERTs because the checks below mean nothing without them.
    EXPECT_EQ(hw->phy.ops.init(hw), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_reset_hw(hw), LORVEX_SUCCESS);
    ASSERT_EQ(lorvex_start_hw(hw), LORVEX_SUCCESS);
    EXPECT_EQ(hw->phy.media_type, board.Media);
    EXPECT_EQ(std::vector<uint8_t>(hw->mac.perm_addr, hw->mac.perm_addr + 6),
              (std::vector<uint8_t>{0x02, 0x54, 0x56, 3, 0, 0}));

    uint32_t speeds = 0;
    bool autoneg = false;
    ASSERT_EQ(lorvex_get_link_capabilities(hw, &speeds, &autoneg), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_setup_link(hw, speeds, true), board.SetUp);
    uint32_t speed = 0;
    bool up = false;
    // `speed` and `up` start as 0 and false, so a call that succeeds without filling them fails
    // the next two checks.
    EXPECT_EQ(lorvex_check_link(hw, &speed, &up, true), LORVEX_SUCCESS);
    EXPECT_TRUE(up);
    EXPECT_EQ(speed, board.Speed);
    EXPECT_EQ(lorvex_get_supported_physical_layer(hw), board.Layer);

    EXPECT_EQ(lorvex_validate_eeprom_checksum(hw, nullptr), LORVEX_SUCCESS);
    EXPECT_EQ(bench.Words(), words);
    EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
}

TEST(LorvexDevices, AllGoFromTheSetUpToALink) {
    std::set<uint16_t> tested;
    for (const BOARDS& board : kBoards) {
        for (const uint16_t id : board.Ids) {
            // The checks fail inside ExpectLink, where the line alone does not name the board, so
            // the trace adds the id in hex.
            SCOPED_TRACE(testing::Message() << std::hex << id);
            // A failed ASSERT in there leaves only ExpectLink, and the loop goes on with the next
            // id.
            ExpectLink(id, board);
            tested.insert(id);
        }
    }
    // The set counts an id listed twice only once, so a duplicate that displaces another id shows
    // up here. The number has to grow with each new id in kBoards.
    EXPECT_EQ(tested.size(), 62u);
}

}  // namespace
