/*
 * Tests the RDMA protocol engine in two ways: by adding and deleting an ARP entry, and by sending
 * buffers between two iWARP connections of the same port. The loopback keeps all it acquires in
 * one zeroed record, which is filled in order by connecting twice, preparing the buffers and
 * exchanging them. A single clean-up routine then reads from that record what exists and frees it,
 * however far the test came. The first failure of the test itself outranks one of the clean-up.
 */
#include "module5/diagnostics/brenq_protocol_engine_tests.h"

#include "adapter.h"
#include "module5/rdma/brenq_iwarp.h"
#include "packets/packet_data.h"
#include "tulm/adapter_list.h"
#include "tulm/status.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_RDMA | VEK_TRACE_INIT;
constexpr const char* kDisabled = "Failed to initialize PE: Protocol Engine is disabled\n";

constexpr uint32_t kAddresses[] = {0xC0A8'0101, 0xC0A8'0102};  // 192.168.1.1 and 2
constexpr uint16_t kPort = 1234;
constexpr uint32_t kBuffers = 5, kBufferBytes = 1024, kTagIndex = 1;
constexpr uint32_t kCompletionTimeMs = 100;

// Must start zeroed, because Free takes a null buffer or payload as never acquired.
struct LOOPBACK {
    TULM_ADAPTER_NODE* Adapter;
    VEK_ADAPTER_HANDLE Handle;
    uint8_t MacAddress[6];
    // Counted up before the attempt, so a connection that failed half way is freed too.
    uint32_t Begun;                      // connections
    VEK_IWARP_RESOURCES Connections[2];  // the first sends
    uint8_t* Payloads[kBuffers];
    VEK_IWARP_STAG SendTags[kBuffers];
    VEK_IWARP_STAG ReceiveTags[kBuffers];
};

// Folds every failure into TULM_VEK_INIT_FAILED. The original status is lost to the caller, and
// only the text tells the steps apart.
VEK_STATUS Check(VEK_STATUS status, const char* failure) {
    if (status == VEK_SUCCESS) return status;
    VekDebugPrint(kTrace, "%s", failure);
    return _TulmMakeStatus(TULM_VEK_INIT_FAILED);
}

// The same call does both jobs: an address adds the entry at index 0, and a null address removes
// it. A failed read of the MAC address keeps its own status, unlike the two table operations.
VEK_STATUS AddAndDeleteArpEntry(TULM_ADAPTER_NODE* adapter, VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VekTraceFailure(VekReadAdapterMacAddress(handle, adapter->MacAddress),
                                        kTrace, "Failed to read MAC address\n");
    if (status == VEK_SUCCESS)
        status = Check(_VekBrenqManagePeArpTable(handle, adapter->MacAddress, 0), kDisabled);
    return status == VEK_SUCCESS ? Check(_VekBrenqManagePeArpTable(handle, nullptr, 0),
                                         "Manage ARP Table failed to remove entry\n")
                                 : status;
}

VEK_STATUS Connect(LOOPBACK* test) {
    // The first call gives own 0 and id 1, the second own 1 and id 2. Swapping the addresses
    // through 1 - own makes each connection the other's peer.
    const uint16_t own = test->Begun++, id = own + 1;
    const VEK_IWARP_CONNECTION connection = {
        test->MacAddress, id,     kAddresses[own], kAddresses[1 - own], kPort, kPort, 0, id, id,
        nullptr,          nullptr};
    return Check(
        _VekBrenqInitializeIwarpResources(test->Handle, &connection, &test->Connections[own]),
        own == 0 ? "Failed to allocate iWARP resources for queue #1\n"
                 : "Failed to allocate iWARP resources for queue #2\n");
}

// Needs the first connection to be up, since every tag is registered under its Pd.
VEK_STATUS Register(LOOPBACK* test, VEK_IWARP_STAG* tag) {
    return Check(_VekBrenqRegisterPeSteeringTag(test->Handle, &test->Connections[0].Pd, kTagIndex,
                                                kBufferBytes, 0, tag),
                 "Failed to allocate STag resources for queue #1\n");
}

// May stop half way and frees nothing itself; whatever was acquired stays in the record for Free.
VEK_STATUS PrepareBuffers(LOOPBACK* test) {
    for (uint8_t*& payload : test->Payloads) {
        payload = VekAllocate<uint8_t>(kBufferBytes);
        if (payload == nullptr) return _TulmMakeStatus(TULM_VEK_INIT_FAILED);
    }
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kBuffers; ++i) {
        status = Register(test, &test->SendTags[i]);
        if (status != VEK_SUCCESS) return status;
        _TulmFillPacketPayload(test->Adapter, TULM_PATTERN_RANDOM, test->Payloads[i], kBufferBytes,
                               nullptr, 0);
        // The engine works on the tag's own buffer, so the random bytes have to be copied there
        // before the send is posted.
        VekUserToKernelMemcpy(test->SendTags[i].Buffer, test->Payloads[i], kBufferBytes);
    }
    for (uint32_t i = 0; i < kBuffers && status == VEK_SUCCESS; ++i)
        status = Register(test, &test->ReceiveTags[i]);
    return status;
}

// A work request that the engine has failed is a failed poll.
VEK_STATUS AwaitCompletion(VEK_IWARP_RESOURCES* connection) {
    // Remembered to tell an empty queue from a bad entry. A failed poll that moved the head has
    // consumed a completion, and waiting longer wouldn't bring it back.
    const uint32_t before = connection->Cq.user.ring.head;
    for (uint32_t waited = 0;; ++waited) {
        wardel_completion completion{};
        const VEK_STATUS status = _VekBrenqGetWorkQueueCompletion(connection, &completion);
        if (status == VEK_SUCCESS) return completion.error ? VEK_INITIALIZATION_FAILED : status;
        const bool was_bad = connection->Cq.user.ring.head != before;
        // The limit is tested after the poll, so there are up to 101 polls with 100 waits of 1 ms
        // between them.
        if (was_bad || waited == kCompletionTimeMs) return status;
        VekDelayMilliseconds(1);
    }
}

// All receives are posted before the first send, because an arriving iWARP send needs a posted
// buffer to land in. The sends then go one at a time, each awaited on both sides, so a failure
// stops the exchange at the buffer concerned.
VEK_STATUS Exchange(LOOPBACK* test) {
    auto& [sender, receiver] = test->Connections;
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < kBuffers && status == VEK_SUCCESS; ++i)
        status = _VekBrenqPostWorkRequestToIwarpReceiveQueue(&test->ReceiveTags[i], &receiver, i);
    for (uint32_t i = 0; i < kBuffers && status == VEK_SUCCESS; ++i) {
        status = _VekBrenqPostWorkRequestToIwarpSendQueue(&test->SendTags[i], &sender, i);
        if (status == VEK_SUCCESS) status = AwaitCompletion(&sender);
        if (status == VEK_SUCCESS) status = AwaitCompletion(&receiver);
    }
    return status;
}

// Goes against the order of acquisition: connections, then tags, payloads, and the engine last, as
// the earlier steps still need it. Only the first failure to free a connection is returned; the
// remaining steps run regardless.
VEK_STATUS Free(LOOPBACK* test) {
    VEK_STATUS result = VEK_SUCCESS;
    // With two connections begun this visits 1 and then 0, and with none it doesn't run at all.
    for (uint32_t own = test->Begun; own-- > 0;) {
        const VEK_STATUS status =
            Check(_VekBrenqFreeIwarpResources(test->Handle, &test->Connections[own]),
                  own == 0 ? "Failed to free iWARP resources for queue #1\n"
                           : "Failed to free iWARP resources for queue #2\n");
        if (result == VEK_SUCCESS) result = status;
    }
    for (auto* tags : {&test->SendTags, &test->ReceiveTags}) {
        for (VEK_IWARP_STAG& tag : *tags) {
            if (tag.Buffer != nullptr) (void)_VekBrenqFreePeSteeringTag(test->Handle, &tag);
        }
    }
    for (uint8_t* payload : test->Payloads) VekFreeMemory(payload);
    (void)VekTraceFailure(_VekBrenqReleaseProtocolEngine(test->Handle), kTrace,
                          "Failed to free PE\n");
    return result;
}

}  // namespace

VEK_STATUS _TulmBrenqPreconfiguredPeBasicTest(TULM_ADAPTER_NODE* adapter) {
    VekTraceEntry();
    VEK_ADAPTER_HANDLE handle = TulmGetAdapterHandle(adapter);
    if (handle == nullptr) return VEK_INVALID_HANDLE;
    VEK_STATUS status = Check(_VekBrenqInitializeProtocolEngine(handle, 0, 1), kDisabled);
    if (status != VEK_SUCCESS) return status;
    status = AddAndDeleteArpEntry(adapter, handle);
    // Released even when the ARP step failed, but the failure of that step is the one returned.
    const VEK_STATUS released =
        Check(_VekBrenqReleaseProtocolEngine(handle), "Failed to free PE\n");
    return status != VEK_SUCCESS ? status : released;
}

VEK_STATUS _TulmBrenqPreconfiguredIwarpLoopbackTest(TULM_ADAPTER_NODE* adapter) {
    VekTraceEntry();
    LOOPBACK test{};
    test.Adapter = adapter;
    test.Handle = TulmGetAdapterHandle(adapter);
    if (test.Handle == nullptr) return VEK_INVALID_HANDLE;
    VEK_STATUS status = VekReadAdapterMacAddress(test.Handle, test.MacAddress);
    if (status == VEK_SUCCESS)
        status = Check(_VekBrenqInitializeProtocolEngine(test.Handle, 0, 1), kDisabled);
    // Until the engine is up there is nothing to free, so this is the last plain return; every
    // later failure must pass through Free.
    if (status != VEK_SUCCESS) return status;
    status = Connect(&test);
    if (status == VEK_SUCCESS) status = Connect(&test);
    if (status == VEK_SUCCESS) status = PrepareBuffers(&test);
    if (status == VEK_SUCCESS) status = Exchange(&test);
    const VEK_STATUS freed = Free(&test);
    return status != VEK_SUCCESS ? status : freed;
}
