#include "generic/message_interrupts.h"

#include <gtest/gtest.h>

#include "engine/engine_fixture.h"
#include "families/interrupts.h"
#include "machine/kit/inspect.h"
#include "machine/kit/message_defects.h"
#include "machine/model.h"
#include "testing/log_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/tests.h"

namespace {

constexpr char kK366[] = "dovra device=0x46C0";
constexpr uint32_t kMsi = 0x50, kMsix = 0x70;

std::vector<uint32_t> Capabilities(const MACHINE_DEVICE* device) {
    std::vector<uint32_t> dwords;
    for (const uint32_t offset : {kMsi, kMsi + 4, kMsi + 8, kMsi + 12, kMsix}) {
        dwords.push_back(MachinePeekConfig(device, offset, 4));
    }
    return dwords;
}

TEST(MsiTest, EndsAtTheFirstCauseThatFailsAndPutsTheConfigurationBack) {
    const struct {
        MODEL_MESSAGE_DEFECTS defects;
        uint32_t dead_cause;
        size_t tried;
        const char* failure;
    } cases[] = {
        {{}, 0, 3, nullptr},
        {{.LostFrom = 2}, 0, 2, "Message Received/Expected 0000/BEEF\n"},
        {{.FlippedBits = 0x100}, 0, 1, "Message Received/Expected BFEF/BEEF\n"},
        {{}, 0x80, 2, "did not respond to the ICS trigger for bit 128\n"},
    };
    uint8_t selected[TULM_INTERRUPT_CAUSES] = {};
    selected[0] = selected[7] = selected[30] = 2;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(kK366);
        MachinePokeConfig(bench.Device, kMsi + 4, 4, 0xFEE0'1000);
        MachinePokeConfig(bench.Device, kMsi + 12, 2, 0x41);
        MachineWriteConfig(bench.Device, kMsix + 2, 2, 0x8000);  // on, and in the way of MSI
        const std::vector<uint32_t> before = Capabilities(bench.Device);
        ModelSetMessageDefects(bench.Device, c.defects);
        ModelForceBits(bench.Device, 0xC0, c.dead_cause, 0);

        TulmSetupInterruptTest(bench.Adapter);
        const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
        EXPECT_EQ(_TulmGenericTestMsiInterrupt(bench.Adapter, 0xC0, 0xC8, 0xD8, 0xD0, selected),
                  c.failure == nullptr ? VEK_SUCCESS : TULM_INTERRUPT_TEST_FAILED);
        EXPECT_EQ(trace.Count("Setting ICS"), c.tried);
        EXPECT_TRUE(c.failure == nullptr || trace.Has(c.failure));
        EXPECT_EQ(Capabilities(bench.Device), before);
        _TulmFreeInterruptTest(bench.Adapter);
    }
}

TEST(MsiMode, AControlWordThatDoesNotChangeIsTriedFiveTimes) {
    ENGINE_BENCH bench(kK366);
    MachineDefineConfig(bench.Device, kMsi + 2, 2, 0x0081);  // on for ever
    TulmSetupInterruptTest(bench.Adapter);
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(_TulmSwitchMsiMode(bench.Adapter, false, true, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(trace.Count(" MsgControl word didnt write"), 5u);
    EXPECT_EQ(MachinePeekConfig(bench.Device, kMsix, 4) >> 31, 1u);
    _TulmFreeInterruptTest(bench.Adapter);
}

TEST(MsiXTest, LeavesMsiXOffWhereItsTableCannotBeReached) {
    ENGINE_BENCH bench("dovra device=0x4700", 1, "",
                       kTrafficFlags | VEK_INIT_REGISTERS_BY_CONFIG_SPACE);
    MachineClearLog();
    EXPECT_EQ(TulmTestMsiXInterrupts(bench.Adapter), VEK_FEATURE_NOT_SUPPORTED);
    EXPECT_TRUE(LOG_VIEW().Only(MACHINE_CONFIG_WRITE).At({kMsix}).Rows.empty());
}

}  // namespace
