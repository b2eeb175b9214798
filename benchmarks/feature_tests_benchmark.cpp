// Each feature test that all families share, as its entry point runs it.
#include <benchmark/benchmark.h>

#include "engine/engine_fixture.h"
#include "tulm/tests.h"

namespace {

// Less than 2 s.
void FeatureTest(benchmark::State& state, const char* adapter, uint32_t test) {
    ENGINE_BENCH bench(adapter);
    for (auto _ : state) {
        if (TulmPerformDiagnosticTest(bench.Adapter, nullptr, 0, test, nullptr, nullptr, nullptr) !=
            VEK_SUCCESS) {
            state.SkipWithError("The test failed");
        }
    }
}

constexpr struct {
    const char* Adapter;
    uint32_t Test;
} kTests[] = {
    {"brenq", TULM_TEST_VLAN},
    {"brenq", TULM_TEST_TX_CHECKSUM_OFFLOAD},
    {"brenq", TULM_TEST_RX_CHECKSUM_OFFLOAD},
    {"brenq", TULM_TEST_RSS},
    {"brenq", TULM_TEST_RX_FILTERS},
    {"brenq", TULM_TEST_SCTP_TX_CRC},
    {"brenq", TULM_TEST_SCTP_RX_CRC},
    {"brenq", TULM_TEST_NVGRE_FILTERING},
    {"brenq", TULM_TEST_NVGRE_OFFLOAD},
    {"brenq", TULM_TEST_VXLAN_FILTERING},
    {"brenq", TULM_TEST_VXLAN_OFFLOAD},
    {"lorvex", TULM_TEST_LINKSEC},
    {"lorvex", TULM_TEST_IPSEC},
    {"lorvex", TULM_TEST_IPSEC_WITH_TSO},
    {"lorvex", TULM_TEST_RSC},
    {"lorvex", TULM_TEST_FCOE},
    {"lorvex", TULM_TEST_TIME_SYNC},
    {"lorvex", TULM_TEST_WAKE_UP_FILTERS},
    {"lorvex", TULM_TEST_FIVE_TUPLE_FILTERS},
    {"lorvex", TULM_TEST_STRANDEL_FILTERS},
    {"lorvex", TULM_TEST_IOV},
};

const bool kRegistered = [] {
    for (const auto& row : kTests) {
        const std::string name = std::string("FeatureTest/") + TulmGetTestName(row.Test);
        benchmark::RegisterBenchmark(name.c_str(), FeatureTest, row.Adapter, row.Test)
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
