// The generic tests are not built. What the entry points call of them ends here: it does nothing
// and answers "Not Implemented", or, where the result is no status, with its value for a failure.
// Whoever builds one of them deletes it here.
#include "generic/generic.h"
#include "tulm/traffic_entries.h"

VEK_STATUS IeeeRunTest(TULM_ADAPTER_NODE*, uint32_t, TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS IeeeRunTestWithParameters(TULM_ADAPTER_NODE*, uint32_t, uint32_t, uint32_t,
                                     TULM_STOP_WORD*) {
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS IeeeGetLaneTestEnables(VEK_ADAPTER_HANDLE, uint8_t*) { return VEK_NOT_IMPLEMENTED; }

VEK_STATUS IeeeSetLaneTestEnables(VEK_ADAPTER_HANDLE, uint32_t) { return VEK_NOT_IMPLEMENTED; }
