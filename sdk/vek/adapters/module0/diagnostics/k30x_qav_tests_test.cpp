#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "adapter.h"
#include "machine/models/dovra/dovra_model.h"
#include "module0/diagnostics/k30x_diagnostics_fixture.h"

namespace {

using BENCH = K30X_DIAGNOSTICS_BENCH;

std::map<uint32_t, uint32_t> TestedRegisters(const BENCH& bench) {
    std::map<uint32_t, uint32_t> values;
    for (const uint32_t offset : {0x400, 0x355C, 0x3570, 0x3404, 0x3574, 0xB640, 0x3828, 0x3928,
                                  0x3A28, 0x3B28, 0x3004, 0x3044, 0x300C, 0x304C}) {
        values[offset] = ModelRegister(bench.Device, offset);
    }
    return values;
}

struct K30xQav : testing::TestWithParam<uint32_t> {};

TEST_P(K30xQav, AnExactSchedulerPassesAndGetsItsRegistersBack) {
    BENCH bench(VEK_DEVICE_K461_T1);
    const auto before = TestedRegisters(bench);
    EXPECT_EQ(bench.Run(GetParam()), VEK_SUCCESS);
    EXPECT_EQ(TestedRegisters(bench), before);
}

TEST_P(K30xQav, TheNextTestFindsThePortsSpeedAndAnEmptyRing) {
    BENCH bench(VEK_DEVICE_K461_T1);
    EXPECT_EQ(bench.Run(GetParam()), VEK_SUCCESS);
    uint32_t frames = 0;
    bench.ConnectStation([&](const TEST_FRAME&) { ++frames; });
    ASSERT_TRUE(bench.HasLink());
    TULM_TXRX_PARAMETERS parameters = TestPackets(5);
    parameters.DontStartAdapter = false;
    EXPECT_EQ(TulmTestTransmit(bench.Adapter, &parameters, nullptr, kStationAddress, 0, nullptr,
                               &bench.Stop),
              VEK_SUCCESS);
    EXPECT_EQ(frames, 5u);
    EXPECT_EQ(bench.Adapter->LinkState.LinkSpeedDuplex, VEK_SPEED_1G);
}

INSTANTIATE_TEST_SUITE_P(K30x, K30xQav, testing::Values(51, 52, 53, 54));

// ---- Defects

void CountNothing(BENCH& bench, uint32_t queue) {
    ModelForceBits(bench.Device, 0x10014 + 0x100 * queue, UINT32_MAX, 0);
}

void QueueNothing(BENCH& bench) {
    bench.Handle->Table.TransmitPackets = [](auto, auto, auto, auto, auto, uint32_t* count) {
        *count = 0;
        MachineDelay(1000);
        return VEK_RESOURCE_UNAVAILABLE;
    };
}

// The scheduler has other settings than the test gave it.
void ChangeScheduler(BENCH& bench, void (*change)(MACHINE_DEVICE* device)) {
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::TransmitPackets) transmit;
    static decltype(change) change_it;
    static MACHINE_DEVICE* device;
    transmit = bench.Handle->Table.TransmitPackets;
    change_it = change;
    device = bench.Device;
    bench.Handle->Table.TransmitPackets = [](auto... arguments) {
        change_it(device);
        return transmit(arguments...);
    };
}

void LetQueuesTakeTurns(MACHINE_DEVICE* device) {
    for (const uint32_t shaper : {0x3004, 0x3044}) ModelSetRegister(device, shaper, 0);
    ModelSetRegister(device, 0x3570, ModelRegister(device, 0x3570) | 1 << 8);
}

void DoubleTheFirstShare(MACHINE_DEVICE* device) {
    ModelSetRegister(device, 0x3004, 1u << 31 | 2 * 15258);
}

// The test looks at the clock for the fourth time while it measures.
void StopWhileMeasuring(BENCH& bench) {
    static decltype(VEK_ADAPTER_FUNCTION_TABLE::GetSystemTime) get_time;
    static TULM_STOP_WORD* stop;
    static uint32_t looks;
    get_time = bench.Handle->Table.GetSystemTime;
    stop = &bench.Stop;
    looks = 0;
    bench.Handle->Table.GetSystemTime = [](auto handle, auto* time) {
        if (++looks == 4) *stop = TULM_STOP;
        return get_time(handle, time);
    };
}

TEST(K30xQavDefects, FailTheTestAndItPutsTheRegistersBack) {
    const struct {
        const char* What;
        uint32_t Test;
        std::function<void(BENCH&)> Cause;
    } cases[] = {
        {"no packet of the first queue", 51, [](auto& bench) { CountNothing(bench, 0); }},
        {"twice its share", 51, [](auto& bench) { ChangeScheduler(bench, DoubleTheFirstShare); }},
        {"no packet of the second queue", 52, [](auto& bench) { CountNothing(bench, 1); }},
        {"no packet in time", 54, [](auto& bench) { CountNothing(bench, 0); }},
        {"the queues take turns", 53,
         [](auto& bench) { ChangeScheduler(bench, LetQueuesTakeTurns); }},
        {"nothing can be queued", 51, QueueNothing},
        {"nothing can be queued", 53, QueueNothing},
        {"the clock stands", 51,
         [](auto& bench) { ModelForceBits(bench.Device, 0xB600, UINT32_MAX, 0); }},
        {"stopped before", 51, [](auto& bench) { bench.Stop = TULM_STOP; }},
        {"stopped before", 53, [](auto& bench) { bench.Stop = TULM_STOP; }},
        {"stopped while it measures", 51, StopWhileMeasuring},
        {"no memory", 51, [](auto&) { MachineFail(MACHINE_ALLOCATION, 1); }},
        {"no memory for a ring", 52, [](auto&) { MachineFail(MACHINE_ALLOCATION, 20); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.Test << ": " << c.What);
        BENCH bench(VEK_DEVICE_K461_T1);
        const auto before = TestedRegisters(bench);
        c.Cause(bench);
        EXPECT_EQ(bench.Adapter->Functions.TestQav(bench.Adapter, c.Test, nullptr, &bench.Stop),
                  VEK_STATUS{0xC86B8025 + c.Test - 51});
        EXPECT_EQ(TestedRegisters(bench), before);
    }
}

}  // namespace
