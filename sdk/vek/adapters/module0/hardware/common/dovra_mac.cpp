/*
 * Guards the NVM and shared resources with two semaphore bits and an ownership register, and adds
 * register routines for the NVM load, counters, stopping, frame spacing and MDI checks.
 * dovra_acquire_resources and dovra_release_resources take the semaphore through the function
 * their caller passes, change SW_FW_SYNC, and give the semaphore back through
 * dovra_put_hw_semaphore_generic. Waiting is done in bounded VekPoll loops that turn running out
 * of reads into a failure status. The spacing routines keep their state in hw->mac;
 * dovra_reset_adaptive_generic has to run before dovra_update_adaptive_generic, because it sets
 * the limits used there.
 */
#include "module0/hardware/common/dovra_mac.h"

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t kSemaphorePauseUs = 50;

constexpr uint32_t SW_FW_SYNC = 0x5B5C;  // changed only under the hardware semaphore
// The firmware's bit for a resource lies 16 above the software's bit for the same resource.
constexpr BIT_FIELD SW_FW_SYNC_FIRMWARE = Bits(31, 16);
constexpr uint32_t kAcquirePauseMs = 5;
constexpr uint32_t kReleaseAttempts = 10;  // one can last seconds

constexpr uint32_t kLoadReads = 10;
constexpr uint32_t kLoadPauseUs = 1'000;

constexpr uint32_t kBaseCounters[] = {
    0x4000, 0x4008, 0x4010, 0x4014, 0x4018, 0x401C, 0x4020, 0x4028, 0x4030, 0x4038,
    0x4040, 0x4048, 0x404C, 0x4050, 0x4054, 0x4058, 0x4074, 0x4078, 0x407C, 0x4080,
    0x4088, 0x408C, 0x4090, 0x4094, 0x40A0, 0x40A4, 0x40A8, 0x40AC, 0x40B0, 0x40C0,
    0x40C4, 0x40C8, 0x40CC, 0x40D0, 0x40D4, 0x40F0, 0x40F4,
};

constexpr uint32_t BYTE_CONTROL_READY = 0x8000'0000;
constexpr uint32_t BYTE_CONTROL_INDEX_SHIFT = 8;
constexpr uint32_t kByteControlReads = 640;
constexpr uint32_t kByteControlPauseUs = 5;

constexpr uint16_t kSmallestSpacing = 40;
constexpr uint16_t kLargestSpacing = 80;
constexpr uint16_t kSpacingStep = 10;
// Spacing grows once collisions exceed a quarter of the packets sent.
constexpr uint16_t kPacketsPerCollision = 4;
constexpr uint32_t kLightTrafficPackets = 1'000;

constexpr uint8_t MDIX_AUTOMATIC = 0;
constexpr uint8_t MDIX_STRAIGHT = 1;
constexpr uint8_t MDIX_AUTOMATIC_AT_1000 = 3;

// Field and register are set together, because the next spacing is worked out from current_ifs_val
// without reading the register.
void SetSpacing(dovra_hw* hw, uint16_t spacing) {
    hw->mac.current_ifs_val = spacing;
    dovra_write_reg(hw, DOVRA_IFS_THROTTLE, spacing);
}

}  // namespace

dovra_status dovra_get_hw_semaphore_generic(dovra_hw* hw) {
    VekTraceEntry();
    // The extra one leaves a single try when word_size is 0. With 199 words there are 200 tries,
    // about 10 ms for each bit.
    const uint32_t tries = hw->nvm.word_size + 1;
    // Nothing is written to claim SMBI: the read that finds it clear counts as the claim.
    const bool entered = VekPoll(POLL_ORDER::READ_THEN_PAUSE, tries, kSemaphorePauseUs, [&] {
        return (dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SMBI) == 0;
    });
    // SMBI belongs to someone else here, so it must not be given back on this path.
    if (!entered)
        return dovra_fail(DOVRA_FAIL_NVM, "Driver can't access device - SMBI bit is set.");

    // Setting the bit proves nothing until it reads back as set, so each try writes again and then
    // looks.
    const bool owned = VekPoll(POLL_ORDER::READ_THEN_PAUSE, tries, kSemaphorePauseUs, [&] {
        (void)dovra_change_nvm_reg(hw, DOVRA_SWSM, 0, DOVRA_SWSM_SOFTWARE);
        return dovra_read_reg(hw, DOVRA_SWSM) & DOVRA_SWSM_SOFTWARE;
    });
    if (owned) return DOVRA_SUCCESS;
    // SMBI was won above. Keeping it after this failure would shut out the other port.
    dovra_put_hw_semaphore_generic(hw);
    return dovra_fail(DOVRA_FAIL_NVM, "Driver can't access the NVM");
}

void dovra_put_hw_semaphore_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_give_back(hw, DOVRA_SWSM, DOVRA_SWSM_SMBI | DOVRA_SWSM_SOFTWARE);
}

dovra_status dovra_acquire_resources(dovra_hw* hw, uint16_t resources, uint32_t attempts,
                                     dovra_status (*get_semaphore)(dovra_hw* hw),
                                     const char* function) {
    // A resource is free when neither half of the register names it: resources 0x0002 gives the
    // mask 0x0002'0002.
    const uint32_t both_sides = PutBits(uint32_t{resources}, SW_FW_SYNC_FIRMWARE, resources);
    for (uint32_t attempt = 0; attempt < attempts; ++attempt) {
        // A refused semaphore ends the call at once, whatever attempts are left, since the getter
        // has done its own waiting.
        if (get_semaphore(hw) != DOVRA_SUCCESS) return DOVRA_FAIL_SWFW_SYNC;
        uint32_t held = 0;
        const bool is_free =
            dovra_read_nvm_reg(hw, SW_FW_SYNC, &held) == DOVRA_SUCCESS && (held & both_sides) == 0;
        // The bits read under the semaphore are written back with ours, so other owners keep
        // theirs. A failed read counts as not free.
        const bool taken =
            is_free && dovra_write_nvm_reg(hw, SW_FW_SYNC, held | resources) == DOVRA_SUCCESS;
        // Given back before the pause, or the present owner could not get in to release the
        // resource.
        dovra_put_hw_semaphore_generic(hw);
        if (taken) return DOVRA_SUCCESS;
        VekDelayMilliseconds(kAcquirePauseMs);
    }
    return dovra_fail(DOVRA_FAIL_SWFW_SYNC, "Driver can't access resource, SW_FW_SYNC timeout.",
                      function);
}

void dovra_release_resources(dovra_hw* hw, uint16_t resources,
                             dovra_status (*get_semaphore)(dovra_hw* hw)) {
    for (uint32_t attempt = 0; attempt < kReleaseAttempts; ++attempt) {
        // Nothing was taken, so nothing is given back before the next attempt.
        if (get_semaphore(hw) != DOVRA_SUCCESS) continue;
        dovra_status status = dovra_change_nvm_reg(hw, SW_FW_SYNC, resources, 0);
        // A lost write would keep out the firmware and every port until power is lost. Once the
        // semaphore is given back, the bits may be another owner's.
        if (dovra_read_reg(hw, SW_FW_SYNC) & resources)
            status = dovra_change_nvm_reg(hw, SW_FW_SYNC, resources, 0);
        dovra_put_hw_semaphore_generic(hw);
        if (status == DOVRA_SUCCESS) return;
    }
}

dovra_status dovra_get_auto_rd_done_generic(dovra_hw* hw) {
    VekTraceEntry();
    const bool loaded = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kLoadReads, kLoadPauseUs, [&] {
        return dovra_read_reg(hw, DOVRA_EECD) & DOVRA_EECD_LOAD_DONE;
    });
    if (loaded) return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_RESET, "Auto read by HW from NVM has not completed.");
}

void dovra_clear_hw_cntrs_base_generic(dovra_hw* hw) {
    VekTraceEntry();
    // The values are dropped: the reads are made for their effect on the counters.
    for (uint32_t counter : kBaseCounters) dovra_read_reg(hw, counter);
}

dovra_status dovra_write_8bit_ctrl_reg_generic(dovra_hw* hw, uint32_t reg, uint32_t index,
                                               uint8_t value) {
    VekTraceEntry();
    // Index 0x12 with value 0x34 is written as 0x1234. The write stands even if the wait below
    // fails.
    dovra_write_reg(hw, reg, index << BYTE_CONTROL_INDEX_SHIFT | value);
    // Pausing first gives the controller time to react to the write. The wait ends after 640
    // reads, about 3.2 ms.
    const bool ready = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kByteControlReads, kByteControlPauseUs,
                               [&] { return dovra_read_reg(hw, reg) & BYTE_CONTROL_READY; });
    if (ready) return DOVRA_SUCCESS;
    return VekTraceFailure(DOVRA_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                           "%s: Reg %08x did not indicate ready\n", __func__, reg);
}

// The caller keeps the flag, which makes a second call harmless. It is set before the reset, whose
// status is dropped, so it does not show that the reset worked.
void dovra_stop_adapter(dovra_hw* hw, bool* stopped) {
    VekTraceEntry();
    if (*stopped) return dovra_trace("Exiting because the adapter is already stopped!!!");
    dovra_trace("Masking off all interrupts");
    dovra_write_reg(hw, DOVRA_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    *stopped = true;
    (void)hw->mac.ops.reset_hw(hw);
}

void dovra_reset_adaptive_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    if (!mac.adaptive_ifs) return dovra_trace("Not in Adaptive IFS mode!");
    mac.ifs_min_val = kSmallestSpacing;
    mac.ifs_max_val = kLargestSpacing;
    mac.ifs_step_size = kSpacingStep;
    mac.ifs_ratio = kPacketsPerCollision;
    mac.in_ifs_mode = false;
    SetSpacing(hw, 0);
}

void dovra_update_adaptive_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_mac_info& mac = hw->mac;
    if (!mac.adaptive_ifs) return dovra_trace("Not in Adaptive IFS mode!");
    // Widened to 64 bits so that the product cannot wrap. With 251 collisions it is 1004: more
    // than 1001 packets, but not more than 1004.
    const bool colliding = uint64_t{mac.collision_delta} * mac.ifs_ratio > mac.tx_packet_delta;
    const bool busy = mac.tx_packet_delta > kLightTrafficPackets;
    if (colliding && busy) {
        mac.in_ifs_mode = true;
        // At the limit the spacing stays as it is, while the mode remains on so that light traffic
        // can still end it.
        if (mac.current_ifs_val >= mac.ifs_max_val) return;
        // The first step jumps from 0 to 40, later ones add 10 up to 80.
        SetSpacing(hw, mac.current_ifs_val == 0 ? mac.ifs_min_val
                                                : mac.current_ifs_val + mac.ifs_step_size);
    } else if (!colliding && !busy && mac.in_ifs_mode) {
        // Both conditions must have gone. With just one of them left, the spacing is held, which
        // keeps it from swinging between rounds.
        mac.in_ifs_mode = false;
        SetSpacing(hw, 0);
    }
}

dovra_status dovra_validate_mdi_setting_generic(dovra_hw* hw) {
    VekTraceEntry();
    const uint8_t mode = hw->phy.mdix_mode;
    if (hw->mac.autoneg || (mode != MDIX_AUTOMATIC && mode != MDIX_AUTOMATIC_AT_1000))
        return DOVRA_SUCCESS;
    // The setting is repaired although the call fails, so a repeated call succeeds.
    hw->phy.mdix_mode = MDIX_STRAIGHT;
    return dovra_fail(DOVRA_FAIL_CONFIG, "Invalid MDI setting detected");
}

dovra_status dovra_validate_mdi_setting_crossover_generic(dovra_hw* hw) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}
