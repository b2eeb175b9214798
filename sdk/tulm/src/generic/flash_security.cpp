/*
 * Reads the flash access mode and turns it into a verdict: 0 passes, 3 means that the family
 * cannot tell, and any other value fails.
 */
#include "generic/flash_security.h"

#include "entry/test_frame.h"

namespace {

constexpr uint32_t kProtected = 0;
constexpr uint32_t kUnknown = 3;

}  // namespace

VEK_STATUS TulmGenericTestFlashSecurity(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "TulmGenericTestFlashSecurity: Running Flash security Test\n");
    const uint32_t mode = VekGetFlashAccessMode(adapter->VekHandle);
    if (mode == kProtected) return VEK_SUCCESS;
    return _TulmMakeStatus(mode == kUnknown ? TULM_TEST_NOT_SUPPORTED : TULM_FLASH_SECURITY_FAILED);
}
