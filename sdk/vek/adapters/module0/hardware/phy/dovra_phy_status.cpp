/*
 * Reads the state of a copper link from the PHY and stores it in hw->phy: downshift, polarity,
 * crossover, cable length and the two gigabit receivers. The dovra_get_phy_info routines are the
 * entry points; each requires a link, settles the polarity and then, except for the yal, hands
 * over to read_link_info with a description of its status register. Cable length is fetched
 * through the get_cable_length slot and only at 1000 Mb/s; below that it and the receiver states
 * become 255. The first failing access ends a routine, and fields stored before it keep their new
 * values.
 */
#include "module0/hardware/phy/dovra_phy_status.h"

#include <algorithm>
#include <iterator>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_copper_link.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

// Stands for a value that is not known. It also closes the M88 table as an open upper end and
// equals the invalid reading of a K367.
constexpr uint16_t kUndefined = 255;

// An index stands for the range from its entry to the next.
constexpr uint16_t kM88Metres[] = {0, 50, 80, 110, 140, 140, kUndefined};

// By a channel's gain; 0 is no reading.
// clang-format off
constexpr uint16_t kOvqMetres[] = {
     0,  0,  0,   0,   0,   0,   0,   0,   3,   5,   8,  11,  13,  16,  18,  21,
     0,  0,  0,   3,   6,  10,  13,  16,  19,  23,  26,  29,  32,  35,  38,  41,
     6, 10, 14,  18,  22,  26,  30,  33,  37,  41,  44,  48,  51,  54,  58,  61,
    21, 26, 31,  35,  40,  44,  49,  53,  57,  61,  65,  68,  72,  75,  79,  82,
    40, 45, 51,  56,  61,  66,  70,  75,  79,  83,  87,  91,  94,  98, 101, 104,
    60, 66, 72,  77,  82,  87,  92,  96, 100, 104, 108, 111, 114, 117, 119, 121,
    83, 89, 95, 100, 105, 109, 113, 116, 119, 122, 124, 104, 109, 114, 118, 121, 124,
};
// clang-format on
static_assert(std::size(kOvqMetres) == 113);
// Added on both sides of the average, so an ovq range is normally 30 metres wide.
constexpr int kOvqToleranceMetres = 15;

// *is_set changes only on success.
template <typename Flag>
dovra_status read_flag(dovra_hw* hw, uint32_t offset, BIT_FIELD field, Flag* is_set) {
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, offset, &value);
    // A field of several bits counts as set when at least one bit is. The Flag type lets the same
    // code fill fields of different types in hw->phy.
    if (status == DOVRA_SUCCESS) *is_set = GetBits(value, field) != 0;
    return status;
}

// The reported length is the middle, rounded down: 50 to 80 gives 65, and the open range from 140
// to 255 gives 197.
void set_length_range(dovra_hw* hw, int least, int most) {
    hw->phy.cable_length_min = static_cast<uint16_t>(least);
    hw->phy.cable_length_max = static_cast<uint16_t>(most);
    hw->phy.cable_length = static_cast<uint16_t>((least + most) / 2);
}

dovra_status read_length_index(dovra_hw* hw, uint32_t offset) {
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, offset, &value);
    if (status != DOVRA_SUCCESS) return status;
    const uint32_t index = GetBits(value, DOVRA_M88_STATUS_LENGTH);
    // An index needs a following entry as its upper end, so 5 is the last usable one. Index 2
    // gives 80 to 110 metres, and index 4 gives exactly 140.
    if (index + 1 >= std::size(kM88Metres)) return DOVRA_FAIL_PHY;
    set_length_range(hw, kM88Metres[index], kM88Metres[index + 1]);
    return DOVRA_SUCCESS;
}

// `page_bits` is what the accessor needs in an offset to reach the cable page.
dovra_status read_measured_length(dovra_hw* hw, uint32_t page_bits) {
    uint16_t length = 0;
    // The register number depends on the PHY's address, so hw->phy.addr must be set before this
    // runs.
    dovra_status status =
        hw->phy.ops.read_reg(hw, page_bits | (DOVRA_M88_CABLE_LENGTH + hw->phy.addr), &length);
    if (status != DOVRA_SUCCESS) return status;
    bool in_metres = false;
    status =
        read_flag(hw, page_bits | DOVRA_M88_CABLE_UNIT, DOVRA_M88_CABLE_UNIT_METRES, &in_metres);
    if (status != DOVRA_SUCCESS) return status;
    // Whole metres only: 1250 centimetres become 12.
    if (!in_metres) length /= 100;
    // A measured length has no spread, so minimum, maximum and length are all the same.
    set_length_range(hw, length, length);
    return DOVRA_SUCCESS;
}

// The M88 accessor selects no page, so the old one must come back whatever has failed.
template <typename Work>
dovra_status on_m88_page(dovra_hw* hw, uint16_t page, Work work) {
    uint16_t saved = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_M88_PAGE, &saved);
    // Nothing has been changed yet, and without the old page there would be nothing to restore.
    if (status != DOVRA_SUCCESS) return status;
    status = hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, page);
    // The work runs only on the right page; on another one it would read unrelated registers and
    // take them for lengths.
    if (status == DOVRA_SUCCESS) status = work();
    // Done even if selecting the page reported a failure, since the PHY may have taken the write
    // all the same.
    const dovra_status restored = hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, saved);
    // One more attempt, because a wrong page would spoil later accesses. Its result is dropped,
    // and the first restoring failure is still reported.
    if (restored != DOVRA_SUCCESS) (void)hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, saved);
    // The earlier failure wins, as it tells more about the cause than the restoring does.
    return status != DOVRA_SUCCESS ? status : restored;
}

dovra_status require_link(dovra_hw* hw, const char* caller) {
    bool link = false;
    const dovra_status status = dovra_phy_has_link_generic(hw, 1, 0, &link);
    // Covers two cases: a failed check passes its error on, and a link that is up returns success.
    // Only a working check without a link reaches the message.
    if (status != DOVRA_SUCCESS || link) return status;
    // The caller's name is passed along so that the message names the public routine and not this
    // helper.
    return dovra_fail(DOVRA_FAIL_CONFIG, "Phy info is only valid if link is up", caller);
}

// Leaves cable_length_min and cable_length_max alone, so these two may still describe an earlier
// link.
void forget_gigabit_info(dovra_hw* hw) {
    hw->phy.cable_length = kUndefined;
    hw->phy.local_rx_status = kUndefined;
    hw->phy.remote_rx_status = kUndefined;
}

// What differs between the PHYs in read_link_info. The value for 1000 Mb/s belongs to the speed
// field beside it, as 2 on an M88 and 3 on an ovq.
struct status_register {
    uint32_t offset;
    BIT_FIELD crossed;
    BIT_FIELD speed;
    uint32_t speed_1000;
};

constexpr status_register kM88Status = {DOVRA_M88_STATUS, DOVRA_M88_STATUS_CROSSED,
                                        DOVRA_M88_STATUS_SPEED, DOVRA_M88_SPEED_1000};
constexpr status_register kOvqStatus = {DOVRA_OVQ_STATUS, DOVRA_OVQ_STATUS_CROSSED,
                                        DOVRA_OVQ_STATUS_SPEED, DOVRA_OVQ_SPEED_1000};
constexpr status_register kK367Status = {DOVRA_K367_STATUS, DOVRA_K367_STATUS_CROSSED,
                                         DOVRA_K367_STATUS_SPEED, DOVRA_K367_SPEED_1000};

dovra_status read_link_info(dovra_hw* hw, const status_register& reg) {
    uint16_t value = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, reg.offset, &value);
    if (status != DOVRA_SUCCESS) return status;
    hw->phy.mdix_active = GetBits(value, reg.crossed);
    // Below 1000 Mb/s this is the normal end and not an error. Clearing here keeps values of a
    // former gigabit link from being taken for current ones.
    if (GetBits(value, reg.speed) != reg.speed_1000) {
        forget_gigabit_info(hw);
        return DOVRA_SUCCESS;
    }

    // Goes through the slot, so each PHY uses its own way of measuring. If that fails, the
    // receiver states are not updated.
    status = hw->phy.ops.get_cable_length(hw);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t receivers = 0;
    status = hw->phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_STATUS, &receivers);
    if (status != DOVRA_SUCCESS) return status;
    // Both become 0 or 1, which keeps them apart from 255 for unknown.
    hw->phy.local_rx_status = GetBits(receivers, DOVRA_MII_GIGABIT_LOCAL_RX_OK);
    hw->phy.remote_rx_status = GetBits(receivers, DOVRA_MII_GIGABIT_REMOTE_RX_OK);
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_check_downshift_generic(dovra_hw* hw) {
    VekTraceEntry();
    // Types without a case below get false and success. For the others a failed read leaves the
    // previous answer in place.
    bool* const downshifted = &hw->phy.speed_downshifted;
    switch (hw->phy.type) {
        case dovra_phy_m88:
        case dovra_phy_K273:
        case dovra_phy_qnl:
        case dovra_phy_K368:
        case dovra_phy_K461:
            return read_flag(hw, DOVRA_M88_STATUS, DOVRA_M88_STATUS_DOWNSHIFTED, downshifted);
        case dovra_phy_ovq:
        case dovra_phy_ovq2:
        case dovra_phy_ovq3:
            return read_flag(hw, DOVRA_OVQ_HEALTH, DOVRA_OVQ_HEALTH_DOWNSHIFTED, downshifted);
    }
    *downshifted = false;
    return DOVRA_SUCCESS;
}

dovra_status dovra_check_polarity_m88(dovra_hw* hw) {
    VekTraceEntry();
    return read_flag(hw, DOVRA_M88_STATUS, DOVRA_M88_STATUS_REVERSED, &hw->phy.cable_polarity);
}

dovra_status dovra_check_polarity_ovq(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_OVQ_STATUS, &value);
    if (status != DOVRA_SUCCESS) return status;
    // The speed decides which register holds the polarity, so the status register is read first
    // even though the answer may come from the pair register.
    if (GetBits(value, DOVRA_OVQ_STATUS_SPEED) == DOVRA_OVQ_SPEED_1000) {
        // At 1000 Mb/s all four pairs are in use, and one reversed pair is enough for true.
        return read_flag(hw, DOVRA_OVQ_PAIRS, DOVRA_OVQ_PAIRS_REVERSED, &hw->phy.cable_polarity);
    }
    return read_flag(hw, DOVRA_OVQ_STATUS, DOVRA_OVQ_STATUS_REVERSED, &hw->phy.cable_polarity);
}

dovra_status dovra_check_polarity_yal(dovra_hw* hw) {
    VekTraceEntry();
    // The correction state must be up to date before this call; dovra_get_phy_info_yal sets it
    // from the control register first.
    if (hw->phy.polarity_correction_state) {
        return read_flag(hw, DOVRA_YAL_STATUS, DOVRA_YAL_STATUS_REVERSED, &hw->phy.cable_polarity);
    }
    return read_flag(hw, DOVRA_YAL_CONTROL, DOVRA_YAL_CONTROL_REVERSED, &hw->phy.cable_polarity);
}

dovra_status dovra_check_polarity_K367(dovra_hw* hw) {
    VekTraceEntry();
    return read_flag(hw, DOVRA_K367_STATUS, DOVRA_K367_STATUS_REVERSED, &hw->phy.cable_polarity);
}

dovra_status dovra_get_cable_length_m88(dovra_hw* hw) {
    VekTraceEntry();
    return read_length_index(hw, DOVRA_M88_STATUS);
}

dovra_status dovra_get_cable_length_m88_gen2(dovra_hw* hw) {
    VekTraceEntry();
    switch (hw->phy.id) {
        case DOVRA_PHY_ID_K461_INTERNAL:
            // This accessor takes the page from the offset, with 7 << 16 = 0x7'0000 in front of
            // the register, so no page has to be saved and restored.
            return read_measured_length(hw,
                                        PutBits(0u, DOVRA_NZ52T_OFFSET_PAGE, DOVRA_M88_CABLE_PAGE));
        case VEK_PHY_ID_M88_DC0:
        case DOVRA_PHY_ID_M88E1512:
        case VEK_PHY_ID_M88_DF0:
        case DOVRA_PHY_ID_M88E1543:
            // Here the page is selected by hand, so the offsets inside carry no page bits.
            return on_m88_page(hw, DOVRA_M88_CABLE_PAGE,
                               [&] { return read_measured_length(hw, 0); });
        case VEK_PHY_ID_M88_C90:
            // This PHY gives a range index like the older M88, but in another register on the DSP
            // page.
            return on_m88_page(hw, DOVRA_M88_DSP_PAGE,
                               [&] { return read_length_index(hw, DOVRA_M88_DSP_DISTANCE); });
        default:
            // An unknown id is an error, because reading a page it may not have would give a
            // meaningless length.
            return DOVRA_FAIL_PHY;
    }
}

// The average of the four channels without the shortest and the longest.
dovra_status dovra_get_cable_length_ovq_2(dovra_hw* hw) {
    VekTraceEntry();
    // Starts at 124, the largest length in the table, so the first channel can only lower or keep
    // it.
    int shortest = kOvqMetres[std::size(kOvqMetres) - 1];
    int longest = 0;
    int sum = 0;
    for (const uint32_t channel : DOVRA_OVQ_CHANNELS) {
        uint16_t value = 0;
        const dovra_status status = hw->phy.ops.read_reg(hw, channel, &value);
        if (status != DOVRA_SUCCESS) return status;
        const uint32_t gain = GetBits(value, DOVRA_OVQ_CHANNEL_GAIN);
        // Checked before the lookup: 0 means no reading, and gains from 113 to 127 fit the field
        // but lie past the end of the table.
        if (gain == 0 || gain >= std::size(kOvqMetres)) return DOVRA_FAIL_PHY;
        const int metres = kOvqMetres[gain];
        shortest = std::min(shortest, metres);
        longest = std::max(longest, metres);
        sum += metres;
    }
    // Gains 64 to 67 stand for 40, 45, 51 and 56 metres. Their sum of 192 without 40 and 56 leaves
    // 96, so the average is 48 and the range 33 to 63.
    const int average = (sum - shortest - longest) / 2;
    // The lower end stops at 0, which shifts the middle: an average of 5 gives 0 to 20 and so a
    // reported length of 10.
    set_length_range(hw, std::max(average - kOvqToleranceMetres, 0), average + kOvqToleranceMetres);
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_cable_length_K367(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t value = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_K367_DIAGNOSTICS, &value);
    if (status != DOVRA_SUCCESS) return status;
    const uint16_t metres = GetBits(value, DOVRA_K367_DIAGNOSTICS_LENGTH);
    // Rejected here, since a stored 255 would look like a length that was never measured.
    if (metres == kUndefined) return DOVRA_FAIL_PHY;
    // Sets the length alone; this PHY's routine gives no minimum or maximum.
    hw->phy.cable_length = metres;
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_phy_info_m88(dovra_hw* hw) {
    VekTraceEntry();
    // Checked before any register is read, so other media cost no PHY access.
    if (hw->phy.media_type != dovra_media_copper) {
        return dovra_fail(DOVRA_FAIL_CONFIG, "Phy info is only valid for copper media");
    }
    dovra_status status = require_link(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // Unlike the other PHYs' routines, this one reports true for a correction that is off.
    status = read_flag(hw, DOVRA_M88_CONTROL, DOVRA_M88_CONTROL_POLARITY_OFF,
                       &hw->phy.polarity_correction_state);
    if (status != DOVRA_SUCCESS) return status;
    // Polarity comes before the link information, so it is already stored if reading the cable
    // length fails.
    status = dovra_check_polarity_m88(hw);
    if (status != DOVRA_SUCCESS) return status;
    return read_link_info(hw, kM88Status);
}

dovra_status dovra_get_phy_info_ovq(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = require_link(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // Set without asking the PHY, so it is true for an ovq whenever the link check has passed.
    hw->phy.polarity_correction_state = true;
    status = dovra_check_polarity_ovq(hw);
    if (status != DOVRA_SUCCESS) return status;
    return read_link_info(hw, kOvqStatus);
}

dovra_status dovra_get_phy_info_yal(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = require_link(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    uint16_t control = 0;
    status = hw->phy.ops.read_reg(hw, DOVRA_YAL_CONTROL, &control);
    if (status != DOVRA_SUCCESS) return status;
    // The register bit means off, hence the negation. The state must be stored before
    // dovra_check_polarity_yal runs, which chooses its register by it.
    hw->phy.polarity_correction_state = !GetBits(control, DOVRA_YAL_CONTROL_POLARITY_OFF);
    if (hw->phy.polarity_correction_state) {
        status = dovra_check_polarity_yal(hw);
        if (status != DOVRA_SUCCESS) return status;
    } else {
        // The control register is already in hand and holds the polarity for this case, so no
        // second read is needed.
        hw->phy.cable_polarity = GetBits(control, DOVRA_YAL_CONTROL_REVERSED);
    }
    status = read_flag(hw, DOVRA_YAL_CROSSOVER, DOVRA_YAL_CROSSOVER_CROSSED, &hw->phy.mdix_active);
    if (status != DOVRA_SUCCESS) return status;
    // This routine never looks at gigabit values, so they are marked unknown each time it
    // succeeds.
    forget_gigabit_info(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_get_phy_info_K367(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = require_link(hw, __func__);
    if (status != DOVRA_SUCCESS) return status;
    // As with the ovq, correction is reported as on without a register read.
    hw->phy.polarity_correction_state = true;
    status = dovra_check_polarity_K367(hw);
    if (status != DOVRA_SUCCESS) return status;
    return read_link_info(hw, kK367Status);
}
