// The tuning of the first ovq PHY. With another PHY the accessors only trace a message.
#pragma once
#include <cstdint>

#include "module0/hardware/dovra_hw.h"
#include "vek/registers.h"

// The gain on long cables.
constexpr uint32_t DOVRA_DSP_DISABLED = 0;
constexpr uint32_t DOVRA_DSP_ENABLED = 1;
constexpr uint32_t DOVRA_DSP_ACTIVE = 2;

// The feed-forward equaliser, for short cables with idle errors.
constexpr uint32_t DOVRA_FFE_ENABLED = 0;
constexpr uint32_t DOVRA_FFE_ACTIVE = 1;

constexpr uint32_t K301_PHY_EXPANSION = 6;
constexpr BIT_FIELD K301_PHY_EXPANSION_DETECTION_FAULT = Bits(4, 4);
constexpr BIT_FIELD K301_PHY_EXPANSION_PARTNER_NEGOTIATES = Bits(0, 0);

constexpr uint32_t K301_PHY_OPTIONS = 20;
constexpr BIT_FIELD K301_PHY_OPTIONS_SMART_POWER_DOWN = Bits(5, 5);
constexpr BIT_FIELD K301_PHY_OPTIONS_LPLU = Bits(4, 4);  // second revisions

inline bool dovra_is_first_revision_K301(const dovra_hw* hw) {
    return hw->mac.type == dovra_K301 || hw->mac.type == dovra_K307;
}

// Runs only when switched on. Passes over every failure, and reports that of its first read.
dovra_status dovra_phy_init_script_K301(dovra_hw* hw);
void dovra_init_script_state_K301(dovra_hw* hw, bool state);

void dovra_get_ffe_config_K301(dovra_hw* hw, uint32_t* state);
void dovra_set_ffe_config_K301(dovra_hw* hw, uint32_t state);
void dovra_get_dsp_config_K301(dovra_hw* hw, uint32_t* state);
void dovra_set_dsp_config_K301(dovra_hw* hw, uint32_t state);
// A state changes only when its registers have. After a failure the PHY negotiates again.
dovra_status dovra_config_dsp_after_link_change_K301(dovra_hw* hw, bool link_up);

dovra_status dovra_get_cable_length_ovq_K301(dovra_hw* hw);
dovra_status dovra_set_d3_lplu_state_K301(dovra_hw* hw, bool active);
