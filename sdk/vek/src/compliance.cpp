#include "vek/compliance.h"

#include <utility>

#include "adapter.h"

VEK_OWNERSHIP_MARKS _VekExchangeOwnershipMarks(VEK_ADAPTER_HANDLE handle,
                                               VEK_OWNERSHIP_MARKS marks) {
    if (!_VekIsAdapterHandleValid(handle)) return {};
    return {std::exchange(handle->Flash.WriteOwned, marks.FlashWrite),
            std::exchange(handle->PhyFlash.Owned, marks.PhyFlash)};
}
