/*
 * Carries the hardware code's requests over to the library: each function takes the adapter from
 * the hw record where it needs one, makes the library call and turns its VEK_STATUS into a
 * brenq_status or a plain value. Memory is tracked in records that the allocating functions fill
 * and the freeing ones clear. The register functions and the base driver call use hw unchecked, so
 * it must be valid there, whereas the memory functions test it first.
 */
#include "module5/hardware/brenq_osdep.h"

#include <cstdarg>
#include <cstring>

#include "module5/firmware/brenq_base_driver.h"
#include "module5/hardware/brenq_registers.h"
#include "registers/confirmed_read.h"
#include "registers/repeated_write.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

// Room for 519 characters and the terminator.
constexpr size_t kMessageBytes = 520;

bool has_adapter(const brenq_hw* hw) { return hw != nullptr && hw->adapter != nullptr; }

// The 0 in the attribute tells the compiler that the arguments come as a va_list, so it checks the
// format string alone. Testing the category first saves the formatting when nobody listens.
__attribute__((format(gnu_printf, 1, 0))) void trace_list(const char* format, va_list arguments) {
    if (!VekIsTraceEnabled(VEK_TRACE_HARDWARE_CODE)) return;
    char message[kMessageBytes];
    FormatTextList(message, sizeof message, format, arguments);
    // The finished message goes through "%s", since a percent sign in it would otherwise be read
    // as a format again.
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s", message);
}

}  // namespace

// A register that really holds all ones cannot be told from a failed read here.
uint32_t brenq_read_register(brenq_hw* hw, uint32_t offset) {
    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(hw->adapter, offset, &value);
    return status == VEK_SUCCESS ? value : BRENQ_REGISTER_UNREADABLE;
}

void brenq_write_register(brenq_hw* hw, uint32_t offset, uint32_t value) {
    (void)_VekWriteRepeatedMacRegister32(hw->adapter, offset, value);
}

brenq_status brenq_try_write_register(brenq_hw* hw, uint32_t offset, uint32_t value) {
    return VekWriteMacRegister32(hw->adapter, offset, value) == VEK_SUCCESS ? BRENQ_SUCCESS
                                                                            : BRENQ_FAILED;
}

// Even a read that succeeded counts as failed when it gives all ones, and *value then holds them.
// The value is looked at only after success.
brenq_status brenq_read_confirmed(brenq_hw* hw, uint32_t offset, uint32_t* value) {
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(hw->adapter, offset, value);
    return status == VEK_SUCCESS && *value != BRENQ_REGISTER_UNREADABLE ? BRENQ_SUCCESS
                                                                        : BRENQ_FAILED;
}

brenq_status brenq_alloc_dma_mem(brenq_hw* hw, brenq_dma_mem* memory, uint32_t kind, uint64_t size,
                                 uint32_t alignment) {
    // A bad parameter leaves the record as it was. Past this check the record is cleared first, so
    // a failed allocation leaves an empty one; memory it still held must be freed beforehand.
    if (size == 0 || !has_adapter(hw) || memory == nullptr) return BRENQ_BAD_PARAMETER;
    *memory = {};
    // The library takes 32 bits: without this check the cast would turn 0x1'0000'0000 into 0.
    if (size > UINT32_MAX) return BRENQ_OUT_OF_MEMORY;
    uint64_t physical = 0;
    void* address =
        VekAllocateDeviceDmaMemory(hw->adapter, static_cast<uint32_t>(size), alignment, &physical);
    if (address == nullptr) return BRENQ_OUT_OF_MEMORY;
    *memory = {address, physical, size};
    return BRENQ_SUCCESS;
}

brenq_status brenq_free_dma_mem(brenq_hw* hw, brenq_dma_mem* memory) {
    if (!has_adapter(hw) || memory == nullptr) return BRENQ_BAD_PARAMETER;
    VekFreeDeviceDmaMemory(hw->adapter, memory->address);
    *memory = {};
    return BRENQ_SUCCESS;
}

brenq_status brenq_alloc_virt_mem(brenq_hw* hw, brenq_virt_mem* memory, uint32_t size) {
    if (size == 0 || !has_adapter(hw) || memory == nullptr) return BRENQ_BAD_PARAMETER;
    *memory = {};
    void* address = VekAllocateMemory(size);
    if (address == nullptr) return BRENQ_OUT_OF_MEMORY;
    *memory = {address, size};
    return BRENQ_SUCCESS;
}

brenq_status brenq_free_virt_mem(brenq_hw* hw, brenq_virt_mem* memory) {
    if (!has_adapter(hw) || memory == nullptr) return BRENQ_BAD_PARAMETER;
    VekFreeMemory(memory->address);
    *memory = {};
    return BRENQ_SUCCESS;
}

void* brenq_copy_memory(void* destination, const void* source, uint32_t size,
                        brenq_copy_direction direction) {
    if (destination == nullptr || source == nullptr) return nullptr;
    // Host memory is copied directly, while DMA memory goes through the kernel calls. An unknown
    // code matches no case and ends in the null below.
    switch (direction) {
        case BRENQ_HOST_TO_HOST:
            return std::memcpy(destination, source, size);
        case BRENQ_HOST_TO_DMA:
            return VekUserToKernelMemcpy(destination, source, size);
        case BRENQ_DMA_TO_DMA:
            return VekKernelToKernelMemcpy(destination, source, size);
        case BRENQ_DMA_TO_HOST:
            return VekKernelToUserMemcpy(destination, source, size);
    }
    return nullptr;
}

void* brenq_set_memory(void* destination, uint8_t value, uint32_t size, brenq_memory_kind kind) {
    if (destination == nullptr) return nullptr;
    switch (kind) {
        case BRENQ_HOST_MEMORY:
            return std::memset(destination, value, size);
        case BRENQ_DMA_MEMORY:
            return VekKernelMemset(destination, value, size);
    }
    return nullptr;
}

brenq_status brenq_pass_to_base_driver(brenq_hw* hw, brenq_aq_desc* desc, void* buffer,
                                       uint16_t size) {
    const VEK_STATUS status =
        _VekBrenqBaseDriverSendAdminCommand(hw->adapter, desc, buffer, &size, true);
    return status == VEK_SUCCESS ? BRENQ_SUCCESS : BRENQ_AQ_FAILED;
}

void brenq_debug_print(brenq_hw* hw, uint32_t mask, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    trace_list(format, arguments);
    va_end(arguments);
}

// Variable arguments cannot be handed on to brenq_debug_print, so both functions build their own
// list for trace_list.
void brenq_trace(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    trace_list(format, arguments);
    va_end(arguments);
}
