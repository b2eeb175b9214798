#include "vek/packet_state.h"

#include "adapter.h"

void _VekSetFramesTagged(VEK_ADAPTER_HANDLE handle, bool tagged) {
    if (_VekIsAdapterHandleValid(handle)) handle->FramesTagged = tagged;
}

bool _VekAreFramesTagged(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) && handle->FramesTagged == 1;
}

void _VekSetFcoeFrameLength(VEK_ADAPTER_HANDLE handle, uint16_t length) {
    if (_VekIsAdapterHandleValid(handle)) handle->Configuration.FcoeFrameLength = length;
}

VEK_IPSEC_ASSOCIATION* _VekGetIpSecTableEntry(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    if (!_VekIsAdapterHandleValid(handle) || handle->IpSec.Associations == nullptr) return nullptr;
    return index < handle->IpSecTableSize ? &handle->IpSec.Associations[index] : nullptr;
}

VEK_FIVE_TUPLE_CONFIGURATION* _VekGetFiveTupleRecord(VEK_ADAPTER_HANDLE handle, uint32_t* filters) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    *filters = handle->FiveTupleTableSize;
    return &handle->FiveTuple;
}

VEK_FLOW_FILTER_CONFIGURATION* _VekGetFlowFilterRecord(VEK_ADAPTER_HANDLE handle,
                                                       uint32_t* filters) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    *filters = handle->FlowFilterTableSize;
    return &handle->FlowFilter;
}

uint32_t _VekGetLastReceiveHash(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return 0;
    return __atomic_load_n(&handle->LastReceiveHash, __ATOMIC_RELAXED);
}

bool _VekIsAdapterStopped(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) && handle->Stopped == 1;
}
