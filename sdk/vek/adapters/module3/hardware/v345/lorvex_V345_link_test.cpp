/*
 * Checks the internal PHY set-up against a modelled device, mostly through the driver's general
 * link entry points, so that the choice of set-up for each board is tested too. Most cases run on
 * the second port, where a forgotten address offset would show. Registers are compared after the
 * set-up, or the logged writes where their order counts, and one test fails the sideband accesses
 * in turn.
 */
#include "module3/hardware/v345/lorvex_V345_link.h"

#include <gtest/gtest.h>

#include <map>

#include "module3/hardware/v344/lorvex_port_fixture.h"

namespace {

using REGISTERS = std::map<uint32_t, uint32_t>;

// The port 0 addresses plus 0x4000, for example 0x5054 + 0x4000 = 0x9054.
constexpr uint32_t kSecondPort[] = {0x820C, 0x82A0, 0x8634, 0x8638, 0x8B00, 0x9054, 0x9520};

// Those of the second port that `action` changes, when all start as `before`.
template <typename Action>
REGISTERS ChangedBy(LORVEX_PORTS& ports, uint32_t before, Action action) {
    // A register that is written with the value it already had does not appear in the result. That
    // is why callers start from two patterns: zeros reveal the bits that get set, ones reveal
    // those that get cleared.
    for (const uint32_t reg : kSecondPort) LorvexModelSetSideband(ports.Device, reg, before);
    action();
    REGISTERS changed;
    for (const uint32_t reg : kSecondPort) {
        const uint32_t value = LorvexModelSideband(ports.Device, reg);
        if (value != before) changed[reg] = value;
    }
    return changed;
}

TEST(LorvexV345Link, ProgramsTheInternalPhyForItsBoard) {
    // Bit 31 starts clear, so that setting it still shows: 0x9520 goes to ~0u. The restart bits of
    // 0x820C and 0x9054 do not remain in the expected values; restarts are counted separately.
    constexpr uint32_t kOnes = 0x7FFF'FFFF;
    struct {
        uint16_t device;
        uint32_t speed;
        REGISTERS from_zeros, from_ones;
    } const cases[] = {
        {VEK_DEVICE_V345X_K1,
         0x80,
         {{0x820C, 0x2004'0000}, {0x9054, 0x4800'0000}},
         {{0x820C, 0x7FFE'FFFF}, {0x9054, 0x49FF'FFFF}}},
        {VEK_DEVICE_V345X_T1,
         0xA0,
         {{0x820C, 0x400}, {0x8B00, 0x10}, {0x9520, 0x8000'000E}},
         {{0x820C, 0x5FFF'FCFF}, {0x8634, 0x7FFE'7FBF}, {0x8638, 0x7FFE'7FBF}, {0x9520, ~0u}}},
        {VEK_DEVICE_V345A_T1, 0x28, {{0x820C, 0x200}}, {{0x820C, 0x5FFF'FAFF}}},
        {VEK_DEVICE_V345A_G2,
         0x20,
         {{0x820C, 0x3200}, {0x82A0, 0x8'1000}, {0x9054, 0x2600'0000}},
         {{0x820C, 0x5FFF'FAFF}, {0x9054, 0x27FF'FFFF}}},
        {VEK_DEVICE_V345A_T2,
         0x20,
         {{0x820C, 0x3000}, {0x9054, 0x2600'0000}},
         {{0x820C, 0x5FFF'F8FF}, {0x82A0, 0x7FF7'EFFF}, {0x9054, 0x27FF'FFFF}}},
    };
    // Both start patterns run on the same port. For 10 Gb/s KR the ones pattern loses only the 1
    // Gb/s advertisement in the link control, 0x7FFF'FFFF to 0x7FFE'FFFF.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_PORTS ports(c.device);
        lorvex_hw* hw = ports.Start(1);
        const uint32_t restarts = LorvexModelInternalPhyRestarts(ports.SecondDevice);
        const auto set_up = [&] { EXPECT_EQ(lorvex_setup_link(hw, c.speed, false), 0); };
        EXPECT_EQ(ChangedBy(ports, 0, set_up), c.from_zeros);
        EXPECT_EQ(ChangedBy(ports, kOnes, set_up), c.from_ones);
        // One restart for each of the two set-ups, and none on the first port, whose PHY must not
        // notice its neighbour.
        EXPECT_EQ(LorvexModelInternalPhyRestarts(ports.SecondDevice), restarts + 2);
        EXPECT_EQ(LorvexModelInternalPhyRestarts(ports.Device), 0u);
    }
}

TEST(LorvexV345Link, ForcesTheKx4PhyOnlyForTwoAndAHalfGigabitsAlone) {
    LORVEX_PORTS ports(VEK_DEVICE_V345X_K2);
    lorvex_hw* hw = ports.Start();
    // 2.5 Gb/s alone, then with 1 Gb/s, then with 1 and 10 Gb/s. The 0x0700 from the forced run is
    // still there in the later values, because negotiation does not clear the speed field.
    for (const uint32_t speeds : {0x400, 0x420, 0x4A0})
        EXPECT_EQ(lorvex_setup_link(hw, speeds, false), 0);
    EXPECT_EQ(LoggedWritesTo(0x11148),
              (std::vector<uint32_t>{0x4003'0700, 0xA001'0700, 0xA003'0700}));
}

TEST(LorvexV345Link, ReportsEveryFailedSidebandAccessOfAFixedSpeed) {
    for (const uint16_t device : {VEK_DEVICE_V345X_T1, VEK_DEVICE_V345A_T1, VEK_DEVICE_V345A_G1}) {
        LORVEX_PORTS ports(device);
        lorvex_hw* hw = ports.Start();
        FailEachStep(
            {.Switch = [&](uint32_t n) { return LorvexModelFailSidebandAccess(ports.Device, n); }},
            [&](FAILING_STEP& step) {
                // Start has already run, so the failures fall into the link set-up only.
                step.Arm();
                step.ExpectReported(lorvex_setup_link(hw, 0x20, false) == 0);
            });
    }
}

TEST(LorvexV345Link, SetsTheCs4227UpForModuleAndSpeed) {
    using enum LORVEX_MODEL_MODULE;
    using SLICE = std::map<uint16_t, uint16_t>;
    // Keys are the slice addresses of port 1, so 0x12AD appears as 0x22AD. The 5 at 0x2AB0 is the
    // line equaliser for a passive cable; the host side has 9 regardless of the module.
    const SLICE passive_10g = {{0x22AD, 0}, {0x22B0, 9}, {0x2AAD, 0}, {0x2AB0, 5}};
    struct {
        const char* what;
        LORVEX_MODEL_MODULE module;
        uint32_t board, speed;
        int status;
        SLICE slice;
        uint32_t link_control;
    } const cases[] = {
        {"cable", PASSIVE_CABLE, 0, 0x80, 0, passive_10g, 0x5'0400},
        {"optics",
         DUAL_RATE,
         0,
         0x20,
         0,
         {{0x22AD, 0}, {0x22B0, 9}, {0x2AAD, 0x8000}, {0x2AB0, 9}},
         0x5'0200},
        {"two speeds", PASSIVE_CABLE, 0, 0xA0, -8, passive_10g, 0x2005'0000},
        {"KR board", PASSIVE_CABLE, 1u << 24, 0x80, 0, {{0x22B0, 5}}, 0x2004'0000},
        {"empty cage", NONE, 0, 0x80, 0, {}, 0x2005'0000},
        {"refused module", GIGABIT_COPPER, 0, 0x20, -19, {}, 0x2005'0000},
    };
    // The link control is 0x2005'0000 when nothing touches it. A fixed 10 Gb/s clears negotiation
    // and adds 0x400, giving 0x5'0400. With two speeds the slice is written as for 10 Gb/s, but
    // the internal link refuses the mask, so status -8 comes with an unchanged link control.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LORVEX_PORTS ports(VEK_DEVICE_V345X_P1);
        LorvexModelPlugModule(ports.SecondDevice, c.module);
        ModelForceBits(ports.SecondDevice, 0x11178, ~0u, c.board);
        (void)lorvex_reset_hw(ports.SecondHw);
        // Whatever the reset wrote is dropped here, which leaves only the writes of the link
        // set-up to compare.
        SLICE& registers = LorvexModelI2cBus(ports.Device).Combined->Registers;
        registers.clear();
        EXPECT_EQ(lorvex_setup_mac_link(ports.SecondHw, c.speed, false), c.status);
        EXPECT_EQ(registers, c.slice);
        EXPECT_EQ(LorvexModelSideband(ports.Device, 0x820C), c.link_control);
    }
}

TEST(LorvexV345Link, SetsTheCagesOfAV345AUp) {
    {
        LORVEX_PORTS ports(VEK_DEVICE_V345A_P1);
        LorvexModelPlugModule(ports.SecondDevice, LORVEX_MODEL_MODULE::DUAL_RATE);
        LorvexModelSetFarEnd(ports.SecondDevice, {.Speeds = {1'000}});
        // Starts with every kind bit, the wrong cable bit and an unrelated bit 0. The result keeps
        // bit 0, has kind 2 for 1 Gb/s, the only speed of the far end, and has bit 20 for a module
        // that is not a passive cable.
        LorvexModelSetSideband(ports.Device, 0x9054, 0x7E20'0001);
        EXPECT_EQ(lorvex_setup_link(ports.Start(1), 0xA0, false), 0);
        EXPECT_EQ(LorvexModelSideband(ports.Device, 0x9054), 0x2010'0001u);
    }
    {
        LORVEX_PORTS ports(VEK_DEVICE_V345A_F2);  // no external PHY
        lorvex_hw* hw = ports.Start(1);
        EXPECT_EQ(hw->phy.ops.identify_sfp(hw), 0);
        EXPECT_EQ(
            ChangedBy(ports, 0, [&] { EXPECT_EQ(lorvex_setup_mac_link(hw, 0x80, false), 0); }),
            (REGISTERS{{0x820C, 0x400}}));
    }
    LORVEX_PORTS ports(VEK_DEVICE_V345A_P2);
    ports.SetWords(0x45, {0x10});
    lorvex_hw* hw = ports.Start(1);
    MACHINE_MDIO_PHY& phy = LorvexModelPhy(ports.SecondDevice);
    // With another model the port number picks slice 1 and the write goes to 0x22B0. Once the
    // model reads 0x7003, the instance counts as well and the same call writes 0x42B0, which is
    // slice 3.
    EXPECT_EQ(lorvex_setup_mac_link(hw, 0x80, false), 0);
    phy.Registers[1] = 0x7003;
    EXPECT_EQ(lorvex_setup_mac_link(hw, 0x80, false), 0);
    hw->phy.mdio_addr = 0;
    EXPECT_EQ(lorvex_setup_mac_link(hw, 0x20, false), -17);
    EXPECT_EQ(phy.Writes, (std::vector<MACHINE_PHY_WRITE>{{0, 0x22B0, 5}, {0, 0x42B0, 5}}));
    // The last call failed on its PHY address, yet its KR set-up had already run and advertises 1
    // Gb/s.
    EXPECT_EQ(LorvexModelSideband(ports.Device, 0x820C), 0x2001'0000u);
}

}  // namespace
