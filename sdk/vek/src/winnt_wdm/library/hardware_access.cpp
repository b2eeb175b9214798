// Ports, mapped registers, memory and delays: directly where the memory is mapped into the
// process, else through the kernel driver.
#include <windows.h>

#include "vek/os.h"
#include "winnt_wdm/library/driver_requests.h"
#include "winnt_wdm/library/mapped_access.h"
#include "winnt_wdm/library/os_state.h"

namespace {

bool IsDirect() { return _VekOsSettings.MapToUser; }

// For whom the driver maps memory; 0: for itself.
uint64_t Process() { return IsDirect() ? _VekOsSettings.ProcessId : 0; }

template <typename T>
T ReadPort(uint64_t port) {
    return VekIsPortIoAllowed() ? static_cast<T>(_VekIoctlReadPort(port, sizeof(T))) : 0;
}

template <typename T>
uint8_t WritePort(uint64_t port, T value) {
    return VekIsPortIoAllowed() ? _VekIoctlWritePort(port, sizeof(T), value) : 0;
}

template <typename T>
T ReadRegister(const void* address) {
    if (address == nullptr) return 0;
    return IsDirect() ? LoadMapped<T>(address)
                      : static_cast<T>(_VekIoctlReadRegister(address, sizeof(T)));
}

template <typename T>
uint8_t WriteRegister(void* address, T value) {
    if (address == nullptr) return 1;
    if (!IsDirect()) return _VekIoctlWriteRegister(address, sizeof(T), value);
    StoreMapped(address, value);
    return 1;
}

void* Copy(void* destination, const void* source, uint64_t length,
           void* (*request)(void*, const void*, uint64_t)) {
    if (!IsDirect()) return request(destination, source, length);
    CopyMapped(destination, source, length);
    return destination;
}

}  // namespace

uint8_t VekReadPort8(uint64_t port) { return ReadPort<uint8_t>(port); }
uint16_t VekReadPort16(uint64_t port) { return ReadPort<uint16_t>(port); }
uint32_t VekReadPort32(uint64_t port) { return ReadPort<uint32_t>(port); }
uint8_t VekWritePort8(uint64_t port, uint8_t value) { return WritePort(port, value); }
uint8_t VekWritePort16(uint64_t port, uint16_t value) { return WritePort(port, value); }
uint8_t VekWritePort32(uint64_t port, uint32_t value) { return WritePort(port, value); }

uint8_t VekReadMappedRegister8(const void* address) { return ReadRegister<uint8_t>(address); }
uint16_t VekReadMappedRegister16(const void* address) { return ReadRegister<uint16_t>(address); }
uint32_t VekReadMappedRegister32(const void* address) { return ReadRegister<uint32_t>(address); }

uint8_t VekWriteMappedRegister8(void* address, uint8_t value) {
    return WriteRegister(address, value);
}

uint8_t VekWriteMappedRegister16(void* address, uint16_t value) {
    return WriteRegister(address, value);
}

uint8_t VekWriteMappedRegister32(void* address, uint32_t value) {
    return WriteRegister(address, value);
}

VEK_STATUS VekMapPhysicalAddress(void** address, uint64_t physical_address,
                                 const uint32_t* length) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    *address = nullptr;
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    return _VekIoctlMapPhysicalAddress(address, physical_address, *length, Process());
}

VEK_STATUS VekUnmapPhysicalAddress(void* address, uint64_t physical_address, uint32_t length) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    return _VekIoctlUnmapPhysicalAddress(address, physical_address, length, Process());
}

void VekDelayMicroseconds(uint32_t microseconds) { _VekIoctlDelayMicroseconds(microseconds); }

void VekDelayMilliseconds(uint32_t milliseconds) { VekDelayMicroseconds(milliseconds * 1000); }

void* VekAllocateMemory(uint32_t size, const char* file, uint32_t line) {
    return HeapAlloc(GetProcessHeap(), HEAP_ZERO_MEMORY, size);
}

void VekFreeMemory(void* block, const char* file, uint32_t line) {
    if (block != nullptr) HeapFree(GetProcessHeap(), 0, block);
}

void* VekAllocateContiguousMemory(uint32_t size, uint32_t alignment, uint64_t* physical_address,
                                  const char* file) {
    return _VekIoctlAllocateContiguousMemory(size, alignment, physical_address, Process());
}

void VekFreeContiguousMemory(void* block, const char* file, uint32_t line) {
    if (block != nullptr) _VekIoctlFreeContiguousMemory(block, Process());
}

uint64_t VekGetPhysicalAddress(const void* address) {
    return _VekIoctlGetPhysicalAddress(address, Process());
}

void* VekKernelMemset(void* destination, uint8_t value, uint64_t length) {
    if (!IsDirect()) return _VekIoctlKernelMemset(destination, value, length);
    FillMapped(destination, value, length);
    return destination;
}

void* VekKernelToUserMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(destination, source, length, _VekIoctlKernelToUserMemcpy);
}

void* VekKernelToKernelMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(destination, source, length, _VekIoctlKernelToKernelMemcpy);
}

void* VekUserToKernelMemcpy(void* destination, const void* source, uint64_t length) {
    return Copy(destination, source, length, _VekIoctlUserToKernelMemcpy);
}
