// The display names of the 100 GbE family.
#include "module7/module7.h"

namespace {

constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    AnyBoard(VEK_DEVICE_QLT100_P1, "Tavro(R) Ethernet Adapter QLT100-P1"),
    kUnknownDevice,
};

}  // namespace

constinit const VEK_DEVICE_NAME_TABLE VEK_QELT_NAME_TABLE = kNames;
