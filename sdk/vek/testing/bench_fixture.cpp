/*
 * Opens adapters through the library and compares the machine's use of memory at the end with that
 * at the start. A bench has one main handle, which Open replaces, and a list of further ones; its
 * destructor releases them before it counts. Open hands a failure back to the test, while the
 * set-up helpers print a message and abort.
 */
#include "testing/bench_fixture.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "machine/model.h"
#include "vek/device.h"

namespace {

// A count that fell is no surplus, and the test also keeps the unsigned difference from wrapping.
// 5 now and 3 before give "2 blocks" and a line end.
std::string Surplus(uint32_t now, uint32_t before, const char* what) {
    return now <= before ? "" : std::to_string(now - before) + " " + what + "\n";
}

}  // namespace

std::string LEFTOVER_CHECK::Leftovers() const {
    return Surplus(MachineAllocations(), Allocations, "blocks") +
           Surplus(MachineMappings(), Mappings, "mappings") +
           Surplus(MachineStrayAccesses(), 0, "stray accesses");
}

// Computer is declared first, so the machine runs before the device is looked up and before check_
// takes its counts. A missing 0:3:0.0 does not end the program here, so a test can set Device
// itself before it opens.
ADAPTER_BENCH::ADAPTER_BENCH(const std::string& machine, VEK_INIT_FLAGS usual_flags)
    : Computer(machine), Device(MachineDevice("0:3:0.0")), usual_flags_(usual_flags) {}

ADAPTER_BENCH::~ADAPTER_BENCH() {
    // The latest adapter goes first. The leftovers are read only after Close, or the bench's own
    // adapters would count.
    for (; !others_.empty(); others_.pop_back()) (void)VekReleaseAdapter(others_.back());
    Close();
    const std::string leftovers = Leftovers();
    if (!ExpectLeftovers && !leftovers.empty()) ADD_FAILURE() << "Left behind:\n" << leftovers;
}

VEK_STATUS ADAPTER_BENCH::Open(VEK_INIT_FLAGS flags) {
    // OpenFunction overwrites Handle, so an adapter still open would be lost without this.
    Close();
    return OpenFunction(Device, flags, &Handle);
}

void ADAPTER_BENCH::Close() {
    if (Handle) (void)VekReleaseAdapter(Handle);
    Handle = nullptr;
}

VEK_ADAPTER_HANDLE ADAPTER_BENCH::OpenAnother(const char* place, VEK_INIT_FLAGS flags) {
    VEK_ADAPTER_HANDLE handle = nullptr;
    RequireSuccess(OpenFunction(RequireDevice(place), flags, &handle),
                   std::string("Opening ") + place);
    others_.push_back(handle);
    return handle;
}

VEK_STATUS OpenFunction(const MACHINE_DEVICE* device, VEK_INIT_FLAGS flags,
                        VEK_ADAPTER_HANDLE* handle) {
    const VEK_DEVICE_LOCATION location = LocationOfFunction(device);
    const VEK_STATUS status = VekInitializeAdapter(&location, nullptr, handle, flags);
    // A failed initialization can still have stored a handle. It is released here so that callers
    // need not clean up and can rely on null.
    if (status != VEK_SUCCESS && *handle) {
        (void)VekReleaseAdapter(*handle);
        *handle = nullptr;
    }
    return status;
}

void RequireSuccess(VEK_STATUS status, const std::string& what) {
    if (status == VEK_SUCCESS) return;
    std::fprintf(stderr, "%s failed: 0x%08X\n", what.c_str(), static_cast<uint32_t>(status));
    std::abort();
}

MACHINE_DEVICE* RequireDevice(const char* place) {
    if (MACHINE_DEVICE* device = MachineDevice(place)) return device;
    std::fprintf(stderr, "The computer has no function %s\n", place);
    std::abort();
}

VEK_DEVICE_LOCATION LocationOfFunction(const MACHINE_DEVICE* device) {
    const MACHINE_PLACE& place = device->Place;
    return BareLocation(place.Bus, place.Device, place.Function, place.Segment);
}
