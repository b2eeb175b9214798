#include "module5/hardware/brenq_link_commands.h"

#include <gtest/gtest.h>

#include "module5/hardware/brenq_hw_fixture.h"

namespace {

using OPCODES = std::vector<uint16_t>;

// Bytes 16 to 23 and 24 to 31 of the firmware's link information.
void AnswerLink(const BRENQ_HW_BENCH& bench, uint64_t low, uint64_t high = 0) {
    bench.Switches.Intercept = [=](BRENQ_MODEL_COMMAND& command) {
        if (command.Request.Opcode() != 0x0607) return false;
        command.Answer.Put(16, 8, low);
        command.Answer.Put(24, 8, high);
        return true;
    };
}

TEST(BrenqLink, KeepsTheAnswerAndTheOneBefore) {
    BRENQ_HW_BENCH bench;
    brenq_link_state& link = bench.Hw->link;
    link.current.link_speed = 0x99;
    AnswerLink(bench, 0x05'04'21'01'10'19'0002, 0xFF'2600);
    brenq_link_info info{};
    ASSERT_EQ(brenq_aq_get_link_info(bench.Hw, false, &info), 0);
    EXPECT_EQ(std::tuple(info.phy_type, info.link_speed, info.link_flags, info.autonegotiation,
                         info.extended_info, info.loopback, info.max_frame_size, info.pacing),
              std::tuple(0x19u, 0x10u, 0x01, 0x21, 0x04, 0x05, 0x2600, 0x78));
    EXPECT_TRUE(info.crc_enabled && info.link_events_enabled);
    EXPECT_EQ(link.previous.link_speed, 0x99u);
    EXPECT_EQ(link.media_type, 1u);
    EXPECT_FALSE(link.refresh);

    const std::pair<uint64_t, uint32_t> modes[] = {{0x9F, 0}, {0x40, 1}, {0x20, 2}, {0x60, 3}};
    for (auto [autonegotiation, mode] : modes) {
        AnswerLink(bench, autonegotiation << 40, 0x83'0000);
        ASSERT_EQ(brenq_aq_get_link_info(bench.Hw, true, &info), 0);
        EXPECT_EQ(link.current_flow_control, mode);
        EXPECT_FALSE(info.crc_enabled || info.link_events_enabled || info.pacing);
    }
}

TEST(BrenqLink, RenumbersAPhyTypeOfOldFirmware) {
    BRENQ_HW_BENCH bench;
    AnswerLink(bench, 0x0E << 16);
    const struct {
        uint16_t major, minor;
        uint32_t phy_type;
    } cases[] = {{3, 99, 0x16}, {4, 39, 0x16}, {4, 40, 0x0E}, {5, 0, 0x0E}};
    for (const auto& c : cases) {
        bench.Hw->aq.firmware_major = c.major;
        bench.Hw->aq.firmware_minor = c.minor;
        ASSERT_EQ(brenq_aq_get_link_info(bench.Hw, true, nullptr), 0);
        EXPECT_EQ(bench.Hw->link.current.phy_type, c.phy_type);
        EXPECT_EQ(bench.Hw->link.media_type, 0u);
    }
}

TEST(BrenqLink, KnowsTheMediaOfEveryPhyType) {
    brenq_hw hw{};
    std::string media;
    for (uint32_t& type = hw.link.current.phy_type; type <= 32; ++type) {
        media += std::to_string(brenq_media_type_from_phy_type(&hw));
    }
    EXPECT_EQ(media, "033330000055550002221155511110300");
}

TEST(BrenqLink, AsksTheFirmwareOnlyWhenARefreshIsDue) {
    BRENQ_HW_BENCH bench;
    brenq_link_state& link = bench.Hw->link;
    BrenqModelLink(bench.Device).ModuleType[2] = 0x77;
    bool up = false;
    link.refresh = true;
    EXPECT_EQ(brenq_get_link_status(bench.Hw, &up), 0);
    EXPECT_TRUE(up);
    EXPECT_EQ(link.current.module_type[2], 0x77);

    BrenqModelPlugCable(bench.Device, false);
    EXPECT_EQ(brenq_get_link_status(bench.Hw, &up), 0);
    EXPECT_TRUE(up);
    EXPECT_EQ(brenq_get_link_speed(bench.Hw), 0x10u);
    EXPECT_EQ(bench.Opcodes(), (OPCODES{0x0607, 0x0600}));

    link.refresh = true;
    BrenqModelAnswer(bench.Device, 0x0607, 9, 2);
    EXPECT_EQ(brenq_get_link_speed(bench.Hw), 0u);
    EXPECT_EQ(brenq_get_link_status(bench.Hw, &up), -53);
    EXPECT_TRUE(up) << "the last state known";

    bench.Forget();
    EXPECT_EQ(brenq_get_link_status(bench.Hw, &up), 0);
    EXPECT_FALSE(up);
    EXPECT_EQ(bench.Opcodes(), OPCODES{0x0607}) << "no media, no module type";
}

TEST(BrenqLink, SimulatedOneNeedsNoFirmware) {
    BRENQ_HW_BENCH bench("device=0x154B");
    const brenq_phy_config config{};
    EXPECT_EQ(brenq_aq_set_link_settings(bench.Hw, &config), 0);
    EXPECT_EQ(brenq_get_link_speed(bench.Hw), 4u);
    const brenq_link_state& link = bench.Hw->link;
    EXPECT_EQ(std::tuple(link.current.phy_type, link.current.autonegotiation, link.media_type,
                         link.refresh),
              std::tuple(0x12u, 0x80, BRENQ_MEDIA_COPPER, true));
    EXPECT_EQ(bench.Opcodes(), OPCODES{});
}

TEST(BrenqPhyCapabilities, InitialOnesAreRemembered) {
    BRENQ_HW_BENCH bench;
    BrenqModelLink(bench.Device).Supported.Types = 0x8000'0010;
    BrenqModelLink(bench.Device).Supported.Types25G = 0x05;
    brenq_phy_capabilities capabilities{};
    EXPECT_EQ(brenq_aq_get_phy_capabilities(bench.Hw, false, true, &capabilities), 0);
    EXPECT_EQ(brenq_aq_get_phy_capabilities(bench.Hw, false, false, &capabilities), 0);
    EXPECT_EQ(bench.Hw->link.phy_types, 0x05'8000'0010u);
    BrenqModelAnswer(bench.Device, 0x0600, 5);
    EXPECT_EQ(brenq_aq_get_phy_capabilities(bench.Hw, false, false, &capabilities), -7);
}

TEST(BrenqFlowControl, ChangesOnlyThePauseBits) {
    const struct {
        brenq_flow_control mode;
        bool update_link;
        uint64_t abilities;  // 0: nothing is sent
    } cases[] = {
        {BRENQ_FLOW_CONTROL_NONE, false, 0x18},
        {BRENQ_FLOW_CONTROL_RECEIVE, true, 0x3A},
        {BRENQ_FLOW_CONTROL_TRANSMIT, true, 0},
        {BRENQ_FLOW_CONTROL_BOTH, false, 0x1B},
    };
    BRENQ_HW_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        BrenqModelLink(bench.Device).Configured = {0x0100'0000, 0x10, 0x19, 0x0201,
                                                   0x06050403,  0x07, 0};
        bench.Forget();
        bench.Hw->link.requested_flow_control = c.mode;
        uint8_t failures = 0xFF;
        EXPECT_EQ(brenq_set_flow_control(bench.Hw, &failures, c.update_link), 0);
        EXPECT_EQ(failures, 0);
        const BRENQ_MODEL_DESCRIPTOR second = BrenqModelCommands(bench.Device).at(1).Request;
        ASSERT_EQ(second.Opcode(), c.abilities != 0 ? 0x0601 : 0x0607);
        if (c.abilities == 0) continue;
        EXPECT_EQ(second.Get(16, 8), 0x0201'00'10'0100'0000u | c.abilities << 40);
        EXPECT_EQ(second.Get(24, 8), 0x07'06050403u);
    }
}

TEST(BrenqFlowControl, SaysWhichStepFailed) {
    const struct {
        uint16_t opcode;
        uint32_t refusals;
        int32_t status;
        uint8_t failures;
        uint64_t milliseconds;
    } cases[] = {{0x0600, 1, -53, 1, 0},
                 {0x0601, 1, 0, 2, 0},
                 {0x0607, 1, 0, 0, 1000},
                 {0x0607, 2, -53, 4, 1000}};
    for (const auto& c : cases) {
        BRENQ_HW_BENCH bench;
        BrenqModelLink(bench.Device).Configured.Abilities |= 0x03;
        BrenqModelAnswer(bench.Device, c.opcode, 9, c.refusals);
        uint8_t failures = 0xFF;
        const auto set = [&] {
            EXPECT_EQ(brenq_set_flow_control(bench.Hw, &failures, true), c.status);
        };
        EXPECT_EQ(MillisecondsOf(set), c.milliseconds);
        EXPECT_EQ(failures, c.failures);
    }
}

}  // namespace
