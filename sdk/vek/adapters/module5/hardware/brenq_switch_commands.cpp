/*
 * Builds admin queue commands for the adapter's internal switch: VSIs, VEBs, promiscuous modes,
 * and MAC/VLAN, ethertype and cloud filters. A command is a descriptor filled by named positions;
 * after the send the answer is read from the same descriptor, so results must be fetched after it
 * and not before. Larger data travels in a buffer beside the descriptor, and some functions change
 * the caller's array before sending it. The filter sizes at the end go to a register instead, and
 * are checked against the filter memory first.
 */
#include "module5/hardware/brenq_switch_commands.h"

#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr brenq_aq_field kSeid = AqWord(16);
constexpr brenq_aq_field kUplinkSeid = AqWord(16);
constexpr BIT_FIELD kValid = Bits(15, 15);  // of a SEID or VLAN ID that may be left out

// Request and answer share positions: 18 holds the connection when a VSI is added and the VSI
// number in the answer.
constexpr brenq_aq_field kVsiConnection = AqByte(18);
constexpr brenq_aq_field kVsiVfNumber = AqByte(20);
constexpr brenq_aq_field kVsiFlags = AqWord(22);
constexpr brenq_aq_field kVsiNumber = AqWord(18);
constexpr brenq_aq_field kVsiSecondResult = AqWord(20);
constexpr brenq_aq_field kVsiThirdResult = AqWord(22);

constexpr brenq_aq_field kVebDownlinkSeid = AqWord(18);
constexpr brenq_aq_field kVebFlags = AqWord(20);
constexpr uint16_t kVebFloating = 0x01;
constexpr uint16_t kVebDefaultPort = 0x02;
constexpr uint16_t kVebDataPort = 0x04;
constexpr uint16_t kVebWithoutStatistics = 0x10;
constexpr brenq_aq_field kVebTrafficClasses = AqByte(22);
constexpr brenq_aq_field kNewVebSeid = AqWord(24);
// Position 20 is left out because the answer has the flags there.
constexpr brenq_aq_field kVebResults[] = {AqWord(18), AqWord(22), AqWord(24), AqWord(26)};

constexpr brenq_aq_field kFilterCount = AqWord(16);
constexpr brenq_aq_field kFilterSeid = AqWord(18);
constexpr BIT_FIELD kCloudFilterType = Bits(12, 9);
constexpr uint16_t kCloudTypeWithShortKey = 2;

constexpr brenq_aq_field kPromiscuousModes = AqWord(16);
constexpr brenq_aq_field kPromiscuousChanged = AqWord(18);
constexpr brenq_aq_field kPromiscuousSeid = AqWord(20);
constexpr brenq_aq_field kPromiscuousVlan = AqWord(22);
constexpr uint16_t kUnicast = 0x0001;
constexpr uint16_t kMulticast = 0x0002;
constexpr uint16_t kBroadcast = 0x0004;
constexpr uint16_t kMode08 = 0x0008;
constexpr uint16_t kMode10 = 0x0010;
constexpr uint16_t kReceiveOnly = 0x8000;
// Has no valid bit, and so differs from VLAN ID 0, which goes out as 0x8000.
constexpr uint16_t kAllVlans = 0;

constexpr brenq_aq_field kEthertype = AqWord(22);
constexpr brenq_aq_field kEthertypeFlags = AqWord(24);
constexpr brenq_aq_field kEthertypeSeid = AqWord(26);
constexpr brenq_aq_field kEthertypeQueue = AqWord(28);
constexpr brenq_aq_field kEthertypeResults[] = {AqWord(16), AqWord(18), AqWord(20), AqWord(22)};
constexpr uint16_t kFlowControlEthertype = 0x8808;
constexpr uint16_t kDropWhenTransmitted = 0x000B;

// The third and fourth sizes are exponents, as brenq_validate_filter_settings shows. Each limit
// fits its field in BRENQ_FILTER_CONTROL; the fourth is the most that its 2 bits hold.
constexpr uint32_t kLargestFirstSize = 10;
constexpr uint32_t kLargestSecondSize = 9;
constexpr uint32_t kLargestThirdSize = 5;
constexpr uint32_t kLargestFourthSize = 3;

bool has_valid_sizes(const brenq_filter_settings& settings) {
    return settings.first_size <= kLargestFirstSize && settings.second_size <= kLargestSecondSize &&
           settings.third_size <= kLargestThirdSize && settings.fourth_size <= kLargestFourthSize;
}

// The properties lie inside the context and serve both ways: they are sent for add and update and
// filled in for get.
brenq_status send_vsi_properties(brenq_hw* hw, brenq_aq_desc* desc, brenq_aq_direction direction,
                                 brenq_vsi_context* context, const brenq_aq_cmd_details* details) {
    return brenq_aq_send_buffer(hw, desc, direction, &context->properties,
                                sizeof context->properties, details);
}

void take_vsi_results(const brenq_aq_desc& desc, brenq_vsi_context* context) {
    context->second_result = brenq_aq_get(desc, kVsiSecondResult);
    context->third_result = brenq_aq_get(desc, kVsiThirdResult);
}

// The descriptor is taken by value because the answer is written over it. The SEID, the number and
// the results enter the context only after success, so the context of an added VSI can go straight
// to the get and update functions.
brenq_status send_and_identify_vsi(brenq_hw* hw, brenq_aq_desc desc, brenq_aq_direction direction,
                                   brenq_vsi_context* context,
                                   const brenq_aq_cmd_details* details) {
    const brenq_status status = send_vsi_properties(hw, &desc, direction, context, details);
    if (status != BRENQ_SUCCESS) return status;
    context->seid = brenq_aq_get(desc, kSeid);
    context->vsi_number = brenq_aq_get(desc, kVsiNumber);
    take_vsi_results(desc, context);
    return BRENQ_SUCCESS;
}

// The SEID goes out with its valid bit, so 0x0123 becomes 0x8123.
brenq_status send_mac_vlan_filters(brenq_hw* hw, uint16_t opcode, uint16_t vsi_seid,
                                   brenq_mac_vlan_element* elements, uint16_t count,
                                   const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(
        opcode, {{kFilterCount, count}, {kFilterSeid, PutBits(vsi_seid, kValid, 1)}});
    return brenq_aq_send_buffer(hw, &desc, BRENQ_TO_FIRMWARE, elements, count * sizeof *elements,
                                details);
}

// These commands never carry the flag of a large buffer.
brenq_status send_cloud_filters(brenq_hw* hw, uint16_t opcode, uint16_t vsi_seid,
                                brenq_cloud_filter_element* elements, uint8_t count) {
    // Changes keys in the caller's array. An array that is sent again, even to remove the same
    // filters, needs its keys set anew, or they move up by another byte.
    brenq_fix_cloud_filter_elements(elements, count);
    brenq_aq_desc desc = brenq_aq_build(opcode, {{kFilterCount, count}, {kFilterSeid, vsi_seid}});
    // brenq_send_aq_command takes no direction, so the flag that brenq_aq_send_buffer gets as an
    // argument is set by hand.
    desc.flags |= BRENQ_TO_FIRMWARE;
    return brenq_send_aq_command(hw, &desc, elements, count * sizeof *elements, nullptr);
}

// Of the modes in `changed`, those in `modes` go on and the others off.
brenq_status set_promiscuous(brenq_hw* hw, uint16_t seid, uint16_t changed, uint16_t modes,
                             uint16_t vlan, const brenq_aq_cmd_details* details) {
    return brenq_aq_execute(hw, BRENQ_AQ_SET_PROMISCUOUS,
                            {
                                {kPromiscuousModes, modes},
                                {kPromiscuousChanged, changed},
                                {kPromiscuousSeid, seid},
                                {kPromiscuousVlan, vlan},
                            },
                            details);
}

// Names one mode as changed, so the others stay as they are. Turning multicast off sends 0x0002 as
// changed and 0 as modes.
brenq_status switch_mode(brenq_hw* hw, uint16_t seid, uint16_t mode, bool enable, uint16_t vlan,
                         const brenq_aq_cmd_details* details) {
    return set_promiscuous(hw, seid, mode, enable ? mode : 0, vlan, details);
}

}  // namespace

// The SEID works both ways. Its value goes into the request, or 0 if the pointer is null, and what
// the descriptor holds after the send comes back whatever the status is, so callers check the
// status before using it.
brenq_status brenq_aq_get_switch_config(brenq_hw* hw, void* buffer, uint16_t length, uint16_t* seid,
                                        const brenq_aq_cmd_details* details) {
    const uint16_t first = seid != nullptr ? *seid : 0;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_GET_SWITCH_CONFIG, {{kSeid, first}});
    const brenq_status status =
        brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, buffer, length, details);
    brenq_aq_copy_out(desc, kSeid, seid);
    return status;
}

// SEID 0 is refused before a command is sent.
brenq_status brenq_aq_delete_element(brenq_hw* hw, uint16_t seid,
                                     const brenq_aq_cmd_details* details) {
    if (seid == 0) return BRENQ_BAD_PARAMETER;
    return brenq_aq_execute(hw, BRENQ_AQ_DELETE_ELEMENT, {{kSeid, seid}}, details);
}

// The request carries the uplink's SEID; after success context->seid is that of the new VSI,
// whatever it held before.
brenq_status brenq_aq_add_vsi(brenq_hw* hw, brenq_vsi_context* context,
                              const brenq_aq_cmd_details* details) {
    const brenq_aq_desc desc =
        brenq_aq_build(BRENQ_AQ_ADD_VSI, {
                                             {kUplinkSeid, context->uplink_seid},
                                             {kVsiConnection, context->connection},
                                             {kVsiVfNumber, context->vf_number},
                                             {kVsiFlags, context->flags},
                                         });
    return send_and_identify_vsi(hw, desc, BRENQ_TO_FIRMWARE, context, details);
}

// context->seid must be set by the caller; the answer brings the properties, the number and the
// results.
brenq_status brenq_aq_get_vsi_params(brenq_hw* hw, brenq_vsi_context* context,
                                     const brenq_aq_cmd_details* details) {
    const brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_GET_VSI, {{kSeid, context->seid}});
    return send_and_identify_vsi(hw, desc, BRENQ_FROM_FIRMWARE, context, details);
}

// Unlike add and get, this takes the two results from the descriptor after a failure too, and it
// leaves seid and vsi_number alone.
brenq_status brenq_aq_update_vsi_params(brenq_hw* hw, brenq_vsi_context* context,
                                        const brenq_aq_cmd_details* details) {
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_UPDATE_VSI, {{kSeid, context->seid}});
    const brenq_status status = send_vsi_properties(hw, &desc, BRENQ_TO_FIRMWARE, context, details);
    take_vsi_results(desc, context);
    return status;
}

brenq_status brenq_aq_add_veb(brenq_hw* hw, uint16_t uplink_seid, uint16_t downlink_seid,
                              uint8_t traffic_classes, bool default_port, uint16_t* veb_seid,
                              bool statistics, const brenq_aq_cmd_details* details) {
    // Both SEIDs or neither: without them the VEB floats, and one alone is refused.
    if ((uplink_seid == 0) != (downlink_seid == 0)) return BRENQ_BAD_PARAMETER;
    // One of the two port flags is set, never both. A floating VEB with the data port and no
    // statistics gets 0x04 + 0x01 + 0x10 = 0x15.
    uint16_t flags = default_port ? kVebDefaultPort : kVebDataPort;
    if (uplink_seid == 0) flags |= kVebFloating;
    if (!statistics) flags |= kVebWithoutStatistics;

    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_ADD_VEB, {
                                                              {kUplinkSeid, uplink_seid},
                                                              {kVebDownlinkSeid, downlink_seid},
                                                              {kVebFlags, flags},
                                                              {kVebTrafficClasses, traffic_classes},
                                                          });
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    // After a failure the descriptor holds no new SEID, so the caller's variable is left
    // untouched.
    if (status == BRENQ_SUCCESS) brenq_aq_copy_out(desc, kNewVebSeid, veb_seid);
    return status;
}

// Copies four results and the floating bit out of one answer. None of the outputs is written after
// an error.
brenq_status brenq_aq_get_veb_params(brenq_hw* hw, uint16_t veb_seid, uint16_t* first_result,
                                     bool* floating, uint16_t* second_result,
                                     uint16_t* third_result, uint16_t* fourth_result,
                                     const brenq_aq_cmd_details* details) {
    if (veb_seid == 0) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_GET_VEB, {{kSeid, veb_seid}});
    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status != BRENQ_SUCCESS) return status;
    if (floating != nullptr) *floating = (brenq_aq_get(desc, kVebFlags) & kVebFloating) != 0;
    brenq_aq_copy_out(desc, kVebResults[0], first_result);
    brenq_aq_copy_out(desc, kVebResults[1], second_result);
    brenq_aq_copy_out(desc, kVebResults[2], third_result);
    brenq_aq_copy_out(desc, kVebResults[3], fourth_result);
    return BRENQ_SUCCESS;
}

// Marks multicast addresses in the caller's array before sending. The flag is only ever added, so
// an element reused for a unicast address needs its flags reset. An empty list is an error, not a
// success with nothing to do.
brenq_status brenq_aq_add_mac_vlan_filters(brenq_hw* hw, uint16_t vsi_seid,
                                           brenq_mac_vlan_element* elements, uint16_t count,
                                           const brenq_aq_cmd_details* details) {
    if (hw == nullptr || elements == nullptr || count == 0) return BRENQ_BAD_PARAMETER;
    for (uint32_t i = 0; i < count; ++i) {
        if (brenq_is_multicast(elements[i].address)) elements[i].flags |= BRENQ_MAC_VLAN_MULTICAST;
    }
    return send_mac_vlan_filters(hw, BRENQ_AQ_ADD_MAC_VLAN_FILTERS, vsi_seid, elements, count,
                                 details);
}

// Sends the elements as they are: no multicast flag is added for a removal.
brenq_status brenq_aq_remove_mac_vlan_filters(brenq_hw* hw, uint16_t vsi_seid,
                                              brenq_mac_vlan_element* elements, uint16_t count,
                                              const brenq_aq_cmd_details* details) {
    if (hw == nullptr || elements == nullptr || count == 0) return BRENQ_BAD_PARAMETER;
    return send_mac_vlan_filters(hw, BRENQ_AQ_REMOVE_MAC_VLAN_FILTERS, vsi_seid, elements, count,
                                 details);
}

// From API 1.5 on the receive-only bit is among the changed ones, so it is cleared when not asked
// for. Enabling then sends 0x8001 as changed, with modes 0x8001 for receive_only and 0x0001
// without; disabling sends modes 0. With an older API both are 0x0001, so receive_only makes no
// difference there.
brenq_status brenq_aq_set_vsi_unicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                  const brenq_aq_cmd_details* details,
                                                  bool receive_only) {
    const uint16_t changed = brenq_api_is_at_least(hw, 1, 5) ? kUnicast | kReceiveOnly : kUnicast;
    const uint16_t modes = receive_only ? changed : kUnicast;
    return set_promiscuous(hw, seid, changed, enable ? modes : 0, kAllVlans, details);
}

brenq_status brenq_aq_set_vsi_multicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                    const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kMulticast, enable, kAllVlans, details);
}

// The valid bit ties the change to one VLAN: ID 100 goes out as 0x8064.
brenq_status brenq_aq_set_vsi_vlan_unicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                       uint16_t vlan_id,
                                                       const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kUnicast, enable, PutBits(vlan_id, kValid, 1), details);
}

brenq_status brenq_aq_set_vsi_vlan_multicast_promiscuous(brenq_hw* hw, uint16_t seid, bool enable,
                                                         uint16_t vlan_id,
                                                         const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kMulticast, enable, PutBits(vlan_id, kValid, 1), details);
}

brenq_status brenq_aq_set_vsi_broadcast(brenq_hw* hw, uint16_t seid, bool enable,
                                        const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kBroadcast, enable, kAllVlans, details);
}

brenq_status brenq_aq_set_vsi_promisc_flag_08(brenq_hw* hw, uint16_t seid,
                                              const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kMode08, true, kAllVlans, details);
}

brenq_status brenq_aq_clear_vsi_promisc_flag_08(brenq_hw* hw, uint16_t seid,
                                                const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kMode08, false, kAllVlans, details);
}

brenq_status brenq_aq_set_vsi_promisc_flag_10(brenq_hw* hw, uint16_t seid, bool enable,
                                              const brenq_aq_cmd_details* details) {
    return switch_mode(hw, seid, kMode10, enable, kAllVlans, details);
}

// Adds or removes one ethertype filter of a VSI. The address and the result may be null: the
// request then carries no address, or the answer's values are dropped.
brenq_status brenq_aq_add_remove_ethtype_filter(brenq_hw* hw, const uint8_t* address,
                                                uint16_t ethertype, uint16_t flags,
                                                uint16_t vsi_seid, uint16_t queue, bool add,
                                                brenq_ethtype_filter_result* result,
                                                const brenq_aq_cmd_details* details) {
    if (vsi_seid == 0) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(
        add ? BRENQ_AQ_ADD_ETHTYPE_FILTER : BRENQ_AQ_REMOVE_ETHTYPE_FILTER,
        {{kEthertype, ethertype}, {kEthertypeFlags, flags}, {kEthertypeSeid, vsi_seid}});
    // A removal leaves the queue out of the request.
    if (add) brenq_aq_put(&desc, kEthertypeQueue, queue);
    if (address != nullptr) brenq_aq_put_bytes(&desc, address, BRENQ_MAC_ADDRESS_BYTES);

    const brenq_status status = brenq_aq_send(hw, &desc, details);
    if (status != BRENQ_SUCCESS || result == nullptr) return status;
    // Position 22 is the ethertype in the request and the fourth result in the answer. The values
    // are stored in the order of kEthertypeResults, so the array needs room for four.
    uint16_t* value = result->values;
    for (const brenq_aq_field field : kEthertypeResults) *value++ = brenq_aq_get(desc, field);
    return BRENQ_SUCCESS;
}

// A failure, including the refusal of SEID 0, is traced but not returned, so the caller goes on
// without the filter.
void brenq_add_filter_to_drop_tx_flow_control_frames(brenq_hw* hw, uint16_t vsi_seid) {
    const brenq_status status = brenq_aq_add_remove_ethtype_filter(
        hw, nullptr, kFlowControlEthertype, kDropWhenTransmitted, vsi_seid, 0, true, nullptr);
    if (status == BRENQ_SUCCESS) return;
    brenq_trace("%s: Ethtype Filter Add failed: Error pruning Tx flow control frames\n", __func__);
}

// Moves the key of type 2 elements up by one byte. Flags of 0x0400 give 2 in bits 12 to 9, and a
// key of 0x12 then becomes 0x1200. Other types keep their keys.
void brenq_fix_cloud_filter_elements(brenq_cloud_filter_element* elements, uint8_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        brenq_cloud_filter_element& element = elements[i];
        if (GetBits(element.flags, kCloudFilterType) == kCloudTypeWithShortKey) element.key <<= 8;
    }
}

brenq_status brenq_aq_add_cloud_filters(brenq_hw* hw, uint16_t vsi_seid,
                                        brenq_cloud_filter_element* elements, uint8_t count) {
    return send_cloud_filters(hw, BRENQ_AQ_ADD_CLOUD_FILTERS, vsi_seid, elements, count);
}

brenq_status brenq_aq_remove_cloud_filters(brenq_hw* hw, uint16_t vsi_seid,
                                           brenq_cloud_filter_element* elements, uint8_t count) {
    return send_cloud_filters(hw, BRENQ_AQ_REMOVE_CLOUD_FILTERS, vsi_seid, elements, count);
}

brenq_status brenq_validate_filter_settings(brenq_hw* hw, const brenq_filter_settings* settings) {
    // The limits come first because the shifts below rely on them. With both sizes at their
    // largest, 32768 + 4096 = 36864 is needed.
    if (settings == nullptr || !has_valid_sizes(*settings)) return BRENQ_BAD_PARAMETER;
    // A third size of 2 and a fourth of 1 need 4096 + 1024 = 5120, which may equal but not exceed
    // the size in the register.
    const uint32_t needed = (1024u << settings->third_size) + (512u << settings->fourth_size);
    const uint32_t memory = brenq_read_register(hw, BRENQ_FILTER_MEMORY);
    return needed > GetBits(memory, BRENQ_FILTER_MEMORY_SIZE) ? BRENQ_TOO_LARGE : BRENQ_SUCCESS;
}

// Validates before it touches the register, then reads, modifies and writes, so bits outside these
// fields are kept.
brenq_status brenq_set_filter_control(brenq_hw* hw, const brenq_filter_settings* settings) {
    const brenq_status status = brenq_validate_filter_settings(hw, settings);
    if (status != BRENQ_SUCCESS) return status;

    uint32_t control = brenq_read_rx_control(hw, BRENQ_FILTER_CONTROL);
    control = PutBits(control, BRENQ_FILTER_CONTROL_FIRST_SIZE, settings->first_size);
    control = PutBits(control, BRENQ_FILTER_CONTROL_SECOND_SIZE, settings->second_size);
    control = PutBits(control, BRENQ_FILTER_CONTROL_THIRD_SIZE, settings->third_size);
    control = PutBits(control, BRENQ_FILTER_CONTROL_FOURTH_SIZE, settings->fourth_size);
    // A mode other than 1 clears the bit.
    control = PutBits(control, BRENQ_FILTER_CONTROL_MODE, settings->mode == 1);
    // The enable bits are only ORed in: a setting of 0 leaves a bit that is already on as it is,
    // while the sizes and the mode above replace the old values.
    control |= PutBits(0u, BRENQ_FILTER_CONTROL_FIRST_ENABLE, settings->first_enable);
    control |= PutBits(0u, BRENQ_FILTER_CONTROL_SECOND_ENABLE, settings->second_enable);
    control |= PutBits(0u, BRENQ_FILTER_CONTROL_THIRD_ENABLE, settings->third_enable);
    brenq_write_rx_control(hw, BRENQ_FILTER_CONTROL, control);
    return BRENQ_SUCCESS;
}
