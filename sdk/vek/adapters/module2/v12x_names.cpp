// The display names of the first-generation 10 GbE family.
#include "module2/module2.h"

namespace {

// The names cover the same four ids that _VekV12xIsDeviceIdSupported accepts; a new id needs both.
constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    AnyBoard(VEK_DEVICE_V120_F1, "Tavro(R) Ethernet Adapter V120-F1"),
    AnyBoard(VEK_DEVICE_V120_F2, "Tavro(R) Ethernet Adapter V120-F2"),
    AnyBoard(VEK_DEVICE_V120_F3, "Tavro(R) Ethernet Adapter V120-F3"),
    AnyBoard(VEK_DEVICE_V120_F4, "Tavro(R) Ethernet Adapter V120-F4"),
    kUnknownDevice,
};

}  // namespace

// Initialized at compile time, so static initializers elsewhere can already use it.
constinit const VEK_DEVICE_NAME_TABLE VEK_V12X_NAME_TABLE = kNames;
