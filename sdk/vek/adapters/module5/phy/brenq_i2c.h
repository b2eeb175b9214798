// I2C through the controller's command registers, one bus for each MDIO port. Of a device address
// only bits 3:1 count. Every transfer moves two bytes and runs under PHY flash ownership, which is
// taken for it unless the caller holds it. VEK_IO_FAILURE: the device did not answer.
#pragma once
#include <cstdint>

#include "adapter.h"
#include "module5/phy/brenq_phy.h"
#include "vek/os.h"
#include "vek/registers.h"

// Runs `work`, which returns a VEK_STATUS, and gives back only an ownership that it took itself.
template <typename Work>
VEK_STATUS _VekBrenqWithPhyOwnership(VEK_ADAPTER_HANDLE handle, Work work) {
    if (handle->PhyFlash.Owned) return work();
    VEK_STATUS status = VekTraceFailure(VekAcquirePhyFlashOwnership(handle), BRENQ_TRACE_PHY,
                                        "ERROR: Failed to acquire PHY NVM ownership\n");
    if (status != VEK_SUCCESS) return status;
    status = work();
    // A release that fails has given the flash back all the same: the next transfer must take it.
    (void)VekReleasePhyFlashOwnership(handle);
    handle->PhyFlash.Owned = 0;
    return status;
}

// Changes a field of a bus's pin register. A reading that failed is not written back.
VEK_STATUS _VekBrenqSetI2CPins(VEK_ADAPTER_HANDLE handle, uint32_t mdio_port, BIT_FIELD field,
                               uint32_t value);
// Hands the pins of a bus to its command register; they stay there.
VEK_STATUS _VekBrenqSelectI2CCommands(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port);

// The low byte is that of `reg`, the high byte that of the next register.
VEK_STATUS _VekBrenqReadI2CWordByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                          uint8_t device_address, uint8_t mdio_port,
                                          uint16_t* value);
VEK_STATUS _VekBrenqWriteI2CWordByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                           uint8_t device_address, uint8_t mdio_port,
                                           uint16_t value);

// Writing a byte reads a neighbour and writes it again.
VEK_STATUS _VekBrenqReadI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                          uint8_t device_address, uint8_t mdio_port,
                                          uint8_t* value);
VEK_STATUS _VekBrenqWriteI2CByteByMdioPort(VEK_ADAPTER_HANDLE handle, uint8_t reg,
                                           uint8_t device_address, uint8_t mdio_port,
                                           uint8_t value);

// On the bus of the port's pluggable module.
VEK_STATUS _VekBrenqReadI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                uint8_t* value);
VEK_STATUS _VekBrenqWriteI2CByte(VEK_ADAPTER_HANDLE handle, uint8_t reg, uint8_t device_address,
                                 uint8_t value);
// The EEPROM of that module.
VEK_STATUS _VekBrenqReadI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t* value);
VEK_STATUS _VekBrenqWriteI2CEeprom8(VEK_ADAPTER_HANDLE handle, uint8_t offset, uint8_t value);

// Waits up to 10 ms for the end of a command, good or bad.
VEK_STATUS _VekBrenqWaitForI2CCommand(VEK_ADAPTER_HANDLE handle, uint8_t mdio_port);
// On the bus that has the number of the adapter's port; every failure is VEK_IO_FAILURE.
VEK_STATUS _VekBrenqWaitForI2CCommandByPort(VEK_ADAPTER_HANDLE handle);
