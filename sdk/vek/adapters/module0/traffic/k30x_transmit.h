// Sending packets through a 1 GbE adapter, one by one or from a preloaded ring.
// VEK_RESOURCE_UNAVAILABLE: the queue has no ring, or too few descriptors or buffers are free.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `flags`: bit 0 end of packet, bit 2 insert the tag in bits 31:16 (legacy descriptors only, and
// before the K365 only while the VLAN filter is on). Null stands for the end of a packet. `polls`
// counts microseconds.
VEK_STATUS _VekK30xTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* packet,
                                uint32_t length, uint32_t* flags);
VEK_STATUS _VekK30xTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                          const void* packet, uint32_t length, uint32_t polls,
                                          uint32_t* flags);

// With the caller's own 16 bytes, which receive the buffer's address and the length. `packet` may
// be null; `flags` is not read.
VEK_STATUS _VekK30xTransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    const void* packet, uint32_t length,
                                                    uint32_t* flags, void* descriptor);
VEK_STATUS _VekK30xTransmitDataAndDescriptorOnQueueAndConfirm(VEK_ADAPTER_HANDLE handle,
                                                              uint32_t queue, const void* packet,
                                                              uint32_t length, uint32_t polls,
                                                              uint32_t* flags, void* descriptor);
VEK_STATUS _VekK30xTransmitDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             void* descriptor);

// Loads packets for *count descriptors: those of `data`, over and over. *count becomes the number
// loaded; 0xFFFFFFFF asks for the whole ring, of which frames that wait keep their part. They
// replace what the queue has loaded and not sent; of a ring that was loaded whole, a smaller batch
// replaces only what comes next.
VEK_STATUS _VekK30xLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                               uint32_t length, uint32_t packet_length, uint32_t* count);
// Loads `data` unless it is null, then sends what is loaded. *count becomes the number sent. Only a
// ring that was loaded whole can be sent again. Other queues take its packets when they would find
// the pool empty for good; then this gives VEK_RESOURCE_UNAVAILABLE until it is loaded anew.
VEK_STATUS _VekK30xTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                   uint32_t length, uint32_t packet_length, uint32_t* count);
