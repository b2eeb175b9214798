/*
 * Reaches the sideband's registers through one command register and one data register.
 * StartCommand waits until the sideband is idle and writes the address; FinishCommand waits again
 * and turns the error bit into a status. A read fetches the data register after both, a write
 * fills it between them. Reads and writes share the two registers, so this order has to be kept.
 */
#include "module5/phy/brenq_sideband.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_phy_registers.h"
#include "module5/phy/brenq_phy.h"
#include "registers/confirmed_read.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kPolls = 1000;
constexpr uint32_t kPollUs = 10;

VEK_STATUS StartCommand(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint32_t destination) {
    // Too large a number is refused here, because it does not fit its field in the command.
    if (reg > MaxBits(BRENQ_SIDEBAND_COMMAND_REGISTER) ||
        destination > MaxBits(BRENQ_SIDEBAND_COMMAND_DESTINATION)) {
        return VEK_INVALID_PARAMETER;
    }
    uint32_t command = PutBits(0u, BRENQ_SIDEBAND_COMMAND_REGISTER, reg);
    command = PutBits(command, BRENQ_SIDEBAND_COMMAND_ODD_PORT, VekGetPortNumber(handle) % 2);
    command = PutBits(command, BRENQ_SIDEBAND_COMMAND_DESTINATION, destination);

    // Only the wait matters here: a new command must not overwrite one that is still busy.
    uint32_t previous = 0;
    const VEK_STATUS status = _VekBrenqWaitForSbMvrx(handle, &previous);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, BRENQ_SIDEBAND_COMMAND, command);
}

VEK_STATUS FinishCommand(VEK_ADAPTER_HANDLE handle, const char* error_message) {
    uint32_t command = 0;
    const VEK_STATUS status = _VekBrenqWaitForSbMvrx(handle, &command);
    // After a failed wait the command is not looked at. With the error bit clear, the status
    // returned is success.
    if (status != VEK_SUCCESS || GetBits(command, BRENQ_SIDEBAND_COMMAND_ERROR) == 0) return status;
    return VekTraceFailure(VEK_MVRX_ACCESS_FAILED, BRENQ_TRACE_PHY, "%s", error_message);
}

}  // namespace

VEK_STATUS _VekBrenqWaitForSbMvrx(VEK_ADAPTER_HANDLE handle, uint32_t* command) {
    _VekBrenqTracePhyEntry();
    // A failed read counts as busy and is tried again, so it can end in the same timeout as a
    // stuck busy bit. command must not be null, as it is read here.
    const bool idle = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kPollUs, [&] {
        return brenq_read_confirmed(_VekBrenqHw(handle), BRENQ_SIDEBAND_COMMAND, command) ==
                   BRENQ_SUCCESS &&
               GetBits(*command, BRENQ_SIDEBAND_COMMAND_BUSY) == 0;
    });
    if (idle) return VEK_SUCCESS;
    return VekTraceFailure(VEK_MVRX_ACCESS_FAILED, BRENQ_TRACE_PHY, "ERROR: timeout on SB MVRX\n");
}

VEK_STATUS _VekBrenqReadSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                       uint32_t destination, uint32_t* value) {
    _VekBrenqTracePhyEntry();
    // Checked before the hardware is touched.
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    VEK_STATUS status = StartCommand(handle, reg, destination);
    if (status != VEK_SUCCESS) return status;
    status = FinishCommand(handle, "ERROR: register read through SB MVRX failed");
    if (status != VEK_SUCCESS) return status;
    return _VekReadConfirmedMacRegister32(handle, BRENQ_SIDEBAND_DATA, value);
}

VEK_STATUS _VekBrenqWriteSbMvrxRegister(VEK_ADAPTER_HANDLE handle, uint32_t reg,
                                        uint32_t destination, uint32_t value) {
    _VekBrenqTracePhyEntry();
    VEK_STATUS status = StartCommand(handle, reg, destination);
    if (status == VEK_SUCCESS) status = VekWriteMacRegister32(handle, BRENQ_SIDEBAND_DATA, value);
    if (status != VEK_SUCCESS) return status;
    return FinishCommand(handle, "ERROR: register write through SB MVRX failed");
}
