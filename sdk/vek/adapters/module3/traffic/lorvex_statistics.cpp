#include "module3/traffic/lorvex_statistics.h"

#include <cstring>
#include <span>

#include "adapter.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "module3/phy/lorvex_phy_access.h"
#include "module3/traffic/lorvex_receive_setup.h"
#include "vek/registers.h"

namespace {

// Consecutive totals that come from registers at equal distances.
struct COUNTERS {
    uint32_t Index;
    uint32_t Register;
    uint32_t Count = 1;
    uint32_t Stride = 4;
    bool Wide = false;  // the next register holds the upper half
};

constexpr COUNTERS Wide(uint32_t index, uint32_t reg) { return {index, reg, 1, 4, true}; }

constexpr uint32_t kClasses = 8;
constexpr uint32_t kCountedQueues = 16;

constexpr uint32_t kAllMissed = 4;
constexpr COUNTERS kMissed = {5, 0x3FA0, kClasses};
constexpr COUNTERS kGoodReceived = {58, 0x4074};
constexpr COUNTERS kBroadcastsReceived = {59, 0x4078};
constexpr COUNTERS kMulticastsReceived = {60, 0x407C};

constexpr COUNTERS kCountersOfV128[] = {
    {1, 0x4004, 2},         {3, 0x4010},
    {13, 0x4034, 2},        {15, 0x4040},
    {16, 0x3F60},           {17, 0xCF60},
    {18, 0x3F68},           {19, 0xCF68},
    {52, 0x405C, 6},        {61, 0x4080},
    {62, 0x408C},           {63, 0x4094},
    {72, 0x40A4, 6},        {78, 0xCF90},
    {79, 0x40C4},           {82, 0x40D8, 8},
    {90, 0x4120},           {64, 0x3FC0, kClasses},
    {20, 0x3F00, kClasses}, {28, 0xCF00, kClasses},
    {36, 0x3F20, kClasses}, {44, 0xCF20, kClasses},
};

constexpr COUNTERS kCounters[] = {
    {1, 0x4004, 2},   {3, 0x4010},      {13, 0x4034, 2},  {15, 0x4040},
    {16, 0x3F60},     {17, 0x41A4},     {18, 0x3F68},     {19, 0x41A8},
    {52, 0x405C, 10}, Wide(62, 0x4088), Wide(63, 0x4090), Wide(79, 0x40C0),
    {72, 0x40A4, 6},  {78, 0xCF90},     {82, 0x40D8, 8},  {90, 0x4120},
};

constexpr COUNTERS kClassCounters[] = {
    {64, 0x3FC0, kClasses}, kMissed,
    {20, 0x3F00, kClasses}, {28, 0x4140, kClasses},
    {36, 0x3F20, kClasses}, {44, 0x4160, kClasses},
};

// The V344's PHY counts in pairs of registers of its PCS.
constexpr struct {
    uint32_t Index;
    LORVEX_PHY_REGISTER Low;
    LORVEX_PHY_REGISTER High;
    BIT_FIELD HighBits;
} kPhyCounters[] = {
    {194, {3, 0xE820}, {3, 0xE821}, Bits(15, 0)},
    {195, {3, 0xE810}, {3, 0xE811}, Bits(4, 0)},
};

uint64_t& Total(VEK_ADAPTER_HANDLE handle, uint32_t index) {
    return _VekLorvexInterface(handle)->Statistics.Counters[index];
}

// Answers what it has added.
uint64_t AddOne(VEK_ADAPTER_HANDLE handle, const COUNTERS& row, uint32_t n) {
    const uint32_t reg = row.Register + n * row.Stride;
    const uint64_t count = row.Wide ? _VekReadMacRegister64Value(handle, reg)
                                    : _VekReadMacRegister32Value(handle, reg);
    Total(handle, row.Index + n) += count;
    return count;
}

uint64_t Add(VEK_ADAPTER_HANDLE handle, const COUNTERS& row) {
    uint64_t sum = 0;
    for (uint32_t n = 0; n < row.Count; ++n) sum += AddOne(handle, row, n);
    return sum;
}

// Rows of one length, the first of each, then the second, and so on.
void AddSideBySide(VEK_ADAPTER_HANDLE handle, std::span<const COUNTERS> rows) {
    for (uint32_t n = 0; n < rows.front().Count; ++n) {
        for (const COUNTERS& row : rows) AddOne(handle, row, n);
    }
}

void AddQueueCounters(VEK_ADAPTER_HANDLE handle) {
    const COUNTERS rows[] = {
        {91, 0x1030, kCountedQueues, 0x40},
        {123, 0x1034, kCountedQueues, 0x40},
        {107, 0x6030, kCountedQueues, 0x40},
        handle->MacType == VEK_MAC_V128 ? COUNTERS{139, 0x6034, kCountedQueues, 0x40}
                                        : COUNTERS{139, 0x8700, kCountedQueues, 8},
    };
    AddSideBySide(handle, rows);
}

void TakeOff(uint64_t* total, uint64_t count) {
    if (*total >= count) *total -= count;
}

// The V128 counts missed frames as good ones, and broadcasts as multicasts too.
void UpdateV128(VEK_ADAPTER_HANDLE handle) {
    const uint64_t missed = Add(handle, kMissed);
    Total(handle, kAllMissed) += missed;
    Add(handle, kGoodReceived);
    TakeOff(&Total(handle, kGoodReceived.Index), missed);
    const uint64_t broadcasts = Add(handle, kBroadcastsReceived);
    Add(handle, kMulticastsReceived);
    TakeOff(&Total(handle, kMulticastsReceived.Index), broadcasts);
    for (const COUNTERS& row : kCountersOfV128) Add(handle, row);
    AddQueueCounters(handle);
}

void UpdateFromV129(VEK_ADAPTER_HANDLE handle) {
    for (const COUNTERS& row : kCounters) Add(handle, row);
    AddSideBySide(handle, kClassCounters);
    AddQueueCounters(handle);
    if (handle->MacType != VEK_MAC_V344 || _VekLorvexHw(handle)->mac.fixed_link_platform) return;
    for (const auto& counter : kPhyCounters) {
        const uint32_t low = _VekLorvexPhyRegister(handle, counter.Low);
        const uint32_t high =
            GetBits(_VekLorvexPhyRegister(handle, counter.High), counter.HighBits);
        Total(handle, counter.Index) += high << 16 | low;
    }
}

VEK_STATUS GetStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size,
                         void (*update)(VEK_ADAPTER_HANDLE)) {
    if (size < sizeof(VEK_LORVEX_STATISTICS)) return VEK_NOT_ENOUGH_SPACE;
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)_VekLorvexGetAdapterStatisticsEx(handle, 1, 1);
    _VekLorvexGetHwStatFailures(handle);
    update(handle);
    std::memcpy(record, &_VekLorvexInterface(handle)->Statistics, sizeof(VEK_LORVEX_STATISTICS));
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekV128GetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    return GetStatistics(handle, record, size, UpdateV128);
}

VEK_STATUS _VekLorvexGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    return GetStatistics(handle, record, size, UpdateFromV129);
}

VEK_STATUS _VekLorvexClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    VEK_LORVEX_ADAPTER_INTERFACE* area = _VekLorvexInterface(handle);
    (void)lorvex_clear_hw_cntrs(&area->Hw);
    area->Statistics = {};
    return VEK_SUCCESS;
}
