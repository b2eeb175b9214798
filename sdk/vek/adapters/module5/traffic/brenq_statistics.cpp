/*
 * Keeps a record of the controller's traffic and error counters. The hardware counters are not
 * reset here: clearing stores their values as bases, and a refresh records each reading less its
 * base. The rows of kCounters drive a refresh, telling which registers feed which places in the
 * record and to which group they belong. Reading the whole record refreshes all three groups and
 * then copies it out, while the Ex form refreshes only the traffic groups that are asked for.
 */
#include "module5/traffic/brenq_statistics.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/phy/brenq_phy.h"
#include "module5/phy/brenq_qlx.h"

namespace {

enum GROUP { TRANSMIT, RECEIVE, EVENTS };
enum WIDTH { SINGLE, PAIR };

// Whose counter it is, and so how far apart those of two owners lie.
enum OWNER { PORT, VSI, VSI_PACKED };

// Leaves room for four ports of 8 bytes each between rows; the 0xC00 below likewise spans 384
// VSIs.
constexpr uint32_t kPortRowStride = 32;
constexpr uint32_t kVsiRowStride = 0xC00;

// `Count` counters that follow each other in the record, one row of registers each.
struct COUNTERS {
    // Index in Statistics and StatisticsBase alike.
    uint32_t First;
    uint32_t Count;
    // For row 0 of port 0 or VSI 0; RegisterOf adds the rest.
    uint32_t Register;
    OWNER Owner;
    // The upper half of a PAIR is in the register 4 above the lower.
    WIDTH Width;
    GROUP Group;
};

// Named apart from the table so that _VekBrenqGetHwStatFailures can read this one counter without
// a refresh.
constexpr COUNTERS kDamagedFrames = {BRENQ_PORT_DAMAGED_FRAMES, 1, 0x300080, PORT, SINGLE, EVENTS};

constexpr COUNTERS kCounters[] = {
    {BRENQ_PORT_RECEIVED_BYTES, 1, 0x300000, PORT, PAIR, RECEIVE},
    {BRENQ_PORT_RECEIVED_PACKETS, 3, 0x3005A0, PORT, PAIR, RECEIVE},
    {4, 1, 0x300600, PORT, SINGLE, RECEIVE},
    {BRENQ_PORT_TRANSMITTED_BYTES, 1, 0x300680, PORT, PAIR, TRANSMIT},
    {BRENQ_PORT_TRANSMITTED_PACKETS, 3, 0x3009C0, PORT, PAIR, TRANSMIT},
    {10, 1, 0x348000, PORT, SINGLE, TRANSMIT},
    kDamagedFrames,
    {14, 1, 0x3000E0, PORT, SINGLE, EVENTS},
    {15, 1, 0x3000C0, PORT, SINGLE, EVENTS},
    {16, 2, 0x300020, PORT, SINGLE, EVENTS},
    {18, 1, 0x3000A0, PORT, SINGLE, EVENTS},
    {19, 2, 0x300140, PORT, SINGLE, EVENTS},
    {21, 8, 0x300180, PORT, SINGLE, EVENTS},
    {29, 8, 0x300280, PORT, SINGLE, EVENTS},
    {37, 2, 0x300980, PORT, SINGLE, EVENTS},
    {39, 8, 0x300780, PORT, SINGLE, EVENTS},
    {47, 8, 0x300880, PORT, SINGLE, EVENTS},
    {55, 8, 0x300380, PORT, SINGLE, EVENTS},
    {63, 5, 0x300480, PORT, PAIR, RECEIVE},
    {69, 1, 0x300520, PORT, PAIR, RECEIVE},
    {70, 1, 0x300100, PORT, SINGLE, EVENTS},
    {71, 1, 0x300560, PORT, SINGLE, EVENTS},
    {72, 1, 0x300120, PORT, SINGLE, EVENTS},
    {73, 1, 0x300580, PORT, SINGLE, EVENTS},
    {74, 5, 0x3006A0, PORT, PAIR, TRANSMIT},
    {80, 1, 0x300740, PORT, PAIR, TRANSMIT},
    {81, 1, 0x300060, PORT, SINGLE, EVENTS},
    {BRENQ_VSI_RECEIVED_BYTES, 1, 0x358000, VSI, PAIR, RECEIVE},
    {BRENQ_VSI_RECEIVED_PACKETS, 3, 0x36C000, VSI, PAIR, RECEIVE},
    {94, 1, 0x310000, VSI, SINGLE, RECEIVE},
    {95, 1, 0x36E400, VSI, SINGLE, RECEIVE},
    {BRENQ_VSI_TRANSMITTED_BYTES, 1, 0x328000, VSI, PAIR, TRANSMIT},
    {BRENQ_VSI_TRANSMITTED_PACKETS, 3, 0x33C000, VSI, PAIR, TRANSMIT},
    {101, 1, 0x344000, VSI_PACKED, SINGLE, TRANSMIT},
};

// For port 1, row 2 of the received packets lies at 0x3005A0 + 32 * 2 + 8 * 1 = 0x3005E8. VSI
// counters are those of the main VSI alone.
uint32_t RegisterOf(VEK_ADAPTER_HANDLE handle, const COUNTERS& counters, uint32_t row) {
    if (counters.Owner == PORT) {
        return counters.Register + kPortRowStride * row + 8 * _VekBrenqGetPortNumber(handle);
    }
    const uint32_t vsi = _VekBrenqInterface(handle)->MainVsi.vsi_number;
    return counters.Register + kVsiRowStride * row + (counters.Owner == VSI ? 8 : 4) * vsi;
}

void Refresh(VEK_ADAPTER_HANDLE handle, GROUP group) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    for (const COUNTERS& counters : kCounters) {
        if (counters.Group != group) continue;
        for (uint32_t row = 0; row < counters.Count; ++row) {
            const uint32_t low = RegisterOf(handle, counters, row);
            const uint32_t index = counters.First + row;
            _VekBrenqUpdateStatisticsCounter(handle, low, counters.Width == PAIR ? low + 4 : 0,
                                             &brenq->Statistics[index],
                                             brenq->StatisticsBase[index]);
        }
    }
}

}  // namespace

void _VekBrenqUpdateStatisticsCounter(VEK_ADAPTER_HANDLE handle, uint32_t low, uint32_t high,
                                      uint64_t* counter, uint64_t base) {
    const uint64_t low_half = _VekReadMacRegister32Value(handle, low);
    // An offset of 0 means that there is no upper half. The cast takes the difference modulo 2^32,
    // so a single wrap since the base does no harm: base 0xFFFFFFF0 and reading 0x10 give 0x20.
    if (high == 0) {
        *counter = static_cast<uint32_t>(low_half - base);
        return;
    }
    *counter = (uint64_t{_VekReadMacRegister32Value(handle, high)} << 32 | low_half) - base;
}

VEK_STATUS _VekBrenqGetAdapterStatisticsEx(VEK_ADAPTER_HANDLE handle, uint8_t transmit,
                                           uint8_t receive) {
    // Only the value 1 asks for a group here; any other refreshes nothing.
    if (transmit == 1) Refresh(handle, TRANSMIT);
    if (receive == 1) Refresh(handle, RECEIVE);
    // What the PHY's statistics call answers is dropped, so a failure there does not reach the
    // caller.
    if (_VekBrenqHasQlxPhy(handle)) (void)_VekBrenqQlxGetTxRxStatistics(handle, transmit, receive);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetAdapterStatistics(VEK_ADAPTER_HANDLE handle, void* record, uint32_t size) {
    constexpr uint32_t kRecordSize = sizeof VEK_BRENQ_ADAPTER_INTERFACE::Statistics;
    if (size < kRecordSize) return VEK_NOT_ENOUGH_SPACE;
    if (record == nullptr) return VEK_INVALID_PARAMETER;
    // An invalid handle also gives success, with the caller's record left untouched.
    if (!_VekIsAdapterHandleValid(handle)) return VEK_SUCCESS;
    const VEK_STATUS status = _VekBrenqGetAdapterStatisticsEx(handle, 1, 1);
    // The Ex form leaves the events out, so they are refreshed here, before the whole record is
    // copied.
    Refresh(handle, EVENTS);
    std::memcpy(record, _VekBrenqInterface(handle)->Statistics, kRecordSize);
    return status;
}

VEK_STATUS _VekBrenqClearAdapterStatistics(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    // Against bases of 0 the counters are the hardware's own, which become the new bases.
    std::ranges::fill(brenq->StatisticsBase, 0);
    // StatisticsBase is both what gets subtracted and where the result goes. This works because
    // the copy comes after the last refresh, so every reading is still taken against 0.
    const VEK_STATUS status =
        _VekBrenqGetAdapterStatistics(handle, brenq->StatisticsBase, sizeof brenq->StatisticsBase);
    // The refresh left the hardware's own values here; 0 is what they come to against the new
    // bases.
    std::ranges::fill(brenq->Statistics, 0);
    if (_VekBrenqHasQlxPhy(handle)) {
        (void)_VekBrenqQlxClearStatiscs(handle);
        handle->ExternalPhyStatistics = {};
    }
    return status;
}

uint32_t _VekBrenqGetHwStatFailures(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    const uint32_t damaged =
        _VekReadMacRegister32Value(handle, RegisterOf(handle, kDamagedFrames, 0));
    brenq->Statistics[BRENQ_PORT_DAMAGED_FRAMES] = damaged;
    // Subtracting in 32 bits outlasts a wrap of the register: base 0xFFFFFFFE and reading 3 give
    // 5.
    return damaged - static_cast<uint32_t>(brenq->StatisticsBase[BRENQ_PORT_DAMAGED_FRAMES]);
}
