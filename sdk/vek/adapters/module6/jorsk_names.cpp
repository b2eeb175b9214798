// The display names of the switch family.
#include "module6/module6.h"

namespace {

constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    AnyBoard(VEK_DEVICE_JOR64_H1, "Tavro(R) Ethernet Switch Interface JOR64-H1"),
    AnyBoard(VEK_DEVICE_JOR64_H2, "Tavro(R) Ethernet Switch Interface JOR64-H2"),
    AnyBoard(VEK_DEVICE_JOR64_H3, "Tavro(R) Ethernet Switch Interface JOR64-H3"),
    AnyBoard(VEK_DEVICE_JOR64_V1, "Tavro(R) Ethernet Virtual Function JOR64-V1"),
    kUnknownDevice,
};

}  // namespace

constinit const VEK_DEVICE_NAME_TABLE VEK_JORSK_NAME_TABLE = kNames;
