// The queue registers of a 1 GbE controller, and what several topics use of its two units beside
// hardware/common/dovra_registers.h.
#pragma once
#include <cstdint>

#include "module0/hardware/common/dovra_registers.h"

// A queue's first register. The first four queues lie apart from the others.
constexpr uint32_t K30xRxQueueAt(uint32_t queue) {
    return queue < 4 ? 0x2800 + 0x100 * queue : 0xC000 + 0x40 * queue;
}
constexpr uint32_t K30xTxQueueAt(uint32_t queue) {
    return queue < 4 ? 0x3800 + 0x100 * queue : 0xE000 + 0x40 * queue;
}

// From there.
constexpr uint32_t K30X_RING_BASE_LOW = 0x00;
constexpr uint32_t K30X_RING_BASE_HIGH = 0x04;
constexpr uint32_t K30X_RING_LENGTH = 0x08;  // bytes
constexpr uint32_t K30X_RING_HEAD = 0x10;
constexpr uint32_t K30X_RING_TAIL = 0x18;
constexpr uint32_t K30X_QUEUE_CONTROL = 0x28;
constexpr uint32_t K30X_QUEUE_ENABLE = 0x0200'0000;  // from MAC index 60 on

// Of a transmit queue on MAC index 20 to 59.
constexpr uint32_t K30xTxArbitrationAt(uint32_t queue) { return 0x3840 + 0x100 * queue; }
constexpr uint32_t K30X_ARBITRATION_ENABLE = 0x400;
constexpr uint32_t K30X_ARBITRATION_COUNT = 0x3;

// In DOVRA_RCTL.
constexpr uint32_t K30X_RCTL_BROADCAST = 0x8000;
constexpr uint32_t K30X_RCTL_ANY_MULTICAST = 0x10;
constexpr uint32_t K30X_RCTL_ANY_UNICAST = 0x8;
constexpr uint32_t K30X_RCTL_STORE_BAD = 0x4;
constexpr uint32_t K30X_RCTL_ENABLE = 0x2;
constexpr uint32_t K30X_RCTL_PROMISCUOUS =
    K30X_RCTL_BROADCAST | K30X_RCTL_ANY_MULTICAST | K30X_RCTL_ANY_UNICAST;

constexpr uint32_t K30X_TCTL_ENABLE = 0x2;  // in DOVRA_TCTL

constexpr uint32_t K30X_CTRL_EXT_TRAFFIC_CLASSES = 0x2000'0000;

constexpr uint32_t K30X_RXCSUM = 0x5000;  // receive checksum control
constexpr uint32_t K30X_RXCSUM_REPORT_HASH = 0x2000;
constexpr uint32_t K30X_RXCSUM_SCTP = 0x0800;
constexpr uint32_t K30X_RXCSUM_IPV6 = 0x0400;
constexpr uint32_t K30X_RXCSUM_TCP_AND_UDP = 0x0200;
constexpr uint32_t K30X_RXCSUM_IPV4 = 0x0100;

constexpr uint32_t K30X_RFCTL = 0x5008;           // receive filter control
constexpr uint32_t K30X_RFCTL_EXTENDED = 0x8000;  // descriptors, on MAC index 20 to 59

constexpr uint32_t K30X_MRQC = 0x5818;  // how frames are dealt out to the receive queues
constexpr BIT_FIELD K30X_MRQC_MODE = Bits(2, 0);
constexpr BIT_FIELD K30X_MRQC_SHORT_MODE = Bits(1, 0);
constexpr uint32_t K30X_MRQC_RSS = 2;
constexpr uint32_t K30X_MRQC_POOLS = 3;
constexpr uint32_t K30X_MRQC_POOLS_OF_QXV10 = 2;
