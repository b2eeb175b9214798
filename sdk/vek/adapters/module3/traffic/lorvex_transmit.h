// Sending on a queue: single packets, preloaded rings and the blast layout. One thread a queue.
// A queue whose ring is missing or not programmed has no resources: VEK_RESOURCE_UNAVAILABLE.
// A `descriptor` has 16 bytes and is only read.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_ring_access.h"

// ---- Single packets

// *flags: bit 0 ends the packet, as null does; on a legacy ring bit 2 inserts the tag in bits
// 31:16.
VEK_STATUS _VekLorvexTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                  uint32_t length, uint32_t* flags);
// Needs three free resources, four before the end of a packet.
VEK_STATUS _VekLorvexTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      const void* packet, uint32_t length,
                                                      uint32_t* flags, void* descriptor);
VEK_STATUS _VekLorvexTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               void* descriptor);

// `polls` are 1 microsecond apart. After VEK_TRANSMIT_TIMEOUT the packet is still posted.
VEK_STATUS _VekLorvexTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                            const void* packet, uint32_t length, uint32_t polls,
                                            uint32_t* flags);
VEK_STATUS _VekLorvexTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                                uint32_t queue, const void* packet,
                                                                uint32_t length, uint32_t polls,
                                                                uint32_t* flags, void* descriptor);
VEK_STATUS _VekLorvexWaitForTransmitDone(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                         uint32_t polls, uint32_t queue);

// Also gives the buffers of finished descriptors back to the pool.
VEK_STATUS _VekLorvexGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                       uint32_t* count);

// ---- Preloaded rings

// Loads packets for *count descriptors, those of `data` in turn, and sends nothing. All ones load
// the whole ring, up to the frames that still wait. They replace what the queue has loaded and not
// sent; of a ring that was loaded whole, a smaller batch replaces only what comes next.
VEK_STATUS _VekLorvexLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                 uint32_t length, uint32_t packet_length, uint32_t* count);
// Without data it sends what is loaded. *count: wanted, then sent, which may be 0. Only a ring that
// was loaded whole can be sent again. Other queues take its packets when they would find the pool
// empty for good; then this gives VEK_RESOURCE_UNAVAILABLE until it is loaded anew.
VEK_STATUS _VekLorvexTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                     uint32_t length, uint32_t packet_length, uint32_t* count);

// ---- The blast layout

// Adds a packet to the current queue; when that is full, the next one becomes current.
VEK_STATUS _VekLorvexReadPacketBufferInfo(VEK_ADAPTER_HANDLE handle, const void* packet,
                                          uint32_t length);
// Hands the controller all of the ring but one descriptor.
VEK_STATUS _VekLorvexAssignTransmitBuffers(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t* count);

// ---- The steps that the first generation's revision 0 has in common with the others

// Checks for room and, for a packet, puts it into the pool's *buffer, which *posted then names.
VEK_STATUS _VekLorvexPreparePost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                 uint32_t length, const void* descriptor, LORVEX_FORM form,
                                 LORVEX_DESCRIPTOR* posted, uint32_t* buffer);
// Writes the descriptor as it is and moves the tail behind it.
void _VekLorvexPost(VEK_ADAPTER_HANDLE handle, uint32_t queue, const LORVEX_DESCRIPTOR& descriptor,
                    uint32_t buffer);
VEK_STATUS _VekLorvexAwaitLastPost(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                   uint32_t polls, uint32_t queue, LORVEX_FORM form);
VEK_STATUS _VekLorvexCountFreeDescriptors(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                          LORVEX_FORM form, uint32_t* count);
VEK_STATUS _VekLorvexLoadRing(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                              uint32_t length, uint32_t packet_length, uint32_t* count,
                              LORVEX_FORM form);
VEK_STATUS _VekLorvexSendLoaded(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count,
                                LORVEX_FORM form);
