// What a 1 GbE virtual function does in its own way. What only its port can do goes to the second
// adapter that it has open on that port. The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- Registers

// One that a virtual function should not have is traced, and reached all the same.
VEK_STATUS _VekK30xVirtReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                         uint32_t* value);
VEK_STATUS _VekK30xVirtWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t value);
// The same registers through a window of the port, which has no lock. No slot has these.
VEK_STATUS _VekK30xVirtReadRegisterThroughParent(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                 uint32_t* value);
VEK_STATUS _VekK30xVirtWriteRegisterThroughParent(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                                  uint32_t value);
uint32_t _VekK30xVirtGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle);

// ---- Units and queues

// On: queue 0 and the port's unit. Off: all of the function's queues, and nothing of the port.
VEK_STATUS _VekK30xVirtSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
// The same. Queue 0 starts empty.
VEK_STATUS _VekK30xVirtSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xVirtSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);  // does nothing
uint8_t _VekK30xVirtIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);
// Advanced descriptors, whatever is asked for.
VEK_STATUS _VekK30xVirtSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
VEK_STATUS _VekK30xVirtSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);

// ---- Link and address

// Changes nothing.
VEK_STATUS _VekK30xVirtResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                                 VEK_LINK_STATE* state);
VEK_STATUS _VekK30xVirtGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS _VekK30xVirtGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);
uint32_t _VekK30xVirtGetMediaType(VEK_ADAPTER_HANDLE handle);
// Whether the link differs from what any virtual function saw last.
uint8_t _VekK30xVirtIsLinkUp(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xVirtReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);

// ---- Statistics. The counters run freely: ask before one has gone round a second time.

VEK_STATUS _VekK30xVirtGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size);
VEK_STATUS _VekK30xVirtClearAdapterStatistics(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xVirtGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                              uint8_t receive);

// ---- Capabilities

VEK_STATUS _VekK30xVirtInitializeCapabilities(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xVirtGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xVirtGetPhyType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekK30xVirtGetMaxFrameSize(VEK_ADAPTER_HANDLE handle);
