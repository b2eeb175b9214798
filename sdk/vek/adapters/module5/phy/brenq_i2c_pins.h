// An I2C master in software, on the pins of MDIO port 0. The caller holds PHY flash ownership.
// Failures are VEK_IO_FAILURE: no acknowledge, or a data line that somebody else holds low.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

void _VekBrenqI2CStart(VEK_ADAPTER_HANDLE handle);  // a repeated start too
void _VekBrenqI2CStop(VEK_ADAPTER_HANDLE handle);   // leaves the pins released
// Clocks a device out of whatever transfer it believes to be in.
void _VekBrenqI2CBusReset(VEK_ADAPTER_HANDLE handle);

// These four work on `pins`, the caller's copy of the pin register. A device may hold the clock low
// for 500 polls; after that the transfer goes on without it.
void _VekBrenqI2CRaiseClock(VEK_ADAPTER_HANDLE handle, uint32_t* pins);
void _VekBrenqI2CLowerClock(VEK_ADAPTER_HANDLE handle, uint32_t* pins);
VEK_STATUS _VekBrenqI2CSetData(VEK_ADAPTER_HANDLE handle, uint32_t* pins, bool high);
// Releases the data line, and answers its level as of when `pins` was read.
bool _VekBrenqI2CGetData(VEK_ADAPTER_HANDLE handle, uint32_t* pins);

bool _VekBrenqI2CClockInBit(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqI2CClockOutBit(VEK_ADAPTER_HANDLE handle, bool high);
VEK_STATUS _VekBrenqI2CGetAck(VEK_ADAPTER_HANDLE handle);

uint8_t _VekBrenqI2CClockInByte(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekBrenqI2CClockOutByte(VEK_ADAPTER_HANDLE handle, uint8_t byte);
VEK_STATUS _VekBrenqI2CClockInByteWithAck(VEK_ADAPTER_HANDLE handle, uint8_t* byte);
VEK_STATUS _VekBrenqI2CClockOutByteWithAck(VEK_ADAPTER_HANDLE handle, uint8_t byte);
