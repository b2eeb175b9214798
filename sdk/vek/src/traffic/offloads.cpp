// Capabilities, the offloads that are on, and the records that are kept as they are given.
#include "adapter.h"
#include "traffic/offload_defaults.h"

namespace {

constexpr uint32_t kDefaultSegmentSize = 560;

bool HasAll(VEK_CAPABILITY_MASK bits, VEK_CAPABILITY_MASK wanted) { return (wanted & ~bits) == 0; }

template <typename Record>
VEK_STATUS Store(VEK_ADAPTER_HANDLE handle, Record VEK_ADAPTER_STRUCTURE::*field,
                 const Record* record) {
    if (!_VekIsAdapterHandleValid(handle) || record == nullptr) return VEK_INVALID_PARAMETER;
    handle->*field = *record;
    return VEK_SUCCESS;
}

template <typename Record>
VEK_STATUS Fetch(VEK_ADAPTER_HANDLE handle, Record VEK_ADAPTER_STRUCTURE::*field, Record* record) {
    if (!_VekIsAdapterHandleValid(handle) || record == nullptr) return VEK_INVALID_PARAMETER;
    *record = handle->*field;
    return VEK_SUCCESS;
}

}  // namespace

VEK_CAPABILITY_MASK VekGetAdapterCapabilities(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->Capabilities : 0;
}

VEK_CAPABILITY_MASK VekGetEnabledOffloads(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->EnabledOffloads : 0;
}

bool VekIsCapabilitySupported(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask) {
    return _VekIsAdapterHandleValid(handle) && HasAll(handle->Capabilities, mask);
}

bool VekIsOffloadEnabled(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask) {
    return _VekIsAdapterHandleValid(handle) && HasAll(handle->EnabledOffloads, mask);
}

VEK_STATUS VekSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t mask) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    if (handle->Capabilities == 0 && mask == 0) return VEK_SUCCESS;
    if (mask == handle->EnabledOffloads) return VEK_SUCCESS;
    if (!HasAll(handle->Capabilities, mask)) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.SetChecksumOffload, handle, mask);
    handle->EnabledOffloads = status == VEK_SUCCESS ? mask : 0;
    return status;
}

VEK_STATUS VekSetFifoSize(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t* class_count) {
    if (!_VekIsAdapterHandleValid(handle) || class_count == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.SetFifoSize, handle, enable, class_count);
    if (status != VEK_SUCCESS) return status;
    (void)VekSetChecksumOffload(handle, enable == 1 ? VEK_CAPABILITY_TRAFFIC_CLASSES : 0);
    return VEK_SUCCESS;
}

uint32_t VekGetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint8_t transmit) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return transmit == 1 ? handle->TransmitResourceMethod : handle->ReceiveResourceMethod;
}

VEK_STATUS VekSetTsoConfiguration(VEK_ADAPTER_HANDLE handle, const uint32_t* segment_size) {
    return Store(handle, &VEK_ADAPTER_STRUCTURE::TsoSegmentSize, segment_size);
}

VEK_STATUS VekGetTsoConfiguration(VEK_ADAPTER_HANDLE handle, uint32_t* segment_size) {
    return Fetch(handle, &VEK_ADAPTER_STRUCTURE::TsoSegmentSize, segment_size);
}

VEK_STATUS _VekInitializeTsoConfiguration(VEK_ADAPTER_HANDLE handle) {
    return VekSetTsoConfiguration(handle, &kDefaultSegmentSize);
}

VEK_STATUS VekSetConfigurationBlock(VEK_ADAPTER_HANDLE handle,
                                    const VEK_LINKSEC_CONFIGURATION* block) {
    return Store(handle, &VEK_ADAPTER_STRUCTURE::LinkSec, block);
}

VEK_STATUS VekGetConfigurationBlock(VEK_ADAPTER_HANDLE handle, VEK_LINKSEC_CONFIGURATION* block) {
    return Fetch(handle, &VEK_ADAPTER_STRUCTURE::LinkSec, block);
}

VEK_STATUS VekSetMultipleRxQueueConfiguration(
    VEK_ADAPTER_HANDLE handle, const VEK_MULTIPLE_RX_QUEUE_CONFIGURATION* configuration) {
    return Store(handle, &VEK_ADAPTER_STRUCTURE::MultipleRxQueue, configuration);
}

VEK_STATUS VekSetTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle,
                                       const VEK_TIME_SYNC_CONFIGURATION* configuration) {
    return Store(handle, &VEK_ADAPTER_STRUCTURE::TimeSync, configuration);
}

VEK_STATUS VekGetTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle,
                                       VEK_TIME_SYNC_CONFIGURATION* configuration) {
    return Fetch(handle, &VEK_ADAPTER_STRUCTURE::TimeSync, configuration);
}

VEK_STATUS _VekGetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                       VEK_ADAPTER_CONFIGURATION* configuration) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return Fetch(handle, &VEK_ADAPTER_STRUCTURE::Configuration, configuration);
}
