#include "module0/hardware/k301/dovra_K301_phy.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_power.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint16_t CONTROL_FORCE_1000 = 0x0140;
constexpr uint16_t CONTROL_NEGOTIATE_ANEW = 0x3300;

constexpr BIT_FIELD GIGABIT_STATUS_IDLE_ERRORS = Bits(7, 0);  // cleared by reading

// One for each pair.
constexpr uint32_t DSP[] = {0x1171, 0x1271, 0x1471, 0x1871};
constexpr BIT_FIELD DSP_GAIN = Bits(15, 14);
constexpr uint32_t DSP_GAIN_LONG_CABLE = 0;
constexpr uint32_t DSP_GAIN_USUAL = 2;

constexpr uint32_t READINGS[] = {0x1172, 0x1272, 0x1472, 0x1872};
constexpr BIT_FIELD READING = Bits(15, 7);

constexpr uint32_t FFE = 0x1F35;
constexpr uint16_t FFE_SHORT_CABLE = 0x0069;
constexpr uint16_t FFE_USUAL = 0x002A;

constexpr uint32_t FUSES = 0x20D0;
constexpr BIT_FIELD FUSES_FINE = Bits(11, 7);
constexpr BIT_FIELD FUSES_COARSE = Bits(6, 4);
constexpr BIT_FIELD FUSES_UNUSED = Bits(3, 0);
constexpr uint32_t SPARE_FUSES = 0x20D1;
constexpr BIT_FIELD SPARE_FUSES_TRIMMED = Bits(8, 8);
constexpr uint32_t FUSES_REPLACEMENT = 0x20DC;
constexpr uint32_t FUSES_BYPASS = 0x20DE;
constexpr uint16_t FUSES_BYPASS_ON = 2;
constexpr uint32_t kCoarseThreshold = 4;
constexpr uint32_t kFineStepsAtThreshold = 10;

constexpr uint32_t TRANSMITTER = 0x2F5B;
constexpr uint16_t TRANSMITTER_OFF = 3;

constexpr uint32_t kSettleMs = 20;
constexpr uint32_t kForcedSettleMs = 5;
constexpr uint16_t kLongCableMetres = 50;
constexpr uint32_t kIdleErrorReads = 20;
constexpr uint32_t kIdleErrorReadsInDoubt = 100;
constexpr uint32_t kIdleErrorPauseUs = 1'000;
constexpr uint32_t kHarmlessIdleErrors = 5;

constexpr uint32_t kHighestReading = 126;
constexpr uint32_t kSumOfShortCable = 200;
constexpr uint16_t kLengthTolerance = 10;

struct PHY_WRITE {
    uint16_t Offset;
    uint16_t Value;
};

// clang-format off
constexpr PHY_WRITE kFirstRevisionScript[] = {
    {0x1F95, 0x0001},
    {0x1F71, 0xBD21},
    {0x1F79, 0x0018},
    {0x1F30, 0x1600},
    {0x1F31, 0x0014},
    {0x1F32, 0x161C},
    {0x1F94, 0x0003},
    {0x1F96, 0x003F},
    {0x2010, 0x0008},
};
constexpr PHY_WRITE kSecondRevisionScript = {0x1F73, 0x0099};

constexpr struct {
    uint32_t LastReading;
    uint16_t Metres;
} kCableLengths[] = {
    {16, 5},
    {23, 10},
    {28, 20},
    {35, 25},
    {39, 30},
    {48, 40},
    {55, 50},
    {64, 60},
    {70, 70},
    {76, 80},
    {85, 90},
    {99, 100},
    {117, 110},
    {127, 120},
};
// clang-format on

void Send(dovra_hw* hw, PHY_WRITE write) {
    (void)hw->phy.ops.write_reg(hw, write.Offset, write.Value);
}

// Fuses that could not be read stay in force.
void TrimFuses(dovra_hw* hw) {
    uint16_t fuses = 0;
    if (hw->phy.ops.read_reg(hw, SPARE_FUSES, &fuses) != DOVRA_SUCCESS) return;
    if (GetBits(fuses, SPARE_FUSES_TRIMMED)) return;
    if (hw->phy.ops.read_reg(hw, FUSES, &fuses) != DOVRA_SUCCESS) return;
    const uint32_t coarse = GetBits(fuses, FUSES_COARSE);
    const uint32_t fine = GetBits(fuses, FUSES_FINE);
    if (coarse > kCoarseThreshold) {
        fuses = PutBits(PutBits(fuses, FUSES_COARSE, coarse - 1), FUSES_FINE, fine - 1);
    } else if (coarse == kCoarseThreshold) {
        fuses = PutBits(fuses, FUSES_FINE, fine - kFineStepsAtThreshold);
    }
    Send(hw, {FUSES_REPLACEMENT, PutBits(fuses, FUSES_UNUSED, 0)});
    Send(hw, {FUSES_BYPASS, FUSES_BYPASS_ON});
}

bool HasFirstOvq(const dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    if (hw->phy.type == dovra_phy_ovq) return true;
    dovra_trace("Supported only on OVQ (Rev 1) PHY.", function);
    return false;
}

dovra_status SetGain(dovra_hw* hw, uint32_t gain) {
    for (uint32_t reg : DSP) {
        const dovra_status status = dovra_update_phy_reg(hw, reg, {{DSP_GAIN, gain}});
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

dovra_status SilenceAndForce(dovra_hw* hw) {
    const dovra_status status = hw->phy.ops.write_reg(hw, TRANSMITTER, TRANSMITTER_OFF);
    if (status != DOVRA_SUCCESS) return status;
    VekDelayMilliseconds(kSettleMs);
    return hw->phy.ops.write_reg(hw, DOVRA_MII_CONTROL, CONTROL_FORCE_1000);
}

// Without a link the DSP takes changes only while the PHY is forced to 1000 Mb/s, which the partner
// must not see. Both are undone whatever fails, or the port would never have a link again.
template <typename Change>
dovra_status WhileForced(dovra_hw* hw, Change change) {
    const dovra_phy_ops& ops = hw->phy.ops;
    uint16_t transmitter = 0;
    dovra_status status = ops.read_reg(hw, TRANSMITTER, &transmitter);
    if (status != DOVRA_SUCCESS) return status;
    status = SilenceAndForce(hw);
    if (status == DOVRA_SUCCESS) status = change();

    const dovra_status negotiating = ops.write_reg(hw, DOVRA_MII_CONTROL, CONTROL_NEGOTIATE_ANEW);
    VekDelayMilliseconds(kSettleMs);
    const dovra_status restored = ops.write_reg(hw, TRANSMITTER, transmitter);
    if (status != DOVRA_SUCCESS) return status;
    return negotiating != DOVRA_SUCCESS ? negotiating : restored;
}

dovra_status UndoTuning(dovra_hw* hw) {
    dovra_dev_spec_K301& spec = hw->dev_spec.K301;
    if (spec.dsp_state == DOVRA_DSP_ACTIVE) {
        const dovra_status status = WhileForced(hw, [&] { return SetGain(hw, DSP_GAIN_USUAL); });
        if (status != DOVRA_SUCCESS) return status;
        spec.dsp_state = DOVRA_DSP_ENABLED;
    }
    if (spec.ffe_state != DOVRA_FFE_ACTIVE) return DOVRA_SUCCESS;
    const dovra_status status =
        WhileForced(hw, [&] { return hw->phy.ops.write_reg(hw, FFE, FFE_USUAL); });
    if (status == DOVRA_SUCCESS) spec.ffe_state = DOVRA_FFE_ENABLED;
    return status;
}

dovra_status TuneForLongCable(dovra_hw* hw) {
    if (hw->dev_spec.K301.dsp_state != DOVRA_DSP_ENABLED) return DOVRA_SUCCESS;
    const dovra_status status = SetGain(hw, DSP_GAIN_LONG_CABLE);
    if (status == DOVRA_SUCCESS) hw->dev_spec.K301.dsp_state = DOVRA_DSP_ACTIVE;
    return status;
}

// Stops counting as soon as there are too many.
dovra_status CountIdleErrors(dovra_hw* hw, uint32_t* errors) {
    uint16_t value = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_STATUS, &value);
    if (status != DOVRA_SUCCESS) return status;
    for (uint32_t read = 0; read < (*errors == 0 ? kIdleErrorReads : kIdleErrorReadsInDoubt);
         ++read) {
        VekDelayMicroseconds(kIdleErrorPauseUs);
        status = hw->phy.ops.read_reg(hw, DOVRA_MII_GIGABIT_STATUS, &value);
        if (status != DOVRA_SUCCESS) return status;
        *errors += GetBits(value, GIGABIT_STATUS_IDLE_ERRORS);
        if (*errors > kHarmlessIdleErrors) break;
    }
    return DOVRA_SUCCESS;
}

dovra_status TuneForShortCable(dovra_hw* hw) {
    if (hw->dev_spec.K301.ffe_state != DOVRA_FFE_ENABLED) return DOVRA_SUCCESS;
    uint32_t errors = 0;
    dovra_status status = CountIdleErrors(hw, &errors);
    if (status != DOVRA_SUCCESS || errors <= kHarmlessIdleErrors) return status;
    status = hw->phy.ops.write_reg(hw, FFE, FFE_SHORT_CABLE);
    if (status == DOVRA_SUCCESS) hw->dev_spec.K301.ffe_state = DOVRA_FFE_ACTIVE;
    return status;
}

}  // namespace

dovra_status dovra_phy_init_script_K301(dovra_hw* hw) {
    VekTraceEntry();
    if (!hw->dev_spec.K301.phy_init_script) return DOVRA_SUCCESS;
    VekDelayMilliseconds(kSettleMs);
    uint16_t transmitter = 0;
    const dovra_status status = hw->phy.ops.read_reg(hw, TRANSMITTER, &transmitter);
    Send(hw, {TRANSMITTER, TRANSMITTER_OFF});
    VekDelayMilliseconds(kSettleMs);
    Send(hw, {DOVRA_MII_CONTROL, CONTROL_FORCE_1000});
    VekDelayMilliseconds(kForcedSettleMs);

    if (dovra_is_first_revision_K301(hw)) {
        for (PHY_WRITE write : kFirstRevisionScript) Send(hw, write);
    } else {
        Send(hw, kSecondRevisionScript);
    }

    Send(hw, {DOVRA_MII_CONTROL, CONTROL_NEGOTIATE_ANEW});
    VekDelayMilliseconds(kSettleMs);
    Send(hw, {TRANSMITTER, transmitter});
    if (hw->mac.type == dovra_K307) TrimFuses(hw);
    return status;
}

void dovra_init_script_state_K301(dovra_hw* hw, bool state) {
    VekTraceEntry();
    if (hw->phy.type != dovra_phy_ovq) return dovra_trace("Initialization script not necessary.");
    hw->dev_spec.K301.phy_init_script = state;
}

void dovra_get_ffe_config_K301(dovra_hw* hw, uint32_t* state) {
    VekTraceEntry();
    if (HasFirstOvq(hw)) *state = hw->dev_spec.K301.ffe_state;
}

void dovra_set_ffe_config_K301(dovra_hw* hw, uint32_t state) {
    VekTraceEntry();
    if (HasFirstOvq(hw)) hw->dev_spec.K301.ffe_state = state;
}

void dovra_get_dsp_config_K301(dovra_hw* hw, uint32_t* state) {
    VekTraceEntry();
    if (HasFirstOvq(hw)) *state = hw->dev_spec.K301.dsp_state;
}

void dovra_set_dsp_config_K301(dovra_hw* hw, uint32_t state) {
    VekTraceEntry();
    if (HasFirstOvq(hw)) hw->dev_spec.K301.dsp_state = state;
}

dovra_status dovra_config_dsp_after_link_change_K301(dovra_hw* hw, bool link_up) {
    VekTraceEntry();
    if (!link_up) return UndoTuning(hw);
    uint16_t speed = 0;
    uint16_t duplex = 0;
    dovra_status status = hw->mac.ops.get_link_up_info(hw, &speed, &duplex);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "Error getting link speed and duplex");
    if (speed != 1000) return DOVRA_SUCCESS;
    status = hw->phy.ops.get_cable_length(hw);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.cable_length_min >= kLongCableMetres ? TuneForLongCable(hw)
                                                        : TuneForShortCable(hw);
}

dovra_status dovra_get_cable_length_ovq_K301(dovra_hw* hw) {
    VekTraceEntry();
    dovra_phy_info& phy = hw->phy;
    uint32_t sum = 0;
    uint32_t smallest = kHighestReading;
    for (uint32_t reg : READINGS) {
        uint16_t value = 0;
        const dovra_status status = phy.ops.read_reg(hw, reg, &value);
        if (status != DOVRA_SUCCESS) return status;
        const uint32_t reading = GetBits(value, READING);
        if (reading == 0 || reading > kHighestReading) return DOVRA_FAIL_PHY;
        sum += reading;
        smallest = std::min(smallest, reading);
    }
    const uint32_t average = sum < kSumOfShortCable ? (sum - smallest) / 3 : sum / 4;
    const uint16_t metres = std::ranges::find_if(kCableLengths, [&](const auto& row) {
                                return average <= row.LastReading;
                            })->Metres;
    phy.cable_length_min = metres > kLengthTolerance ? metres - kLengthTolerance : 0;
    phy.cable_length_max = metres + kLengthTolerance;
    phy.cable_length = (phy.cable_length_min + phy.cable_length_max) / 2;
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_d3_lplu_state_K301(dovra_hw* hw, bool active) {
    VekTraceEntry();
    if (dovra_is_first_revision_K301(hw)) return dovra_set_d3_lplu_state_generic(hw, active);
    uint16_t options = 0;
    dovra_status status = hw->phy.ops.read_reg(hw, K301_PHY_OPTIONS, &options);
    if (status != DOVRA_SUCCESS || (active && !dovra_advertisement_allows_lplu(hw))) return status;
    status = hw->phy.ops.write_reg(hw, K301_PHY_OPTIONS,
                                   PutBits(options, K301_PHY_OPTIONS_LPLU, active));
    if (status != DOVRA_SUCCESS) return status;
    return dovra_fit_smart_speed_to_lplu(hw, active);
}
