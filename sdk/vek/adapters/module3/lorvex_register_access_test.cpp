#include "module3/lorvex_register_access.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "module3/lorvex_adapter_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/trace_fixture.h"

namespace {

TEST(LorvexConfigAccess, FromTheV344OnAPortOpensThroughConfigurationSpace) {
    for (const uint16_t device : {kLorvexV344, kLorvexV345, kLorvexV345A}) {
        SCOPED_TRACE(device);
        LORVEX_ADAPTER_BENCH bench(device);
        LorvexModelSetNvmWord(bench.Device, 6, 0x100);
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        ASSERT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_CONFIG_SPACE), VEK_SUCCESS);
        EXPECT_TRUE(trace.Has("Set #00000019 in #00010014 CSR reg\n"));
        EXPECT_TRUE(trace.Has("Set #00000409 in #00010014 CSR reg\n"));
        EXPECT_EQ(bench.Handle->Registers.Address, nullptr);
        EXPECT_EQ(VekWriteMacRegister32(bench.Handle, 0x5C00, 7), VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5C00), 7u);
    }
}

TEST(LorvexConfigAccess, BothNvmWordsMustArrive) {
    const char* const messages[] = {"PCIe Gen Config RD error #", "PCIe Config Word 2 RD error (#"};
    for (const uint32_t step : {1, 2}) {
        LORVEX_ADAPTER_BENCH bench(kLorvexV344);
        LorvexModelFailNvmStep(bench.Device, step);
        const TRACE_RECORDER trace(VEK_TRACE_INIT);
        EXPECT_EQ(bench.Open(VEK_INIT_REGISTERS_BY_CONFIG_SPACE),
                  VEK_ADAPTER_INITIALIZATION_FAILED);
        EXPECT_TRUE(trace.Has(messages[step - 1]));
    }
}

TEST(LorvexPortAccess, ALostRequestIsReportedAndReachesNoOtherRegister) {
    LORVEX_OPEN_BENCH bench;
    ASSERT_EQ(_VekLorvexSetRegisterAccessMethod(bench.Handle, 1, 0), VEK_SUCCESS);
    FailEachStep({.Event = MACHINE_REQUEST}, [&](FAILING_STEP& step) {
        ASSERT_EQ(VekWriteMacRegister32(bench.Handle, 0x5C00, 7), VEK_SUCCESS);
        step.Arm();
        step.ExpectReported(VekWriteMacRegister32(bench.Handle, 0x5C04, 9) == VEK_SUCCESS);
        EXPECT_EQ(ModelRegister(bench.Device, 0x5C00), 7u);
    });
}

}  // namespace
