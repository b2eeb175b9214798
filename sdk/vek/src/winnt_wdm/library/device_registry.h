// A PCI function's key in the registry, and helpers for the texts and numbers found there.
#pragma once
#include <cstdint>

// The format of the key's path. It takes a location's InstanceId, which need not be terminated.
#define VEK_DEVICE_KEY_FORMAT "System\\CurrentControlSet\\Enum\\PCI\\%.256s"

// `count` characters, the first in the highest nibble. Any that is no digit counts as 0.
uint32_t _VekParseHexadecimalDigits(const char* text, uint32_t count);
uint32_t _VekParseDecimalDigitsAsNibbles(const char* text, uint32_t count);

// The high bytes of the units before the first 0, at most `length` of them, and a terminator:
// `text` needs room for one more. Returns how many were copied.
uint32_t _VekCopyHighBytes(char* text, const uint16_t* units, uint32_t length);

// False when either is null.
bool _VekAreEqual64(const uint64_t* first, const uint64_t* second);
