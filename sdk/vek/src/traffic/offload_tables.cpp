// The configurations that come with a table: IPsec associations, five-tuple and flow filters.
// A table keeps the size that it was allocated with, whatever the family reports later.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>

#include "adapter.h"
#include "traffic/offload_defaults.h"

namespace {

// ---- Tables

template <typename Entry>
bool EnsureTable(Entry** table, uint32_t* size, uint32_t wanted) {
    if (*table != nullptr) return true;
    *table = VekAllocate<Entry>(wanted);
    *size = wanted;
    return *table != nullptr;
}

// A family may hand the adapter's own table in.
template <typename Entry>
void CopyTable(Entry* to, const Entry* from, uint32_t count) {
    if (to != nullptr && from != nullptr) memmove(to, from, count * sizeof(Entry));
}

// Everything but the pointer to the table.
template <typename Record, typename Entry>
void CopySettings(Record* to, const Record& from, Entry* Record::*table) {
    Entry* const own = to->*table;
    *to = from;
    to->*table = own;
}

// ---- Filters for test packets that must not match the caller's

struct NUMBER_PAIR {
    uint16_t Source;
    uint16_t Destination;
};

constexpr uint32_t kProtocolCount = 3;
constexpr uint16_t kEtherTypeIpv4 = 0x0800;
constexpr VEK_MAC_TYPE kFirstMacTypeWithTcpOnly = 64;

// The numbers that have no factor in common with 30, two neighbours at a time.
NUMBER_PAIR Candidate(uint32_t n) {
    constexpr uint32_t kWheel = 30;
    constexpr uint32_t kSteps[] = {1, 7, 11, 13, 17, 19, 23, 29};
    const uint32_t base = (n + 1) * kWheel;
    return {static_cast<uint16_t>(base + kSteps[n % std::size(kSteps)]),
            static_cast<uint16_t>(base + kSteps[(n + 1) % std::size(kSteps)])};
}

bool Uses(const VEK_FIVE_TUPLE_FILTER& filter, NUMBER_PAIR pair) {
    return filter.SourceAddress == pair.Source || filter.SourcePort == pair.Source ||
           filter.DestinationAddress == pair.Destination ||
           filter.DestinationPort == pair.Destination;
}

bool Uses(const VEK_FLOW_FILTER& filter, NUMBER_PAIR pair) {
    return filter.SourceAddress[0] == pair.Source || filter.SourcePort == pair.Source ||
           filter.DestinationAddress[0] == pair.Destination ||
           filter.DestinationPort == pair.Destination;
}

void Describe(VEK_FIVE_TUPLE_FILTER* filter, NUMBER_PAIR pair, uint8_t protocol,
              VEK_MAC_TYPE type) {
    filter->SourceAddress = filter->SourcePort = pair.Source;
    filter->DestinationAddress = filter->DestinationPort = pair.Destination;
    filter->Protocol = type < kFirstMacTypeWithTcpOnly ? protocol : 0;
}

void Describe(VEK_FLOW_FILTER* filter, NUMBER_PAIR pair, uint8_t protocol, VEK_MAC_TYPE) {
    filter->VlanId = 1;
    filter->SourceAddress[3] = filter->SourcePort = pair.Source;
    filter->DestinationAddress[3] = filter->DestinationPort = pair.Destination;
    filter->FlexBytes = kEtherTypeIpv4;
    filter->Protocol = protocol;
}

template <typename Configuration>
void GenerateFilters(Configuration* configuration, uint32_t table_size, uint32_t candidates,
                     VEK_MAC_TYPE type) {
    const std::span table(configuration->Filters, table_size);
    uint32_t made = 0;
    for (uint32_t n = 0; n < candidates && made < std::size(configuration->Generated); ++n) {
        const NUMBER_PAIR pair = Candidate(n);
        if (std::ranges::any_of(table, [&](auto& filter) { return Uses(filter, pair); })) continue;
        Describe(&configuration->Generated[made], pair, made % kProtocolCount, type);
        ++made;
    }
}

// ---- The two kinds of filter

template <typename Configuration>
struct FILTER_KIND {
    uint32_t Kind;
    Configuration VEK_ADAPTER_STRUCTURE::*Stored;
    uint32_t VEK_ADAPTER_STRUCTURE::*TableSize;
    uint32_t Candidates;
};

constexpr FILTER_KIND<VEK_FIVE_TUPLE_CONFIGURATION> kFiveTuple = {
    VEK_FILTER_FIVE_TUPLE, &VEK_ADAPTER_STRUCTURE::FiveTuple,
    &VEK_ADAPTER_STRUCTURE::FiveTupleTableSize, 2000};
constexpr FILTER_KIND<VEK_FLOW_FILTER_CONFIGURATION> kFlow = {
    VEK_FILTER_FLOW, &VEK_ADAPTER_STRUCTURE::FlowFilter,
    &VEK_ADAPTER_STRUCTURE::FlowFilterTableSize, 8000};

template <typename Configuration>
VEK_STATUS SetFilters(VEK_ADAPTER_HANDLE handle, const FILTER_KIND<Configuration>& kind,
                      const Configuration* given, uint8_t generate) {
    if (!_VekIsAdapterHandleValid(handle) || given == nullptr) return VEK_INVALID_PARAMETER;
    Configuration& stored = handle->*kind.Stored;
    uint32_t& table_size = handle->*kind.TableSize;
    const uint32_t offered = VekGetFilterCapability(handle, kind.Kind);
    if (generate == 1) EnsureTable(&stored.Filters, &table_size, offered);
    if (stored.Filters == nullptr) return VEK_ALLOCATION_FAILED;

    CopySettings(&stored, *given, &Configuration::Filters);
    if (generate != 1) return VEK_SUCCESS;
    if (given->Filters == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t count = std::min(offered, table_size);
    CopyTable(stored.Filters, given->Filters, count);
    GenerateFilters(&stored, count, kind.Candidates, handle->MacType);
    return VEK_SUCCESS;
}

template <typename Configuration>
VEK_STATUS GetFilters(VEK_ADAPTER_HANDLE handle, const FILTER_KIND<Configuration>& kind,
                      Configuration* copy) {
    if (!_VekIsAdapterHandleValid(handle) || copy == nullptr) return VEK_INVALID_PARAMETER;
    const Configuration& stored = handle->*kind.Stored;
    const uint32_t offered = VekGetFilterCapability(handle, kind.Kind);
    CopySettings(copy, stored, &Configuration::Filters);
    CopyTable(copy->Filters, stored.Filters, std::min(offered, handle->*kind.TableSize));
    return VEK_SUCCESS;
}

// ---- IPsec

// For test packets, until a caller stores associations of his own; it protects nothing.
constexpr VEK_IPSEC_ASSOCIATION kTestAssociation = [] {
    VEK_IPSEC_ASSOCIATION association = {};
    std::ranges::fill(association.Key, VEK_TEST_KEY_WORD);
    association.Salt = 0x89AB'CDEF;
    association.Address[3] = 0xFFFF'FFFF;
    association.Spi = 1;
    return association;
}();

const VEK_IPSEC_ASSOCIATION* FindAssociation(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    const VEK_IPSEC_ASSOCIATION* table = handle->IpSec.Associations;
    return table != nullptr && index < handle->IpSecTableSize ? &table[index] : nullptr;
}

}  // namespace

VEK_STATUS VekSetFiveTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                              const VEK_FIVE_TUPLE_CONFIGURATION* configuration,
                                              uint8_t generate) {
    return SetFilters(handle, kFiveTuple, configuration, generate);
}

VEK_STATUS VekGetFiveTupleFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                              VEK_FIVE_TUPLE_CONFIGURATION* configuration) {
    return GetFilters(handle, kFiveTuple, configuration);
}

VEK_STATUS VekSetFlowFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                         const VEK_FLOW_FILTER_CONFIGURATION* configuration,
                                         uint8_t generate) {
    return SetFilters(handle, kFlow, configuration, generate);
}

VEK_STATUS VekGetFlowFilterConfiguration(VEK_ADAPTER_HANDLE handle,
                                         VEK_FLOW_FILTER_CONFIGURATION* configuration) {
    return GetFilters(handle, kFlow, configuration);
}

VEK_STATUS VekSetIpSecConfiguration(VEK_ADAPTER_HANDLE handle,
                                    const VEK_IPSEC_CONFIGURATION* configuration) {
    if (!_VekIsAdapterHandleValid(handle) || configuration == nullptr) return VEK_INVALID_PARAMETER;
    VEK_IPSEC_CONFIGURATION& stored = handle->IpSec;
    const uint32_t offered = VekGetMaxIpSecSaCount(handle);
    if (!EnsureTable(&stored.Associations, &handle->IpSecTableSize, offered)) {
        return VEK_ALLOCATION_FAILED;
    }
    CopySettings(&stored, *configuration, &VEK_IPSEC_CONFIGURATION::Associations);
    CopyTable(stored.Associations, configuration->Associations,
              std::min(offered, handle->IpSecTableSize));
    return VEK_SUCCESS;
}

VEK_STATUS VekGetIpSecConfiguration(VEK_ADAPTER_HANDLE handle,
                                    VEK_IPSEC_CONFIGURATION* configuration) {
    if (!_VekIsAdapterHandleValid(handle) || configuration == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t count = std::min(VekGetMaxIpSecSaCount(handle), handle->IpSecTableSize);
    CopySettings(configuration, handle->IpSec, &VEK_IPSEC_CONFIGURATION::Associations);
    CopyTable(configuration->Associations, handle->IpSec.Associations, count);
    return VEK_SUCCESS;
}

VEK_STATUS _VekInitializeIpSecConfiguration(VEK_ADAPTER_HANDLE handle) {
    // An adapter can do without the default, so a missing table is no failure.
    const uint32_t count = VekGetMaxIpSecSaCount(handle);
    if (count == 0) return VEK_SUCCESS;
    VEK_IPSEC_CONFIGURATION configuration = {};
    configuration.Associations = VekAllocate<VEK_IPSEC_ASSOCIATION>(count);
    if (configuration.Associations == nullptr) return VEK_SUCCESS;

    configuration.Associations[0] = kTestAssociation;
    configuration.Count = 1;
    configuration.TransmitEnabled = 1;
    configuration.ReceiveEnabled = 1;
    const VEK_STATUS status = VekSetIpSecConfiguration(handle, &configuration);
    VekFreeMemory(configuration.Associations);
    return status;
}

uint8_t VekGetCurrentIpSecSa(VEK_ADAPTER_HANDLE handle, VEK_IPSEC_ASSOCIATION* association) {
    const VEK_IPSEC_ASSOCIATION* current =
        _VekIsAdapterHandleValid(handle) ? FindAssociation(handle, handle->IpSec.Current) : nullptr;
    if (association != nullptr)
        *association = current != nullptr ? *current : VEK_IPSEC_ASSOCIATION{};
    return current != nullptr ? handle->IpSec.Current : 0;
}

VEK_STATUS VekSetCurrentIpSecSa(VEK_ADAPTER_HANDLE handle, uint8_t index,
                                VEK_IPSEC_ASSOCIATION* association) {
    if (handle == nullptr || association == nullptr) return VEK_SUCCESS;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_IPSEC_ASSOCIATION* chosen = FindAssociation(handle, index);
    if (chosen == nullptr) return VEK_INVALID_PARAMETER;
    handle->IpSec.Current = index;
    *association = *chosen;
    return VEK_SUCCESS;
}
