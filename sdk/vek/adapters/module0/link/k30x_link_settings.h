// What kind of link a 1 GbE port has, what it can do, and the settings that it keeps.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr uint32_t K30X_SFP_COPPER = 0;
constexpr uint32_t K30X_SFP_FIBER = 1;
constexpr uint32_t K30X_SFP_ABSENT = 2;
constexpr uint32_t K30X_SFP_UNKNOWN = 3;

uint32_t _VekK30xGetMediaType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
// These two are about the pause time of flow control: the getter reads the register, the setter
// keeps 16 bits for the next link set-up.
VEK_STATUS _VekK30xGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value);
VEK_STATUS _VekK30xSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value);

// ---- The caller has validated the handle

uint32_t _VekK30xGetSfpType(VEK_ADAPTER_HANDLE handle);
bool _VekK30xIsSfpModulePlugged(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* capabilities);

// The two that fill `settings` return it.
VEK_LINK_SETTINGS* _VekK30xGetDefaultLinkSettings(VEK_ADAPTER_HANDLE handle,
                                                  VEK_LINK_SETTINGS* settings);
void _VekK30xLinkSettingsToSharedCode(const VEK_LINK_SETTINGS* settings, dovra_hw* hw);
VEK_LINK_SETTINGS* _VekK30xLinkSettingsFromSharedCode(const dovra_hw* hw,
                                                      VEK_LINK_SETTINGS* settings);
