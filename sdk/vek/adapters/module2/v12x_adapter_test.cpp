/*
 * Drives a simulated first-generation 10 GbE adapter through opening, start, register access and
 * link set-up, and compares the outcome with fixed values. A test builds a V12X_BENCH, which opens
 * the adapter unless its flags are 0, makes the library's calls, and then looks at the model's
 * registers or the log of accesses. The log is cleared right before the step it should show, or it
 * would hold earlier accesses too. Tests of failures run their body again and again under
 * FailEachStep, and arm the step after the set-up that has to succeed.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "machine/model.h"
#include "module2/v12x_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

// Two groups of five at equal spacing, the second 0x4F0 above the first. A start after a stop has
// to write each of them exactly once.
constexpr uint32_t kRingRegisters[] = {0x118, 0x11C, 0x120, 0x128, 0x130,
                                       0x608, 0x60C, 0x610, 0x618, 0x620};

// The bench gets flags 0 so that the configuration byte can be set before the opening. In the
// first case 0x1E becomes 0x2E: the upper digit rises from 1 to 2 and the lower stays, so the
// dword at 0xE4 reads 0x002E0007. In the second case 0x3F is kept, as a higher limit must not be
// lowered. The empty log shows that opening writes no register of the MAC.
TEST(V12xOpening, RaisesTheTransferLimitsAndLeavesTheMacAlone) {
    for (const auto& [before, after] : {std::pair{0x1Eu, 0x2Eu}, {0x3Fu, 0x3Fu}}) {
        V12X_BENCH bench("", 0);
        MachinePokeConfig(bench.Device, 0xE6, 1, before);
        MachineClearLog();
        ASSERT_EQ(bench.Open(kTrafficFlags), VEK_SUCCESS);
        EXPECT_EQ(MachinePeekConfig(bench.Device, 0xE4, 4), after << 16 | 7);
        EXPECT_TRUE(LoggedWrites().empty());
        EXPECT_EQ(bench.Handle->PciXMode, 1);
        EXPECT_EQ(bench.Handle->MaxFrameSize, 16384u);
    }
}

// The status of the opening is dropped, because the rule tested holds either way: after Close
// nothing may be left, whether the opening failed, got over the loss or never met it.
TEST(V12xOpening, LeavesNothingWhateverFails) {
    for (const MACHINE_EVENT event : {MACHINE_ALLOCATION, MACHINE_REQUEST}) {
        V12X_BENCH bench("", 0);
        FailEachStep({.Event = event, .Last = 60}, [&](FAILING_STEP& step) {
            step.Arm();
            (void)bench.Open(VEK_INIT_TRANSMIT_RECEIVE | VEK_INIT_PCI_COMMAND);
            // Disarmed before Close, so that the failure can hit the opening alone and not the
            // clean-up.
            step.Disarm();
            bench.Close();
            EXPECT_EQ(bench.Leftovers(), "");
        });
    }
}

// Follows one adapter through a first start, a stop and second start, a start while running, and
// two resets. The log is cleared between the stages, so their order matters: each stage relies on
// the state the one before has left.
TEST(V12xStart, BringsTheMacUpInOrderAndOnlyOnce) {
    V12X_BENCH bench;
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    // Of the long tables just the two ends are watched, such as 0x200 and 0x3FC, which keeps the
    // order readable; the counts further down cover what lies between. A w is a write and an r a
    // read.
    EXPECT_EQ(LoggedOrder({0x0,   0x8,   0x10,  0x20,  0x100, 0x108, 0x110,  0x118,
                           0x130, 0x180, 0x188, 0x194, 0x200, 0x3FC, 0x400,  0x5FC,
                           0x600, 0x608, 0x620, 0x640, 0x720, 0x758, 0x2000, 0x21D8}),
              "w0 r0 w8 w188 w194 r10 w200 w3FC w400 w5FC r2000 r21D8 r0 w0 w108 w110 r720 r10 "
              "w118 w130 w608 w620 w600 r100 w100 r0 w0 w20");
    // The values stand in the order of the writes, not of the registers listed. Register 0x0
    // appears three times, and its last write, 0x03F40090, differs from the one before by bit 0x10
    // alone. That bit comes after the rings and both control registers, 0x600 and 0x100, have been
    // written.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x0, 0x8, 0x20, 0x100, 0x120, 0x130, 0x600, 0x610}).Dwords(),
              (std::vector<uint32_t>{0x07F4'0000, 0x2000, 0x03F4'0080, 1024, 63, 1024, 5,
                                     0x0403'8018, 0x03F4'0090, 0xFFFF'0000}));
    EXPECT_EQ(ModelRegister(bench.Device, 0x184), 0x8000'0003u);
    // A word of the EEPROM takes 21 reads of its pins, and all words are read around the resets.
    std::vector<uint64_t> reads(2 * 64 * 21 + 1, 0x18);
    // One pass over the EEPROM is 64 * 21 = 1344 reads of 0x18, so index 1344 is the single read
    // of 0x0 between the two passes. Two more reads of 0x0 follow the second pass.
    reads[64 * 21] = 0x0;
    reads.insert(reads.end(), {0x0, 0x0});
    EXPECT_EQ(LOG_VIEW().Reads().At({0x0, 0x18}).Places(), reads);
    // Counts the accesses from `first` to `last`, both ends included.
    const auto count_within = [](const LOG_VIEW& view, uint64_t first, uint64_t last) {
        return std::ranges::count_if(view.Places(),
                                     [&](uint64_t at) { return at >= first && at <= last; });
    };
    // Dwords from 0x200 to 0x5FC make 0x3FC / 4 + 1 = 256 places.
    EXPECT_EQ(count_within(LOG_VIEW().Writes(), 0x200, 0x5FC), 256);
    // With 8 bytes from one counter to the next, 0x2000 to 0x21D8 makes 0x1D8 / 8 + 1 = 60 places.
    EXPECT_EQ(count_within(LOG_VIEW().Reads(), 0x2000, 0x21D8), 60);

    // After a stop, the next start programs the rings again but leaves out the hardware set-up, of
    // which the write to 0x8 was a part. A start without a stop before it writes nothing.
    ASSERT_EQ(VekStopAdapter(bench.Handle), VEK_SUCCESS);
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LoggedOrder({0x8}), "");
    for (const uint32_t reg : kRingRegisters) EXPECT_EQ(LoggedWritesTo(reg).size(), 1u);
    MachineClearLog();
    ASSERT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_TRUE(LoggedWrites().empty()) << "the running rings stay";

    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    // The register takes the first four bytes of the address with the lowest first: 0x60565402 is
    // 02 54 56 60.
    EXPECT_EQ(LoggedWritesTo(0x180), std::vector<uint32_t>{0x6056'5402})
        << "the address is known now";
    EXPECT_EQ(V12xModelOptics(bench.Device).Writes,
              (std::vector<MACHINE_PHY_WRITE>{{1, 0, 0x8000}}));
    const uint8_t address[] = {2, 1, 2, 3, 4, 5};
    // The checksum has to be renewed before the reset, which reads the EEPROM again and would
    // refuse it otherwise. The bytes 2, 1, 2, 3 then show up as 0x03020102.
    ASSERT_EQ(VekWriteMacAddressToEeprom(bench.Handle, 0, address), VEK_SUCCESS);
    ASSERT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0x180), 0x0302'0102u);
}

// Each case spoils one word, expects the start to fail with its own message, and puts the word
// back. The start must then work on the same handle, so a failed one may leave nothing behind that
// blocks the next. `address` is the status of reading the MAC address meanwhile: a multicast
// address is still readable, though no start accepts it.
TEST(V12xStart, FailsOnABadEepromAndWorksWhenThatIsMended) {
    struct {
        const char* message;
        uint32_t word;
        uint16_t value;
        bool checksum;
        VEK_STATUS address;
    } const cases[] = {
        {"Checksum invalid", 20, 1, false, VEK_EEPROM_READ_FAILED},
        {"Signature invalid", 10, 0x8000, true, VEK_EEPROM_READ_FAILED},
        {"MAC address is multicast", 0, 0x0001, true, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        V12X_BENCH bench;
        uint16_t old = 0;
        ASSERT_EQ(VekReadEeprom16(bench.Handle, c.word, &old), VEK_SUCCESS);
        ASSERT_EQ(VekWriteEeprom16(bench.Handle, c.word, c.value), VEK_SUCCESS);
        // Sets the word once more with a checksum that fits, or the checksum test would fail first
        // and hide the check this case is for.
        if (c.checksum) V12xModelSetWord(bench.Device, c.word, c.value);
        {
            const TRACE_RECORDER trace(VEK_TRACE_START);
            EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_ADAPTER_INITIALIZATION_FAILED);
            EXPECT_TRUE(trace.Has(c.message));
        }
        // A good start writes 5 here, so 0 shows that the failure came before that step.
        EXPECT_EQ(ModelRegister(bench.Device, 0x600), 0u);
        uint8_t address[6];
        EXPECT_EQ(VekReadAdapterMacAddress(bench.Handle, address), c.address);
        V12xModelSetWord(bench.Device, c.word, old);
        EXPECT_EQ(VekStartAdapter(bench.Handle), VEK_SUCCESS);
    }
}

// The adapter is opened before the step is armed, so the failure falls into the start. The start
// has to report it, and the traffic set up afterwards must get working rings: 70 frames have to
// pass through the loopback.
TEST(V12xStart, AfterAFailedAllocationTheNextOneHasItsRings) {
    V12X_BENCH bench;
    FailEachStep({.Event = MACHINE_ALLOCATION, .Stride = 3, .StrideFrom = 5},
                 [&](FAILING_STEP& step) {
                     ASSERT_EQ(bench.Open(), VEK_SUCCESS);
                     step.Arm();
                     step.ExpectReported(VekStartAdapter(bench.Handle) == VEK_SUCCESS);
                     StartTrafficInLoopback(bench.Handle, 1);
                     SwitchV12xUnitsOn(bench.Handle);
                     ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 70});
                 });
}

// 0x1FFFC is the last offset with four bytes behind it, so 0x1FFFD is refused on either way. The
// value written is the method's number, which differs between the rounds, so a value left from the
// first cannot pass for the second. Method 1 logs no write in region 0 and method 2 logs one,
// hence `method - 1`.
TEST(V12xRegisters, AreReachedByMemoryOrPortsUpToTheLastWholeOne) {
    V12X_BENCH bench;
    for (const uint32_t method : {1, 2}) {
        ASSERT_EQ(VekSetRegisterAccessMethod(bench.Handle, method, 2), VEK_SUCCESS);
        MachineClearLog();
        uint32_t value = 0;
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x1FFFC, method), VEK_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().In(0).Rows.size(), method - 1);
        EXPECT_EQ(ModelRegister(bench.Device, 0x1FFFC), method);
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0x1FFFC, &value), VEK_SUCCESS);
        EXPECT_EQ(value, method);
        EXPECT_EQ(VekReadMacRegister32(bench.Handle, 0x1FFFD, &value), VEK_INVALID_MAC_REGISTER);
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x1FFFD, 0), VEK_INVALID_MAC_REGISTER);
    }
}

// The first write leaves the address port at 0x138. If the next address were lost and the data
// sent all the same, 0x138 would change from 1 to 2.
TEST(V12xRegisters, ALostPortWriteIsReportedAndReachesNoOtherRegister) {
    V12X_BENCH bench("", kTrafficFlags | VEK_INIT_REGISTERS_BY_PORTS);
    const uint32_t steps = FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0x138, 1), VEK_SUCCESS);
        step.Arm();
        step.ExpectReported(VekWriteMacRegister32(bench.Handle, 0x628, 2) == VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x138), 1u);
    });
    // One request for the address and one for the data.
    EXPECT_EQ(steps, 2u);
}

TEST(V12xRegisters, SwitchLedInterruptsAndTheOpticsDevice) {
    V12X_BENCH bench;
    // The LED is lit by a cleared bit: on gives 0, off gives 0x40000.
    EXPECT_EQ(bench.Handle->Table.SetLed(bench.Handle, 1), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0), 0u);
    EXPECT_EQ(bench.Handle->Table.SetLed(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(ModelRegister(bench.Device, 0), 0x4'0000u);
    // The 2 in the middle has to leave the mask as the 1 before it set it; the 0 then clears it.
    for (const auto& [value, mask] : {std::pair{1, ~0u}, {2, ~0u}, {0, 0u}}) {
        EXPECT_EQ(VekSetInterrupts(bench.Handle, value), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x90), mask);
    }

    EXPECT_EQ(VekSetMediaType(bench.Handle, 3), VEK_SUCCESS);
    // The refused 2 must not replace the selected device 3, where the next write is expected to
    // land.
    EXPECT_EQ(VekSetMediaType(bench.Handle, 2), VEK_INVALID_PARAMETER);
    uint16_t value = 0;
    EXPECT_EQ(VekWritePhyRegister16(bench.Handle, 0x8123, 0xBEEF), VEK_SUCCESS);
    EXPECT_EQ(V12xModelOptics(bench.Device).Registers[MachinePhyPlace(3, 0x8123)], 0xBEEF);
    EXPECT_EQ(VekReadPhyRegister16(bench.Handle, 0x8123, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0xBEEF);
    EXPECT_EQ(VekReadPhyRegister16Ex(bench.Handle, 1, 0x803A, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 'T') << "of the optics' vendor";
}

// Register 0 starts with the loopback bit 0x20 set, so a case shows whether loopback was cleared
// or left. Flow control 1 adds 0x08000000, 2 adds 0x10000000 and 3 adds both; the pause time is
// written for 2 and 3. Mode 5 leaves the register at 0x20 and is answered before flow control is
// set up.
TEST(V12xLink, TakesLoopbackOrFlowControl) {
    struct {
        const char* what;
        uint32_t mode;
        uint32_t flow;
        bool plugged;
        VEK_STATUS status;
        uint32_t control;
        uint32_t pause;
    } const cases[] = {
        {"no loopback", 0, 3, true, VEK_SUCCESS, 0x1800'0000, 0x1234},
        {"left as it is", 0xFFFF, 1, true, VEK_SUCCESS, 0x0800'0020, 0},
        {"the module's own number for that", 0xFF, 2, true, VEK_SUCCESS, 0x1000'0020, 0x1234},
        {"a loopback leaves flow control alone", 1, 3, true, VEK_SUCCESS, 0x20, 0},
        {"unknown flow control", 0, 7, true, VEK_SUCCESS, 0, 0},
        {"unknown loopback", 5, 0, true, VEK_INVALID_HANDLE, 0x20, 0},
        {"no link", 0, 0, false, VEK_NO_LINK, 0x80, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        V12X_BENCH bench;
        ModelSetRegister(bench.Device, 0, 0x20);
        V12xModelPlugCable(bench.Device, c.plugged);
        // The pause time has 16 bits, so 0x71234 arrives as 0x1234.
        EXPECT_EQ(VekSetLinkSettingsOverride(bench.Handle, 0x7'1234), VEK_SUCCESS);
        VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
        settings.LoopbackMode = c.mode;
        settings.AutoNegAdvertisedFlowControl = c.flow;
        VEK_LINK_STATE state = {};
        EXPECT_EQ(VekResetLink(bench.Handle, &settings, &state), c.status);
        EXPECT_EQ(ModelRegister(bench.Device, 0), c.control);
        EXPECT_EQ(ModelRegister(bench.Device, 0x640), c.pause);
        EXPECT_EQ(state.LinkSpeedDuplex, c.plugged ? 0x80u : 0xFFFFu);
        EXPECT_EQ(VekGetLinkSettings(bench.Handle, &settings), VEK_SUCCESS);
        EXPECT_EQ(settings.LoopbackMode, c.control >> 5 & 1);
        EXPECT_EQ(VekHasLinkStatusChanged(bench.Handle), !c.plugged);
    }
}

// Bit 0x10 stands for the bits that neither call owns and must survive whichever access is lost.
// When both calls succeed, mode 0 turns 0x40030 into 0x08000010: loopback and LED bits cleared,
// flow control added. Mode 1 turns 0x40010 into 0x30, without flow control.
TEST(V12xLink, ALostAccessIsReportedAndChangesNoOtherBit) {
    V12X_BENCH bench(std::string("\n") + kDriverMode, VEK_INIT_SHADOW_RAM);
    for (const uint32_t mode : {0, 1}) {
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            ModelSetRegister(bench.Device, 0, mode == 0 ? 0x4'0030 : 0x4'0010);
            VEK_LINK_SETTINGS settings = bench.Handle->LinkSettings;
            settings.LoopbackMode = mode;
            settings.AutoNegAdvertisedFlowControl = 1;
            step.Arm();
            VEK_STATUS status = VekResetLink(bench.Handle, &settings, nullptr);
            // Keeps the earlier failure, so that a working LED call cannot cover up a failed reset
            // of the link.
            status = VekFirstFailure(status, VekSetLed(bench.Handle, 1));
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            const uint32_t control = ModelRegister(bench.Device, 0);
            EXPECT_NE(control & 0x10, 0u);
            if (status != VEK_SUCCESS) return;
            EXPECT_EQ(control, mode == 0 ? 0x0800'0010u : 0x30u);
        });
    }
}

}  // namespace
