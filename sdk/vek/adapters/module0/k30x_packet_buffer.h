// Reading and writing the packet buffer of a 1 GbE controller, in its four layouts, and reading the
// memory of its queues. Sizes count bytes, indexes dwords; the end of a range is exclusive. An
// index beyond the size gives VEK_INVALID_PARAMETER.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_REGION_RECEIVE = 0;
constexpr uint32_t K30X_REGION_TRANSMIT = 1;
constexpr uint32_t K30X_REGION_SWITCH = 2;          // of a K366
constexpr uint32_t K30X_REGION_TRANSMIT_EXTRA = 3;  // from the K461 on
constexpr uint32_t K30X_REGION_RECEIVE_EXTRA = 4;   // from the K330 on

// ---- Up to the K365: mapped among the registers. Any region but the first is for transmitting.

uint32_t _VekK30xGetPacketBufferSize(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                        uint32_t* end);
VEK_STATUS _VekK30xReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value);
VEK_STATUS _VekK30xWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value);

// ---- K366: three regions behind a window. From here on the caller has validated the handle.

uint32_t _VekK30xGetPacketBufferSizeSplit(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetPacketBufferRangeSplit(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                             uint32_t* start, uint32_t* end);
VEK_STATUS _VekK30xReadPacketBufferMemorySplit(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                               uint32_t* value);
VEK_STATUS _VekK30xWritePacketBufferMemorySplit(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                                uint32_t value);

// ---- K330 to K476: the ports share each region. The extra one is what they leave of the first.

uint32_t _VekK30xGetPacketBufferSizeCoded(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetPacketBufferRangeCoded(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                             uint32_t* start, uint32_t* end);
VEK_STATUS _VekK30xReadPacketBufferMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                               uint32_t* value);
VEK_STATUS _VekK30xWritePacketBufferMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                                uint32_t value);
VEK_STATUS _VekK30xReadFifoMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                                       uint32_t* value);

// ---- K461 and K462: four regions in one run of addresses

uint32_t _VekK461GetPacketBufferSize(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK461GetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                        uint32_t* end);
VEK_STATUS _VekK461AccessPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t* value, bool write);
VEK_STATUS _VekK461ReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value);
VEK_STATUS _VekK461WritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value);
VEK_STATUS _VekK461ReadFifoMemory(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                                  uint32_t* value);

// ---- The memory of the queues, from the K365 on: the receive part, then the transmit part

uint32_t _VekK30xGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                         uint32_t* start, uint32_t* end);
VEK_STATUS _VekK30xReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         uint32_t* value);
