/*
 * Switches two virtual functions on, lets each exchange frames with itself, tries the mailbox
 * between the port and the first, and sends a frame from the first to the second.
 * _TulmGenericTestIov leaves the work to RunIovTest, which needs the port in loopback with link
 * before it switches the functions on and opens them as adapters from a list. Behind the tests,
 * passed or failed, it releases those adapters, frees the list and switches the functions off, in
 * that order. The first failure decides the status.
 */
#include "generic/virtual_functions.h"

#include <cstring>
#include <initializer_list>

#include "engine/test_steps.h"
#include "entry/parameter_sets.h"
#include "generic/link.h"
#include "packets/layout.h"
#include "tulm/adapter_list.h"
#include "tulm/test_support.h"
#include "tulm/traffic_entries.h"

namespace {

// The exchange needs a sender and a receiver, and TestFunctions unpacks the array into exactly two
// names, so another count would not compile there.
constexpr uint32_t kFunctions = 2;
constexpr uint32_t kSendPolls = 500;
// A delay of 1 ms precedes each poll, so a frame that never comes costs at least 500 ms.
constexpr uint32_t kReceivePolls = 500;

void Trace(const char* text) { VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", text); }

// Both return the status.
VEK_STATUS Report(VEK_STATUS status, const char* what) {
    return VekTraceFailure(status, VEK_TRACE_DIAGNOSTICS,
                           " _TulmGenericTestIov: %s code 0x%08x - %s\n", what, status,
                           VekDescribeStatus(status));
}

// Support is checked before the reset, so a port with fewer than two functions is left as it was.
// A failure up to the wait for the link returns before the functions are switched on, and
// RunIovTest then has nothing to release.
VEK_STATUS SwitchFunctionsOn(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    if (VekGetNumOfSupportedVfs(handle) < kFunctions) {
        return VekTraceFailure(_TulmMakeStatus(TULM_TEST_NOT_SUPPORTED), TULM_TRACE_TEST_ERROR,
                               " _TulmGenericTestIov: Error no supported VF's.\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " _TulmGenericTestIov: Enabling %d VFs for testing.\n",
                  kFunctions);
    (void)VekResetAdapter(handle);
    const VEK_STATUS status = _TulmResetLinkToDefaultLoopback(adapter, nullptr);
    if (status != VEK_SUCCESS) return Report(status, "Could not setup loopback mode");
    if (!TulmWaitForValidLink(adapter, stop, 0))
        return Report(VEK_NO_LINK, "Could establish link error");
    return Report(VekEnableVirtualDevices(handle, kFunctions, 1), "Could not enable VFs error");
}

// Release relies on the nulls here: an entry stays null when its function was not found, or when
// an earlier one failed and the loop never got to it.
struct FUNCTIONS {
    TULM_ADAPTER_LIST* List;
    TULM_ADAPTER_NODE* Adapters[kFunctions] = {};  // found so far
};

VEK_STATUS TestEachAlone(FUNCTIONS& functions, TULM_STOP_WORD* stop) {
    for (uint32_t i = 0; i < kFunctions; ++i) {
        functions.Adapters[i] = TulmGetNthAdapter(functions.List, i);
        // A missing function is traced but does not end the loop. The check behind the loop turns
        // it into the status.
        if (functions.Adapters[i] == nullptr) {
            VekDebugPrint(TULM_TRACE_TEST_ERROR, " _TulmGenericTestIov: VF[%X] not found.\n", i);
            continue;
        }
        const VEK_STATUS status = TulmTestIovTransmitAndReceive(functions.Adapters[i], stop);
        if (status != VEK_SUCCESS) return status;
    }
    // The list has no gaps.
    return functions.Adapters[kFunctions - 1] != nullptr ? VEK_SUCCESS
                                                         : _TulmMakeStatus(TULM_TEST_NOT_SUPPORTED);
}

// Success of TestEachAlone means that both entries are set, so the exchange, which does not check
// its pointers, may use them.
VEK_STATUS TestFunctions(TULM_ADAPTER_NODE* adapter, FUNCTIONS& functions, TULM_STOP_WORD* stop) {
    VEK_STATUS status = TestEachAlone(functions, stop);
    const auto& [first, second] = functions.Adapters;
    if (status == VEK_SUCCESS) status = _TulmTestIovMailbox(adapter, first, stop);
    if (status == VEK_SUCCESS) status = _TulmTestIovTwoVfTxRx(first, second, stop);
    return status;
}

// The adapters came out of the list, so they are released before it is freed.
void Release(FUNCTIONS& functions) {
    for (uint32_t i = 0; i < kFunctions; ++i) {
        if (functions.Adapters[i] == nullptr) continue;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " _TulmGenericTestIov: Releasing virtual adapter %d\n",
                      i);
        (void)TulmReleaseAdapter(functions.Adapters[i]);
    }
    TulmFreeAdapterList(&functions.List);
}

VEK_STATUS RunIovTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    VEK_STATUS status = SwitchFunctionsOn(adapter, stop);
    if (status != VEK_SUCCESS) return status;
    FUNCTIONS functions{TulmInitializeVirtualFunctionAdapters(adapter, kFunctions)};
    // No return here: without a list no function is found, TestEachAlone answers
    // TULM_TEST_NOT_SUPPORTED, and the functions are still switched off below.
    if (functions.List == nullptr) {
        VekDebugPrint(TULM_TRACE_TEST_ERROR, " _TulmGenericTestIov: VF adapter list not found.\n");
    }
    status = TestFunctions(adapter, functions, stop);
    Release(functions);
    Trace(" _TulmGenericTestIov: Disabling virtual functions in config space");
    (void)VekEnableVirtualDevices(adapter->VekHandle, kFunctions, 0);
    return status;
}

// ---- From one function to the other

// Another frame may come first.
VEK_STATUS AwaitFrame(VEK_ADAPTER_HANDLE receiver, const uint8_t* frame, uint32_t frame_length,
                      uint8_t* received, const TULM_STOP_WORD* stop) {
    // Each poll overwrites this, so the result is that of the last poll. A damaged frame followed
    // by empty polls therefore ends with the receive call's own status, not with
    // TULM_PACKET_NOT_RECEIVED.
    VEK_STATUS status = _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED);
    for (uint32_t i = 0; i < kReceivePolls; ++i) {
        if (IsStopped(stop)) return VEK_SUCCESS;
        VekDelayMilliseconds(1);
        // The call takes the room in the buffer and gives back the frame's length. Without a fresh
        // value, a short stray frame would shrink the room for the next one.
        uint32_t length = TULM_TEST_PACKET_SIZE;
        status = VekReceiveData(receiver, received, &length, nullptr);
        if (status != VEK_SUCCESS) continue;
        Trace(" _TulmTestIovTwoVfTxRx:Packet received");
        if (length == frame_length && std::memcmp(received, frame, length) == 0) {
            Trace(" _TulmTestIovTwoVfTxRx:Packet validated correctly.");
            return VEK_SUCCESS;
        }
        Trace(
            " _TulmTestIovTwoVfTxRx:Packet failed validation. Will see if another packet exists.");
        status = TULM_PACKET_NOT_RECEIVED;
    }
    return status;
}

VEK_STATUS SendFrame(TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* receiver, uint8_t* frame,
                     uint8_t* received, const TULM_STOP_WORD* stop) {
    // The frame is addressed to the receiver's own MAC address. A length of 0 means that none was
    // built, and becomes VEK_INVALID_PARAMETER below without a transmission.
    const uint32_t length = TulmBuildPacketWithFormat(sender, receiver->MacAddress,
                                                      TULM_HEADER_TEST, TULM_PATTERN_INCREMENTING,
                                                      TULM_TEST_PACKET_SIZE, nullptr, 0, frame);
    (void)VekSetTransmitUnit(sender->VekHandle, 1);
    (void)VekSetReceiveUnit(receiver->VekHandle, 1);
    Trace(" _TulmTestIovTwoVfTxRx: Transmitting packet from VF1 to VF2");
    const VEK_STATUS status = length != 0 ? VekTransmitDataAndConfirm(sender->VekHandle, frame,
                                                                      length, kSendPolls, nullptr)
                                          : VEK_INVALID_PARAMETER;
    if (status == VEK_SUCCESS)
        return AwaitFrame(receiver->VekHandle, frame, length, received, stop);
    return VekTraceFailure(status, VEK_TRACE_DIAGNOSTICS,
                           " _TulmTestIovTwoVfTxRx:Transmit failed code 0x%08x - %s\n", status,
                           VekDescribeStatus(status));
}

}  // namespace

// Only VEK_NO_LINK is forgiven under a stop; another failure keeps its status even then.
VEK_STATUS _TulmGenericTestIov(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    Trace("Entering _TulmGenericTestIov and enabling virtual functions");
    VEK_STATUS status = RunIovTest(adapter, stop);
    // A wait for the link that was stopped is no failure.
    if (status == VEK_NO_LINK && IsStopped(stop)) status = VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmGenericTestIov: returning code 0x%08x - %s\n",
                  status, VekDescribeStatus(status));
    return status;
}

// The work is done by the adapter's own TestIovMailbox slot; an empty slot gives
// VEK_NOT_IMPLEMENTED. The null check also covers a function that was never found.
VEK_STATUS _TulmTestIovMailbox(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* virtual_function,
                               TULM_STOP_WORD* stop) {
    if (virtual_function == nullptr || stop == nullptr) return VEK_INVALID_PARAMETER;
    return CallSlot(adapter, &SLOTS::TestIovMailbox, virtual_function, stop);
}

// Both buffers are taken before the resets, so a failed allocation returns with the two functions
// untouched.
VEK_STATUS _TulmTestIovTwoVfTxRx(TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* receiver,
                                 TULM_STOP_WORD* stop) {
    const PACKET_BUFFER frame(true, TULM_TEST_PACKET_SIZE), received(true, TULM_TEST_PACKET_SIZE);
    if (frame == nullptr || received == nullptr) return VEK_ALLOCATION_FAILED;
    Trace("\nEntering _TulmTestIovTwoVfTxRx to test switch packet buffer");
    for (const TULM_ADAPTER_NODE* function : {sender, receiver})
        (void)VekResetAdapter(function->VekHandle);
    // The status is kept while both functions are stopped, so they stop after a failed exchange
    // too.
    const VEK_STATUS status = SendFrame(sender, receiver, frame, received, stop);
    for (const TULM_ADAPTER_NODE* function : {sender, receiver})
        (void)VekStopAdapter(function->VekHandle);
    return status;
}
