// The Microwire EEPROM of 64 or 256 words, and the MAC address in it. While its size is not known,
// reads take it for the larger part; writes and checksums find the size out first.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillEepromSlots(VEK_ADAPTER_FUNCTION_TABLE* table);

uint16_t _VekK20xDetectEepromSize(VEK_ADAPTER_HANDLE handle);  // words; 256 for a silent part
VEK_STATUS _VekK20xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekK20xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
bool _VekK20xIsEepromWord13Valid(VEK_ADAPTER_HANDLE handle);
