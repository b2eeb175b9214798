// The only accesses to mapped registers and DMA memory, and the one place in the libraries that
// knows whether it runs on Windows.
#pragma once
#include <cstdint>

#ifdef _WIN32
#include <cstring>

template <typename T>
inline T LoadMapped(const void* address) {
    return *static_cast<const volatile T*>(address);
}
template <typename T>
inline void StoreMapped(void* address, T value) {
    *static_cast<volatile T*>(address) = value;
}
// A doorbell must be written in one piece, and memcpy may split or repeat an access. Either side
// may be the device; the other one need not be aligned.
template <typename T>
inline void CopyMappedValue(void* to, const void* from) {
    T value;
    if (reinterpret_cast<uintptr_t>(from) % sizeof value == 0) {
        value = LoadMapped<T>(from);
    } else {
        memcpy(&value, from, sizeof value);
    }
    if (reinterpret_cast<uintptr_t>(to) % sizeof value == 0) {
        StoreMapped(to, value);
    } else {
        memcpy(to, &value, sizeof value);
    }
}
inline void CopyMapped(void* to, const void* from, uint64_t length) {
    if (length == sizeof(uint32_t)) return CopyMappedValue<uint32_t>(to, from);
    if (length == sizeof(uint64_t)) return CopyMappedValue<uint64_t>(to, from);
    memcpy(to, from, length);
}
inline void FillMapped(void* to, uint8_t value, uint64_t length) { memset(to, value, length); }

#else
#include <mapped_memory.h>

template <typename T>
inline T LoadMapped(const void* address) {
    return static_cast<T>(MappedRead(address, sizeof(T)));
}
template <typename T>
inline void StoreMapped(void* address, T value) {
    MappedWrite(address, sizeof(T), value);
}
inline void CopyMapped(void* to, const void* from, uint64_t length) {
    MappedCopy(to, from, length);
}
inline void FillMapped(void* to, uint8_t value, uint64_t length) { MappedFill(to, value, length); }

#endif
