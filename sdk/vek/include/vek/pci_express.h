// All 4096 bytes of a PCI Express function's configuration space.
// Dwords go through the kernel driver and, when that fails, through the memory window that the
// firmware's MCFG table names; bytes and words always go through the window, which ignores the
// segment. A missing pointer or a place out of range gives VEK_INVALID_PARAMETER. No locks.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t PCI_EXPRESS_CONFIG_BYTES = 4096;
constexpr uint32_t PCI_EXPRESS_CONFIG_DWORDS = 1024;

// When both ways fail, *value is all ones.
VEK_STATUS VekReadPciExpressConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                     uint32_t* value);
VEK_STATUS VekWritePciExpressConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                      uint32_t value);

// The first 1 to 1024 dwords; those after a failed one are 0. Shows a substitute device ID.
VEK_STATUS VekReadPciExpressConfigSpace(const VEK_DEVICE_LOCATION& location, void* copy,
                                        uint32_t dwords);

// Bit k of the mask selects byte k of the dword; the others read as 0 and are not written.
VEK_STATUS VekReadPciExpressConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                           uint8_t byte_mask, uint32_t* value);
VEK_STATUS VekWritePciExpressConfig32Masked(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                            uint8_t byte_mask, uint32_t value);

// Offsets and counts in bytes.
VEK_STATUS VekWritePciExpressConfig16(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                      uint16_t value);
VEK_STATUS VekWritePciExpressConfig8(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                     uint8_t value);
VEK_STATUS VekReadPciExpressConfigBytes(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                        uint32_t count, void* buffer);
VEK_STATUS VekWritePciExpressConfigBytes(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                         uint32_t count, const void* buffer);

// Walks the list that starts in the header. `offset` may be null; it changes only with a find.
VEK_STATUS VekFindPciCapabilityOffset(const VEK_DEVICE_LOCATION& location, uint8_t id,
                                      uint32_t* offset);
// VEK_SUCCESS for a PCI Express function.
VEK_STATUS VekCheckPciExpressCapability(const VEK_DEVICE_LOCATION& location);

// ---- The window alone; every call maps and unmaps it ----

VEK_STATUS VekReadPciExConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                uint32_t* value);
VEK_STATUS VekWritePciExConfig32(const VEK_DEVICE_LOCATION& location, uint32_t dword,
                                 uint32_t value);
VEK_STATUS VekReadPciExConfigspace(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                   uint32_t count, void* buffer);
VEK_STATUS VekWritePCiExConfigSpace(const VEK_DEVICE_LOCATION& location, uint32_t offset,
                                    uint32_t count, const void* buffer);

// Physical addresses: of the whole window, and of one function's part of it.
VEK_STATUS VekGetPciExpressBaseAddress(uint32_t* address);
VEK_STATUS _VekGetPciExpressConfigAddress(const VEK_DEVICE_LOCATION* location, uint32_t* address);

// Asks the firmware every time. 0: there is no usable MCFG table.
uint32_t _VekGetMcfgBaseAddress();
