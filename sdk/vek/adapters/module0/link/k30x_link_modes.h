// The interface between MAC and media from the K365 on: internal copper PHY, SGMII, SerDes or
// backplane. A mode that is set takes effect with the next set-up of the link.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Beside the codes of "vek/device.h".
constexpr uint32_t K30X_LINK_MODE_SGMII = 3;
constexpr uint32_t K30X_LINK_MODE_1000BASE_KX = 5;
constexpr uint32_t K30X_LINK_MODE_2500BASE_KX = 26;

uint32_t _VekK30xGetLinkMode(VEK_ADAPTER_HANDLE handle);
// An unknown code selects copper, and so does SerDes before the K330.
VEK_STATUS _VekK30xSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
// For the release: no reset brings back the link mode that the next program finds its media by.
void _VekK30xRestoreLinkMode(VEK_ADAPTER_HANDLE handle);
// `modes` has room for four.
VEK_STATUS _VekK30xGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                        uint32_t* count);
uint32_t _VekK30xGetPhyType(VEK_ADAPTER_HANDLE handle);  // always 0
