// Packets on the adapter's one queue, and the buffers for them.
// The public operations have checked the queue's number. Without a started adapter, or with its
// resources freed, sending and receiving give VEK_RESOURCE_UNAVAILABLE.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t MOXEL_REPORT_COMPLETION = 0x8;  // among the flags of a transmit
constexpr uint32_t MOXEL_END_OF_FRAME = 0x1;       // the flags of every received packet

// ---- Resources. A count of 0 or all ones is the default; what exists already stays.

VEK_STATUS _VekMoxelAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                              uint64_t reserved);
// Forgets the loaded packets. With transmits in flight it switches the transmit unit off.
VEK_STATUS _VekMoxelFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
// Never fewer buffers than the ring has slots.
VEK_STATUS VekMoxelAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved, uint32_t queue);
VEK_STATUS _VekMoxelAllocateDefaultReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                                    uint64_t reserved);
// On a started adapter this switches the receive unit off and drops the packets that are waiting.
VEK_STATUS _VekMoxelFreeReceiveResourcesPerQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekMoxelFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
void _VekMoxelFillReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// ---- Units and queues

VEK_STATUS _VekMoxelSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// Stays off, with VEK_RESOURCE_UNAVAILABLE, while the receive ring names buffers that were freed.
VEK_STATUS _VekMoxelSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekMoxelSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekMoxelSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
uint32_t _VekMoxelGetTxQueueCount(VEK_ADAPTER_HANDLE handle);
uint32_t _VekMoxelGetRxQueueCount(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekMoxelGetTransmitDescriptorCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekMoxelGetTransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                      uint32_t* count);
// The packets that are waiting.
VEK_STATUS _VekMoxelGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count);

// ---- Packets

VEK_STATUS _VekMoxelPostTransmitPacket(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                       uint32_t length, const uint32_t* flags);
// Both wait for the completion. `flags` may be null.
VEK_STATUS _VekMoxelTransmitData(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                 uint32_t length, uint32_t* flags);
VEK_STATUS _VekMoxelTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           const void* data, uint32_t length, uint32_t timeout,
                                           uint32_t* flags);

// The packets take turns. *count is 0 when nothing was loaded.
VEK_STATUS _VekMoxelLoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                uint32_t length, uint32_t packet_length, uint32_t* count);
// Sends the next loaded packets, at most 31, and does not wait. A ring that was loaded whole can be
// sent again: with `data`, only a count of all ones loads it whole. While the transmit unit is off,
// the packets that wait for it are not overwritten. VEK_RESOURCE_UNAVAILABLE also when the loaded
// ones had to give way to a single packet.
VEK_STATUS _VekMoxelTransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue, const void* data,
                                    uint32_t length, uint32_t packet_length, uint32_t* count);

// Waits up to 5 ms, then gives VEK_INITIALIZATION_FAILED. Each pointer may be null; the packet is
// taken all the same.
VEK_STATUS VekMoxelReceiveDataAndDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                            uint32_t* length, uint32_t* flags);
