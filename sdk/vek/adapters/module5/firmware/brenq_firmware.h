// Small services of the firmware: its version and state, UDP tunnels and the alternate RAM.
// Whatever sends a command takes the tools queue for it and fails when that is not to be had.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// `text` has room for 64 characters and is empty when the firmware did not answer.
VEK_STATUS _VekBrenqGetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);

// *status is 0 when the firmware is known to work, else 1.
VEK_STATUS _VekBrenqGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);

// `index` may be null.
VEK_STATUS _VekBrenqAddUdpTunnel(VEK_ADAPTER_HANDLE handle, uint16_t port, uint8_t type,
                                 uint8_t* index);
VEK_STATUS _VekBrenqDelUdpTunnel(VEK_ADAPTER_HANDLE handle, uint8_t index);
// Those that this handle has added and not deleted.
void _VekBrenqDeleteOwnUdpTunnels(VEK_ADAPTER_HANDLE handle);

// Addresses, counts and the size are in dwords. One transfer moves at most 1024 of them.
VEK_STATUS _VekBrenqReadAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t* value);
VEK_STATUS _VekBrenqWriteAltRam32(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t value);
VEK_STATUS _VekBrenqReadAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                               uint32_t* buffer);
VEK_STATUS _VekBrenqWriteAltRam(VEK_ADAPTER_HANDLE handle, uint32_t address, uint32_t count,
                                uint32_t* buffer);
VEK_STATUS _VekBrenqGetAltRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// The family has no such check: always "Resource is unavailable".
VEK_STATUS _VekBrenqCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);
