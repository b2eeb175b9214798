#include "module0/traffic/k30x_offload_switch.h"

#include <cstring>

#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/traffic/k30x_security.h"
#include "module0/traffic/k30x_steering.h"
#include "module0/traffic/k30x_time_sync.h"
#include "module0/traffic/k30x_traffic_registers.h"

namespace {

constexpr struct {
    uint32_t Offloads;
    uint32_t Check;
} kReceiveChecks[] = {
    {0x40 | 0x80, K30X_RXCSUM_TCP_AND_UDP},  // one switch: turning either off stops both
    {VEK_CAPABILITY_RX_CHECKSUM, K30X_RXCSUM_IPV4},
    {0x20, K30X_RXCSUM_IPV6},
    {VEK_CAPABILITY_SCTP_RX_CRC, K30X_RXCSUM_SCTP},
};

constexpr uint32_t kTupleFilters = VEK_CAPABILITY_FIVE_TUPLE | VEK_CAPABILITY_FIVE_TUPLE_OLD;

// Transmit checksums are asked for in each descriptor, and have no switch.
VEK_STATUS Switch(VEK_ADAPTER_HANDLE handle, uint32_t offloads, uint8_t on, uint32_t wanted) {
    for (const auto& row : kReceiveChecks) {
        if (!(offloads & row.Offloads)) continue;
        if (row.Check == K30X_RXCSUM_SCTP) {
            VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Checksum offload mode enabled\n");
        }
        (on ? _VekK30xSetBits : _VekK30xClearBits)(handle, K30X_RXCSUM, row.Check);
    }

    VEK_STATUS status = VEK_SUCCESS;
    const auto keep = [&](VEK_STATUS step) { status = VekFirstFailure(status, step); };
    if (offloads & VEK_CAPABILITY_LINKSEC) keep(_VekK30xSetupLinkSec(handle, 0, on));
    if (offloads & VEK_CAPABILITY_IPSEC) {
        const bool clashes = on && (wanted & VEK_CAPABILITY_LINKSEC);
        keep(clashes ? VEK_FEATURE_NOT_SUPPORTED : _VekK30xSetupIpSec(handle, 0, on));
    }
    if (offloads & VEK_CAPABILITY_TIME_SYNC) keep(_VekK30xSetupTimeSync(handle, 0, on));
    if (offloads & VEK_CAPABILITY_BCN) keep(_VekK30xEnableBcn(handle, on));
    if (offloads & VEK_CAPABILITY_RSS) keep(_VekK30xSetupRss(handle, on));
    // Two names of the same filters, which stay while either is wanted.
    if ((offloads & kTupleFilters) && (on || !(wanted & kTupleFilters))) {
        keep(_VekK30xSetupTupleFilters(handle, on));
    }
    return status;
}

}  // namespace

VEK_STATUS _VekK30xSetChecksumOffload(VEK_ADAPTER_HANDLE handle, uint32_t wanted) {
    if (handle->MacType < K30X_K361) return VEK_FEATURE_NOT_SUPPORTED;
    const uint32_t enabled = VekGetEnabledOffloads(handle);
    // The last segment may be short. Padding stays on when segmentation ends.
    if (wanted & ~enabled & VEK_CAPABILITY_TSO) {
        _VekK30xSetBits(handle, DOVRA_TCTL, DOVRA_TCTL_PAD_SHORT_PACKETS);
    }
    const VEK_STATUS switched_on = Switch(handle, wanted & ~enabled, 1, wanted);
    return VekFirstFailure(switched_on, Switch(handle, enabled & ~wanted, 0, wanted));
}

VEK_STATUS _VekK30xSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                           const VEK_ADAPTER_CONFIGURATION* configuration) {
    if (configuration == nullptr) return VEK_INVALID_PARAMETER;
    // These fields go into each data descriptor, not into the context.
    VEK_ADAPTER_CONFIGURATION old;
    memcpy(&old, &handle->Configuration, sizeof old);
    old.Packet = configuration->Packet;
    old.Changed = configuration->Changed;
    if (handle->MacType >= K30X_K365) old.PayloadLength = configuration->PayloadLength;
    const bool differs = memcmp(&old, configuration, sizeof old) != 0;
    memmove(&handle->Configuration, configuration, sizeof old);
    if (differs) handle->Configuration.Changed = 1;
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K365) return 0xC000'0F0F;
    if (index == K30X_K364 || index >= K30X_K461) return 0x1F;
    return index < K30X_K366 ? 0 : 0x1FF'FFFF;
}

uint8_t _VekK30xIsJumboFrameSupported(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == K30X_QXV10 || handle->MacType >= K30X_K366;
}
