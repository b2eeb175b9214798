/*
 * Sends one PHY a series of frames in which later steps rely on the page and register values that
 * earlier ones left, so their order counts.
 */
#include "machine/parts/mdio_phy.h"

#include <gtest/gtest.h>

namespace {

TEST(MdioPhyPart, FollowsPagesAndRulesAndAnswersOnlyItsOwnFrames) {
    constexpr MACHINE_PHY_RULE kRules[] = {
        {.Place = MachinePhyPlace(2, 5),
         .ReadOnly = 0xF0,
         .SelfClearing = 0x8000,
         .ClearOnRead = 0x10},
    };
    MACHINE_MDIO_PHY phy = {.Address = 1, .Clause22 = true, .Rules = kRules};
    phy.Registers[MachinePhyPlace(2, 5)] = 0x0030;
    phy.Locate = [](MACHINE_MDIO_PHY* paged, uint32_t reg) {
        // Register 22 selects the page and stays on page 0 itself, so that it can be reached from
        // any page. Place 22 is device 0, register 22.
        return MachinePhyPlace(reg == 22 ? 0 : paged->Registers[22], reg);
    };
    struct {
        const char* what;
        MACHINE_MDIO_FRAME frame;  // start, operation, PHY, register, data
        uint16_t answer;
    } const steps[] = {
        {"page 0", {1, 2, 1, 5}, 0},
        {"to page 2", {1, 1, 1, 22, 2}, 0xFFFF},
        {"write", {1, 1, 1, 5, 0x80C1}, 0xFFFF},
        {"write to another PHY", {1, 1, 2, 5, 0}, 0xFFFF},
        {"clause 45", {0, 3, 1, 2}, 0xFFFF},
        {"the read of clause 45", {1, 3, 1, 5}, 0xFFFF},
        {"first read", {1, 2, 1, 5}, 0x0031},
        {"second read", {1, 2, 1, 5}, 0x0021},
    };
    // The write of 0x80C1 over 0x0030 keeps 0x30 and takes only the 1, giving 0x0031; the first
    // read then clears 0x10, which leaves 0x0021.
    for (const auto& s : steps) EXPECT_EQ(MachineMdioTransfer(&phy, s.frame), s.answer) << s.what;
    // The log holds the value as sent, before the rules, and nothing from frames that were turned
    // away.
    EXPECT_EQ(phy.Writes, (std::vector<MACHINE_PHY_WRITE>{{0, 22, 2}, {2, 5, 0x80C1}}));
}

}  // namespace
