#include "module3/traffic/lorvex_filters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <span>

#include "adapter.h"
#include "module3/hardware/v129/lorvex_strandel.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_byte_order.h"
#include "module3/traffic/lorvex_queue_mode.h"
#include "module3/traffic/lorvex_ring_access.h"
#include "registers/repeated_write.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t TUPLE_SOURCE(uint32_t filter) { return 0xE000 + 4 * filter; }
constexpr uint32_t TUPLE_DESTINATION(uint32_t filter) { return 0xE200 + 4 * filter; }
constexpr uint32_t TUPLE_PORTS(uint32_t filter) { return 0xE400 + 4 * filter; }
constexpr BIT_FIELD TUPLE_PORTS_DESTINATION = Bits(31, 16);
constexpr uint32_t TUPLE_CONTROL(uint32_t filter) { return 0xE600 + 4 * filter; }
constexpr BIT_FIELD TUPLE_CONTROL_QUEUE_ENABLE = Bits(31, 31);
constexpr uint32_t TUPLE_CONTROL_ANY_POOL = 1u << 30;
constexpr BIT_FIELD TUPLE_CONTROL_MASK = Bits(29, 25);
constexpr BIT_FIELD TUPLE_CONTROL_PRIORITY = Bits(4, 2);
constexpr BIT_FIELD TUPLE_CONTROL_PROTOCOL = Bits(1, 0);
constexpr uint32_t TUPLE_ACTION(uint32_t filter) { return 0xE800 + 4 * filter; }
constexpr BIT_FIELD TUPLE_ACTION_QUEUE = Bits(27, 21);

constexpr BIT_FIELD ETHER_TYPE_QUEUE_NUMBER = Bits(22, 16);

constexpr uint16_t ETHER_TYPE_BCN = 0x8886;
constexpr uint32_t BCN_TAG = 0x8B00;
constexpr uint32_t BCN_TAG_ETHER_TYPE = uint32_t{ETHER_TYPE_BCN} << 16;
constexpr uint32_t BCN_CONTROL = 0x4A90;
constexpr uint32_t BCN_CONTROL_CLASSES = 0xFF;
constexpr uint32_t BCN_CONTROL_CLEARED = 1u << 31 | BCN_CONTROL_CLASSES;

constexpr uint32_t ETHER_TYPE_FILTERS = 8;
constexpr uint32_t TUPLE_FILTERS = 128;
constexpr uint32_t FLOW_FILTERS = 8191;

constexpr uint8_t FLOW_TYPE_L4 = 0x3;
constexpr uint8_t FLOW_TYPE_FURTHER = 0x4;
constexpr uint8_t FLOW_TYPE_TUNNELLED = 0x10;
constexpr uint8_t FLOW_NO_L4 = 0;
constexpr uint8_t FLOW_UDP = 1;
constexpr uint8_t FLOW_TCP = 2;
constexpr uint8_t FLOW_SCTP = 3;
constexpr BIT_FIELD FLOW_HASH_INDEX = Bits(31, 16);

constexpr struct {
    uint8_t Code;
    uint8_t Type;
} kFlowTypes[] = {
    {0, FLOW_TCP},
    {1, FLOW_UDP},
    {2, FLOW_SCTP},
    {10, FLOW_TYPE_TUNNELLED | FLOW_TCP},
    {11, FLOW_TYPE_TUNNELLED | FLOW_UDP},
    {12, FLOW_TYPE_TUNNELLED | FLOW_SCTP},
    {13, FLOW_TYPE_TUNNELLED | FLOW_NO_L4},
};

constexpr uint32_t kExtendedMode = 0x40'0000;
constexpr uint32_t kFlowTableAllocation = 3;

constexpr VEK_FIVE_TUPLE_FILTER kDefaultTuple = {
    .SourceAddress = 20,
    .DestinationAddress = 21,
    .SourcePort = 20,
    .DestinationPort = 21,
    .Protocol = 0,
    .Queue = 1,
    .Mask = 0,
    .Priority = 1,
    .QueueEnabled = 1,
    .Remove = 1,
    .Reserved = {},
};

VEK_STATUS ChangeField(VEK_ADAPTER_HANDLE handle, uint32_t offset, BIT_FIELD field, uint32_t bits,
                       uint32_t set = 0) {
    return VekWriteMacRegister32(
        handle, offset, PutBits(_VekReadMacRegister32Value(handle, offset), field, bits) | set);
}

// ---- Five-tuple filters

void ProgramTuple(VEK_ADAPTER_HANDLE handle, uint32_t filter, const VEK_FIVE_TUPLE_FILTER& entry) {
    const uint32_t ports =
        PutBits(uint32_t{_VekLorvexSwap16(entry.SourcePort)}, TUPLE_PORTS_DESTINATION,
                _VekLorvexSwap16(entry.DestinationPort));
    uint32_t control = PutBits(TUPLE_CONTROL_ANY_POOL, TUPLE_CONTROL_PROTOCOL, entry.Protocol);
    control = PutBits(control, TUPLE_CONTROL_PRIORITY, entry.Priority);
    control = PutBits(control, TUPLE_CONTROL_MASK, entry.Mask);
    control = PutBits(control, TUPLE_CONTROL_QUEUE_ENABLE, entry.QueueEnabled == 1);

    (void)VekWriteMacRegister32(handle, TUPLE_SOURCE(filter),
                                _VekLorvexSwap32(entry.SourceAddress));
    (void)VekWriteMacRegister32(handle, TUPLE_DESTINATION(filter),
                                _VekLorvexSwap32(entry.DestinationAddress));
    (void)VekWriteMacRegister32(handle, TUPLE_PORTS(filter), ports);
    (void)VekWriteMacRegister32(handle, TUPLE_CONTROL(filter), control);
    (void)ChangeField(handle, TUPLE_ACTION(filter), TUPLE_ACTION_QUEUE, entry.Queue);
}

void ClearTuples(VEK_ADAPTER_HANDLE handle, uint32_t count) {
    for (uint32_t filter = 0; filter < count; ++filter) {
        (void)_VekLorvexClearTupleFilter(handle, filter);
    }
}

// ---- Flow filters

struct FLOW {
    lorvex_stdl_flow_input Input;
    lorvex_stdl_flow_input Mask;
};

struct FLOW_DIGEST {
    uint32_t FirstWord;
    uint32_t OtherWords;  // by exclusive or
};

uint8_t FlowTypeOf(uint8_t code) {
    for (const auto& row : kFlowTypes) {
        if (row.Code == code) return row.Type;
    }
    return FLOW_NO_L4;
}

// A field that is 0 is not compared.
template <typename Field>
void TakeField(Field value, Field* input, Field* mask) {
    *input = value;
    if (value == 0) *mask = 0;
}

FLOW FlowOf(const VEK_FLOW_FILTER& entry, bool extended) {
    FLOW flow = {};
    auto& [input, mask] = flow;
    std::memset(&mask, 0xFF, sizeof mask);
    mask.pool = mask.vlan = mask.bucket_hash = 0;

    TakeField(_VekLorvexSwap32(entry.SourceAddress[3]), input.second_address, mask.second_address);
    TakeField(_VekLorvexSwap32(entry.DestinationAddress[3]), input.first_address,
              mask.first_address);
    TakeField(_VekLorvexSwap16(entry.FlexBytes), &input.flex_bytes, &mask.flex_bytes);
    if (extended) {
        TakeField(entry.ExtendedA, input.inner_mac, mask.inner_mac);
        TakeField(_VekLorvexSwap16(entry.ExtendedB), &input.tunnel_type, &mask.tunnel_type);
        TakeField(_VekLorvexSwap32(entry.ExtendedC), &input.tunnel_id, &mask.tunnel_id);
    }

    // The controller matches the ports of TCP and UDP alone.
    input.flow_type = FlowTypeOf(entry.Protocol);
    const uint8_t protocol = input.flow_type & FLOW_TYPE_L4;
    if (protocol == FLOW_TCP || protocol == FLOW_UDP) {
        input.first_port = _VekLorvexSwap16(entry.SourcePort);
        input.second_port = _VekLorvexSwap16(entry.DestinationPort);
    }
    if (protocol == FLOW_NO_L4) mask.first_port = mask.second_port = 0;
    return flow;
}

FLOW_DIGEST DigestOf(const lorvex_stdl_flow_input& input) {
    const auto words = std::bit_cast<std::array<uint32_t, sizeof input / sizeof(uint32_t)>>(input);
    FLOW_DIGEST digest = {words[0], 0};
    for (const uint32_t word : std::span(words).subspan(1)) digest.OtherWords ^= word;
    return digest;
}

void AddFlow(lorvex_hw* hw, FLOW flow, uint16_t index, uint8_t queue, bool perfect, bool extended) {
    if (perfect) {
        (void)lorvex_stdl_add_perfect_filter_V129(hw, &flow.Input, &flow.Mask, index, queue,
                                                  extended);
        return;
    }
    const FLOW_DIGEST digest = DigestOf(flow.Input);
    lorvex_stdl_add_signature_filter_V129(hw, digest.FirstWord, digest.OtherWords, queue);
}

void ProgramFlows(VEK_ADAPTER_HANDLE handle, std::span<const VEK_FLOW_FILTER> entries) {
    lorvex_hw* hw = _VekLorvexHw(handle);
    if (handle->FlowFilter.Reinitialize == 1) (void)lorvex_reinit_stdl_tables_V129(hw);
    const bool perfect = handle->FlowFilter.PerfectMatch == 1;
    const bool extended = !entries.empty() && entries[0].Mode == kExtendedMode;
    (void)(perfect ? lorvex_init_stdl_perfect_V129(hw, kFlowTableAllocation, extended)
                   : lorvex_init_stdl_signature_V129(hw, kFlowTableAllocation));

    for (uint16_t index = 0; index < entries.size(); ++index) {
        const VEK_FLOW_FILTER& entry = entries[index];
        const FLOW flow = FlowOf(entry, extended);
        if (entry.Remove == 0) AddFlow(hw, flow, index, entry.Queue, perfect, extended);
        if (entry.Remove == 1) {
            (void)_VekLorvexRemoveStrandelFilter(handle, flow.Input, flow.Mask, index, perfect);
        }
    }
}

// ---- Receive addresses

bool CoversQueue(VEK_ADAPTER_HANDLE handle, uint64_t pools, uint32_t queue,
                 uint32_t queues_per_pool, uint8_t pool_mode) {
    if (handle->MacType < VEK_MAC_V129) return pools == queue || pools == queue % queues_per_pool;
    const uint32_t pool = pool_mode == 1 ? queue / queues_per_pool : queue % queues_per_pool;
    return (pools >> pool % 64 & 1) != 0;
}

}  // namespace

uint32_t _VekLorvexGetFilterCapability(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    if (handle->MacType <= VEK_MAC_V128) return 0;
    if (kind == VEK_FILTER_ETHER_TYPE) return ETHER_TYPE_FILTERS;
    if (kind == VEK_FILTER_FIVE_TUPLE) return TUPLE_FILTERS;
    return kind == VEK_FILTER_FLOW ? FLOW_FILTERS : 0;
}

VEK_STATUS _VekLorvexInitializeFiveTupleConfiguration(VEK_ADAPTER_HANDLE handle) {
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FIVE_TUPLE);
    if (count == 0) return VEK_SUCCESS;
    VEK_FIVE_TUPLE_CONFIGURATION configuration = {};
    configuration.Filters = VekAllocate<VEK_FIVE_TUPLE_FILTER>(count);
    if (configuration.Filters == nullptr) return VEK_SUCCESS;
    configuration.Filters[0] = kDefaultTuple;
    configuration.ClearFirst = 1;
    (void)VekSetFiveTupleFilterConfiguration(handle, &configuration, 1);
    VekFreeMemory(configuration.Filters);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupTupleFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FIVE_TUPLE);
    VekDebugPrint(VEK_TRACE_ENTRY, "In function %s\n", __func__);
    if (enable == 0) {
        ClearTuples(handle, count);
        return VEK_SUCCESS;
    }
    const VEK_FIVE_TUPLE_CONFIGURATION& configuration = handle->FiveTuple;
    if (enable != 1 || configuration.Filters == nullptr) return VEK_INITIALIZATION_FAILED;

    if (configuration.ClearFirst == 1) ClearTuples(handle, count);
    for (uint32_t filter = 0; filter < std::min(count, handle->FiveTupleTableSize); ++filter) {
        const VEK_FIVE_TUPLE_FILTER& entry = configuration.Filters[filter];
        if (entry.Remove == 0 && entry.SourceAddress != 0) ProgramTuple(handle, filter, entry);
        if (entry.Remove == 1) (void)_VekLorvexClearTupleFilter(handle, filter);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexClearTupleFilter(VEK_ADAPTER_HANDLE handle, uint32_t filter) {
    (void)ChangeField(handle, TUPLE_ACTION(filter), TUPLE_ACTION_QUEUE, 0);
    (void)VekWriteMacRegister32(handle, TUPLE_CONTROL(filter), 0);
    (void)VekWriteMacRegister32(handle, TUPLE_SOURCE(filter), 0);
    (void)VekWriteMacRegister32(handle, TUPLE_DESTINATION(filter), 0);
    return VekWriteMacRegister32(handle, TUPLE_PORTS(filter), 0);
}

VEK_STATUS _VekLorvexSetupStrandelFilters(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    const uint32_t count = VekGetFilterCapability(handle, VEK_FILTER_FLOW);
    VekDebugPrint(VEK_TRACE_ENTRY, "In function %s\n", __func__);
    if (enable == 0) {
        (void)lorvex_reinit_stdl_tables_V129(_VekLorvexHw(handle));
        return VEK_SUCCESS;
    }
    if (enable != 1 || handle->FlowFilter.Filters == nullptr) return VEK_INITIALIZATION_FAILED;
    ProgramFlows(handle,
                 {handle->FlowFilter.Filters, std::min(count, handle->FlowFilterTableSize)});
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexRemoveStrandelFilter(VEK_ADAPTER_HANDLE handle, lorvex_stdl_flow_input input,
                                          lorvex_stdl_flow_input mask, uint16_t index,
                                          uint8_t perfect) {
    uint32_t hash = 0;
    if (perfect == 1) {
        const bool has_l4 = (input.flow_type & FLOW_TYPE_L4) != FLOW_NO_L4;
        mask.flow_type = FLOW_TYPE_FURTHER | (has_l4 ? FLOW_TYPE_L4 : 0);  // as the add has it
        lorvex_stdl_compute_perfect_hash_V129(&input, &mask);
        hash = PutBits(uint32_t{input.bucket_hash}, FLOW_HASH_INDEX, index);
    } else {
        const FLOW_DIGEST digest = DigestOf(input);
        hash = lorvex_stdl_compute_signature_hash_V129(digest.FirstWord, digest.OtherWords);
    }
    (void)VekWriteMacRegister32(handle, LORVEX_STDL_HASH, hash);
    return VekWriteMacRegister32(handle, LORVEX_STDL_COMMAND, LORVEX_STDL_COMMAND_REMOVE);
}

VEK_STATUS _VekLorvexSetupBcnFilter(VEK_ADAPTER_HANDLE handle, uint8_t queue, uint8_t filter,
                                    uint16_t ether_type, uint8_t enable) {
    const uint32_t queues = VekGetRxQueueCount(handle);
    const uint32_t filters = VekGetFilterCapability(handle, VEK_FILTER_ETHER_TYPE);
    if (handle->MacType < VEK_MAC_V129 || filters == 0 || queues == 0) return VEK_NOT_IMPLEMENTED;
    queue %= queues;
    filter %= filters;

    if (enable != 1) {
        (void)VekWriteMacRegister32(handle, BCN_TAG, 0);
        (void)VekWriteMacRegister32(handle, BCN_CONTROL, 0);
        (void)VekWriteMacRegister32(handle, LORVEX_ETHER_TYPE_FILTER(filter), 0);
        return VEK_SUCCESS;
    }
    uint32_t match = LORVEX_ETHER_TYPE_ENABLE | ETHER_TYPE_BCN;
    if (ether_type == ETHER_TYPE_BCN) {
        (void)_VekChangeMacRegister32(handle, BCN_TAG, 0, BCN_TAG_ETHER_TYPE);
        (void)_VekChangeMacRegister32(handle, BCN_CONTROL, BCN_CONTROL_CLEARED,
                                      BCN_CONTROL_CLASSES);
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Queue %d and filter %d for BCN\n", queue, filter);
        match |= LORVEX_ETHER_TYPE_BCN;
    }
    (void)VekWriteMacRegister32(handle, LORVEX_ETHER_TYPE_FILTER(filter), match);
    (void)ChangeField(handle, LORVEX_ETHER_TYPE_QUEUE(filter), ETHER_TYPE_QUEUE_NUMBER, queue,
                      LORVEX_ETHER_TYPE_QUEUE_ENABLE);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexEnableBcn(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (handle->MacType <= VEK_MAC_V128) {
        return enable != 0 ? VEK_FEATURE_NOT_SUPPORTED : VEK_SUCCESS;
    }
    (void)_VekChangeMacRegister32(handle, BCN_CONTROL, BCN_CONTROL_CLEARED,
                                  enable == 1 ? BCN_CONTROL_CLASSES : 0);
    if (enable == 1) (void)_VekChangeMacRegister32(handle, BCN_TAG, 0, BCN_TAG_ETHER_TYPE);
    return VEK_SUCCESS;
}

uint8_t _VekLorvexFindReceiveAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                     uint32_t queue) {
    if (address == nullptr) return 0;
    uint32_t queues_per_pool = 1;
    uint8_t pool_mode = 0;
    (void)VekGetQueueLimits(handle, nullptr, &queues_per_pool, &pool_mode);
    // Without pools every entry is the port's, whatever pool it had.
    const bool any_pool = _VekLorvexIsLaterPort(handle) && !_VekLorvexHasPools(handle);
    const uint32_t count = VekGetReceiveAddressCount(handle);
    for (uint32_t index = 0; index < count; ++index) {
        uint8_t held[6] = {};
        uint64_t pools = 0;
        uint8_t valid = 0;
        (void)VekReadReceiveAddress(handle, index, held, &pools, &valid);
        if (valid == 0 || std::memcmp(held, address, sizeof held) != 0) continue;
        if (any_pool || CoversQueue(handle, pools, queue, queues_per_pool, pool_mode)) return 1;
    }
    return 0;
}
