/*
 * Runs packets through the MAC, the PHY, the transceiver or an external plug and reports whether
 * they come back. The internal tests differ only in the mode they pass on, and all reach the
 * shared engine through _TulmLorvexLoopback. The preconfigured tests choose the loop from the
 * caller's flags and the port's medium. The external test walks a table of speeds and runs those
 * that have packets and that the port can do. That table also supplies the speed bits, so it is
 * the one place that ties a speed to its bit and its count.
 */
#include "module3/diagnostics/lorvex_loopback_tests.h"

#include <algorithm>

#include "entry/test_frame.h"
#include "families/loopback.h"
#include "module3/hardware/phy/lorvex_phy.h"
#include "module3/lorvex_adapter.h"
#include "tulm/tests.h"
#include "vek/link.h"

namespace {

constexpr uint32_t PMA_CONTROL = 0;
constexpr uint16_t PMA_CONTROL_LOW_POWER = 1u << 11;

// Returned for a speed that the table below does not hold, in place of a speed bit.
constexpr uint32_t kNoSpeedNamed = 0x8000;

// Count is a pointer to member: applied to a caller's counts with .* or ->*, it picks the packet
// count for this speed, so one loop serves all the fields.
struct PLUG_SPEED {
    uint32_t Megabits;
    uint32_t Bit;
    uint32_t TULM_EXTERNAL_LOOPBACK_COUNTS::*Count;
};

// Lowest speed first, which is also the order of the external runs. A new speed needs a row here
// to be found, counted and run.
constexpr PLUG_SPEED kPlugSpeeds[] = {
    {10, VEK_SPEED_10M, &TULM_EXTERNAL_LOOPBACK_COUNTS::At10Mbps},
    {100, VEK_SPEED_100M, &TULM_EXTERNAL_LOOPBACK_COUNTS::At100Mbps},
    {1000, VEK_SPEED_1G, &TULM_EXTERNAL_LOOPBACK_COUNTS::At1Gbps},
    {10'000, VEK_SPEED_10G, &TULM_EXTERNAL_LOOPBACK_COUNTS::At10Gbps},
};

// 1000 gives VEK_SPEED_1G; 2500 has no row and gives kNoSpeedNamed.
uint32_t SpeedBitOf(uint32_t megabits) {
    for (const PLUG_SPEED& speed : kPlugSpeeds) {
        if (speed.Megabits == megabits) return speed.Bit;
    }
    return kNoSpeedNamed;
}

uint32_t PhyType(const TULM_ADAPTER_NODE* adapter) {
    return _VekLorvexHw(adapter->VekHandle)->phy.type;
}

// Clears the low-power bit of the PMA control register, since a PHY in low power would carry no
// packets. The engine gets this as its AfterLinkReset hook. It covers fewer types than
// _TulmLorvexHasCopperPhy, which also counts LORVEX_PHY_EXTERNAL_T.
void WakeCopperPhy(TULM_ADAPTER_NODE* adapter) {
    if (PhyType(adapter) != LORVEX_PHY_TNX && PhyType(adapter) != LORVEX_PHY_10GBASE_T) return;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    uint16_t control = 0;
    // Without the old value the write would put zeros over the register's other bits, so a failed
    // read leaves it alone. A value of 0x2840 is written back as 0x2040.
    if (VekReadPhyRegister16Ex(handle, LORVEX_MMD_PMA_PMD, PMA_CONTROL, &control) != VEK_SUCCESS) {
        return;
    }
    (void)VekWritePhyRegister16Ex(handle, LORVEX_MMD_PMA_PMD, PMA_CONTROL,
                                  control & ~PMA_CONTROL_LOW_POWER);
}

// What the shared engine needs to know of this family: a name, the size of its statistics and the
// step after a link reset.
constexpr TULM_LOOPBACK_ENGINE kEngine = {
    .Name = "_TulmLorvexLoopback",
    .StatisticsSize = sizeof(VEK_LORVEX_STATISTICS),
    .AfterLinkReset = WakeCopperPhy,
};

VEK_STATUS RunPlugSpeeds(TULM_ADAPTER_NODE* adapter, const TULM_EXTERNAL_LOOPBACK_COUNTS& counts,
                         uint32_t capabilities, char* text, TULM_STOP_WORD* stop) {
    for (const PLUG_SPEED& speed : kPlugSpeeds) {
        const uint32_t packets = counts.*speed.Count;
        // A speed is passed over when the port lacks it or no packets are asked for. With counts
        // for 100M and 10G on a port that does 1G and 10G, only 10G runs.
        if ((capabilities & speed.Bit) == 0 || packets == 0) continue;
        const VEK_STATUS status =
            _TulmLorvexExternalLoopbackAtSpeed(adapter, speed.Megabits, packets, text, stop);
        // The first failure ends the run, so higher speeds are not tried after it.
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

bool _TulmLorvexHasInternalPhy(const TULM_ADAPTER_NODE* adapter) {
    return PhyType(adapter) == LORVEX_PHY_INTERNAL_KR ||
           PhyType(adapter) == LORVEX_PHY_INTERNAL_KX4;
}

bool _TulmLorvexHasCopperPhy(const TULM_ADAPTER_NODE* adapter) {
    return PhyType(adapter) == LORVEX_PHY_TNX || PhyType(adapter) == LORVEX_PHY_10GBASE_T ||
           PhyType(adapter) == LORVEX_PHY_EXTERNAL_T;
}

// Has the signature of a loopback test, so that it can be passed as a function to
// _TulmTestLoopbackInMode, which the tests for a single mode go through.
VEK_STATUS _TulmLorvexLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               VEK_LINK_SETTINGS* settings, uint16_t data_length,
                               const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmRunLoopbackEngine(kEngine, adapter, parameters, settings, data_length, data, stop);
}

// The common path of the three tests below; each adds its TULM_LOOPBACK mode and passes the other
// arguments on unchanged.
VEK_STATUS _TulmLorvexTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                   VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                   const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    return _TulmTestLoopbackInMode(_TulmLorvexLoopback, adapter, parameters, settings, data_length,
                                   data, stop, mode);
}

VEK_STATUS _TulmLorvexTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                      const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmLorvexTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                   TULM_LOOPBACK_MAC);
}

VEK_STATUS _TulmLorvexTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                      const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmLorvexTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                   TULM_LOOPBACK_PHY);
}

VEK_STATUS _TulmLorvexTestTransceiverLoopback(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters,
                                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                              const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmLorvexTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                   TULM_LOOPBACK_TRANSCEIVER);
}

VEK_STATUS _TulmLorvexPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool extended,
                                                TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "_TulmLorvexPreconfiguredLoopbackTest\n");
    // Extended wins over phy: with both set, the test still loops at the MAC.
    if (extended || !phy) {
        return _TulmRunPreconfiguredLoopback(adapter, "MAC", TulmTestMacLoopback, extended, stop);
    }
    // Only a copper port is looped at the PHY; any other medium is looped at the transceiver,
    // although the caller asked for phy in both cases.
    if (VekGetMediaType(adapter->VekHandle) == VEK_MEDIA_COPPER) {
        return _TulmRunPreconfiguredLoopback(adapter, "PHY", TulmTestPhyLoopback, false, stop);
    }
    return _TulmRunPreconfiguredLoopback(adapter, "Transceiver", TulmTestTcvrLoopback, false, stop);
}

VEK_STATUS _TulmLorvexPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                       TULM_STOP_WORD* stop) {
    return _TulmLorvexPreconfiguredLoopbackTest(adapter, phy, false, stop);
}

VEK_STATUS _TulmLorvexPerformExtendedPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                               TULM_STOP_WORD* stop) {
    return _TulmLorvexPreconfiguredLoopbackTest(adapter, phy, true, stop);
}

VEK_STATUS _TulmLorvexTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                           const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                           TULM_STOP_WORD* stop) {
    uint32_t capabilities = 0;
    (void)VekGetLinkCapabilities(adapter->VekHandle, &capabilities);
    // Must stand before the lambda and the call below, which both dereference counts.
    if (counts == nullptr) return VEK_INVALID_PARAMETER;
    // Rejects a request in which all four counts are zero, since it would run nothing and still
    // pass. One count above zero is enough, even for a speed the port lacks.
    if (std::ranges::all_of(kPlugSpeeds, [&](auto& speed) { return counts->*speed.Count == 0; })) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_ERROR | VEK_TRACE_ENTRY,
                               "Incorrect number of packets set for all supported speeds");
    }
    // The caller's text starts empty, so it holds nothing stale when no speed is run.
    if (text != nullptr) text[0] = '\0';
    const VEK_STATUS status = RunPlugSpeeds(adapter, *counts, capabilities, text, stop);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "ExternalLoopback test - successful.\n");
    } else {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Extlb returns: %s\n", VekDescribeStatus(status));
    }
    return status;
}

// Can be called on its own for one speed. It does not check the port's capabilities or a count of
// zero; the walk over the table does that before it calls.
VEK_STATUS _TulmLorvexExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                              uint32_t packets, char* text, TULM_STOP_WORD* stop) {
    const TULM_EXTERNAL_LOOPBACK_RUN run = {
        .Megabits = megabits,
        .ForcedSpeed = SpeedBitOf(megabits),
        .Parameters = ExternalLoopbackParameters(packets),
    };
    return _TulmRunExternalLoopback(adapter, run, text, stop);
}
