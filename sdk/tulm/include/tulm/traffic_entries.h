// Tests that send and receive packets: on one adapter, between two stations, over several adapters,
// queues or virtual functions. tests.h says what holds for all entry points.
// `parameters` is required; `settings`, `destination` (broadcast) and `data` may be null.
// A `speed` is one speed bit of VEK_LINK_SETTINGS.
#pragma once
#include <cstdint>

#include "tulm/adapter_list.h"
#include "tulm/tests.h"

// ---- One adapter

// VLAN tags, bursts (BytesPerTransmit) and PacketsToReceive are for the lock-step and the loopback
// tests. Tags need VekSetVlanFilter on the started adapter and DontResetAdapter, since a reset or a
// later start may switch the filter off. It leaves some IDs out, so more than 31 packets need
// VlanFilteringEnabled, too. Loopback tests leave the adapter stopped.

// These clear *stop. The custom data pattern needs `data` or `payload_file` for transmitting.
TULM_TRAFFIC_TEST TulmTestTransmit;
// With VerifyReceiveData it fails when no frame comes back. The first may take 200 ms. Random data
// can be verified with one thread only. Without random sizes or the random pattern it may send one
// packet over and over, whatever else asks for new ones. With Threads above 1 it goes on until it
// is stopped. The segments of a packet are verified in lock-step only. VerifyPacketDataCrc is for
// this test, where it needs VerifyReceiveData, too, and for TulmTestReceive.
TULM_TRAFFIC_TEST TulmTestTransmitAndReceive;
// Sends until it is stopped. VekAllocateTxBlastResources makes the room for the packets and comes
// first.
VEK_STATUS TulmTestCustomBlastTransmit(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                       VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                                       const char* payload_file, TULM_STOP_WORD* stop);
// These two go on until they are stopped. The second sends frames, which must come back.
TULM_LOOPBACK_TEST TulmTestReceive;
VEK_STATUS TulmTestReceiveDump(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                               uint8_t* destination, TULM_STOP_WORD* stop);

// Waits for a link first. `stop` is required and cleared; a test that was stopped has passed.
TULM_TRAFFIC_TEST TulmTestTransmitAndReceiveLockStep;
// One run, without the wait.
TULM_PACKET_TEST TulmTransmitAndReceiveLockStep;

// *stop also shows the phase of these two. They choose a speed up to 1 Gb/s; a higher one is left
// to the port's present link settings.
VEK_STATUS TulmTestTransmitWithConfirm(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                       uint32_t packet_count, TULM_STOP_WORD* stop);
VEK_STATUS TulmTestReceivePackets(TULM_ADAPTER_NODE* adapter, uint32_t speed, uint32_t packet_count,
                                  TULM_STOP_WORD* stop);

TULM_TIMESYNC_TEST TulmTestTimesyncMode;

// Time-outs are in milliseconds; 0 means 20 seconds for the link, 90 for the bridge.
bool TulmWaitForValidLink(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout);
VEK_STATUS TulmWaitForBridgePacket(TULM_ADAPTER_NODE* adapter, uint32_t timeout, bool* found,
                                   TULM_STOP_WORD* stop);

// Milliseconds from a reset to a stable link; 0 without an adapter.
constexpr uint32_t TULM_NO_STABLE_LINK = 0xFFFF'FFFF;
uint32_t TulmTestTimeToLink(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                            TULM_STOP_WORD* stop);

// ---- Several receive queues; the adapter must be open for transmit and receive use

constexpr uint32_t TULM_ALL_QUEUES = 0xFFFF'FFFF;
constexpr uint32_t TULM_NO_QUEUES = 0xFFFF'FFFE;

// Adds a queue, or all, to those that take part; TULM_NO_QUEUES takes all out.
VEK_STATUS TulmEnableMultiQueueReceive(TULM_ADAPTER_NODE* adapter, uint32_t queue);
TULM_LINK_TEST TulmMultiQueueReceive;  // counts until it is stopped; `stop` is required
uint64_t TulmGetQueuePacketCount(const TULM_ADAPTER_NODE* adapter, uint32_t queue);

// ---- Two stations

// These two clear *stop.
VEK_STATUS TulmTestSender(TULM_ADAPTER_NODE* adapter, uint32_t packet_count,
                          VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
                          TULM_STOP_WORD* stop);
TULM_FEATURE_TEST TulmTestResponder;

// The receiving station tells the transmitting one by command frames how much to send.
VEK_STATUS TulmTestCommandedReceive(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                    uint32_t packet_count, TULM_STOP_WORD* stop,
                                    TULM_IEEE_STATISTICS* summary);
VEK_STATUS TulmTestCommandedTransmit(TULM_ADAPTER_NODE* adapter, uint32_t speed,
                                     TULM_STOP_WORD* stop);

// `responder` receives the 6 bytes of its MAC address.
VEK_STATUS TulmFindResponder(TULM_ADAPTER_NODE* adapter, uint8_t* responder,
                             VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);

// Find a responder and exchange packets with it. `stop` is required; `packet_count` 0 is a default;
// `retry` starts over after a missing packet. The test state stays at the last phase reached.
TULM_LINK_TEST TulmTestNetwork;
VEK_STATUS TulmRunNetworkTest(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                              uint32_t packet_count, bool retry, TULM_STOP_WORD* stop);
// At every speed of the adapter, until one fails; then it puts the link settings back.
VEK_STATUS TulmTestMultispeedNetwork(TULM_ADAPTER_NODE* adapter, uint32_t packet_count, bool retry,
                                     TULM_STOP_WORD* stop);

// ---- Several adapters of this computer

// Fails with SmartEchoDisabled, since the sender takes no frames that are for the responder.
VEK_STATUS TulmTestDualAdapterSenderResponder(TULM_ADAPTER_NODE* sender,
                                              TULM_ADAPTER_NODE* responder,
                                              TULM_TXRX_PARAMETERS* parameters,
                                              VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                              const uint8_t* data, TULM_STOP_WORD* stop);
// Opens the peer for the time of the test. `stop` is required.
VEK_STATUS TulmTestPeerSenderResponder(TULM_ADAPTER_NODE* adapter, const VEK_DEVICE_LOCATION* peer,
                                       TULM_STOP_WORD* stop);

// Over the adapters of TulmAddMultiAdapterTxRx. The first ends when one of them has sent
// PacketsToSend; bad and missing frames show in the statistics only.
VEK_STATUS TulmTestMultipleAdapterTxRx(TULM_TXRX_PARAMETERS* parameters,
                                       VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                       const uint8_t* data, TULM_STOP_WORD* stop);
VEK_STATUS TulmTestMultipleAdapterExternalLoopback(TULM_TXRX_PARAMETERS* parameters,
                                                   uint32_t megabits_per_second,
                                                   TULM_STOP_WORD* stop);

// The adapter's virtual functions, for TulmFreeAdapterList; null when there is none. The first
// `count` are opened for tests; one that does not open stays in the list without a handle.
TULM_ADAPTER_LIST* TulmInitializeVirtualFunctionAdapters(TULM_ADAPTER_NODE* adapter,
                                                         uint32_t count);
// The adapter sends to its own address. Leaves it stopped. TULM_ADAPTER_NOT_READY also when the
// adapter refuses VekSetTxDescriptorType.
TULM_HARDWARE_TEST TulmTestIovTransmitAndReceive;
