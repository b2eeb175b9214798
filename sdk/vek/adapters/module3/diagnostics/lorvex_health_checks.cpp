/*
 * Checks the fan, the heat and the mailbox of a port and turns each finding into a status. The fan
 * and heat checks first match the PHY type and device ID to choose a method, so a board that fits
 * no method gets VEK_NOT_IMPLEMENTED instead of a pass. The heat check can hand over to the fan
 * check, while the mailbox check stands alone. No state is kept between calls.
 */
#include "module3/diagnostics/lorvex_health_checks.h"

#include "entry/test_frame.h"
#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_mailbox.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/lorvex_adapter.h"
#include "registers/confirmed_read.h"
#include "tulm/tests.h"
#include "vek/pci_ids.h"

namespace {

// Of LORVEX_PINS.
constexpr uint32_t FAN_PIN_IS_OUTPUT = 1u << 9;
constexpr uint32_t FAN_HAS_FAILED = 1u << 1;

constexpr uint32_t kMessage = 0xDEAD'BEEF;

bool IsTnxBoard(const lorvex_hw* hw, uint16_t device_id) {
    return hw->phy.type == LORVEX_PHY_TNX && hw->device_id == device_id;
}

VEK_STATUS VerdictOnHeat(bool overheated) {
    return overheated ? _TulmMakeStatus(TULM_ADAPTER_OVERHEATED) : VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _TulmLorvexTestFanFailure(TULM_ADAPTER_NODE* adapter) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (!IsTnxBoard(hw, VEK_DEVICE_V128_T1)) return VEK_NOT_IMPLEMENTED;
    uint32_t pins = 0;
    VEK_STATUS status = _VekReadConfirmedMacRegister32(handle, LORVEX_PINS, &pins);
    // The verdict has to come from a reading taken with bit 9 clear, so a pin found as an output
    // is switched and read again. With pins at 0x202, 0x002 is written, and a second reading with
    // bit 1 set gives TULM_FAN_FAILED. The pin stays switched afterwards.
    if (status == VEK_SUCCESS && (pins & FAN_PIN_IS_OUTPUT) != 0) {
        lorvex_write_reg(hw, LORVEX_PINS, pins & ~FAN_PIN_IS_OUTPUT);
        status = _VekReadConfirmedMacRegister32(handle, LORVEX_PINS, &pins);
    }
    if (status != VEK_SUCCESS) return status;
    return (pins & FAN_HAS_FAILED) != 0 ? _TulmMakeStatus(TULM_FAN_FAILED) : VEK_SUCCESS;
}

VEK_STATUS _TulmLorvexCheckOverheat(TULM_ADAPTER_NODE* adapter) {
    lorvex_hw* hw = _VekLorvexHw(adapter->VekHandle);
    if (IsTnxBoard(hw, VEK_DEVICE_V128_T1)) return TulmTestFanFailure(adapter);
    if (IsTnxBoard(hw, VEK_DEVICE_V129_T1)) {
        // Any code but LORVEX_SUCCESS counts as overheated.
        return VerdictOnHeat(lorvex_tn_check_overtemp(hw) != LORVEX_SUCCESS);
    }
    uint8_t overheated = 0;
    // The PHY type is tested first, so the query is made for this one type only; a failed query
    // ends as not implemented, not as heat.
    if (hw->phy.type != LORVEX_PHY_10GBASE_T ||
        VekCheckOverheating(adapter->VekHandle, &overheated) != VEK_SUCCESS) {
        return VEK_NOT_IMPLEMENTED;
    }
    return VerdictOnHeat(overheated == 1);
}

VEK_STATUS _TulmLorvexTestIovMailbox(TULM_ADAPTER_NODE* adapter,
                                     TULM_ADAPTER_NODE* virtual_function, TULM_STOP_WORD* stop) {
    lorvex_hw* hw = _VekLorvexHw(adapter->VekHandle);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "\n_TulmK30xTestIovMailbox Testing VF Mailbox\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Sending message 0xDEADBEEF from PF to VF0\n");
    (void)lorvex_write_mbx(hw, &kMessage, 1, 0);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Receiving message on VF\n");
    // Both mailbox results are dropped, so the comparison alone decides. Starting from 0, which
    // differs from kMessage, makes a read that stores nothing fail.
    uint32_t received = 0;
    (void)lorvex_read_mbx(hw, &received, 1, 0);
    if (received != kMessage) {
        return VekTraceFailure(
            _TulmMakeStatus(TULM_PACKET_NOT_RECEIVED), TULM_TRACE_TEST_ERROR,
            " Message was not correct. Received nothing or 0x%08x instead of 0xDEADBEEF\n",
            received);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, " Mail sent successfully\n");
    return VEK_SUCCESS;
}
