// The Microwire EEPROM of 64 or 256 words, and the MAC address in it. Its size decides the width of
// an address, so the first access finds it out unless the opening has.
#pragma once
#include "module1/k20x_adapter.h"

void _VekK20xFillEepromSlots(VEK_ADAPTER_FUNCTION_TABLE* table);

// In words; 256 for a silent part. 0: a register access has failed.
uint16_t _VekK20xDetectEepromSize(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK20xReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value);
VEK_STATUS _VekK20xReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
bool _VekK20xIsEepromWord13Valid(VEK_ADAPTER_HANDLE handle);
