#include "module5/brenq_fixture.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "machine/model.h"
#include "vek/device.h"

namespace {

std::string Description(const std::string& settings, const std::string& more) {
    return "adapter 0:3:0.0 brenq " + settings + "\nadapter 0:3:0.1 brenq " + settings + "\n" +
           more;
}

std::string Surplus(uint32_t now, uint32_t before, const char* what) {
    return now <= before ? "" : std::to_string(now - before) + " " + what + "\n";
}

}  // namespace

BRENQ_BENCH::BRENQ_BENCH(const std::string& settings, const std::string& more)
    : Computer(Description(settings, more)),
      Device(MachineDevice("0:3:0.0")),
      allocations_(MachineAllocations()),
      mappings_(MachineMappings()) {}

BRENQ_BENCH::~BRENQ_BENCH() {
    // A test's handler may refer to variables that are gone by now.
    BrenqModelSwitches(Device).Intercept = nullptr;
    Close();
    const std::string leftovers = Leftovers();
    if (!ExpectLeftovers && !leftovers.empty()) ADD_FAILURE() << "Left behind:\n" << leftovers;
}

VEK_STATUS BRENQ_BENCH::Open(VEK_INIT_FLAGS flags) {
    Close();
    return OpenBrenqFunction(Device, flags, &Handle);
}

void BRENQ_BENCH::Close() {
    if (Handle) (void)VekReleaseAdapter(Handle);
    Handle = nullptr;
}

std::string BRENQ_BENCH::Leftovers() const {
    return Surplus(MachineAllocations(), allocations_, "blocks") +
           Surplus(MachineMappings(), mappings_, "mappings") +
           Surplus(MachineStrayAccesses(), 0, "stray accesses");
}

BRENQ_OPEN_BENCH::BRENQ_OPEN_BENCH(const std::string& settings, VEK_INIT_FLAGS flags,
                                   const std::string& more)
    : BRENQ_BENCH(settings, more) {
    const VEK_STATUS status = Open(flags);
    if (status == VEK_SUCCESS) return;
    std::fprintf(stderr, "The adapter \"%s\" did not open with flags 0x%08X: 0x%08X\n",
                 settings.c_str(), flags, static_cast<uint32_t>(status));
    std::abort();
}

VEK_STATUS OpenBrenqFunction(const MACHINE_DEVICE* device, VEK_INIT_FLAGS flags,
                             VEK_ADAPTER_HANDLE* handle) {
    const MACHINE_PLACE& place = device->Place;
    const VEK_DEVICE_LOCATION location =
        BareLocation(place.Bus, place.Device, place.Function, place.Segment);
    const VEK_STATUS status = VekInitializeAdapter(&location, nullptr, handle, flags);
    if (status != VEK_SUCCESS && *handle) {
        (void)VekReleaseAdapter(*handle);
        *handle = nullptr;
    }
    return status;
}
