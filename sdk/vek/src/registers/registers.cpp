/*
 * Plays a table of register steps in order and stops at the first that fails. PlayStep sends each
 * row to a plain access, a read followed by a write, a wait or a delay. What earlier rows have
 * written stays in place after a failure.
 */
#include "vek/registers.h"

#include "vek/operations.h"
#include "vek/os.h"

namespace {

VEK_STATUS UpdateField(VEK_ADAPTER_HANDLE handle, uint32_t reg, const REGISTER_STEP& step) {
    uint32_t value = 0;
    const VEK_STATUS status = VekReadMacRegister32(handle, reg, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWriteMacRegister32(handle, reg, PutBits(value, step.Field, step.Value));
}

// A pause of 0 counts as 1, which also keeps the division valid. The pauses are rounded up so that
// the wait is not shorter than asked: time 25 with pause 10 gives 3 pauses and 4 reads. The sum is
// made in 64 bits so that a large time cannot overflow.
VEK_STATUS WaitForField(VEK_ADAPTER_HANDLE handle, uint32_t reg, const REGISTER_STEP& step) {
    const uint32_t pause = step.Pause > 0 ? step.Pause : 1;
    const uint64_t pauses = (uint64_t{step.Time} + pause - 1) / pause;
    VEK_STATUS status = VEK_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, pauses + 1, pause, [&] {
        uint32_t value = 0;
        status = VekReadMacRegister32(handle, reg, &value);
        // A failed read ends the wait as well; its status is then returned in place of a timeout.
        return status != VEK_SUCCESS || GetBits(value, step.Field) == step.Value;
    });
    return over ? status : VEK_TIMEOUT;
}

VEK_STATUS PlayStep(VEK_ADAPTER_HANDLE handle, uint32_t reg, const REGISTER_STEP& step) {
    uint32_t dropped = 0;
    switch (step.Action) {
        case REGISTER_ACTION::WRITE:
            return VekWriteMacRegister32(handle, reg, step.Value);
        case REGISTER_ACTION::UPDATE:
            return UpdateField(handle, reg, step);
        case REGISTER_ACTION::WAIT_FOR:
            return WaitForField(handle, reg, step);
        case REGISTER_ACTION::READ:
            // The value is dropped, but a failed read still stops the script.
            return VekReadMacRegister32(handle, reg, &dropped);
        case REGISTER_ACTION::DELAY:
            VekDelayMicroseconds(step.Time);
            return VEK_SUCCESS;
    }
    return VEK_INVALID_PARAMETER;
}

}  // namespace

VEK_STATUS VekPlayRegisterSteps(VEK_ADAPTER_HANDLE handle, const REGISTER_STEP* steps, size_t count,
                                uint32_t base) {
    for (size_t row = 0; row < count; ++row) {
        const uint32_t reg = base + steps[row].Register;
        const VEK_STATUS status = PlayStep(handle, reg, steps[row]);
        if (status == VEK_SUCCESS) continue;
        VekDebugPrint(VEK_TRACE_ERROR, "Register script failed in row %zu, register 0x%X - %s\n",
                      row, reg, VekDescribeStatus(status));
        return status;
    }
    return VEK_SUCCESS;
}
