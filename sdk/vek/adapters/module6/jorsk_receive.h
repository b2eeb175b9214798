// Taking received packets from the queues of jorsk_queues.h.
// VEK_RESOURCE_UNAVAILABLE: the queue is empty, or has not been set up.
#pragma once
#include <cstdint>

#include "module6/jorsk_queues.h"

// Every pointer may be null.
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

// By head and tail, which is the default, it counts one too many.
VEK_STATUS _VekJorskGetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                   uint32_t* count);

uint32_t _VekJorskGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);

// The family has none of these three.
uint32_t _VekJorskGetHwStatFailures(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskSetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekJorskWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                        const uint8_t* address);
