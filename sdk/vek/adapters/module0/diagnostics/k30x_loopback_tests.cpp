/*
 * Runs packets through loopback on the K30x controllers by handing a shared engine this family's
 * description and adjusted parameters. The mode wrappers each fix one loopback mode and pass
 * `_TulmK30xLoopback` on as the function to run. The preset tests pick a loopback that suits the
 * medium, run it once or twice with different receive buffer sizes, and write the buffer register
 * back where they saved it. The plug tests walk a table of speeds and hand each wanted one to the
 * external runner. The caller's stop word goes down with each run and is looked at here only
 * between two passes.
 */
#include "module0/diagnostics/k30x_loopback_tests.h"

#include <optional>

#include "engine/test_steps.h"
#include "families/loopback.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/k30x_packet_buffer_split.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_link_modes.h"
#include "module0/link/k30x_loopback.h"
#include "tulm/test_support.h"
#include "tulm/tests.h"
#include "vek/link.h"

namespace {

constexpr uint32_t CTRL_SPEED = 0x0300;
constexpr uint32_t CTRL_SPEED_100 = 0x0100;
// Shares no bit with CTRL_SPEED, so a speed can be ORed in: 0x1841 | 0x0100 gives 0x1941 for 100
// Mb/s, and 0x1841 alone stands for 10.
constexpr uint32_t CTRL_FORCED_FULL_DUPLEX_LINK = 0x1841;
constexpr uint32_t RCTL = 0x0100;
constexpr uint32_t RCTL_BROADCASTS = 1 << 15;
constexpr uint32_t RCTL_ALL_MULTICASTS = 1 << 4;
constexpr uint32_t RCTL_STORE_BAD_FRAMES = 1 << 2;
constexpr uint32_t PBA = 0x1000;

constexpr uint32_t MII_CONTROL = 0;
constexpr uint16_t MII_RESET = 0x8000;
// Both values leave the autonegotiation bit (0x1000) clear, so the PHY keeps the speed it is
// given. 0x0100 is full duplex, and 0x2000 adds 100 Mb/s.
constexpr uint16_t MII_10_FULL = 0x0100;
constexpr uint16_t MII_100_FULL = 0x2100;

constexpr uint32_t kYalSettleMs = 2000;
constexpr uint32_t kPhySettleMs = 10;
constexpr uint32_t kPacketsOnValidationBoard = 500;
constexpr uint32_t kLargestOnZwb = 1024;
constexpr uint32_t kEarlyK461PacketSize = 1024;
constexpr uint32_t kEarlyK461BurstBytes = 2048;
constexpr uint16_t kUnfilledPayload = 4;
constexpr uint64_t kZwbExternalFormat = TulmPacketFormat(3, kUnfilledPayload);

// One row of the plug test. `Packets` points to a member of the counts structure, so a single loop
// can read the count that belongs to each speed.
struct EXTERNAL_SPEED {
    uint32_t Megabits;
    uint32_t Forced;
    uint32_t TULM_EXTERNAL_LOOPBACK_COUNTS::*Packets;
};

// The order matters: the test walks the rows from the top and ends at the first failure, so a
// faster speed is tried only after the slower ones that were asked for have passed.
constexpr EXTERNAL_SPEED kExternalSpeeds[] = {
    {10, VEK_SPEED_10M, &TULM_EXTERNAL_LOOPBACK_COUNTS::At10Mbps},
    {100, VEK_SPEED_100M, &TULM_EXTERNAL_LOOPBACK_COUNTS::At100Mbps},
    {1000, K30X_SPEED_MAXIMUM, &TULM_EXTERNAL_LOOPBACK_COUNTS::At1Gbps},
};

// The engine gets this as its `BeforeRun` hook. The register change clears its third argument and
// sets its fourth, so one call turns broadcasts and multicasts off and the storing of bad frames
// on, leaving the other receive bits as they are.
void PrepareBatch(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) {
    (void)_VekK30xChangeRegister(adapter->VekHandle, RCTL, RCTL_BROADCASTS | RCTL_ALL_MULTICASTS,
                                 RCTL_STORE_BAD_FRAMES);
    if (K30xPhyTypeOf(adapter) == dovra_phy_yal) VekDelayMilliseconds(kYalSettleMs);
    if (K30xIsOneOf(K30xIndexOf(adapter), K30X_ZWB1, K30X_ZWB2)) {
        parameters->StopOnDescWbError = false;
    }
}

// `Name` shows up in the engine's trace lines. The tests look for "_TulmK30xLoopback resetting and
// continuing", so a new name has to be changed there too.
constexpr TULM_LOOPBACK_ENGINE kEngine = {.Name = "_TulmK30xLoopback",
                                          .StatisticsSize = sizeof(VEK_K30X_STATISTICS),
                                          .TracesModes = true,
                                          .CountsBatches = true,
                                          .BeforeRun = PrepareBatch};

// Narrows the caller's parameters to what an early K461 is given: queue 0, no random sizes, and
// packets of 1024 bytes with 2048 bytes for a transmit, which is two packets. The shuffle must
// come before the flags are cleared, because it is chosen by them. The caller can read the changed
// values after the run.
void SendInBursts(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) {
    // The engine shuffles only for the wishes that it still sees.
    if (parameters->GenerateRandomPacketData && !parameters->GenerateRandomPayloadData) {
        TulmShuffleRandomTable(adapter, false);
    }
    parameters->TxQueueNumber = 0;
    parameters->GenerateRandomPacketSize = false;
    parameters->GenerateRandomPacketData = false;
    parameters->ConfirmEveryTransmit = false;
    parameters->PacketSize = kEarlyK461PacketSize;
    parameters->BytesPerTransmit = kEarlyK461BurstBytes;
}

// ---- Preconfigured

TULM_TXRX_PARAMETERS PreconfiguredParameters(const TULM_ADAPTER_NODE* adapter) {
    TULM_TXRX_PARAMETERS parameters = PreconfiguredLoopbackParameters();
    if (_VekK30xHw(adapter->VekHandle)->mac.special_device) {
        parameters.PacketsToSend = kPacketsOnValidationBoard;
    }
    // Limits only the random sizes; the rest of the preset stays as it is.
    if (K30xIsZwb(K30xIndexOf(adapter))) parameters.MaxRandomPacketSize = kLargestOnZwb;
    return parameters;
}

// Runs one loopback with fresh preset parameters, so nothing that an earlier pass changed in its
// own set carries over. Segmentation is a wish: without the capability the pass runs as a plain
// one and reports no error.
VEK_STATUS RunPass(TULM_ADAPTER_NODE* adapter, TULM_LOOPBACK_TEST* test, bool tso,
                   TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    TULM_TXRX_PARAMETERS parameters = PreconfiguredParameters(adapter);
    const SAVED_DESCRIPTOR_TYPES types(adapter);
    // Filled only when segmentation is really switched on. It is declared after `types`, so it is
    // destroyed first, and both live until the loopback has returned.
    std::optional<SAVED_OFFLOADS> offloads;
    if (tso && VekIsCapabilitySupported(handle, VEK_CAPABILITY_TSO)) {
        // The offloads are saved before the reset and before the new setting, so that the saved
        // state is the one the adapter came with.
        offloads.emplace(adapter);
        (void)VekResetAdapter(handle);
        (void)VekSetChecksumOffload(handle, VEK_CAPABILITY_TSO);
        if (K30xIndexOf(adapter) >= K30X_K361) {
            (void)VekSetTxDescriptorType(handle, TULM_EXTENDED_DESCRIPTORS);
        }
        // The reset has already been done above, ahead of the offload and descriptor settings.
        // Another one inside the run would come after them.
        parameters.DontResetAdapter = true;
        parameters.PacketFormat = TULM_FORMAT_TCP;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running Loopback with TSO enabled\n");
    }
    return _TulmCallLoopbackEntry(adapter, nullptr, test, parameters, stop);
}

// Gives the receive side its smallest or largest share of the packet buffer. It saves nothing: the
// old PBA value is the business of `_TulmK30xPerformPreconfiguredLoopbackTest`, which reads it
// before the first call.
void _TulmK30xSetPbaForTest(const TULM_ADAPTER_NODE* adapter, bool maximum) {
    const K30X_EXTRA_TRACE trace(VEK_TRACE_DIAGNOSTICS, VEK_TRACE_INIT);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Setting PBA to %s for RX\n", maximum ? "max" : "min");
    (void)_VekK30xRepartitionFifo(adapter->VekHandle,
                                  maximum ? K30X_FIFO_RECEIVE_MAXIMUM : K30X_FIFO_RECEIVE_MINIMUM);
}

// From K301 on there are two passes, first with the smallest receive buffer and then with the
// largest. Older controllers run one pass with the buffer as it stands. Segmentation is asked for
// only in the last pass, so a failure in the first one is never due to it.
VEK_STATUS RunPasses(TULM_ADAPTER_NODE* adapter, TULM_LOOPBACK_TEST* test, bool tso,
                     TULM_STOP_WORD* stop) {
    if (K30xIndexOf(adapter) >= K30X_K301) {
        _TulmK30xSetPbaForTest(adapter, false);
        const VEK_STATUS status = RunPass(adapter, test, false, stop);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(
                status, TULM_TRACE_TEST_ERROR,
                "Not running second pass because first pass failed 0x%08x - %s\n", status,
                VekDescribeStatus(status));
        }
        // The entry point of the second pass would clear the stop word.
        if (IsStopped(stop)) return status;
        _TulmK30xSetPbaForTest(adapter, true);
    }
    return RunPass(adapter, test, tso, stop);
}

// Tells whether PHY and transceiver loopback are ruled out, which happens only from K330 on. SGMII
// without copper rules them out whatever the link does; SERDES does so only while there is no
// link. A SERDES adapter with link therefore returns false.
bool HasOnlyMacLoopback(const TULM_ADAPTER_NODE* adapter) {
    if (K30xIndexOf(adapter) < K30X_K330) return false;
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    // Zeroed first, so a query that fails without writing counts as no link.
    VEK_LINK_STATE state{};
    state.Size = sizeof state;
    (void)VekGetLinkState(handle, &state);
    const uint32_t media = VekGetMediaType(handle);
    if (VekGetLinkMode(handle) == K30X_LINK_MODE_SGMII && media != VEK_MEDIA_COPPER) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "PHY loopback not supported - forcing MAC loopback");
        return true;
    }
    if (state.LinkEstablished || media != VEK_MEDIA_SERDES) return false;
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Link not found - forcing MAC loopback");
    return true;
}

// MAC loopback wins if the adapter has nothing else or the caller did not ask for `phy`. Otherwise
// the medium decides, so `phy` means the transceiver on an adapter that is not copper.
TULM_LOOPBACK_TEST* ChooseTest(const TULM_ADAPTER_NODE* adapter, bool phy) {
    const auto choose = [](const char* name, TULM_LOOPBACK_TEST* test) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Running %s loopback\n", name);
        return test;
    };
    if (HasOnlyMacLoopback(adapter) || !phy) return choose("MAC", TulmTestMacLoopback);
    return K30xIsCopper(adapter) ? choose("PHY", TulmTestPhyLoopback)
                                 : choose("Transceiver", TulmTestTcvrLoopback);
}

// One pass with the buffer split untouched, so there is no PBA value to save or restore. The
// medium is not asked either.
VEK_STATUS _TulmZwbPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool tso,
                                                    TULM_STOP_WORD* stop) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", __func__);
    return RunPass(adapter, phy ? TulmTestPhyLoopback : TulmTestMacLoopback, tso, stop);
}

VEK_STATUS _TulmK30xPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy, bool tso,
                                                     TULM_STOP_WORD* stop) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (K30xIsZwb(index)) return _TulmZwbPerformPreconfiguredLoopbackTest(adapter, phy, tso, stop);
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "%s\n", __func__);
    TULM_LOOPBACK_TEST* test = ChooseTest(adapter, phy);
    uint32_t pba = 0;
    // PBA must be read before `RunPasses` moves the split. `saved` stays false from K366 on or if
    // the read fails, and then nothing is written back.
    const bool saved = index < K30X_K366 && VekReadMacRegister32(handle, PBA, &pba) == VEK_SUCCESS;

    const VEK_STATUS status = RunPasses(adapter, test, tso, stop);
    if (status != VEK_SUCCESS || !tso || index < K30X_QXV10) {
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Quvix test not supported\n");
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Restoring original PBA value of 0x%08x\n", pba);
    if (saved) {
        // Starts as the complement, so it differs from `pba` in every bit. If the read fails and
        // leaves it alone, the comparison still leads to a write: a `pba` of 0x20 is compared with
        // 0xFFFFFFDF.
        uint32_t present = ~pba;
        (void)VekReadMacRegister32(handle, PBA, &present);
        if (present != pba) _VekK30xWriteRegister(handle, PBA, pba);
    }
    return status;
}

// ---- Through a plug

void ForceSpeed(VEK_ADAPTER_HANDLE handle, uint16_t phy_control, uint32_t mac_speed) {
    (void)VekWritePhyRegister16(handle, MII_CONTROL, phy_control | MII_RESET);
    // A PHY reset may put the control register back to its defaults, so the value is written
    // twice: 0xA100 with the reset bit, then 0x2100 alone once the PHY has settled.
    VekDelayMilliseconds(kPhySettleMs);
    (void)VekWritePhyRegister16(handle, MII_CONTROL, phy_control);
    // The MAC follows only after the PHY has had time to take the forced mode. Its old speed bits
    // are cleared in the same change, or 100 Mb/s would linger when 10 is set.
    VekDelayMilliseconds(kPhySettleMs);
    (void)_VekK30xChangeRegister(handle, K30X_CTRL, CTRL_SPEED,
                                 CTRL_FORCED_FULL_DUPLEX_LINK | mac_speed);
}

VEK_STATUS _TulmK30xExternalLoopbackAtSpeed(TULM_ADAPTER_NODE* adapter, const EXTERNAL_SPEED& speed,
                                            uint32_t packets, char* text, TULM_STOP_WORD* stop) {
    TULM_EXTERNAL_LOOPBACK_RUN run = {.Megabits = speed.Megabits,
                                      .ForcedSpeed = speed.Forced,
                                      .Parameters = ExternalLoopbackParameters(packets)};
    if (K30xIsZwb(K30xIndexOf(adapter))) run.Parameters.PacketFormat = kZwbExternalFormat;
    return _TulmRunExternalLoopback(adapter, run, text, stop);
}

}  // namespace

// All queues are the default, and an early K461 then replaces that with queue 0. The two steps
// cannot be swapped.
VEK_STATUS _TulmK30xLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                             VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                             TULM_STOP_WORD* stop) {
    parameters->TxQueueNumber = TULM_ALL_QUEUES;
    if (K30xIsEarlyK461(adapter)) SendInBursts(adapter, parameters);
    return _TulmRunLoopbackEngine(kEngine, adapter, parameters, settings, data_length, data, stop);
}

// Has one argument more than a TULM_LOOPBACK_TEST. The three functions below fix `mode` and so fit
// that type.
VEK_STATUS _TulmK30xTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                 VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                 const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode) {
    return _TulmTestLoopbackInMode(_TulmK30xLoopback, adapter, parameters, settings, data_length,
                                   data, stop, mode);
}

VEK_STATUS _TulmK30xTestMacLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmK30xTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                 TULM_LOOPBACK_MAC);
}

VEK_STATUS _TulmK30xTestPhyLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmK30xTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                 TULM_LOOPBACK_PHY);
}

VEK_STATUS _TulmK30xTestTransceiverLoopback(TULM_ADAPTER_NODE* adapter,
                                            TULM_TXRX_PARAMETERS* parameters,
                                            VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                            const uint8_t* data, TULM_STOP_WORD* stop) {
    return _TulmK30xTestLoopback(adapter, parameters, settings, data_length, data, stop,
                                 TULM_LOOPBACK_TRANSCEIVER);
}

VEK_STATUS _TulmK30xPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                              TULM_STOP_WORD* stop) {
    return _TulmK30xPerformPreconfiguredLoopbackTest(adapter, phy, false, stop);
}

// Differs from the plain test only in the last pass, and only on an adapter that can segment.
VEK_STATUS _TulmK30xExtendedPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      TULM_STOP_WORD* stop) {
    return _TulmK30xPerformPreconfiguredLoopbackTest(adapter, phy, true, stop);
}

// Forces 10 and 100 Mb/s directly in the PHY and MAC registers, while 1000 goes through the link
// settings with PHY loopback. The units are enabled and the statistics cleared only for these
// three speeds.
VEK_STATUS _TulmK30xSetupExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                          TULM_TXRX_PARAMETERS* parameters) {
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(adapter, &settings);
    (void)VekStartAdapter(adapter->VekHandle);
    if (megabits == 10) {
        ForceSpeed(adapter->VekHandle, MII_10_FULL, 0);
    } else if (megabits == 100) {
        ForceSpeed(adapter->VekHandle, MII_100_FULL, CTRL_SPEED_100);
    } else if (megabits == 1000) {
        settings.ForcedSpeedDuplex = K30X_SPEED_MAXIMUM;
        settings.LoopbackMode = TULM_LOOPBACK_PHY;
        ApplyLinkSettings(adapter, &settings);
    } else {
        return VEK_NOT_IMPLEMENTED;
    }
    EnableUnits(adapter);
    (void)TulmClearAdapterStatistics(adapter);
    return VEK_SUCCESS;
}

// Only the three packet counts decide what runs. They are checked before the gigabit count is
// dropped, so a controller below K301 that is asked for 1 Gb/s alone succeeds without sending
// anything.
VEK_STATUS _TulmK30xTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                         const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                         TULM_STOP_WORD* stop) {
    if (counts == nullptr) return VEK_INVALID_PARAMETER;
    // A copy, because the gigabit count may be set to zero below and the caller's counts are
    // const.
    TULM_EXTERNAL_LOOPBACK_COUNTS wanted = *counts;
    if ((wanted.At10Mbps | wanted.At100Mbps | wanted.At1Gbps) == 0) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_ERROR | VEK_TRACE_ENTRY,
                               "Incorrect number of packets set for all supported speeds");
    }
    // Emptied before the first run, so no text from an earlier test remains if nothing fails.
    if (text != nullptr) text[0] = '\0';
    if (K30xIndexOf(adapter) < K30X_K301) {
        VekDebugPrint(
            VEK_TRACE_DIAGNOSTICS,
            "Adapter does not support 1gb external loopback. Setting 1gb packet count to 0\n");
        wanted.At1Gbps = 0;
    }
    for (const EXTERNAL_SPEED& speed : kExternalSpeeds) {
        const uint32_t packets = wanted.*speed.Packets;
        VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "External loopback at %dmbit %s.\n", speed.Megabits,
                      packets != 0 ? "running" : "requested 0 packets - skipping");
        if (packets == 0) continue;
        const VEK_STATUS status =
            _TulmK30xExternalLoopbackAtSpeed(adapter, speed, packets, text, stop);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, TULM_TRACE_TEST_ERROR,
                                   "External loopback at %dmbit failed. Quitting\n",
                                   speed.Megabits);
        }
    }
    return VEK_SUCCESS;
}
