// Reading 4 MB of a 100 GbE adapter's flash through the control queue, four bytes a command.
// Goal: below 3 s.
#include <benchmark/benchmark.h>

#include "module7/qelt_fixture.h"

namespace {

void QeltReadFlashImage(benchmark::State& state) {
    QELT_OPEN_BENCH bench;
    uint32_t length = 4 << 20;
    BYTE_LIST image(length);
    for (auto _ : state) {
        if (VekReadFlashImage(bench.Handle, image.data(), &length, nullptr) != VEK_SUCCESS) {
            return state.SkipWithError("a read failed");
        }
    }
    state.SetBytesProcessed(state.iterations() * length);
}
BENCHMARK(QeltReadFlashImage)->Unit(benchmark::kMillisecond);

}  // namespace
