#include "module3/lorvex_register_access.h"

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t CONFIG_ADDRESS_DWORD = 38;
constexpr uint32_t CONFIG_ADDRESS_ENABLE = 1u << 31;
constexpr uint32_t CONFIG_DATA_DWORD = 39;

constexpr uint32_t NVM_READ = 0x1'0014;
constexpr BIT_FIELD NVM_READ_DATA = Bits(31, 16);
constexpr uint32_t NVM_READ_WORD_SHIFT = 2;
constexpr uint32_t NVM_READ_DONE = 1u << 1;
constexpr uint32_t NVM_READ_START = 1u << 0;
constexpr uint32_t NVM_PCIE_CONFIG_POINTER = 6;

constexpr uint32_t kMethodIoPorts = 1;
constexpr uint32_t kDataPort = 4;  // behind the address port

bool IsInWindow(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return offset <= _VekLorvexGetRegisterWindowSize(handle) - sizeof(uint32_t);
}

// Null: not reachable.
void* MappedRegister(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->Registers.Address == nullptr || !IsInWindow(handle, offset)) return nullptr;
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

VEK_STATUS SelectByPort(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->IoBase == 0) return VEK_IO_FAILURE;
    if (!IsInWindow(handle, offset)) return VEK_INVALID_MAC_REGISTER;
    return VekWritePort32(handle->IoBase, offset) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

enum class PROBE { DONE, WRITE_FAILED, READ_FAILED };

// Without a wait: the way through configuration space is slower than the NVM.
PROBE ProbeNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t* data, VEK_STATUS* status) {
    uint32_t value = word << NVM_READ_WORD_SHIFT | NVM_READ_START;
    VekDebugPrint(VEK_TRACE_INIT, "Set #%08x in #%08x CSR reg\n", value, NVM_READ);
    *status = VekWriteMacRegister32(handle, NVM_READ, value);
    if (*status != VEK_SUCCESS) return PROBE::WRITE_FAILED;
    *status = VekReadMacRegister32(handle, NVM_READ, &value);
    VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: PCIe Gen Config #%08X\n", value);
    *data = GetBits(value, NVM_READ_DATA);
    const bool done = (value & (NVM_READ_DONE | NVM_READ_START)) == NVM_READ_DONE;
    return *status == VEK_SUCCESS && done ? PROBE::DONE : PROBE::READ_FAILED;
}

}  // namespace

uint32_t _VekLorvexGetRegisterWindowSize(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType < VEK_MAC_V345 ? 0x2'0000 : 0x4'0000;
}

VEK_STATUS _VekLorvexReadMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                       uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const void* address = MappedRegister(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(address);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                        uint32_t value) {
    void* address = MappedRegister(handle, offset);
    if (address == nullptr) return VEK_INVALID_MAC_REGISTER;
    return VekWriteMappedRegister32(address, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekLorvexReadMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                            uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = SelectByPort(handle, offset);
    if (status == VEK_SUCCESS) *value = VekReadPort32(handle->IoBase + kDataPort);
    return status;
}

VEK_STATUS _VekLorvexWriteMacRegister32ViaIo(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                             uint32_t value) {
    const VEK_STATUS status = SelectByPort(handle, offset);
    if (status != VEK_SUCCESS) return status;
    return VekWritePort32(handle->IoBase + kDataPort, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS _VekLorvexSetRegisterAccessMethod(VEK_ADAPTER_HANDLE handle, uint32_t register_method,
                                             uint32_t flash_method) {
    if (handle == nullptr) return VEK_NOT_IMPLEMENTED;
    const bool by_ports = register_method == kMethodIoPorts;
    handle->Table.ReadMacRegister32 =
        by_ports ? _VekLorvexReadMacRegister32ViaIo : _VekLorvexReadMacRegister32;
    handle->Table.WriteMacRegister32 =
        by_ports ? _VekLorvexWriteMacRegister32ViaIo : _VekLorvexWriteMacRegister32;
    return flash_method == kMethodIoPorts ? VEK_NOT_IMPLEMENTED : VEK_SUCCESS;
}

void* _VekLorvexGetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

uint64_t _VekLorvexGetIoBaseAddress(VEK_ADAPTER_HANDLE handle) { return handle->IoBase; }

uint32_t _VekLorvexGetAuxiliaryRegionSize(VEK_ADAPTER_HANDLE handle) {
    return LORVEX_AUXILIARY_REGION_SIZE;
}

VEK_STATUS _VekLorvexConfigureCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType < VEK_MAC_V344) return VEK_RESOURCE_UNAVAILABLE;
    VekDebugPrint(VEK_TRACE_INIT,
                  "Configure registers for Access to the CSR via PCI I/O Configuration Space\n");
    VEK_CONFIG_WINDOW& window = handle->ConfigWindow;
    window.AddressDword = CONFIG_ADDRESS_DWORD;
    window.DataDword = CONFIG_DATA_DWORD;
    window.EnableMask = CONFIG_ADDRESS_ENABLE;
    VekInitializeSpinLock(&window.Lock);
    return VEK_SUCCESS;
}

uint8_t _VekLorvexTestCsrAccessViaPciIo(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(VEK_TRACE_INIT,
                  "Checking if the access to CSR via PCI I/O Configuration Space is allowed\n");
    if (_VekLorvexConfigureCsrAccessViaPciIo(handle) != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_INIT,
                      "Access to CSR vis I/O PCI is not supported for this device\n");
        return 0;
    }
    uint32_t word = 0;
    VEK_STATUS status = VEK_SUCCESS;
    PROBE probe = ProbeNvmWord(handle, NVM_PCIE_CONFIG_POINTER, &word, &status);
    if (probe != PROBE::DONE) {
        VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: PCIe Gen Config %s error #%08x\n",
                      probe == PROBE::WRITE_FAILED ? "WR" : "RD", status);
        return 0;
    }
    probe = ProbeNvmWord(handle, word + 2, &word, &status);
    if (probe == PROBE::WRITE_FAILED) {
        VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: PCIe Config Word 2 WR error #%08x\n",
                      status);
    } else if (probe == PROBE::READ_FAILED) {
        VekDebugPrint(VEK_TRACE_INIT, "CSR via PCI I/O: PCIe Config Word 2 RD error (#%08x)\n",
                      status);
    }
    return probe == PROBE::DONE;
}
