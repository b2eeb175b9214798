// The loopback tests of the families, from the inside out: the engine that starts anew when
// packets go missing, the frame that sets a mode and takes it back, and the runs with fixed
// parameters.
#pragma once
#include <cstdint>

#include "engine/run_count.h"
#include "entry/parameter_sets.h"
#include "tulm/diagnostics.h"

// ---- The engine

constexpr uint32_t TULM_ANY_FORCED_SPEED = 0x8000;  // in link settings: names no speed
constexpr uint32_t TULM_LOOPBACK_BATCH = 5000;      // packets

struct TULM_LOOPBACK_ENGINE {
    const char* Name;             // in traces
    uint32_t StatisticsSize;      // bytes of adapter->ModuleData, which receives the statistics
    bool ToBroadcast = false;     // else to the adapter's own address
    bool TracesModes = false;     // names both modes when the link took another than was asked
    bool RepeatsGoodRun = false;  // while fewer than PacketsToSend have been sent
    // At most one run for each batch of PacketsToSend, and DiagTestMaxMissingPackets counts.
    // Otherwise a run that loses its very first packet is the last.
    bool CountsBatches = false;
    void (*AfterLinkReset)(TULM_ADAPTER_NODE* adapter) = nullptr;
    void (*BeforeRun)(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters) = nullptr;
};

// Resets the link with `settings`, which must take their loopback mode, and runs the lock-step
// test. Leaves the units off and the loopback on. VEK_INVALID_PARAMETER without `parameters`.
VEK_STATUS _TulmRunLoopbackEngine(const TULM_LOOPBACK_ENGINE& engine, TULM_ADAPTER_NODE* adapter,
                                  TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                                  uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop);

// Its steps, for the families whose engine goes another way.
uint32_t _TulmGetRestartLimit(const TULM_TXRX_PARAMETERS& parameters);
// False, without a look, unless the parameters ask to stop on such errors.
bool _TulmHasTooManyHardwareErrors(const TULM_ADAPTER_NODE* adapter,
                                   const TULM_TXRX_PARAMETERS& parameters);
void _TulmDisableUnits(const TULM_ADAPTER_NODE* adapter);
// Turns a success without a packet into TULM_NO_PACKETS_TRANSFERRED, and traces
// "<prefix><separator>Zero packets sent".
VEK_STATUS _TulmRequirePacketsSent(const RUN_COUNT& count, VEK_STATUS status, const char* prefix,
                                   const char* separator = ": ");

// The engine of the older families, once their loopback stands: a single run to the adapter's own
// address, with the units on for as long. `name` is for the trace.
VEK_STATUS _TulmRunLoopbackOnce(const char* name, TULM_ADAPTER_NODE* adapter,
                                TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
                                const uint8_t* data, TULM_STOP_WORD* stop);

// ---- The frame

// Takes the loopback out of `settings`, resets the link with them and stops the adapter.
void _TulmEndLoopback(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings);

// Clears the hardware's statistics, starts the adapter, runs `engine` in `mode` and ends the
// loopback. Null `settings` are the adapter's present ones.
VEK_STATUS _TulmTestLoopbackInMode(TULM_LOOPBACK_TEST* engine, TULM_ADAPTER_NODE* adapter,
                                   TULM_TXRX_PARAMETERS* parameters, VEK_LINK_SETTINGS* settings,
                                   uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop,
                                   uint32_t mode);

// ---- Preconfigured tests

constexpr TULM_TXRX_PARAMETERS PreconfiguredLoopbackParameters() {
    TULM_TXRX_PARAMETERS parameters = LoopbackParameters(TULM_MIN_FRAME_SIZE, 4096);
    parameters.ContinueOnMissingPacket = false;
    parameters.DiagTestMaxMissingPackets = 10;
    return parameters;
}

// Traces "Running <name> loopback" unless `name` is null, calls the entry point `test` and traces
// its result.
VEK_STATUS _TulmCallLoopbackEntry(TULM_ADAPTER_NODE* adapter, const char* name,
                                  TULM_LOOPBACK_TEST* test, TULM_TXRX_PARAMETERS parameters,
                                  TULM_STOP_WORD* stop);

// That with the parameters above, or with `tso` the TSO test. Afterwards the reset delay is 0, and
// the adapter is stopped with its earlier link settings and no loopback.
VEK_STATUS _TulmRunPreconfiguredLoopback(TULM_ADAPTER_NODE* adapter, const char* name,
                                         TULM_LOOPBACK_TEST* test, bool tso, TULM_STOP_WORD* stop);

// ---- Through a plug

constexpr TULM_TXRX_PARAMETERS ExternalLoopbackParameters(uint32_t packets) {
    TULM_TXRX_PARAMETERS parameters{};
    parameters.PacketsToSend = parameters.PacketsToReceive = packets;
    parameters.PacketSize = TULM_TEST_PACKET_SIZE;
    parameters.PacketFormat = TULM_FORMAT_COUNTING_TEST_PACKET;
    parameters.ClearStatsCounts = true;
    parameters.ConfirmEveryTransmit = true;
    parameters.VerifyReceiveData = true;
    return parameters;
}

struct TULM_EXTERNAL_LOOPBACK_RUN {
    uint32_t Megabits;             // for the texts
    uint32_t AdvertisedSpeed = 0;  // these two go into the link settings
    uint32_t ForcedSpeed = 0;
    // With AcceptBroadcastPackets the packets go to all, else to the adapter's own address.
    TULM_TXRX_PARAMETERS Parameters;
};

// One speed, in up to five attempts. A failure or a stop adds a line to `text`. Leaves the adapter
// stopped with its earlier link settings. `text` and `stop` may be null.
VEK_STATUS _TulmRunExternalLoopback(TULM_ADAPTER_NODE* adapter, TULM_EXTERNAL_LOOPBACK_RUN run,
                                    char* text, TULM_STOP_WORD* stop);

// Its end: the line for a failure or a stop. Returns `status`, or TULM_OPERATOR_TERMINATION.
VEK_STATUS _TulmReportExternalLoopback(VEK_STATUS status, uint32_t megabits, char* text,
                                       const TULM_STOP_WORD* stop);

// Appends to a text of TULM_TEST_TEXT_SIZE bytes as much as fits. Nothing happens for null.
__attribute__((format(gnu_printf, 2, 3))) void _TulmAppendText(char* text, const char* format, ...);
