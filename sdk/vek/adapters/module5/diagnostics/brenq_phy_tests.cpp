/*
 * Grades a cable by its pair distances and proves that the temperature alarm of the external PHY
 * works. The alarm check saves the threshold, lowers it below the present temperature, expects the
 * alarm bit to be set once and then cleared by the read, and puts the threshold back. The helpers
 * return plain booleans and print their own reason, and the entry point turns a false into
 * TULM_WRONG_ALARM.
 */
#include "module5/diagnostics/brenq_phy_tests.h"

#include "entry/test_frame.h"
#include "generic/pair_distances.h"
#include "module5/phy/brenq_qlx.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t SENSOR_DEVICE = 31;
constexpr uint32_t SENSOR_CONFIGURATION = 0xF705;
constexpr BIT_FIELD SENSOR_ALARM = Bits(6, 6);  // reading clears it

// At a reading of 55 degrees the threshold becomes 45, low enough that a small drift can't hide
// the alarm.
constexpr int kDegreesBelow = 10;
constexpr uint32_t kReactionMs = 500;
constexpr VEK_DEBUG_MASK kTracePhy = VEK_TRACE_PHY_READ | VEK_TRACE_PHY_WRITE;

bool Succeeds(VEK_STATUS status, const char* failure, VEK_DEBUG_MASK category = VEK_TRACE_ERROR) {
    return VekTraceFailure(status, category, "%s\n", failure) == VEK_SUCCESS;
}

// Each call uses the alarm up, because the read clears the bit, so an extra call between two
// checks would change the result. A failed read gives false whichever state was expected.
bool AlarmIs(VEK_ADAPTER_HANDLE handle, bool expected, const char* otherwise) {
    uint16_t value = 0;
    if (!Succeeds(VekReadPhyRegister16Ex(handle, SENSOR_DEVICE, SENSOR_CONFIGURATION, &value),
                  "Can't read temperature configuration register.", kTracePhy)) {
        return false;
    }
    if ((GetBits(value, SENSOR_ALARM) != 0) == expected) return true;
    VekDebugPrint(kTracePhy, "%s\n", otherwise);
    return false;
}

bool AlarmsOnceAt(VEK_ADAPTER_HANDLE handle, int8_t threshold) {
    if (!Succeeds(_VekBrenqQlxSetPhyTemperatureThreshold(handle, threshold),
                  "Can't write PHYs temperature threshold for test.")) {
        return false;
    }
    VekDelayMilliseconds(kReactionMs);
    // The order matters: the first read must find the bit set, and by reading clears it for the
    // second.
    return AlarmIs(handle, true,
                   "Alarm bit is not set in control register, despite that Temperature threshold "
                   "is below curent temperature reading") &&
           AlarmIs(handle, false,
                   "Alarm bit is not cleared in control register, despite that it was cleared and "
                   "should be ceared on read");
}

bool AlarmWorks(VEK_ADAPTER_HANDLE handle) {
    int8_t temperature = 0, threshold = 0;
    if (!Succeeds(_VekBrenqQlxGetPhyTemperature(handle, &temperature),
                  "Can't read PHYs temperature.") ||
        !Succeeds(_VekBrenqQlxGetPhyTemperatureThreshold(handle, &threshold),
                  "Can't read PHYs temperature threshold.")) {
        return false;
    }
    // The result is kept instead of returned, so that the old threshold is written back even when
    // the alarm failed.
    const bool alarmed = AlarmsOnceAt(handle, static_cast<int8_t>(temperature - kDegreesBelow));
    const bool restored = Succeeds(_VekBrenqQlxSetPhyTemperatureThreshold(handle, threshold),
                                   "Can't restore PHYs temperature threshold.");
    if (!alarmed || !restored) return false;
    // The sensor gets time to notice the restored threshold before the alarm is expected to stay
    // quiet.
    VekDelayMilliseconds(kReactionMs);
    return AlarmIs(handle, false,
                   "Alarm bit should go back to normal state, instead of that is sillsignalize "
                   "temperature alarm.");
}

}  // namespace

VEK_STATUS _TulmBrenqGetCableQualityAq(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                       TULM_CABLE_QUALITY* quality) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering function _TulmBrenqGetCableQualityAq ...");
    return _TulmGradeCableByPairDistances(adapter, grade, quality);
}

VEK_STATUS _TulmBrenqTestOverheatingAlarms(TULM_ADAPTER_NODE* adapter) {
    return AlarmWorks(adapter->VekHandle) ? VEK_SUCCESS : _TulmMakeStatus(TULM_WRONG_ALARM);
}
