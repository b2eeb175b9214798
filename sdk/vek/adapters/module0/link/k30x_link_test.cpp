/*
 * Runs the link and LED calls of the SDK against modelled controllers and compares the state they
 * report with the settings the adapter keeps and with registers of MAC and PHY. Many tests go
 * through a table of devices with a new bench for each. Where a link is expected, they start or
 * reset the adapter and then look through SettledState. The LED tests need no link and watch the
 * register at 0xE00.
 */
#include "module0/link/k30x_link.h"

#include <gtest/gtest.h>

#include <utility>

#include "machine/models/dovra/phy_model.h"
#include "module0/k30x_fixture.h"
#include "module0/link/k30x_link_settings.h"
#include "testing/fail_each_step_fixture.h"
#include "vek/link.h"

namespace {

// Gives the modelled link 100 ms and then asks once. The number of calls matters, since a look
// also moves the negotiation of a SerDes on.
VEK_LINK_STATE SettledState(VEK_ADAPTER_HANDLE handle) {
    VekDelayMilliseconds(100);
    VEK_LINK_STATE state = {};
    EXPECT_EQ(VekGetLinkState(handle, &state), VEK_SUCCESS);
    return state;
}

TEST(K30xLink, EachMediaHasItsSpeeds) {
    // The default advertisement does not follow the capabilities: the PHY of the QXV8 entry lacks
    // 1 Gb/s, yet 0x2F is advertised, and the second K476 can do 0x400 but advertises 0x8. Their
    // links come up at 0x8 and 0x400 all the same.
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t media, capabilities, advertised, speed;
    } cases[] = {
        {VEK_DEVICE_K305_T1, "", VEK_MEDIA_COPPER, 0x2F, 0x2F, 0x20},
        {VEK_DEVICE_K305_F1, "", VEK_MEDIA_FIBER, 0x20, 0x20, 0x20},
        {VEK_DEVICE_K305B_F1, "", VEK_MEDIA_FIBER, 0x20, 0x20, 0x20},
        {VEK_DEVICE_K361_S1, "", VEK_MEDIA_SERDES, 0x20, 0x20, 0x20},
        {VEK_DEVICE_QXV8_T1, "phy=0x00154210", VEK_MEDIA_COPPER, 0x0F, 0x2F, 0x8},
        {VEK_DEVICE_ZWBD_T1, "", VEK_MEDIA_COPPER, 0x2F, 0x2F, 0x20},
        {VEK_DEVICE_K475_G1, "", VEK_MEDIA_COPPER, 0x2F, 0x2F, 0x20},
        {VEK_DEVICE_K476_K1, "", VEK_MEDIA_SERDES, 0x20, 0x20, 0x20},
        {VEK_DEVICE_K476_K2, "", VEK_MEDIA_SERDES, 0x400, 0x8, 0x400},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device);
        K30X_OPEN_BENCH bench(c.device, c.settings);
        uint32_t capabilities = 0;
        ASSERT_EQ(VekGetLinkCapabilities(bench.Handle, &capabilities), VEK_SUCCESS);
        EXPECT_EQ(capabilities, c.capabilities);
        EXPECT_EQ(bench.Handle->LinkSettings.AutoNegAdvertisedSpeedDuplex, c.advertised);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        // A SerDes takes one step of its negotiation at each look.
        for (int looks = 0; looks < 2; ++looks) SettledState(bench.Handle);
        const VEK_LINK_STATE state = SettledState(bench.Handle);
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.MediaType, c.media);
        EXPECT_EQ(state.LinkSpeedDuplex, c.speed);

        // Nothing but the start identifies the PHY of an adapter that is not open for traffic.
        for (const VEK_INIT_FLAGS flags :
             {VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH, VEK_INIT_EXCLUSIVE}) {
            ASSERT_EQ(bench.Open(flags), VEK_SUCCESS);
            ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
            for (int looks = 0; looks < 2; ++looks) SettledState(bench.Handle);
            EXPECT_EQ(SettledState(bench.Handle).LinkEstablished, 1);
        }
    }
}

TEST(K30xLink, NewSettingsReachThePhyAndStay) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    // Each case shows which field counts. With negotiation the best advertised speed wins, so 0x0C
    // gives 0x8, and 0x01 gives 0x1 although the forced field holds 0x8; without it the forced 0x4
    // wins over the advertised 0x2F.
    const struct {
        uint8_t negotiate;
        uint32_t advertised, forced, speed;
    } cases[] = {
        {1, 0x0C, 0xFFFF, 0x8}, {1, 0x01, 0x8, 0x1}, {0, 0x2F, 0x4, 0x4}, {0, 0x20, 0x20, 0x20}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.speed);
        VEK_LINK_SETTINGS settings = {32, c.negotiate, c.advertised, 3, c.forced, 0xFFFF, 0, {}};
        (void)VekResetLink(bench.Handle, &settings, nullptr);
        EXPECT_EQ(settings.LoopbackMode, 0u);
        EXPECT_EQ(SettledState(bench.Handle).LinkSpeedDuplex, c.speed);

        // A PHY that was reset has to be set up again, so the same speed afterwards shows that a
        // link reset without settings applies the adapter's own.
        ASSERT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
        (void)VekResetLink(bench.Handle, nullptr, nullptr);
        EXPECT_EQ(SettledState(bench.Handle).LinkSpeedDuplex, c.speed);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 16) & 0x80, 0) << "smart speed";
        _VekK30xLinkSettingsFromSharedCode(bench.Hw(), &settings);
        EXPECT_EQ(settings.AutoNegAdvertisedSpeedDuplex, c.advertised);
    }
}

// Nothing else has identified the PHY of an adapter that is not open for traffic.
TEST(K30xLink, TheFirstResetReachesThePhy) {
    for (const VEK_MAC_TYPE index : {K30X_K303, K30X_K361, K30X_QXV8, K30X_K366, K30X_K461}) {
        SCOPED_TRACE(index);
        K30X_OPEN_BENCH bench(K30xDeviceOf(index), "",
                              VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH | VEK_INIT_EXCLUSIVE);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        // Only 100 Mb/s in full duplex is offered, so that speed below shows that the settings got
        // as far as the PHY.
        VEK_LINK_SETTINGS settings = {32, 1, VEK_SPEED_100M, 0, 0xFFFF, 0xFFFF, 0, {}};
        // The link may still be negotiating, which gives VEK_NO_LINK; VEK_INVALID_HANDLE would
        // mean that the settings were not applied.
        EXPECT_NE(VekResetLink(bench.Handle, &settings, nullptr), VEK_INVALID_HANDLE);
        EXPECT_EQ(SettledState(bench.Handle).LinkSpeedDuplex, VEK_SPEED_100M);

        // Now without a start: the PHY reset is the first call that needs to know the PHY.
        ASSERT_EQ(bench.Open(VEK_INIT_SHADOW_RAM | VEK_INIT_FLASH), VEK_SUCCESS);
        EXPECT_EQ(VekResetPhy(bench.Handle), VEK_SUCCESS);
    }
}

TEST(K30xLink, ARefusedLoopbackLeavesTheModeBeforeIt) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K361_T1);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(SettledState(bench.Handle).LinkEstablished, 1);
    // The modes in force before: unused, none, and the loopback of the MAC, which must still show
    // as 1 in the last check.
    for (const uint32_t before : {0xFFFFu, 0u, 1u}) {
        SCOPED_TRACE(before);
        VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
        settings.LoopbackMode = before;
        (void)VekResetLink(bench.Handle, &settings, nullptr);
        for (const uint32_t refused : {3, 9}) {
            settings.LoopbackMode = refused;
            EXPECT_NE(VekResetLink(bench.Handle, &settings, nullptr), VEK_SUCCESS);
            // The adapter keeps the very value it had, 0xFFFF included, and the reset without
            // settings after this loop works from it.
            EXPECT_EQ(bench.Handle->LinkSettings.LoopbackMode, before);
        }
        (void)VekResetLink(bench.Handle, nullptr, nullptr);
        const VEK_LINK_STATE state = SettledState(bench.Handle);
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.LoopbackMode, before == 1 ? 1 : 0u);
    }
}

TEST(K30xLink, AResetWaitsForTheLinkIfAsked) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K305_T1);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    // The first round returns while the negotiation runs, hence VEK_NO_LINK; the second stays
    // until the link is up.
    for (const uint8_t waits : {0, 1}) {
        VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
        settings.AutoNegAdvertisedSpeedDuplex = waits ? 0x0F : 0x2F;
        settings.WaitForLink = waits;
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, nullptr),
                  waits ? VEK_SUCCESS : VEK_NO_LINK);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 16) & 0x60, 0x60) << "the crossover";
        _VekK30xLinkSettingsFromSharedCode(bench.Hw(), &settings);
        EXPECT_EQ(settings.WaitForLink, waits);
    }
}

TEST(K30xLink, AModuleThatIsPluggedInLaterIsSeenAfterAReset) {
    const struct {
        uint16_t device;
        const char* settings;
        uint8_t compliance;
        uint32_t media;
    } cases[] = {
        {VEK_DEVICE_K366_F1, "link=sgmii", 0x01, VEK_MEDIA_SERDES},
        {VEK_DEVICE_K330_F1, "link=sgmii", 0x01, VEK_MEDIA_SERDES},
        {VEK_DEVICE_K475_F1, "link=sgmii", 0x02, VEK_MEDIA_SERDES},
        {VEK_DEVICE_K330_G1, "link=serdes", 0x08, VEK_MEDIA_COPPER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device);
        K30X_BENCH bench(c.device, c.settings);
        MACHINE_I2C_MEMORIES& cage = DovraModelModule(bench.Device);
        // Takes the module out and leaves an empty cage behind, before the adapter is opened for
        // the first time.
        const MACHINE_I2C_MEMORIES module = std::exchange(cage, {});
        ASSERT_EQ(bench.Open(), VEK_SUCCESS);
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_NE(VekGetMediaType(bench.Handle), c.media);

        cage = module;
        cage[MACHINE_I2C_MODULE][6] = c.compliance;
        // The module is noticed by this reset, which also renews the advertised speeds: 0x2F on
        // copper, 0x20 on SerDes.
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        for (int looks = 0; looks < 2; ++looks) SettledState(bench.Handle);
        const VEK_LINK_STATE state = SettledState(bench.Handle);
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.MediaType, c.media);
        EXPECT_EQ(bench.Handle->LinkSettings.AutoNegAdvertisedSpeedDuplex,
                  c.media == VEK_MEDIA_COPPER ? 0x2Fu : 0x20);
    }
}

TEST(K30xLink, ACopperPortHasItAgainAfterATurnAsSerdes) {
    for (const uint16_t device :
         {VEK_DEVICE_K330_T1, VEK_DEVICE_K475_T1, VEK_DEVICE_K476_T1, VEK_DEVICE_K461_T1}) {
        SCOPED_TRACE(testing::Message() << std::hex << device);
        K30X_OPEN_BENCH bench(device);
        const uint32_t copper = VekGetLinkMode(bench.Handle);
        for (const uint32_t mode : {uint32_t{VEK_LINK_MODE_SERDES}, copper}) {
            ASSERT_EQ(VekSetLinkMode(bench.Handle, mode), VEK_SUCCESS);
            // A mode that was set needs the link set up again, so each of the two gets its own
            // reset.
            ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        }
        const VEK_LINK_STATE state = SettledState(bench.Handle);
        EXPECT_EQ(state.LinkEstablished, 1);
        EXPECT_EQ(state.MediaType, VEK_MEDIA_COPPER);
    }
}

// A request that fails in the middle of a link set-up must not leave lasting damage: one
// undisturbed reset brings back the link, the link mode and the registers of both units. The last
// case fails on the way into a PHY loopback instead of a plain set-up.
TEST(K30xLink, NoLostRequestTakesItForGood) {
    const struct {
        uint16_t device;
        uint32_t mode;
    } cases[] = {{VEK_DEVICE_K361_S1, VEK_LOOPBACK_NONE},
                 {VEK_DEVICE_K330_S1, VEK_LOOPBACK_NONE},
                 {VEK_DEVICE_K461_G1, VEK_LOOPBACK_PHY}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.device);
        K30X_OPEN_BENCH bench(c.device, "", kTrafficFlags, kDriverMode);
        ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
        const uint32_t kind = bench.Register(0x18) & 0xC0'0000;
        ASSERT_EQ(VekSetTransmitUnit(bench.Handle, 1), VEK_SUCCESS);
        const uint32_t receiver = bench.Register(0x100);
        const uint32_t transmitter = bench.Register(0x400);
        ASSERT_NE(receiver, 0u);
        // Requests fail only between Arm and Disarm. The status of that reset is dropped, since it
        // depends on which request was hit; the second reset runs undisturbed.
        FailEachStep({.Event = MACHINE_REQUEST, .Stride = 7, .StrideFrom = 30}, [&](auto& step) {
            VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
            settings.LoopbackMode = c.mode;
            step.Arm();
            (void)VekResetLink(bench.Handle, &settings, nullptr);
            step.Disarm();
            settings.LoopbackMode = VEK_LOOPBACK_NONE;
            (void)VekResetLink(bench.Handle, &settings, nullptr);
            EXPECT_EQ(SettledState(bench.Handle).LinkEstablished, 1);
            EXPECT_EQ(bench.Register(0x18) & 0xC0'0000, kind);
            EXPECT_EQ(bench.Register(0x100), receiver);
            EXPECT_EQ(bench.Register(0x400), transmitter);
        });
    }
}

TEST(K30xLink, ItsLossIsNoticedOnce) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K330_T1);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(SettledState(bench.Handle).LinkEstablished, 1);
    DovraModelSetCopperPartner(bench.Device, {.Present = false});
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 1);
    EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), 0);
    VEK_LINK_STATE state = {};
    EXPECT_EQ(VekResetLink(bench.Handle, nullptr, &state), VEK_NO_LINK);
    // The state is filled in even though the call returns an error; without a link the speed reads
    // 0xFFFF.
    EXPECT_EQ(state.LinkSpeedDuplex, 0xFFFFu);
}

TEST(K30xLink, AMacThatNamesNoLoopbackLeavesTheRememberedOne) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
    _VekK30xInterface(bench.Handle)->LoopbackMode = 4;
    // Only the field 0xC0 counts: 0x40 names the loopback of the MAC, 0xC0 that of the
    // transceiver, and 0x80 is neither, so the remembered 4 is given.
    for (const auto& [control, mode] : {std::pair{0x40, 1u}, {0xC0, 3u}, {0x80, 4u}}) {
        bench.Set(0x100, control);
        EXPECT_EQ(SettledState(bench.Handle).LoopbackMode, mode);
    }
}

TEST(K30xLink, TheOverrideIsThePauseTimeOfTheNextSetUp) {
    K30X_OPEN_BENCH bench(VEK_DEVICE_K366_T1);
    // Only stored at first; the start brings its low 16 bits into the register that is read below.
    ASSERT_EQ(VekSetLinkSettingsOverride(bench.Handle, 0x5'1234), VEK_SUCCESS);
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    uint32_t value = 0;
    ASSERT_EQ(VekGetAutoNegotiationAdvertisement(bench.Handle, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0x1234u);
}

TEST(K30xLed, IsSwitchedBeforeAnyStart) {
    const struct {
        uint16_t device;
        // On and off differ in the lowest bit of one byte, 0x0E against 0x0F, and the device
        // decides which byte: the top one for the K300, the second lowest for the QXV9, the lowest
        // for the last entry.
        uint32_t on, off;
    } cases[] = {
        {VEK_DEVICE_K300_T1, 0x0E0F'0306, 0x0F0F'0306},
        {VEK_DEVICE_QXV9_T1, 0x000F'0E06, 0x000F'0F06},
        {VEK_DEVICE_K366_T1, 0x0E0F'0306, 0x0F0F'0306},
        {VEK_DEVICE_K366_F1, 0x0007'030E, 0x0007'030F},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        for (const VEK_INIT_FLAGS flags : {VEK_INIT_FLAGS{0}, kTrafficFlags}) {
            K30X_OPEN_BENCH bench(c.device, "", flags);
            bench.Set(0xE00, 0x0007'0306);
            // Ends switched on, because the check after the start expects that value.
            for (const uint8_t on : {1, 0, 1}) {
                EXPECT_EQ(VekSetLed(bench.Handle, on), VEK_SUCCESS);
                EXPECT_EQ(bench.Register(0xE00), on ? c.on : c.off);
            }
            if (flags != 0) continue;
            EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
            EXPECT_EQ(bench.Register(0xE00), c.on) << "opened so, it is started without a reset";
        }
    }
}

TEST(K30xLed, IsInvertedOnAK364AndSwitchedOnOthers) {
    for (const VEK_MAC_TYPE index : {K30X_K364, K30X_K366}) {
        K30X_OPEN_BENCH bench(K30xDeviceOf(index));
        // A K366 puts one of these two into the register, 0x0E for on and 0x0F for off. A K364
        // does not use them: it sets 0x40 in each of the three low bytes, 0x0706 becoming
        // 0x40'4746, and switching off brings 0x0706 back.
        bench.Hw()->mac.ledctl_mode1 = 0x0F;
        bench.Hw()->mac.ledctl_mode2 = 0x0E;
        bench.Set(0xE00, 0x0706);
        EXPECT_EQ(VekSetLed(bench.Handle, 1), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0xE00), index == K30X_K364 ? 0x40'4746u : 0x0E);
        EXPECT_EQ(VekSetLed(bench.Handle, 0), VEK_SUCCESS);
        EXPECT_EQ(bench.Register(0xE00), index == K30X_K364 ? 0x0706u : 0x0F);
    }
}

}  // namespace
