// What the 100 GbE hardware code needs from the library: registers, memory, locks and the trace.
#pragma once
#include <cstdint>

#include "module7/hardware/qelt_hw.h"

uint32_t qelt_read_register(qelt_hw* hw, uint32_t offset);  // 0 when the access is refused
void qelt_write_register(qelt_hw* hw, uint32_t offset, uint32_t value);
// For registers on which it depends what is written, and how: a lost access does not pass for a
// value. QELT_REGISTER_UNREADABLE when the register cannot be read.
qelt_status qelt_read_confirmed(qelt_hw* hw, uint32_t offset, uint32_t* value);

enum qelt_copy_direction : uint32_t {
    QELT_HOST_TO_HOST,
    QELT_HOST_TO_DMA,
    QELT_DMA_TO_DMA,
    QELT_DMA_TO_HOST,
};
enum qelt_memory_kind : uint32_t { QELT_HOST_MEMORY, QELT_DMA_MEMORY };

// Both return `destination`; null, with nothing done, for a null pointer or an unknown last
// argument.
void* qelt_copy_memory(void* destination, const void* source, uint32_t length,
                       qelt_copy_direction direction);
void* qelt_set_memory(void* destination, uint8_t value, uint32_t length, qelt_memory_kind kind);

// Aligned to 4096 bytes. Returns the address, or null.
void* qelt_alloc_dma_mem(qelt_hw* hw, qelt_dma_mem* memory, uint32_t size);
// Leaves the record zero.
void qelt_free_dma_mem(qelt_hw* hw, qelt_dma_mem* memory);

// An adapter is used by one thread at a time, so there is nothing to take.
inline void qelt_init_lock(qelt_lock* lock) {}
inline void qelt_acquire_lock(qelt_lock* lock) {}
inline void qelt_release_lock(qelt_lock* lock) {}
inline void qelt_destroy_lock(qelt_lock* lock) {}

constexpr uint64_t QELT_DEBUG_GENERAL = 0x1;
constexpr uint64_t QELT_DEBUG_DESCRIPTORS = 0x800'0000;

// Under VEK_TRACE_HARDWARE_CODE, whatever `mask` says; at most 511 characters.
__attribute__((format(gnu_printf, 3, 4))) void qelt_debug_print(qelt_hw* hw, uint64_t mask,
                                                                const char* format, ...);
