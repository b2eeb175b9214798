// Finding the kind and the size of a 1 GbE adapter's EEPROM. The result goes into the adapter's
// VEK_EEPROM_INFO and into the hardware code's NVM parameters.
// Detection may write to a serial EEPROM: it probes for the size, and for the kind when the
// checksum is wrong. No step reports a failure; a size that could not be found is 0.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Detects at the first call. 0 words on an adapter that was opened without VEK_INIT_SHADOW_RAM.
VEK_STATUS _VekK30xGetEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count);
VEK_STATUS _VekK30xManuallyDetectEeprom(VEK_ADAPTER_HANDLE handle);
// True only on a K361 or K362 that has found its EEPROM valid.
uint8_t _VekK30xIsEepromPresent(VEK_ADAPTER_HANDLE handle);

// Takes the parameters from the controller again, and drops those that detection has found.
void _VekK30xRefreshNvmParameters(VEK_ADAPTER_HANDLE handle);
// Tells the controller the SPI address width that was chosen; a reset makes it forget.
void _VekK30xUpdateEecdForEepromType(VEK_ADAPTER_HANDLE handle);
