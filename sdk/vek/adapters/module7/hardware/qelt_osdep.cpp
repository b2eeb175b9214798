#include "module7/hardware/qelt_osdep.h"

#include <cstdarg>
#include <cstring>

#include "registers/confirmed_read.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kDmaAlignment = 4096;
constexpr size_t kMessageBytes = 512;

}  // namespace

uint32_t qelt_read_register(qelt_hw* hw, uint32_t offset) {
    return _VekReadMacRegister32Value(hw->adapter, offset);
}

void qelt_write_register(qelt_hw* hw, uint32_t offset, uint32_t value) {
    (void)VekWriteMacRegister32(hw->adapter, offset, value);
}

qelt_status qelt_read_confirmed(qelt_hw* hw, uint32_t offset, uint32_t* value) {
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(hw->adapter, offset, value);
    return status == VEK_SUCCESS && *value != UINT32_MAX ? QELT_SUCCESS : QELT_REGISTER_UNREADABLE;
}

void* qelt_copy_memory(void* destination, const void* source, uint32_t length,
                       qelt_copy_direction direction) {
    if (destination == nullptr || source == nullptr) return nullptr;
    switch (direction) {
        case QELT_HOST_TO_HOST:
            return std::memcpy(destination, source, length);
        case QELT_HOST_TO_DMA:
            return VekUserToKernelMemcpy(destination, source, length);
        case QELT_DMA_TO_DMA:
            return VekKernelToKernelMemcpy(destination, source, length);
        case QELT_DMA_TO_HOST:
            return VekKernelToUserMemcpy(destination, source, length);
    }
    return nullptr;
}

void* qelt_set_memory(void* destination, uint8_t value, uint32_t length, qelt_memory_kind kind) {
    if (destination == nullptr) return nullptr;
    switch (kind) {
        case QELT_HOST_MEMORY:
            return std::memset(destination, value, length);
        case QELT_DMA_MEMORY:
            return VekKernelMemset(destination, value, length);
    }
    return nullptr;
}

void* qelt_alloc_dma_mem(qelt_hw* hw, qelt_dma_mem* memory, uint32_t size) {
    if (size == 0 || memory == nullptr || hw->adapter == nullptr) return nullptr;
    void* address =
        VekAllocateDeviceDmaMemory(hw->adapter, size, kDmaAlignment, &memory->physical_address);
    if (address == nullptr) return nullptr;
    memory->address = address;
    memory->size = size;
    return address;
}

void qelt_free_dma_mem(qelt_hw* hw, qelt_dma_mem* memory) {
    if (memory == nullptr || hw->adapter == nullptr) return;
    VekFreeDeviceDmaMemory(hw->adapter, memory->address);
    *memory = {};
}

void qelt_debug_print(qelt_hw* hw, uint64_t mask, const char* format, ...) {
    if (!VekIsTraceEnabled(VEK_TRACE_HARDWARE_CODE)) return;
    char message[kMessageBytes];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(message, sizeof message, format, arguments);
    va_end(arguments);
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s", message);
}
