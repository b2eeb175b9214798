// The ways to the registers of a 1 GbE controller; k30x_io_registers.h has the one by I/O ports.
// Offsets count bytes and are those of the K303 and later controllers.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_REGISTER_WINDOW_SIZE = 0x2'0000;
constexpr uint32_t K30X_AUXILIARY_REGION_SIZE = 0x4000;

// ---- Through the adapter's slots, for steps that go on after a failure

void _VekK30xWriteRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
// Clears bits, then sets others, in one write, which is tried once more after a failure; nothing is
// written after a failed read.
VEK_STATUS _VekK30xChangeRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear,
                                  uint32_t set);
void _VekK30xSetBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits);
void _VekK30xClearBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits);

// ---- The mapped window

// `base` and `physical_address` are the adapter's own; both are 0 when the registers do not answer.
void _VekK30xMapRegisters(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, void** base,
                          uint64_t* physical_address);
VEK_STATUS _VekK30xTestRegisterAccess(VEK_ADAPTER_HANDLE handle);
// `physical_address` may be null.
void* _VekK30xGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address);
uint64_t _VekK30xGetIoBaseAddress(VEK_ADAPTER_HANDLE handle);

// VEK_NOT_ENABLED without a mapping. *value changes only when the result is VEK_SUCCESS.
VEK_STATUS _VekK30xReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value);
VEK_STATUS _VekK30xWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value);
// Where a K302 has the register; exact matches only. Other controllers keep the offset.
uint32_t _VekK30xTranslateRegisterOffset(VEK_ADAPTER_HANDLE handle, uint32_t offset);

// Method 1 is the I/O resource. Fills the whole table anew, whatever had replaced a slot since.
VEK_STATUS _VekK30xSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                           uint32_t flash_method);

// ---- The auxiliary region

void _VekK30xMapAuxiliaryRegion(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device);
uint32_t _VekK30xGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle);

// ---- The indirect window of a chipset LAN, which has no lock; plain accesses on the others

VEK_STATUS _VekK30xReadMacRegisterIndirect32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint32_t* value);
VEK_STATUS _VekK30xWriteMacRegisterIndirect32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint32_t value);

// ---- The window in configuration space

VEK_STATUS _VekK30xConfigureCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);
uint8_t _VekK30xTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle);
