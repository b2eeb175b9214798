// The utility as a user starts it: a process of its own on a computer on disk.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

namespace {

namespace fs = std::filesystem;

// Not system(), which ends in the simulated computer.
bool Succeeds(const std::string& command) {
    FILE* shell = popen(command.c_str(), "w");
    return shell != nullptr && pclose(shell) == 0;
}

// Runs the two command lines in turn.
void Utility(benchmark::State& state, const char* even, const char* odd) {
    std::string folder = fs::temp_directory_path() / "zmu-benchmark-XXXXXX";
    if (mkdtemp(folder.data()) == nullptr) return state.SkipWithError("no folder");
    setenv("ZMU_MACHINE", folder.c_str(), 1);
    setenv("ZMU", (fs::read_symlink("/proc/self/exe").parent_path() / "zmu").c_str(), 1);
    const auto run = [](const char* words) {
        return Succeeds(std::string("exec \"$ZMU\" >/dev/null ") + words);
    };
    bool succeeded = run("/DEVICES");  // creates the images
    uint32_t round = 0;
    for (auto _ : state) succeeded &= run(round++ % 2 == 0 ? even : odd);
    if (!succeeded) state.SkipWithError("the utility failed");
    fs::remove_all(folder);
}

void InMilliseconds(benchmark::internal::Benchmark* b) {
    b->UseRealTime()->Unit(benchmark::kMillisecond);
}

// Below 20 ms.
BENCHMARK_CAPTURE(Utility, Help, "/HELP", "/HELP")->Apply(InMilliseconds);
// Below 100 ms.
BENCHMARK_CAPTURE(Utility, Devices, "/DEVICES", "/DEVICES")->Apply(InMilliseconds);
BENCHMARK_CAPTURE(Utility, Info, "/INFO /NIC=1", "/INFO /NIC=2")->Apply(InMilliseconds);
// Below 200 ms.
BENCHMARK_CAPTURE(Utility, Set, "/SET=4x10 /NIC=1", "/SET=2x40 /NIC=1")->Apply(InMilliseconds);

// Below 250 ms. benchmarks/run says where the checkout is.
void RunScriptHelp(benchmark::State& state) {
    for (auto _ : state) {
        if (!Succeeds("folder=$(mktemp -d) && ZMU_MACHINE=$folder \"$ZMU_CHECKOUT/run\" /HELP "
                      ">/dev/null && rm -r $folder")) {
            return state.SkipWithError("./run failed");
        }
    }
}
BENCHMARK(RunScriptHelp)->Apply(InMilliseconds);

}  // namespace
