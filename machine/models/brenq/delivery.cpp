// Which VSIs take a frame, and into which of their queues. EtherType filters do not count.
#include <algorithm>

#include "machine/models/brenq/forwarding.h"
#include "machine/models/brenq/switch.h"

namespace brenq_model {
namespace {

// In a VSI's properties.
constexpr BYTES SWITCH_WORD = {2, 2};
constexpr uint32_t SWITCH_HAS_VEB = 0x2000;
// IsSwitchLooped needs this bit together with SWITCH_HAS_VEB.
constexpr uint32_t SWITCH_MAY_LOOP = 0x4000;
constexpr BYTES SECURITY = {6, 1};
constexpr uint32_t SECURITY_CHECK_VLAN = Bit(1);
constexpr BYTES PORT_VLAN = {8, 2};
constexpr BYTES VLAN_HANDLING = {12, 1};
constexpr uint32_t VLAN_INSERT = Bit(2);
constexpr uint32_t VLAN_STRIP = 0x03;  // the whole byte
constexpr BYTES QUEUE_MAP = {62, 2};
constexpr BITS QUEUE_COUNT_EXPONENT = {11, 9};
constexpr BITS FIRST_QUEUE = {8, 0};

constexpr uint16_t FILTER_ANY_VLAN = Bit(2);
constexpr uint16_t FILTER_TO_QUEUE = Bit(3);

// In a cloud filter.
constexpr BYTES CLOUD_INNER_ADDRESS = {6, MACHINE_ADDRESS_BYTES};
constexpr BYTES CLOUD_FLAGS = {30, 2};
constexpr uint32_t CLOUD_TO_QUEUE = Bit(7);
constexpr BITS CLOUD_MATCH = {5, 0};
constexpr uint32_t MATCH_INNER_ADDRESS = 0xA;
constexpr BYTES CLOUD_QUEUE = {40, 2};

constexpr BITS VLAN_ID = {11, 0};
constexpr BYTES DESTINATION = {0, MACHINE_ADDRESS_BYTES};

bool IsMain(FUNCTION& function, const BRENQ_MODEL_VSI& vsi) {
    // Compares addresses, not contents: callers have to pass the element of Vsis itself, for a
    // copy would never be the main one. The list must not be empty.
    return &vsi == &SwitchOf(function).Vsis.front();
}

// VLAN 0 stands for a frame without a tag, which is at home in every VLAN.
bool Admits(const BRENQ_MODEL_ADDRESS_FILTER& filter, uint32_t vlan) {
    return vlan == 0 || (filter.Flags & FILTER_ANY_VLAN) || filter.Vlan == vlan;
}

// The check holds over the promiscuous modes, as long as some filter names a VLAN.
bool FailsVlanCheck(const BRENQ_MODEL_VSI& vsi, uint32_t vlan) {
    // Untagged frames pass, and so does everything when the VSI does not ask for the check.
    if (vlan == 0 || !(Get(vsi.Properties, SECURITY) & SECURITY_CHECK_VLAN)) return false;
    bool names_vlans = false;
    for (const auto& filter : vsi.AddressFilters) {
        // A filter for any VLAN neither admits nor counts as a name. With filters for VLAN 7 and
        // for any, a frame of VLAN 5 fails; with the latter alone it passes.
        if (filter.Flags & FILTER_ANY_VLAN) continue;
        if (filter.Vlan == vlan) return false;
        names_vlans = true;
    }
    return names_vlans;
}

// Of the kinds of cloud filter only the one for the inner destination steers, in either tunnel.
std::optional<uint32_t> CloudQueue(FUNCTION& function, const BRENQ_MODEL_VSI& vsi,
                                   const FRAME& frame, const MACHINE_HEADERS& headers) {
    if (vsi.CloudFilters.empty() || !Works(function, BRENQ_MODEL_FEATURE::CLOUD_FILTERS))
        return std::nullopt;
    const auto tunnel = TunnelOf(function, frame, headers);
    if (!tunnel) return std::nullopt;
    for (const auto& filter : vsi.CloudFilters) {
        const uint32_t flags = Get(filter.data(), CLOUD_FLAGS);
        // The match field is compared as a whole, so a filter that matches on more than the inner
        // address is passed over. The first fitting filter decides.
        if ((flags & CLOUD_TO_QUEUE) && CLOUD_MATCH.Of(flags) == MATCH_INNER_ADDRESS &&
            Get(filter.data(), CLOUD_INNER_ADDRESS) ==
                Get(&frame.Bytes[tunnel->InnerAt], DESTINATION)) {
            return Get(filter.data(), CLOUD_QUEUE);
        }
    }
    return std::nullopt;
}

bool IsPromiscuous(FUNCTION& function, const BRENQ_MODEL_VSI& vsi, MACHINE_CAST cast) {
    // Without working address filters every frame is taken, whatever the VSI's promiscuous bits
    // say.
    if (!Works(function, BRENQ_MODEL_FEATURE::ADDRESS_FILTERS)) return true;
    if ((cast == MACHINE_CAST::UNICAST &&
         !Works(function, BRENQ_MODEL_FEATURE::PROMISCUOUS_UNICAST)) ||
        (cast == MACHINE_CAST::MULTICAST &&
         !Works(function, BRENQ_MODEL_FEATURE::PROMISCUOUS_MULTICAST))) {
        return false;
    }
    // The value of the cast is the number of its bit in Promiscuous.
    return vsi.Promiscuous & Bit(static_cast<uint32_t>(cast));
}

// A virtual function's VSI has no map: it gets the queue behind the function's number.
void Store(FUNCTION& function, const BRENQ_MODEL_VSI& vsi, FRAME frame,
           const MACHINE_HEADERS& headers, std::optional<uint32_t> queue = {}) {
    const uint32_t map = Get(vsi.Properties, QUEUE_MAP);
    // The frame came in by value, so the hash and the strip mark set here do not reach the other
    // VSIs that are offered it.
    frame.Hash = HashOf(function, frame, headers);
    frame.StripTag = Get(vsi.Properties, VLAN_HANDLING) == VLAN_STRIP &&
                     Works(function, BRENQ_MODEL_FEATURE::TAG_STRIPPING);
    if (!queue) {
        // A frame without a hash, or without working redirection, uses entry 0 and so lands in the
        // first queue of the map.
        const uint32_t entry = frame.Hash && Works(function, BRENQ_MODEL_FEATURE::REDIRECTION)
                                   ? TableEntry(function, *frame.Hash)
                                   : 0;
        // The map 0x0408 has first queue 8 and exponent 2, hence 4 queues: table entry 6 gives 8 +
        // 6 % 4 = 10.
        queue = FIRST_QUEUE.Of(map) + entry % Bit(QUEUE_COUNT_EXPONENT.Of(map));
    }
    // The base is added to a queue named by a filter too: for virtual function 3, queue 0 becomes
    // queue 4 of the function.
    const uint32_t base = IsMain(function, vsi) ? 0 : vsi.VirtualFunction + 1;
    // A queue number past the function's queues never reaches ReceiveFrame; it counts as a queue
    // that is off, and so as a discard.
    const RECEPTION reception = base + *queue < QueuesOf(function).Count
                                    ? ReceiveFrame(function, base + *queue, frame)
                                    : RECEPTION::QUEUE_OFF;
    if (reception == RECEPTION::STORED) {
        CountAtVsi(function, vsi.Number, DIRECTION::RECEIVED, frame);
    } else if (reception != RECEPTION::DAMAGED) {
        CountDiscard(function, vsi.Number);
    }
}

bool Offer(FUNCTION& function, const BRENQ_MODEL_VSI& vsi, const FRAME& frame,
           const MACHINE_HEADERS& headers) {
    // With the VLAN filter not working, a tagged frame is treated like an untagged one, so both
    // the check and the address filters let it through. A tag with VLAN 0 has the same effect.
    const uint32_t vlan = headers.Tagged && Works(function, BRENQ_MODEL_FEATURE::VLAN_FILTER)
                              ? VLAN_ID.Of(headers.Tag)
                              : 0;
    if (FailsVlanCheck(vsi, vlan)) return false;
    // A cloud filter goes before the address filters, and its frame is taken whatever the outer
    // destination is.
    if (const auto queue = CloudQueue(function, vsi, frame, headers)) {
        Store(function, vsi, frame, headers, queue);
        return true;
    }
    const uint64_t destination = Get(frame.Bytes.data(), DESTINATION);
    bool is_named = false;
    for (const auto& filter : vsi.AddressFilters) {
        if (Get(filter.Address, DESTINATION) != destination) continue;
        // Set even if the VLAN does not fit. When the host has filtered the function's own address
        // for VLAN 5, a frame to it in VLAN 7 must not slip in by the rule for the unfiltered
        // address below.
        is_named = true;
        if (!Admits(filter, vlan)) continue;
        Store(
            function, vsi, frame, headers,
            filter.Flags & FILTER_TO_QUEUE ? std::optional<uint32_t>(filter.Queue) : std::nullopt);
        // Leaving at the first fitting filter keeps a VSI from storing the same frame twice.
        return true;
    }
    // The main VSI takes the function's own address until the host has a filter for it.
    const bool taken = IsPromiscuous(function, vsi, MachineCastOf(frame.Bytes)) ||
                       (!is_named && IsMain(function, vsi) && destination == LanAddress(function));
    if (taken) Store(function, vsi, frame, headers);
    return taken;
}

}  // namespace

bool DeliverByFilters(FUNCTION& function, const FRAME& frame) {
    const MACHINE_HEADERS headers = MachineParseFrame(frame.Bytes);
    bool taken = false;
    // The operator |= does not stop at the first taker: each VSI is offered the frame and may
    // store its own copy.
    for (const auto& vsi : SwitchOf(function).Vsis) taken |= Offer(function, vsi, frame, headers);
    return taken;
}

void DeliverToVsi(FUNCTION& function, uint16_t number, const FRAME& frame) {
    const auto& vsis = SwitchOf(function).Vsis;
    const auto vsi = std::ranges::find(vsis, number, &BRENQ_MODEL_VSI::Number);
    // No address or VLAN filter is asked here. An unknown number drops the frame without counting
    // it.
    if (vsi != vsis.end()) Store(function, *vsi, frame, MachineParseFrame(frame.Bytes));
}

bool IsSwitchLooped(FUNCTION& function) {
    const BRENQ_MODEL_SWITCH& state = SwitchOf(function);
    // The main VSI speaks for the whole switch: both bits have to be set in its properties, and a
    // VEB has to exist.
    const uint32_t word = Get(state.Vsis.front().Properties, SWITCH_WORD);
    return !state.Vebs.empty() && (word & SWITCH_HAS_VEB) && (word & SWITCH_MAY_LOOP);
}

std::optional<uint16_t> PortVlan(FUNCTION& function) {
    const uint8_t* properties = SwitchOf(function).Vsis.front().Properties;
    // The port VLAN counts only while insertion is on; otherwise the field may hold a number that
    // has no effect.
    if (!(Get(properties, VLAN_HANDLING) & VLAN_INSERT)) return std::nullopt;
    return Get(properties, PORT_VLAN);
}

}  // namespace brenq_model
