// The registers and rings of a virtual function, which it reaches through its port.
// Its rings have advanced descriptors only. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

// From 0; VirtualFunction.Number, which comes from the function's location, counts from 16.
uint32_t _VekLorvexVirtIndex(VEK_ADAPTER_HANDLE handle);

// `offset` is the virtual function's own.
VEK_STATUS _VekLorvexVirtReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                           uint32_t* value);
VEK_STATUS _VekLorvexVirtWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t value);

// Sets the enable bit of a queue's control register; false if it never reads back.
bool _VekLorvexVirtEnableQueue(VEK_ADAPTER_HANDLE handle, uint32_t control_register);

void _VekLorvexVirtProgramTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                       uint32_t queue);
// Returns the queue's record; without a ring it does nothing else.
lorvex_queue_ring* _VekLorvexVirtProgramReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekLorvexVirtSetReceiveDefaults(VEK_ADAPTER_HANDLE handle, uint32_t queue);
void _VekLorvexVirtReturnReceiveDescriptor(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                           uint32_t index);
