// The steps that test entry points are made of.
#pragma once
#include "entry/saved_settings.h"
#include "tulm/diagnostics.h"
#include "tulm/status.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

using SLOTS = TULM_DIAGNOSTICS_FUNCTION_TABLE;

constexpr VEK_DEBUG_MASK TULM_TRACE_TEST_ENTRY = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_ENTRY;
constexpr VEK_DEBUG_MASK TULM_TRACE_TEST_ERROR = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_ERROR;
constexpr VEK_DEBUG_MASK TULM_TRACE_PACKETS = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

// Shows in the adapter's test state, for as long as it lives, that a test runs. This begins without
// the description of an earlier packet, and may choose the types of descriptors and the offloads.
struct TEST_IN_PROGRESS {
    explicit TEST_IN_PROGRESS(TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
        Adapter->TestState = TULM_STATE_TESTING;
    }
    ~TEST_IN_PROGRESS() { Adapter->TestState = TULM_STATE_IDLE; }
    TEST_IN_PROGRESS(const TEST_IN_PROGRESS&) = delete;

    TULM_ADAPTER_NODE* const Adapter;
    const SAVED_DESCRIPTION Description{Adapter};
    const SAVED_DESCRIPTOR_TYPES Types{Adapter};
    const SAVED_OFFLOADS Offloads{Adapter};
};

// Slots never see null where the caller of an entry point may pass it.
template <typename T>
T* GivenOr(T* given, T* own) {
    return given != nullptr ? given : own;
}

// The caller's stop word, or one of its own when there is none; it stands where a pointer is asked.
struct STOP_WORD {
    explicit STOP_WORD(TULM_STOP_WORD* given) : Word(GivenOr(given, &Own)) {}
    STOP_WORD(const STOP_WORD&) = delete;
    operator TULM_STOP_WORD*() const { return Word; }

    mutable TULM_STOP_WORD Own = 0;  // tests write it, also in a const STOP_WORD
    TULM_STOP_WORD* const Word;
};

inline STOP_WORD ClearedStopWord(TULM_STOP_WORD* given) {
    if (given != nullptr) *given = 0;
    return STOP_WORD(given);
}

inline bool IsStopped(const TULM_STOP_WORD* stop) { return *stop == TULM_STOP; }

// Calls a slot, and answers for a missing adapter and for an empty slot.
template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS CallSlot(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot, const ARGUMENTS&... arguments) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    if (adapter->Functions.*slot == nullptr) return VEK_NOT_IMPLEMENTED;
    return (adapter->Functions.*slot)(adapter, arguments...);
}

// A test that reads little may pass although the adapter has gone and all its registers read ones.
// A single access that was lost reads the same.
inline VEK_STATUS RequireAnswer(const TULM_ADAPTER_NODE* adapter, VEK_STATUS status) {
    if (status != VEK_SUCCESS) return status;
    for (uint32_t attempt = 0; attempt < 2; ++attempt) {
        uint32_t value = 0;
        if (VekReadMacRegister32(adapter->VekHandle, adapter->AnsweringRegister, &value) ==
                VEK_SUCCESS &&
            value != UINT32_MAX) {
            return VEK_SUCCESS;
        }
    }
    return _TulmMakeStatus(TULM_ADAPTER_NOT_READY);
}

// Calls the slot of a test. It passes only on an adapter that still answers.
template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS CallTest(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot, const ARGUMENTS&... arguments) {
    return RequireAnswer(adapter, CallSlot(adapter, slot, arguments...));
}

// The same as a test in progress.
template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS RunTest(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot, const ARGUMENTS&... arguments) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const TEST_IN_PROGRESS test(adapter);
    return CallTest(adapter, slot, arguments...);
}

// The same for a test that shows its phases in the test state by itself, and that may choose a
// loopback. They end with it.
template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS RunPhasedTest(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot,
                         const ARGUMENTS&... arguments) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    const SAVED_LOOPBACK loopback(adapter);
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    const SAVED_DESCRIPTION description(adapter);
    const uint32_t before = adapter->TestState;
    const VEK_STATUS status = CallTest(adapter, slot, arguments...);
    adapter->TestState = before;
    return status;
}

// Traces "<test> returning <status> - <its text>" and returns the status.
inline VEK_STATUS TraceResult(const char* test, VEK_STATUS status) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s returning %08x - %s\n", test, status,
                  VekDescribeStatus(status));
    return status;
}

inline void SelectQueues(const TULM_ADAPTER_NODE* adapter, const TULM_TXRX_PARAMETERS& parameters) {
    (void)VekSetCurrentTxQueue(adapter->VekHandle, parameters.TxQueueNumber);
    (void)VekSetCurrentRxQueue(adapter->VekHandle, parameters.RxQueueNumber);
}

// 0 when the adapter does not say.
inline uint32_t MaxFrameSize(const TULM_ADAPTER_NODE* adapter) {
    uint32_t size = 0;
    (void)VekGetMaxFrameSize(adapter->VekHandle, &size);
    return size;
}
