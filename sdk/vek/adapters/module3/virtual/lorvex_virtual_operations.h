// The operations of a virtual function's adapter. The caller has validated the handle.
// Its queues are among the port's: those of function 0 are the port's own first four.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- Life cycle

// Succeeds also when the port's driver does not answer. The units stay off.
VEK_STATUS _VekLorvexVirtStartAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVirtStopAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVirtResetAdapter(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVirtSetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable);  // does nothing

bool _VekLorvexVirtInitHardware(VEK_ADAPTER_HANDLE handle);  // once for each reset; always true
// Asks the port's driver for the address; VEK_INVALID_MAC_REGISTER unless that accepts. A reset
// that stays signalled succeeds without asking.
VEK_STATUS _VekLorvexVirtResetHardware(VEK_ADAPTER_HANDLE handle);
// VEK_SUCCESS while a reset runs, and once after it.
VEK_STATUS _VekLorvexVirtCheckForReset(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexVirtSetupRings(VEK_ADAPTER_HANDLE handle);

// ---- Queues. Descriptors are advanced ones, whatever is asked for.

// Switching on programs the ring again if the port has used the queue meanwhile.
VEK_STATUS _VekLorvexVirtSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexVirtSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
uint8_t _VekLorvexVirtIsQueueEnabled(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint8_t transmit);
VEK_STATUS _VekLorvexVirtSetCurrentTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
// A queue that has a ring becomes current too, but gives VEK_INVALID_HANDLE.
VEK_STATUS _VekLorvexVirtSetCurrentRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue);
VEK_STATUS _VekLorvexVirtSetTxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);
VEK_STATUS _VekLorvexVirtSetRxDescriptorType(VEK_ADAPTER_HANDLE handle, uint32_t type);

// ---- The link, which is the port's

void _VekLorvexVirtGetLinkStatus(VEK_ADAPTER_HANDLE handle, uint32_t* speed, uint8_t* up);
VEK_STATUS _VekLorvexVirtGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
// Changes nothing; `state`, which may be null, gets the port's.
VEK_STATUS _VekLorvexVirtResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                                   VEK_LINK_STATE* state);
VEK_STATUS _VekLorvexVirtGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);
// In spite of its name: whether the link has changed since any virtual function last asked.
uint8_t _VekLorvexVirtIsLinkUp(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexVirtGetMediaType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexVirtGetPhyType(VEK_ADAPTER_HANDLE handle);

// ---- Identity and statistics

VEK_STATUS _VekLorvexVirtReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
VEK_STATUS _VekLorvexVirtSetAdapterCapabilities(VEK_ADAPTER_HANDLE handle);
// `record` gets a VEK_LORVEX_STATISTICS.
VEK_STATUS _VekLorvexVirtGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record,
                                              uint32_t size);
VEK_STATUS _VekLorvexVirtGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                                uint8_t receive);
// From a register of 32 bits that reading does not clear.
void _VekLorvexVirtExtendCounter(uint64_t* counter, uint32_t value, uint32_t* wraps);

// ---- The mailbox. `message` is a LORVEX_MESSAGE; every failure is VEK_TIMEOUT.

// Waits 5 s for the port's acknowledgement.
VEK_STATUS _VekLorvexVirtWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message);
VEK_STATUS _VekLorvexVirtReadMailbox(VEK_ADAPTER_HANDLE handle, void* message);
