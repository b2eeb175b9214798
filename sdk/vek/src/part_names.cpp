// The names of an adapter's flash part and of its physical layer.
#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "storage/flash_generic.h"

namespace {

// What the identification reads when no part answers.
constexpr uint16_t kIdsOfNoFlash[] = {0x0000, 0x9090, 0x9292, 0xE700, 0xFFFF};

struct PHYSICAL_LAYER {
    uint32_t Bits;
    const char* Name;
};

constexpr PHYSICAL_LAYER kPhysicalLayers[] = {
    {0x0, "Unknown"},
    {0x1, "10GBase-T"},
    {0x2, "1000Base-T"},
    {0x3, "10GBase-T / 1000Base-T"},
    {0x4, "100Base-TX"},
    {0x7, "10GBase-T / 1000Base-T / 100Base-TX"},
    {0x8, "SFP Plus CU"},
    {0x10, "10GBase-LR"},
    {0x20, "10GBase-LRM"},
    {0x40, "10GBase-SR"},
    {0x80, "10GBase-KX4"},
    {0x100, "10GBase-CX4"},
    {0x200, "1000Base-KX"},
    {0x280, "10GBase-KX4 / 1000Base-KX"},
    {0x400, "1000Base-BX"},
    {0x800, "10GBase-KR"},
    {0x880, "10GBase-KR / 10GBase-KX4"},
    {0xA80, "10GBase-KR / 10GBase-KX4 / 1000Base-KX"},
    {0x2000, "SFP Plus Active DA"},
    {0x4000, "40GBase-KR4"},
    {0x8000, "40GBase-CR4"},
    {0x10000, "10GBase-CR1"},
    {0x20000, "40GBase-SR4"},
    {0x40000, "40GBase-LR4"},
    {0x80000, "20GBase-KR2"},
    {0x100000, "1GBase-SGMII"},
    {0x200000, "10GBase-XFI"},
    {0x400000, "10GBase-SFI"},
    {0x800000, "40GBase-XLAUI"},
    {0x1000000, "40GBase-XLPPI"},
};

const char* NameOfPhysicalLayer(uint32_t bits) {
    for (const PHYSICAL_LAYER& layer : kPhysicalLayers) {
        if (layer.Bits == bits) return layer.Name;
    }
    return "None";
}

VEK_STATUS FindFlashName(VEK_ADAPTER_HANDLE handle, uint16_t* id, const char** name) {
    const VEK_STATUS status = VekGetFlashId(handle, id);
    if (status != VEK_SUCCESS) return status;
    *name = handle->Flash.PartName;
    // An ID that the family has accepted is a part's, if only the generic one's.
    if (handle->Flash.PartApplied != 1) (void)_VekGetFlashPartName(*id, name);
    return *name != nullptr ? VEK_SUCCESS : VEK_NO_FLASH;
}

}  // namespace

VEK_STATUS _VekGetFlashPartName(uint16_t id, const char** name) {
    if (name != nullptr) *name = nullptr;
    if (std::ranges::count(kIdsOfNoFlash, id) != 0) return VEK_NO_FLASH;
    const VEK_FLASH_PART_INFO* part = nullptr;
    const bool listed = _VekFindFlashPart(&id, &part);
    if (name != nullptr) *name = part->Name;
    return listed ? VEK_SUCCESS : VEK_FLASH_ID_UNKNOWN;
}

VEK_STATUS VekGetFlashName(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = CallSlot(handle->Table.GetFlashName, handle, text, length);
    if (status != VEK_NOT_IMPLEMENTED) return status;

    uint16_t id = 0;
    const char* name = nullptr;
    status = FindFlashName(handle, &id, &name);
    if (status == VEK_SUCCESS) {
        FormatText(text, *length, "%s", name);
        *length = static_cast<uint32_t>(strlen(name));
    } else if (status == VEK_NO_FLASH) {
        FormatText(text, *length, "No FLASH");
    } else if (status == VEK_FLASH_ID_UNKNOWN) {
        FormatText(text, *length, "Unknown [%-4.4X]", id);
    }
    return status;
}

VEK_STATUS VekGetSfpModuleTypeString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t layer = 0;
    (void)VekGetSfpModuleType(handle, &layer);
    FormatText(text, *length, "%s", NameOfPhysicalLayer(layer));
    return VEK_SUCCESS;
}
