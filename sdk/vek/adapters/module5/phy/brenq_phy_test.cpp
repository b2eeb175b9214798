/*
 * Checks PHY register access over MDIO, PHY ownership, LED blinking and sideband registers against
 * a modelled adapter. A test opens a bench on the second function, calls the library through its
 * handle and compares the outcome with the model's registers or with the logged writes. Logs are
 * cleared or taken after the opening where its own writes would disturb the comparison. Several
 * tests repeat an operation while one access after another fails, and accept a reported failure
 * but no wrong value or port.
 */
#include "module5/phy/brenq_phy.h"

#include <algorithm>

#include "module5/hardware/brenq_mdio.h"
#include "module5/phy/brenq_phy_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"

namespace {

using VALUES = std::vector<uint32_t>;

constexpr uint32_t kMdioCommand = 0x88190;  // of port 1, whose PHY has address 13

TEST(BrenqPhy, TheOpeningFindsThePhyOfEachDevice) {
    struct {
        const char* settings;
        uint32_t address, id, sfp_type;
    } const cases[] = {
        {"device=0x1586", 13, BRENQ_MODEL_COPPER_PHY_ID, 0},
        {"device=0x1589", 13, BRENQ_MODEL_COPPER_PHY_ID, 0},
        {"device=0x37D1", 13, BRENQ_MODEL_CLAUSE_22_PHY_ID, 0},
        {"device=0x37D2", 13, BRENQ_MODEL_COPPER_PHY_ID, 0},
        {"device=0x158B", 13, BRENQ_MODEL_QLX_PHY_ID, 3},
        {"device=0x1580", 0, 0, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_PHY_BENCH bench(c.settings);
        EXPECT_EQ(bench.Handle->ExternalPhyInfoValid, c.id != 0);
        EXPECT_EQ(_VekBrenqInterface(bench.Handle)->ExternalPhyId, c.id);
        uint16_t high_word = 7;
        EXPECT_EQ(VekGetPhyIdHighWord(bench.Handle, &high_word), VEK_SUCCESS);
        EXPECT_EQ(high_word, c.id != 0 ? c.id >> 16 : 0xFFFF);  // an empty bus reads all ones
        EXPECT_EQ(VekGetPhyAddress(bench.Handle), c.address);
        EXPECT_EQ(VekGetSfpType(bench.Handle), c.sfp_type);
        EXPECT_EQ(VekGetPortNumber(bench.Handle), 1u);
    }
}

// An opening that loses an access may fail. If it reports success, port, function number and PHY
// address must still be those of the second function, not values that a lost answer left behind.
TEST(BrenqPhy, NoLostAccessAtTheOpeningMakesItAnotherPort) {
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_REQUEST}) {
        // The plain bench is used because BRENQ_PHY_BENCH opens the adapter in its constructor,
        // while here the opening itself has to run inside each step.
        BRENQ_BENCH bench(kCopperAdapter, kDriverMode);
        bench.Device = MachineDevice("0:3:0.1");
        bench.ExpectLeftovers = event == MACHINE_REQUEST;
        FailEachStep({event}, [&](FAILING_STEP& step) {
            step.Arm();
            const VEK_STATUS status = bench.Open();
            // Disarmed before the checks, so that the accesses they make are not the ones to fail.
            step.Disarm();
            if (status == VEK_SUCCESS) {
                EXPECT_EQ(VekGetPortNumber(bench.Handle), 1u);
                EXPECT_EQ(_VekBrenqHw(bench.Handle)->port, 1);
                EXPECT_EQ(_VekBrenqHw(bench.Handle)->pf_number, 1);
                EXPECT_EQ(VekGetPhyAddress(bench.Handle), 13u);
            }
            bench.Close();
        });
    }
}

TEST(BrenqPhy, MdioPortMode2SetsUpThePinsInPlaceOfAPhy) {
    BRENQ_BENCH bench(kCopperAdapter);
    BrenqModelSwitches(bench.Device).ExtraCapabilities = {{.Id = 0x63, .Number = 1, .Logical = 2}};
    // These two bits are there before the opening and must outlive it: 0x3 with 0xE0 added gives
    // the 0xE3 expected below.
    ModelSetRegister(bench.Device, 0x881B8, 0x3);
    ASSERT_EQ(bench.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x881AC), 0xE0u);
    EXPECT_EQ(ModelRegister(bench.Device, 0x881B8), 0xE3u);
    EXPECT_FALSE(bench.Handle->ExternalPhyInfoValid);
    EXPECT_EQ(VekGetPhyAddress(bench.Handle), 12u);  // with an empty table, the hardware's
    VEK_LINK_STATE state{};
    EXPECT_EQ(VekGetLinkState(bench.Handle, &state), VEK_SUCCESS);
}

// In 0xC1A10009 the low 16 bits hold register 9, bits 20:16 device 1 and bits 25:21 PHY address
// 13. Clause 45 sends an address frame before each data frame, so one write and one read make four
// frames. Clause 22 carries the register number in bits 20:16 and needs one frame for each access:
// 0x55A90000 writes register 9 of PHY 13.
TEST(BrenqPhy, SendsTheFramesOfItsClause) {
    struct {
        const char* settings;
        VALUES frames;
    } const cases[] = {
        {kCopperAdapter, {0xC1A10009, 0xC5A10000, 0xC1A10009, 0xCDA10000}},
        {"device=0x37D1", {0x55A90000, 0x59A90000}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        BRENQ_PHY_BENCH bench(c.settings);
        MachineClearLog();
        uint16_t value = 0;
        EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 9, 0xBEEF), VEK_SUCCESS);
        EXPECT_EQ(bench.Phy(1, 9), 0xBEEF);
        // Changed behind the library's back, so the read has to fetch the value from the PHY and
        // cannot pass by returning what was written.
        bench.Phy(1, 9) = 0x1234;
        EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 9, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 0x1234);
        EXPECT_EQ(LoggedWritesTo(kMdioCommand), c.frames);
    }
}

TEST(BrenqPhy, NoLostReadIsWrittenBack) {
    BRENQ_PHY_BENCH bench(kCopperAdapter, kDriverMode);
    const auto reset_and_blink = [&] {
        // Each run starts from the same control value, which keeps its writes comparable with the
        // usual ones.
        bench.Phy(1, 0) = 0x2040;
        (void)VekResetPhy(bench.Handle);
        (void)VekBlinkAdapterLeds(bench.Handle, 5, 0);
        return BrenqModelTakePhyWrites(bench.Device);
    };
    // The writes of an undisturbed run are the yardstick for the runs with a lost access.
    const PHY_WRITES usual = reset_and_blink();
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_REQUEST}) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            // A run that lost its restoring write would leave another LED mode behind for the next
            // step.
            bench.Phy(30, 0xC431) = 0xE3;
            step.Arm();
            for (const MACHINE_PHY_WRITE& row : reset_and_blink()) {
                // The row is counted among the usual writes. A disturbed run may therefore leave
                // writes out, but a register value made from a lost read would be a row that the
                // usual run does not have.
                EXPECT_EQ(std::ranges::count(usual, row), 1) << row.Register << " " << row.Value;
            }
        });
    }
}

TEST(BrenqPhy, RefusesWhatItCannotAddress) {
    struct {
        const char* what;
        uint32_t type, device, reg;
        VEK_STATUS status;
    } const cases[] = {
        {"clause 22 has 32 registers", 18, 1, 32, VEK_INVALID_PHY_REGISTER},
        {"clause 45 has 32 devices", 19, 32, 0, VEK_INVALID_PHY_REGISTER},
        {"and 65,536 registers", 19, 1, 0x10000, VEK_INVALID_PHY_REGISTER},
        {"a type of neither clause", 12, 1, 0, VEK_NOT_SUPPORTED_IN_MODE},
    };
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    MachineClearLog();
    for (const auto& c : cases) {
        // Setting the type by hand lets one bench reach the limits of both clauses and the case of
        // neither.
        _VekBrenqInterface(bench.Handle)->ExternalPhyType = c.type;
        EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, c.device, c.reg, 1), c.status) << c.what;
    }
    // The refusal has to come before the first frame, so the command register stays unwritten.
    EXPECT_EQ(LoggedWritesTo(kMdioCommand), VALUES{});
}

TEST(BrenqPhy, ABusThatStaysBusyFailsAfterTenMilliseconds) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    // Bit 30 starts a frame and stays set while it runs; held at 1, it makes the frame look
    // unfinished for ever.
    ModelForceBits(bench.Device, kMdioCommand, 1u << 30, 1u << 30);
    uint16_t value = 7;
    const uint64_t time = MillisecondsOf([&] {
        EXPECT_EQ(VekReadPhyRegister16Ex(bench.Handle, 4, 0, &value), VEK_INVALID_PHY_REGISTER);
    });
    EXPECT_TRUE(time == 10 || time == 11) << time;
    // The failed read must leave the caller's variable alone.
    EXPECT_EQ(value, 7);
    uint32_t id = 7;
    // Both ID calls report success even on the stuck bus. The full ID leaves its output untouched,
    // while the high word becomes 0, unlike the 0xFFFF of an empty bus.
    EXPECT_EQ(VekGetPhyId(bench.Handle, &id), VEK_SUCCESS);
    EXPECT_EQ(id, 7u);
    EXPECT_EQ(VekGetPhyIdHighWord(bench.Handle, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0);
}

TEST(BrenqPhy, AnAddressSelectsAnotherPortsPhy) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    EXPECT_EQ(VekSetPhyAddress(bench.Handle, 15), VEK_SUCCESS);
    EXPECT_EQ(VekSetPhyAddress(bench.Handle, 12), VEK_SUCCESS);
    EXPECT_EQ(VekSetPhyAddress(bench.Handle, 16), VEK_INVALID_PARAMETER);
    // The refused 16 must not replace the 12 that was accepted before it.
    EXPECT_EQ(VekGetPhyAddress(bench.Handle), 12u);
    EXPECT_EQ(VekWritePhyRegister16Ex(bench.Handle, 30, 0x100, 5), VEK_SUCCESS);
    // Address 12 is the PHY of the first function, so the value has to arrive there and not in the
    // bench's own PHY.
    EXPECT_EQ(BrenqModelPhyRegister(MachineDevice("0:3:0.0"), 30, 0x100), 5);
    EXPECT_EQ(bench.Phy(30, 0x100), 0);
}

TEST(BrenqPhy, OwnershipIsTheFlashAndLinkManagementOrNeither) {
    BRENQ_PHY_BENCH bench;
    ASSERT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 2u);
    EXPECT_EQ(BrenqModelLink(bench.Device).PhyDebugFlags, 0x30);
    // The release meets a broken answer to the command that hands link management back. It must
    // still succeed and leave nothing taken.
    BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
    ASSERT_EQ(VekReleasePhyFlashOwnership(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(bench.FirmwareIsInCharge());

    BrenqModelAnswer(bench.Device, 0x0622, BRENQ_MODEL_BROKEN, 1);
    // An acquisition that gets the flash but not link management has to return the flash before it
    // fails.
    EXPECT_EQ(VekAcquirePhyFlashOwnership(bench.Handle), VEK_ADMINQ_COMMAND_FAILED);
    EXPECT_TRUE(bench.FirmwareIsInCharge());
}

TEST(BrenqLeds, BlinksThePinsOfItsOwnPortAndRestoresThem) {
    constexpr uint32_t kOwnLed = 0x88100 + 4 * 25;
    constexpr uint32_t kOtherPortsLed = 0x88100 + 4 * 23;
    constexpr uint32_t kOwnOtherPin = 0x88100 + 4 * 3;
    constexpr uint32_t kOn = 0x1F081, kOff = 0x81, kOriginal = 0x1081;
    BRENQ_PHY_BENCH bench;
    ModelSetRegister(bench.Device, kOwnOtherPin, 0x101);
    MachineClearLog();
    // One second in steps of 300 ms takes four whole steps, as three cover only 900 ms; hence 1200
    // ms.
    EXPECT_EQ(MillisecondsOf([&] { (void)VekBlinkPortLeds(bench.Handle, 1, 300); }), 1200u);
    EXPECT_EQ(LoggedWritesTo(kOwnLed), (VALUES{kOn, kOff, kOn, kOff, kOn, kOriginal}));
    EXPECT_EQ(LoggedWritesTo(kOtherPortsLed), VALUES{});
    EXPECT_EQ(LoggedWritesTo(kOwnOtherPin), VALUES{});

    MachineClearLog();
    // With an interval of 0 the LED is lit once and restored, whatever number of seconds is asked
    // for.
    EXPECT_EQ(VekBlinkAdapterLeds(bench.Handle, 5, 0), VEK_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(kOwnLed), (VALUES{kOn, kOriginal}));
}

TEST(BrenqLeds, BlinksForMoreMillisecondsThanFitInto32Bits) {
    for (const char* settings : {"", kCopperAdapter}) {
        BRENQ_PHY_BENCH bench(settings);
        // 4,294,968 seconds are 4,294,968,000 ms, 704 more than 32 bits can count, so a 32-bit
        // product would end the blinking after 704 ms. The long interval keeps the loop to about
        // 1074 steps. The two settings cover the pins and the copper PHY.
        EXPECT_GE(
            MillisecondsOf([&] { (void)VekBlinkPortLeds(bench.Handle, 4'294'968, 4'000'000); }),
            4'294'968'000u);
    }
}

TEST(BrenqLeds, BlinksTheLedThatACopperPhyUses) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    const auto blink = [&] { return VekBlinkAdapterLeds(bench.Handle, 1, 500); };
    EXPECT_EQ(blink(), VEK_SUCCESS);
    EXPECT_EQ(
        BrenqModelTakePhyWrites(bench.Device),
        (PHY_WRITES{{30, 0xC431, 0}, {30, 0xC431, 0x100}, {30, 0xC431, 0}, {30, 0xC431, 0xE3}}));

    // The exchange both looks at the LED register and puts 0xE3 back, so each stalled run starts
    // from the same mode.
    uint32_t not_restored = 0;
    bench.StallEachFrame(
        blink, [&] { not_restored += std::exchange(bench.Phy(30, 0xC431), 0xE3) != 0xE3; });
    EXPECT_EQ(not_restored, 2u);  // the frames of the restoring write itself

    // With this value in the LED register the blink must give up before its first write. The
    // writes recorded by the stalled runs are thrown away first.
    bench.Phy(30, 0xC431) = 0x0F;
    BrenqModelTakePhyWrites(bench.Device);
    EXPECT_EQ(blink(), VEK_TIMEOUT);
    EXPECT_EQ(BrenqModelTakePhyWrites(bench.Device), PHY_WRITES{});
}

TEST(BrenqLeds, SetsACopperPhysLedAndGivesItsModeBack) {
    BRENQ_PHY_BENCH bench(kCopperAdapter);
    brenq_hw* hw = _VekBrenqHw(bench.Handle);
    uint16_t led = 0;
    uint16_t mode = 0;
    ASSERT_EQ(brenq_get_phy_led(hw, &led, &mode), 0);
    EXPECT_EQ(brenq_set_phy_led(hw, true, led, mode), 0);
    EXPECT_EQ(bench.Phy(30, 0xC431), 0x100);
    EXPECT_EQ(brenq_set_phy_led(hw, false, led, mode | BRENQ_PHY_LED_APPLY_MODE), 0);
    EXPECT_EQ(bench.Phy(30, 0xC431), 0xE3);

    // A clause 45 access takes two frames, so the eighth is the data frame of the fourth access.
    // The call itself must put 0xE3 back before it reports the time-out.
    BrenqModelStallMdioFrame(bench.Device, 8);  // the write that lights it
    EXPECT_EQ(brenq_set_phy_led(hw, true, led, 0), BRENQ_POLL_TIMEOUT);
    EXPECT_EQ(bench.Phy(30, 0xC431), 0xE3);
}

TEST(BrenqSideband, ReachesTheRegistersOfItsPort) {
    BRENQ_PHY_BENCH bench(kIntegratedAdapter);
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0xFFFF, 5, 0xCAFE0001), VEK_SUCCESS);
    EXPECT_EQ(BrenqModelSidebandRegister(bench.Device, 5, 0xFFFF), 0xCAFE0001);
    BrenqModelSidebandRegister(bench.Device, 2, 0x10) = 77;
    uint32_t value = 0;
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0x10, 2, &value), VEK_SUCCESS);

    // Registers end at 0xFFFF and devices at 7. What lies beyond is refused as a parameter, while
    // device 7 passes that check and fails in the access.
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0x10000, 2, &value), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0, 8, 0), VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0, 7, &value), VEK_MVRX_ACCESS_FAILED);
    EXPECT_EQ(VekWriteSbMvrxRegister(bench.Handle, 0, 7, 0), VEK_MVRX_ACCESS_FAILED);
    // With bit 31 held at 1 the interface looks busy: no command may be written, and the 77 read
    // earlier must stay in the variable.
    ModelForceBits(bench.Device, 0xBE708, 1u << 31, 1u << 31);
    MachineClearLog();
    EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0, 2, &value), VEK_MVRX_ACCESS_FAILED);
    EXPECT_EQ(LoggedWritesTo(0xBE708), VALUES{});
    EXPECT_EQ(value, 77u);
}

TEST(BrenqSideband, NoLostAccessGivesAnotherValue) {
    BRENQ_PHY_BENCH bench(kIntegratedAdapter, kDriverMode);
    BrenqModelSidebandRegister(bench.Device, 2, 0x10) = 77;
    for (const MACHINE_EVENT event : {MACHINE_READ, MACHINE_REQUEST}) {
        FailEachStep({event}, [&](FAILING_STEP& step) {
            uint32_t value = 0;
            // Reading a neighbouring register first replaces what the interface still holds, so a
            // 77 left over from an earlier step cannot pass for a fresh answer.
            EXPECT_EQ(VekReadSbMvrxRegister(bench.Handle, 0x11, 2, &value), VEK_SUCCESS);
            step.Arm();
            const VEK_STATUS status = VekReadSbMvrxRegister(bench.Handle, 0x10, 2, &value);
            EXPECT_TRUE(value == 77 || status != VEK_SUCCESS);
        });
    }
}

}  // namespace
