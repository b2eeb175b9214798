// Single records of the EEPROM: MAC addresses, the port number and the versions.
// An address has 6 bytes. Nothing here updates a checksum.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_ADDRESS_KIND_LAN = 0;
constexpr uint32_t LORVEX_ADDRESS_KIND_SAN = 1;
constexpr uint32_t LORVEX_ADDRESS_KIND_WORD6 = 5;
constexpr uint32_t LORVEX_ADDRESS_KIND_TABLE = 6;  // its first entry; can only be read

constexpr uint32_t LORVEX_ADDRESS_WORDS = 3;

// Pointer words.
constexpr uint32_t LORVEX_WORD6_POINTER = 6;
constexpr uint32_t LORVEX_PORT0_POINTER = 9;  // a port's address follows the word pointed to
constexpr uint32_t LORVEX_PORT1_POINTER = 10;
constexpr uint32_t LORVEX_ADDRESS_TABLE_POINTER = 0x37;
constexpr uint32_t LORVEX_STORAGE_COPY_POINTER = 0x27;

// Where the address begins in the block that the pointer names.
constexpr uint32_t LORVEX_WORD6_ADDRESS = 17;
constexpr uint32_t LORVEX_WORD6_ADDRESS_V345 = 4;
constexpr uint32_t LORVEX_STORAGE_COPY = 1;  // function 0's; that of function 1 follows

// A pointer that is unset, or leads out of the EEPROM, gives VEK_EEPROM_INDEX_BAD. The copies of an
// address in the SAN block and in the table are written too, but their failure is not reported.
VEK_STATUS _VekLorvexReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           uint8_t* address);
VEK_STATUS _VekLorvexWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                             const uint8_t* address);
// Only LORVEX_ADDRESS_KIND_WORD6.
VEK_STATUS _VekLorvexReadMacAddressByKind(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address, uint32_t size);

// The address in the block that word 6 points to; in the adapter when `image` is null.
// VEK_FEATURE_NOT_SUPPORTED: the controller has no such address, or there is no such block.
VEK_STATUS _VekLorvexGetWord6MacAddressOffset(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count, uint16_t* offset);
VEK_STATUS _VekLorvexReadWord6MacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
VEK_STATUS _VekLorvexWriteWord6MacAddress(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, const uint8_t* address);

// Both take an EEPROM that cannot be read for one without a swap.
bool _VekLorvexIsLanFunctionSwapped(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetPortNumber(VEK_ADAPTER_HANDLE handle);

// `text` has room for 64 characters.
VEK_STATUS _VekLorvexGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);
VEK_STATUS _VekLorvexReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekLorvexWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);

uint8_t _VekLorvexIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t id);
VEK_STATUS _VekLorvexGetNvmImageParameter(uint32_t* value);
