// The on-chip packet buffers and the FIFO memories behind them. In both, the receive part comes
// first. Sizes are in bytes, indexes and ranges in dwords; an index beyond the end gives
// VEK_INVALID_PARAMETER. Calls on one adapter must not overlap.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Also becomes the adapter's limit.
uint32_t _VekLorvexGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);

// ---- Packet buffers

uint32_t _VekLorvexGetPacketBufferSize(VEK_ADAPTER_HANDLE handle);
// Region 0 is the receive buffer, 3 and 4 do not exist, any other is the transmit buffer.
VEK_STATUS _VekLorvexGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                          uint32_t* start, uint32_t* end);
VEK_STATUS _VekV128ReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value);
VEK_STATUS _VekV128WritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value);
VEK_STATUS _VekLorvexReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t* value);
VEK_STATUS _VekLorvexWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                             uint32_t value);
// The two windows' sizes are in bytes.
VEK_STATUS _VekLorvexReadPacketBufferWindow(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t rx_window, uint32_t tx_window,
                                            uint32_t* value);
VEK_STATUS _VekLorvexWritePacketBufferWindow(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                             uint32_t rx_window, uint32_t tx_window,
                                             uint32_t value);

// ---- FIFO memories. A line that never gets ready is read all the same.

uint32_t _VekLorvexGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint32_t* start, uint32_t* end);
VEK_STATUS _VekV128ReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         uint32_t* value);
VEK_STATUS _VekLorvexReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t* value);
// Of the internal memory `type`, from the V129 on; 0 beyond its end.
uint32_t _VekLorvexReadFifoDword(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t type);
uint32_t _VekLorvexGetFifoMemorySize(VEK_ADAPTER_HANDLE handle, uint32_t type);  // dwords
