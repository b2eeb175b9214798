// The ring operations of the V128's revision 0, which keeps every descriptor in memory as its
// complement. Arguments and results are those of the common operations.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

VEK_STATUS _VekLorvexV128Rev0TransmitDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle,
                                                              uint32_t queue, const void* packet,
                                                              uint32_t length, uint32_t* flags,
                                                              void* descriptor);
VEK_STATUS _VekLorvexV128Rev0TransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                                    const void* packet, uint32_t length,
                                                    uint32_t polls, uint32_t* flags);
VEK_STATUS _VekLorvexV128Rev0WaitForTransmitDone(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                                 uint32_t polls, uint32_t queue);
VEK_STATUS _VekLorvexV128Rev0TransmitDescriptorCountOnQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t queue, uint32_t* count);
VEK_STATUS _VekLorvexV128Rev0LoadPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                         const void* data, uint32_t length, uint32_t packet_length,
                                         uint32_t* count);
VEK_STATUS _VekLorvexV128Rev0TransmitPackets(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                             const void* data, uint32_t length,
                                             uint32_t packet_length, uint32_t* count);

// The caller gets the descriptor in its plain form.
VEK_STATUS _VekLorvexV128Rev0ReceiveDataAndDescriptorOnQueue(VEK_ADAPTER_HANDLE handle,
                                                             uint32_t queue, void* buffer,
                                                             uint32_t* length, uint32_t* flags,
                                                             void* descriptor);
void _VekLorvexV128Rev0ReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                               uint32_t index);
VEK_STATUS _VekLorvexV128Rev0GetReceiveResourceCountOnQueue(VEK_ADAPTER_HANDLE handle,
                                                            uint32_t queue, uint32_t* count);

// Assigns no address to a pool.
VEK_STATUS _VekLorvexV128Rev0SetQuvixMode(VEK_ADAPTER_HANDLE handle, uint8_t enable);
