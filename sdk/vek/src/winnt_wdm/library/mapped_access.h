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
inline void CopyMapped(void* to, const void* from, uint64_t length) { memcpy(to, from, length); }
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
