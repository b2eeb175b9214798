/*
 * Copies an adapter's external PHY addresses to the caller, or returns false and leaves the array
 * untouched if the handle or the addresses are not valid.
 */
#include "vek/external_phy.h"

#include <cstring>

#include "adapter.h"

bool VekGetExternalPhyAddresses(VEK_ADAPTER_HANDLE handle,
                                uint32_t (&addresses)[VEK_EXTERNAL_PHY_PORTS]) {
    if (!_VekIsAdapterHandleValid(handle) || handle->ExternalPhyInfoValid != 1) return false;
    static_assert(sizeof addresses == sizeof handle->ExternalPhyAddresses);
    memcpy(addresses, handle->ExternalPhyAddresses, sizeof addresses);
    return true;
}
