/*
 * Repeats a failing MAC register read up to eight times within each of at most eight readings, so
 * one confirmed value costs 64 reads at worst.
 */
#include "registers/confirmed_read.h"

#include "vek/operations.h"

VEK_STATUS _VekReadConfirmedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value) {
    return _VekReadConfirmed(value, VEK_IO_FAILURE, [&](uint32_t* reading) {
        VEK_STATUS status = VEK_IO_FAILURE;
        for (uint32_t made = 0; made < 8 && status != VEK_SUCCESS; ++made) {
            status = VekReadMacRegister32(handle, offset, reading);
        }
        return status;
    });
}
