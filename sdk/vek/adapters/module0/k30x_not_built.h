// Routines of the 1 GbE module that are called but not written yet. Each one that gets written
// leaves this file and k30x_not_built.cpp, and its callers include its own header.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// ---- Rings and units

struct VEK_K30X_TX_CONTROL {};
struct VEK_K30X_RX_CONTROL {};
VEK_STATUS _VekK30xAllocateTransmitQueues(VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t);
VEK_STATUS _VekK30xAllocateDefaultReceiveQueue(VEK_ADAPTER_HANDLE handle, uint32_t count, uint64_t);
VEK_STATUS _VekK30xFreeTransmitResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xFreeReceiveResources(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetupTransmitReceiveStructures(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xResetTransmitBufferState(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetupTransmitControl(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetupDefaultReceiveControl(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetTransmitUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetReceiveUnit(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetDefaultTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle);

// ---- PHY scripts, power, security, time and firmware

VEK_STATUS _VekK30xSetMphyGbeMode(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetMphyQueltLoopback(VEK_ADAPTER_HANDLE handle);
bool _VekK461SetPhyLoopback(VEK_ADAPTER_HANDLE handle, uint16_t speed);
void _VekK30xSetupExternalLoopbackPhyType3(VEK_ADAPTER_HANDLE handle);
void _VekK30xSetupExternalLoopbackPhyType4(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetJumboFrameWorkaround(VEK_ADAPTER_HANDLE handle, uint8_t enable);
VEK_STATUS _VekK30xSetDefaultLinkSecConfiguration(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetDefaultTimeSyncConfiguration(VEK_ADAPTER_HANDLE handle);
uint8_t _VekK30xComputeHostInterfaceChecksum(const uint8_t* bytes, uint16_t length);

// ---- EEPROM and flash

VEK_STATUS _VekK30xRefreshNvmParameters(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xUpdateEecdForEepromType(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xReloadEeprom(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xFindFlashBar(VEK_ADAPTER_HANDLE handle, const VEK_DEVICE* device);
VEK_STATUS VekK30xMapAndIdFlash(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK30xSetupSerialFlashRegisters(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK461SetupFlswRegisters(VEK_ADAPTER_HANDLE handle);
VEK_STATUS _VekK461InstallFlashOperations(VEK_ADAPTER_HANDLE handle);
