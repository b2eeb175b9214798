// Sending single packets on the queues of jorsk_queues.h, and counting their free descriptors.
// VEK_RESOURCE_UNAVAILABLE: the queue is full, or has not been set up.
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
// For the descriptor sent last.
VEK_STATUS _VekJorskWaitForTransmitCompletion(VEK_ADAPTER_HANDLE handle,
                                              const VEK_JORSK_TX_QUEUE& ring, uint32_t polls,
                                              uint32_t queue);

// ---- Counting

// Free descriptors less one. Gives the buffers of sent packets back to the pool.
VEK_STATUS _VekJorskGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count);
// All free descriptors; it changes nothing.
VEK_STATUS _VekJorskGetTransmitResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    uint32_t* count);

// ---- What waits because the queue or the transmit unit is off

// The first descriptor that the device has not sent; next to use when there is none.
uint32_t JorskFindWaiting(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// In push mode the device has to be given them again: a queue that is off keeps none.
void JorskPushWaiting(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// ---- What bursts have in common with single packets; the last two inside VekWithTransmitRings

void JorskDescribeBuffer(VEK_ADAPTER_HANDLE handle, uint32_t buffer, uint32_t length,
                         VEK_JORSK_TX_DESCRIPTOR* descriptor);
// Puts it at next to use, and in push mode gives it to the device.
VEK_STATUS JorskPostDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                               const VEK_JORSK_TX_DESCRIPTOR& descriptor);
// Gives the device all that was posted in pull mode.
VEK_STATUS JorskMoveTransmitTail(VEK_ADAPTER_HANDLE handle, uint32_t queue);
