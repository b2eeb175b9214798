/*
 * Reaches the controller's packet memories one dword at a time through a few MAC registers. For
 * the packet buffers, PlaceOf turns an index into a line and a data register, and the window
 * functions select the line and then move the data; the V128 and the later adapters differ in the
 * window widths they pass. For the FIFO memories, a line is selected, a bounded wait follows and
 * one dword of the line is read. Selecting and moving data are separate register accesses, so a
 * second access between them would change the line under the first.
 */
#include "module3/traffic/lorvex_packet_buffers.h"

#include <algorithm>
#include <iterator>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t RX_BUFFER_ADDRESS = 0x3600;
constexpr uint32_t RX_BUFFER_WINDOW = 0x3610;
constexpr uint32_t TX_BUFFER_ADDRESS = 0xC600;
constexpr uint32_t TX_BUFFER_WINDOW = 0xC610;
// The commit and read flags share the address register with the line, whose bits lie below them.
constexpr uint32_t BUFFER_COMMIT = 1u << 31;
constexpr uint32_t BUFFER_READ = 1u << 30;
// Clears the low four bits of a byte offset, which leaves the start of its 16-byte line.
constexpr uint32_t BUFFER_LINE = 0x7'FFF0;
constexpr uint32_t NARROW_WINDOW = 16;
constexpr uint32_t WIDE_WINDOW = 32;

constexpr uint32_t MEMORY_SELECT = 0x2F30;
constexpr uint32_t MEMORY_SELECT_WORD_SHIFT = 9;
constexpr uint32_t MEMORY_SELECT_TYPE_SHIFT = 9;  // the two fields overlap
constexpr uint32_t MEMORY_DATA = 0x2F34;
constexpr uint32_t MEMORY_OF_RX_FIFO = 1;

constexpr uint32_t TX_FIFO_LINE = 0x82CC;
constexpr uint32_t TX_FIFO_READY = 1u << 31;
constexpr uint32_t TX_FIFO_DATA = 0x82B0;
constexpr uint32_t DWORDS_PER_LINE = 4;

// Describes one direction, so that the same reading code serves both.
struct V128_FIFO {
    uint32_t Control;
    BIT_FIELD Line;
    uint32_t Data;
};
// The line fields are as wide as each part needs: 12 bits for the 0x1000 lines of a receive part
// of 0x4000 dwords, 11 bits for the 0x800 lines of a transmit part of 0x2000.
constexpr V128_FIFO V128_RX_FIFO = {0x2F08, Bits(22, 11), 0x2F10};
constexpr V128_FIFO V128_TX_FIFO = {0x7F08, Bits(21, 11), 0x7F10};
constexpr uint32_t V128_FIFO_BUSY = 1u << 23;

// The row width splits an index into a row and a word within it. A size of 0 dwords makes each
// index lie beyond the end, so such a memory is never selected.
struct MEMORY_SHAPE {
    uint32_t WordsPerRow;
    uint32_t Dwords;
};

// By type.
constexpr MEMORY_SHAPE kMemories[] = {
    {1, 0},   {4, 540},  {7, 336}, {4, 128}, {9, 2304}, {4, 32},
    {4, 256}, {5, 2560}, {4, 128}, {1, 0},   {8, 1024}, {8, 256},
};

constexpr uint32_t kLargestFrameOfV128 = 8128;
constexpr uint32_t kLargestFrame = 0x3E00;

constexpr uint32_t kMemorySelectUs = 10;
// Both ways of polling give up after about 100 microseconds: 100 times 1 here, 10 times 10 for the
// V128.
constexpr uint32_t kTxFifoPolls = 100;
constexpr uint32_t kTxFifoPollUs = 1;
constexpr uint32_t kV128FifoPolls = 10;
constexpr uint32_t kV128FifoPollUs = 10;

struct BUFFER_PLACE {
    uint32_t AddressRegister;
    uint32_t DataRegister;
    uint32_t Line;
};

BUFFER_PLACE PlaceOf(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t rx_window,
                     uint32_t tx_window) {
    const uint32_t rx_size = _VekLorvexInterface(handle)->RxPacketBufferSize;
    uint32_t offset = 4 * index;
    if (offset < rx_size) {
        return {RX_BUFFER_ADDRESS, RX_BUFFER_WINDOW + offset % rx_window, offset & BUFFER_LINE};
    }
    offset -= rx_size;
    const uint32_t line = offset & BUFFER_LINE;
    return {TX_BUFFER_ADDRESS, TX_BUFFER_WINDOW + offset % tx_window,
            handle->MacType == VEK_MAC_V129 ? 2 * line : line};
}

// An unknown type gets the shape of type 0, which has no dwords, so callers need no check of their
// own.
const MEMORY_SHAPE& ShapeOf(uint32_t type) {
    return kMemories[type < std::size(kMemories) ? type : 0];
}

// The handle is checked first because the total is read from the adapter's own area. The total is
// in bytes, the index in dwords.
bool CanReadFifo(VEK_ADAPTER_HANDLE handle, uint32_t index, const uint32_t* value) {
    return _VekIsAdapterHandleValid(handle) && value != nullptr &&
           index < _VekLorvexGetPacketBufferTotal(handle) / 4;
}

}  // namespace

uint32_t _VekLorvexGetMaxFrameSize(VEK_ADAPTER_HANDLE handle) {
    // A platform that offers less contiguous memory lowers the limit: with 8192 bytes the larger
    // limit of 15872 becomes 8192, while the 8128 of the V128 stays.
    const uint32_t size =
        std::min(handle->MacType == VEK_MAC_V128 ? kLargestFrameOfV128 : kLargestFrame,
                 VekGetMaximumContiguousAllocationSize());
    // A sending thread asks for it while a receiving one reads it.
    if (handle->MaxFrameSize != size) handle->MaxFrameSize = size;
    return size;
}

// ---- Packet buffers

uint32_t _VekLorvexGetPacketBufferSize(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return area->RxPacketBufferSize + area->TxPacketBufferSize;
}

VEK_STATUS _VekLorvexGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                          uint32_t* start, uint32_t* end) {
    // Both outputs are left untouched in this case.
    if (region == 3 || region == 4) return VEK_NOT_IMPLEMENTED;
    // The end is exclusive, so the receive range ends at the index with which the transmit range
    // begins.
    const uint32_t border = _VekLorvexInterface(handle)->RxPacketBufferSize / 4;
    *start = region == 0 ? 0 : border;
    *end = region == 0 ? border : _VekLorvexGetPacketBufferSize(handle) / 4;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadPacketBufferWindow(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t rx_window, uint32_t tx_window,
                                            uint32_t* value) {
    // Compared in dwords, before the index is multiplied: 4 * 0x4000'0000 would wrap to 0 and pass
    // for the first dword.
    if (index >= VekGetPacketBufferSize(handle) / 4) return VEK_INVALID_PARAMETER;
    const BUFFER_PLACE place = PlaceOf(handle, index, rx_window, tx_window);
    (void)VekWriteMacRegister32(handle, place.AddressRegister, place.Line | BUFFER_READ);
    *value = _VekReadMacRegister32Value(handle, place.DataRegister);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWritePacketBufferWindow(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                             uint32_t rx_window, uint32_t tx_window,
                                             uint32_t value) {
    if (index >= VekGetPacketBufferSize(handle) / 4) return VEK_INVALID_PARAMETER;
    // The line is selected, the data is put in the window, and the same line is written again with
    // the commit flag. The commit has to come last, as it applies to what the window holds by
    // then.
    const BUFFER_PLACE place = PlaceOf(handle, index, rx_window, tx_window);
    (void)VekWriteMacRegister32(handle, place.AddressRegister, place.Line);
    (void)VekWriteMacRegister32(handle, place.DataRegister, value);
    (void)VekWriteMacRegister32(handle, place.AddressRegister, place.Line | BUFFER_COMMIT);
    return VEK_SUCCESS;
}

VEK_STATUS _VekV128ReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    // With 16-byte windows, index 7 (byte 28) is read through 0x361C. With the wide receive window
    // of the later adapters it is read through 0x362C; the line is 0x10 in both.
    return _VekLorvexReadPacketBufferWindow(handle, index, NARROW_WINDOW, NARROW_WINDOW, value);
}

VEK_STATUS _VekV128WritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekLorvexWritePacketBufferWindow(handle, index, NARROW_WINDOW, NARROW_WINDOW, value);
}

VEK_STATUS _VekLorvexReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle) || value == nullptr) return VEK_INVALID_PARAMETER;
    return _VekLorvexReadPacketBufferWindow(handle, index, WIDE_WINDOW, NARROW_WINDOW, value);
}

VEK_STATUS _VekLorvexWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                             uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_PARAMETER;
    return _VekLorvexWritePacketBufferWindow(handle, index, WIDE_WINDOW, NARROW_WINDOW, value);
}

// ---- FIFO memories

uint32_t _VekLorvexGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle) {
    const VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return area->RxFifoMemorySize + area->TxFifoMemorySize;
}

VEK_STATUS _VekLorvexGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint32_t* start, uint32_t* end) {
    // Only a `transmit` of exactly 1 gives the transmit part; other values give the receive part.
    const uint32_t border = _VekLorvexInterface(handle)->RxFifoMemorySize / 4;
    *start = transmit == 1 ? border : 0;
    *end = transmit == 1 ? _VekLorvexGetPacketBufferTotal(handle) / 4 : border;
    return VEK_SUCCESS;
}

uint32_t _VekLorvexGetFifoMemorySize(VEK_ADAPTER_HANDLE handle, uint32_t type) {
    return ShapeOf(type).Dwords;
}

uint32_t _VekLorvexReadFifoDword(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t type) {
    // Nothing is written for an index beyond the end, so the last selection stays in place.
    if (index >= _VekLorvexGetFifoMemorySize(handle, type)) return 0;
    // Index 2303 of type 4, with 9 words to a row, is word 8 of row 255: 0xFF | 0x1000 | 0x800
    // selects it as 0x18FF.
    const uint32_t width = ShapeOf(type).WordsPerRow;
    (void)VekWriteMacRegister32(handle, MEMORY_SELECT,
                                index / width | index % width << MEMORY_SELECT_WORD_SHIFT |
                                    type << MEMORY_SELECT_TYPE_SHIFT);
    // No flag is polled for these memories; the fixed delay is all that separates selecting from
    // reading.
    VekDelayMicroseconds(kMemorySelectUs);
    return _VekReadMacRegister32Value(handle, MEMORY_DATA);
}

VEK_STATUS _VekLorvexReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t* value) {
    if (!CanReadFifo(handle, index, value)) return VEK_INVALID_PARAMETER;
    // The receive part is read as internal memory 1, whose size comes from the table.
    if (index < _VekLorvexGetFifoMemorySize(handle, MEMORY_OF_RX_FIFO)) {
        *value = _VekLorvexReadFifoDword(handle, index, MEMORY_OF_RX_FIFO);
        return VEK_SUCCESS;
    }
    index -= _VekLorvexInterface(handle)->RxFifoMemorySize / 4;
    (void)VekWriteMacRegister32(handle, TX_FIFO_LINE, index / DWORDS_PER_LINE);
    (void)VekPoll(POLL_ORDER::PAUSE_THEN_READ, kTxFifoPolls, kTxFifoPollUs, [&] {
        return (_VekReadMacRegister32Value(handle, TX_FIFO_LINE) & TX_FIFO_READY) != 0;
    });
    *value = _VekReadMacRegister32Value(handle, TX_FIFO_DATA + 4 * (index % DWORDS_PER_LINE));
    return VEK_SUCCESS;
}

VEK_STATUS _VekV128ReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         uint32_t* value) {
    if (!CanReadFifo(handle, index, value)) return VEK_INVALID_PARAMETER;
    const uint32_t border = _VekLorvexInterface(handle)->RxFifoMemorySize / 4;
    const V128_FIFO& fifo = index < border ? V128_RX_FIFO : V128_TX_FIFO;
    if (index >= border) index -= border;

    // The other bits of the control register are kept. Writing the line together with the busy
    // flag starts the fetch, and the flag going out tells that the four data registers hold the
    // line.
    const uint32_t control = _VekReadMacRegister32Value(handle, fifo.Control);
    (void)VekWriteMacRegister32(
        handle, fifo.Control,
        PutBits(control, fifo.Line, index / DWORDS_PER_LINE) | V128_FIFO_BUSY);
    (void)VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kV128FifoPolls, kV128FifoPollUs, [&] {
        return (_VekReadMacRegister32Value(handle, fifo.Control) & V128_FIFO_BUSY) == 0;
    });
    *value = _VekReadMacRegister32Value(handle, fifo.Data + 4 * (index % DWORDS_PER_LINE));
    return VEK_SUCCESS;
}
