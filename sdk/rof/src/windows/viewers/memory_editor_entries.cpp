// The memory editor's entries for one element size.
#include "rof/memory_editor.h"

namespace {

// Null flags count as 0, which gives 8 address digits, no characters beside the grid and a column
// count that depends on the element size.
ROF_EDITOR_FLAGS FlagsAt(const ROF_EDITOR_FLAGS* flags) { return flags != nullptr ? *flags : 0; }

}  // namespace

// For callers who choose the element size at run time. Start is 0, so addresses count from the
// beginning of the buffer.
ROF_STATUS RofEditMemoryBufferEx(void* buffer, uint32_t count, uint32_t first, ROF_SCREEN_KEY* key,
                                 uint32_t rows, bool read_only, const char* title,
                                 uint32_t element_bits, ROF_EDITOR_FLAGS flags, bool* modified) {
    return RofEditMemoryBufferFull(buffer, count, 0, first, key, rows, read_only, title,
                                   element_bits, flags, modified);
}

// For bytes that are part of something larger. With start 0x100 and first 0x20 the first row is
// labelled 0x120, but its first cell is buffer[0x20]. There is no screen key.
ROF_STATUS RofEditMemoryBufferAt(uint8_t* buffer, uint32_t count, uint32_t start, uint32_t first,
                                 uint32_t rows, bool read_only, const char* title,
                                 const ROF_EDITOR_FLAGS* flags, bool* modified) {
    return RofEditMemoryBufferFull(buffer, count, start, first, nullptr, rows, read_only, title, 8,
                                   FlagsAt(flags), modified);
}

// Without flags a row has 16 bytes, so a full page of 16 rows shows 256. Only this element size
// can have characters beside the grid.
ROF_STATUS RofEditMemoryBuffer8(uint8_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, nullptr, rows, read_only, title, 8,
                                 FlagsAt(flags), modified);
}

// Count and first are in elements, not bytes: a count of 100 covers 200 bytes. A row has 8
// elements by default.
ROF_STATUS RofEditMemoryBuffer16(uint16_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, nullptr, rows, read_only, title, 16,
                                 FlagsAt(flags), modified);
}

// Four elements in a row by default. Only 32-bit elements can show an address before each cell.
ROF_STATUS RofEditMemoryBuffer32(uint32_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, nullptr, rows, read_only, title, 32,
                                 FlagsAt(flags), modified);
}

// Four elements by default fill the widest box: the last digit is at Left + 78 and the frame at
// Left + 79.
ROF_STATUS RofEditMemoryBuffer64(uint64_t* buffer, uint32_t count, uint32_t first, uint32_t rows,
                                 bool read_only, const char* title, const ROF_EDITOR_FLAGS* flags,
                                 bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, nullptr, rows, read_only, title, 64,
                                 FlagsAt(flags), modified);
}

// The key's legend stands 50 columns from the left edge and may widen the box.
ROF_STATUS RofEditMemoryBuffer8WithKey(uint8_t* buffer, uint32_t count, uint32_t first,
                                       ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                       const char* title, const ROF_EDITOR_FLAGS* flags,
                                       bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, key, rows, read_only, title, 8,
                                 FlagsAt(flags), modified);
}

// A null key is accepted and gives the same editor as the entry without one.
ROF_STATUS RofEditMemoryBuffer16WithKey(uint16_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, key, rows, read_only, title, 16,
                                 FlagsAt(flags), modified);
}

// The key's handler may change the buffer, since the page is built again after it unless it ends
// the editor.
ROF_STATUS RofEditMemoryBuffer32WithKey(uint32_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, key, rows, read_only, title, 32,
                                 FlagsAt(flags), modified);
}

// With the default columns the box is already at its full width, so a key does not widen it and a
// legend over 29 characters is cut.
ROF_STATUS RofEditMemoryBuffer64WithKey(uint64_t* buffer, uint32_t count, uint32_t first,
                                        ROF_SCREEN_KEY* key, uint32_t rows, bool read_only,
                                        const char* title, const ROF_EDITOR_FLAGS* flags,
                                        bool* modified) {
    return RofEditMemoryBufferEx(buffer, count, first, key, rows, read_only, title, 64,
                                 FlagsAt(flags), modified);
}
