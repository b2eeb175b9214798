// The registry of family modules: ten numbered slots, which are asked in ascending order. The first
// that accepts a device serves it. A number above 9 is treated like a module that refuses all.
#pragma once
#include <cstdint>

#include "vek/device.h"
#include "vek/flags.h"
#include "vek/records.h"
#include "vek/status.h"

struct VEK_MODULE_ENTRY_POINTS {
    bool (*IsDeviceSupported)(VEK_DEVICE_LOCATION location);
    bool (*IsDeviceSupportedByIds)(const VEK_DEVICE_IDS* ids);
    VEK_STATUS (*GetMacType)(VEK_DEVICE_LOCATION location, VEK_MAC_TYPE* type);
    // *handle is the new structure already.
    VEK_STATUS(*InitializeAdapter)
    (VEK_DEVICE_LOCATION location, VEK_DEVICE* device, VEK_ADAPTER_HANDLE* handle,
     VEK_INIT_FLAGS flags);
    VEK_STATUS (*GetDeviceName)(VEK_DEVICE_LOCATION location, char* text, uint32_t* length);
    VEK_STATUS (*GetDeviceNameByIds)(const VEK_DEVICE_IDS* ids, char* text, uint32_t* length);
    bool (*IsModuleEnabled)();
    uint32_t (*GetModuleSignature)();
    VEK_STATUS (*ModuleReserved)(void* pointer, uint64_t value);
    VEK_STATUS (*GetVirtualDeviceInformation)(VEK_DEVICE_LOCATION location, VEK_DEVICE* device);
    bool (*IsDeviceInModuleList)(VEK_DEVICE_LOCATION location);
};

// A module opens adapters only from the slot whose tag it gives as its signature.
constexpr uint32_t VEK_MODULE_SIGNATURE_TABLE[VEK_MODULE_COUNT] = {
    0x564B'4D30, 0x564B'4D31, 0x564B'4D32, 0x564B'4D33, 0x564B'4D34,
    0x564B'4D35, 0x564B'4D36, 0x564B'4D37, 0x564B'4D38, 0x564B'4D39,
};

// Each is defined in its adapters/moduleN/moduleN.cpp.
extern const VEK_MODULE_ENTRY_POINTS _VekModule0;
extern const VEK_MODULE_ENTRY_POINTS _VekModule1;
extern const VEK_MODULE_ENTRY_POINTS _VekModule2;
extern const VEK_MODULE_ENTRY_POINTS _VekModule3;
extern const VEK_MODULE_ENTRY_POINTS _VekModule4;
extern const VEK_MODULE_ENTRY_POINTS _VekModule5;
extern const VEK_MODULE_ENTRY_POINTS _VekModule6;
extern const VEK_MODULE_ENTRY_POINTS _VekModule7;
extern const VEK_MODULE_ENTRY_POINTS _VekEmptyModule;

// Only these two modules have virtual functions with a location of their own.
VEK_STATUS _VekModule0GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device);
VEK_STATUS _VekModule3GetVirtualDeviceInfo(VEK_DEVICE_LOCATION location, VEK_DEVICE* device);

// `module` may be null; it changes only with a find.
bool _VekFindModuleForLocation(VEK_DEVICE_LOCATION location, uint32_t* module);
bool _VekFindModuleForIds(const VEK_DEVICE_IDS* ids, uint32_t* module);

// ---- Asking one module

bool _VekIsDeviceSupportedByIdsInModule(const VEK_DEVICE_IDS* ids, uint32_t module);
VEK_STATUS _VekInitializeAdapterByModule(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                         VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags,
                                         uint32_t module);
VEK_STATUS _VekGetDeviceNameByModule(VEK_DEVICE_LOCATION location, char* text, uint32_t* length,
                                     uint32_t module);
VEK_STATUS _VekGetDeviceNameByIdsInModule(const VEK_DEVICE_IDS* ids, char* text, uint32_t* length,
                                          uint32_t module);
bool _VekIsModuleEnabled(uint32_t module);
uint32_t _VekGetModuleSignature(uint32_t module);

// ---- Asking the module that accepts the device

VEK_STATUS _VekGetVirtualDeviceInformationByModule(VEK_DEVICE_LOCATION location,
                                                   VEK_DEVICE* device);
VEK_MAC_TYPE _VekGetMacTypeByModule(VEK_DEVICE_LOCATION location);  // 0: not known
bool _VekIsModuleSignatureValid(VEK_DEVICE_LOCATION location);

// ---- Asking all

VEK_STATUS _VekCallModuleReservedEntries(void* pointer, uint64_t value);
