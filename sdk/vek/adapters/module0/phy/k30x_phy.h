// The PHY of a 1 GbE port, and the EEPROM of its SFP module. Access by plain register number
// identifies the PHY first if nothing has yet.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_ops.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_NO_PHY_ADDRESS = 0xFFFF'FFFF;

uint32_t _VekK30xGetPhyAddress(VEK_ADAPTER_HANDLE handle);
// An address above 31 is refused.
VEK_STATUS _VekK30xSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address);
VEK_STATUS _VekK30xGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);  // 0: no PHY
VEK_STATUS _VekK30xReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);
VEK_STATUS _VekK30xWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);
// 1 for a register that selects a page; *value becomes the page then.
uint8_t _VekK30xFilterPhyRegisterValue(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value);
// VEK_INVALID_HANDLE also without a PHY.
VEK_STATUS _VekK30xResetPhy(VEK_ADAPTER_HANDLE handle);

// ---- The caller has validated the handle

VEK_STATUS _VekK30xReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value);
VEK_STATUS _VekK30xWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value);

constexpr dovra_status K30X_PHY_ALREADY_KNOWN{1};
dovra_status _VekK30xInitPhyParamsIfNeeded(VEK_ADAPTER_HANDLE handle);
// What an ovq3 PHY needs behind a K390; nothing on other ports.
void _VekK30xSetupPhyScript(VEK_ADAPTER_HANDLE handle);

// The two modes in which the outside PHY of a K476 may have either media. Any other is refused.
constexpr uint32_t K30X_PHY_MODE_BY_PARTNER = 2;
constexpr uint32_t K30X_PHY_MODE_BY_STATUS = 3;
VEK_STATUS _VekK30xDetectMediaFromPhyMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
