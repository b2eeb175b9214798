/*
 * Runs the diagnostics against a simulated adapter and checks the status they return and the state
 * they leave behind. A bench creates the device for one device ID. The test then bends the model,
 * by setting a register, forcing some of its bits, failing a command or replacing a function
 * pointer, and calls the diagnostic. Forced bits and replaced functions stay in force on their
 * bench, so the order of steps within a test matters, and several loops build a new bench for each
 * case.
 */
#include <gtest/gtest.h>

#include <functional>

#include "adapter.h"
#include "machine/models/dovra/dovra_model.h"
#include "machine/models/dovra/phy_model.h"
#include "machine/parts/frame.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

// What TULM_PHY_REGISTER_TEST_FAILED becomes through _TulmMakeStatus.
constexpr VEK_STATUS kPhyFailed{0xC86B8011};

TEST(K30xHealth, ThePhyPowersDownAndComesBack) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
    EXPECT_EQ(bench.Run(TULM_TEST_PHY_POWER_DOWN), VEK_SUCCESS);
    // The forced low half of register 0x20 reaches the diagnostic as the vendor ID. With 0x0141
    // the first check passes and the second, which wants 0 from a PHY without power, fails. With 0
    // the first check fails already.
    for (const uint32_t answer : {0x0141, 0}) {  // also while it is off; never
        ModelForceBits(bench.Device, 0x20, 0xFFFF, answer);
        EXPECT_EQ(bench.Run(TULM_TEST_PHY_POWER_DOWN), kPhyFailed);
    }
    ModelForceBits(bench.Device, 0x20, 0, 0);
    // The run before this one ended ahead of its power-down, so the PHY is awake and the first
    // check passes. The reset then no longer ends the power-down, and the last check reads 0.
    bench.Handle->Table.ResetAdapter = [](auto) { return VEK_SUCCESS; };  // it stays off
    EXPECT_EQ(bench.Run(TULM_TEST_PHY_POWER_DOWN), kPhyFailed);
}

TEST(K30xHealth, OnlyAPulledCableCountsAsDisconnected) {
    for (const bool pulled : {true, false}) {
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, true), VEK_SUCCESS);
        // Pulls the cable, or leaves it in, between the call that prepares and the one that
        // judges.
        DovraModelSetCopperPartner(bench.Device, {.Present = !pulled});
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, false), pulled ? VEK_SUCCESS : kPhyFailed);
        // Energy detect is on again after the check, whether it passed or failed.
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 0, 16) & 0x300, 0x300);
        // Bit 4 is now set before energy detect is switched on, so the first half of the check
        // fails even with the cable out.
        DovraModelSetPhyRegister(bench.Device, 0, 17, 0x10);  // says so at any time
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, false), kPhyFailed);
        // Preparing needs a link, and a cable that was pulled above is still out.
        EXPECT_EQ(TulmTestLinkDisconnect(bench.Adapter, true), pulled ? VEK_NO_LINK : VEK_SUCCESS);
    }
}

TEST(K30xHealth, AlarmsComeAndGoAtTheirTemperatures) {
    // samples counts the degrees visited. From 90 up to 121 and down to 99 makes 32 + 22 = 54;
    // from 0x105, which is -5, it is 127 + 22 = 149. Without the middle alarm the walk runs from
    // 90 to 117 but samples only up to 116, which makes 27. A high alarm that is stuck on fails at
    // the first sample, and an overheated adapter is not walked at all.
    const struct {
        const char* what;
        uint32_t reading, stuck_mask, stuck_bits;
        VEK_STATUS status;
        size_t samples;
    } cases[] = {
        {"just cool enough", 90, 0, 0, VEK_SUCCESS, 54},
        {"below zero", 0x105, 0, 0, VEK_SUCCESS, 149},
        {"overheated", 91, 0, 0, TULM_ADAPTER_OVERHEATED, 0},
        {"the middle alarm never comes", 90, 2, 0, TULM_WRONG_ALARM, 27},
        {"the high alarm is always on", 90, 1, 1, TULM_WRONG_ALARM, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
        ModelSetRegister(bench.Device, 0x8100, c.reading);
        ModelForceBits(bench.Device, 0x8110, c.stuck_mask, c.stuck_bits);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(TulmTestOverheatingAlarms(bench.Adapter), c.status);
        EXPECT_EQ(trace.Count("Thermal state"), c.samples);
        // Bit 31 switches the forced temperature on; it must be off after failures too.
        EXPECT_EQ(ModelRegister(bench.Device, 0x811C) >> 31, 0u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x8104), 100u);  // each as before
        EXPECT_EQ(ModelRegister(bench.Device, 0x810C), 110u);
    }
}

// With the semaphore refused, the reading still decides the status: 91 is overheated, while 90
// ends as a wrong alarm.
TEST(K30xHealth, WithoutTheSemaphoreTheTemperatureIsOnlyRead) {
    for (const uint32_t degrees : {90, 91}) {
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
        ModelSetRegister(bench.Device, 0x8100, degrees);
        DovraModelFirmwareHoldsSemaphore(bench.Device, true);
        EXPECT_EQ(TulmTestOverheatingAlarms(bench.Adapter),
                  degrees > 90 ? TULM_ADAPTER_OVERHEATED : TULM_WRONG_ALARM);
        // Neither a test threshold nor a forced temperature may have been written.
        EXPECT_EQ(ModelRegister(bench.Device, 0x8104), 100u);
        EXPECT_EQ(ModelRegister(bench.Device, 0x811C), 0u);
    }
}

TEST(K30xHealth, CoalescingMustMoveItsCounter) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K461_T1);
    EXPECT_EQ(bench.Run(TULM_TEST_DMAC), VEK_SUCCESS);
    // The diagnostic transmits through this pointer, so a stub sets the result without traffic.
    // The timeout must come back unchanged.
    bench.Adapter->Functions.TestTransmit = [](auto...) { return VEK_TRANSMIT_TIMEOUT; };
    EXPECT_EQ(bench.Adapter->Functions.TestDmac(bench.Adapter), VEK_TRANSMIT_TIMEOUT);
    bench.Adapter->Functions.TestTransmit = [](auto...) { return VEK_SUCCESS; };
    // The transmit now succeeds while the counter is held at 0, which leaves the counter as the
    // one reason to fail.
    ModelForceBits(bench.Device, 0x3F1C, UINT32_MAX, 0);
    EXPECT_EQ(bench.Run(TULM_TEST_DMAC), VEK_STATUS{0xC86B8024});
}

TEST(K30xHealth, MailComesBackWhereThereIsAMailbox) {
    // Of these two devices only the K366 gives the word back. The node of the virtual function can
    // be null because the diagnostic does not use it.
    for (const uint16_t id : {VEK_DEVICE_K366_T1, VEK_DEVICE_K364_T1}) {
        K30X_DIAGNOSTICS_BENCH bench(id);
        EXPECT_EQ(bench.Adapter->Functions.TestIovMailbox(bench.Adapter, nullptr, &bench.Stop),
                  id == VEK_DEVICE_K366_T1 ? VEK_SUCCESS : TULM_PACKET_NOT_RECEIVED);
    }
}

TEST(K30xOffloads, TheSharedTestsPass) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
    for (const uint32_t test :
         {TULM_TEST_RX_CHECKSUM_OFFLOAD, TULM_TEST_SCTP_TX_CRC, TULM_TEST_SCTP_RX_CRC}) {
        EXPECT_EQ(bench.Run(test), VEK_SUCCESS) << test;
    }
}

TEST(K30xOffloads, OneOwnFrameShowsWhetherTheHardwareChecksItsIpHeader) {
    // good is an answer apart from the status. A damaged frame that the hardware recognises is a
    // success with good set to false; in the failing cases good keeps the true it was given.
    const struct {
        const char* what;
        // The two values differ in bit 8, without which the IP header is not checked.
        uint32_t checks;  // that are on
        uint32_t foreign, damaged;
        bool sent;
        VEK_STATUS status;
        bool good;
    } cases[] = {
        {"good", 0x300, 0, 0, true, VEK_SUCCESS, true},
        {"damaged, behind others", 0x300, 2, 1, true, VEK_SUCCESS, false},
        {"unchecked", 0x200, 0, 0, true, TULM_PACKET_VALIDATION_FAILED, true},
        {"only others", 0x300, 2, 0, false, TULM_PACKET_NOT_RECEIVED, true},
        {"nothing", 0x300, 0, 0, false, TULM_PACKET_NOT_RECEIVED, true},
    };
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
    ASSERT_EQ(VekSetRxDescriptorType(bench.Handle, 0), VEK_SUCCESS);
    StartTraffic(bench.Handle);
    ASSERT_TRUE(TulmWaitForValidLink(bench.Adapter, nullptr, 0));
    TULM_TXRX_PARAMETERS parameters{};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ModelSetRegister(bench.Device, 0x5000, c.checks);
        TEST_FRAME frame = FrameTo(bench.Adapter->MacAddress);
        // Keeps the first 12 bytes, the two MAC addresses, and rebuilds the rest as IPv4: type
        // 0x0800, then version 4 with a header of five words.
        std::fill(frame.begin() + 12, frame.end(), 0);
        MachinePutBig(&frame[12], 4, 0x0800'4500);
        // The IP length leaves out the Ethernet header: 100 - 14 = 86.
        frame[17] = 86;  // of 100 bytes
        MachinePutIpChecksum(frame, MachineParseFrame(frame));
        // Byte 24 is the first of the IP header checksum, at 14 + 10. It is changed after the
        // checksum has been computed, so a 1 makes it wrong and a 0 leaves the frame intact.
        frame[24] ^= c.damaged;
        // Foreign frames go in ahead, so the diagnostic has to pass over them to reach its own.
        for (uint32_t i = 0; i < c.foreign; ++i) bench.Inject(FrameTo(kForeignAddress));
        if (c.sent) bench.Inject(frame);
        bool good = true;
        EXPECT_EQ(bench.Adapter->Functions.CheckReceiveChecksumOffload(bench.Adapter, &parameters,
                                                                       &bench.Stop, &good),
                  c.status);
        EXPECT_EQ(good, c.good);
    }
}

TEST(K30xOffloads, AnSctpCrcMustBeInsertedOrJudgedRightly) {
    constexpr uint32_t kInsert = 0x20'0000, kSctp = 0x400, kChecked = 0x20, kWrong = 1 << 29;
    // Covers two ways of judging. With insertion as the sole offload, the CRC in the frame must
    // equal expected, and the descriptor must name SCTP and report no error. Otherwise, as with
    // kInsert | 1, the descriptor must show that the CRC was checked, and its error bit has to
    // agree with damaged.
    const struct {
        const char* what;
        VEK_CAPABILITY_MASK offloads;
        uint32_t first, third;  // words of the descriptor
        uint32_t expected;
        bool damaged, passes;
    } cases[] = {
        {"inserted", kInsert, kSctp, 0, 0x01020304, false, true},
        {"another one inserted", kInsert, kSctp, 0, 0x04030201, false, false},
        {"inserted and refused", kInsert, kSctp, kWrong, 0x01020304, false, false},
        {"not known as SCTP", kInsert, 0, 0, 0x01020304, false, false},
        {"more than inserting", kInsert | 1, kSctp, kChecked, 0, false, true},
        {"not checked", 0, kSctp, 0, 0, false, false},
        {"refused", 0, kSctp, kChecked | kWrong, 0, false, false},
        {"damage found", 0, kSctp, kChecked | kWrong, 0, true, true},
        {"damage not found", 0, kSctp, kChecked, 0, true, false},
    };
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K475_T1);
    uint8_t frame[64] = {};
    // The CRC lies at 14 bytes of Ethernet, 20 of IPv4 and 8 of the SCTP header, which makes 42.
    // It is stored big-endian, so the reversed 0x04030201 is a mismatch.
    MachinePutBig(&frame[42], 4, 0x01020304);
    for (const auto& c : cases) {
        bench.Handle->EnabledOffloads = c.offloads;
        const uint32_t descriptor[4] = {c.first, 0, c.third, 0};
        EXPECT_EQ(bench.Adapter->Functions.CheckSctpCrcOffload(bench.Adapter, descriptor,
                                                               c.expected, frame, c.damaged),
                  c.passes ? VEK_SUCCESS : TULM_PACKET_VALIDATION_FAILED)
            << c.what;
    }
}

TEST(K30xKxb, TheStatusNamesTheFirstFault) {
    // tested belongs to TulmTestKxb, state and code to TulmGetKxbStatus. Three of the faults share
    // the status 0xC86B8010 and differ only in their code. With bit 0 of 0x5B6C stuck at 0, the
    // healthy 0x119 turns into 0x118.
    const struct {
        const char* what;
        uint32_t reg, mask;  // bits that are stuck at 0
        bool no_result;
        uint32_t tested, state, code;
    } cases[] = {
        {"healthy", 0x34, 0, false, 0, 1, 0x119},
        {"not a KXB part", 0x34, 1 << 27, false, 0xC86B800F, 2, 1},
        {"another mode", 0x5B54, 0xE, true, 0xC86B8010, 2, 3},
        {"the clock stands", 0x8F14, UINT32_MAX, true, 0xC86B8010, 2, 5},
        {"a wrong result", 0x5B6C, 0x1, false, 0xC86B8010, 2, 0x118},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
        if (c.mask != 0) ModelForceBits(bench.Device, c.reg, c.mask, 0);
        if (c.no_result) ModelForceBits(bench.Device, 0x5B6C, 0xFFFF, 0);
        EXPECT_EQ(TulmTestKxb(bench.Adapter), VEK_STATUS{c.tested});
        // 7 is not among the expected values, so a state or code that is not written gets noticed.
        uint32_t state = 7, code = 7, field = 7;
        EXPECT_EQ(TulmGetKxbStatus(bench.Adapter, &state, &code, &field), VEK_SUCCESS);
        EXPECT_EQ(state, c.state);
        EXPECT_EQ(code, c.code);
    }
}

TEST(K30xKxb, AFailedCommandAndRestartingFirmwareAreNotTakenForAResult) {
    // command is the place in the order of commands: 1 is the null command, 2 and 3 are the self
    // tests. When the third is lost, filters decides the code: 0x80FC lacks bit 17 and gives 8,
    // 0x2'807C lacks bit 7 and gives 9, and 0x2'80FC has both and gives 0.
    const auto lose = [](uint32_t command, uint32_t filters = 0) {
        return [=](K30X_DIAGNOSTICS_BENCH& bench) {
            ModelSetRegister(bench.Device, 0x5820, filters);
            MachineFail(MACHINE_COMMAND, command);
        };
    };
    const auto restart = [](K30X_DIAGNOSTICS_BENCH& bench) {
        // The replacement below captures nothing, so what it needs lives in statics. They outlast
        // a case, which is why looks is set back to 0 here.
        static decltype(VEK_ADAPTER_FUNCTION_TABLE::ReadMacRegister32) read;
        static uint32_t looks;
        looks = 0;
        read = bench.Handle->Table.ReadMacRegister32;
        bench.Handle->Table.ReadMacRegister32 = [](auto handle, auto offset, auto* value) {
            const VEK_STATUS status = read(handle, offset, value);
            // The first five reads of 0x5B54 are true; from the sixth on bit 16 is inverted, which
            // the diagnostic has to take for a restart.
            if (offset == 0x5B54 && ++looks > 5) *value ^= 1 << 16;
            return status;
        };
        // Holds the result at 0, so that none turns up before the restart is seen.
        ModelForceBits(bench.Device, 0x5B6C, 0xFFFF, 0);
    };
    constexpr VEK_STATUS kNoAnswer = VEK_HOST_INTERFACE_COMMAND_FAILURE;
    const struct {
        const char* what;
        std::function<void(K30X_DIAGNOSTICS_BENCH&)> cause;
        VEK_STATUS status;
        uint32_t state, code;
    } cases[] = {
        {"the null command", lose(1), VEK_SUCCESS, 2, 0x119},
        {"the first self test", lose(2), VEK_SUCCESS, 2, 0x119},
        {"the second one, without LAN", lose(3, 0x80FC), kNoAnswer, 1, 8},
        {"the second one, without a filter", lose(3, 0x2'807C), kNoAnswer, 1, 9},
        {"the second one", lose(3, 0x2'80FC), kNoAnswer, 1, 0},
        {"restarts", restart, VEK_SUCCESS, 2, 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
        c.cause(bench);
        uint32_t state = 7, code = 7, field = 7;
        EXPECT_EQ(TulmGetKxbStatus(bench.Adapter, &state, &code, &field), c.status);
        EXPECT_EQ(state, c.state);
        EXPECT_EQ(code, c.code);
    }
}

TEST(K30xKxb, AnEepromRulesItOut) {
    // Without "nvm=flash" the device has an EEPROM. state and code are filled in even though the
    // call reports that it is not implemented.
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1);
    uint32_t state = 7, code = 7, field = 7;
    EXPECT_EQ(TulmGetKxbStatus(bench.Adapter, &state, &code, &field), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(state, 0u);
    EXPECT_EQ(code, 2u);
}

TEST(K30xKxb, TheFirmwareAnswersACommand) {
    K30X_DIAGNOSTICS_BENCH bench(VEK_DEVICE_K364_T1, "nvm=flash");
    EXPECT_EQ(TulmTestFirmwareInterface(bench.Adapter), VEK_SUCCESS);
    // With bit 2 of 0x8F00 held at 0 the same command has to fail.
    ModelForceBits(bench.Device, 0x8F00, 4, 0);
    EXPECT_EQ(TulmTestFirmwareInterface(bench.Adapter), VEK_HOST_INTERFACE_COMMAND_FAILURE);
}

}  // namespace
