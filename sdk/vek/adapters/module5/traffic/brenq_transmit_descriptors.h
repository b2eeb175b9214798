// The two kinds of transmit descriptor, and what the offloads put into them.
#pragma once
#include <cstdint>

#include "module5/traffic/brenq_ring_access.h"

// In the second quadword of both.
constexpr BIT_FIELD BRENQ_TX_TYPE = Bits(3, 0);
constexpr uint64_t BRENQ_TX_TYPE_DATA = 0;
constexpr uint64_t BRENQ_TX_TYPE_CONTEXT = 1;
constexpr uint64_t BRENQ_TX_TYPE_DONE = 0xF;  // written back by the controller

// A data descriptor's second quadword; the first is the buffer's bus address.
constexpr BIT_FIELD BRENQ_TX_VLAN_TAG = Bits(63, 48);
constexpr BIT_FIELD BRENQ_TX_SIZE = Bits(47, 34);
constexpr BIT_FIELD BRENQ_TX_L4_DWORDS = Bits(33, 30);
constexpr BIT_FIELD BRENQ_TX_IP_DWORDS = Bits(29, 23);
constexpr BIT_FIELD BRENQ_TX_MAC_WORDS = Bits(22, 16);
constexpr BIT_FIELD BRENQ_TX_L4_KIND = Bits(13, 12);
constexpr BIT_FIELD BRENQ_TX_IP_KIND = Bits(10, 9);
constexpr BIT_FIELD BRENQ_TX_INSERT_TAG = Bits(7, 7);
constexpr BIT_FIELD BRENQ_TX_INSERT_CRC = Bits(6, 6);
constexpr BIT_FIELD BRENQ_TX_REPORT_STATUS = Bits(5, 5);
constexpr BIT_FIELD BRENQ_TX_END_OF_PACKET = Bits(4, 4);

// A context descriptor's first quadword.
constexpr BIT_FIELD BRENQ_TX_TUNNEL_WORDS = Bits(18, 12);
constexpr BIT_FIELD BRENQ_TX_TUNNEL_KIND = Bits(10, 9);
constexpr BIT_FIELD BRENQ_TX_OUTER_IP_DWORDS = Bits(8, 2);
constexpr BIT_FIELD BRENQ_TX_OUTER_IP_KIND = Bits(1, 0);
// And its second.
constexpr BIT_FIELD BRENQ_TX_SEGMENT_SIZE = Bits(63, 50);
constexpr BIT_FIELD BRENQ_TX_TARGET_VSI = BRENQ_TX_SEGMENT_SIZE;
constexpr BIT_FIELD BRENQ_TX_PAYLOAD_LENGTH = Bits(47, 30);
constexpr BIT_FIELD BRENQ_TX_SWITCH = Bits(9, 8);
constexpr BIT_FIELD BRENQ_TX_SEGMENT = Bits(4, 4);

inline bool _VekBrenqIsContextDescriptor(const BRENQ_SLOT& descriptor) {
    return GetBits(descriptor.Second, BRENQ_TX_TYPE) == BRENQ_TX_TYPE_CONTEXT;
}

// Adds to *data by the adapter's offloads and configuration record, and makes *context a context
// descriptor if the packet needs one. Segmentation switches on the checksums that it needs, for
// good.
void _VekBrenqBuildOffloadDescriptors(VEK_ADAPTER_HANDLE handle, BRENQ_SLOT* data,
                                      BRENQ_SLOT* context);
void _VekBrenqSetChecksumOffloadFields(VEK_ADAPTER_HANDLE handle, BRENQ_SLOT* data);

// Makes it a context descriptor that sends the next packet to this VSI.
void _VekBrenqSwitchToVsi(BRENQ_SLOT* context, uint32_t vsi_number);
