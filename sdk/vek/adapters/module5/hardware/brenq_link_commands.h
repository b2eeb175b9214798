// The link and the PHY, both of which the firmware owns. What it last said is kept in hw->link.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_adminq.h"

constexpr uint8_t BRENQ_LINK_SPEED_100M = 0x02;
constexpr uint8_t BRENQ_LINK_SPEED_1G = 0x04;
constexpr uint8_t BRENQ_LINK_SPEED_10G = 0x08;
constexpr uint8_t BRENQ_LINK_SPEED_40G = 0x10;
constexpr uint8_t BRENQ_LINK_SPEED_20G = 0x20;
constexpr uint8_t BRENQ_LINK_SPEED_25G = 0x40;

// In brenq_link_info::link_flags.
constexpr uint8_t BRENQ_LINK_UP = 0x01;
constexpr uint8_t BRENQ_LINK_MEDIA_PRESENT = 0x40;

// In brenq_link_info::autonegotiation.
constexpr uint8_t BRENQ_LINK_PAUSE_TRANSMIT = 0x20;
constexpr uint8_t BRENQ_LINK_PAUSE_RECEIVE = 0x40;

// In brenq_phy_config::abilities.
constexpr uint8_t BRENQ_PHY_PAUSE_TRANSMIT = 0x01;
constexpr uint8_t BRENQ_PHY_PAUSE_RECEIVE = 0x02;
constexpr uint8_t BRENQ_PHY_LINK_ENABLED = 0x08;
constexpr uint8_t BRENQ_PHY_AUTONEGOTIATION = 0x10;
constexpr uint8_t BRENQ_PHY_UPDATE_LINK = 0x20;  // apply the settings at once

struct brenq_phy_config {
    uint32_t phy_types;  // one bit a PHY type
    uint8_t link_speeds;
    uint8_t abilities;
    uint16_t eee_capability;
    uint32_t eee_value;
    uint8_t low_power;
    uint8_t extended_phy_types;  // those of 25 Gb/s
    uint8_t reserved[2];
};
static_assert(sizeof(brenq_phy_config) == 16);

struct brenq_phy_capabilities {
    uint32_t phy_types;
    uint8_t link_speeds;
    uint8_t abilities;
    uint16_t eee_capability;
    uint32_t eee_value;
    uint8_t low_power;
    uint8_t extended_phy_types;
    uint8_t reserved1[6];
    uint8_t module_type[3];
    uint8_t reserved2[513];
};
static_assert(sizeof(brenq_phy_capabilities) == 536);

// The settings that would leave the PHY as these capabilities describe it.
brenq_phy_config brenq_phy_config_from_capabilities(const brenq_phy_capabilities& capabilities);

// BRENQ_PHY_ASK_AGAIN while the firmware cannot tell yet. `report_initial` asks for all that the
// PHY can do, in place of what is set, and stores the buffer's PHY types in hw->link, whatever the
// result.
brenq_status brenq_aq_get_phy_capabilities(brenq_hw* hw, bool qualified_modules,
                                           bool report_initial,
                                           brenq_phy_capabilities* capabilities,
                                           const brenq_aq_cmd_details* details = nullptr);
// A simulated link takes any settings, without a command.
brenq_status brenq_aq_set_link_settings(brenq_hw* hw, const brenq_phy_config* config,
                                        const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_mac_config(brenq_hw* hw, uint16_t max_frame_size, bool crc,
                                     uint16_t pacing,
                                     const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_link_event_mask(brenq_hw* hw, uint16_t mask,
                                          const brenq_aq_cmd_details* details = nullptr);
brenq_status brenq_aq_set_phy_debug(brenq_hw* hw, uint8_t flags,
                                    const brenq_aq_cmd_details* details = nullptr);

// Refreshes hw->link, which a failure leaves alone, and copies it to *info (may be null).
// A simulated link gets fixed values in hw->link, without a command, and *info is not written.
brenq_status brenq_aq_get_link_info(brenq_hw* hw, bool enable_events, brenq_link_info* info,
                                    const brenq_aq_cmd_details* details = nullptr);
// The same with events enabled, and the module type too where media are present.
brenq_status brenq_update_link_info(brenq_hw* hw);
// These two ask the firmware only while hw->link.refresh is set. After a failure *link_up is the
// last state known, and the speed is 0.
brenq_status brenq_get_link_status(brenq_hw* hw, bool* link_up);
uint32_t brenq_get_link_speed(brenq_hw* hw);

// Of the PHY type in hw->link.current.
brenq_media_type brenq_media_type_from_phy_type(const brenq_hw* hw);

constexpr uint8_t BRENQ_FLOW_CONTROL_READ_FAILED = 0x01;
constexpr uint8_t BRENQ_FLOW_CONTROL_WRITE_FAILED = 0x02;
constexpr uint8_t BRENQ_FLOW_CONTROL_REFRESH_FAILED = 0x04;

// Gives the PHY hw->link.requested_flow_control. The result is that of the last step made; only
// *failures tells whether an earlier one failed.
brenq_status brenq_set_flow_control(brenq_hw* hw, uint8_t* failures, bool update_link);
