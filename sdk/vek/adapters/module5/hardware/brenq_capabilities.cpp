#include "module5/hardware/brenq_capabilities.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "module5/hardware/brenq_commands.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

using record = brenq_hw_capabilities;
using element = brenq_capability_element;

constexpr brenq_aq_field kElementCount = AqDword(20);
constexpr uint8_t kParseMark = 5;

// Capabilities that are one number.
struct number_capability {
    uint16_t id;
    uint32_t record::*field;
    const char* name;
};

constexpr number_capability kNumbers[] = {
    {0x01, &record::switch_mode, "Switch mode"},
    {0x02, &record::management_mode, "Management Mode"},
    {0x03, &record::npar_enable, "NPAR enable"},
    {0x04, &record::os2bmc, "OS2BMC"},
    {0x05, &record::valid_functions, "Valid Functions"},
    {0x17, &record::vsi_count, "VSI count"},
    {0x43, &record::msix_vectors, "MSIX vector count"},
    {0x44, &record::msix_vf_vectors, "MSIX VF vector count"},
};

// Capabilities that the number 1 switches on and that nothing switches off.
enum class traced { FLAG, NUMBER };

struct flag_capability {
    uint16_t id;
    bool record::*field;
    traced value;
    const char* name;
};

constexpr flag_capability kFlags[] = {
    {0x12, &record::sr_iov, traced::FLAG, "SR-IOV"},
    {0x14, &record::quvix, traced::FLAG, "QUVIX"},
    {0x15, &record::ieee_802_1qbg, traced::NUMBER, "802.1Qbg"},
    {0x16, &record::ieee_802_1qbh, traced::NUMBER, "802.1Qbh"},
    {0x21, &record::fcoe, traced::FLAG, "FCOE"},
    {0x22, &record::iscsi, traced::FLAG, "iSCSI"},
    {0x46, &record::ieee_1588, traced::FLAG, "IEEE 1588"},
    {0x51, &record::iwarp, traced::FLAG, "iWARP"},
    {0xF2, &record::cem, traced::FLAG, "CEM"},
};

// Capabilities with rules of their own.
constexpr uint16_t kWolProxy = 0x08;
constexpr uint16_t kVirtualFunctions = 0x13;
constexpr uint16_t kDcb = 0x18;
constexpr uint16_t kRss = 0x40;
constexpr uint16_t kReceiveQueues = 0x41;
constexpr uint16_t kTransmitQueues = 0x42;
constexpr uint16_t kStrandel = 0x45;
constexpr uint16_t kLedPin = 0x61;
constexpr uint16_t kSdpPin = 0x62;
constexpr uint16_t kMdio = 0x63;
constexpr uint16_t kWriteProtection = 0x64;
constexpr uint16_t kSecurity = 0x80;
constexpr uint16_t kFlex10 = 0xF1;

void trace_value(const char* name, uint32_t value) {
    brenq_trace("HW Capability: %s = %d\n", name, value);
}

bool has_bit(uint32_t value, uint32_t bit) { return (value >> bit & 1) != 0; }

void apply_simple(record* found, const element& item) {
    for (const number_capability& row : kNumbers) {
        if (row.id != item.id) continue;
        found->*row.field = item.number;
        trace_value(row.name, item.number);
    }
    for (const flag_capability& row : kFlags) {
        if (row.id != item.id) continue;
        if (item.number == 1) found->*row.field = true;
        trace_value(row.name, row.value == traced::FLAG ? found->*row.field : item.number);
    }
}

void apply_wol_proxy(brenq_hw* hw, record* found, const element& item) {
    hw->wol_proxy_filter_count = static_cast<uint16_t>(item.number);
    hw->wol_proxy_logical_id = static_cast<uint16_t>(item.logical_id);
    found->wol_proxy_bit0 = has_bit(item.physical_id, 0);
    found->wol_proxy_bit1 = has_bit(item.physical_id, 1);
    found->wol_proxy_bit2 = has_bit(item.physical_id, 2);
    trace_value("WOL proxy filters", hw->wol_proxy_filter_count);
}

void apply_virtual_functions(record* found, const element& item) {
    found->vf_count = item.number;
    found->vf_base_id = item.logical_id;
    trace_value("VF count", found->vf_count);
    trace_value("VF base_id", found->vf_base_id);
}

void apply_dcb(record* found, const element& item) {
    if (item.number == 1) {
        found->dcb = true;
        found->traffic_class_mapping = item.logical_id;
        found->traffic_class_maximum = item.physical_id;
    }
    trace_value("DCB", found->dcb);
    trace_value("TC Mapping", item.logical_id);
    trace_value("TC Max", found->traffic_class_maximum);
}

void apply_rss(record* found, const element& item) {
    found->rss = true;
    found->rss_table_size = item.number;
    found->rss_table_width = item.logical_id;
    trace_value("RSS", found->rss);
    trace_value("RSS table size", found->rss_table_size);
    trace_value("RSS table width", found->rss_table_width);
}

void apply_queues(record* found, uint32_t record::*pairs, const char* name, const element& item) {
    found->*pairs = item.number;
    found->base_queue = item.physical_id;
    trace_value(name, item.number);
    trace_value("base_queue", found->base_queue);
}

void apply_strandel(record* found, const element& item) {
    found->strandel = true;
    found->guaranteed_strandel_filters = item.number;
    found->second_strandel_filter_count = item.logical_id;
    trace_value("Strandel", found->strandel);
    trace_value("Guaranteed SRL filters", found->guaranteed_strandel_filters);
}

void apply_pin(bool (&pins)[BRENQ_PIN_COUNT], const char* name, const element& item) {
    if (item.physical_id < BRENQ_PIN_COUNT) pins[item.physical_id] = true;
    brenq_trace("HW Capability: %s - PIN %d\n", name, item.physical_id);
}

void apply_mdio(record* found, const element& item) {
    if (item.number == 1) {
        found->mdio_port_number = item.physical_id;
        found->mdio_port_mode = item.logical_id;
    }
    trace_value("MDIO port number", found->mdio_port_number);
    trace_value("MDIO port mode", found->mdio_port_mode);
}

void apply_write_protection(record* found, const element& item) {
    found->wr_csr_prot = uint64_t{item.logical_id} << 32 | item.number;
    brenq_trace("HW Capability: wr_csr_prot = 0x%llX\n\n",
                static_cast<unsigned long long>(GetBits(found->wr_csr_prot, Bits(15, 0))));
}

void apply_security(record* found, uint32_t bits) {
    found->security_revision_check_disabled = has_bit(bits, 0);
    found->second_security_flag = has_bit(bits, 1);
}

// The first revision of the element has one switch for both flags, later ones a bit for each.
void apply_flex10(record* found, const element& item) {
    const bool one_switch = item.major_revision == 1;
    found->flex10_enabled |= one_switch ? item.number == 1 : has_bit(item.number, 0);
    found->flex10_second_flag |= one_switch ? item.number == 1 : has_bit(item.number, 1);
    found->flex10_mode = item.logical_id;
    found->flex10_status = item.physical_id;
    trace_value("Flex10 mode", found->flex10_mode);
    trace_value("Flex10 status", found->flex10_status);
}

void apply(brenq_hw* hw, record* found, const element& item) {
    switch (item.id) {
        case kWolProxy:
            return apply_wol_proxy(hw, found, item);
        case kVirtualFunctions:
            return apply_virtual_functions(found, item);
        case kDcb:
            return apply_dcb(found, item);
        case kRss:
            return apply_rss(found, item);
        case kReceiveQueues:
            return apply_queues(found, &record::rx_queue_pairs, "Rx QP", item);
        case kTransmitQueues:
            return apply_queues(found, &record::tx_queue_pairs, "Tx QP", item);
        case kStrandel:
            return apply_strandel(found, item);
        case kLedPin:
            return apply_pin(found->led_pins, "LED", item);
        case kSdpPin:
            return apply_pin(found->sdp_pins, "SDP", item);
        case kMdio:
            return apply_mdio(found, item);
        case kWriteProtection:
            return apply_write_protection(found, item);
        case kSecurity:
            return apply_security(found, item.number);
        case kFlex10:
            return apply_flex10(found, item);
        default:
            return apply_simple(found, item);
    }
}

// A port whose state cannot be read is taken to exist.
uint16_t count_ports(brenq_hw* hw) {
    uint16_t count = 0;
    for (uint32_t port = 0; port < BRENQ_MAX_PORTS; ++port) {
        uint64_t state = 0;
        (void)brenq_aq_debug_read_register(hw, BRENQ_PORT_STATE(port), &state);
        if (GetBits(state, BRENQ_PORT_STATE_ABSENT) == 0) ++count;
    }
    return count;
}

void derive_partitions(brenq_hw* hw, uint32_t valid_functions) {
    const uint16_t ports = count_ports(hw);
    hw->port_count = ports;
    hw->partition_number = ports == 0 ? 1 : hw->pf_number / ports + 1;
    hw->partitions_per_port = ports == 0 ? 1 : std::popcount(valid_functions) / ports;
}

record* record_of(brenq_hw* hw, uint16_t list) {
    if (list == BRENQ_AQ_LIST_DEVICE_CAPABILITIES) return &hw->device_capabilities;
    if (list == BRENQ_AQ_LIST_FUNCTION_CAPABILITIES) return &hw->function_capabilities;
    return nullptr;
}

}  // namespace

brenq_status brenq_aq_list_capabilities(brenq_hw* hw, void* buffer, uint16_t length,
                                        uint16_t* needed_length, uint16_t list,
                                        const brenq_aq_cmd_details* details) {
    if (record_of(hw, list) == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(list);
    const brenq_status status =
        brenq_aq_send_buffer(hw, &desc, BRENQ_FROM_FIRMWARE, buffer, length, details);
    if (needed_length != nullptr) *needed_length = desc.datalen;
    if (status != BRENQ_SUCCESS) return status;

    const uint32_t room = buffer != nullptr ? length / sizeof(element) : 0;
    brenq_parse_capabilities(hw, buffer, std::min(brenq_aq_get(desc, kElementCount), room), list);
    return BRENQ_SUCCESS;
}

void brenq_parse_capabilities(brenq_hw* hw, const void* elements, uint32_t count, uint16_t list) {
    record* found = record_of(hw, list);
    if (found == nullptr) return;

    apply_security(found, 0);  // a leave to downgrade must not outlive the answer that gave it
    for (uint32_t i = 0; i < count; ++i) {
        element item;
        std::memcpy(&item, static_cast<const uint8_t*>(elements) + i * sizeof item, sizeof item);
        apply(hw, found, item);
    }
    if (found->fcoe) brenq_trace("device is FCoE capable\n");
    found->fcoe = false;

    derive_partitions(hw, found->valid_functions);
    found->parse_mark = kParseMark;
}
