#include "adapter.h"

#include <algorithm>
#include <iterator>

namespace {

using VEK_HANDLE_TABLE = VEK_ADAPTER_HANDLE[VEK_MAX_ADAPTERS];

VEK_HANDLE_TABLE open_adapters;

// Calls come in long runs on one adapter, so the entry that matched last is tried first.
thread_local uint32_t last_match;

// The first entry that holds `handle`, which may be null; null when there is none.
VEK_ADAPTER_HANDLE* FindEntry(VEK_ADAPTER_HANDLE handle) {
    VEK_ADAPTER_HANDLE* entry = std::ranges::find(open_adapters, handle);
    return entry != std::end(open_adapters) ? entry : nullptr;
}

}  // namespace

bool _VekIsAdapterHandleValid(VEK_ADAPTER_HANDLE handle, const char* file, uint32_t line) {
    if (handle == nullptr) return false;
    if (open_adapters[last_match] == handle) [[likely]]
        return true;
    const VEK_ADAPTER_HANDLE* entry = FindEntry(handle);
    if (entry == nullptr) return false;
    last_match = static_cast<uint32_t>(entry - open_adapters);
    return true;
}

VEK_STATUS _VekAllocateAdapter(const VEK_DEVICE_LOCATION& location, VEK_ADAPTER_HANDLE* handle) {
    *handle = nullptr;
    VEK_ADAPTER_HANDLE* entry = FindEntry(nullptr);
    if (entry == nullptr) return VEK_NO_SLOT_AVAILABLE;
    VEK_ADAPTER_STRUCTURE* adapter = VekAllocate<VEK_ADAPTER_STRUCTURE>();
    if (adapter == nullptr) return VEK_ALLOCATION_FAILED;

    *handle = *entry = adapter;
    adapter->Stopped = 1;
    adapter->Location = location;
    adapter->Extension = VekAllocate<VEK_ADAPTER_EXTENSION_TABLE>();
    return adapter->Extension != nullptr ? VEK_SUCCESS : VEK_ALLOCATION_FAILED;
}

void _VekFreeAdapter(VEK_ADAPTER_HANDLE handle) {
    *FindEntry(handle) = nullptr;
    VekFreeMemory(handle->IpSec.Associations);
    VekFreeMemory(handle->FiveTuple.Filters);
    VekFreeMemory(handle->FlowFilter.Filters);
    VekFreeMemory(handle->TransmitBuffers.Rings);
    VekFreeMemory(handle->Extension);
    VekFreeMemory(handle);
}

void _VekClearHandleTable() { std::ranges::fill(open_adapters, nullptr); }

const VEK_ADAPTER_EXTENSION_TABLE& ExtensionOf(VEK_ADAPTER_HANDLE handle) {
    static constexpr VEK_ADAPTER_EXTENSION_TABLE kEmpty = {};
    return handle->Extension != nullptr ? *handle->Extension : kEmpty;
}
