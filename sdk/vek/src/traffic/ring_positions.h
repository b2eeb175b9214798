// How far a ring's controller and its software have come, as descriptor numbers.
// What cannot be read is all ones, which is no number: a lost reading of 0 would have frames in
// flight overwritten.
#pragma once
#include <cstdint>

#include "vek/records.h"

// A head or tail register.
uint32_t _VekReadRingRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset);
// The head that the controller writes to DMA memory; null when it does not.
uint32_t _VekReadWrittenHead(const void* head_writeback);

// Hands a transmit ring's descriptors up to `tail` over, and says it again when that is refused:
// descriptors that the controller was never told of would wait for good, and the queue with them.
void _VekMoveTransmitTail(VEK_ADAPTER_HANDLE handle, uint32_t tail_register, uint32_t tail);
