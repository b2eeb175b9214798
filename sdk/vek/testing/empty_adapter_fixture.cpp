/*
 * Makes a registered adapter without any family's set-up and checks that its release gives the
 * memory back.
 */
#include "testing/empty_adapter_fixture.h"

#include <gtest/gtest.h>

#include <cstdlib>

VEK_ADAPTER_HANDLE NewEmptyAdapter(const VEK_DEVICE_LOCATION& location) {
    VEK_ADAPTER_HANDLE handle = nullptr;
    if (_VekAllocateAdapter(location, &handle) != VEK_SUCCESS) abort();
    VekInitializeSpinLock(&handle->TransmitBuffers.Lock);
    return handle;
}

// Members are initialised in the order of their declaration: the count comes after the machine's
// start and before the handle, so the destructor can demand the same number.
EMPTY_ADAPTER::EMPTY_ADAPTER(const std::string& machine)
    : Computer(machine),
      AllocationsBefore(MachineAllocations()),
      Handle(NewEmptyAdapter(BareLocation(3))),
      Table(Handle->Table) {}

EMPTY_ADAPTER::~EMPTY_ADAPTER() {
    (void)VekReleaseAdapter(Handle);
    EXPECT_EQ(MachineAllocations(), AllocationsBefore);
}
