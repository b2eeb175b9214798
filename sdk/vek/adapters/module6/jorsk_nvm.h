// The modules of the switch's NVM. The base module at the start of the flash says where the others
// lie, how large they are, and which of the two firmware banks runs. Nothing of that is cached. A
// change owns the flash from its first read to its last write.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/registers.h"
#include "vek/status.h"

constexpr uint32_t JORSK_MODULE_BASE = 17;
constexpr uint32_t JORSK_MODULE_DEVICE_DATA = 18;  // MAC addresses and the like
constexpr uint32_t JORSK_MODULE_OPAQUE = 19;
constexpr uint32_t JORSK_MODULE_BANK_B = 20;
constexpr uint32_t JORSK_MODULE_BANK_A = 21;
constexpr uint32_t JORSK_MODULE_ACTIVE_BANK = 23;  // for verification only

constexpr bool JorskIsBank(uint32_t module) {
    return module == JORSK_MODULE_BANK_A || module == JORSK_MODULE_BANK_B;
}
// Whether the base module holds a size and a pointer for it.
constexpr bool JorskIsListed(uint32_t module) {
    return module >= JORSK_MODULE_DEVICE_DATA && module <= JORSK_MODULE_BANK_A;
}

// ---- The base module

constexpr uint32_t JORSK_MODULE_UNIT = 0x1000;  // of the size bytes; the base module is one
constexpr uint32_t JORSK_BASE_ACTIVE_POINTER = 1;
constexpr uint32_t JORSK_BASE_BANK_SELECT = 11;
constexpr BIT_FIELD JORSK_BANK_SELECT_B = Bits(0, 0);
// Behind the last of the listed modules' entries: a size byte and a pointer for each.
constexpr uint32_t JORSK_BASE_DIRECTORY_END = 28;

// A pointer is a byte offset, high byte first.
constexpr uint32_t JORSK_POINTER_BYTES = 3;
constexpr uint32_t JorskPointerAt(const uint8_t* at) { return at[0] << 16 | at[1] << 8 | at[2]; }
constexpr bool JorskIsEmptyPointer(uint32_t pointer) {
    return pointer == 0 || pointer == 0xFF'FFFF;
}
constexpr bool JorskIsCorruptSize(uint8_t units) { return units == 0 || units == 0xFF; }

// ---- The device's own entries in its data module

struct JORSK_DEVICE_AREA {
    uint32_t Offset;
    uint32_t Bytes;
};
constexpr uint32_t JORSK_ENTRY_BYTES = 8;
constexpr JORSK_DEVICE_AREA JORSK_MAC_ENTRIES = {8, 9 * JORSK_ENTRY_BYTES};  // by PEP number
constexpr JORSK_DEVICE_AREA JORSK_FURTHER_ENTRIES = {92, 4 * JORSK_ENTRY_BYTES};

// True for a failure, which it traces among the flash's lines.
__attribute__((format(gnu_printf, 2, 3))) bool JorskFailed(VEK_STATUS status, const char* format,
                                                           ...);

// ---- Layout

uint8_t _VekJorskIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
// These two give places in the base module, the third one in the module that holds the checksum.
VEK_STATUS _VekJorskGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          uint8_t* position);
uint32_t _VekJorskGetModuleSizeFieldOffset(VEK_ADAPTER_HANDLE handle, uint32_t module);
uint32_t _VekJorskGetModuleChecksumOffset(VEK_ADAPTER_HANDLE handle, uint32_t module);

VEK_STATUS _VekJorskGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
VEK_STATUS _VekJorskGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint32_t* offset);
// JORSK_MODULE_BANK_A or JORSK_MODULE_BANK_B.
VEK_STATUS _VekJorskGetActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t* module);

// ---- Modules

// What lies behind the module's end comes back as 0xFF.
VEK_STATUS _VekJorskReadFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                    uint8_t* buffer, uint32_t length);
// Minds neither the active bank nor a checksum.
VEK_STATUS _VekJorskWriteFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                     const uint8_t* data, uint32_t length);
// `offset` must be 0. Only the idle bank can be written, and it is the active one afterwards. A new
// base module gets the device's pointers and bank, in `data` too.
VEK_STATUS _VekJorskUpdateFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t offset,
                                      uint8_t* data, uint32_t length);
// Leaves the base module's checksum to the caller.
VEK_STATUS _VekJorskSwitchActiveBank(VEK_ADAPTER_HANDLE handle, uint32_t module);
// `base` has at least JORSK_BASE_DIRECTORY_END bytes. It is refused when, by its sizes, a module
// would reach into the next one at the device's places.
VEK_STATUS _VekJorskPreserveModulePointers(VEK_ADAPTER_HANDLE handle, uint8_t* base);

// ---- Checksums. That of the base module also covers the active bank; a bank has none of its own.

constexpr uint16_t JORSK_CHECKSUM_SEED = 0xBABA;

constexpr uint16_t JorskJoinChecksums(uint16_t first, uint16_t second) {
    return static_cast<uint16_t>(first + second - JORSK_CHECKSUM_SEED);
}

// Over `size` bytes, without the two at `left_out`.
uint16_t JorskChecksumOf(const uint8_t* data, uint32_t size, uint32_t left_out);
VEK_STATUS _VekJorskGetChecksumAreaSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
// Of this module alone, over as many bytes as the device's module has, whoever's `data` is.
VEK_STATUS _VekJorskCalculateModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            const uint8_t* data, uint32_t length,
                                            uint16_t* checksum);
// What the flash should hold.
VEK_STATUS _VekJorskGetModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                      uint16_t* checksum);
// For either bank it is the base module's, which covers the active one.
VEK_STATUS _VekJorskUpdateModuleChecksum(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekJorskUpdateEepromChecksum(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekJorskVerifyEepromChecksum(VEK_ADAPTER_HANDLE handle);

// ---- Single values

VEK_STATUS _VekJorskReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekJorskWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);
VEK_STATUS _VekJorskGetNvmImageParameter(uint32_t* etrack_id_offset);
VEK_STATUS _VekJorskGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);
// From the flash, else from the function's registers, else 00:11:22:33:44:55. It never fails.
VEK_STATUS _VekJorskReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
