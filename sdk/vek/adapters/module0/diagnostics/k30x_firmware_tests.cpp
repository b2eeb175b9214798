/*
 * Tests the host interface of a controller's firmware and KXB, and explains the outcome of the KXB
 * test. _TulmK30xTestKxb sends a null command, then starts the self test and judges the word it
 * posts. _TulmK30xGetKxbStatus calls it first and then seeks a code: from device and NVM type if
 * the test is not available, from the self test or the filter bits after a pass, and from mode,
 * resets and clock after a failure. Register reads go through ReadMac, which drops the status.
 */
#include "module0/diagnostics/k30x_firmware_tests.h"

#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/firmware/k30x_host_interface.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/k30x_register_access.h"
#include "tulm/k30x_status.h"
#include "tulm/tests.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t FEATURES = 0x0034;
constexpr BIT_FIELD FEATURES_KXB = Bits(27, 27);
constexpr uint32_t MANC = 0x5820;
// Bits 17 and 15, together 0x28000; both have to be set.
constexpr uint32_t MANC_LAN_CONNECTIVITY = 1 << 17 | 1 << 15;
constexpr BIT_FIELD MANC_PACKET_TYPE_FILTERS = Bits(7, 2);
constexpr uint32_t FWSM = 0x5B54;
constexpr BIT_FIELD FWSM_FIRMWARE_FIELD = Bits(24, 19);
constexpr BIT_FIELD FWSM_RESETS = Bits(18, 16);
constexpr BIT_FIELD FWSM_MODE = Bits(3, 1);
constexpr uint32_t MODE_KXB = 3;
constexpr uint32_t SELF_TEST = 0x5B6C;
constexpr uint32_t SELF_TEST_RESULT = 0xFFFF;
constexpr uint32_t RESULT_GOOD = 0x119;
constexpr uint32_t HOST_CONTROL = 0x8F00;
constexpr BIT_FIELD HOST_CONTROL_ENABLED = Bits(0, 0);
constexpr uint32_t FIRMWARE_CLOCK = 0x8F14;

constexpr uint8_t COMMAND_NULL = 0x00;
constexpr uint8_t COMMAND_SELF_TEST = 0x42;

uint32_t ReadMac(const TULM_ADAPTER_NODE* adapter, uint32_t offset) {
    uint32_t value = 0;
    (void)VekReadMacRegister32(adapter->VekHandle, offset, &value);
    return value;
}

bool CarriesKxb(const TULM_ADAPTER_NODE* adapter) {
    return GetBits(ReadMac(adapter, FEATURES), FEATURES_KXB);
}

// Hands back the code it was given, so that a caller can trace and return in one statement.
uint32_t Traced(uint32_t code, const char* verdict, const char* name) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmK30xGetKxbStatus: %s - Setting %s\n", verdict, name);
    return code;
}

// Meant for an adapter without the KXB test. An unsuitable device is ruled out first; after that,
// NVM in flash means that KXB is disabled, and any other NVM is the wrong type.
uint32_t WhyNotAvailable(const TULM_ADAPTER_NODE* adapter) {
    if (!_TulmK30xIsKxbDevice(adapter->VekHandle->Ids.DeviceId)) return TULM_KXB_ADAPTER_NOT_KXB;
    const uint32_t code =
        Traced(TULM_KXB_WRONG_NVM_TYPE, "Kxb Not Implemented", "Code = TULM_KXB_WRONG_NVM_TYPE");
    return _VekK30xIsNvmInFlash(adapter->VekHandle) ? TULM_KXB_DISABLED : code;
}

// Runs the self test once more to get its word. If the command fails, *code is left alone and the
// caller has to supply one; if nothing is posted in time, *code becomes 0, which equals
// TULM_KXB_NO_CODE.
VEK_STATUS CodeFromSelfTest(TULM_ADAPTER_NODE* adapter, const char* verdict, uint32_t* code) {
    uint32_t result = 0;
    const VEK_STATUS status = _TulmK30xRunKxbSelfTest(adapter, &result);
    if (status == VEK_SUCCESS) *code = Traced(result, verdict, "BIST result");
    return status;
}

uint32_t FaultOfFilters(const TULM_ADAPTER_NODE* adapter) {
    const uint32_t manc = ReadMac(adapter, MANC);
    // One bit is not enough: with bit 15 alone the masked value is 0x8000, not 0x28000, and
    // connectivity is reported as the fault.
    if ((manc & MANC_LAN_CONNECTIVITY) != MANC_LAN_CONNECTIVITY) {
        return Traced(TULM_KXB_LAN_CONNECTIVITY_ERROR, "KXB Pass",
                      "TULM_KXB_LAN_CONNECTIVITY_ERROR");
    }
    if (GetBits(manc, MANC_PACKET_TYPE_FILTERS) != MaxBits(MANC_PACKET_TYPE_FILTERS)) {
        return Traced(TULM_KXB_PACKET_TYPE_FILTERS_ERROR, "KXB Pass",
                      "TULM_KXB_PACKET_TYPE_FILTERS_ERROR");
    }
    return TULM_KXB_NO_CODE;
}

// Looks for the first fault that registers can show. The quick checks come first; the last two
// wait, for up to 2 s and then for 1 s, so a call may block for about three seconds.
uint32_t FaultOfFirmware(const TULM_ADAPTER_NODE* adapter) {
    if (!CarriesKxb(adapter)) {
        return Traced(TULM_KXB_ADAPTER_NOT_KXB, "KXB Fail", "TULM_KXB_ADAPTER_NOT_KXB");
    }
    if (GetBits(ReadMac(adapter, FWSM), FWSM_MODE) != MODE_KXB) {
        return Traced(TULM_KXB_DISABLED, "KXB Fail", "TULM_KXB_DISABLED");
    }
    const auto resets = [&] { return GetBits(ReadMac(adapter, FWSM), FWSM_RESETS); };
    const uint32_t at_first = resets();
    // Success of the poll is the bad case here: the count of resets moved during five pauses of
    // 400 ms, so the firmware keeps restarting.
    if (VekPoll(POLL_ORDER::PAUSE_THEN_READ, 5, 400'000, [&] { return resets() != at_first; })) {
        return Traced(TULM_KXB_FW_RESET_LOOP, "KXB Fail", "TULM_KXB_FW_RESET_LOOP");
    }
    const uint32_t clock = ReadMac(adapter, FIRMWARE_CLOCK);
    VekDelayMilliseconds(1000);
    // Running firmware advances its clock within the second; an equal reading means that it stands
    // still.
    if (ReadMac(adapter, FIRMWARE_CLOCK) == clock) {
        return Traced(TULM_KXB_FW_CLOCK_ERROR, "KXB Fail", "TULM_KXB_FW_CLOCK_ERROR");
    }
    return TULM_KXB_NO_CODE;
}

}  // namespace

VEK_STATUS _TulmK30xTestFirmwareInterface(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_NOT_IMPLEMENTED;
    if (!GetBits(ReadMac(adapter, HOST_CONTROL), HOST_CONTROL_ENABLED)) return VEK_SUCCESS;
    return _VekK30xHostInterfaceCommand(adapter->VekHandle, COMMAND_NULL);
}

VEK_STATUS _TulmK30xRunKxbSelfTest(TULM_ADAPTER_NODE* adapter, uint32_t* result) {
    // Clears the old result first, since the poll below takes any nonzero word for the new one.
    _VekK30xClearBits(adapter->VekHandle, SELF_TEST, SELF_TEST_RESULT);
    const VEK_STATUS status = _VekK30xHostInterfaceCommand(adapter->VekHandle, COMMAND_SELF_TEST);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "_TulmK30xRunKxbSelfTest: _VekK30xHostInterfaceCommand returned 0x%08x - %s\n",
                  status, VekDescribeStatus(status));
    if (status != VEK_SUCCESS) return status;
    uint32_t posted = 0;
    if (VekPoll(POLL_ORDER::PAUSE_THEN_READ, 40, 100'000, [&] {
            posted = ReadMac(adapter, SELF_TEST) & SELF_TEST_RESULT;
            return posted != 0;
        })) {
        *result = posted;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                      "_TulmK30xRunKxbSelfTest: Result from self test 0x%04x\n", posted);
    }
    // A timeout also ends here. Callers tell it from a posted result by setting *result to 0
    // beforehand.
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xTestKxb(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    if (!TulmIsTestSupported(adapter, TULM_TEST_KXB)) return VEK_NOT_IMPLEMENTED;
    if (!CarriesKxb(adapter)) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "KXB configured on a non-KXB skew!\n");
        return _TulmMakeStatus(TULM_KXB_CANNOT_RUN);
    }
    // Shows that the firmware answers at all before the longer self test is started.
    VEK_STATUS status = _VekK30xHostInterfaceCommand(adapter->VekHandle, COMMAND_NULL);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Host Interface NULL command failed code %x - %s\n",
                      status, VekDescribeStatus(status));
        return _TulmMakeStatus(TULM_KXB_SELF_DIAGNOSTIC_FAILED);
    }
    uint32_t result = 0;
    status = _TulmK30xRunKxbSelfTest(adapter, &result);
    // A failed command returns its own status. A timeout leaves result at 0, which differs from
    // RESULT_GOOD and so counts as a failed self test.
    if (status != VEK_SUCCESS || result == RESULT_GOOD) return status;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "KXB BIST returned 0x%x\n", result);
    return _TulmMakeStatus(TULM_KXB_SELF_TEST_FAILED);
}

VEK_STATUS _TulmK30xGetKxbFirmwareField(TULM_ADAPTER_NODE* adapter, uint32_t* field) {
    *field = GetBits(ReadMac(adapter, FWSM), FWSM_FIRMWARE_FIELD);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xGetKxbStatus(TULM_ADAPTER_NODE* adapter, uint32_t* state, uint32_t* code,
                                 uint32_t* firmware_field) {
    const VEK_STATUS tested = _TulmK30xTestKxb(adapter);
    *firmware_field = 0;
    if (tested == VEK_NOT_IMPLEMENTED) {
        *state = TULM_KXB_NOT_AVAILABLE;
        *code = WhyNotAvailable(adapter);
        return tested;
    }
    (void)_TulmK30xGetKxbFirmwareField(adapter, firmware_field);
    if (tested == VEK_SUCCESS) {
        *state = TULM_KXB_PASSED;
        // The test above keeps the result word to itself, so the self test runs a second time to
        // obtain it.
        const VEK_STATUS status = CodeFromSelfTest(adapter, "KXB Pass", code);
        // Without a word from the self test, the filter bits supply the code, while the status of
        // the failed command is still returned.
        if (status != VEK_SUCCESS) *code = FaultOfFilters(adapter);
        return status;
    }
    *state = TULM_KXB_FAILED;
    *code = FaultOfFirmware(adapter);
    // The self test is asked only if the registers name no fault.
    return *code != TULM_KXB_NO_CODE ? VEK_SUCCESS : CodeFromSelfTest(adapter, "KXB Fail", code);
}
