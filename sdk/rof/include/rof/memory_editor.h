// A hexadecimal editor for a buffer of 8-, 16-, 32- or 64-bit elements, and two for a function's
// configuration space. Edits go into the buffer at once; F6 leaves them there, while F5 and Esc
// bring the old contents back. F7 saves the buffer as text.
#pragma once
#include <cstdint>

#include "rof/screen_events.h"
#include "vek/records.h"
#include "vek/registers.h"

using ROF_EDITOR_FLAGS = uint32_t;
constexpr BIT_FIELD ROF_EDITOR_ADDRESS_DIGITS = Bits(4, 0);  // 2, 3 or 4; else 8
constexpr BIT_FIELD ROF_EDITOR_ADDRESS_UNIT = Bits(6, 5);
constexpr uint32_t ROF_EDITOR_UNIT_BYTES = 0;
constexpr uint32_t ROF_EDITOR_UNIT_ELEMENTS = 1;
constexpr uint32_t ROF_EDITOR_UNIT_HALF_ROWS = 2;  // elements, but a row adds half of its columns
constexpr BIT_FIELD ROF_EDITOR_SUB_ADDRESSES = Bits(7, 7);  // between 32-bit elements
constexpr BIT_FIELD ROF_EDITOR_COLUMNS = Bits(12, 8);       // 0: 16, 8, 4 or 4 by element size
constexpr BIT_FIELD ROF_EDITOR_CENTERED = Bits(13, 13);
constexpr BIT_FIELD ROF_EDITOR_ASCII = Bits(14, 14);  // a column of characters beside bytes

// `start` is added to the addresses shown, `first` is the element in the top left cell; both count
// elements. `rows` 0: up to 16. A buffer that has more rows than are shown has pages. `key`,
// `title` and `modified` may be null; *modified tells whether edits were left in the buffer.
// 1 for another element size, and for sub-addresses that do not fit; ROF_ALLOCATION_FAILED.
ROF_STATUS RofEditMemoryBufferFull(void* buffer, uint32_t count, uint32_t start, uint32_t first,
                                   ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                   const char* title, uint32_t element_bits, ROF_EDITOR_FLAGS flags,
                                   bool* modified);
ROF_STATUS RofEditMemoryBufferEx(void* buffer, uint32_t count, uint32_t first, ROF_SCREEN_KEY* key,
                                 uint32_t rows, bool read_only, const char* title,
                                 uint32_t element_bits, ROF_EDITOR_FLAGS flags, bool* modified);

// For one element size. Null for `flags` is 0.
ROF_STATUS RofEditMemoryBufferAt(uint8_t* buffer, uint32_t count, uint32_t start, uint32_t first,
                                 uint32_t rows, bool read_only, const char* title,
                                 const ROF_EDITOR_FLAGS* flags, bool* modified);
ROF_STATUS RofEditMemoryBuffer8(uint8_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                bool* modified);
ROF_STATUS RofEditMemoryBuffer16(uint16_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified);
ROF_STATUS RofEditMemoryBuffer32(uint32_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified);
ROF_STATUS RofEditMemoryBuffer64(uint64_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified);
ROF_STATUS RofEditMemoryBuffer8WithKey(uint8_t* buffer, uint32_t count, uint32_t first,
                                       ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                       const char* title, const ROF_EDITOR_FLAGS* flags,
                                       bool* modified);
ROF_STATUS RofEditMemoryBuffer16WithKey(uint16_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified);
ROF_STATUS RofEditMemoryBuffer32WithKey(uint32_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified);
ROF_STATUS RofEditMemoryBuffer64WithKey(uint64_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified);

// Accept of the cells of a read-only editor: the editor goes on from this cell.
void RofOnReadOnlyCell(ROF_CONTROL* cell);

// 256 and 4,096 bytes. After F6 the dwords that have changed are written, in ascending order;
// an error box then tells the first failure.
void RofEditPciConfigSpace(const VEK_DEVICE_LOCATION& location, bool read_only);
void RofEditPciExpressConfigSpace(const VEK_DEVICE_LOCATION& location, bool read_only);
