#include "module0/k30x_packet_buffer_split.h"

#include <algorithm>
#include <iterator>

#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"

namespace {

constexpr uint32_t PACKET_BUFFER_ALLOCATION = 0x1000;  // KB
constexpr BIT_FIELD TRANSMIT_SHARE = Bits(31, 16);     // read only: the rest
constexpr BIT_FIELD RECEIVE_SHARE = Bits(9, 0);

constexpr uint32_t EARLY_RECEIVE = 0x2008;
constexpr BIT_FIELD EARLY_RECEIVE_THRESHOLD = Bits(12, 0);
constexpr uint32_t kEarlyReceiveAt2Kb = 0x100;

constexpr uint32_t kSmallestShareKb = 8;
constexpr uint32_t kFrameOverhead = 17;  // bytes of the buffer beside each frame
constexpr uint32_t kLargestFrame = 0x4000 - kFrameOverhead;
constexpr uint32_t kLargestJumboFrame = 9216;
constexpr uint32_t kLargestYalFrame = 1500;

struct SPLIT {
    VEK_MAC_TYPE Index;
    uint32_t ReceiveKb;
    const char* Text;
};

constexpr SPLIT kDefaultSplits[] = {
    {K30X_K303, 40, "40k Rx, 24k TX."},
    {K30X_K304, 40, "40k Rx, 24k TX."},
    {K30X_K300, 40, "40k Rx, 24k TX."},
    {K30X_K305, 40, "40k Rx, 24k TX."},
    {K30X_K301, 40, "40k Rx, 24k TX."},
    {K30X_K307, 24, "24k Rx, 16k TX."},
    {K30X_K361, 32, "32k Rx, 16k TX."},
    {K30X_K363, 16, "16k Rx, 16k TX."},
    {K30X_K364, 20, "20k Rx, 20k TX."},
    {K30X_K390, 32, "32k Rx, 16k TX."},
    {K30X_QXV8, 10, "10k Rx, 10k TX - enabling ERT @ 2k segments"},
    {K30X_QXV9, 6, "6k Rx, 18k TX - enabling ERT @ 2k segments"},
    {K30X_QXV10, 6, "6k Rx, 18k TX - enabling ERT @ 2k segments"},
    {K30X_ZWB2, 18, "18k Rx, 14k TX."},
    {K30X_ZWBD, 18, "18k Rx, 14k TX."},
    {K30X_ZWBR, 19, "19k Rx, 13k TX."},
    {K30X_K365, 32, "32k Rx, 16k TX."},
};

void SetDefaultSplit(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K305 && handle->IoBase == 0) return;
    const SPLIT* split = std::ranges::find(kDefaultSplits, index, &SPLIT::Index);
    if (split == std::end(kDefaultSplits)) {
        VekDebugPrint(VEK_TRACE_INIT, "PBA no match for mactype, leaving at default.\n");
        return;
    }
    if (K30xIsOneOf(index, K30X_QXV9, K30X_QXV10)) {
        _VekK30xWriteRegister(handle, EARLY_RECEIVE, kEarlyReceiveAt2Kb);
    }
    _VekK30xWriteRegister(handle, PACKET_BUFFER_ALLOCATION, split->ReceiveKb);
    VekDebugPrint(VEK_TRACE_INIT, "Setting PBA to %s\n", split->Text);
}

void SetSmallestReceiveShare(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT, "Setting PBA to 0x%08x RX Min\n", kSmallestShareKb);
    _VekK30xWriteRegister(handle, PACKET_BUFFER_ALLOCATION, kSmallestShareKb);
}

void SetLargestReceiveShare(VEK_ADAPTER_HANDLE handle) {
    const uint32_t size = VekGetPacketBufferSize(handle);
    VekDebugPrint(VEK_TRACE_INIT, "Part has a 0x%08x sized FIFO\n", size);
    if (size == 0) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "ERROR: FIFO Size not set in _VekK30xGetFifoSize, not changing PBA\n");
        return;
    }
    const uint32_t share = size / 1024 - kSmallestShareKb;
    VekDebugPrint(VEK_TRACE_INIT, "Setting PBA to 0x%08x RX Max\n", share);
    _VekK30xWriteRegister(handle, PACKET_BUFFER_ALLOCATION, share);
}

// With early receive a frame leaves for memory while it still arrives, and need not fit.
uint32_t RoomForOneFrame(VEK_ADAPTER_HANDLE handle) {
    const bool early_receive =
        K30xIsChipset(handle->MacType) &&
        GetBits(_VekReadMacRegister32Value(handle, EARLY_RECEIVE), EARLY_RECEIVE_THRESHOLD) != 0;
    const uint32_t shares = _VekReadMacRegister32Value(handle, PACKET_BUFFER_ALLOCATION);
    const auto receive = static_cast<uint16_t>(GetBits(shares, RECEIVE_SHARE) * 1024);
    const auto transmit = static_cast<uint16_t>(GetBits(shares, TRANSMIT_SHARE) * 1024);
    VekDebugPrint(VEK_TRACE_INIT, "RxPba is 0x%x, TxPba is 0x%x\n", receive, transmit);
    return early_receive ? transmit : std::min(receive, transmit);
}

}  // namespace

VEK_STATUS _VekK30xRepartitionFifo(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekK30xHw(handle)->mac.special_device && handle->MacType < K30X_K366) {
        if (mode == K30X_FIFO_DEFAULT) SetDefaultSplit(handle);
        if (mode == K30X_FIFO_RECEIVE_MINIMUM) SetSmallestReceiveShare(handle);
        if (mode == K30X_FIFO_RECEIVE_MAXIMUM) SetLargestReceiveShare(handle);
    }
    _VekK30xGetMaxFrameSize(handle);
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetMaxFrameSize(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    const uint32_t ceiling = std::min(VekGetMaximumContiguousAllocationSize(), kLargestFrame);
    uint32_t size = ceiling;
    if (index < K30X_K366) {
        const uint32_t room = RoomForOneFrame(handle);
        if (room > kFrameOverhead && room < size) size = room - kFrameOverhead;
    }
    if (index >= K30X_QXV8) size = std::min(size, kLargestJumboFrame);
    if (K30xIsChipset(index) && _VekK30xHw(handle)->phy.type == dovra_phy_yal) {
        size = std::min(size, kLargestYalFrame);
    }
    // A sending thread asks for it while a receiving one reads it.
    if (handle->MaxFrameSize != size) handle->MaxFrameSize = size;
    return ceiling;
}
