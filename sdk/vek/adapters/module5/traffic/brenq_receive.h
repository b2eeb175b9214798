// Taking packets out of the receive queues. Threads may work at once on different queues.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

// In the flags of a received packet. A VLAN tag shares its bits with errors and packet type.
constexpr uint32_t BRENQ_RECEIVED_END_OF_PACKET = 0x1;
constexpr uint32_t BRENQ_RECEIVED_BAD_L4_CHECKSUM = 0x20;
constexpr uint32_t BRENQ_RECEIVED_BAD_IP_CHECKSUM = 0x40;
constexpr uint32_t BRENQ_RECEIVED_DAMAGED = 0x100000;
constexpr BIT_FIELD BRENQ_RECEIVED_VLAN_TAG = Bits(31, 16);

// *length goes in as the room and comes back as the bytes copied; a longer packet is cut. Every
// pointer may be null; without room the packet is dropped. `descriptor` gets the queue's 16 or 32
// bytes as the controller wrote them.
//
// A caller who takes the data is spared LLDP frames, five at most in one call.
// VEK_RESOURCE_UNAVAILABLE, with *length as it was, when nothing else has come.
VEK_STATUS _VekBrenqReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    void* buffer, uint32_t* length, uint32_t* flags,
                                                    void* descriptor);
VEK_STATUS _VekBrenqReceiveData(VEK_ADAPTER_HANDLE handle, uint32_t queue, void* buffer,
                                uint32_t* length, uint32_t* flags);

// The descriptors that wait.
VEK_STATUS _VekBrenqGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count);
