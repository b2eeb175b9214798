#include "module3/traffic/lorvex_rss.h"

#include "adapter.h"
#include "module3/lorvex_adapter.h"
#include "module3/traffic/lorvex_queue_mode.h"
#include "registers/repeated_write.h"

namespace {

constexpr uint32_t RX_CHECKSUM_CONTROL = 0x5000;
constexpr uint32_t HASH_IN_DESCRIPTOR = 1u << 13;

// A byte for each entry, of which four bits count.
constexpr uint32_t REDIRECTION_TABLE(uint32_t i) { return (i < 32 ? 0x5C00 : 0xEE00) + 4 * i; }
constexpr uint32_t ENTRY_QUEUE = 0xF;

constexpr uint32_t HASH_KEY = 0x5C80;

constexpr uint32_t kEntriesPerRegister = 4;
constexpr uint32_t kTableSize = 128;
constexpr uint32_t kTableSizeFromV345 = 512;
constexpr uint32_t kQueues = 16;
constexpr uint32_t kAfterTableMs = 100;

// That of the published verification suite, the first byte of each four lowest.
constexpr uint32_t kHashKey[] = {
    0xDA56'5A6D, 0xC20E'5B25, 0x3D25'6741, 0xB08F'A343, 0xCB2B'CAD0,
    0xB430'7BAE, 0xA32D'CB77, 0x0CF2'3080, 0x3BB7'426A, 0xFA01'ACBE,
};

}  // namespace

VEK_STATUS _VekLorvexGetRssHwSpecs(VEK_ADAPTER_HANDLE handle, uint32_t* queue_count,
                                   uint32_t* table_size) {
    if (queue_count == nullptr || table_size == nullptr) return VEK_INVALID_PARAMETER;
    *queue_count = 0;
    if (handle->MacType == VEK_MAC_V128) return VEK_SUCCESS;
    *table_size = kTableSize;
    const VEK_MULTIPLE_RX_QUEUE_CONFIGURATION& pools = handle->MultipleRxQueue;
    const uint32_t per_pool = pools.Quvix != 0 ? pools.QueuesPerPool : 0;
    if (per_pool != 0 && per_pool != 2 && per_pool != 4) return VEK_INVALID_PARAMETER;
    *queue_count = per_pool != 0 ? per_pool : kQueues;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexFillRedirectionTable(VEK_ADAPTER_HANDLE handle) {
    uint32_t queues = 0;
    uint32_t size = 0;
    const VEK_STATUS status = VekGetRssHwSpecs(handle, &queues, &size);
    if (queues == 0) return VekFirstFailure(status, VEK_FEATURE_NOT_SUPPORTED);
    const uint32_t entries = handle->MacType < VEK_MAC_V345 ? kTableSize : kTableSizeFromV345;
    for (uint32_t i = 0; i < entries / kEntriesPerRegister; ++i) {
        uint32_t value = 0;
        for (uint32_t k = 0; k < kEntriesPerRegister; ++k) {
            value |= ((kEntriesPerRegister * i + k) % queues & ENTRY_QUEUE) << 8 * k;
        }
        (void)VekWriteMacRegister32(handle, REDIRECTION_TABLE(i), value);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexSetupRss(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (enable != 1) {
        _VekLorvexSetQueueMode(handle, {.Rss = false});
        (void)_VekChangeMacRegister32(handle, RX_CHECKSUM_CONTROL, HASH_IN_DESCRIPTOR, 0);
        return VEK_SUCCESS;
    }
    const VEK_STATUS status = _VekLorvexFillRedirectionTable(handle);
    if (status != VEK_SUCCESS) return status;
    VekDelayMilliseconds(kAfterTableMs);

    _VekLorvexSetQueueMode(handle, {.Rss = true});
    uint32_t reg = HASH_KEY;
    for (const uint32_t part : kHashKey) {
        (void)VekWriteMacRegister32(handle, reg, part);
        reg += sizeof part;
    }
    (void)_VekChangeMacRegister32(handle, RX_CHECKSUM_CONTROL, 0, HASH_IN_DESCRIPTOR);
    return VEK_SUCCESS;
}

uint8_t _VekLorvexReadRetaEntry(VEK_ADAPTER_HANDLE handle, uint32_t hash) {
    const uint32_t entry = hash % kTableSize;
    const uint32_t value =
        _VekReadMacRegister32Value(handle, REDIRECTION_TABLE(entry / kEntriesPerRegister));
    return value >> 8 * (entry % kEntriesPerRegister) & ENTRY_QUEUE;
}
