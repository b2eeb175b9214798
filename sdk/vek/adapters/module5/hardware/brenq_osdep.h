// What the hardware code needs of the library: registers, memory, locks, the base driver and the
// trace. Of all hardware code only brenq_osdep.cpp includes the rest of the family.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"

// Through the adapter's register operations. A failed read gives all ones.
uint32_t brenq_read_register(brenq_hw* hw, uint32_t offset);
void brenq_write_register(brenq_hw* hw, uint32_t offset, uint32_t value);
// For a write without which the next one does something else. BRENQ_FAILED when it was refused.
brenq_status brenq_try_write_register(brenq_hw* hw, uint32_t offset, uint32_t value);
// For registers on which it depends what is written, and where: a lost access does not pass for a
// value. BRENQ_FAILED when the register cannot be read.
brenq_status brenq_read_confirmed(brenq_hw* hw, uint32_t offset, uint32_t* value);

// BRENQ_BAD_PARAMETER without record or adapter, or for a size of 0. `kind` is not used.
brenq_status brenq_alloc_dma_mem(brenq_hw* hw, brenq_dma_mem* memory, uint32_t kind, uint64_t size,
                                 uint32_t alignment);
// The memory is filled with zeros.
brenq_status brenq_alloc_virt_mem(brenq_hw* hw, brenq_virt_mem* memory, uint32_t size);
// Both clear the record, and accept one that is clear.
brenq_status brenq_free_dma_mem(brenq_hw* hw, brenq_dma_mem* memory);
brenq_status brenq_free_virt_mem(brenq_hw* hw, brenq_virt_mem* memory);

enum brenq_copy_direction : uint32_t {
    BRENQ_HOST_TO_HOST = 0,
    BRENQ_HOST_TO_DMA = 1,
    BRENQ_DMA_TO_DMA = 2,
    BRENQ_DMA_TO_HOST = 3,
};

enum brenq_memory_kind : uint32_t {
    BRENQ_HOST_MEMORY = 0,
    BRENQ_DMA_MEMORY = 1,
};

// The only ways into and out of DMA memory, which need not be mapped into the process.
// Both return the destination, or null when a null pointer or an unknown code left them idle.
void* brenq_copy_memory(void* destination, const void* source, uint32_t size,
                        brenq_copy_direction direction);
void* brenq_set_memory(void* destination, uint8_t value, uint32_t size, brenq_memory_kind kind);

// One thread drives an adapter, so the locks have nothing to exclude.
inline void brenq_init_lock(brenq_lock* lock) {}
inline void brenq_acquire_lock(brenq_lock* lock) {}
inline void brenq_release_lock(brenq_lock* lock) {}
inline void brenq_destroy_lock(brenq_lock* lock) {}

struct brenq_aq_desc;

// Has the base driver run an admin command; the answer replaces descriptor and buffer.
// Every failure is BRENQ_AQ_FAILED.
brenq_status brenq_pass_to_base_driver(brenq_hw* hw, brenq_aq_desc* desc, void* buffer,
                                       uint16_t size);

// Masks of messages. Only the descriptor dump compares its mask with brenq_hw::debug_mask.
constexpr uint32_t BRENQ_DEBUG_ALL = 0xFFFFFFFF;
constexpr uint32_t BRENQ_DEBUG_DESCRIPTORS = 0x06000000;

// Traces under the category of the hardware code, whatever the mask; cuts at 519 characters.
void brenq_debug_print(brenq_hw* hw, uint32_t mask, const char* format, ...)
    __attribute__((format(gnu_printf, 3, 4)));
// The same without the two arguments that make no difference.
void brenq_trace(const char* format, ...) __attribute__((format(gnu_printf, 1, 2)));
