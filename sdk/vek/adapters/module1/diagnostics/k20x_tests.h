// The 100 Mb family's loopback, register and interrupt tests.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// These two PHYs cannot loop frames back.
bool _TulmK20xLoopsInMacOnly(const TULM_ADAPTER_NODE* adapter);

// ---- k20x_loopback.cpp. Given settings are changed in place.

// One run in the mode of `settings`, which it needs. Leaves the units off and the loopback on.
TULM_LOOPBACK_TEST _TulmK20xLoopback;
// These two leave the adapter stopped, the third leaves it started.
TULM_LOOPBACK_TEST _TulmK20xTestMacLoopback;
TULM_LOOPBACK_TEST _TulmK20xTestPhyLoopback;
TULM_LOOPBACK_TEST _TulmK20xRunExternalLoopback;

// Up to three attempts at 10 or 100 Mb/s. VEK_INVALID_PARAMETER when the first finds no link.
VEK_STATUS _TulmK20xPerformExternalLoopback(TULM_ADAPTER_NODE* adapter, uint32_t megabits,
                                            uint32_t frames, char* text, TULM_STOP_WORD* stop);
VEK_STATUS _TulmK20xExternalLoopbackTest(TULM_ADAPTER_NODE* adapter,
                                         const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                         TULM_STOP_WORD* stop);
TULM_PRESET_LOOPBACK_TEST _TulmK20xPreconfiguredLoopbackTest;

// ---- k20x_self_tests.cpp

// The controller tests itself and names no register. Leaves the adapter reset and stopped.
VEK_STATUS _TulmK20xTestAdapterRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                         TULM_STOP_WORD* stop);
TULM_ADAPTER_OPERATION _TulmK20xTestAdapterInterrupt;
// Both raise an interrupt and leave interrupts masked; the second lets it reach the system.
bool _TulmK20xTestInterruptRegistration(TULM_ADAPTER_NODE* adapter);
bool _TulmK20xTestInterruptPropagation(TULM_ADAPTER_NODE* adapter);
