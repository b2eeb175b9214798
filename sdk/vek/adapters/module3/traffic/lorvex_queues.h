// Programming the rings into the controller, and switching its queues and units.
// No traffic may run meanwhile on the queues that are touched.
#pragma once
#include <cstdint>

#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_queue_ring.h"
#include "vek/records.h"
#include "vek/status.h"

// How finished descriptors are counted.
constexpr uint32_t LORVEX_METHOD_DEFAULT = 0;  // as the next one
constexpr uint32_t LORVEX_METHOD_DESCRIPTOR_WRITEBACK = 1;
constexpr uint32_t LORVEX_METHOD_HEAD_AND_TAIL = 2;
// Transmit only, from the next programming of the rings on.
constexpr uint32_t LORVEX_METHOD_HEAD_WRITEBACK = 4;

// ---- Programming

// Receive queue 0 and all transmit rings.
VEK_STATUS _VekLorvexSetupRings(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekLorvexSetupTxDefaults(VEK_ADAPTER_HANDLE handle);
VEK_STATUS VekLorvexSetupRxDefaults(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetupReceiveBufferSize(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// These arm every descriptor, enable the queue and return its record; without a ring only the last.
lorvex_queue_ring* _VekLorvexSetupDefaultReceiveRing(VEK_ADAPTER_HANDLE handle);
lorvex_queue_ring* _VekLorvexSetupReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
lorvex_queue_ring* _VekLorvexSetupReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue);
lorvex_queue_ring* _VekLorvexV128Rev0SetupReceiveRing(VEK_ADAPTER_HANDLE handle, uint32_t queue);

// Empties the ring, gives its buffers back and programs it; VEK_RESOURCE_UNAVAILABLE without one.
VEK_STATUS _VekLorvexResetTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                       uint32_t queue);
void _VekLorvexSetupTransmitRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                 uint32_t queue);
uint32_t _VekLorvexProgramTransmitRings(VEK_ADAPTER_HANDLE handle);  // the queue count

// ---- Steps that a port and a virtual function share; `registers` are the queue's

void _VekLorvexArmReceiveRing(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                              uint32_t registers);
void _VekLorvexWriteReceiveRingRegisters(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                         uint32_t registers);
void _VekLorvexWriteTransmitRingRegisters(VEK_ADAPTER_HANDLE handle, lorvex_queue_ring* ring,
                                          uint32_t registers);
// Where the method asks for it, else false.
bool _VekLorvexTurnOnHeadWriteback(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring,
                                   uint32_t registers);
// Whether the queue's registers name this ring; false for null.
bool _VekLorvexControllerHasRing(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring* programmed,
                                 uint32_t registers);
// Builds all rings if this queue, which has a record, has none, and programs its ring unless the
// controller has it. The allocation's status: the queue may be enabled after VEK_SUCCESS and
// VEK_ALLOCATED_LESS_THAN_REQUESTED.
VEK_STATUS _VekLorvexPrepareTransmitQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// Keeps the controller away from the memory of a programmed ring.
void _VekLorvexDetachTransmitRing(VEK_ADAPTER_HANDLE handle, const lorvex_queue_ring& ring);

// ---- Queues and units

// Both build, program and enable the queue at its first use; it is current also if that fails.
VEK_STATUS _VekLorvexSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekLorvexSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// A stop, also that of the program before, has ended the port's bus mastering.
void _VekLorvexAllowBusMastering(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexDisableRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);  // does not wait
// With their rings, which a reset or a virtual function may have taken out of the controller.
void _VekLorvexEnableQueues(VEK_ADAPTER_HANDLE handle, const LORVEX_QUEUES& queues);
uint8_t _VekLorvexIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);
VEK_STATUS _VekV128ResetQueueState(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexResetQueueState(VEK_ADAPTER_HANDLE handle);

// ---- Descriptor types, set for all queues and read of the current one; methods

VEK_STATUS _VekLorvexSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
VEK_STATUS _VekLorvexSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
uint32_t _VekLorvexGetRxDescriptorType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetTxDescriptorType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetResourceCalculationMethod(VEK_ADAPTER_HANDLE handle, uint32_t method,
                                                  uint8_t transmit);
uint32_t _VekLorvexGetSupportedResourceCalculationMethods(VEK_ADAPTER_HANDLE handle,
                                                          uint8_t transmit);
