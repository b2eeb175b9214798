// The display names of the 10 GbE cluster-adapter family.
#include "module4/module4.h"

namespace {

// There is no row for unknown devices: the last device lends them its name.
constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    AnyBoard(VEK_DEVICE_MOX10_T1, "Tavro(R) Ethernet Cluster Adapter MOX10-T1",
             VEK_SECOND_VENDOR_ID),
    AnyBoard(VEK_DEVICE_MOX10_P1, "Tavro(R) Ethernet Cluster Adapter MOX10-P1",
             VEK_SECOND_VENDOR_ID),
};

}  // namespace

constinit const VEK_DEVICE_NAME_TABLE VEK_MOXEL_NAME_TABLE = kNames;
