// The requests of the kernel driver, one function each. Any thread may send them.
// While the channel is closed nothing is sent, and a function answers as after a lost request:
// with the value that its comment names, else with 0.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Ports and mapped registers; `bytes` is 1, 2 or 4. A write answers 1 when it was done.
uint32_t _VekIoctlReadPort(uint64_t port, uint32_t bytes);
uint8_t _VekIoctlWritePort(uint64_t port, uint32_t bytes, uint32_t value);
uint32_t _VekIoctlReadRegister(const void* address, uint32_t bytes);
uint8_t _VekIoctlWriteRegister(void* address, uint32_t bytes, uint32_t value);

// Memory for the driver's own use (process 0) or mapped into the process with that ID.
// Mapping and unmapping answer 1 when lost.
VEK_STATUS _VekIoctlMapPhysicalAddress(void** address, uint64_t physical_address, uint32_t length,
                                       uint64_t process);
VEK_STATUS _VekIoctlUnmapPhysicalAddress(void* address, uint64_t physical_address, uint32_t length,
                                         uint64_t process);
void* _VekIoctlAllocateContiguousMemory(uint32_t size, uint32_t alignment,
                                        uint64_t* physical_address, uint64_t process);
void _VekIoctlFreeContiguousMemory(void* address, uint64_t process);
uint64_t _VekIoctlGetPhysicalAddress(const void* address, uint64_t process);

void* _VekIoctlKernelMemset(void* destination, uint8_t value, uint64_t length);
void* _VekIoctlKernelToUserMemcpy(void* destination, const void* source, uint64_t length);
void* _VekIoctlKernelToKernelMemcpy(void* destination, const void* source, uint64_t length);
void* _VekIoctlUserToKernelMemcpy(void* destination, const void* source, uint64_t length);

void _VekIoctlDelayMicroseconds(uint32_t microseconds);
VEK_STATUS _VekIoctlDriverDebugPrint(const char* text);  // lost: VEK_DEBUG_PRINT_FAILED

// The driver takes these four; what it does with them is its own matter.
uint64_t _VekIoctlOsCall27();
uint32_t _VekIoctlOsCall40(uint64_t address);
uint32_t _VekIoctlOsCall41(uint64_t address);
uint32_t _VekIoctlOsCall42(uint64_t address, uint32_t first, uint32_t second);

// PCI. Outputs change only on success, but a failed read of a register gives all ones.
uint16_t _VekIoctlGetPciDeviceCount();
VEK_STATUS _VekIoctlGetPciDeviceLocations(VEK_DEVICE_LOCATION* locations, uint16_t count);
VEK_STATUS _VekIoctlReadPciConfigBlock(VEK_DEVICE_LOCATION location, uint32_t parameter,
                                       void* block);  // 256 bytes
VEK_STATUS _VekIoctlReadPciConfig32(VEK_DEVICE_LOCATION location, uint32_t reg, uint32_t* value);
VEK_STATUS _VekIoctlWritePciConfig32(VEK_DEVICE_LOCATION location, uint32_t reg, uint32_t value);
VEK_STATUS _VekIoctlWritePciConfig32Masked(VEK_DEVICE_LOCATION location, uint32_t reg,
                                           uint8_t byte_mask, uint32_t value);

// An adapter's interrupt; setting up and tearing down answer 1 when lost.
VEK_STATUS _VekIoctlInitializeInterrupts(uint64_t context);
uint8_t _VekIoctlHasInterruptOccurred(uint64_t context);
VEK_STATUS _VekIoctlUninitializeInterrupts(uint64_t context);

// The driver's context of an adapter, and its mark "in use", which all processes see.
uint64_t _VekIoctlCreateAdapterContext();
void _VekIoctlReleaseAdapterContext(uint64_t context);
void _VekIoctlSetAdapterLocation(uint64_t context, uint32_t slot);
constexpr uint32_t VEK_DRIVER_PATH_SIZE = 264;
void _VekIoctlGetAdapterPath(uint64_t context, char (&path)[VEK_DRIVER_PATH_SIZE]);  // terminated
uint8_t _VekIoctlMarkAdapterInUse(VEK_DEVICE_LOCATION location, uint8_t in_use);     // 1: done

// Turns a state and its toggle into the driver's code for them; 0xFFFFFFFF: there is none.
uint32_t _VekTranslateStateCode(uint32_t state, uint8_t* toggle);
