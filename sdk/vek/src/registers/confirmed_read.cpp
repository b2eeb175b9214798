#include "registers/confirmed_read.h"

#include <optional>

#include "vek/operations.h"

namespace {

constexpr uint32_t kMostReads = 8;

}  // namespace

VEK_STATUS _VekReadConfirmedMacRegister32(VEK_ADAPTER_HANDLE handle, uint32_t offset,
                                          uint32_t* value) {
    VEK_STATUS failure = VEK_IO_FAILURE;
    std::optional<uint32_t> previous;
    for (uint32_t made = 0; made < kMostReads; ++made) {
        uint32_t reading = 0;
        const VEK_STATUS status = VekReadMacRegister32(handle, offset, &reading);
        if (status != VEK_SUCCESS) {
            failure = status;
            continue;
        }
        const bool may_be_lost = reading == 0 || reading == UINT32_MAX;
        if (!may_be_lost || reading == previous) {
            *value = reading;
            return VEK_SUCCESS;
        }
        previous = reading;
    }
    return failure;
}
