// Which devices are 1 GbE controllers, and their MAC indexes.
#include "adapter.h"
#include "identity.h"
#include "module0/hardware/dovra_hw.h"
#include "module0/module0.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"

namespace {

// Module 0's MAC types are these plain indexes; the module tests them by ranges.
struct MAC_INDEX {
    dovra_mac_type Type;
    VEK_MAC_TYPE Index;
};

// clang-format off
constexpr MAC_INDEX kMacIndexes[] = {
    {dovra_K302, 1},
    {dovra_K303, 3},
    {dovra_K304, 6},
    {dovra_K300, 7},
    {dovra_K305, 8},
    {dovra_K305_b, 8},
    {dovra_K306, 8},
    {dovra_K306_b, 8},
    {dovra_K301, 11},
    {dovra_K301_b, 11},
    {dovra_K307, 13},
    {dovra_K307_b, 13},
    {dovra_K361, 20},
    {dovra_K362, 20},
    {dovra_K363, 30},
    {dovra_K364, 31},
    {dovra_K333, 31},
    {dovra_k390, 40},
    {dovra_qxv8lan, 50},
    {dovra_qxv9lan, 51},
    {dovra_qxv10lan, 52},
    {dovra_zwblan, 53},
    {dovra_zwb2lan, 54},
    {dovra_zwb_dmk, 55},
    {dovra_zwb_rqk, 57},
    {dovra_K365, 60},
    {dovra_K366, 62},
    {dovra_K330, 64},
    {dovra_K475, 65},
    {dovra_K476, 67},
    {dovra_K461, 68},
    {dovra_K462, 69},
    {dovra_vf, 63},
    {dovra_vf_K475, 66},
};
// clang-format on

// The hardware code knows two devices as a sibling of theirs.
uint16_t IdForHardwareCode(uint16_t id) {
    if (id == VEK_DEVICE_QXV9_T2) return VEK_DEVICE_QXV9_T1;
    if (id == VEK_DEVICE_K330_B1) return VEK_DEVICE_K330_B2;
    return id;
}

VEK_MAC_TYPE LookUpMacIndex(const PCI_DEVICE* header, dovra_hw* hw) {
    hw->vendor_id = header->VendorId;
    hw->device_id = IdForHardwareCode(header->DeviceId);
    hw->subsystem_vendor_id = header->SubsystemVendorId;
    hw->subsystem_device_id = header->SubsystemId;
    hw->revision_id = header->RevisionId;
    if (dovra_set_mac_type(hw) != DOVRA_SUCCESS) return 0;
    for (const MAC_INDEX& row : kMacIndexes) {
        if (row.Type == hw->mac.type) return row.Index;
    }
    return 0;
}

}  // namespace

bool _VekK30xIsDeviceSupported(const PCI_DEVICE* header) {
    return header != nullptr && header->VendorId == VEK_VENDOR_ID &&
           _VekK30xGetMacIdFromPci(header, nullptr) != 0;
}

VEK_MAC_TYPE _VekK30xGetMacIdFromPci(const PCI_DEVICE* header, dovra_hw* hw) {
    VekTraceEntry();
    if (hw != nullptr) return LookUpMacIndex(header, hw);
    dovra_hw* scratch = VekAllocate<dovra_hw>();
    if (scratch == nullptr) {
        VekDebugPrint(VEK_TRACE_MEMORY, "Failed to allocate memory\n");
        return 0;
    }
    const VEK_MAC_TYPE index = LookUpMacIndex(header, scratch);
    VekFreeMemory(scratch);
    return index;
}

bool _VekK30xFillMacIndex(VEK_ADAPTER_STRUCTURE* adapter) {
    const PCI_DEVICE header = _VekHeaderFromIds(adapter->Ids);
    adapter->MacType =
        _VekK30xGetMacIdFromPci(&header, static_cast<dovra_hw*>(adapter->PrivateData));
    return adapter->MacType != 0;
}

bool _VekK30xIsVirtualFunctionDeviceId(uint16_t device_id) {
    return device_id == VEK_DEVICE_K366_V1 || device_id == VEK_DEVICE_K366_V2 ||
           device_id == VEK_DEVICE_K475_V1 || device_id == VEK_DEVICE_K475_V2;
}
