// The small switches of a port from the V129 on: FCoE, wake-up, the flex filters, no-snoop; and the
// configurations that the offloads start from.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// For the capabilities that the adapter has; one that cannot be stored stays missing.
void _VekLorvexInitializeOffloadConfigurations(VEK_ADAPTER_HANDLE handle);

// ---- FCoE

VEK_STATUS VekLorvexEnableRxFcoeFiltering(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekLorvexSetFcoeLegacyMode(VEK_ADAPTER_HANDLE handle, uint8_t legacy);
VEK_STATUS _VekLorvexSetFcoeMode(VEK_ADAPTER_HANDLE handle, uint16_t mode);  // from the V345 on

// ---- Wake-up

VEK_STATUS _VekLorvexSetWakeUpFilter(VEK_ADAPTER_HANDLE handle, uint32_t filters);
VEK_STATUS _VekLorvexClearWakeUpStatus(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexGetWakeUpStatus(VEK_ADAPTER_HANDLE handle, uint32_t* status);

// ---- Flex filters. Their kinds are the capabilities CTSL2, CTSL3 and SIA.

// Switches all three off, then the first one of `mask` on, with random fields.
VEK_STATUS _VekLorvexSetupFlexFilters(VEK_ADAPTER_HANDLE handle, VEK_CAPABILITY_MASK mask,
                                      uint8_t enable);
// The filter's two registers and where its random fields begin; 0 for what a kind does not have.
// Each pointer may be null.
VEK_STATUS _VekLorvexGetFlexFilterData(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t* word1,
                                       uint32_t* word2, uint32_t* bit1, uint32_t* bit2,
                                       uint32_t* bit3);
// The two registers of the SIA filter.
VEK_STATUS _VekLorvexSetManageabilityFilters(VEK_ADAPTER_HANDLE handle, uint32_t word1,
                                             uint32_t word2);

VEK_STATUS _VekLorvexSetNoSnoop(VEK_ADAPTER_HANDLE handle, uint8_t enable);
