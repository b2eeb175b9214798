// The tests between two stations on a wire, or between adapters of this computer.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

struct RUN_COUNT;

// ---- Command frames. They are not authenticated: any station on the wire may give them.

enum TULM_COMMAND : uint32_t {
    TULM_COMMAND_RESET = 1,
    TULM_COMMAND_STOP = 3,
    TULM_COMMAND_CLEAR_STATISTICS = 4,
    TULM_COMMAND_TRANSMIT = 5,        // data: the number of packets, 64 bits
    TULM_COMMAND_GET_STATISTICS = 6,  // data of the reply: TULM_IEEE_STATISTICS
};

struct TULM_COMMAND_FRAME {  // numbers least significant byte first
    uint8_t Destination[6];
    uint8_t Source[6];
    uint8_t Length[2];
    char Signature[12];
    uint8_t Command[4];
    uint8_t Data[70];
};

// On queue 0. `data` may be null; more than a frame holds gives VEK_INVALID_PARAMETER.
VEK_STATUS _TulmSendCommandPacket(TULM_ADAPTER_NODE* adapter, const uint8_t* destination,
                                  uint32_t command, const void* data, uint32_t size);

// The receiver asks for PacketsToReceive frames and counts what comes; the transmitter waits for
// that request, and the last frame that it sends is a stop command. Both show their phase in *stop:
// 3 waiting for link, 4 running, 1 done.
VEK_STATUS _TulmCommandedReceive(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop,
                                 TULM_IEEE_STATISTICS* summary);
TULM_COUNTED_TEST _TulmCommandedTransmit;

// ---- Sender and responder

VEK_STATUS _TulmGenericTestSender(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop);
// `responder` receives its six bytes only when the result is VEK_SUCCESS.
VEK_STATUS _TulmFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                              VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);
// TULM_RESPONDER_FOUND at the first echo. With null for `responder` it only counts the echoes.
VEK_STATUS _TulmProbeForResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  const uint8_t* destination, uint8_t* responder,
                                  TULM_STOP_WORD* stop);
// Without pauses first, and with them when too few came back. A stop is TULM_TRANSMIT_FAILURE.
VEK_STATUS _TulmTransmitToResponder(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    const uint8_t* responder, VEK_LINK_SETTINGS* settings,
                                    uint16_t data_length, const uint8_t* data,
                                    TULM_STOP_WORD* stop);
// Passes when more than a quarter of the packets sent were received.
VEK_STATUS _TulmDetermineSenderResults(const RUN_COUNT& count);

TULM_FEATURE_TEST _TulmGenericTestResponder;
// Echoes frames and obeys commands. `settings` is not read.
TULM_FEATURE_TEST _TulmRunResponder;

VEK_STATUS _TulmTransmitAndReceiveLockStepWithDefaults(
    TULM_ADAPTER_NODE* adapter, uint32_t packet_count, VEK_LINK_SETTINGS* settings,
    uint16_t data_length, const uint8_t* data, uint32_t packet_format, const uint8_t* destination,
    TULM_STOP_WORD* stop);
// Searches a responder, then runs the one before whatever the search gave.
VEK_STATUS _TulmSendToResponderAndReceive(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                                          VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                          const uint8_t* data, uint32_t packet_format,
                                          TULM_STOP_WORD* stop);

// ---- Two adapters of this computer

// One packet at a time goes there and back. PacketsToSend 0 is no limit. `stop` may be null.
VEK_STATUS _TulmGenericTestDualAdapterSenderResponder(
    TULM_ADAPTER_NODE* sender, TULM_ADAPTER_NODE* responder, TULM_TXRX_PARAMETERS* parameters,
    VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop);
// That test at every speed that both have, until one fails.
VEK_STATUS _TulmGenericTestPeerSenderResponder(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer,
                                               TULM_TXRX_PARAMETERS* parameters,
                                               TULM_STOP_WORD* stop);
bool _TulmLinkBothAdaptersAtSpeed(TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* peer,
                                  VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);

// ---- The adapters of the multi-adapter list, which must not change meanwhile

VEK_STATUS _TulmLaunchMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters,
                                          VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                          const uint8_t* data, TULM_STOP_WORD* stop);
// Bad and missing frames show in the statistics only.
VEK_STATUS _TulmGenericMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters, uint16_t data_length,
                                           const uint8_t* data, TULM_STOP_WORD* stop);
VEK_STATUS _TulmLaunchMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS* parameters,
                                                      uint32_t megabits_per_second,
                                                      TULM_STOP_WORD* stop);
// In lock-step, one packet for each row in turn. VEK_INVALID_PARAMETER unless the last one came.
VEK_STATUS _TulmGenericMultiTransmitAndReceiveLockStep(TULM_TXRX_PARAMETERS* parameters,
                                                       TULM_STOP_WORD* stop);
