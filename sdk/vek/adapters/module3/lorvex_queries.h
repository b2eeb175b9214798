// What a 10 GbE adapter tells of itself: identity, capabilities, health and firmware.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- Identity

// That of receive-address entry 0; the result is the hardware code's.
VEK_STATUS _VekLorvexReadAdapterMacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address);
VEK_STATUS _VekLorvexReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number);
// *length is the room; with VEK_NOT_ENOUGH_SPACE it becomes 11, that of the usual number.
VEK_STATUS _VekLorvexReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length);
// VEK_NOT_IMPLEMENTED unless the record is valid; its fields are filled if any bit of it is set.
VEK_STATUS _VekV128GetPciExpressInfo(VEK_ADAPTER_HANDLE handle, VEK_PCI_EXPRESS_INFO* information);
VEK_STATUS _VekLorvexGetPciExpressInfo(VEK_ADAPTER_HANDLE handle,
                                       VEK_PCI_EXPRESS_INFO* information);

// ---- Capabilities and small settings

VEK_STATUS _VekLorvexSetAdapterCapabilities(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetOffloadCapabilities(VEK_ADAPTER_HANDLE handle);
uint8_t _VekLorvexIsTimeSyncSupported(VEK_ADAPTER_HANDLE handle);
uint32_t _VekLorvexGetReceiveAddressCount(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekLorvexWriteReceiveAddress(VEK_ADAPTER_HANDLE handle, uint32_t index,
                                         const uint8_t* address);  // for pool 0
// Sets Changed when anything differs but Packet and PayloadLength.
VEK_STATUS _VekLorvexSetAdapterConfiguration(VEK_ADAPTER_HANDLE handle,
                                             const VEK_ADAPTER_CONFIGURATION* configuration);

// ---- Health and firmware

VEK_STATUS _VekLorvexCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);
VEK_STATUS _VekV345EmTCheckOverheating(VEK_ADAPTER_HANDLE handle, uint8_t* overheated);  // the PHY
VEK_STATUS _VekLorvexReadThermalData(VEK_ADAPTER_HANDLE handle, void* record);           // 12 bytes
// 0 unless the adapter was opened with VEK_INIT_MANAGEABILITY_QUERY.
uint8_t _VekLorvexIsManageabilityEnabled(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekV344GetFirmwareVersionString(VEK_ADAPTER_HANDLE handle, char* text);  // 29 bytes
VEK_STATUS _VekLorvexGetFirmwareStatus(VEK_ADAPTER_HANDLE handle, uint32_t* corrupted);
