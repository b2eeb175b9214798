#include "module0/k30x_packet_buffer.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t KB = 1024;
constexpr uint32_t LINE_DWORDS = 4;
constexpr uint32_t LINE_BYTES = 16;

constexpr uint32_t RECEIVE_SIZES = 0x2404;
constexpr uint32_t TRANSMIT_SIZES = 0x3404;

uint32_t SumOfKb(uint32_t value, std::initializer_list<BIT_FIELD> fields) {
    uint32_t sum = 0;
    for (const BIT_FIELD field : fields) sum += GetBits(value, field);
    return sum * KB;
}

uint32_t LineOf(uint32_t offset) { return offset / LINE_BYTES * LINE_BYTES; }

VEK_STATUS HandOut(uint32_t first_byte, uint32_t bytes, uint32_t* start, uint32_t* end) {
    *start = first_byte / 4;
    *end = (first_byte + bytes) / 4;
    return VEK_SUCCESS;
}

// In bytes.
struct SHARES {
    uint32_t Receive;
    uint32_t Transmit;
    uint32_t Switch = 0;

    uint32_t Size() const { return Receive + Transmit + Switch; }
    bool Holds(uint32_t index) const { return index < Size() / 4; }

    VEK_STATUS Range(bool transmit, uint32_t* start, uint32_t* end) const {
        return transmit ? HandOut(Receive, Transmit, start, end) : HandOut(0, Receive, start, end);
    }
};

// ---- Up to the K365

constexpr uint32_t PBA = 0x1000;
constexpr BIT_FIELD PBA_TRANSMIT = Bits(31, 16);
constexpr BIT_FIELD PBA_RECEIVE = Bits(9, 0);
constexpr uint32_t QXV9_REACHABLE_BYTES = 22 * KB;

constexpr uint32_t MAPPED_BUFFER = 0x1'0000;
constexpr uint32_t K365_BUFFER_PAGE = 0x3400;
constexpr uint32_t PAGE_DWORDS = 1024;

SHARES MappedShares(VEK_ADAPTER_HANDLE handle) {
    const uint32_t split = _VekReadMacRegister32Value(handle, PBA);
    return {SumOfKb(split, {PBA_RECEIVE}), SumOfKb(split, {PBA_TRANSMIT})};
}

bool IsMapped(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    return _VekIsAdapterHandleValid(handle) && index < _VekK30xGetPacketBufferSize(handle) / 4;
}

// The register at which the dword shows from now on.
uint32_t ShowDword(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    if (handle->MacType != K30X_K365) return MAPPED_BUFFER + 4 * index;
    _VekK30xWriteRegister(handle, K365_BUFFER_PAGE, index / PAGE_DWORDS);
    return MAPPED_BUFFER + 4 * (index % PAGE_DWORDS);
}

VEK_STATUS WriteWholeLine(VEK_ADAPTER_HANDLE handle, uint32_t target, uint32_t value) {
    uint32_t line[LINE_DWORDS];
    for (uint32_t i = 0; i < LINE_DWORDS; ++i) {
        const uint32_t reg = LineOf(target) + 4 * i;
        line[i] = reg == target ? value : _VekReadMacRegister32Value(handle, reg);
    }
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < LINE_DWORDS; ++i) {
        status = VekWriteMacRegister32(handle, LineOf(target) + 4 * i, line[i]);
    }
    return status;
}

// ---- The window of the later controllers, which shows one line at a time

constexpr uint32_t WINDOW_CONTROL = 0x3100;
constexpr uint32_t WINDOW_CONTROL_COMMIT = 0x8000'0000;
constexpr uint32_t WINDOW_CONTROL_FETCH = 0x4000'0000;
constexpr BIT_FIELD WINDOW_CONTROL_REGION = Bits(29, 19);
constexpr BIT_FIELD WINDOW_CONTROL_OFFSET = Bits(17, 0);
constexpr BIT_FIELD K366_WINDOW_CONTROL_OFFSET = Bits(15, 0);
constexpr uint32_t WINDOW_DATA = 0x3110;

uint32_t Place(uint32_t region, uint32_t offset, BIT_FIELD field = WINDOW_CONTROL_OFFSET) {
    return PutBits(GetBits(offset, field), WINDOW_CONTROL_REGION, region);
}

// A commit stores the whole line, so a write fetches it first, and must not go on without it.
VEK_STATUS AccessWindow(VEK_ADAPTER_HANDLE handle, uint32_t place, uint32_t index, uint32_t* value,
                        bool write) {
    const uint32_t data = WINDOW_DATA + 4 * (index % LINE_DWORDS);
    VEK_STATUS status = VekWriteMacRegister32(handle, WINDOW_CONTROL, place | WINDOW_CONTROL_FETCH);
    if (status != VEK_SUCCESS) return status;
    if (!write) return VekReadMacRegister32(handle, data, value);
    status = VekWriteMacRegister32(handle, data, *value);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, WINDOW_CONTROL, place | WINDOW_CONTROL_COMMIT);
}

// ---- K366

constexpr uint32_t K366_SWITCH_SIZES = 0x3004;

// Each register has the sizes of two buffers.
SHARES SplitShares(VEK_ADAPTER_HANDLE handle) {
    return {
        SumOfKb(_VekReadMacRegister32Value(handle, RECEIVE_SIZES), {Bits(6, 0), Bits(22, 16)}),
        SumOfKb(_VekReadMacRegister32Value(handle, TRANSMIT_SIZES), {Bits(5, 0), Bits(21, 16)}),
        SumOfKb(_VekReadMacRegister32Value(handle, K366_SWITCH_SIZES), {Bits(4, 0), Bits(20, 16)}),
    };
}

uint32_t SplitPlace(const SHARES& shares, uint32_t offset) {
    constexpr BIT_FIELD kField = K366_WINDOW_CONTROL_OFFSET;
    if (offset < shares.Receive) return Place(K30X_REGION_RECEIVE, LineOf(offset), kField);
    offset -= shares.Receive;
    if (offset < shares.Transmit) return Place(K30X_REGION_TRANSMIT, LineOf(offset), kField);
    return Place(K30X_REGION_SWITCH, offset - shares.Transmit, kField);
}

VEK_STATUS AccessSplit(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value, bool write) {
    const SHARES shares = SplitShares(handle);
    if (!shares.Holds(index)) return VEK_INVALID_PARAMETER;
    return AccessWindow(handle, SplitPlace(shares, 4 * index), index, value, write);
}

// ---- K330 to K476

constexpr uint32_t kReceiveKbOfCode[] = {36, 72, 144, 1, 2, 4, 8, 16, 35, 70, 140};
constexpr uint32_t kTransmitKbOfCode[] = {20, 40, 80, 1, 2, 4, 8, 16, 19, 38, 76};
constexpr uint32_t SHARED_RECEIVE_BYTES = 0x2'4800;

constexpr uint32_t FUNCTION_STATES = 0x5B30;
constexpr BIT_FIELD NVM_RECEIVE_SIZE_CODE = Bits(11, 8);
constexpr struct {
    uint32_t Enabled;  // in FUNCTION_STATES
    uint32_t NvmWord;
} kPorts[] = {{0x4, 19}, {0x100, 147}, {0x1000, 211}, {0x1'0000, 275}};

template <size_t N>
uint32_t BytesOfCode(const uint32_t (&kilobytes)[N], uint32_t code) {
    return code < N ? kilobytes[code] * KB : 0;
}

SHARES CodedShares(VEK_ADAPTER_HANDLE handle) {
    return {BytesOfCode(kReceiveKbOfCode, _VekReadMacRegister32Value(handle, RECEIVE_SIZES)),
            BytesOfCode(kTransmitKbOfCode, _VekReadMacRegister32Value(handle, TRANSMIT_SIZES))};
}

uint32_t ReceiveBytesOfAllPorts(VEK_ADAPTER_HANDLE handle) {
    const uint32_t states = _VekReadMacRegister32Value(handle, FUNCTION_STATES);
    uint32_t bytes = 0;
    for (const auto& port : kPorts) {
        if ((states & port.Enabled) == 0) continue;
        uint16_t word = 0;
        (void)VekReadEeprom16(handle, port.NvmWord, &word);
        bytes += BytesOfCode(kReceiveKbOfCode, GetBits(word, NVM_RECEIVE_SIZE_CODE));
    }
    return bytes;
}

uint32_t CodedRegionOf(const SHARES& shares, uint32_t index) {
    return index < shares.Receive / 4 ? K30X_REGION_RECEIVE : K30X_REGION_TRANSMIT;
}

uint32_t CodedPlace(const SHARES& shares, uint32_t region, uint32_t index, uint32_t port) {
    const uint32_t line = LineOf(4 * index);
    if (region == K30X_REGION_RECEIVE) return Place(region, line + shares.Receive * port);
    if (region == K30X_REGION_RECEIVE_EXTRA) return Place(K30X_REGION_RECEIVE, line);
    return Place(region, line - shares.Receive + shares.Transmit * port);
}

// ---- K461

// In the order of their addresses.
constexpr uint32_t kK461Regions[] = {K30X_REGION_RECEIVE, K30X_REGION_RECEIVE_EXTRA,
                                     K30X_REGION_TRANSMIT, K30X_REGION_TRANSMIT_EXTRA};

struct K461_SHARES {
    uint32_t Bytes[std::size(kK461Regions)];
};

K461_SHARES K461Shares(VEK_ADAPTER_HANDLE handle) {
    const uint32_t receive = _VekReadMacRegister32Value(handle, RECEIVE_SIZES);
    const uint32_t transmit = _VekReadMacRegister32Value(handle, TRANSMIT_SIZES);
    return {{
        SumOfKb(receive, {Bits(5, 0)}),
        SumOfKb(receive, {Bits(11, 6)}),
        SumOfKb(transmit, {Bits(5, 0), Bits(11, 6), Bits(17, 12), Bits(23, 18)}),
        SumOfKb(transmit, {Bits(29, 24)}),
    }};
}

// ---- The memory of the queues

struct QUEUE_WINDOW {
    uint32_t Base;
    uint32_t PageSelect;
};
constexpr QUEUE_WINDOW RECEIVE_QUEUE_WINDOW = {0x6000, 0x25FC};
constexpr QUEUE_WINDOW TRANSMIT_QUEUE_WINDOW = {0x7000, 0x35FC};
constexpr BIT_FIELD QUEUE_PAGE = Bits(1, 0);
constexpr uint32_t QUEUE_DWORDS_OF_PORT = 768;  // from the K330 on

SHARES BytesOfOneQueue(VEK_MAC_TYPE index) {
    if (index == K30X_K365) return {1024, 1024};
    if (index == K30X_K366) return {512, 512};
    return index >= K30X_K330 ? SHARES{256, 384} : SHARES{0, 0};
}

SHARES QueueShares(VEK_ADAPTER_HANDLE handle) {
    const SHARES one = BytesOfOneQueue(handle->MacType);
    return {VekGetRxQueueCount(handle) * one.Receive, VekGetTxQueueCount(handle) * one.Transmit};
}

}  // namespace

// ---- Up to the K365

uint32_t _VekK30xGetPacketBufferSize(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = MappedShares(handle).Size();
    const bool capped = _VekK30xHw(handle)->mac.type == dovra_qxv9lan;
    return capped ? std::min(size, QXV9_REACHABLE_BYTES) : size;
}

VEK_STATUS _VekK30xGetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                        uint32_t* end) {
    return MappedShares(handle).Range(region != K30X_REGION_RECEIVE, start, end);
}

VEK_STATUS _VekK30xReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value) {
    if (value == nullptr || !IsMapped(handle, index)) return VEK_INVALID_PARAMETER;
    return VekReadMacRegister32(handle, ShowDword(handle, index), value);
}

VEK_STATUS _VekK30xWritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value) {
    if (!IsMapped(handle, index)) return VEK_INVALID_PARAMETER;
    const uint32_t reg = ShowDword(handle, index);
    return handle->MacType == K30X_K365 ? WriteWholeLine(handle, reg, value)
                                        : VekWriteMacRegister32(handle, reg, value);
}

// ---- K366

uint32_t _VekK30xGetPacketBufferSizeSplit(VEK_ADAPTER_HANDLE handle) {
    return SplitShares(handle).Size();
}

VEK_STATUS _VekK30xGetPacketBufferRangeSplit(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                             uint32_t* start, uint32_t* end) {
    const SHARES shares = SplitShares(handle);
    if (region != K30X_REGION_SWITCH) {
        return shares.Range(region != K30X_REGION_RECEIVE, start, end);
    }
    return HandOut(shares.Receive + shares.Transmit, shares.Switch, start, end);
}

VEK_STATUS _VekK30xReadPacketBufferMemorySplit(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                               uint32_t* value) {
    return AccessSplit(handle, index, value, false);
}

VEK_STATUS _VekK30xWritePacketBufferMemorySplit(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                                uint32_t value) {
    return AccessSplit(handle, index, &value, true);
}

// ---- K330 to K476

uint32_t _VekK30xGetPacketBufferSizeCoded(VEK_ADAPTER_HANDLE handle) {
    return CodedShares(handle).Size();
}

VEK_STATUS _VekK30xGetPacketBufferRangeCoded(VEK_ADAPTER_HANDLE handle, uint32_t region,
                                             uint32_t* start, uint32_t* end) {
    const SHARES shares = CodedShares(handle);
    if (region != K30X_REGION_RECEIVE_EXTRA) {
        return shares.Range(region != K30X_REGION_RECEIVE, start, end);
    }
    *start = ReceiveBytesOfAllPorts(handle) / 4;
    *end = SHARED_RECEIVE_BYTES / 4;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReadPacketBufferMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                               uint32_t* value) {
    return _VekK30xReadFifoMemoryCoded(handle, CodedRegionOf(CodedShares(handle), index), index,
                                       value);
}

VEK_STATUS _VekK30xWritePacketBufferMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                                uint32_t value) {
    const SHARES shares = CodedShares(handle);
    if (!shares.Holds(index)) return VEK_INVALID_PARAMETER;
    const uint32_t place =
        CodedPlace(shares, CodedRegionOf(shares, index), index, _VekK30xHw(handle)->bus.func);
    return AccessWindow(handle, place, index, &value, true);
}

VEK_STATUS _VekK30xReadFifoMemoryCoded(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                                       uint32_t* value) {
    const uint32_t port = VekGetPortNumber(handle);
    const SHARES shares = CodedShares(handle);
    if (!shares.Holds(index)) return VEK_INVALID_PARAMETER;
    return AccessWindow(handle, CodedPlace(shares, region, index, port), index, value, false);
}

// ---- K461

uint32_t _VekK461GetPacketBufferSize(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 0;
    for (const uint32_t bytes : K461Shares(handle).Bytes) size += bytes;
    return size;
}

VEK_STATUS _VekK461GetPacketBufferRange(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t* start,
                                        uint32_t* end) {
    const K461_SHARES shares = K461Shares(handle);
    uint32_t first = 0;
    for (size_t i = 0; i < std::size(kK461Regions); first += shares.Bytes[i++]) {
        if (kK461Regions[i] == region) return HandOut(first, shares.Bytes[i], start, end);
    }
    return HandOut(first, 0, start, end);
}

// The regions leave no gap, so a dword below the size lies in one of them.
VEK_STATUS _VekK461AccessPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                            uint32_t* value, bool write) {
    if (index >= _VekK461GetPacketBufferSize(handle) / 4) return VEK_INVALID_PARAMETER;
    return AccessWindow(handle, Place(0, LineOf(4 * index)), index, value, write);
}

VEK_STATUS _VekK461ReadPacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                          uint32_t* value) {
    return _VekK461AccessPacketBufferMemory(handle, index, value, false);
}

VEK_STATUS _VekK461WritePacketBufferMemory(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                           uint32_t value) {
    return _VekK461AccessPacketBufferMemory(handle, index, &value, true);
}

VEK_STATUS _VekK461ReadFifoMemory(VEK_ADAPTER_HANDLE handle, uint32_t region, uint32_t index,
                                  uint32_t* value) {
    return _VekK461AccessPacketBufferMemory(handle, index, value, false);
}

// ---- The memory of the queues

uint32_t _VekK30xGetPacketBufferTotal(VEK_ADAPTER_HANDLE handle) {
    return QueueShares(handle).Size();
}

VEK_STATUS _VekK30xGetPacketBufferBounds(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                         uint32_t* start, uint32_t* end) {
    if (start == nullptr || end == nullptr) return VEK_INVALID_PARAMETER;
    if (BytesOfOneQueue(handle->MacType).Size() == 0) return VEK_NOT_IMPLEMENTED;
    return QueueShares(handle).Range(transmit != 0, start, end);
}

VEK_STATUS _VekK30xReadPacketBufferDword(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         uint32_t* value) {
    const SHARES shares = QueueShares(handle);
    if (!shares.Holds(index)) return VEK_INVALID_PARAMETER;
    const bool transmit = index >= shares.Receive / 4;
    const QUEUE_WINDOW window = transmit ? TRANSMIT_QUEUE_WINDOW : RECEIVE_QUEUE_WINDOW;
    if (transmit) index -= shares.Receive / 4;
    if (handle->MacType >= K30X_K330) index += QUEUE_DWORDS_OF_PORT * VekGetPortNumber(handle);

    const VEK_STATUS status =
        VekPlayRegisterStep(handle, Update(window.PageSelect, QUEUE_PAGE, index / PAGE_DWORDS));
    if (status != VEK_SUCCESS) return status;
    return VekReadMacRegister32(handle, window.Base + 4 * (index % PAGE_DWORDS), value);
}
