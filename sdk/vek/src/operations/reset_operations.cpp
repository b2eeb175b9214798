// The public operations that add a wait or a user's callback to what the family does: start, stop,
// the resets, the two units, and blinking.
#include "adapter.h"

namespace {

constexpr VEK_DEBUG_MASK kTraceStart = VEK_TRACE_ENTRY | VEK_TRACE_START;
constexpr uint32_t kMillisecondsPerSecond = 1000;

bool IsEventKind(int32_t kind) { return kind >= 0 && kind < VEK_EVENT_COUNT; }

// Passes `status` on.
VEK_STATUS NotifyOnSuccess(VEK_ADAPTER_HANDLE handle, VEK_USER_EVENT_KIND kind, VEK_STATUS status) {
    const VEK_USER_EVENT event = handle->Events[kind];
    if (status != VEK_SUCCESS || event.Callback == nullptr) return status;
    VekDebugPrint(kTraceStart, "Calling user-registered %s event callback.\n",
                  kind == VEK_EVENT_RESET ? "reset" : "start");
    event.Callback(event.Context);
    return status;
}

VEK_STATUS BlinkBySwitching(VEK_ADAPTER_HANDLE handle, uint32_t duration_ms, uint32_t interval_ms) {
    bool on = false;
    for (uint64_t elapsed = 0; elapsed < duration_ms; elapsed += interval_ms, on = !on) {
        if (VekSetLed(handle, on) == VEK_NOT_IMPLEMENTED) return VEK_NOT_IMPLEMENTED;
        VekDelayMilliseconds(interval_ms);
    }
    return VEK_SUCCESS;
}

}  // namespace

// Some families test Stopped inside these two slots, so it changes only afterwards.
VEK_STATUS VekStartAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.StartAdapter, handle);
    if (status == VEK_SUCCESS) handle->Stopped = 0;
    return NotifyOnSuccess(handle, VEK_EVENT_START, status);
}

VEK_STATUS VekStopAdapter(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.StopAdapter, handle);
    if (status == VEK_SUCCESS) handle->Stopped = 1;
    return status;
}

VEK_STATUS VekSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.SetTransmitUnit, handle, enable);
    return NotifyOnSuccess(handle, VEK_EVENT_TRANSMIT_UNIT, status);
}

VEK_STATUS VekSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.SetReceiveUnit, handle, enable);
    return NotifyOnSuccess(handle, VEK_EVENT_RECEIVE_UNIT, status);
}

VEK_STATUS VekResetAdapter(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(kTraceStart);
    VEK_STATUS status = VEK_INVALID_HANDLE;
    if (_VekIsAdapterHandleValid(handle)) {
        status =
            NotifyOnSuccess(handle, VEK_EVENT_RESET, CallSlot(handle->Table.ResetAdapter, handle));
        VekDelayMilliseconds(handle->ResetDelay);
    }
    VekDebugPrint(kTraceStart, "VekResetAdapter completed\n");
    return status;
}

VEK_STATUS VekResetPhy(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry(kTraceStart);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.ResetPhy, handle);
    if (status != VEK_SUCCESS) return status;
    VekDelayMilliseconds(handle->ResetDelay);
    VekDebugPrint(kTraceStart, "VekResetPhy completed\n");
    return VEK_SUCCESS;
}

VEK_STATUS VekResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                        VEK_LINK_STATE* state) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_LINK);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.ResetLink, handle, settings, state);
    if (handle->ResetDelay != 0) {
        VekDebugPrint(VEK_TRACE_LINK, "Delaying %d milliseconds requested by VekSetResetDelay\n",
                      handle->ResetDelay);
        VekDelayMilliseconds(handle->ResetDelay);
    }
    return status;
}

VEK_STATUS VekSetResetDelay(VEK_ADAPTER_HANDLE handle, uint32_t milliseconds) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    handle->ResetDelay = milliseconds;
    return VEK_SUCCESS;
}

VEK_STATUS VekRegisterUserEventCallback(VEK_ADAPTER_HANDLE handle, VEK_USER_EVENT_CALLBACK callback,
                                        int32_t kind, void* context) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (callback == nullptr || !IsEventKind(kind)) return VEK_INVALID_PARAMETER;
    handle->Events[kind] = {callback, context};
    return VEK_SUCCESS;
}

VEK_STATUS VekUnregisterUserEventCallback(VEK_ADAPTER_HANDLE handle, int32_t kind) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!IsEventKind(kind)) return VEK_INVALID_PARAMETER;
    handle->Events[kind] = {};
    return VEK_SUCCESS;
}

VEK_STATUS VekBlinkAdapterLeds(VEK_ADAPTER_HANDLE handle, uint32_t seconds, uint32_t interval_ms) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = CallSlot(handle->Table.BlinkAdapterLeds, handle, seconds, interval_ms);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    if (seconds != 0 && interval_ms != 0) {
        status = BlinkBySwitching(handle, seconds * kMillisecondsPerSecond, interval_ms);
    }
    (void)VekSetLed(handle, 0);
    return status;
}
