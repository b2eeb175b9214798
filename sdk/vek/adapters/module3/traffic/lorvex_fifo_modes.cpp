#include "module3/traffic/lorvex_fifo_modes.h"

#include <iterator>

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t RX_BUFFER_SIZES = 0x3C00;
constexpr uint32_t TX_BUFFER_SIZES = 0xCC00;
constexpr BIT_FIELD BUFFER_KB = Bits(19, 10);
constexpr uint32_t BUFFERS = 8;

constexpr uint32_t kBuffersOfMode[] = {1, 8, 4};
constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_TRANSMIT | VEK_TRACE_RECEIVE;

VEK_STATUS Divide(VEK_ADAPTER_HANDLE handle, const char* direction, uint32_t registers,
                  uint32_t bytes, uint32_t mode, uint32_t* stored_mode) {
    if (mode >= std::size(kBuffersOfMode)) return VEK_INVALID_PARAMETER;
    const uint32_t used = kBuffersOfMode[mode];
    const uint32_t size_kb = bytes / used / 1024;
    if (used == 1) {
        VekDebugPrint(kTrace, "Setting %s FIFO size to %dK\n", direction, size_kb);
    } else {
        VekDebugPrint(kTrace, "Setting %s FIFO size to %d buffers of %dK\n", direction, used,
                      size_kb);
    }
    for (uint32_t i = 0; i < BUFFERS; ++i) {
        const uint32_t before = _VekReadMacRegister32Value(handle, registers + 4 * i);
        const uint32_t wanted = PutBits(before, BUFFER_KB, i < used ? size_kb : 0);
        if (wanted != before) (void)VekWriteMacRegister32(handle, registers + 4 * i, wanted);
    }
    *stored_mode = mode;
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekLorvexSetTxFifoSize(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return Divide(handle, "TX", TX_BUFFER_SIZES, area->TxPacketBufferSize, mode, &area->TxFifoMode);
}

VEK_STATUS _VekLorvexSetRxFifoSize(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    return Divide(handle, "RX", RX_BUFFER_SIZES, area->RxPacketBufferSize, mode, &area->RxFifoMode);
}

VEK_STATUS _VekLorvexGetTxFifoMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    *mode = _VekLorvexInterface(handle)->TxFifoMode;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexGetRxFifoMode(VEK_ADAPTER_HANDLE handle, uint32_t* mode) {
    *mode = _VekLorvexInterface(handle)->RxFifoMode;
    return VEK_SUCCESS;
}
