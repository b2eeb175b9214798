/*
 * Recognises an Ethernet frame carried in NVGRE or VXLAN inside an outer frame that is already
 * parsed, and parses the inner one.
 */
#include "machine/parts/tunnel.h"

namespace {

constexpr uint32_t IPV4_PROTOCOL = 9;
constexpr uint8_t PROTOCOL_GRE = 47;
constexpr uint32_t UDP_DESTINATION_PORT = 2;
constexpr uint32_t UDP_HEADER_BYTES = 8;
constexpr uint32_t TUNNEL_HEADER_BYTES = 8;
constexpr uint32_t NVGRE_START = 0x2000'6558;  // with a key; bridged Ethernet
constexpr uint8_t VXLAN_HAS_NETWORK = 0x08;

}  // namespace

std::optional<MACHINE_TUNNEL> MachineFindTunnel(
    std::span<const uint8_t> frame, const MACHINE_HEADERS& outer,
    const std::function<bool(uint16_t)>& is_vxlan_port) {
    if (outer.Network != MACHINE_NETWORK::IPV4) return std::nullopt;
    const bool udp = outer.Transport == MACHINE_TRANSPORT::UDP;
    const uint32_t header_at = outer.TransportAt + (udp ? UDP_HEADER_BYTES : 0);
    const uint32_t at = header_at + TUNNEL_HEADER_BYTES;
    // Has to come before the reads below, which it keeps inside the frame. For VXLAN, an untagged
    // outer frame with a 20-byte IPv4 header puts the inner one at 14 + 20 + 8 + 8 = 50.
    if (at + MACHINE_ETHERNET_HEADER_BYTES > outer.End) return std::nullopt;
    const bool tunnelled =
        udp ? is_vxlan_port(MachineGetBig(&frame[outer.TransportAt + UDP_DESTINATION_PORT], 2)) &&
                  (frame[header_at] & VXLAN_HAS_NETWORK)
            : frame[outer.NetworkAt + IPV4_PROTOCOL] == PROTOCOL_GRE &&
                  MachineGetBig(&frame[header_at], 4) == NVGRE_START;
    if (!tunnelled) return std::nullopt;

    // Cut at the outer end, so that bytes behind it are not taken for inner data. The parser
    // counts from the inner frame's start, hence the shifts.
    MACHINE_HEADERS inner = MachineParseFrame(frame.first(outer.End).subspan(at));
    inner.NetworkAt += at;
    inner.TransportAt += at;
    inner.End += at;
    return MACHINE_TUNNEL{at, inner};
}
