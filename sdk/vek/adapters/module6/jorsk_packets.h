// Sending and receiving on the queues of jorsk_queues.h.
// VEK_RESOURCE_UNAVAILABLE: the queue is full, or empty, or has not been set up.
#pragma once
#include <cstdint>

#include "module6/jorsk_queues.h"

// ---- Single packets. `descriptor` is a VEK_JORSK_TX_DESCRIPTOR; with a packet it is completed.

// *flags: 0x4 sends the VLAN tag in its upper half, 0x10 leaves the checksums as they are.
VEK_STATUS _VekJorskTransmitDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        const void* packet, uint32_t length, uint32_t* flags);
VEK_STATUS _VekJorskTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     const void* packet, uint32_t length,
                                                     uint32_t* flags, void* descriptor);
VEK_STATUS _VekJorskTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* descriptor);
VEK_STATUS _VekJorskTransmitDataOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                  const void* packet, uint32_t length,
                                                  uint32_t polls, uint32_t* flags);
VEK_STATUS _VekJorskTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                               uint32_t queue, const void* packet,
                                                               uint32_t length, uint32_t polls,
                                                               uint32_t* flags, void* descriptor);
VEK_STATUS _VekJorskPushTransmitDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t index,
                                           const VEK_JORSK_TX_DESCRIPTOR& descriptor);
// For the descriptor sent last. Its buffer goes back to the pool with the next count.
VEK_STATUS _VekJorskWaitForTransmitCompletion(VEK_ADAPTER_HANDLE handle,
                                              const VEK_JORSK_TX_QUEUE& ring, uint32_t polls,
                                              uint32_t queue);

// ---- Bursts. *count becomes the number of descriptors loaded, or sent.

// Fills descriptors with the packets in turn, in place of any that were loaded before. In a ring
// that was loaded whole, the others stay.
VEK_STATUS _VekJorskLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count);
// Without data it sends what is loaded; a ring that was loaded whole can be sent again and again.
// When other queues run out of buffers they take those of its sent packets, and it goes on with
// their frames until it is loaded anew. One descriptor always stays the host's. What is loaded but
// not sent is lost when another packet would find the pool empty for good.
VEK_STATUS _VekJorskTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count);

// ---- Counting

// Free descriptors less one. Gives the buffers of sent packets back to the pool.
VEK_STATUS _VekJorskGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count);
// All free descriptors; it changes nothing.
VEK_STATUS _VekJorskGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    uint32_t* count);
// By head and tail, which is the default, it counts one too many.
VEK_STATUS _VekJorskGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count);

// ---- Receiving; every pointer may be null

VEK_STATUS _VekJorskReceiveDataOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                       uint32_t* length, uint32_t* flags);
VEK_STATUS _VekJorskReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    void* buffer, uint32_t* length, uint32_t* flags,
                                                    void* descriptor);
VEK_STATUS _VekJorskReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            uint32_t index);
// VEK_NOT_ENABLED: the packet was not hashed.
VEK_STATUS _VekJorskGetRssInfoFromDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             const VEK_JORSK_RX_DESCRIPTOR& descriptor,
                                             uint32_t* flags);

uint32_t _VekJorskGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);

// The family has none of these three.
uint32_t _VekJorskGetHwStatFailures(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                        const uint8_t* address);
