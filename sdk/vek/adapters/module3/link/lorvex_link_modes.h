// The link modes of the first two 10 GbE generations, by the codes of the library's registry.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// VEK_LINK_MODE_UNKNOWN when the registers match no mode of the generation.
uint32_t _VekLorvexGetLinkMode(VEK_ADAPTER_HANDLE handle);
// Later resets keep the mode.
VEK_STATUS _VekLorvexSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode);
// The next reset brings back the mode that the port had before; without one, nothing changes.
void _VekLorvexForgetLinkMode(VEK_ADAPTER_HANDLE handle);
// `modes` has room for 15 codes.
VEK_STATUS _VekLorvexGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes,
                                          uint32_t* count);
