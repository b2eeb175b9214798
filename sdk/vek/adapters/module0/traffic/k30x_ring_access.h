// What the topics of this folder share: the fields of transmit descriptors, the way to a queue's
// record, and the way to a descriptor in its ring.
#pragma once
#include <cstdint>
#include <cstring>

#include "module0/k30x_adapter.h"
#include "module0/traffic/k30x_ring_records.h"
#include "traffic/descriptors.h"
#include "traffic/ring_positions.h"
#include "vek/registers.h"

// Word 2 of a transmit descriptor.
constexpr uint32_t K30X_TX_ADVANCED_SEGMENT = 0x8000'0000;
constexpr uint32_t K30X_TX_INSERT_TAG = 0x4000'0000;
constexpr uint32_t K30X_TX_NOT_LEGACY = 0x2000'0000;
constexpr uint32_t K30X_TX_REPORT_STATUS = 0x0800'0000;
constexpr uint32_t K30X_TX_EXTENDED_SEGMENT = 0x0400'0000;
constexpr uint32_t K30X_TX_INSERT_CRC = 0x0200'0000;
constexpr uint32_t K30X_TX_END_OF_PACKET = 0x0100'0000;
constexpr BIT_FIELD K30X_TX_LENGTH = Bits(15, 0);

constexpr uint32_t K30X_TX_CLASS = K30X_TX_NOT_LEGACY | 0x00F0'0000;
constexpr uint32_t K30X_TX_EXTENDED_CONTEXT = K30X_TX_NOT_LEGACY;
constexpr uint32_t K30X_TX_EXTENDED_DATA = K30X_TX_NOT_LEGACY | 0x0010'0000;
constexpr uint32_t K30X_TX_ADVANCED_CONTEXT = K30X_TX_NOT_LEGACY | 0x0020'0000;
constexpr uint32_t K30X_TX_ADVANCED_DATA = K30X_TX_NOT_LEGACY | 0x0030'0000;

// Word 3 of a data descriptor.
constexpr BIT_FIELD K30X_TX_PAYLOAD_LENGTH = Bits(31, 14);  // advanced
constexpr uint32_t K30X_TX_DONE = 0x1;

// In VEK_ADAPTER_CONFIGURATION::Packet.
constexpr uint16_t K30X_PACKET_UDP = 0x20;
constexpr uint16_t K30X_PACKET_TCP = 0x10;
constexpr uint16_t K30X_PACKET_IPV4 = 0x03;

constexpr bool K30xHasExtendedDescriptors(VEK_MAC_TYPE index) {
    return index >= K30X_K361 && index < K30X_K365;
}
constexpr bool K30xHasAdvancedDescriptors(VEK_MAC_TYPE index) { return index >= K30X_K365; }

// ---- Records. Null: there is no such queue.

inline VEK_K30X_TX_CONTROL* K30xTxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    return k30x->TxQueues != nullptr && queue < k30x->TxQueueCount ? &k30x->TxQueues[queue]
                                                                   : nullptr;
}

inline VEK_K30X_RX_CONTROL* K30xRxQueue(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_K30X_ADAPTER_INTERFACE* k30x = _VekK30xInterface(handle);
    return k30x->RxQueues != nullptr && queue < k30x->RxQueueCount ? &k30x->RxQueues[queue]
                                                                   : nullptr;
}

// Whether there is a ring that the controller has been given. Until then the record's two
// registers are 0, which is the device control.
template <typename Control>
bool K30xIsRingInUse(const Control* control) {
    return control != nullptr && control->ring != nullptr && control->tail_register != 0;
}

// ---- Descriptors

constexpr uint32_t K30X_SHORT_DESCRIPTOR = 0;  // the core's type for 16 bytes

inline uint32_t K30xLow(uint64_t value) { return static_cast<uint32_t>(value); }
inline uint32_t K30xHigh(uint64_t value) { return static_cast<uint32_t>(value >> 32); }

inline void K30xSetBufferAddress(VEK_K30X_DESCRIPTOR* descriptor, uint64_t address) {
    descriptor->Word[0] = K30xLow(address);
    descriptor->Word[1] = K30xHigh(address);
}

// The half with the done bit is read first, so that the other one is no older.
inline VEK_K30X_DESCRIPTOR K30xReadDescriptor(VEK_K30X_DESCRIPTOR* in_ring) {
    uint64_t halves[2] = {};
    const auto* from =
        static_cast<const uint64_t*>(_VekReadDescriptor(in_ring, halves, K30X_SHORT_DESCRIPTOR, 1));
    const uint64_t upper = __atomic_load_n(&from[1], __ATOMIC_ACQUIRE);
    const uint64_t lower = __atomic_load_n(&from[0], __ATOMIC_ACQUIRE);
    return {{K30xLow(lower), K30xHigh(lower), K30xLow(upper), K30xHigh(upper)}};
}

inline void K30xWriteDescriptor(VEK_K30X_DESCRIPTOR* in_ring, const VEK_K30X_DESCRIPTOR& value) {
    _VekWriteDescriptor(in_ring, &value, K30X_SHORT_DESCRIPTOR, 0);
}

inline void K30xTraceDescriptor(const char* title, const VEK_K30X_DESCRIPTOR& descriptor) {
    const uint32_t* word = descriptor.Word;
    VekDebugPrint(VEK_TRACE_DESCRIPTORS, "%s Lower: 0x%08x'%08x  Upper: 0x%08x'%08x\n", title,
                  word[1], word[0], word[3], word[2]);
}

template <typename Control>
uint32_t K30xNextIndex(const Control* control, uint32_t index) {
    return index + 1 < control->descriptor_count ? index + 1 : 0;
}

inline uint32_t K30xPreviousIndex(const VEK_K30X_TX_CONTROL* control, uint32_t index) {
    return (index != 0 ? index : control->descriptor_count) - 1;
}

inline bool K30xIsReceived(const VEK_K30X_RX_CONTROL* control,
                           const VEK_K30X_DESCRIPTOR& descriptor) {
    return descriptor.Word[control->descriptor_type == K30X_DESCRIPTOR_LEGACY ? 3 : 2] & 1;
}

// ---- Buffers

// Of the pool and of every receive ring.
uint32_t K30xBufferSize();
