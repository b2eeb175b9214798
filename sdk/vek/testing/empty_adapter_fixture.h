// An open adapter whose tables are empty: the test plays its family.
#pragma once
#include <cstdint>
#include <string>

#include "adapter.h"
#include "machine/machine.h"
#include "testing/computer_fixture.h"

struct EMPTY_ADAPTER {
    // The adapter's location is 0:3:0.0, where `machine` may put a device.
    explicit EMPTY_ADAPTER(const std::string& machine = "");
    // Releases the adapter unless the test has, and fails the test if memory is left.
    ~EMPTY_ADAPTER();

    COMPUTER Computer;
    uint32_t AllocationsBefore;
    VEK_ADAPTER_HANDLE Handle;
    VEK_ADAPTER_FUNCTION_TABLE& Table;
};

// Registered like an open one; VekReleaseAdapter frees it. Ends the program when there is none.
VEK_ADAPTER_HANDLE NewEmptyAdapter(const VEK_DEVICE_LOCATION& location);
