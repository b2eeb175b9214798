// The steps that test entry points are made of.
#pragma once
#include "tulm/diagnostics.h"
#include "tulm/status.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

using SLOTS = TULM_DIAGNOSTICS_FUNCTION_TABLE;

constexpr VEK_DEBUG_MASK TULM_TRACE_TEST_ENTRY = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_ENTRY;
constexpr VEK_DEBUG_MASK TULM_TRACE_TEST_ERROR = VEK_TRACE_DIAGNOSTICS | VEK_TRACE_ERROR;
constexpr VEK_DEBUG_MASK TULM_TRACE_PACKETS = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

// Shows in the adapter's test state, for as long as it lives, that a test runs.
struct TEST_IN_PROGRESS {
    explicit TEST_IN_PROGRESS(TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
        Adapter->TestState = TULM_STATE_TESTING;
    }
    ~TEST_IN_PROGRESS() { Adapter->TestState = TULM_STATE_IDLE; }
    TEST_IN_PROGRESS(const TEST_IN_PROGRESS&) = delete;

    TULM_ADAPTER_NODE* const Adapter;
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

// The same for a test that shows its phases in the test state by itself. They end with it.
template <typename SLOT, typename... ARGUMENTS>
VEK_STATUS RunPhasedTest(TULM_ADAPTER_NODE* adapter, SLOT SLOTS::*slot,
                         const ARGUMENTS&... arguments) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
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

// Puts the adapter's enabled offloads back as they were when it was made.
struct SAVED_OFFLOADS {
    explicit SAVED_OFFLOADS(const TULM_ADAPTER_NODE* adapter)
        : Handle(adapter->VekHandle), Offloads(VekGetEnabledOffloads(Handle)) {}
    ~SAVED_OFFLOADS() { (void)VekSetChecksumOffload(Handle, Offloads); }
    SAVED_OFFLOADS(const SAVED_OFFLOADS&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    const VEK_CAPABILITY_MASK Offloads;
};

// 0 when the adapter does not say.
inline uint32_t MaxFrameSize(const TULM_ADAPTER_NODE* adapter) {
    uint32_t size = 0;
    (void)VekGetMaxFrameSize(adapter->VekHandle, &size);
    return size;
}

inline VEK_STATUS ReadLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->Size = sizeof *settings;
    return VekGetLinkSettings(adapter->VekHandle, settings);
}

// Nothing happens for null. A link that does not come up shows in the test that follows.
inline void ApplyLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    if (settings != nullptr) (void)VekResetLink(adapter->VekHandle, settings, nullptr);
}

// Puts back the loopback that the port's link settings named when it was made. For tests of the
// families whose loopback outlives a reset of the adapter.
struct SAVED_LOOPBACK {
    explicit SAVED_LOOPBACK(const TULM_ADAPTER_NODE* adapter) : Adapter(adapter) {
        VEK_LINK_SETTINGS settings;
        (void)ReadLinkSettings(adapter, &settings);
        Mode = settings.LoopbackMode;
    }
    ~SAVED_LOOPBACK() {
        VEK_LINK_SETTINGS settings;
        (void)ReadLinkSettings(Adapter, &settings);
        if (settings.LoopbackMode == Mode) return;
        settings.LoopbackMode = Mode != TULM_LOOPBACK_UNCHANGED ? Mode : TULM_LOOPBACK_NONE;
        ApplyLinkSettings(Adapter, &settings);
    }
    SAVED_LOOPBACK(const SAVED_LOOPBACK&) = delete;

    const TULM_ADAPTER_NODE* const Adapter;
    uint32_t Mode;
};
