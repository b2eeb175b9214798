// The 100 Mb controller's self test, and the tests of its interrupt.
#include "entry/test_frame.h"
#include "module1/diagnostics/k20x_tests.h"
#include "module1/k20x_register_access.h"
#include "tulm/test_support.h"

namespace {

struct SELF_TEST_AREA {
    uint32_t RomSignature;
    uint32_t Result;  // 0: passed
};
constexpr uint32_t SELF_TEST_ALIGNMENT = 16;

constexpr uint8_t kFirstRevisionWithSelfTest = 8;
constexpr uint32_t kSelfTestAttempts = 100;
constexpr uint32_t kSelectiveResetUs = 20;
constexpr uint32_t kSelfTestMs = 20;

constexpr uint8_t ALL_CAUSES = 0xFF;
constexpr uint32_t kInterruptPolls = 100;
constexpr uint32_t kRegistrationPollUs = 20;
constexpr uint32_t kPropagationPollUs = 100;

struct SELF_TEST_BUFFERS {
    SELF_TEST_AREA* Host;
    void* Dma;
    uint64_t PhysicalAddress;
};

// Every port command unmasks the interrupts.
bool PassesSelfTest(const TULM_ADAPTER_NODE* adapter, const SELF_TEST_BUFFERS& buffers) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekWriteMacRegister32(handle, K20X_PORT, K20X_SELECTIVE_RESET);
    VekDelayMicroseconds(kSelectiveResetUs);
    (void)_VekK20xSetInterrupts(handle, 0);
    if (adapter->PciDevice.RevisionId < kFirstRevisionWithSelfTest) return true;

    SELF_TEST_AREA& area = *buffers.Host;
    area = {.RomSignature = 0, .Result = 0xFFFF'FFFF};
    VekUserToKernelMemcpy(buffers.Dma, &area, sizeof area);
    (void)VekWriteMacRegister32(handle, K20X_PORT,
                                static_cast<uint32_t>(buffers.PhysicalAddress) | K20X_SELF_TEST);
    VekDelayMilliseconds(kSelfTestMs);
    (void)_VekK20xSetInterrupts(handle, 0);
    VekKernelToUserMemcpy(&area, buffers.Dma, sizeof area);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmK20xTestAdapterRegisters: The RomSignature is 0x%X and Result is 0x%X\n",
                  area.RomSignature, area.Result);
    return area.RomSignature != 0 && area.Result == 0;
}

VEK_STATUS RunSelfTests(const TULM_ADAPTER_NODE* adapter, const SELF_TEST_BUFFERS& buffers,
                        const TULM_STOP_WORD* stop) {
    if (buffers.Host == nullptr || buffers.Dma == nullptr) return VEK_INVALID_PARAMETER;
    for (uint32_t attempt = 0; attempt < kSelfTestAttempts; ++attempt) {
        if (PassesSelfTest(adapter, buffers)) return VEK_SUCCESS;
        (void)VekResetAdapter(adapter->VekHandle);
        if (IsStopped(stop)) break;
    }
    return _TulmMakeStatus(TULM_REGISTER_TEST_FAILED);
}

// Returns the control register as it was.
uint8_t RaiseInterrupt(VEK_ADAPTER_HANDLE handle, bool masked) {
    const uint8_t control = _VekK20xRead8(handle, K20X_INTERRUPT_MASK);
    _VekK20xWrite8(handle, K20X_INTERRUPT_STATUS, ALL_CAUSES);
    _VekK20xWrite8(handle, K20X_INTERRUPT_MASK,
                   PutBits(PutBits(control, K20X_RAISE_INTERRUPT, 1), K20X_MASK_ALL, masked));
    return control;
}

bool WaitForInterrupt(VEK_ADAPTER_HANDLE handle, POLL_ORDER order, uint32_t pause) {
    return VekPoll(order, kInterruptPolls, pause,
                   [&] { return _VekK20xIsInterruptPending(handle); });
}

void RestoreAndMask(VEK_ADAPTER_HANDLE handle, uint8_t control) {
    _VekK20xWrite8(handle, K20X_INTERRUPT_MASK, control);
    (void)VekSetInterrupts(handle, 0);
}

}  // namespace

VEK_STATUS _TulmK20xTestAdapterRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                         TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekK20xStopAdapter(handle);

    SELF_TEST_BUFFERS buffers{};
    buffers.Host = VekAllocate<SELF_TEST_AREA>();
    buffers.Dma = VekAllocateDeviceDmaMemory(handle, sizeof(SELF_TEST_AREA), SELF_TEST_ALIGNMENT,
                                             &buffers.PhysicalAddress);
    const VEK_STATUS status = RunSelfTests(adapter, buffers, stop);
    VekFreeDeviceDmaMemory(handle, buffers.Dma);
    VekFreeMemory(buffers.Host);

    (void)VekResetAdapter(handle);
    (void)VekStopAdapter(handle);
    return status;
}

bool _TulmK20xTestInterruptRegistration(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekSetInterrupts(handle, 0);
    const uint8_t control = RaiseInterrupt(handle, true);
    const bool seen = WaitForInterrupt(handle, POLL_ORDER::PAUSE_THEN_READ, kRegistrationPollUs);
    if (seen) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Interrupt has been registered by the adapter\n");
    } else {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "Interrupt has not been registered by the adapter\n");
    }
    RestoreAndMask(handle, control);
    return seen;
}

VEK_STATUS _TulmK20xTestAdapterInterrupt(TULM_ADAPTER_NODE* adapter) {
    (void)TulmClearAdapterStatistics(adapter);
    (void)VekK20xStartAdapter(adapter->VekHandle);
    const bool seen = _TulmK20xTestInterruptRegistration(adapter);
    (void)VekStopAdapter(adapter->VekHandle);
    return seen ? VEK_SUCCESS : _TulmMakeStatus(TULM_INTERRUPT_TEST_FAILED);
}

bool _TulmK20xTestInterruptPropagation(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    (void)VekSetInterrupts(handle, 0);
    if (VekInitializeInterrupts(handle) != VEK_SUCCESS) return false;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Beginning Interrupt Propogation Test\n");
    const uint8_t control = RaiseInterrupt(handle, false);
    const bool seen = WaitForInterrupt(handle, POLL_ORDER::READ_THEN_PAUSE, kPropagationPollUs);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Interrupt has %s propagated to the system\n",
                  seen ? "been" : "not been");
    RestoreAndMask(handle, control);
    (void)VekUninitializeInterrupts(handle);
    return seen;
}
