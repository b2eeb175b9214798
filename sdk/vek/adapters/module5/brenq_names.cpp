// The display names of the 40 GbE family.
#include "module5/module5.h"

namespace {

constexpr VEK_DEVICE_NAME_ENTRY kNames[] = {
    AnyBoard(VEK_DEVICE_R862_B1, "Tavro(R) Validation Board R862-B1"),
    AnyBoard(VEK_DEVICE_R862_P1, "Tavro(R) Ethernet Adapter R862-P1"),
    AnyBoard(VEK_DEVICE_R862_P2, "Tavro(R) Ethernet Adapter R862-P2"),
    AnyBoard(VEK_DEVICE_R862_P3, "Tavro(R) Ethernet Adapter R862-P3"),
    AnyBoard(VEK_DEVICE_R862_Q1, "Tavro(R) Ethernet Adapter R862-Q1"),
    AnyBoard(VEK_DEVICE_R862_Q2, "Tavro(R) Ethernet Adapter R862-Q2"),
    AnyBoard(VEK_DEVICE_R862_Q3, "Tavro(R) Ethernet Adapter R862-Q3"),
    AnyBoard(VEK_DEVICE_R862_Q4, "Tavro(R) Ethernet Adapter R862-Q4"),
    AnyBoard(VEK_DEVICE_R862_Q5, "Tavro(R) Ethernet Adapter R862-Q5"),
    AnyBoard(VEK_DEVICE_R862_Q6, "Tavro(R) Ethernet Adapter R862-Q6"),
    AnyBoard(VEK_DEVICE_R862_T1, "Tavro(R) Ethernet Adapter R862-T1"),
    AnyBoard(VEK_DEVICE_R862_K1, "Tavro(R) Ethernet Adapter R862-K1"),
    AnyBoard(VEK_DEVICE_R862_K2, "Tavro(R) Ethernet Adapter R862-K2"),
    AnyBoard(VEK_DEVICE_R862_T2, "Tavro(R) Ethernet Adapter R862-T2"),
    AnyBoard(VEK_DEVICE_R864_P1, "Tavro(R) Ethernet Adapter R864-P1"),
    AnyBoard(VEK_DEVICE_R864_P2, "Tavro(R) Ethernet Adapter R864-P2"),
    AnyBoard(VEK_DEVICE_R863_P1, "Tavro(R) Ethernet Connection R863-P1"),
    AnyBoard(VEK_DEVICE_R863_P2, "Tavro(R) Ethernet Connection R863-P2"),
    AnyBoard(VEK_DEVICE_R863_P3, "Tavro(R) Ethernet Connection R863-P3"),
    AnyBoard(VEK_DEVICE_R863_P4, "Tavro(R) Ethernet Connection R863-P4"),
    AnyBoard(VEK_DEVICE_R863_P5, "Tavro(R) Ethernet Connection R863-P5"),
    AnyBoard(VEK_DEVICE_R863_T1, "Tavro(R) Ethernet Connection R863-T1"),
    AnyBoard(VEK_DEVICE_R863_T2, "Tavro(R) Ethernet Connection R863-T2"),
    AnyBoard(VEK_DEVICE_R863_P6, "Tavro(R) Ethernet Connection R863-P6"),
    AnyBoard(VEK_DEVICE_R863_B1, "Tavro(R) Validation Board R863-B1"),
    AnyBoard(VEK_DEVICE_R862_B2, "Tavro(R) Validation Board R862-B2"),
    kUnknownDevice,
};

}  // namespace

constinit const VEK_DEVICE_NAME_TABLE VEK_BRENQ_NAME_TABLE = kNames;
