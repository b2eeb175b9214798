// Tables of display names, one for each family module, and the look-up in them.
#pragma once
#include <cstdint>
#include <span>

#include "vek/pci_ids.h"
#include "vek/records.h"
#include "vek/status.h"

struct PCI_DEVICE;

constexpr uint8_t VEK_ANY_REVISION = 0xFF;

using VEK_DEVICE_NAME_KEY = VEK_DEVICE_IDS;

struct VEK_DEVICE_NAME_ENTRY {
    VEK_DEVICE_IDS Ids;  // subsystem IDs and revision may be "any"
    const char* Name;
};

// The first row that matches wins, so a specific one stands before a general one. The last row is
// the answer when none matches.
using VEK_DEVICE_NAME_TABLE = std::span<const VEK_DEVICE_NAME_ENTRY>;

// A row for every board and revision of a device.
constexpr VEK_DEVICE_NAME_ENTRY AnyBoard(uint16_t device, const char* name,
                                         uint16_t vendor = VEK_VENDOR_ID) {
    return {{vendor, device, VEK_ANY_ID, VEK_ANY_ID, VEK_ANY_REVISION}, name};
}

constexpr VEK_DEVICE_NAME_ENTRY kUnknownDevice = AnyBoard(VEK_ANY_ID, "Unknown Device", VEK_ANY_ID);

// The table must not be empty. *length gets that of the name, without its terminator.
const char* _VekFindDeviceNameEntry(const VEK_DEVICE_NAME_KEY& key, uint32_t* length,
                                    VEK_DEVICE_NAME_TABLE table);

// Text and length as for VekGetDeviceBrandingString.
VEK_STATUS _VekCopyDeviceName(const VEK_DEVICE_NAME_KEY* key, char* text, uint32_t* length,
                              VEK_DEVICE_NAME_TABLE table);
VEK_STATUS _VekGetDeviceNameFromTable(const VEK_DEVICE_LOCATION* location, char* text,
                                      uint32_t* length, VEK_DEVICE_NAME_TABLE table);

// From the operating system's record of an enumerated location, else from the configuration space.
// What cannot be read is 0.
PCI_DEVICE _VekReadDeviceHeader(const VEK_DEVICE_LOCATION& location);

void _VekStringToUpper(char* text);  // a to z only; null is ignored
