// The ways to the MAC's registers and to the optics', and the operations that are one access.
#include "module2/v12x_adapter.h"

namespace {

constexpr uint32_t DATA_PORT = 4;  // behind the address port
constexpr uint32_t OPTICS_ADDRESS = 0;
// MDIO device numbers have five bits, hence 31.
constexpr uint32_t kLastMdioDevice = 31;
constexpr uint32_t kLastPhyRegister = 0xFFFF;
constexpr uint32_t kPhyType = 2;

// True if four whole bytes fit: with a space of 0x20000 bytes, 0x1FFFC passes and 0x1FFFD does
// not. The size is taken from the space and not added to `offset`, where a huge offset would wrap
// around and pass.
bool LiesInside(uint32_t offset) { return offset <= PEXA_REGISTER_SPACE - sizeof(uint32_t); }

// Does no check of its own; callers test the offset with LiesInside first.
uint8_t* AddressOf(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    return static_cast<uint8_t*>(handle->Registers.Address) + offset;
}

void* GetRegisterBaseAddress(VEK_ADAPTER_HANDLE handle, uint64_t* physical_address) {
    // Cleared before the handle is checked, so that a failure leaves no old address with the
    // caller.
    if (physical_address != nullptr) *physical_address = 0;
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    if (physical_address != nullptr) *physical_address = handle->Registers.PhysicalAddress;
    return handle->Registers.Address;
}

// 0 stands for an invalid handle as well as for an adapter without ports, which SelectByPorts
// refuses.
uint64_t GetIoBaseAddress(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? handle->IoBase : 0;
}

// On a failure `value` keeps what it had.
VEK_STATUS ReadByMemory(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    if (!LiesInside(offset)) return VEK_INVALID_MAC_REGISTER;
    *value = VekReadMappedRegister32(AddressOf(handle, offset));
    return VEK_SUCCESS;
}

VEK_STATUS WriteByMemory(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (!LiesInside(offset)) return VEK_INVALID_MAC_REGISTER;
    return VekWriteMappedRegister32(AddressOf(handle, offset), value) ? VEK_SUCCESS
                                                                      : VEK_IO_FAILURE;
}

// First half of an access by ports: puts the offset into the address port, after which the data
// port stands for that register. The two halves belong together; another access between them would
// move the address.
VEK_STATUS SelectByPorts(VEK_ADAPTER_HANDLE handle, uint32_t offset) {
    if (handle->IoBase == 0) return VEK_IO_FAILURE;
    if (!LiesInside(offset)) return VEK_INVALID_MAC_REGISTER;
    // With the address lost, the data would go to the register of the access before.
    return VekWritePort32(handle->IoBase, offset) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

VEK_STATUS ReadByPorts(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = SelectByPorts(handle, offset);
    if (status == VEK_SUCCESS) *value = VekReadPort32(handle->IoBase + DATA_PORT);
    return status;
}

// The data is sent only once the address has arrived, so a failed selection cannot change another
// register.
VEK_STATUS WriteByPorts(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = SelectByPorts(handle, offset);
    if (status != VEK_SUCCESS) return status;
    return VekWritePort32(handle->IoBase + DATA_PORT, value) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

// ---- The optics. What the library calls a PHY's address is their MDIO device here.

uint32_t GetPhyAddress(VEK_ADAPTER_HANDLE handle) {
    return _VekIsAdapterHandleValid(handle) ? PexaOf(handle)->mdio_device : VEK_NO_PHY;
}

// Devices 1, 3 and 4 can be selected; another number is refused and the selection stays. The
// choice holds for later accesses that name device 0.
VEK_STATUS SelectMdioDevice(VEK_ADAPTER_HANDLE handle, uint32_t device) {
    if (device != 1 && device != 3 && device != 4) return VEK_INVALID_PARAMETER;
    PexaOf(handle)->mdio_device = device;
    return VEK_SUCCESS;
}

// Hands out the id already stored in the hardware structure, without asking the optics.
VEK_STATUS GetPhyId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle) || id == nullptr) return VEK_INVALID_PARAMETER;
    *id = PexaOf(handle)->phy_id;
    return VEK_SUCCESS;
}

// Device 0, which no optics have, stands for the selected one.
uint32_t DeviceOrSelected(VEK_ADAPTER_HANDLE handle, uint32_t device) {
    // After device 3 was selected, 0 gives 3, while 1 stays 1.
    return device != 0 ? device : PexaOf(handle)->mdio_device;
}

// The limits are checked before the MDIO access, and the status speaks of the arguments alone.
VEK_STATUS ReadPhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                               uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (device > kLastMdioDevice || reg > kLastPhyRegister || value == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    *value = pexa_mdio_read(PexaOf(handle), reg, OPTICS_ADDRESS, DeviceOrSelected(handle, device));
    return VEK_SUCCESS;
}

VEK_STATUS WritePhyRegister16Ex(VEK_ADAPTER_HANDLE handle, uint32_t device, uint32_t reg,
                                uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (device > kLastMdioDevice || reg > kLastPhyRegister) return VEK_INVALID_PARAMETER;
    pexa_mdio_write(PexaOf(handle), reg, OPTICS_ADDRESS, DeviceOrSelected(handle, device), value);
    return VEK_SUCCESS;
}

// Device 0 makes this the access to the selected device.
VEK_STATUS ReadPhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    return ReadPhyRegister16Ex(handle, 0, reg, value);
}

VEK_STATUS WritePhyRegister16(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t value) {
    return WritePhyRegister16Ex(handle, 0, reg, value);
}

// ---- Switches

VEK_STATUS SetLed(VEK_ADAPTER_HANDLE handle, uint8_t on) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    return (on != 0 ? pexa_led_on : pexa_led_off)(PexaOf(handle)) ? VEK_SUCCESS : VEK_IO_FAILURE;
}

// One body for both units; the template arguments tie a control register to its ring and its flag.
// Switching on needs a ring, while switching off is allowed without one, so a unit can be stopped
// after its ring is gone.
template <uint32_t CONTROL, v12x_ring VEK_V12X_ADAPTER_INTERFACE::*RING,
          bool VEK_V12X_ADAPTER_INTERFACE::*IS_ON>
VEK_STATUS SetUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    // It would work in the memory of a ring that was freed.
    if (enable != 0 && (V12xOf(handle)->*RING).Address == nullptr) return VEK_RESOURCE_UNAVAILABLE;
    if (!pexa_update(PexaOf(handle), CONTROL, PEXA_UNIT_ON, enable != 0)) return VEK_IO_FAILURE;
    // Set only after the register was updated, so after a lost access the flag still tells the
    // last switching that worked.
    V12xOf(handle)->*IS_ON = enable != 0;
    return VEK_SUCCESS;
}

// Masking and unmasking have registers of their own, where the ones written pick the interrupts,
// so the old mask need not be read. Values other than 0 and 1 change nothing and still succeed.
VEK_STATUS SetInterrupts(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (enable == 1) pexa_write(PexaOf(handle), PEXA_INTERRUPT_UNMASK, PEXA_ALL_INTERRUPTS);
    if (enable == 0) pexa_write(PexaOf(handle), PEXA_INTERRUPT_MASK, PEXA_ALL_INTERRUPTS);
    return VEK_SUCCESS;
}

// Exactly 1 turns the bit on; 0 and any other value turn it off.
VEK_STATUS SetStoreBadPacket(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    (void)pexa_update(PexaOf(handle), PEXA_RECEIVE_CONTROL, PEXA_RECEIVE_BAD_PACKETS, enable == 1);
    return VEK_SUCCESS;
}

}  // namespace

// Fills the table's slots for register access, optics and switches. `by_ports` picks reading and
// writing as a pair, so both go the same way.
void _VekV12xFillRegisterSlots(VEK_ADAPTER_FUNCTION_TABLE* table, bool by_ports) {
    table->SetLed = SetLed;
    table->GetRegisterBaseAddress = GetRegisterBaseAddress;
    table->ReadMacRegister32 = by_ports ? ReadByPorts : ReadByMemory;
    table->WriteMacRegister32 = by_ports ? WriteByPorts : WriteByMemory;
    table->GetIoBaseAddress = GetIoBaseAddress;
    table->GetPhyAddress = GetPhyAddress;
    table->GetPhyId = GetPhyId;
    table->ReadPhyRegister16 = ReadPhyRegister16;
    table->ReadPhyRegister16Ex = ReadPhyRegister16Ex;
    table->WritePhyRegister16 = WritePhyRegister16;
    table->WritePhyRegister16Ex = WritePhyRegister16Ex;
    // Control register, ring and flag must belong to the same unit, or the ring check would guard
    // the wrong one.
    table->SetTransmitUnit = SetUnit<PEXA_TRANSMIT_CONTROL, &VEK_V12X_ADAPTER_INTERFACE::Transmit,
                                     &VEK_V12X_ADAPTER_INTERFACE::TransmitUnitOn>;
    table->SetReceiveUnit = SetUnit<PEXA_RECEIVE_CONTROL, &VEK_V12X_ADAPTER_INTERFACE::Receive,
                                    &VEK_V12X_ADAPTER_INTERFACE::ReceiveUnitOn>;
    table->SetInterrupts = SetInterrupts;
    // The media type of this adapter is the number of the MDIO device to select.
    table->SetMediaType = SelectMdioDevice;
    table->GetPhyType = [](VEK_ADAPTER_HANDLE) { return kPhyType; };
    table->SetStoreBadPacket = SetStoreBadPacket;
}
