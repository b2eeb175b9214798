/*
 * Translates between the SDK's codes for a link and the fields that the shared code keeps in
 * dovra_hw. What a port can do is worked out from the device, then from media and wiring, and last
 * from the PHY; the default settings use the same answer except on copper. Settings travel into
 * dovra_hw and back through two converters that leave the loopback mode out, which the adapter's
 * interface record remembers. The setters here only store values for a later set-up of the link.
 */
#include "module0/link/k30x_link_settings.h"

#include "module0/hardware/common/dovra_registers.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/phy/k30x_phy.h"
#include "vek/link.h"

namespace {

constexpr uint32_t kCopperSpeeds =
    VEK_SPEED_10M_HALF | VEK_SPEED_10M | VEK_SPEED_100M_HALF | VEK_SPEED_100M | VEK_SPEED_1G;

constexpr uint8_t SFP_COMPLIANCE_100BASE_FX = 0x20;

constexpr BIT_FIELD STATUS_BACKPLANE_SPEED = Bits(13, 12);  // bit 13 overrules the strap in bit 12
constexpr uint32_t kBackplaneAt2500 = 1;

uint32_t SpeedsOfMedia(VEK_ADAPTER_HANDLE handle) {
    const dovra_dev_spec_K365& wiring = _VekK30xHw(handle)->dev_spec.K365;
    const bool knows_wiring = handle->MacType >= K30X_K330;
    const bool sgmii = knows_wiring && wiring.sgmii_active;
    // A fiber or SerDes port without SGMII leaves here, so the compliance byte counts only for
    // copper and SGMII.
    if (_VekK30xGetMediaType(handle) != VEK_MEDIA_COPPER && !sgmii) return VEK_SPEED_1G;
    if (knows_wiring && (wiring.sfp_compliance & SFP_COMPLIANCE_100BASE_FX) != 0) {
        return VEK_SPEED_100M;
    }
    return kCopperSpeeds;
}

uint32_t Speeds(VEK_ADAPTER_HANDLE handle) {
    // A device ID means something only together with its vendor, so both are compared. The two
    // backplanes are settled here without a look at media or PHY.
    if (handle->MacType == K30X_K476 && handle->Ids.VendorId == VEK_VENDOR_ID) {
        if (handle->Ids.DeviceId == VEK_DEVICE_K476_K1) return VEK_SPEED_1G;
        if (handle->Ids.DeviceId == VEK_DEVICE_K476_K2) {
            const uint32_t status = _VekReadMacRegister32Value(handle, DOVRA_STATUS);
            // Both bits are taken as one number: 0x1000 gives 1 and so 2.5 Gb/s, 0x3000 gives 3
            // and stays at 1 Gb/s.
            const bool fast = GetBits(status, STATUS_BACKPLANE_SPEED) == kBackplaneAt2500;
            return fast ? VEK_SPEED_2500M : VEK_SPEED_1G;
        }
    }
    const uint32_t speeds = SpeedsOfMedia(handle);
    // This PHY type has no 1 Gb/s, which turns 0x2F into 0x0F. The type must have been identified
    // by now, which is why _VekK30xGetLinkCapabilities sees to that first on three controllers.
    return _VekK30xHw(handle)->phy.type == dovra_phy_yal ? speeds & ~VEK_SPEED_1G : speeds;
}

}  // namespace

uint32_t _VekK30xGetMediaType(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_MEDIA_UNKNOWN;
    switch (_VekK30xHw(handle)->phy.media_type) {
        case dovra_media_copper:
            return VEK_MEDIA_COPPER;
        case dovra_media_fiber:
            return VEK_MEDIA_FIBER;
        case dovra_media_serdes:
            return VEK_MEDIA_SERDES;
        case dovra_media_unknown:
            break;
    }
    return VEK_MEDIA_UNKNOWN;
}

VEK_STATUS _VekK30xGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings) {
    // Checked before the handle, so a null pointer with a bad handle gives VEK_INVALID_PARAMETER;
    // the getter of the pause time below checks them the other way round.
    if (settings == nullptr) return VEK_INVALID_PARAMETER;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    *settings = handle->LinkSettings;
    // Else they would not end a loopback when they are put back later.
    if (settings->LoopbackMode == VEK_LINK_SETTING_UNUSED)
        settings->LoopbackMode = _VekK30xInterface(handle)->LoopbackMode;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    *value = _VekReadMacRegister32Value(handle, DOVRA_FC_TIMER);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    // Upper bits are dropped: 0x5'1234 is kept as 0x1234.
    _VekK30xHw(handle)->fc.pause_time = static_cast<uint16_t>(value);
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetSfpType(VEK_ADAPTER_HANDLE handle) {
    // An empty cage is reported before the media type is asked for. With a module, SerDes counts
    // as fiber.
    if (!_VekK30xIsSfpModulePlugged(handle)) return K30X_SFP_ABSENT;
    const uint32_t media = _VekK30xGetMediaType(handle);
    if (media == VEK_MEDIA_UNKNOWN) return K30X_SFP_UNKNOWN;
    return media == VEK_MEDIA_COPPER ? K30X_SFP_COPPER : K30X_SFP_FIBER;
}

// The older controllers keep something else in that byte.
bool _VekK30xIsSfpModulePlugged(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType >= K30X_K365 && _VekK30xHw(handle)->dev_spec.K365.sfp_module_present;
}

VEK_STATUS _VekK30xGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities) {
    // Their PHY may lack 1 Gb/s, and nothing else may have identified it yet.
    if (K30xIsOneOf(handle->MacType, K30X_QXV8, K30X_QXV9, K30X_QXV10)) {
        (void)_VekK30xInitPhyParamsIfNeeded(handle);
    }
    *capabilities = Speeds(handle);
    return VEK_SUCCESS;
}

VEK_LINK_SETTINGS* _VekK30xGetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle,
                                                  VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->Size = sizeof *settings;
    settings->AutoNegEnabled = 1;
    // _VekK30xGetLinkSettings replaces this marker with the loopback mode that is remembered.
    settings->LoopbackMode = VEK_LINK_SETTING_UNUSED;
    if (_VekK30xGetMediaType(handle) == VEK_MEDIA_COPPER) {
        settings->AutoNegAdvertisedSpeedDuplex = kCopperSpeeds;
        settings->ForcedSpeedDuplex = VEK_LINK_SETTING_UNUSED;
    } else {
        // One speed serves for both fields here. A backplane at 2.5 Gb/s does not list 1 Gb/s and
        // so gets the 100 Mb/s code.
        const uint32_t speed = (Speeds(handle) & VEK_SPEED_1G) != 0 ? VEK_SPEED_1G : VEK_SPEED_100M;
        settings->AutoNegAdvertisedSpeedDuplex = speed;
        settings->ForcedSpeedDuplex = speed;
    }
    return settings;
}

// The casts narrow the values: the advertised speeds keep 16 bits, the forced speed 8, so an
// unused 0xFFFF is stored as 0xFF.
void _VekK30xLinkSettingsToSharedCode(const VEK_LINK_SETTINGS* settings, dovra_hw* hw) {
    hw->mac.autoneg = settings->AutoNegEnabled != 0;
    hw->fc.requested_mode = static_cast<dovra_fc_mode>(settings->AutoNegAdvertisedFlowControl);
    hw->phy.autoneg_advertised = static_cast<uint16_t>(settings->AutoNegAdvertisedSpeedDuplex);
    hw->phy.wait_for_link = settings->WaitForLink != 0;
    hw->mac.forced_speed_duplex = static_cast<uint8_t>(settings->ForcedSpeedDuplex);
}

// Not an exact inverse of the converter above: a forced speed of 0xFFFF comes back as 0xFF, and
// the loopback mode as unused whatever it was.
VEK_LINK_SETTINGS* _VekK30xLinkSettingsFromSharedCode(const dovra_hw* hw,
                                                      VEK_LINK_SETTINGS* settings) {
    *settings = {
        .Size = sizeof *settings,
        .AutoNegEnabled = hw->mac.autoneg,
        .AutoNegAdvertisedSpeedDuplex = hw->phy.autoneg_advertised,
        .AutoNegAdvertisedFlowControl = hw->fc.requested_mode,
        .ForcedSpeedDuplex = hw->mac.forced_speed_duplex,
        .LoopbackMode = VEK_LINK_SETTING_UNUSED,
        .WaitForLink = hw->phy.wait_for_link,
        .Reserved = {},
    };
    return settings;
}
