#include "module0/diagnostics/k30x_pulse_tdr.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "engine/test_steps.h"
#include "families/cable_quality.h"
#include "ieee/steps.h"
#include "module0/hardware/dovra_api.h"
#include "module0/k30x_adapter.h"
#include "vek/registers.h"

namespace {

using RESULT = TULM_DRUMOV_CAPTURE_RESULT;

constexpr IEEE_REGISTER RECEIVE_CONTROL = Mac(0x100);
constexpr uint32_t RECEIVE_EVERYTHING = 0x801C;  // bad frames too
constexpr IEEE_REGISTER PORT_STATUS = Phy(17);
constexpr uint32_t PORT_STATUS_LINK = 0x400;
constexpr IEEE_REGISTER PULSE = Phy(0xB9);
constexpr BIT_FIELD PULSE_PAIR = Bits(6, 5);
constexpr uint32_t PULSE_SHAPE = 0x0A;
constexpr uint32_t PULSE_ARMED = 0x01;
constexpr IEEE_REGISTER STATE = Phy(0x1FB6);
constexpr uint32_t STATE_READY = 0x7000;
constexpr IEEE_REGISTER SAMPLER = Phy(0x4010);
constexpr uint32_t SAMPLER_HELD = 0x0080;
constexpr IEEE_REGISTER SOURCE = Phy(0x4012);
constexpr uint32_t SOURCE_CABLE = 0xA000;
constexpr BIT_FIELD SOURCE_PAIR = Bits(11, 10);

constexpr uint32_t kCaptureBytes = 0x40000;
constexpr uint32_t kFrameBytes = 2048;
constexpr uint32_t kAttempts = 50;
constexpr uint32_t kAfterAdapterResetMs = 2;
constexpr uint32_t kAfterPhyResetMs = 100;
constexpr uint32_t kStateReads = 11;
constexpr uint32_t kStatePollUs = 20'000;
constexpr uint32_t kLinkUpPolls = 1000;
constexpr uint32_t kLinkDownPolls = 960;

constexpr IEEE_STEP kRestartSteps[] = {
    // clang-format off
    Put(Phy(0), 0x4140),
    Put(Phy(0x1F91), 1),
    Put(Phy(0x1F92), 1),
    Put(Phy(0x1F93), 1),
    Put(Phy(0x1F33), 1),
    Put(Phy(0x1F33), 2),
    Put(Phy(0), 0x0140),
    Set(Phy(0x4011), 0x0002),
    Clear(Phy(0x1F76), 0xC000),
    // clang-format on
};

constexpr IEEE_STEP kTransmitterSteps[] = {
    Set(Phy(9), 0x1800),  // master by hand
    Set(Phy(0xB5), 0x0007),   Put(PULSE, PULSE_SHAPE),  Put(Phy(0x1F75), 0x795F),
    Put(Phy(0x1F72), 0xFFF0), Set(Phy(0x2F90), 0x0006), Set(Phy(0x1F70), 0x0001),
    Set(Phy(0x2F5B), 0),  // written as it was read
};

constexpr IEEE_STEP kSamplerSteps[] = {
    Put(Phy(0x1F34), 4),
    Change(SAMPLER, 0x0800, 0x0700 | SAMPLER_HELD),
    Put(Phy(0x1F32), 0x3FFF),
};

constexpr IEEE_STEP kFrameSteps[] = {Put(Phy(0xF6), 1), Put(Phy(0xF5), 1)};
constexpr IEEE_STEP kAfterCapture = Put(Phy(0x1F97), 0x28);

constexpr uint16_t kDumpedRegisters[] = {
    0x0000, 0x2F58, 0x2F52, 0x2FB1, 0x2FB2, 0x2010, 0x2011, 0x20DD, 0x20DE, 0x28B4,
    0x2F70, 0x1F30, 0x1F31, 0x1F35, 0x1F3E, 0x1F54, 0x1F55, 0x1F56, 0x1F72, 0x1F76,
    0x1F77, 0x1F78, 0x1F79, 0x1895, 0x1796, 0x1F98, 0x187A, 0x4012,
};

// By TULM_DRUMOV_CHANNEL_STATUS.
constexpr struct {
    uint32_t CableStatus;
    uint32_t Rank;
} kVerdicts[] = {
    {TULM_CABLE_TEST_ERROR, 1}, {TULM_CABLE_GOOD, 0},  {TULM_CABLE_MISMATCH, 2},
    {TULM_CABLE_OPEN, 3},       {TULM_CABLE_SHORT, 3},
};

struct TULM_DRUMOV_TDR_DEBUG_TABLES {
    RESULT Captures[TULM_CABLE_PAIRS * TULM_DRUMOV_CAPTURES];
};

TULM_DRUMOV_TDR_DEBUG_TABLES g_debug_tables;
bool g_dumps_captures;

VEK_STATUS Failure() { return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED); }

bool WaitForBits(IEEE_PLAYER& phy, IEEE_REGISTER reg, uint32_t mask, uint32_t bits,
                 POLL_ORDER order, uint32_t reads, uint32_t pause) {
    return VekPoll(order, reads, pause,
                   [&] { return (phy.Read(reg).value_or(~bits) & mask) == bits; });
}

bool DumpCapture(const uint8_t* capture, uint32_t length) {
    std::FILE* file = std::fopen("GcdRxPac.hex", "ab");
    if (file == nullptr) return false;
    std::fwrite(capture, 1, length, file);
    std::fputs("***************", file);
    std::fclose(file);
    return true;
}

VEK_STATUS TakeCaptures(TULM_ADAPTER_NODE* adapter, uint32_t pair, uint8_t* capture,
                        RESULT* results) {
    VEK_STATUS status = _TulmK30xDrumovTdrConfigurePhy(adapter);
    if (status != VEK_SUCCESS) return status;
    uint32_t length = kCaptureBytes;
    status = _TulmK30xDrumovTdrPulseAndExtract(adapter, pair, &length, capture);  // is not used
    if (status != VEK_SUCCESS) return status;

    uint32_t analysed = 0;
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        length = kCaptureBytes;
        std::memset(capture, 0, kCaptureBytes);
        (void)_TulmK30xDrumovTdrPulseAndExtract(adapter, pair, &length, capture);
        if (_TulmK30xDrumovTdrAnalyzeCapture(&results[analysed], length, capture) != VEK_SUCCESS) {
            continue;
        }
        if (g_dumps_captures && !DumpCapture(capture, length)) break;
        IEEE_PLAYER{adapter->VekHandle}.Play({kAfterCapture});
        if (++analysed == TULM_DRUMOV_CAPTURES) return VEK_SUCCESS;
    }
    return Failure();
}

bool IsWorse(const RESULT& one, const RESULT& other) {
    const uint32_t rank = kVerdicts[one.ChannelStatus].Rank;
    const uint32_t other_rank = kVerdicts[other.ChannelStatus].Rank;
    return rank != other_rank ? rank > other_rank : one.Distance < other.Distance;
}

// `status` is that of the last pair's run.
VEK_STATUS Fold(const RESULT* pairs, VEK_STATUS status, uint32_t* grade,
                TULM_CABLE_QUALITY* quality) {
    uint32_t mismatched = 0;
    quality->FaultCount = 0;
    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        quality->Pairs[k] = {kVerdicts[pairs[k].ChannelStatus].CableStatus, pairs[k].Distance};
        if (pairs[k].ChannelStatus != TULM_DRUMOV_NO_PROBLEM) ++quality->FaultCount;
        if (pairs[k].ChannelStatus == TULM_DRUMOV_MISMATCH) ++mismatched;
    }
    const RESULT* worst = std::min_element(pairs, pairs + TULM_CABLE_PAIRS, IsWorse);
    quality->Status = kVerdicts[worst->ChannelStatus].CableStatus;
    quality->Distance = worst->Distance;
    if (quality->Status == TULM_CABLE_MISMATCH) {
        return _TulmK30xDrumovMismatchGrade(mismatched, grade);
    }
    *grade = quality->Status == TULM_CABLE_GOOD ? TULM_GRADE_GOOD : TULM_GRADE_FAULT;
    return quality->Status == TULM_CABLE_TEST_ERROR ? Failure() : status;
}

}  // namespace

VEK_STATUS _TulmK30xDrumovGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                          TULM_CABLE_QUALITY* quality) {
    RESULT* pairs = VekAllocate<RESULT>(TULM_CABLE_PAIRS);
    if (pairs == nullptr) return Failure();
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t pair = 0; pair < TULM_CABLE_PAIRS; ++pair) {
        status = _TulmK30xDrumovTdr(adapter, pairs, pair);
        if (status == TULM_CABLE_DIAGNOSTIC_FAILED)
            status = _TulmK30xDrumovTdr(adapter, pairs, pair);
    }
    status = Fold(pairs, status, grade, quality);
    VekFreeMemory(pairs);
    return status;
}

VEK_STATUS _TulmK30xDrumovMismatchGrade(uint32_t pairs, uint32_t* grade) {
    if (pairs == 0 || pairs > TULM_CABLE_PAIRS) return Failure();
    *grade = TULM_GRADE_MISMATCH - pairs;
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xDrumovTdr(TULM_ADAPTER_NODE* adapter, RESULT* pairs, uint32_t pair) {
    RESULT* results = VekAllocate<RESULT>(TULM_DRUMOV_CAPTURES);
    (void)VekResetAdapter(adapter->VekHandle);
    VekDelayMilliseconds(kAfterAdapterResetMs);
    const PACKET_BUFFER capture(true, kCaptureBytes);
    const VEK_STATUS status = results != nullptr && capture != nullptr
                                  ? TakeCaptures(adapter, pair, capture, results)
                                  : VekTraceFailure(Failure(), VEK_TRACE_DIAGNOSTICS,
                                                    "_TulmK30xDrumovTdr : Mem Alloc failed\n");
    if (status == VEK_SUCCESS) {
        pairs[pair].Distance = 0;
        _TulmK30xDrumovTdrStoreDebugTables(pair, results);
        _TulmK30xDrumovTdrGetAverageResults(results, &pairs[pair]);
    }
    VekFreeMemory(results);
    return status;
}

VEK_STATUS _TulmK30xDrumovTdrConfigurePhy(TULM_ADAPTER_NODE* adapter) {
    IEEE_PLAYER phy{adapter->VekHandle};
    phy.Play({Set(RECEIVE_CONTROL, RECEIVE_EVERYTHING)});
    (void)dovra_phy_hw_reset(_VekK30xHw(phy.Handle));
    VekDelayMilliseconds(kAfterPhyResetMs);
    phy.Play(kRestartSteps);
    if (!WaitForBits(phy, STATE, STATE_READY, STATE_READY, POLL_ORDER::PAUSE_BETWEEN_READS,
                     kStateReads, kStatePollUs)) {
        return _TulmMakeStatus(TULM_PHY_LINK_STILL_UP);
    }
    phy.Play(kTransmitterSteps);
    if (_TulmK30xDrumovWaitForLinkState(adapter, false) != VEK_SUCCESS) {
        return _TulmMakeStatus(TULM_PHY_LINK_STILL_UP);
    }
    phy.Play(kSamplerSteps);
    phy.Play(kFrameSteps);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmK30xDrumovWaitForLinkState(TULM_ADAPTER_NODE* adapter, bool up) {
    IEEE_PLAYER phy{adapter->VekHandle};
    return WaitForBits(phy, PORT_STATUS, PORT_STATUS_LINK, up ? PORT_STATUS_LINK : 0,
                       POLL_ORDER::READ_THEN_PAUSE, up ? kLinkUpPolls : kLinkDownPolls, 1)
               ? VEK_SUCCESS
               : Failure();
}

VEK_STATUS _TulmK30xDrumovTdrPulseAndExtract(TULM_ADAPTER_NODE* adapter, uint32_t pair,
                                             uint32_t* length, uint8_t* capture) {
    IEEE_PLAYER phy{adapter->VekHandle};
    phy.Play(kFrameSteps);
    (void)VekSetReceiveUnit(phy.Handle, 1);
    phy.Write(SOURCE, 0);
    if (pair < TULM_CABLE_PAIRS) {
        phy.Play({
            Set(SOURCE, PutBits(SOURCE_CABLE, SOURCE_PAIR, pair)),
            Set(SAMPLER, SAMPLER_HELD),
            Put(PULSE, PutBits(PULSE_SHAPE, PULSE_PAIR, pair)),
            Set(PULSE, PULSE_ARMED),
            Clear(SAMPLER, SAMPLER_HELD),
        });
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s: We shouldn't be here\n", __func__);
    }
    const VEK_STATUS status = _TulmK30xDrumovTdrReceiveCapture(adapter, length, capture);
    (void)VekSetReceiveUnit(phy.Handle, 0);
    return status;
}

VEK_STATUS _TulmK30xDrumovTdrReceiveCapture(TULM_ADAPTER_NODE* adapter, uint32_t* length,
                                            uint8_t* capture) {
    const uint32_t room = *length;
    *length = 0;
    const PACKET_BUFFER frame(true, kFrameBytes);
    if (frame == nullptr) return Failure();
    (void)VekSetReceiveUnit(adapter->VekHandle, 1);
    for (;;) {
        uint32_t bytes = kFrameBytes;
        uint32_t flags = 0;
        if (VekReceiveData(adapter->VekHandle, frame, &bytes, &flags) != VEK_SUCCESS ||
            bytes > room - *length) {
            return VEK_SUCCESS;
        }
        std::memcpy(capture + *length, frame, bytes);
        *length += bytes;
    }
}

void _TulmK30xDrumovTdrStoreDebugTables(uint32_t pair, const RESULT* captures) {
    const uint32_t first = pair < TULM_CABLE_PAIRS ? pair * TULM_DRUMOV_CAPTURES : 0;
    std::copy_n(captures, TULM_DRUMOV_CAPTURES, g_debug_tables.Captures + first);
}

void _TulmK30xDrumovTdrGetDebugTables(uint32_t* count, uint32_t* statuses, uint32_t* distances,
                                      uint32_t* sample_indexes, uint32_t* max_peaks,
                                      uint32_t* min_peaks, uint32_t* thresholds) {
    *count = TULM_DRUMOV_CAPTURES;
    for (const RESULT& capture : g_debug_tables.Captures) {
        *statuses++ = capture.ChannelStatus;
        *distances++ = capture.Distance;
        *sample_indexes++ = capture.SampleIndex;
        *max_peaks++ = static_cast<uint32_t>(capture.MaxPeakAmplitude);
        *min_peaks++ = static_cast<uint32_t>(capture.MinPeakAmplitude);
        *thresholds++ = static_cast<uint32_t>(capture.Threshold);
    }
}

void _TulmK30xTdrDebugDumpEnable() { g_dumps_captures = true; }

void _TulmK30xTdrDebugDumpDisable() { g_dumps_captures = false; }

bool _TulmK30xTdrIsDebugDumpEnabled() { return g_dumps_captures; }

int _TulmK30xDrumovDumpRegisters(TULM_ADAPTER_NODE* adapter) {
    std::FILE* file = std::fopen("RegDump.txt", "ab");
    if (file == nullptr) return 0;
    IEEE_PLAYER phy{adapter->VekHandle};
    for (const uint16_t reg : kDumpedRegisters) {
        std::fprintf(file, "reg 0x%04X value: 0x%x\n", reg, phy.Read(Phy(reg)).value_or(0));
    }
    return std::fclose(file);
}
