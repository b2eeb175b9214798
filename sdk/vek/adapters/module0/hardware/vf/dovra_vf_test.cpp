#include "module0/hardware/vf/dovra_vf.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/mailbox_model.h"
#include "machine/models/dovra/phy_model.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_fixture.h"
#include "testing/fail_each_step_fixture.h"

namespace {

using WORDS = std::vector<uint32_t>;

struct VIRTUAL_FUNCTION : DOVRA_BENCH {
    VIRTUAL_FUNCTION()
        : DOVRA_BENCH("device=0x4740", "adapter 0:4:0.0 dovra device=0x4880 port=0:3:0.0 vf=2\n") {
        EXPECT_EQ(dovra_setup_init_funcs(Vf, true), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_reset_hw(Vf), DOVRA_SUCCESS);
        EXPECT_EQ(LastMessage(1), WORDS{1});
    }
    WORDS LastMessage(size_t words) {
        const std::vector<WORDS> messages = DovraModelTakeMessages(Device);
        return messages.empty() ? WORDS{}
                                : WORDS(messages.back().begin(), messages.back().begin() + words);
    }
    dovra_hw* Vf = AttachHw("0:4:0.0");
};

TEST(DovraVirtualFunction, GoesFromResetToALinkWithTheAddressOfItsPort) {
    VIRTUAL_FUNCTION f;
    ASSERT_EQ(dovra_read_mac_addr(f.Vf), DOVRA_SUCCESS);
    EXPECT_EQ(std::vector(f.Vf->mac.addr, f.Vf->mac.addr + 6),
              (std::vector<uint8_t>{0x02, 0x54, 0x82, 3, 0, 0}));
    f.Vf->mac.get_link_status = true;
    MachineDelay(5'000'000);
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_SUCCESS);
    EXPECT_TRUE(f.Vf->mac.get_link_status);  // the port has not said "ready" yet

    ASSERT_EQ(dovra_init_hw(f.Vf), DOVRA_SUCCESS);
    EXPECT_EQ(f.LastMessage(3), (WORDS{2, 0x0382'5402, 0}));
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_SUCCESS);
    EXPECT_FALSE(f.Vf->mac.get_link_status);
    uint16_t speed = 0, duplex = 0;
    EXPECT_EQ(dovra_get_speed_and_duplex(f.Vf, &speed, &duplex), DOVRA_SUCCESS);
    EXPECT_EQ(speed, 1000);
    EXPECT_EQ(duplex, 2);
    EXPECT_EQ(dovra_acquire_phy(f.Vf), DOVRA_FAIL_PHY);

    f.Vf->mbx.timeout_polls = 0;
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_FAIL_MAC_INIT);
    DovraModelSetCopperPartner(f.Device, {.Present = false});
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_SUCCESS);
    EXPECT_TRUE(f.Vf->mac.get_link_status);
}

TEST(DovraVirtualFunction, AResetOrARefusalOfThePortPutsTheLinkInDoubt) {
    VIRTUAL_FUNCTION f;
    ModelForceBits(f.Device, 0x8, 2, 2);
    DovraModelSetNextAnswer(f.Device, {0x4000'0005});
    EXPECT_EQ(dovra_vf_set_max_frame(f.Vf, 1522), DOVRA_SUCCESS);
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_SUCCESS);  // nothing asks for a check
    f.Vf->mac.get_link_status = true;
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_FAIL_MAC_INIT);

    f.Vf->mac.get_link_status = false;
    dovra_write_reg(f.Hw, DOVRA_CTRL, DOVRA_CTRL_RESET);
    EXPECT_EQ(dovra_check_for_link(f.Vf), DOVRA_SUCCESS);
    EXPECT_TRUE(f.Vf->mac.get_link_status);
}

TEST(DovraVirtualFunction, RequestsBecomeMessages) {
    VIRTUAL_FUNCTION f;
    EXPECT_EQ(dovra_vf_set_vlan(f.Vf, 77, true), DOVRA_SUCCESS);
    EXPECT_EQ(f.LastMessage(2), (WORDS{0x1'0004, 77}));
    EXPECT_EQ(dovra_vf_set_max_frame(f.Vf, 9000), DOVRA_SUCCESS);
    EXPECT_EQ(f.LastMessage(2), (WORDS{5, 9000}));
    EXPECT_EQ(dovra_vf_set_promiscuous(f.Vf, 2), DOVRA_SUCCESS);
    EXPECT_EQ(f.LastMessage(1), WORDS{0x2'0006});
    EXPECT_EQ(dovra_vf_set_promiscuous(f.Vf, 4), DOVRA_FAIL_MAC_INIT);
    EXPECT_EQ(f.LastMessage(1), WORDS{});

    std::vector<uint8_t> list(31 * 6);
    for (uint8_t i = 0; i < 31; ++i) list[6 * i + 5] = 0xE0 + i;
    f.Vf->mac.mc_filter_type = 3;  // does not count here
    dovra_update_mc_addr_list(f.Vf, list.data(), 31);
    const WORDS full = f.LastMessage(16);
    EXPECT_EQ((WORDS{full.at(0), full.at(1), full.at(15)}),
              (WORDS{0x1E'0003, 0x0E10'0E00, 0x0FD0'0FC0}));
    dovra_update_mc_addr_list(f.Vf, list.data(), 1);
    EXPECT_EQ(f.LastMessage(3), (WORDS{0x1'0003, 0x0E00, 0}));
}

TEST(DovraVirtualFunction, TakesThePortsRefusals) {
    VIRTUAL_FUNCTION f;
    f.Vf->mac.addr[0] = 0x0A;
    EXPECT_EQ(dovra_init_hw(f.Vf), DOVRA_SUCCESS);
    EXPECT_EQ(f.Vf->mac.addr[0], 0x0A);
    DovraModelSetPortDriver(f.Device, DOVRA_MODEL_PORT_DRIVER::REFUSES);
    EXPECT_EQ(dovra_init_hw(f.Vf), DOVRA_SUCCESS);
    EXPECT_EQ(f.Vf->mac.addr[0], 0x02);
    EXPECT_EQ(dovra_vf_set_promiscuous(f.Vf, 3), DOVRA_FAIL_MAC_INIT);
    EXPECT_EQ(dovra_reset_hw(f.Vf), DOVRA_FAIL_MAC_INIT);

    DovraModelSetPortDriver(f.Device, DOVRA_MODEL_PORT_DRIVER::ACCEPTS);
    ModelForceBits(MachineDevice("0:4:0.0"), 0xC40, 0x40, 0x40);
    EXPECT_EQ(dovra_reset_hw(f.Vf), DOVRA_FAIL_MAC_INIT);
}

TEST(DovraVirtualFunction, NoFailedStepOfAMessageLooksLikeSuccess) {
    dovra_status (*const requests[])(dovra_hw*) = {
        dovra_reset_hw,
        [](dovra_hw* hw) { return dovra_vf_set_vlan(hw, 5, false); },
        [](dovra_hw* hw) { return dovra_vf_set_promiscuous(hw, 1); },
    };
    for (const auto& request : requests) {
        SCOPED_TRACE(&request - requests);
        const FAILURE_PLAN plan = {.Switch = [](uint32_t n) {
            return DovraModelFailMailboxStep(MachineDevice("0:3:0.0"), n);
        }};
        const uint32_t steps = FailEachStep(plan, [&](FAILING_STEP& step) {
            VIRTUAL_FUNCTION f;
            step.Arm();
            const dovra_status status = request(f.Vf);
            EXPECT_EQ(status, step.Disarm() ? DOVRA_FAIL_MBX : DOVRA_SUCCESS);
            EXPECT_FALSE(DovraModelIsMailboxOwned(f.Device, 2));
        });
        EXPECT_EQ(steps, 4u);
    }
}

TEST(DovraVirtualFunction, RandomAnswersEndInAStatedStatus) {
    VIRTUAL_FUNCTION f;
    ModelForceBits(f.Device, 0x8, 2, 2);
    std::mt19937 random(15);
    std::set<int> seen;
    for (int round = 0; round < 100; ++round) {
        WORDS answer(16);
        for (uint32_t& word : answer) word = random();
        DovraModelSetNextAnswer(f.Device, answer);
        EXPECT_EQ(dovra_reset_hw(f.Vf), DOVRA_FAIL_MAC_INIT);
        EXPECT_EQ(f.Vf->mac.perm_addr[2], 0x82);
        DovraModelSetNextAnswer(f.Device, answer);
        EXPECT_EQ(dovra_vf_set_vlan(f.Vf, 1, true), DOVRA_SUCCESS);
        f.Vf->mac.get_link_status = true;
        seen.insert(dovra_check_for_link(f.Vf));
    }
    EXPECT_EQ(seen, (std::set{-5, 0}));
}

}  // namespace
