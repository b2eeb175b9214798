/*
 * Finds the display name of a PCI device that is given by its location, by its IDs or by an open
 * adapter. The family module that serves the device is asked first; if there is none, the IDs are
 * matched against the table of manageability functions here, whose last row answers for everything
 * else. On that second path the text is cut to the caller's room. The length argument is the room
 * on entry and the length of the whole name on return, so it must be set afresh before each call.
 * An open adapter can also have its table name replaced after a look at the EEPROM.
 */
#include "device_names.h"

#include <cstring>

#include "adapter.h"
#include "identity.h"
#include "module_registry.h"
#include "vek/pci.h"

namespace {

// Functions that have a name although no module serves them.
constexpr VEK_DEVICE_NAME_ENTRY VEK_MANAGEABILITY_NAME_TABLE[] = {
    AnyBoard(VEK_DEVICE_MF_1, "Tavro(R) Management Function MF-1"),
    AnyBoard(VEK_DEVICE_MF_2, "Tavro(R) Management Function MF-2"),
    AnyBoard(VEK_DEVICE_MF_3, "Tavro(R) Management Function MF-3"),
    AnyBoard(VEK_DEVICE_MF_4, "Tavro(R) Management Function MF-4"),
    AnyBoard(VEK_DEVICE_IA_1, "Tavro(R) I/O Acceleration Function IA-1"),
    kUnknownDevice,
};

// One board comes in two variants under the same IDs; only its EEPROM tells them apart.
constexpr VEK_DEVICE_NAME_ENTRY kDualPortBoard = {
    {VEK_VENDOR_ID, VEK_DEVICE_K306B_T1, VEK_SUBVENDOR_K306B_T1D, VEK_SUBSYSTEM_K306B_T1D,
     VEK_ANY_REVISION},
    "Tavro(R) Ethernet Adapter K306B-T1D",
};
constexpr uint32_t kVariantWord = 3;
// Bit 11 alone decides, and set means the single-port variant: 0x0800 has it set, while 0xF7FF has
// every bit but this one.
constexpr BIT_FIELD kVariantSinglePort = Bits(11, 11);

bool Matches(const VEK_DEVICE_IDS& row, const VEK_DEVICE_NAME_KEY& key) {
    return row.VendorId == key.VendorId && row.DeviceId == key.DeviceId &&
           (row.RevisionId == VEK_ANY_REVISION || row.RevisionId == key.RevisionId) &&
           (row.SubsystemVendorId == VEK_ANY_ID ||
            row.SubsystemVendorId == key.SubsystemVendorId) &&
           (row.SubsystemId == VEK_ANY_ID || row.SubsystemId == key.SubsystemId);
}

const char* FindName(const VEK_DEVICE_NAME_KEY& key, VEK_DEVICE_NAME_TABLE table) {
    for (const VEK_DEVICE_NAME_ENTRY& row : table) {
        // A row without a name is passed over even if its IDs match, so the search goes on to a
        // later, more general row.
        if (row.Name != nullptr && Matches(row.Ids, key)) return row.Name;
    }
    // The last row answers without being matched, and back() needs a table with at least one row.
    return table.back().Name;
}

bool IsDualPortBoard(VEK_ADAPTER_HANDLE handle) {
    if (!Matches(kDualPortBoard.Ids, handle->Ids)) return false;
    // Without this flag the EEPROM is not read, and the board keeps the name from the table.
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) == 0) return false;
    uint16_t word = 0;
    if (VekReadEeprom16(handle, kVariantWord, &word) != VEK_SUCCESS) word = 0;
    return GetBits(word, kVariantSinglePort) == 0;
}

}  // namespace

PCI_DEVICE _VekReadDeviceHeader(const VEK_DEVICE_LOCATION& location) {
    PCI_DEVICE header = {};
    if (!VekIsOsDeviceLocation(&location)) {
        (void)VekReadPciConfigSpace(location, &header, PCI_HEADER_DWORDS);
        return header;
    }
    VEK_DEVICE device = {};
    (void)VekGetDeviceInformation(&location, &device);
    (void)VekConvertVekDeviceToPciDevice(&device, &header);
    return header;
}

const char* _VekFindDeviceNameEntry(const VEK_DEVICE_NAME_KEY& key, uint32_t* length,
                                    VEK_DEVICE_NAME_TABLE table) {
    const char* name = FindName(key, table);
    if (name != nullptr) *length = static_cast<uint32_t>(strlen(name));
    return name;
}

VEK_STATUS _VekCopyDeviceName(const VEK_DEVICE_NAME_KEY* key, char* text, uint32_t* length,
                              VEK_DEVICE_NAME_TABLE table) {
    if (key == nullptr || text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    if (table.empty()) return VEK_INVALID_PARAMETER;
    // The look-up overwrites *length, so the room has to be saved first.
    const uint32_t room = *length;
    const char* name = _VekFindDeviceNameEntry(*key, length, table);
    memset(text, 0, room);
    FormatText(text, room, "%s", name);
    // The terminator is not counted: a name of 33 characters in 33 bytes is stored as 32
    // characters and still succeeds.
    return room < *length ? VEK_NOT_ENOUGH_SPACE : VEK_SUCCESS;
}

VEK_STATUS _VekGetDeviceNameFromTable(const VEK_DEVICE_LOCATION* location, char* text,
                                      uint32_t* length, VEK_DEVICE_NAME_TABLE table) {
    if (location == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_DEVICE_NAME_KEY key = _VekIdsFromHeader(_VekReadDeviceHeader(*location));
    return _VekCopyDeviceName(&key, text, length, table);
}

VEK_STATUS VekGetDeviceBrandingString(const VEK_DEVICE_LOCATION* location, char* text,
                                      uint32_t* length) {
    if (location == nullptr || text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t module = 0;
    if (_VekFindModuleForLocation(*location, &module)) {
        return _VekGetDeviceNameByModule(*location, text, length, module);
    }
    return _VekGetDeviceNameFromTable(location, text, length, VEK_MANAGEABILITY_NAME_TABLE);
}

VEK_STATUS VekGetDeviceNameByIds(const VEK_DEVICE_IDS* ids, char* text, uint32_t* length) {
    uint32_t module = 0;
    if (_VekFindModuleForIds(ids, &module)) {
        return _VekGetDeviceNameByIdsInModule(ids, text, length, module);
    }
    return _VekCopyDeviceName(ids, text, length, VEK_MANAGEABILITY_NAME_TABLE);
}

VEK_STATUS VekGetDeviceBrandingStringByIds(const PCI_DEVICE* header, char* text, uint32_t* length) {
    if (header == nullptr || text == nullptr || length == nullptr) return VEK_INVALID_PARAMETER;
    VEK_DEVICE_LOCATION location = {};
    // The IDs must belong to an installed device; otherwise the status of the search is returned
    // and no name is looked up.
    const VEK_STATUS status = VekFindDeviceLocationByIds(header, &location);
    if (status != VEK_SUCCESS) return status;
    return VekGetDeviceBrandingString(&location, text, length);
}

VEK_STATUS VekGetAdapterBrandingString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (!_VekIsAdapterHandleValid(handle) || length == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t room = *length;
    const VEK_STATUS status = VekGetDeviceBrandingString(&handle->Location, text, length);
    // With too little room the status is not success, so the EEPROM stays unread and the cut table
    // name remains.
    if (status == VEK_SUCCESS && IsDualPortBoard(handle)) {
        FormatText(text, room, "%s", kDualPortBoard.Name);
    }
    return status;
}

void _VekStringToUpper(char* text) {
    for (; text != nullptr && *text != '\0'; ++text) {
        // The range test does not depend on the locale, and bytes such as 0xE4 stay as they are.
        if (*text >= 'a' && *text <= 'z') *text = static_cast<char>(*text - 'a' + 'A');
    }
}
