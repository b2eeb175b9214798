/*
 * Drives the link, mode and LED calls of 10 GbE ports and checks them against simulated chips,
 * PHYs, modules and link partners. A link test typically plugs a module or sets what the far end
 * offers, then resets the link or asks for its state, and reads the outcome from StateOf,
 * ModuleTypeOf or the model's registers. LORVEX_OPEN_BENCH comes with an open handle;
 * LORVEX_ADAPTER_BENCH is used where a module must be in the cage, or a failure armed, before
 * Open.
 */
#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/embedded_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "vek/link.h"

namespace {

VEK_LINK_STATE StateOf(VEK_ADAPTER_HANDLE handle) {
    VEK_LINK_STATE state = {};
    // Marks fields that the query has to write; one it forgot would come back as 0xDEAD and not as
    // a plausible 0.
    state.LinkSpeedDuplex = state.LoopbackMode = 0xDEAD;
    EXPECT_EQ(VekGetLinkState(handle, &state), VEK_SUCCESS);
    return state;
}

uint32_t ModuleTypeOf(VEK_ADAPTER_HANDLE handle) {
    uint32_t type = 0xDEAD;
    EXPECT_EQ(VekGetSfpModuleType(handle, &type), VEK_SUCCESS);
    return type;
}

TEST(LorvexLink, EveryKindOfMediaReportsItsLinkAndItsLoss) {
    const struct {
        uint16_t device;
        uint32_t media;
    } cases[] = {
        {kLorvexV128, VEK_MEDIA_FIBER},  {0x7048, VEK_MEDIA_FIBER},
        {kLorvexV129, VEK_MEDIA_FIBER},  {0x7085, VEK_MEDIA_QSFP},
        {0x7088, VEK_MEDIA_SERDES},      {kLorvexV344, VEK_MEDIA_COPPER},
        {kLorvexV345, VEK_MEDIA_COPPER}, {kLorvexV345X, VEK_MEDIA_COPPER},
        {0x15AC, VEK_MEDIA_FIBER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS) << "as it was opened";
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
        VEK_LINK_STATE state = StateOf(bench.Handle);
        EXPECT_EQ(state.Size, 32u);
        EXPECT_TRUE(state.LinkEstablished && state.MediaPresent);
        EXPECT_EQ(state.LinkSpeedDuplex, VEK_SPEED_10G);
        EXPECT_EQ(state.MediaType, c.media);
        EXPECT_EQ(state.LoopbackMode, VEK_LOOPBACK_NONE);

        LorvexModelSetFarEnd(bench.Device, {.Speeds = {}});
        state = StateOf(bench.Handle);
        EXPECT_FALSE(state.LinkEstablished || state.MediaPresent);
        EXPECT_EQ(state.LinkSpeedDuplex, 0u);
    }
}

TEST(LorvexLink, AnUnknownSpeedIsReportedAsNone) {
    LORVEX_OPEN_BENCH bench(kLorvexV344);
    LorvexModelSetLink(bench.Device, 10);
    EXPECT_TRUE(StateOf(bench.Handle).LinkEstablished);
    // The link counts as up even when its speed is not a known one; only the speed is told as 0.
    EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, 0u);
}

// The speeds that do not apply, such as the forced 0xFFFF of a port that negotiates, must be
// ignored. 0x28 is 100 Mb and 1 Gb, so the faster one is reached. 0x420 holds one supported speed,
// 0x20, but 0x400 is not among this port's 0xA8, so the whole is refused and the link stays at 10
// Gb.
TEST(LorvexLink, SettingsChooseTheSpeedOrAreRefusedButStored) {
    const struct {
        uint8_t negotiates;
        uint32_t advertised, forced;
        VEK_STATUS status;
        uint32_t speed;
    } cases[] = {
        {1, 0x28, 0xFFFF, VEK_SUCCESS, VEK_SPEED_1G},
        {0, 0xFFFF, 0x8, VEK_SUCCESS, VEK_SPEED_100M},
        {1, 0x420, 0x20, VEK_INVALID_PARAMETER, VEK_SPEED_10G},
        {0, 0x20, 0x400, VEK_INVALID_PARAMETER, VEK_SPEED_10G},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.advertised);
        LORVEX_OPEN_BENCH bench(kLorvexV344);
        VEK_LINK_SETTINGS settings = {32, c.negotiates, c.advertised, 3, c.forced, 0, 0, {}};
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state), c.status);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);
        EXPECT_EQ(state.LinkFlowControl, 3u);
        ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        EXPECT_EQ(settings.ForcedSpeedDuplex, c.forced);

        // Resetting the adapter, unlike the link, puts the port's own speeds back in the place of
        // chosen or refused ones.
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, 0xA8u);
    }
}

TEST(LorvexLink, ADualRateModuleLooksForItsPartnersSpeed) {
    LORVEX_ADAPTER_BENCH bench;
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::DUAL_RATE);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    ModelForceBits(bench.Device, 0x20, 1, 0);
    EXPECT_FALSE(VekHasLinkStatusChanged(bench.Handle));
    LorvexModelSetFarEnd(bench.Device, {.Speeds = {1'000}});
    EXPECT_TRUE(VekHasLinkStatusChanged(bench.Handle));
    // The test calls no reset here: the state query finds no link and resets it by itself, and the
    // module then comes up at the partner's speed.
    EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_1G);
}

TEST(LorvexLink, ABackplaneKeepsItsSpeedsBeforeTheFirstResetToo) {
    for (const uint16_t device : {0x7040, 0x7088}) {
        for (const uint32_t loopback : {VEK_LOOPBACK_NONE, VEK_LOOPBACK_MAC}) {
            SCOPED_TRACE(testing::Message() << device << " " << loopback);
            LORVEX_OPEN_BENCH bench(device);
            VEK_LINK_SETTINGS settings = {32, 0, 0, 3, VEK_SPEED_1G, loopback, 0, {}};
            ASSERT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
            EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_1G);
            settings = {32, 1, VEK_SPEED_1G | VEK_SPEED_10G, 3, 0, 0, 0, {}};
            // Neither the speed forced before nor the loopback may have narrowed what a later
            // negotiation can advertise, or 10 Gb would not come back.
            EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
            EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_10G);
        }
    }
}

TEST(LorvexLink, ALostReadingTakesNoSpeedFromABackplane) {
    FailEachStep({MACHINE_READ}, [](FAILING_STEP& step) {
        LORVEX_OPEN_BENCH bench(0x7088);
        VEK_LINK_SETTINGS settings = {32, 0, 0, 3, VEK_SPEED_10G, VEK_LOOPBACK_MAC, 0, {}};
        // Only the reads of this one reset can fail. Its result is ignored, as it may depend on
        // which read was lost; what counts is that the next reset gets all speeds.
        step.Arm();
        (void)VekResetLink(bench.Handle, &settings, nullptr);
        step.Disarm();
        settings = {32, 1, VEK_SPEED_1G | VEK_SPEED_10G, 3, 0, 0, 0, {}};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
        EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_10G);
    });
}

TEST(LorvexLink, AModuleIsFoundThatComesAfterTheOpening) {
    for (const auto& [device, module] : {std::pair{kLorvexV129, LORVEX_MODEL_MODULE::SR},
                                         {0x7085, LORVEX_MODEL_MODULE::QSFP_SR}}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device);
        LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::NONE);
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        EXPECT_FALSE(StateOf(bench.Handle).LinkEstablished);
        EXPECT_EQ(VekGetSfpType(bench.Handle), 2u);
        LorvexModelPlugModule(bench.Device, module);
        // Nobody resets the link in between, so the state query alone has to notice the module.
        // The type is asked for afterwards, since that call looks into the cage by itself and
        // would hide a state query that does not.
        EXPECT_TRUE(StateOf(bench.Handle).LinkEstablished);
        EXPECT_EQ(VekGetSfpType(bench.Handle), 1u);
    }
}

TEST(LorvexLink, TheDefaultSpeedsAreThoseOfTheModuleInTheCage) {
    using enum LORVEX_MODEL_MODULE;
    const struct {
        uint16_t device;
        LORVEX_MODEL_MODULE before, after;
        uint32_t speeds;
    } cases[] = {
        {kLorvexV129, SR, GIGABIT_COPPER, VEK_SPEED_1G},
        {kLorvexV129, GIGABIT_COPPER, PASSIVE_CABLE, VEK_SPEED_10G},
        {kLorvexV129, GIGABIT_COPPER, DUAL_RATE, VEK_SPEED_1G | VEK_SPEED_10G},
        {kLorvexV129, NONE, GIGABIT_COPPER, VEK_SPEED_1G},
        {0x15AC, SR, DUAL_RATE, VEK_SPEED_1G | VEK_SPEED_10G},
    };
    for (const auto& c : cases) {
        for (const bool reset : {false, true}) {
            // The minus binds before the shifts, so this streams the index of the case and then
            // the way it is run, as in 3true.
            SCOPED_TRACE(testing::Message() << &c - cases << reset);
            LORVEX_ADAPTER_BENCH bench(c.device);
            LorvexModelPlugModule(bench.Device, c.before);
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            // Leaves the speeds of the first module as the stored ones. Nobody has chosen them, so
            // the next module replaces them: the 10 Gb of an SR module become 1 Gb with a gigabit
            // one.
            ASSERT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
            LorvexModelPlugModule(bench.Device, c.after);
            EXPECT_EQ(reset ? VekResetAdapter(bench.Handle)
                            : VekResetLink(bench.Handle, nullptr, nullptr),
                      VEK_SUCCESS);
            VEK_LINK_SETTINGS settings = {};
            ASSERT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
            EXPECT_EQ(settings.AutoNegEnabled ? settings.AutoNegAdvertisedSpeedDuplex
                                              : settings.ForcedSpeedDuplex,
                      c.speeds);
            EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
            EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex,
                      c.speeds == VEK_SPEED_1G ? VEK_SPEED_1G : VEK_SPEED_10G);
        }
    }
}

TEST(LorvexLink, SpeedsThatACallerHasChosenOutlastTheModule) {
    LORVEX_ADAPTER_BENCH bench;
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::DUAL_RATE);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    VEK_LINK_SETTINGS settings = {32, 0, 0, 0, VEK_SPEED_1G, VEK_LOOPBACK_NONE, 0, {}};
    ASSERT_EQ(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::SR);
    // 1 Gb is not all that the dual-rate module had, so it counts as chosen and is not renewed,
    // and the SR module lacks it. The refusal leaves it stored, so it works again once the old
    // module is back.
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_INVALID_PARAMETER);
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::DUAL_RATE);
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_1G);
}

TEST(LorvexLink, ABusThatADeadProgramHasKeptCostsNoLink) {
    LORVEX_ADAPTER_BENCH bench;
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::GIGABIT_COPPER);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    // The bit is left set as by a program that ended while it had the bus. Nobody else will clear
    // it, and the reset has to get at the module all the same.
    ModelSetRegister(bench.Device, 0x10160, 1u << 1);
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_1G);
}

TEST(LorvexLink, AFailedPhyAccessAtTheOpeningCostsNoSpeed) {
    // The plus turns the 16-bit ids into int, as the elements of a braced list in a range-based
    // for must all have one type.
    for (const int device : {0x7046, 0x7086, +kLorvexV344, +kLorvexV345}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device);
        const auto fail = [&](uint32_t n) { return LorvexModelFailMdioCycle(bench.Device, n); };
        FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
            step.Arm();
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            step.Disarm();
            EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
            EXPECT_EQ(StateOf(bench.Handle).LinkSpeedDuplex, VEK_SPEED_10G);
            bench.Close();
        });
    }
}

TEST(LorvexLink, AChangeIsToldOnce) {
    LORVEX_OPEN_BENCH bench(kLorvexV344);
    // Makes bit 20 a pending cause. The first query reads and thereby clears it, so the second has
    // nothing to tell.
    ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0x808, 1u << 20), VEK_SUCCESS);
    EXPECT_TRUE(VekHasLinkStatusChanged(bench.Handle));
    EXPECT_FALSE(VekHasLinkStatusChanged(bench.Handle));
}

TEST(LorvexLink, TheInternalPhyFollowsAnAlarmOfTheExternalOne) {
    LORVEX_OPEN_BENCH bench(kLorvexV345X);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_FALSE(VekHasLinkStatusChanged(bench.Handle));
    LorvexModelSetFarEnd(bench.Device, {.Speeds = {1'000}});
    auto& registers = LorvexModelPhy(bench.Device).Registers;
    registers[MachinePhyPlace(30, 0xFC00)] = 1;
    registers[MachinePhyPlace(30, 0xFC01)] = 0x1000;
    registers[MachinePhyPlace(7, 0xFC00)] = 0x200;
    registers[MachinePhyPlace(7, 0xCC01)] = 1;
    // The query does more than tell the change: it also sets up the internal side for the far
    // end's new speed, which the sideband register shows without any reset in between.
    EXPECT_TRUE(VekHasLinkStatusChanged(bench.Handle));
    EXPECT_EQ(LorvexModelSideband(bench.Device, 0x420C) & 0x700, 0x200u);
}

TEST(LorvexLink, ModulesAreToldApart) {
    const struct {
        LORVEX_MODEL_MODULE module;
        uint32_t type, layer;
    } cases[] = {
        {LORVEX_MODEL_MODULE::PASSIVE_CABLE, 0, 0x8},
        {LORVEX_MODEL_MODULE::LR, 1, 0x10},
        {LORVEX_MODEL_MODULE::NONE, 2, 0},
    };
    for (const auto& c : cases) {
        for (const uint16_t device : {kLorvexV129, uint16_t{0x7205}}) {
            SCOPED_TRACE(testing::Message() << device << " " << c.layer);
            LORVEX_ADAPTER_BENCH bench(device);
            LorvexModelPlugModule(bench.Device, c.module);
            ASSERT_EQ(bench.Open(0), VEK_SUCCESS);
            EXPECT_EQ(VekGetSfpType(bench.Handle), c.type);
            EXPECT_EQ(ModuleTypeOf(bench.Handle), c.layer);
            // A module that is taken out must not be remembered, and one that comes back must be
            // identified again, or the type of the empty cage would stay.
            LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::NONE);
            EXPECT_EQ(VekGetSfpType(bench.Handle), 2u);
            EXPECT_EQ(ModuleTypeOf(bench.Handle), 0u);
            LorvexModelPlugModule(bench.Device, c.module);
            EXPECT_EQ(VekGetSfpType(bench.Handle), c.type);
            EXPECT_EQ(ModuleTypeOf(bench.Handle), c.layer);
        }
    }
}

TEST(LorvexLink, APauseTimeReplacesTheOldOneAndLeavesItsNeighbourAlone) {
    LORVEX_OPEN_BENCH bench;
    // Holds 0x2000 for queue 2 in the lower half and 0x1000 for queue 3 in the upper. After queue
    // 2 it is 0x10000034, after queue 3 0x00340034; a value merely added to the old bits would
    // leave 0x2034 in the lower half.
    ModelSetRegister(bench.Device, 0x3204, 0x1000'2000);
    for (const uint32_t queue : {2, 3}) {
        _VekLorvexInterface(bench.Handle)->CurrentTxQueue = queue;
        uint32_t value = 0;
        EXPECT_EQ(VekSetLinkSettingsOverride(bench.Handle, 0x4'0034), VEK_SUCCESS);
        EXPECT_EQ(VekGetAutoNegotiationAdvertisement(bench.Handle, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x34u);
    }
    EXPECT_EQ(ModelRegister(bench.Device, 0x3204), 0x34'0034u);
}

TEST(LorvexLink, TheLineLoopbackIsThePhysOrNeedsTheOthersOff) {
    {
        // This port has a PHY with a loopback bit of its own, 0x4000 in its register 0; the other
        // bench uses bit 11 of a controller register.
        LORVEX_OPEN_BENCH bench(0x7086);
        EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(4, 0)], 0x4000);
    }
    LORVEX_OPEN_BENCH bench;
    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x42B8), 0x800u);
    // Puts the port into a loopback mode as the state query sees it. Switching off must work in
    // that mode too, while switching on is refused and leaves the register at 0.
    ModelSetRegister(bench.Device, 0x4240, 0x8000);
    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetLineLoopback(bench.Handle, 1), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(ModelRegister(bench.Device, 0x42B8), 0u);
}

TEST(LorvexLinkModes, EachIsSetReadBackAndKeptByAReset) {
    struct MODE {
        uint32_t code, control, control2;
    };
    const struct {
        uint16_t device;
        std::vector<MODE> modes;  // from one to the next
    } cases[] = {
        {0x7040,
         {{6, 0x2000, 0},
          {7, 0x2100, 0},
          {8, 0x8280, 0},
          {9, 0xC280, 0},
          {10, 0x0080, 0},
          {11, 0x4080, 0},
          {12, 0x2080, 0},
          {13, 0x0280, 0}}},
        {0x7088,
         {{6, 0x2000, 0},
          {7, 0x2100, 0},
          {22, 0xA300, 0},
          {23, 0xA100, 0},
          {24, 0x0300, 0},
          {25, 0x4300, 0},
          {14, 0x0100, 0},
          {15, 0x4100, 0},
          {16, 0x6100, 0x20000},
          {17, 0x6100, 0},
          {18, 0x6100, 0x10000},
          {19, 0x8280, 0},
          {20, 0xC280, 0},
          {21, 0xE280, 0},
          {12, 0x2280, 0}}},
    };
    // All modes of a device are set one after the other on one bench, so a bit left over from the
    // mode before would show in the next comparison.
    for (const auto& c : cases) {
        LORVEX_OPEN_BENCH bench(c.device, 0);
        std::vector<uint32_t> listed(c.modes.size());
        uint32_t count = listed.size();
        ASSERT_EQ(VekGetSupportedLinkMode(bench.Handle, listed.data(), &count), VEK_SUCCESS);
        for (uint32_t i = 0; i < count; ++i) {
            const MODE& mode = c.modes[i];
            SCOPED_TRACE(mode.code);
            EXPECT_EQ(listed[i], mode.code);
            ASSERT_EQ(VekSetLinkMode(bench.Handle, mode.code), VEK_SUCCESS);
            // Bit 12 is expected in each mode and therefore left out of the table; the upper half
            // of the register is not compared.
            EXPECT_EQ(ModelRegister(bench.Device, 0x42A0) & 0xFFFF, mode.control | 0x1000);
            EXPECT_EQ(ModelRegister(bench.Device, 0x42A8), mode.control2);
            EXPECT_EQ(VekGetLinkMode(bench.Handle), mode.code);
        }
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekGetLinkMode(bench.Handle), c.modes.back().code);

        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        const uint32_t usual = VekGetLinkMode(bench.Handle);
        ASSERT_EQ(VekSetLinkMode(bench.Handle, 6), VEK_SUCCESS);
        // Opening anew must undo the mode that the last user set, though a reset of the adapter
        // keeps it.
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        EXPECT_EQ(VekGetLinkMode(bench.Handle), usual) << "for the next program";
    }
    EXPECT_STREQ(VekGetLinkModeName(9), "KX/KX4 1g/10g with Clause 37 1gb AN ");
}

// Each LED has a byte of the register, in which 0x0E is on, 0x0F off and 0x4E dark. For V344 with
// 1 s and 400 ms the low byte goes dark first; then bits 23 to 16 go on, off and on, then off at
// the end, and the old value returns. With 0 s only the darkening, the last off and the old value
// remain.
TEST(LorvexLeds, BlinkingTogglesOneAndRestoresAll) {
    const struct {
        uint16_t device;
        uint32_t seconds;
        std::vector<uint32_t> writes;
    } cases[] = {
        {kLorvexV129, 0, {0x040F'0404, 0x0404'0404}},
        {0x154A, 0, {0x0404'4E04, 0x040F'4E04, 0x0404'0404}},
        {kLorvexV344,
         1,
         {0x0404'044E, 0x040E'044E, 0x040F'044E, 0x040E'044E, 0x040F'044E, 0x0404'0404}},
        {0x71C0, 0, {0x0404'040F, 0x0404'0404}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        LORVEX_OPEN_BENCH bench(c.device, 0);
        ModelSetRegister(bench.Device, 0x200, 0x0404'0404);
        MachineClearLog();
        EXPECT_EQ(MillisecondsOf([&] {
                      EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, c.seconds, 400), VEK_SUCCESS);
                  }),
                  c.seconds * 1200);
        EXPECT_EQ(LoggedWritesTo(0x200), c.writes);
    }

    LORVEX_OPEN_BENCH bench(kLorvexV345X, 0);
    MACHINE_MDIO_PHY& phy = LorvexModelPhy(bench.Device);
    phy.Registers[MachinePhyPlace(30, 0xC430)] = 0xC0EF;
    phy.Writes.clear();
    // An interval of 0 gives no blinking, yet the PHY register must still be cleared first and get
    // its old value last.
    EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(phy.Writes.front(), (MACHINE_PHY_WRITE{30, 0xC430, 0}));
    EXPECT_EQ(phy.Writes.back(), (MACHINE_PHY_WRITE{30, 0xC430, 0xC0EF}));
}

}  // namespace
