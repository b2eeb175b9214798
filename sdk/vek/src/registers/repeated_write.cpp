/*
 * Writes a MAC register with one retry, and changes bits by way of a confirmed reading.
 */
#include "registers/repeated_write.h"

#include "registers/confirmed_read.h"
#include "vek/operations.h"

VEK_STATUS _VekWriteRepeatedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t value) {
    const VEK_STATUS status = VekWriteMacRegister32(handle, offset, value);
    return status == VEK_SUCCESS ? status : VekWriteMacRegister32(handle, offset, value);
}

VEK_STATUS _VekChangeMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t clear,
                                   uint32_t set) {
    uint32_t value = 0;
    const VEK_STATUS status = _VekReadConfirmedMacRegister32(handle, offset, &value);
    if (status != VEK_SUCCESS) return status;
    // Set bits win where both masks name them: 0xF0 with clear 0x30 and set 0x10 becomes 0xD0.
    return _VekWriteRepeatedMacRegister32(handle, offset, (value & ~clear) | set);
}
