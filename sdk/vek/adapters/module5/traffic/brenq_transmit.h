// Sending packets. Their data is copied into buffers of the adapter's pool, which return to it when
// a count or a confirmation finds them sent. Threads may work at once on different queues, unless
// they use offloads: the adapter has one configuration record for all queues.
//
// `flags` may be null, which sends a whole packet without a tag.
#pragma once
#include <cstdint>

#include "module5/traffic/brenq_queue_ring.h"
#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

constexpr BIT_FIELD BRENQ_SEND_VLAN_TAG = Bits(31, 16);
constexpr BIT_FIELD BRENQ_SEND_INSERT_TAG = Bits(2, 2);
constexpr BIT_FIELD BRENQ_SEND_END_OF_PACKET = Bits(0, 0);

// With the offloads that are on and that the adapter's configuration record describes.
// VEK_RESOURCE_UNAVAILABLE while the ring is full or the pool empty; no failure leaves anything
// posted.
VEK_STATUS _VekBrenqTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                 uint32_t length, uint32_t* flags);

// Post the caller's descriptor of 16 bytes, which stays as it is. A data descriptor gets the
// packet's address and length, if there is one; a context descriptor waits for the next of them.
// `flags` is not used.
VEK_STATUS _VekBrenqTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                     const void* packet, uint32_t length,
                                                     uint32_t* flags, void* descriptor);
VEK_STATUS _VekBrenqTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                              void* descriptor);

// These look polls + 1 times, a microsecond apart, whether the last descriptor is done. After
// VEK_TRANSMIT_TIMEOUT the packet is still in the ring.
VEK_STATUS _VekBrenqTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           const void* packet, uint32_t length, uint32_t polls,
                                           uint32_t* flags);
VEK_STATUS _VekBrenqTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                               uint32_t queue, const void* packet,
                                                               uint32_t length, uint32_t polls,
                                                               uint32_t* flags, void* descriptor);
VEK_STATUS _VekBrenqWaitForTransmitCompletion(VEK_ADAPTER_HANDLE handle, brenq_queue_ring* ring,
                                              uint32_t polls, uint32_t queue);

// The free descriptors, less two that keep the tail from reaching the head.
VEK_STATUS _VekBrenqGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count);

// Loads packets for *count descriptors (all ones: the whole ring, busy or not) and answers for how
// many it did: those of `data` in turn, again and again. They replace what the queue has loaded and
// not sent; of a ring that was loaded whole, a smaller batch replaces only what comes next. In VSI
// loopback a packet takes two descriptors.
VEK_STATUS _VekBrenqLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count);
// Loads `data` unless it is null, then sends what is loaded with one move of the tail: *count
// descriptors, as far as the ring has room. Answers how many it sent. Only a ring that was loaded
// whole can be sent again. Other queues take its packets when they would find the pool empty for
// good; then this gives VEK_RESOURCE_UNAVAILABLE until it is loaded anew.
VEK_STATUS _VekBrenqTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count);
