// The offload fields of advanced descriptors. On transmit they follow from the offloads that are on
// and the adapter's description of the next packet, and are added to what the descriptors hold.
#pragma once
#include <cstdint>

#include "module3/traffic/lorvex_ring_access.h"

// ---- Transmit

// After VEK_SUCCESS with *needs_context 1, `context` is to be posted before `data`.
// VEK_NOT_IMPLEMENTED: the ring is a legacy one, or no offload applies.
VEK_STATUS _VekLorvexSetupOffloadInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                        LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context,
                                        uint8_t* needs_context);

// VEK_INVALID_PARAMETER without a descriptor that they need, VEK_NOT_IMPLEMENTED on a controller
// that lacks the offload.
VEK_STATUS SetupSctpCrcOffload(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                               LORVEX_DESCRIPTOR* context);
// Also refuses a frame that is shorter than its trailer.
VEK_STATUS SetupFcoeCrcOffload(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                               LORVEX_DESCRIPTOR* context);
VEK_STATUS SetupMacSecInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue, LORVEX_DESCRIPTOR* data,
                             LORVEX_DESCRIPTOR* context);
VEK_STATUS _VekLorvexSetupIpSecInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                      LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context);
VEK_STATUS _VekLorvexSetupTimeSyncInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                         LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context);
VEK_STATUS _VekLorvexSetupBcnInDesc(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                    LORVEX_DESCRIPTOR* data, LORVEX_DESCRIPTOR* context);

// ---- Receive. Each adds to *flags, or answers VEK_NOT_ENABLED for a packet that is not its kind.

VEK_STATUS _VekLorvexGetRxIpSecStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                      const LORVEX_DESCRIPTOR* const* descriptor, uint32_t* flags);
// Takes an IPsec packet for its own, so it is asked second.
VEK_STATUS _VekLorvexGetRxMacSecStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                       const LORVEX_DESCRIPTOR* const* descriptor, uint32_t* flags);
// The hash itself goes to the adapter's LastReceiveHash.
VEK_STATUS _VekLorvexGetRxRssStatus(VEK_ADAPTER_HANDLE handle, uint32_t queue,
                                    const LORVEX_DESCRIPTOR* const* descriptor, uint32_t* flags);

void _VekLorvexDumpRxDescriptor(const LORVEX_DESCRIPTOR& descriptor,
                                VEK_DEBUG_MASK status_categories);
