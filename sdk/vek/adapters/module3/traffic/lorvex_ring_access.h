// The descriptors of the transmit and receive rings, and the registers of their queues.
// The caller has validated the handle.
#pragma once
#include <algorithm>
#include <cstdint>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_queue_ring.h"
#include "traffic/descriptors.h"
#include "traffic/transmit_buffers.h"
#include "vek/registers.h"

// A port of the second generation or a later one.
inline bool _VekLorvexIsLaterPort(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= VEK_MAC_V129 && handle->MacType < VEK_MAC_LORVEX_VF;
}

// ---- Registers. Those of a virtual function are its own, which its handle translates.

constexpr uint32_t LORVEX_RX_QUEUE(uint32_t queue) {
    return queue < 64 ? 0x1000 + 0x40 * queue : 0xD000 + 0x40 * (queue - 64);
}
constexpr uint32_t LORVEX_TX_QUEUE(uint32_t queue) { return 0x6000 + 0x40 * queue; }
constexpr uint32_t LORVEX_VF_TX_QUEUE(uint32_t queue) { return 0x2000 + 0x40 * queue; }

// Within those of a queue.
constexpr uint32_t LORVEX_RING_BASE_LOW = 0x00;
constexpr uint32_t LORVEX_RING_BASE_HIGH = 0x04;
constexpr uint32_t LORVEX_RING_LENGTH = 0x08;
constexpr uint32_t LORVEX_RING_HEAD = 0x10;
constexpr uint32_t LORVEX_RING_SRRCTL = 0x14;
constexpr uint32_t LORVEX_RING_TAIL = 0x18;
constexpr uint32_t LORVEX_QUEUE_CONTROL = 0x28;
constexpr uint32_t LORVEX_QUEUE_STRIP_VLAN = 1u << 30;
constexpr uint32_t LORVEX_QUEUE_ENABLE = 1u << 25;
constexpr uint32_t LORVEX_TDWBAL = 0x38;
constexpr uint32_t LORVEX_TDWBAL_ENABLE = 1u << 0;
constexpr uint32_t LORVEX_TDWBAH = 0x3C;

constexpr uint32_t LORVEX_SRRCTL(uint32_t queue) {
    return queue < 16 ? 0x2100 + 4 * queue : LORVEX_RX_QUEUE(queue) + LORVEX_RING_SRRCTL;
}
constexpr BIT_FIELD LORVEX_SRRCTL_DESCRIPTOR_TYPE = Bits(26, 25);
constexpr BIT_FIELD LORVEX_SRRCTL_HEADER_SIZE = Bits(13, 8);
constexpr BIT_FIELD LORVEX_SRRCTL_BUFFER_KB = Bits(5, 0);

constexpr uint32_t LORVEX_VMOLR(uint32_t pool) { return 0xF000 + 4 * pool; }
constexpr uint32_t LORVEX_VMOLR_DEFAULTS = 0x1900'0000;

constexpr uint32_t LORVEX_FILTER_CONTROL = 0x5080;
constexpr uint32_t LORVEX_FILTER_BROADCAST = 1u << 10;
constexpr uint32_t LORVEX_FILTER_ALL_UNICAST = 1u << 9;
constexpr uint32_t LORVEX_FILTER_ALL_MULTICAST = 1u << 8;
constexpr uint32_t LORVEX_FILTER_STORE_BAD = 1u << 1;

constexpr uint32_t LORVEX_FRAMING = 0x4240;
constexpr uint32_t LORVEX_FRAMING_PAD = 1u << 10;
constexpr uint32_t LORVEX_FRAMING_JUMBO = 1u << 2;
constexpr uint32_t LORVEX_FRAMING_STRIP_CRC = 1u << 1;
constexpr uint32_t LORVEX_FRAMING_INSERT_CRC = 1u << 0;

constexpr uint32_t LORVEX_RX_DMA_CONTROL = 0x2F00;
constexpr uint32_t LORVEX_TX_DMA_CONTROL = 0x4A80;  // from the V129 on
constexpr uint32_t LORVEX_TX_DMA_ENABLE = 1u << 0;

inline uint32_t _VekLorvexTxQueueRegisters(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return handle->VirtualFunction.IsVirtual ? LORVEX_VF_TX_QUEUE(queue) : LORVEX_TX_QUEUE(queue);
}

// ---- Descriptors

struct LORVEX_DESCRIPTOR {
    alignas(uint64_t) uint32_t Word[4];
};

// Word 2 of a transmit descriptor.
constexpr uint32_t LORVEX_TX_SEGMENT = 1u << 31;  // advanced
constexpr uint32_t LORVEX_TX_INSERT_VLAN = 1u << 30;
constexpr uint32_t LORVEX_TX_ADVANCED = 1u << 29;
constexpr uint32_t LORVEX_TX_REPORT_STATUS = 1u << 27;
constexpr uint32_t LORVEX_TX_INSERT_FCS = 1u << 25;
constexpr uint32_t LORVEX_TX_END_OF_PACKET = 1u << 24;
constexpr uint32_t LORVEX_TX_KIND = 0xFu << 20;
constexpr uint32_t LORVEX_TX_KIND_CONTEXT = 2u << 20;
constexpr uint32_t LORVEX_TX_KIND_DATA = 3u << 20;
constexpr BIT_FIELD LORVEX_TX_LENGTH = Bits(15, 0);

// Word 3.
constexpr BIT_FIELD LORVEX_TX_PAYLOAD_LENGTH = Bits(31, 14);  // advanced
constexpr BIT_FIELD LORVEX_TX_VLAN_TAG = Bits(31, 16);        // legacy
constexpr uint32_t LORVEX_TX_DONE = 1u << 0;

constexpr uint32_t _VekLorvexHigh(uint64_t value) { return static_cast<uint32_t>(value >> 32); }
constexpr uint32_t _VekLorvexLow(uint64_t value) { return static_cast<uint32_t>(value); }

constexpr LORVEX_DESCRIPTOR _VekLorvexDescriptorOf(uint64_t first, uint64_t second) {
    return {{_VekLorvexLow(first), _VekLorvexHigh(first), _VekLorvexLow(second),
             _VekLorvexHigh(second)}};
}

// How the descriptors lie in memory: the V128 of revision 0 wants their complement.
enum class LORVEX_FORM : uint8_t { PLAIN, INVERTED };

inline LORVEX_FORM _VekLorvexFormOf(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == VEK_MAC_V128 && handle->Ids.RevisionId == 0 ? LORVEX_FORM::INVERTED
                                                                          : LORVEX_FORM::PLAIN;
}

constexpr LORVEX_DESCRIPTOR _VekLorvexInvert(LORVEX_DESCRIPTOR descriptor) {
    for (uint32_t& word : descriptor.Word) word = ~word;
    return descriptor;
}

constexpr LORVEX_DESCRIPTOR _VekLorvexInForm(LORVEX_DESCRIPTOR descriptor, LORVEX_FORM form) {
    return form == LORVEX_FORM::INVERTED ? _VekLorvexInvert(descriptor) : descriptor;
}

// The top byte of a bus address is 0.
constexpr bool _VekLorvexIsInverted(const LORVEX_DESCRIPTOR& descriptor) {
    return GetBits(descriptor.Word[1], Bits(31, 24)) == 0xFF;
}

inline LORVEX_DESCRIPTOR* _VekLorvexSlot(const lorvex_queue_ring& ring, uint32_t index) {
    return static_cast<LORVEX_DESCRIPTOR*>(ring.ring) + index;
}

// In the inverted form, one that is not inverted (a slot never used) comes back as it is.
inline LORVEX_DESCRIPTOR _VekLorvexReadSlot(const lorvex_queue_ring& ring, uint32_t index,
                                            LORVEX_FORM form = LORVEX_FORM::PLAIN) {
    LORVEX_DESCRIPTOR descriptor{};
    _VekReadDescriptor(_VekLorvexSlot(ring, index), &descriptor, 0, 0);
    return _VekLorvexIsInverted(descriptor) ? _VekLorvexInForm(descriptor, form) : descriptor;
}

inline void _VekLorvexWriteSlot(const lorvex_queue_ring& ring, uint32_t index,
                                const LORVEX_DESCRIPTOR& descriptor,
                                LORVEX_FORM form = LORVEX_FORM::PLAIN) {
    const LORVEX_DESCRIPTOR stored = _VekLorvexInForm(descriptor, form);
    _VekWriteDescriptor(_VekLorvexSlot(ring, index), &stored, 0, 0);
}

// ---- Rings

// Null for a queue that the adapter does not have, or when it has no records.
inline lorvex_queue_ring* _VekLorvexTxRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return area->TxRings != nullptr && queue < area->TxQueueCount ? &area->TxRings[queue] : nullptr;
}

inline lorvex_queue_ring* _VekLorvexRxRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return area->RxRings != nullptr && queue < area->RxQueueCount ? &area->RxRings[queue] : nullptr;
}

// Null also for a ring that has not been programmed: its tail would go to register 0, the control.
inline lorvex_queue_ring* _VekLorvexProgrammedTxRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexTxRing(handle, queue);
    return ring != nullptr && ring->transmit.tail_register != 0 ? ring : nullptr;
}

inline lorvex_queue_ring* _VekLorvexProgrammedRxRing(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    lorvex_queue_ring* ring = _VekLorvexRxRing(handle, queue);
    return ring != nullptr && ring->receive.tail_register != 0 ? ring : nullptr;
}

constexpr uint32_t _VekLorvexNextIndex(uint32_t index, uint32_t count) {
    return index + 1 < count ? index + 1 : 0;
}

constexpr uint32_t _VekLorvexPreviousIndex(uint32_t index, uint32_t count) {
    return (index != 0 ? index : count) - 1;
}

// Of every receive and transmit buffer, in bytes.
inline uint32_t _VekLorvexBufferSize() {
    return std::min(VekGetMaximumContiguousAllocationSize(), 16'384u);
}

// The same as SRRCTL takes it.
inline uint32_t _VekLorvexBufferKb() {
    const uint32_t size = _VekLorvexBufferSize();
    return (size % 1024 == 0 ? size : 2048) / 1024;
}

// ---- What a virtual function counts in software, as indexes of VEK_LORVEX_STATISTICS

// Once its hardware code has started, these totals follow its registers instead. A software count
// that ran ahead of a register would look as if the register had wrapped.
inline bool _VekLorvexCountsInSoftware(VEK_ADAPTER_HANDLE handle) {
    return handle->VirtualFunction.IsVirtual && _VekLorvexHw(handle)->adapter_stopped;
}

constexpr uint32_t LORVEX_VF_PACKETS_RECEIVED = 58;
constexpr uint32_t LORVEX_VF_PACKETS_SENT = 61;
constexpr uint32_t LORVEX_VF_BYTES_RECEIVED = 62;
constexpr uint32_t LORVEX_VF_BYTES_SENT = 63;
constexpr uint32_t LORVEX_VF_ALL_BYTES_RECEIVED = 79;
