// The tests that move no packets, on healthy and on broken models.
#include <gtest/gtest.h>

#include "adapters/adapter_fixture.h"
#include "machine/kit/message_defects.h"
#include "machine/model.h"
#include "machine/models/brenq/phy_model.h"
#include "module5/brenq_life_cycle.h"
#include "module5/diagnostics/brenq_diagnostics_fixture.h"
#include "module5/diagnostics/brenq_firmware_tests.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

using DEVICE = MACHINE_DEVICE*;
constexpr VEK_DEBUG_MASK kFailures = VEK_TRACE_ERROR | VEK_TRACE_DIAGNOSTICS;

VEK_STATUS Perform(TULM_ADAPTER_NODE* adapter, uint32_t test) {
    return TulmPerformDiagnosticTest(adapter, nullptr, 0, test, nullptr, nullptr, nullptr);
}

TEST(BrenqHardwareTests, EachDefectIsFoundByItsTest) {
    const struct {
        const char* settings;
        uint32_t test;
        void (*defect)(DEVICE);
        VEK_STATUS status;
        const char* text;
    } cases[] = {
        {"", TULM_TEST_REGISTERS, [](DEVICE d) { ModelForceBits(d, 0x3A000 + 4 * 62, 0x80, 0); },
         TULM_REGISTER_TEST_FAILED, "Registers test via mapped BAR failed.\n"},
        {"", TULM_TEST_REGISTERS, [](DEVICE d) { BrenqModelAnswer(d, 0xFF04, 0); },
         TULM_REGISTER_TEST_FAILED, "Registers test via AQ failed.\n"},
        {"device=0x1586", TULM_TEST_REGISTERS,
         [](DEVICE d) { BrenqModelForcePhyBits(d, 4, 0xD401, 0x2000, 0); },
         TULM_REGISTER_TEST_FAILED, "PHY registers test failed.\n"},
        {"device=0x158B", TULM_TEST_REGISTERS,
         [](DEVICE d) { BrenqModelForcePhyBits(d, 1, 2, 1, 0); }, TULM_REGISTER_TEST_FAILED,
         "PHY registers test failed.\n"},
        {"device=0x37D2", TULM_TEST_REGISTERS, [](DEVICE d) { BrenqModelAnswer(d, 0x0622, 1); },
         TULM_REGISTER_TEST_FAILED, "Can't disable link manageability"},
        {"", TULM_TEST_EEPROM, [](DEVICE d) { BrenqModelSetWord(d, 0x2000, 1); },
         TULM_EEPROM_TEST_FAILED, "EEPROM test failed"},
        {"", TULM_TEST_SHADOW_RAM, [](DEVICE d) { BrenqModelSetWord(d, 0x2000, 1); },
         TULM_FLASH_TEST_FAILED, "Flash not present or not valid!\n"},
        {"", TULM_TEST_SHADOW_RAM, [](DEVICE d) { BrenqModelAnswer(d, 0x0703, 1); },
         TULM_FLASH_TEST_FAILED, "Update SW XSum failed!\n"},
        {"", TULM_TEST_SHADOW_RAM,
         [](DEVICE d) {
             BrenqModelSwitches(d).Intercept = [d](BRENQ_MODEL_COMMAND& command) {
                 if (command.Request.Opcode() != 0x0703) return false;
                 BrenqModelPostEvent(d, command.OnToolsQueue, command.Request);
                 return true;
             };
         },
         TULM_FLASH_TEST_FAILED, "ShadowRAM commit failed!\n"},
        {"", TULM_TEST_INTERRUPT, [](DEVICE d) { ModelForceBits(d, 0x38480, 1, 1); },
         TULM_INTERRUPT_TEST_FAILED, "PFINT_DYN_CTL0 register should be cleared by HW.\n"},
        {"", TULM_TEST_INTERRUPT, [](DEVICE d) { ModelForceBits(d, 0x38780, 1, 0); },
         TULM_INTERRUPT_TEST_FAILED, "No interrupt was fired.\n"},
        {"", TULM_TEST_INTERRUPT, [](DEVICE d) { ModelForceBits(d, 0x38780, 1u << 31, 0); },
         TULM_INTERRUPT_TEST_FAILED, "Unknown interrupt cause.\n"},
        {"", TULM_TEST_INTERRUPT, [](DEVICE d) { ModelForceBits(d, 0x38780, 1, 1); },
         TULM_INTERRUPT_TEST_FAILED, "PFINT_ICR0 register should be cleared after read.\n"},
        {"", TULM_TEST_INTERRUPT, [](DEVICE d) { MachinePokeConfig(d, 0x50, 1, 0x09); },
         TULM_INTERRUPT_TEST_FAILED, "MSI test is unsupported.\n"},
        {"blank=1", TULM_TEST_FLASH_SECURITY, [](DEVICE) {}, TULM_FLASH_SECURITY_FAILED,
         "Flash security test failed"},
        {"device=0x158B", TULM_TEST_HARDWARE_ALARMS,
         [](DEVICE d) { BrenqModelForcePhyBits(d, 31, 0xF705, 0x40, 0); }, TULM_WRONG_ALARM,
         "below curent temperature reading\n"},
        {"device=0x158B", TULM_TEST_HARDWARE_ALARMS,
         [](DEVICE d) { BrenqModelForcePhyBits(d, 31, 0xF705, 0x40, 0x40); }, TULM_WRONG_ALARM,
         "should be ceared on read\n"},
        {"device=0x158B", TULM_TEST_HARDWARE_ALARMS,
         [](DEVICE d) { BrenqModelQlx(d).Temperature = 115; }, TULM_WRONG_ALARM,
         "is sillsignalize temperature alarm.\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        BRENQ_DIAGNOSTICS_BENCH bench(c.settings);
        const uint16_t threshold = BrenqModelPhyRegister(bench.Device, 31, 0xF707) >> 8;
        c.defect(bench.Device);
        const TRACE_RECORDER trace(kFailures | VEK_TRACE_PHY_WRITE);
        EXPECT_EQ(Perform(bench.Adapter, c.test), c.status);
        EXPECT_TRUE(trace.Has(c.text));
        EXPECT_EQ(BrenqModelPhyRegister(bench.Device, 31, 0xF707) >> 8, threshold);
    }
}

TEST(BrenqHardwareTests, RegistersComeBackAsTheyWereOnASecondPortAndOnEitherQueue) {
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kBrenqOwnQueueFlags}) {
        LISTED_ADAPTER listed("device=0x1586");
        TULM_ADAPTER_NODE* second = TulmGetNthAdapter(listed.List, 1);
        const DEVICE device = RequireDevice("0:3:0.1");
        ASSERT_EQ(TulmInitializeAdapter(flags, second), VEK_SUCCESS);
        const uint32_t registers[] = {0x30000, 0x30004, 0x38500, 0x38504, 0x104000 + 4 * 64};
        for (const uint32_t offset : registers) ModelSetRegister(device, offset, offset >> 2);
        BrenqModelPhyRegister(device, 3, 0x22) = 0x1234;

        uint32_t failing = 0;
        TULM_STOP_WORD stop = 0;
        EXPECT_EQ(second->Functions.TestRegisters(second, &failing, &stop), VEK_SUCCESS);
        EXPECT_EQ(failing, UINT32_MAX);
        for (const uint32_t offset : registers) {
            EXPECT_EQ(ModelRegister(device, offset), offset >> 2) << std::hex << offset;
        }
        EXPECT_EQ(BrenqModelPhyRegister(device, 3, 0x22), 0x1234);
        EXPECT_EQ(BrenqModelLink(device).PhyDebugFlags, 0);
    }
}

TEST(BrenqHardwareTests, TheShadowRamSurvivesItsTestWhicheverCommandFails) {
    FailEachStep({MACHINE_COMMAND}, [](FAILING_STEP& step) {
        LISTED_ADAPTER listed;
        ASSERT_EQ(listed.Open(), VEK_SUCCESS);
        const std::vector<uint16_t> before = BrenqModelShadowRam(listed.Bench.Device);
        step.Arm();
        const VEK_STATUS status = listed.Adapter->Functions.TestShadowRam(listed.Adapter);
        if (!step.Disarm()) {
            EXPECT_EQ(status, VEK_SUCCESS);
        }
        EXPECT_TRUE(BrenqModelShadowRam(listed.Bench.Device) == before);
        if (status == VEK_SUCCESS) {
            EXPECT_EQ(BrenqModelBank(listed.Bench.Device), 0u);
        }
    });
}

TEST(BrenqHardwareTests, AutoLoadToleratesTwentyFourRegistersAndEndsWithTheNvm) {
    LISTED_ADAPTER listed;
    ASSERT_EQ(listed.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
    const DEVICE device = listed.Bench.Device;
    const VEK_ADAPTER_HANDLE handle = listed.Adapter->VekHandle;
    for (uint32_t i = 0; i < 24; ++i) {
        ModelSetRegister(device, 0x1F0000 + 4 * i, 0);
        ModelSetRegister(device, 0x1F0800 + 0x20 * i, 0);
    }
    for (const auto& [kind, one_more] :
         {std::pair{BRENQ_RESET_GLOBAL, 0x1F0074}, {BRENQ_RESET_CORE, 0x1F0400}}) {
        EXPECT_EQ(_TulmBrenqVerifyNvmAutoLoad(handle, kind), VEK_SUCCESS);
        ModelSetRegister(device, one_more, 0);
        EXPECT_EQ(_TulmBrenqVerifyNvmAutoLoad(handle, kind), TULM_NVM_AUTOLOAD_FAILED);
    }
    EXPECT_EQ(_TulmBrenqVerifyNvmAutoLoad(handle, BRENQ_RESET_PF), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_TulmBrenqTestResetAndCheckNvmAutoLoad(listed.Adapter), VEK_SUCCESS);

    BrenqModelSetWord(device, 0x3B, 0x7FFD);
    BrenqModelSetWord(device, 0x7FFD, 0xFFFF);
    uint16_t word;
    const VEK_STATUS beyond = VekReadEeprom16(handle, 0x8000, &word);
    ASSERT_NE(beyond, VEK_SUCCESS);
    EXPECT_EQ(_TulmBrenqVerifyNvmAutoLoad(handle, BRENQ_RESET_GLOBAL), beyond);
}

TEST(BrenqHardwareTests, TheAdminQueueTestWantsEachEchoWithItsCookie) {
    enum { HEALTHY, SILENT, WRONG_COOKIE };
    for (const VEK_INIT_FLAGS flags : {kBrenqToolsFlags, kBrenqOwnQueueFlags}) {
        for (const auto fourth : {HEALTHY, SILENT, WRONG_COOKIE}) {
            SCOPED_TRACE(fourth);
            LISTED_ADAPTER listed;
            ASSERT_EQ(listed.Open(flags), VEK_SUCCESS);
            std::string cookies;
            BrenqModelSwitches(listed.Bench.Device).Intercept = [&](BRENQ_MODEL_COMMAND& command) {
                if (command.Request.Opcode() != 0x0803) return false;
                cookies += std::to_string(command.Request.Get(12, 4));
                if (cookies.size() != 4) return false;
                if (fourth == WRONG_COOKIE) command.Request.Put(12, 4, 1);
                return fourth == SILENT;
            };
            const uint64_t start = MachineTime();
            EXPECT_EQ(_TulmBrenqTestAdminQueue(listed.Adapter),
                      fourth == HEALTHY ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED);
            EXPECT_EQ(cookies, fourth == HEALTHY ? "112222" : "1122");
            EXPECT_EQ(MachineTime() - start >= 80'000'000, fourth == SILENT);
            EXPECT_EQ(TulmTestEeprom(listed.Adapter), VEK_SUCCESS);
        }
    }
}

TEST(BrenqHardwareTests, InterruptTestsPutBackTheConfigurationAndStayInsideAShortTable) {
    ENGINE_BENCH bench;
    MachinePokeConfig(bench.Device, 0x54, 4, 0xFEE0'1000);
    MachinePokeConfig(bench.Device, 0x5C, 2, 0x41);
    MachinePokeConfig(bench.Device, 0x72, 2, 3);  // four vectors
    const auto state = [&] {
        std::vector<uint32_t> dwords;
        for (uint32_t i = 0; i < 20; ++i) {
            dwords.push_back(MachinePeekConfig(bench.Device, 0x50 + 4 * i, 4));
            dwords.push_back(MachineReadRegister(bench.Device, 2, 4 * i, 4));
        }
        return dwords;
    };
    for (uint32_t i = 0; i < 20; ++i) MachineWriteRegister(bench.Device, 2, 4 * i, 4, 2 * i + 1);
    const std::vector<uint32_t> before = state();

    EXPECT_EQ(TulmTestInterrupt(bench.Adapter), VEK_SUCCESS);
    EXPECT_EQ(ModelMessagesDelivered(bench.Device), 1u);
    MachineClearLog();
    EXPECT_EQ(TulmTestMsiXInterrupts(bench.Adapter), VEK_FEATURE_NOT_SUPPORTED);
    const std::vector<uint64_t> written = LOG_VIEW().Writes().In(2).Places();
    ASSERT_EQ(written.size(), 32u);
    EXPECT_EQ(std::vector(written.end() - 4, written.end()),
              (std::vector<uint64_t>{60, 48, 52, 56}));
    EXPECT_EQ(state(), before);
}

TEST(BrenqHardwareTests, TheCableIsGradedByItsNearestFault) {
    const struct {
        BRENQ_MODEL_CABLE cable;
        VEK_STATUS status;
        const char* record;  // grade, status, distance, faults, and the pairs as far as they count
    } cases[] = {
        {{0x0008, {9, 9, 9, 9}}, VEK_SUCCESS, "9 0 0 0 0/0 0/0 0/0 0/0"},
        {{0x0650, {9, 9, 9, 9}}, VEK_SUCCESS, "9 0 0 0 0/0 0/0 0/0 0/0"},
        {{0x4007, {40, 9, 9, 25}}, VEK_SUCCESS, "0 1 25 2 2/40 0/0 0/0 1/25"},
        {{0x0270, {9, 120, 3, 9}}, VEK_SUCCESS, "0 2 120 1 0/0 2/120 3/3 0/0"},
        {{0x0041, {7, 3, 9, 9}}, TULM_CABLE_DIAGNOSTIC_FAILED, "0 3 7 1 3/7 0/0 0/0 0/0"},
    };
    ENGINE_BENCH bench("brenq device=0x1586");
    for (const auto& c : cases) {
        BrenqModelCable(bench.Device) = c.cable;
        uint32_t grade = 77;
        TULM_CABLE_QUALITY q{};
        EXPECT_EQ(TulmGetCableQuality(bench.Adapter, &grade, &q), c.status) << c.record;
        std::ostringstream text;
        text << grade << " " << q.Status << " " << q.Distance << " " << q.FaultCount;
        for (const auto& pair : q.Pairs) text << " " << pair.Status << "/" << pair.Distance;
        EXPECT_EQ(text.str(), c.record);
    }

    uint32_t grade = 0, passed_over = 0;
    const auto stall = [&](uint32_t n) { return BrenqModelStallMdioFrame(bench.Device, n); };
    FailEachStep({.Switch = stall}, [&](FAILING_STEP& step) {
        BrenqModelCable(bench.Device) = {0x0700, {0, 0, 30, 0}};
        grade = 77;
        step.Arm();
        const VEK_STATUS status = TulmGetCableQuality(bench.Adapter, &grade, nullptr);
        if (step.Disarm() && status == VEK_SUCCESS) passed_over++;
        EXPECT_EQ(grade, status == VEK_SUCCESS ? 0u : 77u);
    });
    EXPECT_GT(passed_over, 0u) << "the tester runs on when a look at it fails";
    BrenqModelForcePhyBits(bench.Device, 30, 0xC470, 0x10, 0x10);
    const TRACE_RECORDER trace(kFailures);
    EXPECT_EQ(TulmGetCableQuality(bench.Adapter, &grade, nullptr), TULM_CABLE_DIAGNOSTIC_FAILED);
    EXPECT_TRUE(trace.Has("TDR function did not complete in 20 sec.\n"));
}

}  // namespace
