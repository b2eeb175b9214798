// Which devices are 100 Mb controllers, and of which generation.
#include "module1/module1.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

// clang-format off
constexpr VEK_K20X_DEVICE_ENTRY VEK_K20X_DEVICE_TABLE[] = {
    {VEK_VENDOR_ID, VEK_DEVICE_K200_T1, 0},
    {VEK_VENDOR_ID, VEK_DEVICE_K200_T2, 0},
    {VEK_VENDOR_ID, VEK_DEVICE_K200_T3, 0},
    {VEK_VENDOR_ID, VEK_DEVICE_K200_T4, 0},
    {VEK_VENDOR_ID, VEK_DEVICE_K200_T5, 0},
    {VEK_VENDOR_ID, VEK_DEVICE_K202_T1, 2},
    {VEK_VENDOR_ID, VEK_DEVICE_K202_T2, 2},
    {VEK_VENDOR_ID, VEK_DEVICE_K203_T1, 3},
    {VEK_VENDOR_ID, VEK_DEVICE_K203_T2, 3},
    {VEK_VENDOR_ID, VEK_DEVICE_K203_T3, 3},
    {VEK_VENDOR_ID, VEK_DEVICE_K203_T4, 3},
    {VEK_VENDOR_ID, VEK_DEVICE_K203_T5, 3},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T1, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T2, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T3, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T4, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T5, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K204_T6, 4},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T1, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T2, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T3, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T4, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T5, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T6, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T7, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K205_T8, 5},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T1, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T2, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T3, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T4, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T5, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T6, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T7, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K206_T8, 6},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T1, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T2, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T3, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T4, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T5, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T6, 7},
    {VEK_VENDOR_ID, VEK_DEVICE_K207_T7, 7},
};
// clang-format on

}  // namespace

bool _VekK20xLookupDeviceId(uint16_t device_id, VEK_K20X_DEVICE_ENTRY* row) {
    for (const VEK_K20X_DEVICE_ENTRY& entry : VEK_K20X_DEVICE_TABLE) {
        if (entry.DeviceId != device_id) continue;
        if (row != nullptr) *row = entry;
        return true;
    }
    return false;
}

bool _VekK20xIsDeviceSupported(const PCI_DEVICE* header) {
    return header->VendorId == VEK_VENDOR_ID && _VekK20xLookupDeviceId(header->DeviceId, nullptr);
}
