#include "module0/traffic/k30x_statistics.h"

#include <cstring>

#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"

namespace {

enum WIDTH : uint8_t { NARROW, WIDE };  // a wide one has its high half in the next register

struct COUNTER {
    uint8_t Total;
    uint16_t Register;
    VEK_MAC_TYPE First = 0;  // the MAC indexes that have it
    VEK_MAC_TYPE Last = K30X_K462;
    WIDTH Width = NARROW;
};

constexpr COUNTER Wide(uint8_t total, uint16_t reg, VEK_MAC_TYPE first = 0) {
    return {total, reg, first, K30X_K462, WIDE};
}

constexpr COUNTER kAllSent = {43, 0x40D4};
constexpr COUNTER kAllReceived = {42, 0x40D0};
constexpr COUNTER kCrcErrors = {0, 0x4000};
constexpr COUNTER kAlignmentErrors = {1, 0x4004, K30X_K303};

// The others, in the order of reading. 0x40FC is read twice.
// clang-format off
constexpr COUNTER kCounters[] = {
    {29, 0x4080},                         // good frames sent
    {6, 0x4018},                          // too many collisions
    {7, 0x401C},                          // several collisions
    {8, 0x4020},                          // late collisions
    {9, 0x4028},                          // all collisions
    {10, 0x4030},                         // deferrals
    {44, 0x40D8},                         // sent, by size
    {45, 0x40DC},
    {46, 0x40E0},
    {47, 0x40E4},
    {48, 0x40E8},
    {49, 0x40EC},
    {50, 0x40F0},                         // multicasts sent
    {51, 0x40F4},                         // broadcasts sent
    {16, 0x404C},                         // XON sent
    {18, 0x4054},                         // XOFF sent
    Wide(41, 0x40C8),                     // all bytes sent
    Wide(31, 0x4090),                     // good bytes sent
    {11, 0x4034, K30X_K303, K30X_K476},   // sent without carrier
    {52, 0x40F8, K30X_K303},              // packets segmented
    {53, 0x40FC, K30X_K303},
    {26, 0x4074},                         // good frames received
    {2, 0x4008},                          // symbol errors
    {12, 0x4038},                         // sequence errors
    {4, 0x4010},                          // frames missed
    {5, 0x4014},                          // single collisions
    {14, 0x4040},                         // length errors
    {15, 0x4048},                         // XON received
    {17, 0x4050},                         // XOFF received
    {19, 0x4058},                         // unknown flow control
    {20, 0x405C},                         // received, by size
    {21, 0x4060},
    {22, 0x4064},
    {23, 0x4068},
    {24, 0x406C},
    {25, 0x4070},
    {27, 0x4078},                         // broadcasts received
    {28, 0x407C},                         // multicasts received
    {32, 0x40A0},                         // no receive buffer
    {33, 0x40A4},                         // too short
    {34, 0x40A8},                         // fragments
    {35, 0x40AC},                         // too long
    {36, 0x40B0},                         // jabbers
    Wide(30, 0x4088),                     // good bytes received
    Wide(40, 0x40C0),                     // all bytes received
    {3, 0x400C, K30X_K303},               // receive errors
    {13, 0x403C, K30X_K303, K30X_ZWBR},   // carrier extension errors
    {63, 0x402C, K30X_K365},
    {64, 0x403C, K30X_K365},
    {65, 0x4044, K30X_K365},
    {66, 0x40FC, K30X_K365},
    {67, 0x4104, K30X_K365},
    {68, 0x4108, K30X_K365},
    {69, 0x410C, K30X_K365},
    {70, 0x4110, K30X_K365},
    {71, 0x411C, K30X_K365},
    {72, 0x4118, K30X_K365},
    {73, 0x4124, K30X_K365},
    Wide(74, 0x4128, K30X_K365),
    Wide(75, 0x4130, K30X_K365),
    {76, 0x4138, K30X_K365},
    {37, 0x40B4, K30X_K300},              // manageability frames
    {38, 0x40B8, K30X_K300},
    {39, 0x40BC, K30X_K300},
};
// clang-format on

// Answers the new total, or 0 for a counter that the controller lacks.
uint64_t Accumulate(VEK_ADAPTER_HANDLE handle, const COUNTER& counter) {
    if (handle->MacType < counter.First || handle->MacType > counter.Last) return 0;
    return _VekK30xInterface(handle)->Statistics.Counters[counter.Total] +=
           counter.Width == WIDE ? _VekReadMacRegister64Value(handle, counter.Register)
                                 : _VekReadMacRegister32Value(handle, counter.Register);
}

}  // namespace

VEK_STATUS _VekK30xGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    (void)_VekK30xGetAdapterStatisticsEx(handle, 1, 1);
    _VekK30xGetHwStatFailures(handle);
    for (const COUNTER& counter : kCounters) Accumulate(handle, counter);

    if (record == nullptr) return VEK_INVALID_PARAMETER;
    if (size < sizeof(VEK_K30X_STATISTICS)) return VEK_NOT_ENOUGH_SPACE;
    memcpy(record, &_VekK30xInterface(handle)->Statistics, sizeof(VEK_K30X_STATISTICS));
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    dovra_clear_hw_cntrs(_VekK30xHw(handle));
    _VekK30xInterface(handle)->Statistics = {};
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                          uint8_t receive) {
    if (transmit == 1) Accumulate(handle, kAllSent);
    if (receive == 1) Accumulate(handle, kAllReceived);
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    const uint64_t crc_errors = Accumulate(handle, kCrcErrors);
    return static_cast<uint32_t>(crc_errors + Accumulate(handle, kAlignmentErrors));
}
