// The display names of the 100 Mb family.
#include "module1/module1.h"

namespace {

// The fiber board is known by its subsystem IDs, whichever stand-alone controller it carries.
constexpr VEK_DEVICE_NAME_ENTRY FiberBoard(uint16_t device) {
    return {{VEK_VENDOR_ID, device, VEK_SUBVENDOR_K200_F1, VEK_SUBSYSTEM_K200_F1, VEK_ANY_REVISION},
            "Tavro(R) Fast Ethernet Adapter K200-F1"};
}

constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    FiberBoard(VEK_DEVICE_K200_T1),
    FiberBoard(VEK_DEVICE_K200_T2),
    FiberBoard(VEK_DEVICE_K200_T3),
    FiberBoard(VEK_DEVICE_K200_T4),
    FiberBoard(VEK_DEVICE_K200_T5),
    AnyBoard(VEK_DEVICE_K200_T1, "Tavro(R) Fast Ethernet Adapter K200-T1"),
    AnyBoard(VEK_DEVICE_K202_T1, "Tavro(R) Fast Ethernet Connection K202-T1"),
    AnyBoard(VEK_DEVICE_K202_T2, "Tavro(R) Fast Ethernet Connection K202-T2"),
    AnyBoard(VEK_DEVICE_K200_T2, "Tavro(R) Fast Ethernet Adapter K200-T2"),
    AnyBoard(VEK_DEVICE_K200_T3, "Tavro(R) Fast Ethernet Adapter K200-T3"),
    AnyBoard(VEK_DEVICE_K200_T4, "Tavro(R) Fast Ethernet Adapter K200-T4"),
    AnyBoard(VEK_DEVICE_K200_T5, "Tavro(R) Fast Ethernet Adapter K200-T5"),
    AnyBoard(VEK_DEVICE_K203_T1, "Tavro(R) Fast Ethernet Connection K203-T1"),
    AnyBoard(VEK_DEVICE_K203_T2, "Tavro(R) Fast Ethernet Connection K203-T2"),
    AnyBoard(VEK_DEVICE_K203_T3, "Tavro(R) Fast Ethernet Connection K203-T3"),
    AnyBoard(VEK_DEVICE_K203_T4, "Tavro(R) Fast Ethernet Connection K203-T4"),
    AnyBoard(VEK_DEVICE_K203_T5, "Tavro(R) Fast Ethernet Connection K203-T5"),
    AnyBoard(VEK_DEVICE_K204_T1, "Tavro(R) Fast Ethernet Connection K204-T1"),
    AnyBoard(VEK_DEVICE_K204_T2, "Tavro(R) Fast Ethernet Connection K204-T2"),
    AnyBoard(VEK_DEVICE_K204_T3, "Tavro(R) Fast Ethernet Connection K204-T3"),
    AnyBoard(VEK_DEVICE_K204_T4, "Tavro(R) Fast Ethernet Connection K204-T4"),
    AnyBoard(VEK_DEVICE_K204_T5, "Tavro(R) Fast Ethernet Connection K204-T5"),
    AnyBoard(VEK_DEVICE_K204_T6, "Tavro(R) Fast Ethernet Connection K204-T6"),
    AnyBoard(VEK_DEVICE_K205_T1, "Tavro(R) Fast Ethernet Connection K205-T1"),
    AnyBoard(VEK_DEVICE_K205_T2, "Tavro(R) Fast Ethernet Connection K205-T2"),
    AnyBoard(VEK_DEVICE_K205_T3, "Tavro(R) Fast Ethernet Connection K205-T3"),
    AnyBoard(VEK_DEVICE_K205_T4, "Tavro(R) Fast Ethernet Connection K205-T4"),
    AnyBoard(VEK_DEVICE_K205_T5, "Tavro(R) Fast Ethernet Connection K205-T5"),
    AnyBoard(VEK_DEVICE_K205_T6, "Tavro(R) Fast Ethernet Connection K205-T6"),
    AnyBoard(VEK_DEVICE_K205_T7, "Tavro(R) Fast Ethernet Connection K205-T7"),
    AnyBoard(VEK_DEVICE_K205_T8, "Tavro(R) Fast Ethernet Connection K205-T8"),
    AnyBoard(VEK_DEVICE_K206_T1, "Tavro(R) Fast Ethernet Connection K206-T1"),
    AnyBoard(VEK_DEVICE_K206_T2, "Tavro(R) Fast Ethernet Connection K206-T2"),
    AnyBoard(VEK_DEVICE_K206_T3, "Tavro(R) Fast Ethernet Connection K206-T3"),
    AnyBoard(VEK_DEVICE_K206_T4, "Tavro(R) Fast Ethernet Connection K206-T4"),
    AnyBoard(VEK_DEVICE_K206_T5, "Tavro(R) Fast Ethernet Connection K206-T5"),
    AnyBoard(VEK_DEVICE_K206_T6, "Tavro(R) Fast Ethernet Connection K206-T6"),
    AnyBoard(VEK_DEVICE_K206_T7, "Tavro(R) Fast Ethernet Connection K206-T7"),
    AnyBoard(VEK_DEVICE_K206_T8, "Tavro(R) Fast Ethernet Connection K206-T8"),
    AnyBoard(VEK_DEVICE_K207_T1, "Tavro(R) Fast Ethernet Connection K207-T1"),
    AnyBoard(VEK_DEVICE_K207_T2, "Tavro(R) Fast Ethernet Connection K207-T2"),
    AnyBoard(VEK_DEVICE_K207_T3, "Tavro(R) Fast Ethernet Connection K207-T3"),
    AnyBoard(VEK_DEVICE_K207_T4, "Tavro(R) Fast Ethernet Connection K207-T4"),
    AnyBoard(VEK_DEVICE_K207_T5, "Tavro(R) Fast Ethernet Connection K207-T5"),
    AnyBoard(VEK_DEVICE_K207_T6, "Tavro(R) Fast Ethernet Connection K207-T6"),
    AnyBoard(VEK_DEVICE_K207_T7, "Tavro(R) Fast Ethernet Connection K207-T7"),
    kUnknownDevice,
};

}  // namespace

constinit const VEK_DEVICE_NAME_TABLE VEK_K20X_NAME_TABLE = kNames;
