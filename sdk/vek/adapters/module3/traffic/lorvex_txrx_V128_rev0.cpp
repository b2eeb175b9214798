#include "module3/traffic/lorvex_txrx_V128_rev0.h"

#include <cstring>

#include "module3/traffic/lorvex_receive.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "module3/traffic/lorvex_transmit.h"
#include "registers/repeated_write.h"

namespace {

constexpr LORVEX_FORM kInverted = LORVEX_FORM::INVERTED;

void TracePost(uint32_t queue, const LORVEX_DESCRIPTOR& descriptor) {
    const uint32_t* word = descriptor.Word;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Transmit Descriptor (Queue = %X):\n", queue);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "  Lower: %08X'%08X\n", word[1], word[0]);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "  Upper: %08X'%08X\n", word[3], word[2]);
}

}  // namespace

VEK_STATUS _VekLorvexV128Rev0TransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle,
                                                              uint32_t queue, const void* packet,
                                                              uint32_t length, uint32_t* flags,
                                                              void* descriptor) {
    LORVEX_DESCRIPTOR posted;
    uint32_t buffer = VEK_NO_TRANSMIT_BUFFER;
    const VEK_STATUS status = _VekLorvexPreparePost(handle, queue, packet, length, descriptor,
                                                    kInverted, &posted, &buffer);
    if (status != VEK_SUCCESS) return status;
    TracePost(queue, posted);
    posted = _VekLorvexInvert(posted);
    TracePost(queue, posted);
    _VekLorvexPost(handle, queue, posted, buffer);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexV128Rev0TransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    const void* packet, uint32_t length,
                                                    uint32_t polls, uint32_t* flags) {
    const VEK_STATUS status = _VekLorvexTransmitData(handle, queue, packet, length, flags);
    if (status != VEK_SUCCESS) return status;
    return _VekLorvexV128Rev0WaitForTransmitDone(handle, _VekLorvexTxRing(handle, queue), polls,
                                                 queue);
}

// Only a copy is turned back: in the ring it would read as busy at the next count.
VEK_STATUS _VekLorvexV128Rev0WaitForTransmitDone(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                                 uint32_t polls, uint32_t queue) {
    return _VekLorvexAwaitLastPost(handle, ring, polls, queue, kInverted);
}

VEK_STATUS _VekLorvexV128Rev0TransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t queue, uint32_t* count) {
    VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                  "In _VekLorvexV128Rev0TransmitDescriptorCountOnQueue function\n");
    return _VekLorvexCountFreeDescriptors(handle, queue, kInverted, count);
}

VEK_STATUS _VekLorvexV128Rev0LoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                         const void* data, uint32_t length, uint32_t packet_length,
                                         uint32_t* count) {
    return _VekLorvexLoadRing(handle, queue, data, length, packet_length, count, kInverted);
}

VEK_STATUS _VekLorvexV128Rev0TransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             const void* data, uint32_t length,
                                             uint32_t packet_length, uint32_t* count) {
    return _VekLorvexSendLoaded(handle, queue, data, length, packet_length, count, kInverted);
}

VEK_STATUS _VekLorvexV128Rev0ReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle,
                                                             uint32_t queue, void* buffer,
                                                             uint32_t* length, uint32_t* flags,
                                                             void* descriptor) {
    if (flags != nullptr) *flags = 0;
    const lorvex_queue_ring* ring = _VekLorvexProgrammedRxRing(handle, queue);
    if (ring == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    const uint32_t index = ring->receive.next_to_clean;
    LORVEX_DESCRIPTOR found = _VekLorvexReadSlot(*ring, index);
    if (_VekLorvexIsInverted(found)) {
        VekDebugPrint(VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE,
                      "Inverting RX descriptor because buffer address starting in FF detected.");
        found = _VekLorvexInvert(found);
    }
    const LORVEX_RECEIVED received = _VekLorvexDecodeReceived(*ring, found);
    if (flags != nullptr) *flags = received.Flags;

    if (received.Done) {
        _VekLorvexCopyReceived(*ring, received.Length, buffer, length);
        if (descriptor != nullptr) std::memcpy(descriptor, &found, sizeof found);
        _VekLorvexV128Rev0ReturnReceiveDescriptor(handle, queue, index);
    } else {
        VekDebugPrint(VEK_TRACE_DESCRIPTORS,
                      "VekLorvexReceiveDataAndDescriptor: Resource not available.  Queue = %X\n",
                      queue);
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Descriptor V-Address: %08X\n",
                      _VekLorvexLow(reinterpret_cast<uintptr_t>(ring->ring)));
        VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Descriptor Physical:  %08X\n",
                      _VekLorvexLow(ring->ring_physical));
    }
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "Receive Descriptor (Queue %X):\n", queue);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "  Lower (Buffer Address): %08X'%08X\n", found.Word[1],
                  found.Word[0]);
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "  Upper: %08X'%08X\n", found.Word[3], found.Word[2]);
    return received.Done ? VEK_SUCCESS : VEK_RESOURCE_UNAVAILABLE;
}

void _VekLorvexV128Rev0ReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               uint32_t index) {
    _VekLorvexRearm(handle, queue, index, kInverted);
}

VEK_STATUS _VekLorvexV128Rev0GetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t queue, uint32_t* count) {
    return _VekLorvexCountReceived(handle, queue, kInverted, count);
}

VEK_STATUS _VekLorvexV128Rev0SetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable == 1) {
        (void)_VekChangeMacRegister32(handle, LORVEX_FILTER_CONTROL,
                                      LORVEX_FILTER_ALL_UNICAST | LORVEX_FILTER_ALL_MULTICAST, 0);
    }
    _VekV128SwitchPools(handle, enable == 1);
    return VEK_SUCCESS;
}
