#include "testing/empty_adapter_fixture.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string_view>

namespace {

VEK_ADAPTER_HANDLE NewAdapter() {
    VEK_ADAPTER_HANDLE handle = nullptr;
    if (_VekAllocateAdapter(BareLocation(3, 0), &handle) != VEK_SUCCESS) abort();
    VekInitializeSpinLock(&handle->TransmitBuffers.Lock);
    return handle;
}

}  // namespace

EMPTY_ADAPTER::EMPTY_ADAPTER(const std::string& machine)
    : Computer(machine),
      AllocationsBefore(MachineAllocations()),
      Handle(NewAdapter()),
      Table(Handle->Table) {}

EMPTY_ADAPTER::~EMPTY_ADAPTER() {
    (void)VekReleaseAdapter(Handle);
    EXPECT_EQ(MachineAllocations(), AllocationsBefore);
}

TRACE_RECORDER::TRACE_RECORDER(VEK_DEBUG_MASK categories) {
    VekSetDebugPrintMask(categories);
    MachineClearDebuggerText();
}

size_t TRACE_RECORDER::Count(const std::string& text) const {
    const std::string_view all = MachineDebuggerText();
    size_t count = 0;
    for (size_t at = all.find(text); at != all.npos; at = all.find(text, at + 1)) ++count;
    return count;
}
