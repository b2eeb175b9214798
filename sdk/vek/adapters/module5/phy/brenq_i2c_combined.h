// Combined I2C transfers: 16-bit registers at 15-bit offsets, with a checksum on every request.
// The command register cannot do them, so software drives the pins. After three failed attempts the
// result is VEK_IO_FAILURE; the pins are released either way.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// They take PHY flash ownership for the transfer unless the caller holds it. A read that the device
// refused leaves 0xBADA in *value.
VEK_STATUS _VekBrenqReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t offset, uint16_t* value,
                                    uint8_t device_address);
VEK_STATUS _VekBrenqWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t offset, uint16_t value,
                                     uint8_t device_address);

VEK_STATUS _VekBrenqReadI2CCombinedUnlocked(VEK_ADAPTER_HANDLE handle, uint16_t offset,
                                            uint16_t* value, uint8_t device_address);
VEK_STATUS _VekBrenqWriteI2CCombinedUnlocked(VEK_ADAPTER_HANDLE handle, uint16_t offset,
                                             uint16_t value, uint8_t device_address);

// Looks for the PHY with an EEPROM under one ownership: its scan of the bus would wait for another
// owner at each address.
VEK_STATUS _VekBrenqDetectI2CPhyEeprom(VEK_ADAPTER_HANDLE handle);

// The sum with its carry added in again.
constexpr uint8_t _VekBrenqI2CChecksumAdd(uint8_t a, uint8_t b) {
    return static_cast<uint8_t>(a + b + (a + b) / 256);
}
