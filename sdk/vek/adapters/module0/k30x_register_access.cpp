#include "module0/k30x_register_access.h"

#include <algorithm>

#include "module0/flash/k461_flash.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_function_table.h"
#include "registers/repeated_write.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kUnreadable = 0xFFFF'FFFF;

// Nothing answers here on a K302 or K303.
constexpr uint32_t kGapStart = 0x5800;
constexpr uint32_t kGapEnd = 0x1'0000;

constexpr uint32_t kMethodPorts = 1;

constexpr uint32_t INDIRECT_COMMAND = 0x5B60;
constexpr uint32_t INDIRECT_DONE = 0x4;
constexpr uint32_t INDIRECT_WRITE = 0x3;
constexpr uint32_t INDIRECT_READ = 0x1;
constexpr uint32_t INDIRECT_ADDRESS = 0x5B64;
constexpr uint32_t INDIRECT_READ_DATA = 0x5B68;
constexpr uint32_t INDIRECT_WRITE_DATA = 0x5B6C;
constexpr uint32_t kIndirectPolls = 50;
constexpr uint32_t kIndirectPauseUs = 2;

constexpr uint32_t CONFIG_ADDRESS_DWORD = 38;
constexpr uint32_t CONFIG_ADDRESS_ENABLE = 0x8000'0000;
constexpr uint32_t CONFIG_DATA_DWORD = 39;

VEK_STATUS Locate(VEK_ADAPTER_HANDLE handle, uint32_t offset, void** address) {
    offset = _VekK30xTranslateRegisterOffset(handle, offset);
    const bool in_gap = handle->MacType < K30X_K304 && offset >= kGapStart && offset < kGapEnd;
    if (offset >= K30X_REGISTER_WINDOW_SIZE || in_gap) return VEK_INVALID_MAC_REGISTER;
    if (handle->Registers.Address == nullptr) return VEK_NOT_ENABLED;
    // The last three offsets would reach beyond the window.
    *address = static_cast<uint8_t*>(handle->Registers.Address) +
               std::min(offset, K30X_REGISTER_WINDOW_SIZE - 4);
    return VEK_SUCCESS;
}

VEK_STATUS RunIndirectCommand(VEK_ADAPTER_HANDLE handle, uint32_t command) {
    _VekK30xWriteRegister(handle, INDIRECT_COMMAND, command);
    const bool done = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kIndirectPolls, kIndirectPauseUs, [&] {
        return (_VekReadMacRegister32Value(handle, INDIRECT_COMMAND) & INDIRECT_DONE) != 0;
    });
    return done ? VEK_SUCCESS : VEK_TIMEOUT;
}

}  // namespace

void _VekK30xWriteRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    (void)_VekWriteRepeatedMacRegister32(handle, offset, value);
}

VEK_STATUS _VekK30xChangeRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear,
                                  uint32_t set) {
    if (offset != DOVRA_SWSM) return _VekChangeMacRegister32(handle, offset, clear, set);
    // A second reading would find the semaphore taken by the first, and writing that back would
    // keep it from everybody.
    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, offset, &value);
    if (status != VEK_SUCCESS) return status;
    if (value == UINT32_MAX) return VEK_REGISTERS_UNREACHABLE;
    return _VekWriteRepeatedMacRegister32(handle, offset, (value & ~clear) | set);
}

void _VekK30xSetBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits) {
    (void)_VekK30xChangeRegister(handle, offset, 0, bits);
}

void _VekK30xClearBits(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t bits) {
    (void)_VekK30xChangeRegister(handle, offset, bits, 0);
}

void _VekK30xMapRegisters(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, void** base,
                          uint64_t* physical_address) {
    *physical_address = VekGetDeviceResourceAddress(device, 0, VEK_RESOURCE_MEMORY);
    if (*base == nullptr && *physical_address != 0 &&
        VekMapPhysicalAddress(base, *physical_address, &K30X_REGISTER_WINDOW_SIZE) == VEK_SUCCESS) {
        if (_VekK30xTestRegisterAccess(handle) == VEK_SUCCESS) return;
        (void)VekUnmapPhysicalAddress(*base, *physical_address, K30X_REGISTER_WINDOW_SIZE);
    }
    *base = nullptr;
    *physical_address = 0;
}

VEK_STATUS _VekK30xTestRegisterAccess(VEK_ADAPTER_HANDLE handle) {
    uint32_t value = 0;
    const VEK_STATUS status = _VekK30xReadMacRegister32(handle, DOVRA_STATUS, &value);
    if (status != VEK_SUCCESS || value != kUnreadable) return status;
    return VekTraceFailure(VEK_REGISTERS_UNREACHABLE, VEK_TRACE_INIT,
                           "_VekK30xTestRegisterAccess: Cannot access to registers - the read "
                           "register value is 0x%X\n",
                           value);
}

void* _VekK30xGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

uint64_t _VekK30xGetIoBaseAddress(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->IoBase : 0;
}

VEK_STATUS _VekK30xReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    void* address = nullptr;
    const VEK_STATUS status = Locate(handle, offset, &address);
    if (status == VEK_SUCCESS) *value = VekReadMappedRegister32(address);
    return status;
}

VEK_STATUS _VekK30xWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    void* address = nullptr;
    const VEK_STATUS status = Locate(handle, offset, &address);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMappedRegister32(address, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

uint32_t _VekK30xTranslateRegisterOffset(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return handle->MacType == K30X_K302 ? dovra_translate_register_K302(offset) : offset;
}

VEK_STATUS _VekK30xSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                           uint32_t flash_method) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_INIT_FLAGS flags = 0;
    if (register_method == kMethodPorts) flags |= VEK_INIT_REGISTERS_BY_PORTS;
    if (flash_method == kMethodPorts) flags |= VEK_INIT_FLASH_BY_PORTS;
    _VekK30xFillFunctionTable(handle, flags);
    // The table's own flash operations do not reach the flash of a K461.
    if (handle->MacType == K30X_K461 && (handle->InitFlags & VEK_INIT_FLASH) != 0) {
        _VekK461InstallFlashOperations(handle);
    }
    return VEK_SUCCESS;
}

void _VekK30xMapAuxiliaryRegion(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    const uint32_t size = _VekK30xGetAuxiliaryRegionSize(handle);
    if (size == 0) return;
    VEK_MAPPED_REGION& region = handle->Auxiliary;
    region.PhysicalAddress = VekGetDeviceResourceAddress(device, 2, VEK_RESOURCE_MEMORY);
    if (region.PhysicalAddress == 0) {
        region.PhysicalAddress = VekGetDeviceResourceAddress(device, 1, VEK_RESOURCE_MEMORY);
    }
    if (region.PhysicalAddress == 0) return;
    (void)VekMapPhysicalAddress(&region.Address, region.PhysicalAddress, &size);
}

uint32_t _VekK30xGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = VekGetMacType(handle);
    return index == K30X_K364 || index >= K30X_K365 ? K30X_AUXILIARY_REGION_SIZE : 0;
}

VEK_STATUS _VekK30xReadMacRegisterIndirect32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint32_t* value) {
    if (!K30xIsChipset(VekGetMacType(handle))) return VekReadMacRegister32(handle, offset, value);
    _VekK30xWriteRegister(handle, INDIRECT_ADDRESS, offset);
    const VEK_STATUS status = RunIndirectCommand(handle, INDIRECT_READ);
    if (status != VEK_SUCCESS) return status;
    return VekReadMacRegister32(handle, INDIRECT_READ_DATA, value);
}

VEK_STATUS _VekK30xWriteMacRegisterIndirect32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                              uint32_t value) {
    if (!K30xIsChipset(VekGetMacType(handle))) return VekWriteMacRegister32(handle, offset, value);
    _VekK30xWriteRegister(handle, INDIRECT_ADDRESS, offset);
    _VekK30xWriteRegister(handle, INDIRECT_WRITE_DATA, value);
    return RunIndirectCommand(handle, INDIRECT_WRITE);
}

VEK_STATUS _VekK30xConfigureCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = VekGetMacType(handle);
    if (index < K30X_K330 && (index < K30X_ZWB2 || index > K30X_ZWBR)) {
        return VEK_RESOURCE_UNAVAILABLE;
    }
    VekDebugPrint(VEK_TRACE_INIT,
                  "Registers for access to the CSR via PCI I/O Configuration Space - configured\n");
    VEK_CONFIG_WINDOW& window = handle->ConfigWindow;
    window.AddressDword = CONFIG_ADDRESS_DWORD;
    window.DataDword = CONFIG_DATA_DWORD;
    window.EnableMask = CONFIG_ADDRESS_ENABLE;
    VekInitializeSpinLock(&window.Lock);
    return VEK_SUCCESS;
}

uint8_t _VekK30xTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT,
                  "Checking if the access to CSR via PCI I/O Configuration Space is allowed\n");
    if (_VekK30xConfigureCsrAccessViaPciIo(handle) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to CSR via I/O PCI is not supported for this device\n");
        return 0;
    }
    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, DOVRA_STATUS, &value);
    VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: STATUS #%08X\n", value);
    if (status == VEK_SUCCESS && value != 0 && value != kUnreadable) return 1;
    VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: STATUS RD error (#%08x)\n", status);
    return 0;
}
