// A simulated computer with adapters of any family, opened through the library, and the check that
// they leave nothing behind.
//
//     ADAPTER_BENCH bench("adapter 0:3:0.0 brenq\nadapter 0:3:0.1 brenq\n", VEK_INIT_FLASH);
//     ASSERT_EQ(bench.Open(), VEK_SUCCESS);
//     VEK_ADAPTER_HANDLE second = bench.OpenAnother("0:3:0.1", VEK_INIT_FLASH);
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "machine/machine.h"
#include "testing/computer_fixture.h"
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

// Remembers what is in use when it is made.
struct LEFTOVER_CHECK {
    // Blocks and mappings that have been added since, and accesses of a device to freed memory, in
    // words. Empty: none.
    std::string Leftovers() const;

    uint32_t Allocations = MachineAllocations();
    uint32_t Mappings = MachineMappings();
};

struct ADAPTER_BENCH {
    // `machine` as in machine.txt. `usual_flags` are those of an Open that names none.
    explicit ADAPTER_BENCH(const std::string& machine, VEK_INIT_FLAGS usual_flags = 0);
    // Releases all that it opened, Handle last, and fails the test if Leftovers finds any.
    ~ADAPTER_BENCH();

    // Closes Handle and opens Device into it; it is null after a failure.
    VEK_STATUS Open(VEK_INIT_FLAGS flags);
    VEK_STATUS Open() { return Open(usual_flags_); }
    void Close();  // nothing happens if Handle is not open
    // A further function, open until the bench ends. Ends the program when that fails.
    VEK_ADAPTER_HANDLE OpenAnother(const char* place, VEK_INIT_FLAGS flags);
    std::string Leftovers() const { return check_.Leftovers(); }

    COMPUTER Computer;
    MACHINE_DEVICE* Device;  // 0:3:0.0; a test may put another function here before it opens
    VEK_ADAPTER_HANDLE Handle = nullptr;
    bool ExpectLeftovers = false;  // for a test that loses a request to free something

private:
    VEK_INIT_FLAGS usual_flags_;
    LEFTOVER_CHECK check_;
    std::vector<VEK_ADAPTER_HANDLE> others_;
};

// Opens any function of the computer; the caller releases it before the bench ends. *handle is null
// after a failure.
VEK_STATUS OpenFunction(const MACHINE_DEVICE* device, VEK_INIT_FLAGS flags,
                        VEK_ADAPTER_HANDLE* handle);

// For set-up without which a test cannot go on: these end the program with a message.
void RequireSuccess(VEK_STATUS status, const std::string& what);
MACHINE_DEVICE* RequireDevice(const char* place);

// A bare location, as BareLocation gives.
VEK_DEVICE_LOCATION LocationOfFunction(const MACHINE_DEVICE* device);
