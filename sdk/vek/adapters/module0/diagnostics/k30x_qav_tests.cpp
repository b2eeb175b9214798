#include "module0/diagnostics/k30x_qav_tests.h"

#include <algorithm>
#include <iterator>

#include "engine/test_steps.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/k30x_register_access.h"
#include "traffic/transmit_buffers.h"
#include "tulm/k30x_status.h"
#include "tulm/test_support.h"
#include "vek/link.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t TCTL = 0x0400;
constexpr uint32_t TCTL_ENABLE = 1 << 1;
constexpr uint32_t BUFFER_SIZES = 0x3404;     // 6 bits a queue
constexpr uint32_t MAX_PACKET_SIZE = 0x355C;  // in 64 bytes
constexpr uint32_t QAV_CONTROL = 0x3570;
constexpr BIT_FIELD QAV_FETCH_LEAD = Bits(31, 16);
constexpr BIT_FIELD QAV_LAUNCH_TIMER = Bits(9, 9);
constexpr BIT_FIELD QAV_RESERVATION = Bits(8, 8);
constexpr BIT_FIELD QAV_FETCH_TIMER = Bits(5, 5);
constexpr BIT_FIELD QAV_MOST_EMPTY_FIRST = Bits(4, 4);
constexpr BIT_FIELD QAV_MODE = Bits(0, 0);
constexpr uint32_t QAV_PRIORITIES = 0x3574;  // 2 bits a queue
constexpr uint32_t CLOCK_CONTROL = 0xB640;
constexpr uint32_t QueueControl(uint32_t q) { return q < 4 ? 0x3828 + 256 * q : 0xE028 + 64 * q; }
constexpr uint32_t QUEUE_PRIORITY = 1 << 27;
constexpr uint32_t QUEUE_ENABLE = 1 << 25;
constexpr uint32_t QUEUE_PREFETCH = 0x1F;
constexpr uint32_t Shaper(uint32_t q) { return 0x3004 + 64 * q; }
constexpr uint32_t SHAPER_RESERVED = 1u << 31;
constexpr uint32_t LOW_HALF = 0xFFFF;
constexpr uint32_t Credit(uint32_t q) { return 0x300C + 64 * q; }
constexpr uint32_t PacketCounter(uint32_t q) { return 0x10014 + 256 * q; }

constexpr uint32_t ADVANCED_CONTEXT = 0x2020'0000;  // dword 2 of the descriptor
constexpr uint32_t FULL_SLOPE = 61034;
constexpr uint32_t kQueues = 4;
constexpr uint32_t kShapedQueues = 2;
constexpr uint32_t kPacketBytes = 1024;
constexpr uint64_t kPacketBits = 8 * kPacketBytes;
constexpr uint64_t kSecondNs = 1'000'000'000;
constexpr uint32_t kLaunchUnitNs = 32;
constexpr uint32_t kLaunchUnitsPerSecond = kSecondNs / kLaunchUnitNs;
constexpr uint32_t kIntervals = 10;  // the first one fills the rings
constexpr uint32_t kIdlePolls = 1000;
constexpr uint64_t kStallMs = 5000;

constexpr uint32_t kSavedRegisters[] = {
    TCTL,          MAX_PACKET_SIZE, QAV_CONTROL,     BUFFER_SIZES,    QAV_PRIORITIES,
    CLOCK_CONTROL, QueueControl(0), QueueControl(1), QueueControl(2), QueueControl(3),
    Shaper(0),     Shaper(1),       Credit(0),       Credit(1),
};

struct {
    uint32_t Values[std::size(kSavedRegisters)];
    bool Read[std::size(kSavedRegisters)];
    bool Valid;
} saved;

struct BANDWIDTH {  // bits per second
    uint64_t BWexp, BWexp_min, BWexp_max, BW, BWmin, BWmax;
} bandwidths[kQueues];
uint64_t last_check_ns;

bool IsQavTest(uint32_t test) {
    return test >= TULM_TEST_QAV_ONE_QUEUE && test <= TULM_TEST_QAV_CONSTANT_INTERVAL;
}

VEK_STATUS FailureOf(uint32_t test) {
    constexpr TULM_STATUS kFailures[] = {TULM_QAV_ONE_QUEUE_FAILED, TULM_QAV_TWO_QUEUES_FAILED,
                                         TULM_QAV_PRIORITY_FAILED, TULM_QAV_FETCH_TIME_FAILED};
    return _TulmMakeStatus(kFailures[test - TULM_TEST_QAV_ONE_QUEUE]);
}

VEK_STATUS Refuse(const char* why) {
    return VekTraceFailure(VEK_INVALID_PARAMETER, TULM_TRACE_TEST_ERROR, "%s\n", why);
}

const char* YesNo(bool value) { return value ? "Yes" : "No"; }

uint32_t QueueCountOf(VEK_ADAPTER_HANDLE handle) {
    return std::min(VekGetTxQueueCount(handle), kQueues);
}

uint32_t ReadCounter(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    uint32_t packets = 0;
    (void)VekReadMacRegister32(handle, PacketCounter(queue), &packets);
    return packets;
}

uint32_t TakeCounter(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    const uint32_t packets = ReadCounter(handle, queue);
    _VekK30xWriteRegister(handle, PacketCounter(queue), 0);
    return packets;
}

uint64_t SystemTimeNs(VEK_ADAPTER_HANDLE handle) {
    uint64_t time = 0;
    (void)VekGetSystemTime(handle, &time);
    return (time >> 32) * kSecondNs + Low32(time);
}

uint32_t FreeCount(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    uint32_t count = 0;
    (void)VekGetTransmitResourceCountOnQueue(handle, queue, &count);
    return count;
}

uint32_t SpareCount(VEK_ADAPTER_HANDLE handle, uint32_t queue) {
    return std::max(FreeCount(handle, queue), 3u) - 3;
}

// Returns how many were queued.
uint32_t SendLoaded(VEK_ADAPTER_HANDLE handle, uint32_t queue, uint32_t count) {
    (void)VekTransmitPackets(handle, queue, nullptr, 0, 0, &count);
    return count;
}

// Ends a loop that makes no progress, or that the caller has stopped.
struct WATCH {
    TULM_STOP_WORD* Stop;
    uint64_t ProgressAt = VekGetTimeStamp();

    bool GivesUp(bool progress) {
        const uint64_t now = VekGetTimeStamp();
        if (progress) ProgressAt = now;
        return IsStopped(Stop) || now - ProgressAt > kStallMs * VekGetTimeStampsPerMillisecond();
    }
};

// Returns the descriptors per queue.
uint32_t Describe(uint32_t test, VEK_LINK_SETTINGS* settings, TULM_QAV_CONFIGURATION* qav) {
    const auto reserve = [&](uint32_t queue, uint32_t percent, uint32_t credit, uint32_t buffer) {
        qav->Queues[queue] = {1, buffer, 0, 0, 0, 1, FULL_SLOPE * percent / 100, credit};
    };
    constexpr uint32_t kCredit = 0x81DC'D000;
    const bool mixed = test == TULM_TEST_QAV_MIXED_QUEUES;
    *settings = {};
    settings->Size = sizeof *settings;
    settings->LoopbackMode = mixed ? TULM_LOOPBACK_PHY : TULM_LOOPBACK_MAC;
    settings->ForcedSpeedDuplex = mixed ? VEK_SPEED_100M : VEK_SPEED_1G;
    qav->QavMode = 1;
    qav->TxPacketMaxSize = 4096;
    qav->FetchingPolicy = 1;
    qav->LaunchPolicy = !mixed;
    qav->FetchTimer = test == TULM_TEST_QAV_CONSTANT_INTERVAL;
    qav->LaunchTimer = 0;
    for (uint32_t q = 0; q < qav->QueueCount; q++) {
        qav->Queues[q] = {mixed, mixed ? 20u / qav->QueueCount : 0, 0, 0, 0, 0, FULL_SLOPE, 0};
    }
    if (mixed) {
        settings->AutoNegEnabled = settings->WaitForLink = 1;
        settings->AutoNegAdvertisedSpeedDuplex = VEK_SPEED_100M;
        for (uint32_t q = 0; q < kShapedQueues; q++) reserve(q, 0, kCredit, 20 / qav->QueueCount);
        return 384;
    }
    if (test == TULM_TEST_QAV_TWO_QUEUES) {
        reserve(0, 25, kCredit, 10);
        reserve(1, 12, 0x81C9'C000, 10);
    } else {
        reserve(0, test == TULM_TEST_QAV_ONE_QUEUE ? 25 : 100, kCredit, 20);
    }
    return 32;
}

bool SetExpectations(VEK_ADAPTER_HANDLE handle, uint32_t test, uint64_t rate) {
    std::ranges::fill(bandwidths, BANDWIDTH{});
    if (!IsQavTest(test)) return Refuse("Unknown QAV test !") == VEK_SUCCESS;
    if (test == TULM_TEST_QAV_CONSTANT_INTERVAL) {
        bandwidths[0].BWexp = rate * kPacketBits / 1'000'000;
    } else if (test != TULM_TEST_QAV_MIXED_QUEUES) {
        bandwidths[0].BWexp = rate * 25 / 100;
    }
    if (test == TULM_TEST_QAV_TWO_QUEUES) bandwidths[1].BWexp = rate * 12 / 100;
    for (uint32_t q = 0; q < QueueCountOf(handle); q++) {
        BANDWIDTH& row = bandwidths[q];
        row.BWexp_min = row.BWexp * 95 / 100;
        row.BWexp_max = row.BWexp * 105 / 100;
        row.BWmin = rate;
        _VekK30xWriteRegister(handle, PacketCounter(q), 0);
    }
    for (uint32_t q = 0; q < QueueCountOf(handle); q++) {
        const BANDWIDTH& row = bandwidths[q];
        VekDebugPrint(VEK_TRACE_BASIC, "Queue [%d]\n\tBWexp_min\t:%d\tBWexp\t:%d\tBWexp_max\t:%d\n",
                      q, Low32(row.BWexp_min), Low32(row.BWexp), Low32(row.BWexp_max));
    }
    return true;
}

bool Measure(VEK_ADAPTER_HANDLE handle, uint32_t test, uint64_t rate, uint64_t elapsed_ns) {
    uint64_t packets[kQueues] = {};
    if (test == TULM_TEST_QAV_TWO_QUEUES) packets[1] = TakeCounter(handle, 1);
    if (IsQavTest(test) && test != TULM_TEST_QAV_MIXED_QUEUES) packets[0] = TakeCounter(handle, 0);
    for (uint32_t q = 0; q < QueueCountOf(handle); q++) {
        BANDWIDTH& row = bandwidths[q];
        row.BW = packets[q] * kPacketBits * rate / std::max<uint64_t>(elapsed_ns, 1);
        row.BWmin = std::min(row.BWmin, row.BW);
        row.BWmax = std::max(row.BWmax, row.BW);
    }
    for (uint32_t q = 0; q < QueueCountOf(handle); q++) {
        const BANDWIDTH& row = bandwidths[q];
        VekDebugPrint(VEK_TRACE_BASIC, "Queue [%d]\n\tBWmin\t:%d\tBW\t:%d\tBWmax\t:%d\n", q,
                      Low32(row.BWmin), Low32(row.BW), Low32(row.BWmax));
        if (row.BWmin < row.BWexp_min || row.BWmax > row.BWexp_max ||
            row.BWmax - row.BWmin > row.BWexp * 5 / 100) {
            return false;
        }
    }
    return true;
}

struct PACED_RUN {
    TULM_ADAPTER_NODE* Adapter;
    uint32_t Test;
    uint32_t* Underruns;
    WATCH Watch;
    bool HasLaunchTimes;  // every packet has one, a millisecond after the last
    uint64_t StartNs = SystemTimeNs(Adapter->VekHandle);
    uint32_t Launch = (StartNs + 50'000'000) % kSecondNs / kLaunchUnitNs;
    uint32_t Packets = 0;

    uint32_t Send(uint32_t queue) {
        if (HasLaunchTimes) {
            uint32_t context[4] = {0, Launch, ADVANCED_CONTEXT, 0};
            Launch = (Launch + kLaunchUnitsPerSecond / 1000) % kLaunchUnitsPerSecond;
            (void)VekTransmitDataAndDescriptorOnQueue(Adapter->VekHandle, queue, nullptr, 0,
                                                      nullptr, context);
        }
        return SendLoaded(Adapter->VekHandle, queue, 1);
    }
};

bool FillRings(PACED_RUN* run) {
    for (;; ++run->Packets) {
        const uint8_t queue = _TulmQavSelectQueue(run->Adapter, run->Test, 0, run->Underruns);
        if (queue == TULM_QAV_NO_QUEUE) return true;
        if (run->Watch.GivesUp(run->Send(queue) != 0)) return false;
    }
}

// An interval lasts for as many packets as were sent in half a second.
bool RunIntervals(PACED_RUN* run) {
    const uint32_t pause_us = run->Test == TULM_TEST_QAV_CONSTANT_INTERVAL ? 7000 : 20;
    uint32_t period = 1000;
    for (uint32_t interval = 1; interval < kIntervals; ++run->Packets) {
        uint8_t queue = TULM_QAV_NO_QUEUE;
        const bool over = VekPoll(POLL_ORDER::READ_THEN_PAUSE, kIdlePolls, pause_us, [&] {
            queue = _TulmQavSelectQueue(run->Adapter, run->Test, interval, run->Underruns);
            return queue != TULM_QAV_NO_QUEUE || run->Watch.GivesUp(false);
        });
        if (!over || queue == TULM_QAV_NO_QUEUE) return false;
        run->Send(queue);
        if (run->Packets == period) {
            const uint64_t elapsed_ns =
                std::max<uint64_t>(SystemTimeNs(run->Adapter->VekHandle) - run->StartNs, 1);
            period = std::max(Low32(uint64_t{period} * 5 * kSecondNs / (10 * elapsed_ns)), 1u);
            VekDebugPrint(VEK_TRACE_BASIC, "\nTraffic parameters checked each %d packets.\n",
                          period);
        }
        const bool ends = run->Packets % period == 0;
        if (ends && !_TulmQavCheckBandwidth(run->Adapter, run->Test, interval++)) return false;
        // The period is far too long when the adapter's clock stands.
        if (run->Watch.GivesUp(ends)) return false;
    }
    return true;
}

VEK_STATUS RunTest(TULM_ADAPTER_NODE* adapter, uint32_t test, TULM_QAV_CONFIGURATION* qav,
                   TULM_STOP_WORD* stop, uint32_t* underruns) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VEK_LINK_SETTINGS settings = {};
    const VEK_STATUS status = _TulmConfigureQavTest(adapter, test, &settings, qav);
    if (status != VEK_SUCCESS) return status;
    const PACKET_BUFFER packet(true, qav->TxPacketMaxSize);
    if (packet == nullptr) return VEK_ALLOCATION_FAILED;
    uint32_t tctl = 0;
    (void)VekReadMacRegister32(handle, TCTL, &tctl);
    _VekK30xWriteRegister(handle, TCTL, tctl & ~TCTL_ENABLE);
    (void)TulmBuildPacketWithFormat(adapter, nullptr, 2, 0, kPacketBytes, nullptr, 0, packet);
    for (uint32_t q = 0; q < qav->QueueCount; q++) {
        if (!qav->Queues[q].Enabled) continue;
        uint32_t count = UINT32_MAX;
        (void)VekLoadPackets(handle, q, packet, kPacketBytes, kPacketBytes, &count);
    }
    if (test == TULM_TEST_QAV_MIXED_QUEUES) return _TulmK461QavPriorityTest(adapter, stop);
    PACED_RUN run = {adapter, test, underruns, {stop}, qav->FetchTimer || qav->LaunchTimer};
    if (!FillRings(&run)) return FailureOf(test);
    _VekK30xWriteRegister(handle, TCTL, tctl | TCTL_ENABLE);
    const bool passed = _TulmQavCheckBandwidth(adapter, test, 0) && RunIntervals(&run);
    return passed ? VEK_SUCCESS : FailureOf(test);
}

// With the queues from `top` on kept full, only that one may move.
bool RunPriorityStage(VEK_ADAPTER_HANDLE handle, uint32_t top, TULM_STOP_WORD* stop) {
    const uint32_t queues = QueueCountOf(handle);
    uint32_t sent[kQueues] = {};
    for (uint32_t q = 0; q < queues; q++) {
        _VekK30xWriteRegister(handle, PacketCounter(q), 0);
        if (q >= top) SendLoaded(handle, q, UINT32_MAX);
    }
    _VekK30xSetBits(handle, TCTL, TCTL_ENABLE);
    bool passed = true;
    WATCH watch = {stop};
    for (uint32_t total = 0; passed && total <= 10'000;) {
        const uint32_t before = total;
        for (uint32_t q = top; q < queues; q++) {
            const uint32_t room = FreeCount(handle, q);
            const uint32_t queued = room != 0 ? SendLoaded(handle, q, room) : 0;
            sent[q] += queued;
            total += queued;
        }
        passed = !watch.GivesUp(total != before);
    }
    _VekK30xClearBits(handle, TCTL, TCTL_ENABLE);
    VekDebugPrint(VEK_TRACE_BASIC, "Test Queues [%d-%d] [packet sent, HW counters]\n", top, queues);
    for (uint32_t q = 0; q < queues; q++) {
        VekDebugPrint(VEK_TRACE_BASIC, "\tQueue %d:\t%d\t%d\n", q, sent[q], ReadCounter(handle, q));
        if (q == top ? sent[q] == 0 : sent[q] > 1) passed = false;
    }
    _VekK30xSetBits(handle, TCTL, TCTL_ENABLE);
    VekDelayMilliseconds(100);
    _VekK30xClearBits(handle, TCTL, TCTL_ENABLE);
    return passed;
}

}  // namespace

VEK_STATUS _TulmSetQavConfigurationGlobalParameters(TULM_ADAPTER_NODE* adapter,
                                                    const TULM_QAV_CONFIGURATION* qav) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Entering _TulmSetQavConfigurationGlobalParameters function.....\n");
    if (qav->TxPacketMaxSize > 9727) return Refuse("TxPacketMaxSize out of range");
    _VekK30xWriteRegister(handle, MAX_PACKET_SIZE, qav->TxPacketMaxSize / 64);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Settings applied to hardware:\nNumber of queues:\t%d\nQAV mode active:\t%s\n"
                  "Fetching policy:\t%s\nLaunch policy:\t%s\nFetch timer enabled:\t%s\n"
                  "Launch timer enabled:\t%s\nMAX packet size:\t%d\n",
                  qav->QueueCount, YesNo(qav->QavMode),
                  qav->FetchingPolicy ? "Most Empty First" : "Round Robin",
                  qav->LaunchPolicy ? "SR" : "SP", YesNo(qav->FetchTimer), YesNo(qav->LaunchTimer),
                  qav->TxPacketMaxSize);
    uint32_t control = 0;
    (void)VekReadMacRegister32(handle, QAV_CONTROL, &control);
    if (qav->FetchingPolicy > 1) return Refuse("Unknown fetching policy type !");
    if (qav->LaunchPolicy > 1) return Refuse("Unknown transmission policy type !");
    control = PutBits(control, QAV_MOST_EMPTY_FIRST, qav->FetchingPolicy);
    control = PutBits(control, QAV_FETCH_TIMER, qav->FetchTimer == 1);
    control = PutBits(control, QAV_RESERVATION, qav->LaunchPolicy);
    control = PutBits(control, QAV_LAUNCH_TIMER, qav->LaunchTimer == 1);
    if (qav->LaunchTimer == 1) control = PutBits(control, QAV_FETCH_LEAD, 0x0010);
    _VekK30xWriteRegister(handle, QAV_CONTROL, PutBits(control, QAV_MODE, qav->QavMode == 1));
    return VEK_SUCCESS;
}

VEK_STATUS _TulmSetQavConfigurationQueueParameters(TULM_ADAPTER_NODE* adapter, uint8_t queue,
                                                   const TULM_QAV_CONFIGURATION* qav) {
    constexpr const char* kOutOfRange = "QAV queue config parameter out of range!";
    const auto change = [&](uint32_t offset, uint32_t clear, uint32_t set) {
        (void)_VekK30xChangeRegister(adapter->VekHandle, offset, clear, set);
    };
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Entering _TulmSetQavConfigurationQueueParameters function .....\n");
    if (queue >= qav->QueueCount || queue >= kQueues) return Refuse(kOutOfRange);
    const TULM_QAV_QUEUE_CONFIGURATION& own = qav->Queues[queue];
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS,
                  "Settings applied for queue #%d:\nQueue is :\t%s\nMain queue priority:\t%d\n"
                  "SR mode enabled:\t%s\nQAV queue priority:\t%d\nIdle slope:\t0x%04X\n"
                  "Credit Max:\t0x%08X\nQueue Tx buffer size:\t%d\nTx prefetch threshold:\t%d\n\n",
                  queue, own.Enabled ? "Enabled" : "Disabled", own.MainPriority, YesNo(own.SrMode),
                  own.QavPriority, own.IdleSlope, own.CreditMax, own.BufferSize,
                  own.PrefetchThreshold);
    if (own.MainPriority > 1 || own.BufferSize > 60 || own.PrefetchThreshold > 16) {
        return Refuse(kOutOfRange);
    }
    change(BUFFER_SIZES, 0x3Fu << 6 * queue, own.BufferSize << 6 * queue);
    change(QueueControl(queue), QUEUE_PRIORITY | QUEUE_ENABLE | QUEUE_PREFETCH,
           (own.Enabled ? QUEUE_ENABLE : 0) | own.PrefetchThreshold);
    if (queue < kShapedQueues) {
        if (own.QavPriority > 3 || own.IdleSlope > FULL_SLOPE) return Refuse(kOutOfRange);
        change(Shaper(queue), SHAPER_RESERVED | LOW_HALF,
               (own.SrMode ? SHAPER_RESERVED : 0) | own.IdleSlope);
        change(Credit(queue), LOW_HALF, own.CreditMax);
    }
    change(QAV_PRIORITIES, 3u << 2 * queue, (own.QavPriority & 3u) << 2 * queue);
    return VEK_SUCCESS;
}

void _TulmSaveRestoreQavRegisters(TULM_ADAPTER_NODE* adapter, bool restore) {
    if (restore && !saved.Valid) return;
    for (uint32_t i = 0; i < std::size(kSavedRegisters); i++) {
        if (!restore) {
            saved.Read[i] = VekReadMacRegister32(adapter->VekHandle, kSavedRegisters[i],
                                                 &saved.Values[i]) == VEK_SUCCESS;
        } else if (saved.Read[i]) {
            _VekK30xWriteRegister(adapter->VekHandle, kSavedRegisters[i], saved.Values[i]);
        }
    }
    saved.Valid = !restore;
    VekDebugPrint(TULM_TRACE_TEST_ERROR, "%s\n",
                  restore ? "MAC registers changed during QAV test RESTORED !"
                          : "MAC registers being changed in QAV test SAVED !");
}

VEK_STATUS _TulmConfigureQavTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                 VEK_LINK_SETTINGS* settings, TULM_QAV_CONFIGURATION* qav) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmConfigureQavTest function .....\n");
    _TulmSaveRestoreQavRegisters(adapter, false);
    (void)VekSetTxDescriptorType(handle, 0);
    (void)VekSetRxDescriptorType(handle, 0);
    if (settings == nullptr) return Refuse("Link settings pointer doesn't point to valid object !");
    if (!IsQavTest(test)) return Refuse("Unknown QAV test !");
    if (qav->QueueCount < kShapedQueues || qav->QueueCount > kQueues) return VEK_INVALID_PARAMETER;
    const uint32_t descriptors = Describe(test, settings, qav);
    if (_VekK30xInterface(handle)->TxQueues == nullptr) return Refuse("TxControl points to NULL !");
    (void)VekFreeTransmitResources(handle);
    const uint32_t size = std::min(VekGetMaximumContiguousAllocationSize(), 0x4000u);
    if (_VekAllocateTransmitBuffers(handle, descriptors * qav->QueueCount, size, 0) !=
            VEK_SUCCESS ||
        VekAllocateTransmitResources(handle, descriptors, 0) != VEK_SUCCESS) {
        return VEK_INVALID_PARAMETER;
    }
    VEK_STATUS status = _TulmStartAdapterForTest(adapter, nullptr, settings, true);
    if (status != VEK_SUCCESS) return status;
    status = _TulmSetQavConfigurationGlobalParameters(adapter, qav);
    for (uint8_t q = 0; q < qav->QueueCount && status == VEK_SUCCESS; q++) {
        status = _TulmSetQavConfigurationQueueParameters(adapter, q, qav);
    }
    _VekK30xWriteRegister(handle, CLOCK_CONTROL, 0);
    return status;
}

uint8_t _TulmQavSelectQueue(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t interval,
                            uint32_t* underruns) {
    if (interval == 0) *underruns = 0;
    if (!IsQavTest(test)) (void)Refuse("Unknown QAV test !");
    if (!IsQavTest(test) || test == TULM_TEST_QAV_MIXED_QUEUES) return TULM_QAV_NO_QUEUE;
    const uint32_t first = SpareCount(adapter->VekHandle, 0);
    const uint32_t second =
        test == TULM_TEST_QAV_TWO_QUEUES ? SpareCount(adapter->VekHandle, 1) : 0;
    const uint32_t most = std::max(first, second);
    if (interval != 0 && most > 29) ++*underruns;
    if (most == 0) return TULM_QAV_NO_QUEUE;
    return first > second ? 0 : 1;
}

bool _TulmQavCheckBandwidth(TULM_ADAPTER_NODE* adapter, uint32_t test, uint32_t interval) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_BASIC, "\n << QAV benchmarks [%d] >>\n", interval);
    const uint64_t now_ns = SystemTimeNs(handle);
    VEK_LINK_SETTINGS settings = {};
    settings.Size = sizeof settings;
    (void)VekGetLinkSettings(handle, &settings);
    const uint64_t rate = settings.ForcedSpeedDuplex == VEK_SPEED_1G ? 1'000'000'000 : 100'000'000;
    const bool passed = interval == 0 ? SetExpectations(handle, test, rate)
                                      : Measure(handle, test, rate, now_ns - last_check_ns);
    last_check_ns = now_ns;
    return passed;
}

VEK_STATUS _TulmK461QavPriorityTest(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmK461QavPriorityTest function .....\n");
    bool passed = true;
    for (uint32_t top = 0; passed && top < QueueCountOf(handle); top++) {
        passed = RunPriorityStage(handle, top, stop);
    }
    if (!passed) VekDebugPrint(VEK_TRACE_BASIC, "QAV Priority Test FAILED");
    (void)VekFreeTransmitResources(handle);
    (void)_TulmStartAdapterForTest(adapter, nullptr, nullptr, true);
    return passed ? VEK_SUCCESS : FailureOf(TULM_TEST_QAV_MIXED_QUEUES);
}

VEK_STATUS _TulmK461QavTestsEngine(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                   VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering _TulmK461QavTestsEngine function .....\n");
    TULM_QAV_CONFIGURATION qav = {};
    qav.QueueCount = VekGetTxQueueCount(adapter->VekHandle);
    qav.Queues = VekAllocate<TULM_QAV_QUEUE_CONFIGURATION>(qav.QueueCount);
    uint32_t underruns = 0;
    const VEK_STATUS status = qav.Queues != nullptr ? RunTest(adapter, test, &qav, stop, &underruns)
                                                    : VEK_ALLOCATION_FAILED;
    VekDebugPrint(VEK_TRACE_BASIC, "\nUnderruns detected:\t%d\n", underruns);
    VekFreeMemory(qav.Queues);
    _TulmSaveRestoreQavRegisters(adapter, true);
    return status != VEK_SUCCESS && IsQavTest(test) ? FailureOf(test) : status;
}
