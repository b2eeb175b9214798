#include "module6/jorsk_windows.h"

#include "module6/hardware/jorsk_registers.h"
#include "module6/jorsk_adapter.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t kLastResource = 2;
constexpr uint32_t kRegisterBytes = 4;

void Unmap(VEK_MAPPED_REGION* region, uint32_t length, const char* what) {
    if (region->Address == nullptr) return;
    VekDebugPrint(VEK_TRACE_RELEASE, "Unmapping %s\n", what);
    (void)VekUnmapPhysicalAddress(region->Address, region->PhysicalAddress, length);
    region->Address = nullptr;
}

VEK_STATUS Locate(VEK_ADAPTER_HANDLE handle, uint32_t index, bool write, void** address,
                  const char* function = __builtin_FUNCTION()) {
    const VEK_DEBUG_MASK category = write ? VEK_TRACE_MAC_WRITE : VEK_TRACE_MAC_READ;
    void* base = handle->Registers.Address;
    uint32_t size = JORSK_REGISTER_BYTES;
    uint64_t step = kRegisterBytes;
    if (index & JORSK_BAR4) {
        if (!JorskOf(handle)->Bar4Enabled) {
            return VekTraceFailure(VEK_NOT_ENABLED, category,
                                   "%s: ERROR: BAR4 is not enabled for this PEP.\n", function);
        }
        index &= ~JORSK_BAR4;
        base = handle->ThirdRegion.Address;
        size = JORSK_BAR4_BYTES;
        if (_VekJorskHw(handle)->test_platform) step = 1;
        VekDebugPrint(category, "%s BAR4 register: BASE: 0x%016llx, OFFSET: 0x%016llx\n",
                      write ? "Writing" : "Reading", reinterpret_cast<unsigned long long>(base),
                      static_cast<unsigned long long>(index));
    }
    const uint64_t offset = index * step;
    if (offset > size - kRegisterBytes) {
        return VekTraceFailure(VEK_INVALID_MAC_REGISTER, category,
                               "%s: ERROR: register offset out of band: 0x%08x.\n", function,
                               static_cast<uint32_t>(offset));
    }
    *address = static_cast<uint8_t*>(base) + offset;
    return VEK_SUCCESS;
}

}  // namespace

void _VekJorskMapMemoryBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device, uint32_t resource,
                           uint32_t length, void** address, uint64_t* physical_address) {
    if (resource > kLastResource) return;
    *physical_address = VekGetDeviceResourceAddress(device, resource, VEK_RESOURCE_MEMORY);
    if (*address != nullptr || *physical_address == 0) return;
    (void)VekMapPhysicalAddress(address, *physical_address, &length);
}

void _VekJorskMapMsixBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device) {
    _VekJorskMapMemoryBar(handle, device, 1, _VekJorskGetMsixBarSize(handle),
                          &handle->Auxiliary.Address, &handle->Auxiliary.PhysicalAddress);
}

void _VekJorskUnmapWindows(VEK_ADAPTER_HANDLE handle) {
    Unmap(&handle->Registers, JORSK_REGISTER_BYTES, "register set");
    Unmap(&handle->Auxiliary, JORSK_MSIX_BYTES, "Msi-x BAR");
    Unmap(&handle->ThirdRegion, JORSK_BAR4_BYTES, "global register set (BAR4)");
}

uint32_t _VekJorskGetMsixBarSize(VEK_ADAPTER_HANDLE handle) { return JORSK_MSIX_BYTES; }

bool _VekJorskIsBar4Enabled(VEK_ADAPTER_HANDLE handle) {
    VekTraceEntry();
    const uint32_t control = _VekReadMacRegister32Value(handle, JORSK_CONTROL);
    const bool enabled = GetBits(control, JORSK_CONTROL_BAR4_ALLOWED);
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_INIT,
                  enabled ? "BAR4 access ENABLED, this PEP has access to all ZLP registers.\n"
                          : "BAR4 is NOT enabled for this PEP.\n");
    return enabled;
}

void* _VekJorskGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    const bool valid = _VekIsAdapterHandleValid(handle);
    if (physical_address != nullptr) {
        *physical_address = valid ? handle->Registers.PhysicalAddress : 0;
    }
    return valid ? handle->Registers.Address : nullptr;
}

VEK_STATUS _VekJorskReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    void* address = nullptr;
    const VEK_STATUS status = Locate(handle, index, false, &address);
    if (status == VEK_SUCCESS) *value = VekReadMappedRegister32(address);
    return status;
}

VEK_STATUS _VekJorskWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t index, uint32_t value) {
    void* address = nullptr;
    const VEK_STATUS status = Locate(handle, index, true, &address);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMappedRegister32(address, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}
