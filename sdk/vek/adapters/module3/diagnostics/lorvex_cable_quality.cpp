#include "module3/diagnostics/lorvex_cable_quality.h"

#include <algorithm>

#include "entry/test_frame.h"
#include "families/cable_quality.h"
#include "generic/pair_distances.h"
#include "ieee/signal_quality.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "module3/lorvex_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t TESTER_DEVICE = 30;
constexpr uint32_t TESTER_CONTROL = 0;
constexpr uint16_t TESTER_RUNNING = 0x1000;
constexpr uint32_t TESTER_CODES = 0x11;  // four bits for each pair
constexpr uint16_t CODE_SHORT = 0x1;     // counts with a fault only
constexpr uint16_t CODE_FAULT = 0x2;
constexpr uint16_t CODES_ANY_FAULT = 0x2222;
constexpr uint32_t TESTER_LENGTHS = 0x12;  // one register for each pair

constexpr uint32_t kAfterAdapterResetMs = 500;
constexpr uint32_t kRuns = 5;
constexpr uint32_t kAfterStartMs = 10;
constexpr uint32_t kPolls = 130;
constexpr uint32_t kPollUs = 100'000;

constexpr uint32_t MAC_CONTROL = 0;
constexpr BIT_FIELD MAC_CONTROL_LINK_RESET = Bits(3, 3);
constexpr uint32_t kLinkResetMs = 1;
constexpr uint32_t kLinkResetPolls = 10;
constexpr uint32_t kLinkResetPollUs = 1;
constexpr uint32_t kAfterLinkResetMs = 50;

constexpr uint32_t LAYER_10GBASE_LRM = 0x20;

// The first class that matches counts. The grade is the number of thresholds that are exceeded.
constexpr struct {
    uint32_t Layers;
    double ThresholdsDb[5];
} kSignalClasses[] = {
    {LORVEX_LAYER_10GBASE_KR | LORVEX_LAYER_PASSIVE_CABLE | LORVEX_LAYER_ACTIVE_CABLE,
     {14, 15, 16, 17.5, 19}},
    {LORVEX_LAYER_10GBASE_LR | LAYER_10GBASE_LRM | LORVEX_LAYER_10GBASE_SR, {16, 17, 18, 19.5, 21}},
};

bool ReadTester(VEK_ADAPTER_HANDLE handle, uint32_t reg, uint16_t* value) {
    return VekReadPhyRegister16Ex(handle, TESTER_DEVICE, reg, value) == VEK_SUCCESS;
}

bool RunTester(VEK_ADAPTER_HANDLE handle) {
    if (VekWritePhyRegister16Ex(handle, TESTER_DEVICE, TESTER_CONTROL, TESTER_RUNNING) !=
        VEK_SUCCESS) {
        return false;
    }
    VekDelayMilliseconds(kAfterStartMs);
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kPollUs, [&] {
        uint16_t control = 0;
        return ReadTester(handle, TESTER_CONTROL, &control) && (control & TESTER_RUNNING) == 0;
    });
}

VEK_STATUS GradeLengths(VEK_ADAPTER_HANDLE handle, const uint32_t* lengths, bool good,
                        uint32_t* grade, TULM_CABLE_QUALITY* quality) {
    uint16_t codes = 0;
    if (!good) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR results indicate bad cable\n");
        if (!ReadTester(handle, TESTER_CODES, &codes)) {
            return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);
        }
    }
    TULM_CABLE_PAIR pairs[TULM_CABLE_PAIRS];
    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        const uint32_t code = codes >> 4 * k;
        const uint32_t fault = code & CODE_SHORT ? TULM_CABLE_SHORT : TULM_CABLE_OPEN;
        pairs[k] = {code & CODE_FAULT ? fault : uint32_t{TULM_CABLE_GOOD}, lengths[k] / 10};
    }
    return _TulmFoldCablePairs(good, pairs, grade, quality);
}

void ResetLinkOfV344(VEK_ADAPTER_HANDLE handle) {
    if (VekGetMacType(handle) != VEK_MAC_V344) return;
    (void)VekPlayRegisterStep(handle, Update(MAC_CONTROL, MAC_CONTROL_LINK_RESET, 1));
    VekDelayMilliseconds(kLinkResetMs);
    (void)VekPoll(POLL_ORDER::READ_THEN_PAUSE, kLinkResetPolls, kLinkResetPollUs, [&] {
        uint32_t control = 0;
        (void)VekReadMacRegister32(handle, MAC_CONTROL, &control);
        return GetBits(control, MAC_CONTROL_LINK_RESET) == 0;
    });
    VekDelayMilliseconds(kAfterLinkResetMs);
    (void)VekResetAdapter(handle);
}

void TraceMember(const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Entering function %s ...", function);
}

}  // namespace

bool _TulmLorvexRunPhyTdr(TULM_ADAPTER_NODE* adapter, uint32_t* lengths, bool* good) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    std::fill_n(lengths, TULM_CABLE_PAIRS, 0);
    *good = false;
    if (!RunTester(handle)) return false;

    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        uint16_t length = 0;
        if (!ReadTester(handle, TESTER_LENGTHS + k, &length)) return false;
        lengths[k] = length;
    }
    for (uint32_t k = 0; k < TULM_CABLE_PAIRS; ++k) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "TDR Pair %c cable length - %04X\n", 'A' + k,
                      lengths[k]);
    }
    uint16_t codes = 0;
    if (!ReadTester(handle, TESTER_CODES, &codes)) return false;
    *good = (codes & CODES_ANY_FAULT) == 0;
    return true;
}

VEK_STATUS _TulmLorvexGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                      TULM_CABLE_QUALITY* quality) {
    TraceMember();
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    quality->Distance = TULM_NO_FAULT_DISTANCE;
    (void)VekResetAdapter(handle);
    VekDelayMilliseconds(kAfterAdapterResetMs);

    uint32_t lengths[TULM_CABLE_PAIRS];
    bool completed = false;
    bool good = false;
    for (uint32_t run = 0; run < kRuns && !good; ++run) {
        completed = _TulmLorvexRunPhyTdr(adapter, lengths, &good);
    }
    if (!completed) return _TulmMakeStatus(TULM_CABLE_DIAGNOSTIC_FAILED);

    const VEK_STATUS status = GradeLengths(handle, lengths, good, grade, quality);
    (void)lorvex_reset_phy(_VekLorvexHw(handle));
    return status;
}

VEK_STATUS _TulmLorvexGetCableQualityAq(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                        TULM_CABLE_QUALITY* quality) {
    TraceMember();
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    ResetLinkOfV344(handle);
    bool completed = false;
    const VEK_STATUS status = _TulmGradeCableByPairDistances(adapter, grade, quality, &completed);
    if (!completed) return status;
    (void)lorvex_reset_phy(_VekLorvexHw(handle));
    ResetLinkOfV344(handle);
    return status;
}

VEK_STATUS _TulmLorvexGetCableQualitySerialLink(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                                TULM_CABLE_QUALITY* quality) {
    TraceMember();
    double decibels = 0;
    const VEK_STATUS status = IeeeGetSerialLinkSignalQuality(adapter, &decibels);
    if (status != VEK_SUCCESS) return status;

    if (quality != nullptr) quality->Status = TULM_CABLE_SERIAL_LINK;
    uint32_t layers = 0;
    (void)VekGetSfpModuleType(adapter->VekHandle, &layers);
    for (const auto& kind : kSignalClasses) {
        if ((layers & kind.Layers) == 0) continue;
        *grade = static_cast<uint32_t>(std::ranges::count_if(
            kind.ThresholdsDb, [&](double threshold) { return decibels > threshold; }));
        break;
    }
    return VEK_SUCCESS;
}
