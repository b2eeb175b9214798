#include "module7/hardware/qelt_capabilities.h"

#include <cstring>
#include <iterator>

#include "module7/hardware/qelt_commands.h"
#include "module7/hardware/qelt_osdep.h"

namespace {

constexpr uint16_t CAPABILITY_SWITCH_MODE = 0x01;
constexpr uint16_t CAPABILITY_MANAGEABILITY = 0x02;
constexpr uint16_t CAPABILITY_OS2BMC = 0x04;
constexpr uint16_t CAPABILITY_VALID_FUNCTIONS = 0x05;
constexpr uint16_t CAPABILITY_WOL_PROXY = 0x08;
constexpr uint16_t CAPABILITY_SR_IOV = 0x12;
constexpr uint16_t CAPABILITY_VIRTUAL_FUNCTIONS = 0x13;
constexpr uint16_t CAPABILITY_QUVIX = 0x14;
constexpr uint16_t CAPABILITY_802_1QBG = 0x15;
constexpr uint16_t CAPABILITY_802_1QBH = 0x16;
constexpr uint16_t CAPABILITY_VSI = 0x17;
constexpr uint16_t CAPABILITY_DCB = 0x18;
constexpr uint16_t CAPABILITY_ISCSI = 0x22;
constexpr uint16_t CAPABILITY_RSS = 0x40;
constexpr uint16_t CAPABILITY_RX_QUEUES = 0x41;
constexpr uint16_t CAPABILITY_TX_QUEUES = 0x42;
constexpr uint16_t CAPABILITY_MSIX = 0x43;
constexpr uint16_t CAPABILITY_MSIX_VF = 0x44;
constexpr uint16_t CAPABILITY_FLOW_FILTERS = 0x45;
constexpr uint16_t CAPABILITY_IEEE_1588 = 0x46;
constexpr uint16_t CAPABILITY_MAXIMUM_MTU = 0x47;
constexpr uint16_t CAPABILITY_IWARP = 0x51;
constexpr uint16_t CAPABILITY_LED_PIN = 0x61;
constexpr uint16_t CAPABILITY_SDP_PIN = 0x62;
constexpr uint16_t CAPABILITY_MDIO = 0x63;
constexpr uint16_t CAPABILITY_CSR_WRITE_PROTECTION = 0x64;
constexpr uint16_t CAPABILITY_EGRESS_IPSEC = 0x70;
constexpr uint16_t CAPABILITY_INGRESS_IPSEC = 0x71;
constexpr uint16_t CAPABILITY_CEM = 0xF2;

// The beginning of an element.
struct capability {
    uint16_t id;
    uint16_t reserved;
    uint32_t number;
    uint32_t logical_id;
    uint32_t physical_id;
};

void report(qelt_hw* hw, const char* label, uint32_t value) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "%s%d\n", label, value);
}

template <typename Field>
void keep(qelt_hw* hw, Field* field, uint32_t value, const char* label) {
    *field = static_cast<Field>(value);
    report(hw, label, value);
}

template <size_t N>
void mark_pin(qelt_hw* hw, uint8_t (&pins)[N], uint32_t pin, const char* label) {
    if (pin >= 1 && pin <= N) pins[pin - 1] = 1;
    report(hw, label, pin);
}

void apply(qelt_hw* hw, const capability& element, bool of_device) {
    qelt_hw_caps* caps = of_device ? &hw->device_caps : &hw->function_caps;
    switch (element.id) {
        case CAPABILITY_SWITCH_MODE:
            keep(hw, &caps->switch_mode, element.number, "HW Capability: Switch mode = ");
            break;
        case CAPABILITY_MANAGEABILITY:
            keep(hw, &caps->manageability_mode, element.number,
                 "HW Capability: Manageability Mode = ");
            keep(hw, &caps->manageability_protocols, element.logical_id,
                 "HW Capability: Mgmt supported proto = ");
            break;
        case CAPABILITY_OS2BMC:
            keep(hw, &caps->os2bmc, element.number, "HW Capability: OS2BMC = ");
            break;
        case CAPABILITY_VALID_FUNCTIONS:
            keep(hw, &caps->valid_functions, element.number, "HW Capability: Valid Functions = ");
            break;
        case CAPABILITY_WOL_PROXY:
            keep(hw, &caps->wol_proxy_filters, element.number,
                 "HW Capability: WOL proxy filters = ");
            keep(hw, &caps->wol_proxy_vsi, element.logical_id,
                 "HW Capability: WOL proxy VSI seid = ");
            for (size_t bit = 0; bit < std::size(caps->wol_proxy_flags); ++bit) {
                caps->wol_proxy_flags[bit] = element.physical_id >> bit & 1;
            }
            break;
        case CAPABILITY_SR_IOV:
            keep(hw, &caps->sr_iov, element.number == 1, "HW Capability: SR-IOV = ");
            break;
        case CAPABILITY_VIRTUAL_FUNCTIONS:
            if (of_device) {
                keep(hw, &caps->vf_count, element.number, "HW Capability: VFs exposed = ");
            } else {
                keep(hw, &caps->vf_count, element.number, "HW Capability: VFs allocated = ");
                keep(hw, &caps->vf_base, element.logical_id, "HW Capability: VF base_id = ");
            }
            break;
        case CAPABILITY_QUVIX:
            keep(hw, &caps->quvix, element.number == 1, "HW Capability: QUVIX = ");
            break;
        case CAPABILITY_802_1QBG:
            keep(hw, &caps->ieee_802_1qbg, element.number == 1, "HW Capability: 802.1Qbg = ");
            break;
        case CAPABILITY_802_1QBH:
            keep(hw, &caps->ieee_802_1qbh, element.number == 1, "HW Capability: 802.1Qbh = ");
            break;
        case CAPABILITY_VSI:
            keep(hw, &caps->vsi_count, element.number,
                 of_device ? "HW Capability: Dev.VSI cnt = " : "HW Capability: Func.VSI cnt = ");
            break;
        case CAPABILITY_DCB:
            keep(hw, &caps->dcb, element.number == 1, "HW Capability: DCB = ");
            keep(hw, &caps->active_tc_bitmap, element.logical_id,
                 "HW Capability: Active TC bitmap = ");
            keep(hw, &caps->tc_maximum, element.physical_id, "HW Capability: TC Max = ");
            break;
        case CAPABILITY_ISCSI:
            keep(hw, &caps->iscsi, element.number == 1, "HW Capability: iSCSI = ");
            break;
        case CAPABILITY_RSS:
            keep(hw, &caps->rss_table_size, element.number, "HW Capability: RSS table size = ");
            keep(hw, &caps->rss_table_width, element.logical_id,
                 "HW Capability: RSS table width = ");
            break;
        case CAPABILITY_RX_QUEUES:
            keep(hw, &caps->rx_queue_count, element.number, "HW Capability: Num Rx Qs = ");
            keep(hw, &caps->first_rx_queue, element.physical_id,
                 "HW Capability: Rx first queue ID = ");
            break;
        case CAPABILITY_TX_QUEUES:
            keep(hw, &caps->tx_queue_count, element.number, "HW Capability: Num Tx Qs = ");
            keep(hw, &caps->first_tx_queue, element.physical_id,
                 "HW Capability: Tx first queue ID = ");
            break;
        case CAPABILITY_MSIX:
            keep(hw, &caps->msix_vectors, element.number, "HW Capability: MSIX vector count = ");
            break;
        case CAPABILITY_MSIX_VF:
            keep(hw, &caps->msix_vf_vectors, element.number,
                 "HW Capability: MSIX VF vector count = ");
            break;
        case CAPABILITY_FLOW_FILTERS:
            if (of_device) {
                keep(hw, &caps->flow_filters, element.number, "HW Capability: Dev.fd_filters =");
            } else {
                keep(hw, &caps->flow_filters, element.number, "HW:func.fd_filters guaranteed= ");
                keep(hw, &caps->flow_filters_best_effort, element.logical_id,
                     "HW:func.fd_filters best effort=");
            }
            break;
        case CAPABILITY_IEEE_1588:
            keep(hw, &caps->ieee_1588, element.number == 1, "HW Capability: IEEE 1588 = ");
            break;
        case CAPABILITY_MAXIMUM_MTU:
            keep(hw, &caps->maximum_mtu, element.number,
                 of_device ? "HW Capability: Dev.MaxMTU = " : "HW Capability: func.MaxMTU = ");
            break;
        case CAPABILITY_IWARP:
            keep(hw, &caps->iwarp, element.number == 1, "HW Capability: iWARP = ");
            break;
        case CAPABILITY_LED_PIN:
            mark_pin(hw, caps->led_pins, element.physical_id, "HW Capability: LED - PIN ");
            break;
        case CAPABILITY_SDP_PIN:
            mark_pin(hw, caps->sdp_pins, element.physical_id, "HW Capability: SDP - PIN ");
            break;
        case CAPABILITY_MDIO:
            if (element.number == 1) {
                caps->mdio_port_mode = element.logical_id;
                caps->mdio_port_number = element.physical_id;
            }
            report(hw, "HW Capability: MDIO port mode = ", caps->mdio_port_mode);
            report(hw, "HW Capability: MDIO port number = ", caps->mdio_port_number);
            break;
        case CAPABILITY_CSR_WRITE_PROTECTION:
            caps->csr_write_protection = element.number | uint64_t{element.logical_id} << 32;
            qelt_debug_print(hw, QELT_DEBUG_GENERAL, "HW Capability: wr_csr_prot = 0x%llX\n",
                             static_cast<unsigned long long>(caps->csr_write_protection));
            break;
        case CAPABILITY_EGRESS_IPSEC:
            keep(hw, &caps->egress_inline_ipsec, element.number == 1,
                 "HW Capability: EGRESS inline_ipsec= ");
            keep(hw, &caps->egress_target, element.logical_id,
                 "HW Capability: EGRESS target select = ");
            break;
        case CAPABILITY_INGRESS_IPSEC:
            keep(hw, &caps->ingress_inline_ipsec, element.number == 1,
                 "HW Capability: INGRESS inline_ipsec= ");
            keep(hw, &caps->ingress_target, element.logical_id,
                 "HW Capability: INGRESS target select = ");
            break;
        case CAPABILITY_CEM:
            keep(hw, &caps->cem, element.number == 1, "HW Capability: CEM = ");
            break;
    }
}

}  // namespace

void qelt_parse_capability_list(qelt_hw* hw, const void* buffer, uint32_t count, uint16_t kind) {
    const bool of_device = kind == QELT_AQ_LIST_DEVICE_CAPABILITIES;
    if (buffer == nullptr || (!of_device && kind != QELT_AQ_LIST_FUNCTION_CAPABILITIES)) return;
    for (size_t i = 0; i < count; ++i) {
        capability element;
        std::memcpy(&element, static_cast<const uint8_t*>(buffer) + i * QELT_CAPABILITY_BYTES,
                    sizeof element);
        apply(hw, element, of_device);
    }
}
