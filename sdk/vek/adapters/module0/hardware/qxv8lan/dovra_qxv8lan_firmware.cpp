#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t FWSM_PHY_RESET_ALLOWED = 0x40;
constexpr uint32_t FWSM_MANAGING = 0x04;    // ZWB: this bit of the mode
constexpr uint32_t FWSM_MODE_MANAGING = 2;  // QXV: the whole mode

constexpr uint32_t kFlagFreeReads = 100;
constexpr uint32_t kFlagGrantedReads = 1'000;
constexpr uint32_t kFlagPauseUs = 1'000;
constexpr uint32_t kConsentReads = 31;
constexpr uint32_t kConsentPauseUs = 10'000;

dovra_status RequestFlag(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    uint32_t control = 0;
    const auto reads = [&](uint32_t flag) {
        return dovra_read_nvm_reg(hw, DOVRA_EXTCNF_CTRL, &control) == DOVRA_SUCCESS &&
               (control & DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG) == flag;
    };
    if (!VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFlagFreeReads, kFlagPauseUs,
                 [&] { return reads(0); })) {
        return dovra_fail(DOVRA_FAIL_CONFIG, "SW has already locked the resource.", function);
    }
    dovra_write_reg(hw, DOVRA_EXTCNF_CTRL, control | DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
    if (VekPoll(POLL_ORDER::READ_THEN_PAUSE, kFlagGrantedReads, kFlagPauseUs,
                [&] { return reads(DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG); })) {
        return DOVRA_SUCCESS;
    }
    VekDebugPrint(
        VEK_TRACE_HARDWARE_CODE,
        "%s: Failed to acquire the semaphore, FW or HW has it: FWSM=0x%8.8x EXTCNF_CTRL=0x%8.8x)\n",
        function, dovra_read_reg(hw, DOVRA_FWSM), control);
    // Withdraws the request, which would else be granted when nobody waits for it.
    dovra_give_back(hw, DOVRA_EXTCNF_CTRL, DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
    return DOVRA_FAIL_CONFIG;
}

}  // namespace

void dovra_ignore_mutex_request(const char* request) {
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "Shared code requesting mutex %s, we ignore", request);
}

dovra_status dovra_acquire_swflag_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    dovra_ignore_mutex_request("acquire");
    const dovra_status status = RequestFlag(hw);
    if (status != DOVRA_SUCCESS) dovra_ignore_mutex_request("release");
    return status;
}

void dovra_release_swflag_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = 0;
    (void)dovra_read_nvm_reg(hw, DOVRA_EXTCNF_CTRL, &control);
    if (control & DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG) {
        dovra_give_back(hw, DOVRA_EXTCNF_CTRL, DOVRA_EXTCNF_CTRL_SOFTWARE_FLAG);
    } else {
        dovra_trace("Semaphore unexpectedly released by sw/fw/hw");
    }
    dovra_ignore_mutex_request("release");
}

bool dovra_is_firmware_valid(dovra_hw* hw) {
    return dovra_read_reg(hw, DOVRA_FWSM) & DOVRA_FWSM_VALID;
}

bool dovra_check_mng_mode_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t state = dovra_read_reg(hw, DOVRA_FWSM);
    return (state & DOVRA_FWSM_VALID) && GetBits(state, DOVRA_FWSM_MODE) == FWSM_MODE_MANAGING;
}

bool dovra_check_mng_mode_zwblan(dovra_hw* hw) {
    VekTraceEntry();
    const uint32_t state = dovra_read_reg(hw, DOVRA_FWSM);
    return (state & DOVRA_FWSM_VALID) && (state & FWSM_MANAGING);
}

dovra_status dovra_check_reset_block_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->phy.link_setup_disabled) return DOVRA_PHY_RESET_BLOCKED;
    const bool allowed =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kConsentReads, kConsentPauseUs,
                [&] { return dovra_read_reg(hw, DOVRA_FWSM) & FWSM_PHY_RESET_ALLOWED; });
    return allowed ? DOVRA_SUCCESS : DOVRA_PHY_RESET_BLOCKED;
}
