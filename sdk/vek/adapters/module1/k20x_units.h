// The command unit with its ring of command blocks (CBs), which also sends the frames, and the
// receive unit with its ring of receive frame descriptors (RFDs). There are no queues: the
// operations ignore that argument.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillUnitSlots(VEK_ADAPTER_FUNCTION_TABLE* table);

// ---- Rings. A new one takes the place of the old. A unit that runs is switched off before its
// ring goes, and on again with a new one.

VEK_STATUS _VekK20xAllocateTransmitResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                             uint64_t reserved);
VEK_STATUS _VekK20xAllocateReceiveResources(VEK_ADAPTER_HANDLE handle, uint32_t count,
                                            uint64_t reserved);
VEK_STATUS _VekK20xFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK20xFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
// The ring exists.
void _VekK20xSetupTransmitStructures(VEK_ADAPTER_HANDLE handle);
void _VekK20xSetupReceiveStructures(VEK_ADAPTER_HANDLE handle);
void _VekK20xDumpReceiveRing(VEK_ADAPTER_HANDLE handle);

VEK_STATUS _VekK20xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK20xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);

// ---- Commands

// What goes into a block: `data` is the station address or the frame, which is cut to 1518 bytes.
enum class K20X_FILLER { CONFIGURE, ADDRESS, TRANSMIT, STOP };

VEK_STATUS _VekK20xIssueFirstCb(VEK_ADAPTER_HANDLE handle);  // for an idle command unit
// Hands the block over and does not wait for it.
VEK_STATUS _VekK20xExecuteCb(VEK_ADAPTER_HANDLE handle, const void* data, uint32_t length,
                             K20X_FILLER filler);

inline VEK_STATUS _VekK20xConfigure(VEK_ADAPTER_HANDLE handle) {
    return _VekK20xExecuteCb(handle, nullptr, 0, K20X_FILLER::CONFIGURE);
}

// ---- Frames

VEK_STATUS _VekK20xTransmitData(VEK_ADAPTER_HANDLE handle, const void* packet, uint32_t length);
VEK_STATUS _VekK20xTransmitDataAndConfirm(VEK_ADAPTER_HANDLE handle, const void* packet,
                                          uint32_t length, uint32_t timeout_ms);
VEK_STATUS _VekK20xReceiveData(VEK_ADAPTER_HANDLE handle, void* buffer, uint32_t* length,
                               uint32_t* last);
// Takes back the blocks that are done, but for the one on which the command unit waits.
VEK_STATUS _VekK20xGetTransmitResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
VEK_STATUS _VekK20xGetReceiveResourceCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);
void _VekK20xReturnRfdToRfa(VEK_ADAPTER_HANDLE handle);  // that of RxToProcess
