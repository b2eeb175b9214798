// What the controller says of a received packet: whether it is NFS, and its verdict on the checksum
// of the IPv4 header and on the SCTP CRC.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Up to the V344.
TULM_FEATURE_TEST _TulmLorvexTestNfsPacketType;

// Takes the next packet for this adapter from the current receive queue, whose descriptors are
// legacy ones. *good changes only when the controller has checked the packet.
VEK_STATUS _TulmLorvexCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                  TULM_TXRX_PARAMETERS* parameters,
                                                  TULM_STOP_WORD* stop, bool* good);

// `descriptor` is an advanced one. Compares the CRC while the adapter inserts them; else it must be
// found wrong exactly when the frame is `damaged`. The V128 never passes.
VEK_STATUS _TulmLorvexCheckSctpCrcOffload(TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor,
                                          uint32_t expected_crc, const uint8_t* frame,
                                          bool damaged);
