// The link of a 10 GbE port: its reset, state and settings, its media, and the line loopback.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Without `settings` the stored ones hold, but speeds of 0, and those that were all the port had,
// become all that it has with the module that is in its cage now. Given ones are stored, even when
// their speed is refused with VEK_INVALID_PARAMETER; the link stays as it is then. Of a loopback
// that failed, the stored ones keep the mode before it. `state` may be null, and is filled whatever
// the result.
VEK_STATUS VekLorvexResetLink(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings,
                              VEK_LINK_STATE* state);
// A dual-rate module without link gets a link reset first. MediaPresent tells full duplex.
VEK_STATUS VekLorvexGetLinkState(VEK_ADAPTER_HANDLE handle, VEK_LINK_STATE* state);
VEK_STATUS _VekLorvexGetLinkSettings(VEK_ADAPTER_HANDLE handle, VEK_LINK_SETTINGS* settings);
VEK_STATUS _VekLorvexGetLinkCapabilities(VEK_ADAPTER_HANDLE handle, uint32_t* speeds);
// Clears all pending interrupt causes.
uint8_t _VekLorvexIsLinkStateChanged(VEK_ADAPTER_HANDLE handle);

// In spite of their names: the 16-bit pause time that has the number of the current transmit queue.
VEK_STATUS _VekLorvexGetAutoNegotiationAdvertisement(VEK_ADAPTER_HANDLE handle, uint32_t* value);
VEK_STATUS _VekLorvexSetLinkSettingsOverride(VEK_ADAPTER_HANDLE handle, uint32_t value);

uint32_t _VekLorvexGetMediaType(VEK_ADAPTER_HANDLE handle);
// 0 a copper module or cable, 1 optics, 2 no module, 3 an unknown one.
uint32_t _VekLorvexGetSfpType(VEK_ADAPTER_HANDLE handle);
// A set of LORVEX_LAYER_ bits; 0 without a module.
VEK_STATUS _VekLorvexGetSfpModuleType(VEK_ADAPTER_HANDLE handle, uint32_t* type);
// The result is that of the identification, as the hardware code gave it.
VEK_STATUS _VekLorvexInitializePhy(VEK_ADAPTER_HANDLE handle);

// Sends the partner's frames back to it.
VEK_STATUS _VekLorvexSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable);
