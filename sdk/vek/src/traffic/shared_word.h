// Words of an adapter that one thread of a packet test writes while another reads them: the
// current queues, the number of free transmit buffers.
#pragma once
#include <cstdint>

inline uint32_t VekLoadShared(const uint32_t& word) {
    return __atomic_load_n(&word, __ATOMIC_ACQUIRE);
}

inline void VekStoreShared(uint32_t& word, uint32_t value) {
    __atomic_store_n(&word, value, __ATOMIC_RELEASE);
}
