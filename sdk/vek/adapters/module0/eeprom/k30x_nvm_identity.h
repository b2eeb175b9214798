// What the NVM says of a 1 GbE adapter: its addresses, the number of its port, and versions.
// An address is handed out only after a success. Writes leave the checksum to the caller.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_ADDRESS_OWN = 0;
constexpr uint32_t K30X_ADDRESS_SECOND = 2;     // K301, K361, K363, K390 and K366
constexpr uint32_t K30X_ADDRESS_ALTERNATE = 6;  // is only read

// Before the K330 two ports share one address, and differ in the lowest bit of its last byte.
VEK_STATUS _VekK30xReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                         uint8_t* address);
VEK_STATUS _VekK30xWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address);
// From the K330 on each port has its own. After it, a write sets the alternate address too.
VEK_STATUS _VekK330ReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                         uint8_t* address);
VEK_STATUS _VekK330WriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address);

uint32_t _VekK30xGetPortNumber(VEK_ADAPTER_HANDLE handle);

// `text` has room for 16 characters.
VEK_STATUS _VekK30xGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);
VEK_STATUS _VekK461GetInvmVersionString(VEK_ADAPTER_HANDLE handle, char* text);

VEK_STATUS _VekK30xReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekK30xWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id);
VEK_STATUS _VekK30xGetNvmImageParameter(uint32_t* value);
