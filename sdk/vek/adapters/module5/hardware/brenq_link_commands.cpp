#include "module5/hardware/brenq_link_commands.h"

#include <cstring>

#include "module5/hardware/brenq_osdep.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr brenq_aq_field kCapabilityOptions = AqDword(16);
constexpr BIT_FIELD kQualifiedModules = Bits(0, 0);
constexpr BIT_FIELD kReportInitial = Bits(1, 1);

// The same in the MAC's configuration and in the link information.
constexpr BIT_FIELD kPacing = Bits(6, 3);
constexpr BIT_FIELD kCrcEnabled = Bits(2, 2);

constexpr brenq_aq_field kMacMaxFrameSize = AqWord(16);
constexpr brenq_aq_field kMacOptions = AqByte(18);
constexpr brenq_aq_field kEventMask = AqWord(24);
constexpr brenq_aq_field kPhyDebugFlags = AqByte(16);

constexpr brenq_aq_field kLinkEvents = AqWord(16);
constexpr uint16_t kEventsOn = 3;  // in the answer either bit means on
constexpr uint16_t kEventsOff = 2;
constexpr brenq_aq_field kLinkPhyType = AqByte(18);
constexpr brenq_aq_field kLinkSpeed = AqByte(19);
constexpr brenq_aq_field kLinkFlags = AqByte(20);
constexpr brenq_aq_field kLinkAutonegotiation = AqByte(21);
constexpr brenq_aq_field kLinkExtendedInfo = AqByte(22);
constexpr brenq_aq_field kLinkLoopback = AqByte(23);
constexpr brenq_aq_field kLinkMaxFrameSize = AqWord(24);
constexpr brenq_aq_field kLinkMacOptions = AqByte(26);

constexpr uint32_t kSimulatedPhyType = 0x12;
constexpr uint8_t kSimulatedAutonegotiation = 0x80;

// A firmware before 4.40 has another number for this PHY type.
constexpr uint32_t kRenumberedPhyType = 0x16;
constexpr uint32_t kItsOldNumber = 0x0E;

constexpr uint32_t kRefreshRetryMs = 1000;

struct media_range {
    uint32_t first_phy_type;
    uint32_t last_phy_type;
    brenq_media_type media;
};

constexpr media_range kMedia[] = {
    {1, 4, BRENQ_MEDIA_BACKPLANE},       {10, 13, BRENQ_MEDIA_DIRECT_ATTACH},
    {17, 19, BRENQ_MEDIA_COPPER},        {20, 21, BRENQ_MEDIA_FIBER},
    {22, 24, BRENQ_MEDIA_DIRECT_ATTACH}, {25, 28, BRENQ_MEDIA_FIBER},
    {30, 30, BRENQ_MEDIA_BACKPLANE},
};

bool has_old_phy_numbers(const brenq_adminq_info& aq) {
    return aq.firmware_major < 4 || (aq.firmware_major == 4 && aq.firmware_minor < 40);
}

brenq_flow_control flow_control_of(uint8_t autonegotiation) {
    const bool transmit = (autonegotiation & BRENQ_LINK_PAUSE_TRANSMIT) != 0;
    const bool receive = (autonegotiation & BRENQ_LINK_PAUSE_RECEIVE) != 0;
    if (transmit) return receive ? BRENQ_FLOW_CONTROL_BOTH : BRENQ_FLOW_CONTROL_TRANSMIT;
    return receive ? BRENQ_FLOW_CONTROL_RECEIVE : BRENQ_FLOW_CONTROL_NONE;
}

uint8_t pause_abilities_of(brenq_flow_control mode) {
    switch (mode) {
        case BRENQ_FLOW_CONTROL_NONE:
            break;
        case BRENQ_FLOW_CONTROL_RECEIVE:
            return BRENQ_PHY_PAUSE_RECEIVE;
        case BRENQ_FLOW_CONTROL_TRANSMIT:
            return BRENQ_PHY_PAUSE_TRANSMIT;
        case BRENQ_FLOW_CONTROL_BOTH:
            return BRENQ_PHY_PAUSE_RECEIVE | BRENQ_PHY_PAUSE_TRANSMIT;
    }
    return 0;
}

void store_simulated_link(brenq_hw* hw) {
    hw->link.current.phy_type = kSimulatedPhyType;
    hw->link.current.link_speed = BRENQ_LINK_SPEED_1G;
    hw->link.current.autonegotiation = kSimulatedAutonegotiation;
    hw->link.media_type = brenq_media_type_from_phy_type(hw);
}

void store_link(brenq_hw* hw, const brenq_aq_desc& answer) {
    hw->link.previous = hw->link.current;
    brenq_link_info& link = hw->link.current;
    link.phy_type = brenq_aq_get(answer, kLinkPhyType);
    link.link_speed = brenq_aq_get(answer, kLinkSpeed);
    link.link_flags = brenq_aq_get(answer, kLinkFlags);
    link.autonegotiation = brenq_aq_get(answer, kLinkAutonegotiation);
    link.extended_info = brenq_aq_get(answer, kLinkExtendedInfo);
    link.loopback = brenq_aq_get(answer, kLinkLoopback);
    link.max_frame_size = brenq_aq_get(answer, kLinkMaxFrameSize);
    const uint8_t mac_options = brenq_aq_get(answer, kLinkMacOptions);
    link.pacing = PutBits(0u, kPacing, GetBits(mac_options, kPacing));
    link.crc_enabled = GetBits(mac_options, kCrcEnabled) != 0;
    link.link_events_enabled = (brenq_aq_get(answer, kLinkEvents) & kEventsOn) != 0;

    hw->link.current_flow_control = flow_control_of(link.autonegotiation);
    hw->link.media_type = brenq_media_type_from_phy_type(hw);  // of the number as reported
    if (link.phy_type == kItsOldNumber && has_old_phy_numbers(hw->aq)) {
        link.phy_type = kRenumberedPhyType;
    }
}

void trace_link(const brenq_link_state& state, const char* caller) {
    const brenq_link_info& link = state.current;
    const struct {
        const char* name;
        uint32_t value;
    } lines[] = {
        {"phy_type", link.phy_type},        {"media_type", state.media_type},
        {"link_speed", link.link_speed},    {"link_info", link.link_flags},
        {"an_info", link.autonegotiation},  {"ext_info", link.extended_info},
        {"loopback", link.loopback},        {"lse_enable", link.link_events_enabled},
        {"max_frame", link.max_frame_size}, {"pacing", link.pacing},
    };
    for (const auto& line : lines) brenq_trace("%s: %s = 0x%x\n", caller, line.name, line.value);
}

brenq_status write_pause_abilities(brenq_hw* hw, const brenq_phy_capabilities& capabilities,
                                   bool update_link) {
    brenq_phy_config config = brenq_phy_config_from_capabilities(capabilities);
    config.abilities &= ~pause_abilities_of(BRENQ_FLOW_CONTROL_BOTH);
    config.abilities |= pause_abilities_of(hw->link.requested_flow_control);
    if (config.abilities == capabilities.abilities) return BRENQ_SUCCESS;
    if (update_link) config.abilities |= BRENQ_PHY_UPDATE_LINK;
    return brenq_aq_set_link_settings(hw, &config);
}

}  // namespace

brenq_phy_config brenq_phy_config_from_capabilities(const brenq_phy_capabilities& capabilities) {
    return {
        .phy_types = capabilities.phy_types,
        .link_speeds = capabilities.link_speeds,
        .abilities = capabilities.abilities,
        .eee_capability = capabilities.eee_capability,
        .eee_value = capabilities.eee_value,
        .low_power = capabilities.low_power,
        .extended_phy_types = capabilities.extended_phy_types,
        .reserved = {},
    };
}

brenq_status brenq_aq_get_phy_capabilities(brenq_hw* hw, bool qualified_modules,
                                           bool report_initial,
                                           brenq_phy_capabilities* capabilities,
                                           const brenq_aq_cmd_details* details) {
    if (capabilities == nullptr) return BRENQ_BAD_PARAMETER;
    const uint32_t options =
        PutBits(PutBits(0u, kQualifiedModules, qualified_modules), kReportInitial, report_initial);
    brenq_aq_desc desc =
        brenq_aq_build(BRENQ_AQ_GET_PHY_CAPABILITIES, {{kCapabilityOptions, options}});
    const brenq_status status = brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, capabilities,
                                                     sizeof *capabilities, details);
    if (report_initial) {
        hw->link.phy_types =
            uint64_t{capabilities->extended_phy_types} << 32 | capabilities->phy_types;
    }
    return hw->aq.last_send_retval == BRENQ_AQ_RETVAL_PHY_NOT_READY ? BRENQ_PHY_ASK_AGAIN : status;
}

brenq_status brenq_aq_set_link_settings(brenq_hw* hw, const brenq_phy_config* config,
                                        const brenq_aq_cmd_details* details) {
    if (config == nullptr) return BRENQ_BAD_PARAMETER;
    if (hw->simulated_link) return BRENQ_SUCCESS;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_SET_LINK_SETTINGS);
    brenq_aq_put_bytes(&desc, config, sizeof *config);
    return brenq_aq_send(hw, &desc, details);
}

brenq_status brenq_aq_set_mac_config(brenq_hw* hw, uint16_t max_frame_size, bool crc,
                                     uint16_t pacing, const brenq_aq_cmd_details* details) {
    if (max_frame_size == 0) return BRENQ_BAD_PARAMETER;
    const uint32_t options = PutBits(PutBits(0u, kPacing, pacing), kCrcEnabled, crc);
    return brenq_aq_execute(hw, BRENQ_AQ_SET_MAC_CONFIG,
                            {{kMacMaxFrameSize, max_frame_size}, {kMacOptions, options}}, details);
}

brenq_status brenq_aq_set_link_event_mask(brenq_hw* hw, uint16_t mask,
                                          const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_SET_LINK_EVENT_MASK, {{kEventMask, mask}}, details);
}

brenq_status brenq_aq_set_phy_debug(brenq_hw* hw, uint8_t flags,
                                    const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_SET_PHY_DEBUG, {{kPhyDebugFlags, flags}}, details);
}

brenq_status brenq_aq_get_link_info(brenq_hw* hw, bool enable_events, brenq_link_info* info,
                                    const brenq_aq_cmd_details* details) {
    if (hw->simulated_link) {
        store_simulated_link(hw);
        return BRENQ_SUCCESS;
    }
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_GET_LINK_INFO,
                                        {{kLinkEvents, enable_events ? kEventsOn : kEventsOff}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status != BRENQ_SUCCESS) return status;

    store_link(hw, desc);
    trace_link(hw->link, __func__);
    if (info != nullptr) *info = hw->link.current;
    hw->link.refresh = false;
    return BRENQ_SUCCESS;
}

brenq_status brenq_update_link_info(brenq_hw* hw) {
    brenq_status status = brenq_aq_get_link_info(hw, true, nullptr);
    brenq_link_info& link = hw->link.current;
    if (status != BRENQ_SUCCESS || (link.link_flags & BRENQ_LINK_MEDIA_PRESENT) == 0) return status;

    brenq_phy_capabilities capabilities{};
    status = brenq_aq_get_phy_capabilities(hw, false, false, &capabilities);
    if (status != BRENQ_SUCCESS) return status;
    std::memcpy(link.module_type, capabilities.module_type, sizeof link.module_type);
    return BRENQ_SUCCESS;
}

brenq_status brenq_get_link_status(brenq_hw* hw, bool* link_up) {
    const brenq_status status = hw->link.refresh ? brenq_update_link_info(hw) : BRENQ_SUCCESS;
    if (status != BRENQ_SUCCESS) brenq_trace("get link failed: status %d\n", status);
    *link_up = (hw->link.current.link_flags & BRENQ_LINK_UP) != 0;
    return status;
}

uint32_t brenq_get_link_speed(brenq_hw* hw) {
    if (hw->link.refresh && brenq_aq_get_link_info(hw, true, nullptr) != BRENQ_SUCCESS) return 0;
    return hw->link.current.link_speed;
}

brenq_media_type brenq_media_type_from_phy_type(const brenq_hw* hw) {
    const uint32_t phy_type = hw->link.current.phy_type;
    for (const media_range& range : kMedia) {
        if (phy_type >= range.first_phy_type && phy_type <= range.last_phy_type) return range.media;
    }
    return BRENQ_MEDIA_UNKNOWN;
}

brenq_status brenq_set_flow_control(brenq_hw* hw, uint8_t* failures, bool update_link) {
    *failures = 0;
    brenq_phy_capabilities capabilities{};
    brenq_status status = brenq_aq_get_phy_capabilities(hw, false, false, &capabilities);
    if (status != BRENQ_SUCCESS) {
        *failures |= BRENQ_FLOW_CONTROL_READ_FAILED;
        return status;
    }
    if (write_pause_abilities(hw, capabilities, update_link) != BRENQ_SUCCESS) {
        *failures |= BRENQ_FLOW_CONTROL_WRITE_FAILED;
    }
    if (brenq_update_link_info(hw) == BRENQ_SUCCESS) return BRENQ_SUCCESS;

    VekDelayMilliseconds(kRefreshRetryMs);  // the link may still be restarting
    status = brenq_update_link_info(hw);
    if (status != BRENQ_SUCCESS) *failures |= BRENQ_FLOW_CONTROL_REFRESH_FAILED;
    return status;
}
