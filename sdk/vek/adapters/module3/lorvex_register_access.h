// The ways to a 10 GbE controller's registers: the mapped window and the pair of I/O ports.
// The caller has validated the handle.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t LORVEX_AUXILIARY_REGION_SIZE = 0x4000;

uint32_t _VekLorvexGetRegisterWindowSize(VEK_ADAPTER_HANDLE handle);  // bytes

// VEK_INVALID_MAC_REGISTER unless all four bytes lie in the window, and it is mapped.
VEK_STATUS _VekLorvexReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekLorvexWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
// VEK_IO_FAILURE without I/O ports.
VEK_STATUS _VekLorvexReadMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t* value);
VEK_STATUS _VekLorvexWriteMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint32_t value);

// Method 1 is the I/O ports. The flash has no such way, but the registers' is changed all the same.
VEK_STATUS _VekLorvexSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                             uint32_t flash_method);
void* _VekLorvexGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);
uint64_t _VekLorvexGetIoBaseAddress(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle);

// Describes the pair of configuration dwords that leads to the registers; VEK_RESOURCE_UNAVAILABLE
// before the V344, which has none.
VEK_STATUS _VekLorvexConfigureCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);
// The same, then 1 if two NVM words can be read by the adapter's present way.
uint8_t _VekLorvexTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);
