// Random rows for an adapter's IPsec associations and five-tuple filters.
#include <algorithm>
#include <cstdlib>

#include "tulm/feature_entries.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kIpSecModes = 3;
constexpr uint32_t kProtocols = 3;
constexpr uint32_t kFilterMasks = 31;
constexpr uint32_t kFilterPriorities = 7;

// Only the adapters with this many associations take any number of different addresses.
constexpr uint32_t kAssociationsWithOwnAddress = 256;
constexpr uint32_t kSharedAddresses = 128;

uint32_t Random() { return static_cast<uint32_t>(std::rand()); }

void FillAssociation(VEK_IPSEC_ASSOCIATION* row, uint32_t index, uint32_t capacity) {
    for (uint32_t& word : row->Key) word = Random();
    row->Salt = Random();
    row->Address[3] =
        capacity == kAssociationsWithOwnAddress ? Random() : Random() % kSharedAddresses;
    row->Spi = Random();
    row->Mode = index % kIpSecModes;
    row->TcpSequence = index;
    row->Sequence = index;
    row->Remove = 0;
    row->Ipv6 = 0;
}

void FillFilter(VEK_FIVE_TUPLE_FILTER* row, uint32_t index, uint32_t queues) {
    row->SourceAddress = Random();
    row->DestinationAddress = Random();
    row->SourcePort = static_cast<uint16_t>(Random());
    row->DestinationPort = static_cast<uint16_t>(Random());
    row->Protocol = static_cast<uint8_t>(index % kProtocols);
    row->Queue = static_cast<uint8_t>(index % queues);
    row->Mask = static_cast<uint8_t>(index % kFilterMasks);
    row->Priority = static_cast<uint8_t>(index % kFilterPriorities + 1);
    row->QueueEnabled = 1;
    row->Remove = 0;
}

template <typename COUNT>
void CutToCapacity(COUNT* count, uint32_t capacity) {
    if (*count > capacity) *count = static_cast<COUNT>(capacity);
}

}  // namespace

VEK_STATUS TulmGenerateIpSecAssociations(TULM_ADAPTER_NODE* adapter,
                                         VEK_IPSEC_CONFIGURATION* configuration) {
    if (adapter == nullptr || configuration == nullptr || configuration->Associations == nullptr) {
        return VEK_INVALID_PARAMETER;
    }
    VEK_IPSEC_CONFIGURATION present{};
    (void)VekGetIpSecConfiguration(adapter->VekHandle, &present);
    const uint32_t capacity = VekGetMaxIpSecSaCount(adapter->VekHandle);
    CutToCapacity(&present.Count, capacity);
    CutToCapacity(&configuration->Count, capacity);

    if (configuration->Count > 0) {
        VEK_IPSEC_ASSOCIATION* rows = configuration->Associations;
        for (uint32_t i = configuration->Count; i < present.Count; ++i) rows[i] = {};
        for (uint32_t i = present.Count; i < configuration->Count; ++i) {
            FillAssociation(&rows[i], i, capacity);
        }
    }
    (void)VekSetIpSecConfiguration(adapter->VekHandle, configuration);
    return VEK_SUCCESS;
}

VEK_STATUS TulmGenerateFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                        VEK_FIVE_TUPLE_CONFIGURATION* configuration) {
    if (adapter == nullptr || configuration == nullptr) return VEK_INVALID_PARAMETER;
    const uint32_t capacity = VekGetFilterCapability(adapter->VekHandle, VEK_FILTER_FIVE_TUPLE);
    VEK_FIVE_TUPLE_CONFIGURATION present{};
    (void)VekGetFiveTupleFilterConfiguration(adapter->VekHandle, &present);
    const uint32_t queues = std::max(VekGetRxQueueCount(adapter->VekHandle), 1u);
    CutToCapacity(&present.Count, capacity);
    CutToCapacity(&configuration->Count, capacity);

    if (VEK_FIVE_TUPLE_FILTER* rows = configuration->Filters) {
        for (uint32_t i = configuration->Count; i < present.Count; ++i) rows[i] = {};
        for (uint32_t i = present.Count; i < configuration->Count; ++i)
            FillFilter(&rows[i], i, queues);
    } else if (configuration->Count > 0) {
        // The adapter must not learn the count yet, or the next call would take the rows as filled.
        configuration->Filters = VekAllocate<VEK_FIVE_TUPLE_FILTER>(capacity);
        return configuration->Filters != nullptr ? VEK_SUCCESS : VEK_ALLOCATION_FAILED;
    }
    (void)VekSetFiveTupleFilterConfiguration(adapter->VekHandle, configuration, 1);
    return VEK_SUCCESS;
}
