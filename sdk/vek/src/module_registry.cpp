#include "module_registry.h"

#include "vek/pci.h"

namespace {

constexpr const VEK_MODULE_ENTRY_POINTS* kModules[VEK_MODULE_COUNT] = {
    &_VekModule0,      // 1 GbE
    &_VekModule1,      // 100 Mb
    &_VekModule2,      // first-generation 10 GbE
    &_VekModule3,      // 10 GbE
    &_VekModule4,      // 10 GbE cluster adapters
    &_VekModule5,      // 40 GbE
    &_VekModule6,      // switch
    &_VekModule7,      // 100 GbE
    &_VekEmptyModule,  // free
    &_VekEmptyModule,  // free
};

constexpr uint32_t kOrderOfOwnLists[VEK_MODULE_COUNT] = {5, 3, 2, 1, 4, 0, 6, 7, 8, 9};

const VEK_MODULE_ENTRY_POINTS& Module(uint32_t module) {
    return module < VEK_MODULE_COUNT ? *kModules[module] : _VekEmptyModule;
}

bool HasOwnSignature(uint32_t module) {
    return _VekGetModuleSignature(module) == VEK_MODULE_SIGNATURE_TABLE[module];
}

template <typename Device>
bool FindModule(bool (*accepts)(Device, uint32_t), Device device, uint32_t* found) {
    for (uint32_t module = 0; module < VEK_MODULE_COUNT; ++module) {
        if (!accepts(device, module)) continue;
        if (found != nullptr) *found = module;
        return true;
    }
    return false;
}

}  // namespace

bool _VekIsDeviceSupportedByModule(VEK_DEVICE_LOCATION location, uint32_t module) {
    return Module(module).IsDeviceSupported(location);
}

bool _VekIsDeviceSupportedByIdsInModule(const VEK_DEVICE_IDS* ids, uint32_t module) {
    return ids != nullptr && Module(module).IsDeviceSupportedByIds(ids);
}

bool _VekFindModuleForLocation(VEK_DEVICE_LOCATION location, uint32_t* module) {
    return FindModule(_VekIsDeviceSupportedByModule, location, module);
}

bool _VekFindModuleForIds(const VEK_DEVICE_IDS* ids, uint32_t* module) {
    return FindModule(_VekIsDeviceSupportedByIdsInModule, ids, module);
}

VEK_STATUS _VekInitializeAdapterByModule(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                         VEK_ADAPTER_HANDLE* handle, VEK_INIT_FLAGS flags,
                                         uint32_t module) {
    if (module >= VEK_MODULE_COUNT) return VEK_WRONG_MODULE_FOR_DEVICE;
    if (!HasOwnSignature(module)) return VEK_MODULE_SIGNATURE_INVALID;
    return Module(module).InitializeAdapter(location, device, handle, flags);
}

VEK_STATUS _VekGetDeviceNameByModule(VEK_DEVICE_LOCATION location, char* text, uint32_t* length,
                                     uint32_t module) {
    return Module(module).GetDeviceName(location, text, length);
}

VEK_STATUS _VekGetDeviceNameByIdsInModule(const VEK_DEVICE_IDS* ids, char* text, uint32_t* length,
                                          uint32_t module) {
    if (module >= VEK_MODULE_COUNT) return VEK_WRONG_MODULE_FOR_DEVICE;
    return Module(module).GetDeviceNameByIds(ids, text, length);
}

bool _VekIsModuleEnabled(uint32_t module) { return Module(module).IsModuleEnabled(); }

uint32_t _VekGetModuleSignature(uint32_t module) { return Module(module).GetModuleSignature(); }

VEK_STATUS _VekGetVirtualDeviceInformationByModule(VEK_DEVICE_LOCATION location,
                                                   VEK_DEVICE* device) {
    uint32_t module = 0;
    if (!_VekFindModuleForLocation(location, &module)) return VEK_WRONG_MODULE_FOR_DEVICE;
    return Module(module).GetVirtualDeviceInformation(location, device);
}

VEK_MAC_TYPE _VekGetMacTypeByModule(VEK_DEVICE_LOCATION location) {
    uint32_t module = 0;
    if (!_VekFindModuleForLocation(location, &module)) return 0;
    VEK_MAC_TYPE type = 0;
    return Module(module).GetMacType(location, &type) == VEK_SUCCESS ? type : 0;
}

bool _VekIsModuleSignatureValid(VEK_DEVICE_LOCATION location) {
    for (uint32_t module = 0; module < VEK_MODULE_COUNT; ++module) {
        if (_VekIsDeviceSupportedByModule(location, module) && HasOwnSignature(module)) return true;
    }
    return false;
}

VEK_STATUS _VekCallModuleReservedEntries(void* pointer, uint64_t value) {
    for (const VEK_MODULE_ENTRY_POINTS* module : kModules) {
        (void)module->ModuleReserved(pointer, value);
    }
    return VEK_SUCCESS;
}

bool VekIsDeviceSupported(const VEK_DEVICE_LOCATION* location) {
    return location != nullptr && _VekFindModuleForLocation(*location, nullptr);
}

bool VekIsDeviceSupportedByIds(const PCI_DEVICE* header) {
    VEK_DEVICE_LOCATION location = {};
    return header != nullptr && VekFindDeviceLocationByIds(header, &location) == VEK_SUCCESS &&
           VekIsDeviceSupported(&location);
}

int32_t VekGetMacTypeFromLocation(const VEK_DEVICE_LOCATION* location) {
    uint32_t module = 0;
    if (location == nullptr || !_VekFindModuleForLocation(*location, &module)) return VEK_NO_MODULE;
    return static_cast<int32_t>(module);
}

bool VekIsDeviceInModuleList(const VEK_DEVICE_LOCATION* location) {
    if (location == nullptr) return false;
    for (const uint32_t module : kOrderOfOwnLists) {
        if (!_VekIsDeviceSupportedByModule(*location, module)) continue;
        return Module(module).IsDeviceInModuleList(*location);
    }
    return false;
}
