/*
 * Answers the firmware commands that build, change and list a function's switch. kCommands ties
 * each opcode to a handler, which finds its VSI or VEB by SEID in the function's
 * BRENQ_MODEL_SWITCH, checks the request, changes the state and returns a status, with any answer
 * put into the same command. Reset has to run first: it creates the main VSI, which stays at the
 * front of the list and which listing and deletion rely on. VSIs own their filters, so these
 * vanish together with them.
 */
#include "machine/models/brenq/switch.h"

#include <algorithm>
#include <cstring>

#include "machine/models/brenq/core/admin_queue.h"

namespace brenq_model {
namespace {

constexpr uint16_t FIRST_MAC_SEID = 0x002;
constexpr uint16_t FIRST_FUNCTION_SEID = 0x010;
constexpr uint16_t FIRST_VEB_SEID = 0x100;
constexpr uint16_t FIRST_VSI_SEID = 0x200;
// Every function numbers its elements within a block of its own. For function 2 the VEBs start at
// 0x100 + 2 * 16 = 0x120 and the VSIs at 0x200 + 2 * 64 = 0x280. Up to function 15 the VEBs end at
// 0x1FF, just below the first VSI.
constexpr uint32_t VEBS_PER_FUNCTION = 16;
constexpr uint32_t VSIS_PER_FUNCTION = 64;
constexpr uint32_t TUNNELS_PER_FUNCTION = 16;
constexpr uint32_t SEID_VALID = 0x8000;

constexpr BYTES SEID = {16, 2};

// The list of elements: a header, then the elements, all of one size.
constexpr uint32_t ELEMENT_BYTES = 16;
constexpr BYTES ELEMENTS_REPORTED = {0, 2};
constexpr BYTES ELEMENTS_IN_ALL = {2, 2};
constexpr BYTES ELEMENT_TYPE = {0, 1};
constexpr BYTES ELEMENT_SEID = {2, 2};
constexpr BYTES ELEMENT_UPLINK = {4, 2};
constexpr BYTES ELEMENT_DOWNLINK = {6, 2};
enum ELEMENT_KIND : uint8_t { MAC = 1, PHYSICAL_FUNCTION = 2, VEB = 17, VSI = 19 };

// The answer's VSI_NUMBER, VSIS_USED and VSIS_FREE lie at the same offsets as these three, so
// AddVsi takes all the parameters before Describe puts the answer.
constexpr BYTES NEW_VSI_CONNECTION = {18, 1};
constexpr BYTES NEW_VSI_VIRTUAL_FUNCTION = {20, 1};
constexpr BYTES NEW_VSI_FLAGS = {22, 2};
constexpr BYTES VSI_NUMBER = {18, 2};
constexpr BYTES VSIS_USED = {20, 2};
constexpr BYTES VSIS_FREE = {22, 2};

// An update leaves these bytes of the properties alone unless their section is marked valid.
constexpr BYTES VALID_SECTIONS = {0, 2};
constexpr struct {
    uint16_t Valid;
    BYTES Bytes;
} kSections[] = {
    {0x01, {2, 2}},   // switch
    {0x02, {6, 1}},   // security
    {0x04, {8, 5}},   // VLAN
    {0x40, {62, 2}},  // queue map
};

constexpr BYTES VEB_DOWNLINK = {18, 2};
constexpr BYTES VEB_FLAGS = {20, 2};
constexpr BYTES VEB_TRAFFIC_CLASSES = {22, 1};
constexpr BYTES NEW_VEB_SEID = {24, 2};
constexpr BYTES VEBS_USED = {24, 2};
constexpr BYTES VEBS_FREE = {26, 2};

constexpr BYTES FILTER_VSI = {18, 2};
constexpr BYTES ADDRESS_FILTER_COUNT = {16, 2};
constexpr uint32_t ADDRESS_FILTER_BYTES = 16;
constexpr BYTES ADDRESS_FILTER_VLAN = {6, 2};
constexpr BYTES ADDRESS_FILTER_FLAGS = {8, 2};
constexpr BYTES ADDRESS_FILTER_QUEUE = {10, 2};
constexpr BYTES CLOUD_FILTER_COUNT = {16, 1};
constexpr uint32_t CLOUD_FILTER_BYTES = 64;

constexpr BYTES PROMISCUOUS_FLAGS = {16, 2};
constexpr BYTES PROMISCUOUS_CHANGED = {18, 2};
constexpr BYTES PROMISCUOUS_VSI = {20, 2};

constexpr BYTES ETHERTYPE_ADDRESS = {16, 6};
constexpr BYTES ETHERTYPE = {22, 2};
constexpr BYTES ETHERTYPE_FLAGS = {24, 2};
constexpr BYTES ETHERTYPE_VSI = {26, 2};
constexpr BYTES ETHERTYPE_QUEUE = {28, 2};

constexpr BYTES TUNNEL_PORT = {16, 2};
constexpr BYTES TUNNEL_INDEX = {18, 1};
constexpr BYTES TUNNEL_TYPE = {21, 1};

// Searches linearly and returns null when no item matches. The pointer leads into the vector and
// is good only until items are added or erased.
template <typename ITEM, typename KEY>
ITEM* Find(std::vector<ITEM>& items, KEY ITEM::*key, uint32_t wanted) {
    const auto found = std::ranges::find(items, wanted, key);
    return found == items.end() ? nullptr : &*found;
}

// The lowest key from `first` on that no item has.
template <typename ITEM, typename KEY>
KEY FirstUnused(std::vector<ITEM>& items, KEY ITEM::*key, uint32_t first) {
    while (Find(items, key, first)) first++;
    // There is no upper bound here. Callers first check that fewer items exist than the block
    // holds, so a free key is found inside it. Gaps are filled again: with 0x200 and 0x202 taken,
    // the result is 0x201.
    return static_cast<KEY>(first);
}

BRENQ_MODEL_VEB* FindVeb(FUNCTION& function, uint32_t seid) {
    return Find(SwitchOf(function).Vebs, &BRENQ_MODEL_VEB::Seid, seid);
}

// Appends, so the main VSI keeps its place at the front. The reference holds until the list
// changes again.
BRENQ_MODEL_VSI& NewVsi(FUNCTION& function, uint16_t uplink) {
    auto& vsis = SwitchOf(function).Vsis;
    BRENQ_MODEL_VSI vsi;
    vsi.Seid = FirstUnused(vsis, &BRENQ_MODEL_VSI::Seid,
                           FIRST_VSI_SEID + function.Number * VSIS_PER_FUNCTION);
    // Numbers are therefore distinct across functions: the first VSI of function 1 has SEID 0x240
    // and number 64.
    vsi.Number = vsi.Seid - FIRST_VSI_SEID;
    vsi.Uplink = uplink;
    return vsis.emplace_back(vsi);
}

// ---- Elements

struct ELEMENT {
    ELEMENT_KIND Kind;
    uint16_t Seid;
    uint16_t Uplink;
    uint16_t Downlink;
};

// In the order of their SEIDs.
std::vector<ELEMENT> Elements(const BRENQ_MODEL_SWITCH& state) {
    // Needs at least one VSI, which Reset creates and DeleteElement refuses to remove.
    const uint16_t main_vsi = state.Vsis.front().Seid;
    std::vector<ELEMENT> elements = {
        {MAC, state.MacSeid, 0, main_vsi},
        {PHYSICAL_FUNCTION, state.FunctionSeid, main_vsi, 0},
    };
    for (const auto& veb : state.Vebs) {
        elements.push_back({VEB, veb.Seid, veb.Uplink, veb.Downlink});
    }
    for (const auto& vsi : state.Vsis) {
        elements.push_back({VSI, vsi.Seid, vsi.Uplink, state.FunctionSeid});
    }
    // ListElements depends on this order, as it resumes a listing by SEID.
    std::ranges::sort(elements, {}, &ELEMENT::Seid);
    return elements;
}

// From the SEID that is asked for; the answer names the first that had no room, or 0.
uint16_t ListElements(FUNCTION& function, COMMAND& command) {
    if (command.OnToolsQueue) return BRENQ_MODEL_WRONG_QUEUE;
    // At least the header must fit; with less, the subtraction below would wrap around.
    if (command.Room() < ELEMENT_BYTES) return BRENQ_MODEL_BAD_BUFFER;
    std::vector<ELEMENT> elements = Elements(SwitchOf(function));
    const size_t in_all = elements.size();
    // Comes after the count was taken, so every part of a long listing reports the same total.
    std::erase_if(elements, [&](const ELEMENT& e) { return e.Seid < command.Get(SEID); });
    // One record's room goes to the header: a buffer of 64 bytes takes 64 / 16 - 1 = 3 elements.
    const size_t reported = std::min<size_t>(elements.size(), command.Room() / ELEMENT_BYTES - 1);

    uint8_t* record = command.NewReply((1 + reported) * ELEMENT_BYTES);
    Put(record, ELEMENTS_REPORTED, reported);
    Put(record, ELEMENTS_IN_ALL, in_all);
    for (const ELEMENT& element : std::span(elements).first(reported)) {
        record += ELEMENT_BYTES;
        Put(record, ELEMENT_TYPE, element.Kind);
        Put(record, ELEMENT_SEID, element.Seid);
        Put(record, ELEMENT_UPLINK, element.Uplink);
        Put(record, ELEMENT_DOWNLINK, element.Downlink);
    }
    // The caller repeats the command with this SEID until it gets 0. With five elements and room
    // for three, the first answer names the fourth.
    command.Put(SEID, reported < elements.size() ? elements[reported].Seid : 0);
    return BRENQ_MODEL_DONE;
}

uint16_t DeleteElement(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_SWITCH& state = SwitchOf(function);
    const uint32_t seid = command.Get(SEID);
    // The main VSI must stay, because Elements and this very check read the front of the list.
    if (seid == state.Vsis.front().Seid) return BRENQ_MODEL_BAD_PARAMETER;
    const auto is_named = [&](const auto& element) { return element.Seid == seid; };
    // One opcode serves both kinds, whose SEIDs come from separate ranges. The MAC and the
    // function itself are in neither list and so are not found. Elements that name the deleted one
    // as their uplink or downlink keep that SEID.
    const size_t deleted =
        std::erase_if(state.Vsis, is_named) + std::erase_if(state.Vebs, is_named);
    return deleted != 0 ? BRENQ_MODEL_DONE : BRENQ_MODEL_NOT_FOUND;
}

// ---- VSIs

void Describe(FUNCTION& function, const BRENQ_MODEL_VSI& vsi, COMMAND& command) {
    const size_t used = SwitchOf(function).Vsis.size();
    command.Put(SEID, vsi.Seid);
    command.Put(VSI_NUMBER, vsi.Number);
    command.Put(VSIS_USED, used);
    command.Put(VSIS_FREE, VSIS_PER_FUNCTION - used);
}

// A VSI or VEB can hang from the port's MAC or from a VEB, not from another VSI.
bool IsUplink(FUNCTION& function, uint32_t seid) {
    return seid == SwitchOf(function).MacSeid || FindVeb(function, seid);
}

uint16_t AddVsi(FUNCTION& function, COMMAND& command) {
    if (command.Data.size() < sizeof(BRENQ_MODEL_VSI::Properties)) return BRENQ_MODEL_BAD_BUFFER;
    if (!IsUplink(function, command.Get(SEID))) return BRENQ_MODEL_NOT_FOUND;
    // All checks come before NewVsi, so a refused command leaves the switch as it was.
    if (SwitchOf(function).Vsis.size() >= VSIS_PER_FUNCTION) return BRENQ_MODEL_NO_ROOM;
    BRENQ_MODEL_VSI& vsi = NewVsi(function, command.Get(SEID));
    vsi.Connection = command.Get(NEW_VSI_CONNECTION);
    vsi.VirtualFunction = command.Get(NEW_VSI_VIRTUAL_FUNCTION);
    vsi.Flags = command.Get(NEW_VSI_FLAGS);
    std::memcpy(vsi.Properties, command.Data.data(), sizeof vsi.Properties);
    Describe(function, vsi, command);
    return BRENQ_MODEL_DONE;
}

uint16_t UpdateVsi(FUNCTION& function, COMMAND& command) {
    if (command.OnToolsQueue) return BRENQ_MODEL_WRONG_QUEUE;
    BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(SEID));
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    if (command.Data.size() < sizeof vsi->Properties) return BRENQ_MODEL_BAD_BUFFER;
    // The merge is done in a copy of the request: sections not marked valid get the VSI's present
    // bytes, then the whole block is stored. With only 0x04 marked, bytes 8 to 12 are new while 2,
    // 3, 6, 62 and 63 stay. Bytes outside the listed sections, the valid marks among them, come
    // from the request in any case.
    std::vector<uint8_t> properties = command.Data;
    for (const auto& section : kSections) {
        if (Get(properties.data(), VALID_SECTIONS) & section.Valid) continue;
        Put(properties.data(), section.Bytes, Get(vsi->Properties, section.Bytes));
    }
    std::memcpy(vsi->Properties, properties.data(), sizeof vsi->Properties);
    Describe(function, *vsi, command);
    return BRENQ_MODEL_DONE;
}

uint16_t GetVsi(FUNCTION& function, COMMAND& command) {
    if (command.OnToolsQueue) return BRENQ_MODEL_WRONG_QUEUE;
    const BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(SEID));
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    uint8_t* reply = command.NewReply(sizeof vsi->Properties);
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    std::memcpy(reply, vsi->Properties, sizeof vsi->Properties);
    Describe(function, *vsi, command);
    return BRENQ_MODEL_DONE;
}

// ---- VEBs

uint16_t AddVeb(FUNCTION& function, COMMAND& command) {
    auto& vebs = SwitchOf(function).Vebs;
    const uint16_t uplink = command.Get(SEID);
    const uint16_t downlink = command.Get(VEB_DOWNLINK);
    // A VEB with neither uplink nor downlink is allowed. If just one of them is 0, the lookup
    // below fails and the command is refused.
    const bool floating = uplink == 0 && downlink == 0;
    if (!floating && !(IsUplink(function, uplink) && FindVsi(function, downlink))) {
        return BRENQ_MODEL_NOT_FOUND;
    }
    if (vebs.size() >= VEBS_PER_FUNCTION) return BRENQ_MODEL_NO_ROOM;
    // The count was checked above, so the SEID stays within this function's block of 16.
    const uint16_t seid = FirstUnused(vebs, &BRENQ_MODEL_VEB::Seid,
                                      FIRST_VEB_SEID + function.Number * VEBS_PER_FUNCTION);
    vebs.push_back({seid, uplink, downlink, static_cast<uint16_t>(command.Get(VEB_FLAGS)),
                    static_cast<uint8_t>(command.Get(VEB_TRAFFIC_CLASSES))});
    command.Put(NEW_VEB_SEID, seid);
    return BRENQ_MODEL_DONE;
}

uint16_t GetVeb(FUNCTION& function, COMMAND& command) {
    const BRENQ_MODEL_VEB* veb = FindVeb(function, command.Get(SEID));
    if (!veb) return BRENQ_MODEL_NOT_FOUND;
    const size_t used = SwitchOf(function).Vebs.size();
    command.Put(VEB_DOWNLINK, veb->Downlink);
    command.Put(VEB_FLAGS, veb->Flags);
    command.Put(VEBS_USED, used);
    // Cannot drop below zero through commands, since AddVeb stops at the limit.
    command.Put(VEBS_FREE, VEBS_PER_FUNCTION - used);
    return BRENQ_MODEL_DONE;
}

// ---- Filters. Adding one twice keeps one; removing one that is not there is no error.

enum class CHANGE { ADD, REMOVE };

// One body serves both opcodes: each record first removes its match, and only ADD then appends.
// Adding a known filter thus replaces its flags and queue.
template <CHANGE change>
uint16_t ChangeAddressFilters(FUNCTION& function, COMMAND& command) {
    // This command's SEID carries a valid bit, and XOR both strips and checks it. 0x8201 becomes
    // 0x0201 and is looked up; 0x0201 without the bit becomes 0x8201, far beyond the SEIDs handed
    // out, and is not found.
    BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(FILTER_VSI) ^ SEID_VALID);
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    const uint32_t size = command.Get(ADDRESS_FILTER_COUNT) * ADDRESS_FILTER_BYTES;
    // Checked for the whole batch before the first change, so a short buffer alters no filter.
    if (command.Data.size() < size) return BRENQ_MODEL_BAD_BUFFER;
    for (uint32_t at = 0; at < size; at += ADDRESS_FILTER_BYTES) {
        const uint8_t* record = &command.Data[at];
        BRENQ_MODEL_ADDRESS_FILTER filter;
        std::memcpy(filter.Address, record, sizeof filter.Address);
        filter.Vlan = Get(record, ADDRESS_FILTER_VLAN);
        filter.Flags = Get(record, ADDRESS_FILTER_FLAGS);
        filter.Queue = Get(record, ADDRESS_FILTER_QUEUE);
        // Address and VLAN together identify a filter; flags and queue do not count, so a removal
        // need not repeat them.
        std::erase_if(vsi->AddressFilters, [&](const auto& old) {
            return std::ranges::equal(old.Address, filter.Address) && old.Vlan == filter.Vlan;
        });
        if (change == CHANGE::ADD) vsi->AddressFilters.push_back(filter);
    }
    return BRENQ_MODEL_DONE;
}

// Unlike the address filters, this takes a single filter from the request itself, needs no data
// buffer and expects the SEID without the valid bit.
template <CHANGE change>
uint16_t ChangeEtherTypeFilter(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(ETHERTYPE_VSI));
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    BRENQ_MODEL_ETHERTYPE_FILTER filter;
    std::memcpy(filter.Address, command.Request.Bytes + ETHERTYPE_ADDRESS.At,
                sizeof filter.Address);
    filter.EtherType = command.Get(ETHERTYPE);
    filter.Flags = command.Get(ETHERTYPE_FLAGS);
    filter.Queue = command.Get(ETHERTYPE_QUEUE);
    // Here the address and the EtherType form the key.
    std::erase_if(vsi->EtherTypeFilters, [&](const auto& old) {
        return std::ranges::equal(old.Address, filter.Address) && old.EtherType == filter.EtherType;
    });
    if (change == CHANGE::ADD) vsi->EtherTypeFilters.push_back(filter);
    return BRENQ_MODEL_DONE;
}

// The whole record of 64 bytes is the key. A removal must repeat exactly what was added, and
// records that differ in one byte are separate filters.
template <CHANGE change>
uint16_t ChangeCloudFilters(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(FILTER_VSI));
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    const uint32_t size = command.Get(CLOUD_FILTER_COUNT) * CLOUD_FILTER_BYTES;
    if (command.Data.size() < size) return BRENQ_MODEL_BAD_BUFFER;
    for (uint32_t at = 0; at < size; at += CLOUD_FILTER_BYTES) {
        const uint8_t* record = &command.Data[at];
        const std::vector<uint8_t> filter(record, record + CLOUD_FILTER_BYTES);
        std::erase(vsi->CloudFilters, filter);
        if (change == CHANGE::ADD) vsi->CloudFilters.push_back(filter);
    }
    return BRENQ_MODEL_DONE;
}

uint16_t SetPromiscuous(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_VSI* vsi = FindVsi(function, command.Get(PROMISCUOUS_VSI));
    if (!vsi) return BRENQ_MODEL_NOT_FOUND;
    const uint32_t changed = command.Get(PROMISCUOUS_CHANGED);
    // Only bits named in the change mask move. With 0b0011 set, a mask of 0b0110 and flags of
    // 0b0100, the result is 0b0101.
    vsi->Promiscuous = (vsi->Promiscuous & ~changed) | (command.Get(PROMISCUOUS_FLAGS) & changed);
    return BRENQ_MODEL_DONE;
}

// ---- Tunnel ports

uint16_t AddTunnel(FUNCTION& function, COMMAND& command) {
    auto& tunnels = SwitchOf(function).Tunnels;
    if (tunnels.size() >= TUNNELS_PER_FUNCTION) return BRENQ_MODEL_NO_ROOM;
    // The limit checked above keeps the index at 15 or less. A deleted tunnel's index is given out
    // again, and the same port added twice gets two indexes.
    const uint8_t index = FirstUnused(tunnels, &BRENQ_MODEL_TUNNEL::Index, 0);
    tunnels.push_back({index, static_cast<uint16_t>(command.Get(TUNNEL_PORT)),
                       static_cast<uint8_t>(command.Get(TUNNEL_TYPE))});
    command.Put(TUNNEL_INDEX, index);
    return BRENQ_MODEL_DONE;
}

uint16_t DeleteTunnel(FUNCTION& function, COMMAND& command) {
    // Goes by the index that AddTunnel returned, not by the port number.
    const size_t deleted = std::erase_if(SwitchOf(function).Tunnels, [&](const auto& tunnel) {
        return tunnel.Index == command.Get(TUNNEL_INDEX);
    });
    return deleted != 0 ? BRENQ_MODEL_DONE : BRENQ_MODEL_NOT_FOUND;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<ListElements>(0x0200),
    Command<AddVsi>(0x0210),
    Command<UpdateVsi>(0x0211),
    Command<GetVsi>(0x0212),
    Command<AddVeb>(0x0230),
    Command<GetVeb>(0x0232),
    Command<DeleteElement>(0x0243),
    Command<ChangeAddressFilters<CHANGE::ADD>>(0x0250),
    Command<ChangeAddressFilters<CHANGE::REMOVE>>(0x0251),
    Command<SetPromiscuous>(0x0254),
    Command<ChangeEtherTypeFilter<CHANGE::ADD>>(0x025A),
    Command<ChangeEtherTypeFilter<CHANGE::REMOVE>>(0x025B),
    Command<ChangeCloudFilters<CHANGE::ADD>>(0x025C),
    Command<ChangeCloudFilters<CHANGE::REMOVE>>(0x025D),
    Command<AddTunnel>(0x0B00),
    Command<DeleteTunnel>(0x0B01),
};

void Reset(FUNCTION& function, RESET kind) {
    // A reset of the function alone keeps its VSIs, VEBs, filters and tunnels; every other kind
    // builds the switch anew.
    if (kind == RESET::FUNCTION) return;
    BRENQ_MODEL_SWITCH& state = SwitchOf(function);
    state = {};
    state.MacSeid = FIRST_MAC_SEID + function.Port;
    state.FunctionSeid = FIRST_FUNCTION_SEID + function.Number;
    // Has to follow the lines above, as it needs the MAC's SEID and an empty list. The main VSI
    // then gets the first SEID of the function's block.
    NewVsi(function, state.MacSeid);
}

}  // namespace

extern const TOPIC kSwitchTopic = {.Commands = kCommands, .Reset = Reset};

BRENQ_MODEL_SWITCH& SwitchOf(FUNCTION& function) { return function.State.Of<BRENQ_MODEL_SWITCH>(); }

BRENQ_MODEL_VSI* FindVsi(FUNCTION& function, uint32_t seid) {
    return Find(SwitchOf(function).Vsis, &BRENQ_MODEL_VSI::Seid, seid);
}

}  // namespace brenq_model

using namespace brenq_model;

// This is the live state, not a copy. Changes made through it bypass the handlers' checks, so the
// main VSI must be left at the front.
BRENQ_MODEL_SWITCH& BrenqModelSwitch(MACHINE_DEVICE* device) {
    return SwitchOf(ENTRY(device).Function);
}
