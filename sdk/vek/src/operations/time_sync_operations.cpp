// The public operations on the adapter's clock and time stamps.
#include "adapter.h"

VEK_STATUS VekGetTimestamps(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    return CallSlot(handle->Table.GetTimestamps, handle);
}

VEK_STATUS VekGetSystemTime(VEK_ADAPTER_HANDLE handle, uint64_t* time) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetSystemTime, handle, time);
}

VEK_STATUS VekGetTxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetTxTimestamp, handle, timestamp);
}

VEK_STATUS VekGetRxTimestamp(VEK_ADAPTER_HANDLE handle, uint64_t* timestamp) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetRxTimestamp, handle, timestamp);
}

VEK_STATUS VekClearTxTimestamp(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ClearTxTimestamp, handle);
}

VEK_STATUS VekClearRxTimestamp(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.ClearRxTimestamp, handle);
}

VEK_STATUS VekGetRxTimestampSequenceId(VEK_ADAPTER_HANDLE handle, uint16_t* sequence_id) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.GetRxTimestampSequenceId, handle, sequence_id);
}

VEK_STATUS VekSetTimeIncrement(VEK_ADAPTER_HANDLE handle, uint64_t interval, int64_t correction) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetTimeIncrement, handle, interval, correction);
}

VEK_STATUS VekDumpTimeSyncState(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.DumpTimeSyncState, handle);
}

VEK_STATUS VekSetSystemTime(VEK_ADAPTER_HANDLE handle, VEK_SCALED_TIME period) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetSystemTime, handle, period);
}

VEK_STATUS VekAdjustSystemTime(VEK_ADAPTER_HANDLE handle, int64_t offset) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.AdjustSystemTime, handle, offset);
}
