// Every test that an adapter lists, on the families with short lists.
#include <benchmark/benchmark.h>

#include "families/listed_tests_fixture.h"
#include "machine/models/k20x/k20x_model.h"

namespace {

// Less than 10 s for each adapter.
void WholeList(benchmark::State& state, const std::string& adapter) {
    LISTED_TESTS_BENCH bench(adapter);
    if (adapter == "k20x") K20xModelSetWord(bench.Device, 10, 1);  // it has a modem
    for (auto _ : state) {
        const std::string failures = bench.RunWholeList();
        if (!failures.empty()) state.SkipWithError(failures.c_str());
    }
}
BENCHMARK_CAPTURE(WholeList, k20x, "k20x")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WholeList, v12x, "v12x")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WholeList, moxel, "moxel")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WholeList, jorsk, "jorsk")->Unit(benchmark::kMillisecond);

}  // namespace
