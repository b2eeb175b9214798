#include "families/yal_cable.h"

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t CONTROL = 0;
constexpr uint16_t CONTROL_100_FULL_FORCED = 0x2100;
constexpr uint32_t CROSSOVER = 28;
constexpr uint16_t CROSSOVER_OTHER_PAIR = 0x0040;
constexpr uint32_t TESTER = 29;
constexpr uint16_t TESTER_START = 0xA000;
constexpr BIT_FIELD TESTER_READING = Bits(10, 0);
constexpr BIT_FIELD TESTER_SHORT = Bits(10, 10);
constexpr BIT_FIELD TESTER_OPEN = Bits(9, 9);
constexpr BIT_FIELD TESTER_DISTANCE = Bits(8, 0);

constexpr uint32_t kCentimetresPerStep = 80;
constexpr uint32_t kReadings = 100;
constexpr uint32_t kEqualReadings = 3;
constexpr uint32_t kSettleUs = 100;

// A reading that never settles counts as it came last. Those that fail do not count; false when all
// of them did.
bool TakeReading(VEK_ADAPTER_HANDLE handle, uint16_t* reading) {
    uint32_t equal = 0;
    for (uint32_t made = 0; made < kReadings && equal < kEqualReadings; ++made) {
        const VEK_STATUS started = VekWritePhyRegister16(handle, TESTER, TESTER_START);
        VekDelayMicroseconds(kSettleUs);
        uint16_t value = 0;
        if (VekReadPhyRegister16(handle, TESTER, &value) != VEK_SUCCESS || started != VEK_SUCCESS) {
            continue;
        }
        value = GetBits(value, TESTER_READING);
        equal = value == *reading ? equal + 1 : 1;
        *reading = value;
    }
    return equal != 0;
}

const char* NameOfProblem(uint32_t status) {
    if (status == TULM_CABLE_SHORT) return "Short";
    return status == TULM_CABLE_OPEN ? "Open" : "Internal TDR Test Error";
}

}  // namespace

VEK_STATUS _TulmYalRunTdr(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                          TULM_CABLE_QUALITY* quality) {
    *grade = TULM_GRADE_GOOD;
    if (quality != nullptr) {
        *quality = {};
        for (TULM_CABLE_PAIR& pair : quality->Pairs) pair.Status = TULM_CABLE_SHORT;
    }
    uint16_t reading = 0;
    const bool measured = TakeReading(adapter->VekHandle, &reading);
    (void)VekWritePhyRegister16(adapter->VekHandle, TESTER, 0);
    if (!measured) {
        *grade = TULM_GRADE_FAULT;
        return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    }
    if (GetBits(reading, TESTER_OPEN) == GetBits(reading, TESTER_SHORT)) return VEK_SUCCESS;

    *grade = TULM_GRADE_FAULT;
    if (quality == nullptr) return VEK_SUCCESS;
    const bool open = GetBits(reading, TESTER_OPEN) == 1;
    VekDebugPrintNoMask("Cable %s detected.\n", open ? "open" : "short");
    quality->Status = open ? TULM_CABLE_OPEN : TULM_CABLE_SHORT;
    quality->Distance = GetBits(reading, TESTER_DISTANCE) * kCentimetresPerStep / 100;
    quality->FaultCount = 1;
    quality->Pairs[0] = {quality->Status, quality->Distance};
    VekDebugPrintNoMask("Distance to cable problem: %dm\n", quality->Distance);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmYalGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                   TULM_CABLE_QUALITY* quality) {
    if (adapter == nullptr || grade == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint16_t control = 0;
    uint16_t crossover = 0;
    // What was not read could not be put back.
    if (VekReadPhyRegister16(handle, CONTROL, &control) != VEK_SUCCESS ||
        VekReadPhyRegister16(handle, CROSSOVER, &crossover) != VEK_SUCCESS) {
        return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
    }
    (void)VekWritePhyRegister16(handle, CONTROL, CONTROL_100_FULL_FORCED);
    (void)VekWritePhyRegister16(handle, CROSSOVER, 0);
    VekDelayMicroseconds(kSettleUs);
    VEK_STATUS status = _TulmYalRunTdr(adapter, grade, quality);
    if (status == VEK_SUCCESS && *grade == TULM_GRADE_GOOD) {
        (void)VekWritePhyRegister16(handle, CROSSOVER, CROSSOVER_OTHER_PAIR);
        status = _TulmYalRunTdr(adapter, grade, quality);
    }
    (void)VekWritePhyRegister16(handle, CROSSOVER, crossover);
    (void)VekWritePhyRegister16(handle, CONTROL, control);
    return status;
}

VEK_STATUS _TulmYalTestTdr(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t grade = 0;
    TULM_CABLE_QUALITY quality{};
    if (_TulmYalGetCableQuality(adapter, &grade, &quality) == VEK_SUCCESS &&
        quality.Status == TULM_CABLE_GOOD) {
        return VEK_SUCCESS;
    }
    if (text != nullptr) {
        FormatText(text, TULM_TEST_TEXT_SIZE, "TDR Test located problem: %s\n",
                   NameOfProblem(quality.Status));
    }
    return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
}
