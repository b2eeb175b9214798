/*
 * Drives the loopbacks of a port against a model of the hardware. Most tests go in through
 * VekResetLink with one changed setting, so they cover the path from the link settings through the
 * private area down to the registers; a few call the set, clear or revert functions directly to
 * watch one step alone. The outcome is judged by what the driver reports, by frames sent and
 * received on the same handle, and by the model's registers, sideband and PHY. The failure tests
 * arm one fault, make the change, lift the fault and look at what is left; some then repeat the
 * call.
 */
#include "module3/link/lorvex_loopback.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/models/lorvex/embedded_model.h"
#include "machine/models/lorvex/phy_model.h"
#include "machine/parts/wire.h"
#include "module3/lorvex_adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "module3/traffic/lorvex_traffic_fixture.h"
#include "testing/computer_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint16_t kKrBoard = 0x71C0;
constexpr uint16_t kV345AKrBoard = 0x7200;  // its sideband is the firmware's
constexpr uint16_t kKx4Board = 0x71C1;
constexpr uint16_t kTnxBoard = 0x7086;
constexpr uint16_t kValidationBoard = 0xF304;

// Starts from the handle's current settings, so that only the loopback differs and a speed that a
// test put into LinkSettings is carried along.
VEK_STATUS SetLoopback(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VEK_LINK_SETTINGS settings = handle->LinkSettings;
    settings.LoopbackMode = mode;
    return VekResetLink(handle, &settings, nullptr);
}

VEK_LINK_STATE StateOf(VEK_ADAPTER_HANDLE handle) {
    VEK_LINK_STATE state = {};
    EXPECT_EQ(VekGetLinkState(handle, &state), VEK_SUCCESS);
    return state;
}

// If the read fails without storing anything, the caller compares 0xEE, so a failed read does not
// pass for a register that holds zero.
uint8_t Analog(VEK_ADAPTER_HANDLE handle, uint32_t bus, uint32_t reg) {
    uint8_t value = 0xEE;
    EXPECT_EQ(VekReadI2CBlock(handle, bus, reg, &value), VEK_SUCCESS);
    return value;
}

// The modes of a port are set one after the other with no stop at none between them, so the second
// also proves that the first is reverted on the way. With {1, 3} the port goes from 1 straight to
// 3 and only then to none.
TEST(LorvexLoopback, EachOneThatAPortHasComesAndGoes) {
    const struct {
        uint16_t device;
        std::vector<uint32_t> modes;
    } cases[] = {
        {kLorvexV128, {1, 3}},  {kLorvexV129, {1, 3}},  {kTnxBoard, {1, 2}}, {kLorvexV344, {1, 2}},
        {kLorvexV345, {1, 2}},  {kLorvexV345X, {1, 2}}, {kKrBoard, {1, 3}},  {kKx4Board, {1, 3}},
        {kLorvexV345A, {1, 2}}, {0x7200, {1, 3}},
    };
    for (const auto& c : cases) {
        for (const char* place : {"0:3:0.0", "0:3:0.1"}) {
            LORVEX_ADAPTER_BENCH bench(c.device);
            // Has to be chosen before Open; each device id is tried as function 0 and as function
            // 1 of the same slot.
            bench.Device = RequireDevice(place);
            ASSERT_EQ(bench.Open(), VEK_SUCCESS);
            StartTraffic(bench.Handle);
            LorvexEnableUnits(bench.Handle);
            for (const uint32_t mode : c.modes) {
                SCOPED_TRACE(LorvexLine(place, c.device) + std::to_string(mode));
                ASSERT_EQ(SetLoopback(bench.Handle, mode), VEK_SUCCESS);
                EXPECT_EQ(StateOf(bench.Handle).LoopbackMode, mode);
                EXPECT_EQ(_VekLorvexInterface(bench.Handle)->LoopbackMode, mode);
                // An unused setting must leave the active loopback alone. The frames are sent only
                // after this call, so they would not come back if it had ended the loopback.
                EXPECT_EQ(SetLoopback(bench.Handle, VEK_LINK_SETTING_UNUSED), VEK_SUCCESS);
                ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
            }
            SCOPED_TRACE(LorvexLine(place, c.device));
            ASSERT_EQ(SetLoopback(bench.Handle, VEK_LOOPBACK_NONE), VEK_SUCCESS);
            const VEK_LINK_STATE state = StateOf(bench.Handle);
            EXPECT_EQ(state.LoopbackMode, VEK_LOOPBACK_NONE);
            EXPECT_EQ(state.LinkSpeedDuplex, VEK_SPEED_10G);
            ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
            // An empty frame means that nothing arrived: with the loopback gone, the port no
            // longer hears itself.
            EXPECT_EQ(ReceiveTestFrame(bench.Handle), TEST_FRAME{});
            // Each change may take hardware semaphores; one still held here would have been left
            // behind by one of the calls above.
            EXPECT_EQ(LorvexModelHeldLocks(bench.Device), 0u);
        }
    }
}

// The reported mode is not asked for here. Frames that return, and then one that does not, are the
// whole evidence that the loopback came and went.
TEST(LorvexLoopback, OneThatACopperPortCannotShowEndsToo) {
    for (const auto& [device, mode] : {std::pair{kTnxBoard, 3u}, {kValidationBoard, 2u}}) {
        LORVEX_OPEN_BENCH bench(device);
        StartTraffic(bench.Handle);
        LorvexEnableUnits(bench.Handle);
        ASSERT_EQ(SetLoopback(bench.Handle, mode), VEK_SUCCESS) << device;
        ExpectFramesTravel(bench.Handle, bench.Handle, {.Frames = 3});
        ASSERT_EQ(SetLoopback(bench.Handle, VEK_LOOPBACK_NONE), VEK_SUCCESS);
        ASSERT_EQ(SendTestFrame(bench.Handle, TestFrame(60)), VEK_SUCCESS);
        EXPECT_EQ(ReceiveTestFrame(bench.Handle), TEST_FRAME{}) << device;
    }
}

// The settings are not touched between the loopback and the reset, so it is the adapter reset
// itself that has to end it.
TEST(LorvexLoopback, AResetEndsOneThatTheHardwareWouldKeep) {
    for (const auto& [device, mode] : {std::pair{kLorvexV129, 3u}, {kKrBoard, 3u}}) {
        LORVEX_OPEN_BENCH bench(device);
        ASSERT_EQ(SetLoopback(bench.Handle, mode), VEK_SUCCESS);
        ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(StateOf(bench.Handle).LoopbackMode, VEK_LOOPBACK_NONE) << device;
    }
}

// Covers modes that a port lacks, a mode number beyond the known ones, and a PHY id given by
// setting. With that id even the MAC loopback is refused, while none still succeeds. Mode 4 is
// accepted with nothing connected.
TEST(LorvexLoopback, OneThatAPortLacksIsRefusedButAPlugNeedsNoSetting) {
    const struct {
        uint16_t device;
        const char* settings;
        uint32_t mode;
        VEK_STATUS status;
    } cases[] = {
        {kLorvexV129, "", 2, VEK_NOT_IMPLEMENTED},
        {kLorvexV344, "", 3, VEK_NOT_IMPLEMENTED},
        {kLorvexV344, "", 5, VEK_NOT_IMPLEMENTED},
        {kLorvexV344, "phy=0x12345670", 1, VEK_NOT_IMPLEMENTED},
        {kLorvexV344, "phy=0x12345670", 0, VEK_SUCCESS},
        {kLorvexV345A, "", 4, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        LORVEX_OPEN_BENCH bench(c.device, kTrafficFlags, c.settings);
        EXPECT_EQ(SetLoopback(bench.Handle, c.mode), c.status) << c.device << " " << c.mode;
        // A refused mode must not stick: a plain link reset afterwards succeeds and the private
        // area says none. The same holds after the accepted mode 4.
        EXPECT_EQ(VekResetLink(bench.Handle, nullptr, nullptr), VEK_SUCCESS);
        EXPECT_EQ(_VekLorvexInterface(bench.Handle)->LoopbackMode, VEK_LOOPBACK_NONE);
    }
}

TEST(LorvexLoopback, WithoutTheSemaphoreTheAnalogCoreIsNotTouched) {
    LORVEX_OPEN_BENCH bench;
    // 8u << 5 is 0x100; holding that bit at one makes the semaphore look taken by another owner,
    // so each attempt to get it fails.
    ModelForceBits(bench.Device, 0x10160, 8u << 5, 8u << 5);
    // Cleared once the port is open, so that the writes counted below come only from the refused
    // calls and not from the start of the adapter.
    MachineClearLog();
    const VEK_STATUS refused = _VekLorvexPassOn(LORVEX_FAIL_SEMAPHORE);
    EXPECT_EQ(SetLoopback(bench.Handle, 3), refused);
    EXPECT_EQ(_VekLorvexSetTransceiverLoopback(bench.Handle), refused);
    EXPECT_EQ(_VekLorvexClearExternalLoopback(bench.Handle), refused);
    EXPECT_EQ(VekWriteI2CBlock(bench.Handle, 4, 0x86, 2), refused);
    EXPECT_EQ(LoggedWritesTo(0x14F00), std::vector<uint32_t>{});
    // Lifted before the bench goes out of scope, so that closing the adapter does not meet the
    // blocked semaphore.
    ModelForceBits(bench.Device, 0x10160, 0, 0);
}

TEST(LorvexLoopback, TheMacLoopbackOfTheV128ForcesItsSpeedAndSilencesTheLanes) {
    for (const auto& [speed, control] : {std::pair{0x20u, 0x1001u}, {0x80u, 0x3001u}}) {
        LORVEX_OPEN_BENCH bench(kLorvexV128);
        // Must come before SetLoopback, which copies these settings. Speed 0x20 has to end as
        // 0x1001 in the control register and 0x80 as 0x3001.
        bench.Handle->LinkSettings.ForcedSpeedDuplex = speed;
        // Written with bus 99 and read back below with bus 0: on this MAC both reach the same
        // register.
        ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 99, 12, 0x05), VEK_SUCCESS);
        EXPECT_GE(MillisecondsOf([&] { EXPECT_EQ(SetLoopback(bench.Handle, 1), VEK_SUCCESS); }),
                  150u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x42A0), control);
        // The upper four bits switch the lanes off and the lower four are kept: 0x05 | 0xF0 is
        // 0xF5. Going on to mode 3 reverts the MAC loopback first, which brings 0x05 back.
        EXPECT_EQ(Analog(bench.Handle, 0, 12), 0xF5);
        ASSERT_EQ(SetLoopback(bench.Handle, 3), VEK_SUCCESS);
        EXPECT_EQ(Analog(bench.Handle, 0, 12), 0x05);
        EXPECT_EQ(Analog(bench.Handle, 0, 0x24), 0x01);
    }
}

TEST(LorvexLoopback, TheInternalPhysGetTheirSequences) {
    {
        LORVEX_OPEN_BENCH bench(kKrBoard);
        const auto registers = [&] {
            std::vector<uint32_t> values;
            for (const uint32_t address : {0x420C, 0x4B00, 0x4E08, 0x4100, 0x4010, 0x4C18}) {
                values.push_back(LorvexModelSideband(bench.Device, address));
            }
            return values;
        };
        // Setting clears bit 29 and replaces the 0x300 by 0x400, so 0x2005'0301 becomes 0x5'0401.
        // Clearing sets bit 29 again and empties that field, giving 0x2005'0001; the earlier 0x300
        // does not return. The bits 0x5'0001 stay throughout.
        LorvexModelSetSideband(bench.Device, 0x420C, 0x2005'0301);
        const uint32_t restarts = LorvexModelInternalPhyRestarts(bench.Device);
        ASSERT_EQ(_VekLorvexSetTransceiverLoopback(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(registers(), (std::vector<uint32_t>{0x5'0401, 4, 0x2'0000, 0x600, 0x800, 0x40}));
        ASSERT_EQ(_VekLorvexClearTransceiverLoopback(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(registers(), (std::vector<uint32_t>{0x2005'0001, 0, 0, 0, 0, 0}));
        // One restart of the internal PHY for the set and one for the clear.
        EXPECT_EQ(LorvexModelInternalPhyRestarts(bench.Device), restarts + 2);
    }
    LORVEX_OPEN_BENCH bench(kKx4Board);
    // The same pattern in another register: bit 29 goes off and 0x400 gives way to 0xB00, then bit
    // 29 returns and bits 8 to 11 are zero. The 0x3'0000 is kept.
    LorvexModelSetSideband(bench.Device, 0x4C, 0x2003'0400, 2);
    ASSERT_EQ(_VekLorvexSetTransceiverLoopback(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelSideband(bench.Device, 0x4C, 2), 0x3'0B00u);
    ASSERT_EQ(_VekLorvexClearTransceiverLoopback(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(LorvexModelSideband(bench.Device, 0x4C, 2), 0x2003'0000u);
}

TEST(LorvexLoopback, AFailedSidebandAccessLeavesTheInternalPhyAsItWas) {
    // Fails the first access, then the second, and so on. met starts at 1 only to enter the loop;
    // it ends with the first round in which neither call got as far as the failing access, so it
    // needs no fixed number of accesses.
    for (uint32_t access = 1, met = 1; met != 0; ++access) {
        SCOPED_TRACE(access);
        LORVEX_OPEN_BENCH bench(kKrBoard);
        const auto registers = [&] {
            std::vector<uint32_t> values;
            for (const uint32_t address : {0x420C, 0x4B00, 0x4E08, 0x4100, 0x4010, 0x4C18}) {
                values.push_back(LorvexModelSideband(bench.Device, address));
            }
            return values;
        };
        for (const uint32_t address : {0x4B00, 0x4E08, 0x4100, 0x4010, 0x4C18}) {
            // A foreign bit in each register, which both calls have to carry through; the last
            // check of the round finds it in all five.
            LorvexModelSetSideband(bench.Device, address, 0x1);
        }
        met = 0;
        for (const auto change :
             {_VekLorvexSetTransceiverLoopback, _VekLorvexClearTransceiverLoopback}) {
            const std::vector<uint32_t> before = registers();
            (void)LorvexModelFailSidebandAccess(bench.Device, access);
            const VEK_STATUS status = change(bench.Handle);
            // Disarms the fault and tells whether it was met. The status must agree with that, so
            // a failure can neither be swallowed nor invented.
            const bool failed = LorvexModelFailSidebandAccess(bench.Device, 0);
            EXPECT_EQ(status != VEK_SUCCESS, failed);
            met += failed;
            if (failed) {
                // Writes made before the failing access must have been undone, otherwise the
                // registers would be left between the two states.
                EXPECT_EQ(registers(), before);
                EXPECT_EQ(change(bench.Handle), VEK_SUCCESS);
            }
            EXPECT_NE(registers(), before);
        }
        EXPECT_EQ(registers(), (std::vector<uint32_t>{0x2005'0000, 1, 1, 1, 1, 1}));
    }
}

TEST(LorvexLoopback, ALostRequestClearsNoOtherBitsOfTheInternalPhy) {
    for (const uint16_t device : {kKrBoard, kV345AKrBoard}) {
        SCOPED_TRACE(device);
        LORVEX_OPEN_BENCH bench(device, 0, "", kDriverMode);
        // These bits lie outside those that the loopback changes, so they must survive any lost
        // request.
        constexpr uint32_t kOtherBits = 0x0A00'0001;
        FailEachStep({MACHINE_REQUEST}, [&](FAILING_STEP& step) {
            LorvexModelSetSideband(bench.Device, 0x420C, kOtherBits);
            step.Arm();
            const VEK_STATUS status = _VekLorvexSetTransceiverLoopback(bench.Handle);
            step.Disarm();
            const uint32_t found = LorvexModelSideband(bench.Device, 0x420C);
            EXPECT_EQ(found & kOtherBits, kOtherBits);
            // If the register is unchanged, the call must have said that it failed; success with
            // nothing written would be a false report.
            EXPECT_TRUE(found != kOtherBits || status != VEK_SUCCESS);
        });
    }
}

// Ending a loopback has to succeed and bring the link up whichever single access is lost. The
// bench is built inside the step, so each lost access meets a freshly opened port, and the fault
// is armed only for the way back to none.
TEST(LorvexLoopback, ALostAccessKeepsNoPortFromItsLinkAndClearsNoOtherBits) {
    const struct {
        MACHINE_EVENT event;
        const char* more;
        uint32_t mode;
    } cases[] = {{MACHINE_REQUEST, kDriverMode, VEK_LOOPBACK_MAC},
                 {MACHINE_READ, "", LORVEX_LOOPBACK_TRANSCEIVER},
                 {MACHINE_READ, "", VEK_LOOPBACK_EXTERNAL}};
    for (const auto& c : cases) {
        FailEachStep({c.event}, [&](FAILING_STEP& step) {
            LORVEX_OPEN_BENCH bench(kLorvexV129, 0, "", c.more);
            LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::SR);
            // Values set before the loopback goes on, here and in the analog core below; both must
            // read the same after the lost access.
            ModelSetRegister(bench.Device, 0x4240, 0x404);
            ASSERT_EQ(VekWriteI2CBlock(bench.Handle, 4, 0x86, 0x58), VEK_SUCCESS);
            ASSERT_EQ(SetLoopback(bench.Handle, c.mode), VEK_SUCCESS);
            step.Arm();
            EXPECT_EQ(SetLoopback(bench.Handle, VEK_LOOPBACK_NONE), VEK_SUCCESS);
            step.Disarm();
            const VEK_LINK_STATE state = StateOf(bench.Handle);
            EXPECT_EQ(state.LoopbackMode, VEK_LOOPBACK_NONE);
            EXPECT_EQ(state.LinkEstablished, 1);
            EXPECT_EQ(ModelRegister(bench.Device, 0x42A0), 0x7000u);
            EXPECT_EQ(ModelRegister(bench.Device, 0x4240), 0x404u);
            EXPECT_EQ(Analog(bench.Handle, 4, 0x86), 0x58);
        });
    }
}

TEST(LorvexLoopback, OpticsAreTunedForAPlugAndBack) {
    LORVEX_ADAPTER_BENCH bench;
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::SR);
    ASSERT_EQ(bench.Open(), VEK_SUCCESS);
    const auto samples = [&] {
        return std::vector{Analog(bench.Handle, 4, 130), Analog(bench.Handle, 7, 35),
                           Analog(bench.Handle, 7, 59), Analog(bench.Handle, 13, 29),
                           Analog(bench.Handle, 13, 35)};
    };
    ASSERT_EQ(SetLoopback(bench.Handle, 4), VEK_SUCCESS);
    EXPECT_EQ(StateOf(bench.Handle).LoopbackMode, 4u);
    // The last four samples gain 128 once the loopback ends, as in 32 to 160 and 8 to 136, while
    // the first goes from 252 to 24.
    EXPECT_EQ(samples(), (std::vector<uint8_t>{252, 32, 32, 8, 24}));
    ASSERT_EQ(SetLoopback(bench.Handle, 0), VEK_SUCCESS);
    EXPECT_EQ(samples(), (std::vector<uint8_t>{24, 160, 160, 136, 152}));

    // Changed with the adapter still open; the next external loopback is checked by a register
    // that is not among the five samples.
    LorvexModelPlugModule(bench.Device, LORVEX_MODEL_MODULE::PASSIVE_CABLE);
    ASSERT_EQ(SetLoopback(bench.Handle, 4), VEK_SUCCESS);
    EXPECT_EQ(Analog(bench.Handle, 7, 3), 192);
}

// The PHY gains just its loopback bits, 0x2040 | 0x4000 = 0x6040 or 0x1010 | 0x803 = 0x1813, and
// the MAC gains bit 0 of 0x4330. Both return to the exact earlier values.
TEST(LorvexLoopback, ACopperPhyIsSwitchedWithTheMacAndNothingElseChanges) {
    const struct {
        uint16_t device;
        uint32_t place;
        uint16_t others, looped;
    } cases[] = {
        {kLorvexV344, MachinePhyPlace(3, 0), 0x2040, 0x6040},
        {kLorvexV345, MachinePhyPlace(30, 0xC47A), 0x1010, 0x1813},
    };
    for (const auto& c : cases) {
        LORVEX_OPEN_BENCH bench(c.device);
        // A reference into the model, so the later checks see what the driver wrote last.
        uint16_t& phy = LorvexModelPhy(bench.Device).Registers[c.place];
        phy = c.others;
        ModelSetRegister(bench.Device, 0x4330, 0x7'0000);
        ASSERT_EQ(SetLoopback(bench.Handle, VEK_LOOPBACK_PHY), VEK_SUCCESS);
        EXPECT_EQ(phy, c.looped);
        EXPECT_EQ(ModelRegister(bench.Device, 0x4330), 0x7'0001u);
        ASSERT_EQ(SetLoopback(bench.Handle, VEK_LOOPBACK_NONE), VEK_SUCCESS);
        EXPECT_EQ(phy, c.others);
        EXPECT_EQ(ModelRegister(bench.Device, 0x4330), 0x7'0000u);
    }
}

TEST(LorvexLoopback, AFailedPhyAccessIsToldAndChangesNoOtherBit) {
    const struct {
        uint16_t device;
        uint32_t mode, place;
        uint16_t others, loopback;
    } cases[] = {
        {kLorvexV344, VEK_LOOPBACK_PHY, MachinePhyPlace(3, 0), 0x2040, 0x4000},
        {kLorvexV345, VEK_LOOPBACK_PHY, MachinePhyPlace(30, 0xC47A), 0x1010, 0x803},
        {kLorvexV345, VEK_LOOPBACK_EXTERNAL, MachinePhyPlace(1, 0xE400), 0x0022, 0x8000},
    };
    for (const auto& c : cases) {
        // Each cycle number is tried for both the set and the clear; numbers beyond the last cycle
        // of a call simply leave it undisturbed.
        for (uint32_t cycle = 1; cycle < 24; ++cycle) {
            SCOPED_TRACE(testing::Message() << c.device << " " << c.mode << " " << cycle);
            LORVEX_OPEN_BENCH bench(c.device);
            ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
            uint16_t& phy = LorvexModelPhy(bench.Device).Registers[c.place];
            const uint16_t& tuning =
                LorvexModelPhy(bench.Device).Registers[MachinePhyPlace(3, 0xC485)];
            phy = c.others;
            for (const uint32_t mode : {c.mode, uint32_t{VEK_LOOPBACK_NONE}}) {
                const uint16_t wanted = c.others | (mode == c.mode ? c.loopback : 0);
                LorvexModelFailMdioCycle(bench.Device, cycle);
                const VEK_STATUS status = SetLoopback(bench.Handle, mode);
                LorvexModelFailMdioCycle(bench.Device, 0);
                // Setting the loopback bits on both sides takes them out of the comparison. It
                // holds even after a failure, when those bits may be in either state.
                EXPECT_EQ(phy | c.loopback, c.others | c.loopback);
                if (status == VEK_SUCCESS) {
                    // A failed cycle may be made good within the call, but success may be reported
                    // only if the register really has the wanted value.
                    EXPECT_EQ(phy, wanted);
                }
                ASSERT_EQ(SetLoopback(bench.Handle, mode), VEK_SUCCESS);
                EXPECT_EQ(phy, wanted);
                // The external loopback also tunes a second register to 20; it has to be 0 again
                // after none, and is not used for the PHY loopback.
                EXPECT_EQ(tuning, mode == VEK_LOOPBACK_EXTERNAL ? 20 : 0);
            }
        }
    }
}

TEST(LorvexLoopback, ACopperPhyIsToldOfThePlug) {
    LORVEX_OPEN_BENCH bench(kLorvexV345);
    ASSERT_EQ(VekResetAdapter(bench.Handle), VEK_SUCCESS);
    // Wires the port to itself, which is what the plug does.
    MachineConnect(bench.Device, bench.Device);
    MACHINE_MDIO_PHY& phy = LorvexModelPhy(bench.Device);
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    phy.Writes.clear();
    ASSERT_EQ(SetLoopback(bench.Handle, 4), VEK_SUCCESS);
    EXPECT_EQ(StateOf(bench.Handle).LoopbackMode, 4u);
    // Called directly, so that the 2000 ms are those of the revert alone, without a link reset
    // around it.
    EXPECT_EQ(MillisecondsOf([&] { (void)_VekLorvexRevertLoopbackMode(bench.Handle, 4); }), 2000u);
    // The revert undoes the two writes in reverse order: first the tuning, then the bit in 0xE400.
    EXPECT_EQ(phy.Writes,
              (std::vector<MACHINE_PHY_WRITE>{
                  {1, 0xE400, 0x8000}, {3, 0xC485, 20}, {3, 0xC485, 0}, {1, 0xE400, 0}}));
    EXPECT_TRUE(trace.Has("External loopback mode  established.\n"));
    EXPECT_TRUE(trace.Has("PHY state  moved to autonegotiation.\n"));
}

}  // namespace
