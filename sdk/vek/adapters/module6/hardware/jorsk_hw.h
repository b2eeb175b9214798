// What the switch family's hardware code needs to tell its devices apart.
#pragma once
#include <cstdint>

#include "vek/records.h"

constexpr int32_t JORSK_SUCCESS = 0;
constexpr int32_t JORSK_FAIL_UNKNOWN_DEVICE = -1;

enum jorsk_mac_type : uint32_t {
    jorsk_mac_none = 0,
    jorsk_mac_physical = 1,
    jorsk_mac_virtual = 2,
};

struct jorsk_mac_info {
    jorsk_mac_type type;
};

struct jorsk_hw {
    jorsk_mac_info mac;
    uint16_t device_id;
    uint16_t vendor_id;
    uint16_t subsystem_device_id;
    uint16_t subsystem_vendor_id;
    uint8_t revision_id;
};

// From the IDs; an unknown device leaves mac.type as it is.
int32_t jorsk_set_mac_type(jorsk_hw* hw);
// The same as the library's MAC type; 0 for a device of another family.
VEK_MAC_TYPE _VekJorskGetMacTypeFromSharedCode(jorsk_hw* hw);
