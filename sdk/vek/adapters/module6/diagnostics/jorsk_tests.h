// The own tests of the switch's host interface. Its only loopback is the switch's.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// ---- jorsk_loopback.cpp. All but the first leave the adapter stopped and without loopback.

TULM_LOOPBACK_TEST _TulmJorskLoopback;
VEK_STATUS _TulmJorskTestLoopback(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                  VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                  const uint8_t* data, TULM_STOP_WORD* stop, uint32_t mode);
TULM_LOOPBACK_TEST _TulmJorskTestSwitchLoopback;
// `phy` is not read.
VEK_STATUS _TulmJorskPerformPreconfiguredLoopbackTest(TULM_ADAPTER_NODE* adapter, bool phy,
                                                      bool tso, TULM_STOP_WORD* stop);
TULM_PRESET_LOOPBACK_TEST _TulmJorskPreconfiguredLoopbackTest;
// `stop` is required and must not read TULM_STOP.
TULM_HARDWARE_TEST _TulmJorskTestPushMode;

// Receives one packet; with VEK_SUCCESS *good is the hardware's verdict on its checksums.
VEK_STATUS _TulmJorskCheckReceiveChecksumOffload(TULM_ADAPTER_NODE* adapter,
                                                 TULM_TXRX_PARAMETERS* parameters,
                                                 TULM_STOP_WORD* stop, bool* good);

// ---- jorsk_self_tests.cpp

// Runs to its end whatever `stop` says. The adapter is reset and has no register script afterwards.
VEK_STATUS _TulmJorskTestAdapterRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                          TULM_STOP_WORD* stop);
// Leaves MSI-X on, and every tested vector masked and without an address.
TULM_ADAPTER_OPERATION _TulmJorskTestMsiXInterrupts;
// Succeeds when the message arrives, TULM_INTERRUPT_TEST_FAILED when it does not. Without memory
// for it an enabled vector gives that status too, a masked one VEK_ALLOCATION_FAILED.
VEK_STATUS _TulmJorskTestAdapterMsiXSingleInterrupt(TULM_ADAPTER_NODE* adapter, uint32_t vector,
                                                    bool enabled);
TULM_ADAPTER_OPERATION _TulmJorskTestFlash;
