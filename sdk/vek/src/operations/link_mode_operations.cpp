// Link modes: the registry of their names, and an adapter's choice among them.
#include <algorithm>

#include "adapter.h"

namespace {

struct LINK_MODE_ROW {
    bool Used;
    uint32_t Code;
    char Name[128];
};

// Filled from the front, without gaps.
LINK_MODE_ROW VEK_LINK_MODE_TABLE[VEK_MAX_LINK_MODES];

// The code's row, else the first free one, else null.
LINK_MODE_ROW* FindRow(uint32_t code) {
    for (LINK_MODE_ROW& row : VEK_LINK_MODE_TABLE) {
        if (!row.Used || row.Code == code) return &row;
    }
    return nullptr;
}

uint32_t LinkModeOfMedia(uint32_t media) {
    if (media == VEK_MEDIA_COPPER) return _VekRegisterLinkMode(VEK_LINK_MODE_COPPER, "Copper");
    if (media == VEK_MEDIA_FIBER) return _VekRegisterLinkMode(VEK_LINK_MODE_FIBER, "Fiber");
    if (media == VEK_MEDIA_SERDES) return _VekRegisterLinkMode(VEK_LINK_MODE_SERDES, "SerDes");
    return VEK_LINK_MODE_UNKNOWN;
}

struct LINK_MODE_LIST {
    uint32_t Codes[VEK_MAX_LINK_MODES];
    uint32_t Count;
};

VEK_STATUS ListSupportedModes(VEK_ADAPTER_HANDLE handle, LINK_MODE_LIST* list) {
    *list = {};
    return CallSlot(handle->Table.GetSupportedLinkMode, handle, list->Codes, &list->Count);
}

}  // namespace

uint32_t _VekRegisterLinkMode(uint32_t code, const char* name) {
    LINK_MODE_ROW* row = FindRow(code);
    if (row == nullptr || row->Used || name == nullptr) return code;
    row->Code = code;
    FormatText(row->Name, "%s", name);
    row->Used = true;
    return code;
}

const char* VekGetLinkModeName(uint32_t code) {
    const LINK_MODE_ROW* row = FindRow(code);
    return row != nullptr && row->Used ? row->Name : nullptr;
}

uint32_t VekGetLinkMode(VEK_ADAPTER_HANDLE handle) {
    const uint32_t unknown = _VekRegisterLinkMode(VEK_LINK_MODE_UNKNOWN, "Unknown");
    if (!_VekIsAdapterHandleValid(handle)) return unknown;
    const uint32_t mode = CallSlotOr(unknown, handle->Table.GetLinkMode, handle);
    return mode != unknown ? mode : LinkModeOfMedia(VekGetMediaType(handle));
}

VEK_STATUS VekGetSupportedLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t* modes, uint32_t* count) {
    if (count == nullptr) return VEK_NOT_ENOUGH_SPACE;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const uint32_t room = *count;
    LINK_MODE_LIST list;
    const VEK_STATUS status = ListSupportedModes(handle, &list);
    *count = list.Count;
    if (modes == nullptr || room != list.Count) return VEK_NOT_ENOUGH_SPACE;
    std::copy_n(list.Codes, list.Count, modes);
    return status;
}

VEK_STATUS VekSetLinkMode(VEK_ADAPTER_HANDLE handle, uint32_t mode) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (mode == VekGetLinkMode(handle)) return VEK_SUCCESS;
    LINK_MODE_LIST list;
    const VEK_STATUS status = ListSupportedModes(handle, &list);
    if (status != VEK_SUCCESS) return status;
    if (std::count(list.Codes, list.Codes + list.Count, mode) == 0) return VEK_INVALID_PARAMETER;
    return CallSlot(handle->Table.SetLinkMode, handle, mode);
}
