// The registers of a 10 GbE port's PHY, of its analog core and sideband, and its I2C devices.
// The I2C and analog operations and the firmware version hand on the hardware code's result.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- PHY. The plain accesses go to MDIO device 1.

uint32_t _VekLorvexGetPhyType(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetPhyAddress(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexSetPhyAddress(VEK_ADAPTER_HANDLE handle, uint32_t address);
VEK_STATUS _VekLorvexGetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id);
VEK_STATUS _VekLorvexReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value);
VEK_STATUS _VekLorvexWritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value);
VEK_STATUS _VekLorvexReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                         uint16_t* value);
VEK_STATUS _VekLorvexWritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                          uint16_t value);
VEK_STATUS _VekLorvexGetExternalPhyFirmwareVersion(VEK_ADAPTER_HANDLE handle, uint16_t* version);

struct LORVEX_PHY_REGISTER {
    uint32_t Device;
    uint32_t Number;
};

// For reports: a read that fails counts as 0.
uint16_t _VekLorvexPhyRegister(VEK_ADAPTER_HANDLE handle, LORVEX_PHY_REGISTER reg);
// A register that cannot be read is not written.
VEK_STATUS _VekLorvexChangePhyRegister(VEK_ADAPTER_HANDLE handle, LORVEX_PHY_REGISTER reg,
                                       uint16_t clear, uint16_t set);

// An external PHY's EEPROM is guarded by the write ownership of the controller's NVM.
VEK_STATUS _VekLorvexAcquirePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexReleasePhyFlashOwnership(VEK_ADAPTER_HANDLE handle);

// ---- I2C

VEK_STATUS _VekLorvexReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value);
VEK_STATUS _VekLorvexWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value);
VEK_STATUS _VekLorvexReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t device_address,
                                 uint8_t* value);
VEK_STATUS _VekLorvexWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t device_address,
                                  uint8_t value);
VEK_STATUS _VekLorvexReadI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t* value,
                                     uint8_t device_address);
VEK_STATUS _VekLorvexWriteI2CCombined(VEK_ADAPTER_HANDLE handle, uint16_t reg, uint16_t value,
                                      uint8_t device_address);

// ---- The analog core of the first two generations

// From the V129 on this register selects the bus on which the others lie. The firmware uses it too:
// LORVEX_RESOURCE_LINK_CONTROL must be held from the selection to the last access.
constexpr uint8_t LORVEX_ANALOG_BUS_SELECT = 0x1;

VEK_STATUS _VekLorvexReadAnalogRegister8(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t* value);
VEK_STATUS _VekLorvexWriteAnalogRegister8(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t value);
// In spite of their names: one analog register on one of 15 buses, under that resource.
VEK_STATUS _VekLorvexReadI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t bus, uint32_t reg,
                                  uint8_t* value);
VEK_STATUS _VekLorvexWriteI2CBlock(VEK_ADAPTER_HANDLE handle, uint32_t bus, uint32_t reg,
                                   uint8_t value);

// ---- The sideband of the embedded controllers

VEK_STATUS _VekLorvexReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t address,
                                        uint32_t target, uint32_t* value);
VEK_STATUS _VekLorvexWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t address,
                                         uint32_t target, uint32_t value);
