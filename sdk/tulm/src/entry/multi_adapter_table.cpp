// The adapters that take part in a multi-adapter test.
#include <cstring>

#include "tulm/adapter_list.h"

namespace {

TULM_MULTI_ADAPTER_ROW rows[TULM_MAX_MULTI_ADAPTERS];
uint32_t row_count;

}  // namespace

VEK_STATUS TulmAddMultiAdapterTxRx(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                   uint32_t role) {
    if (adapter == nullptr || destination == nullptr) return VEK_INVALID_PARAMETER;
    if (row_count == TULM_MAX_MULTI_ADAPTERS) return _TulmMakeStatus(TULM_MULTI_ADAPTER_LIST_FULL);
    TULM_MULTI_ADAPTER_ROW& row = rows[row_count++];
    row = {.Adapter = adapter, .Destination = {}, .Role = role, .NoLink = 0};
    std::memcpy(row.Destination, destination, sizeof row.Destination);
    return VEK_SUCCESS;
}

TULM_MULTI_ADAPTER_ROW* TulmGetMultiAdapterTxRxList() { return rows; }

uint32_t TulmGetMultiAdapterTxRxCount() { return row_count; }

VEK_STATUS TulmClearMultiAdapterTxRxList() {
    for (TULM_MULTI_ADAPTER_ROW& row : rows) row = {};
    row_count = 0;
    return VEK_SUCCESS;
}
