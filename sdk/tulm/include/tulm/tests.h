// The entry points that frame one operation of an open adapter's diagnostics table, and tests by
// identifier. Offload tests are in feature_entries.h, packet tests in traffic_entries.h.
//
// For all of them: a missing adapter or required pointer gives VEK_INVALID_PARAMETER, an operation
// that the family lacks VEK_NOT_IMPLEMENTED. A test that found no fault gives
// TULM_ADAPTER_NOT_READY when the adapter no longer answers. They run on the caller's thread, one
// at a time per adapter. Meanwhile another thread may read the test state and store TULM_STOP into
// *stop.
// `stop` may be null unless a comment says that it is required.
// What a single family or controller does differently, if anything, stands in the README of its
// diagnostics, sdk/vek/adapters/moduleN/diagnostics/README.md, under "What a caller must know".
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"
#include "tulm/status.h"

// ---- Tests by identifier

// Runs the entry point of a TULM_TEST_ID; clears *stop first.
// `progress`, when given, is called with the adapter every `interval` milliseconds (0: 500): on
// this thread during the MAC, PHY and PCS loopback and the network test, else on a timer's thread.
// `record`: TULM_EXTERNAL_LOOPBACK_COUNTS for the external loopback, a 32-bit speed mask (or null)
// for the network test, the vectors for the IP security test.
// `text`: null, or TULM_TEST_TEXT_SIZE bytes for the external loopback and the TDR test.
VEK_STATUS TulmPerformDiagnosticTest(TULM_ADAPTER_NODE* adapter, TULM_PROGRESS_CALLBACK* progress,
                                     uint32_t interval, uint64_t test, TULM_STOP_WORD* stop,
                                     const void* record, char* text);

// *count: room in `tests` on entry, the number of supported tests on return; VEK_NOT_ENOUGH_SPACE
// when not all of them fitted. Without an array it gives that status and TULM_MAX_TESTS. A listed
// test still gives VEK_NOT_IMPLEMENTED on a port whose controller or PHY has no such test.
VEK_STATUS TulmGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count, uint32_t* tests);
bool TulmIsTestSupported(TULM_ADAPTER_NODE* adapter, uint64_t test);
const char* TulmGetTestName(uint64_t test);  // "Unknown" for a test without a name

// ---- Tests that reset the adapter first; TULM_ADAPTER_NOT_READY when that fails

// These four clear *stop. `failing_register` may be null.
VEK_STATUS TulmTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                             TULM_STOP_WORD* stop);
TULM_HARDWARE_TEST TulmTestFifo;
TULM_HARDWARE_TEST TulmTestModem;
VEK_STATUS TulmTestIpSecurity(TULM_ADAPTER_NODE* adapter, const void* vectors,
                              TULM_STOP_WORD* stop);

TULM_ADAPTER_OPERATION TulmTestEeprom;
TULM_ADAPTER_OPERATION TulmTestShadowRam;
// Leaves DMA coalescing on. A failed reset gives VEK_INVALID_PARAMETER here.
TULM_ADAPTER_OPERATION TulmTestDmac;

using TULM_LINK_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                  TULM_STOP_WORD* stop);
TULM_LINK_TEST TulmTestQavOneQueue;
TULM_LINK_TEST TulmTestQavTwoQueues;
TULM_LINK_TEST TulmTestQavMixedQueues;
TULM_LINK_TEST TulmTestQavConstantInterval;

// ---- Tests that reset the adapter and go on whatever comes of it

TULM_HARDWARE_TEST TulmTestLink;  // clears *stop
// Clears *stop. `text` is null or has TULM_TEST_TEXT_SIZE bytes. Leaves the PHY like
// TulmGetCableQuality.
VEK_STATUS TulmTestTdr(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);
TULM_HARDWARE_TEST TulmTestMemoryShorts;
TULM_HARDWARE_TEST TulmTestEcc;

// ---- Tests that take the adapter as it is; most of them reset it in their course

TULM_ADAPTER_OPERATION TulmTestInterrupt;
TULM_ADAPTER_OPERATION TulmTestMsiXInterrupts;
TULM_ADAPTER_OPERATION TulmTestFlashSecurity;
TULM_ADAPTER_OPERATION TulmTestFirmwareInterface;
TULM_ADAPTER_OPERATION TulmTestKxb;
TULM_ADAPTER_OPERATION TulmTestCircuitBreaker;
TULM_ADAPTER_OPERATION TulmTestPhyPowerDown;
TULM_ADAPTER_OPERATION TulmTestPeBasic;
TULM_ADAPTER_OPERATION TulmTestIwarpLoopback;
TULM_ADAPTER_OPERATION TulmTestFanFailure;
TULM_ADAPTER_OPERATION TulmTestOverheatingAlarms;
TULM_ADAPTER_OPERATION TulmCheckOverheat;
// Fan failure, then overheating; an alarm that the adapter lacks has passed. An adapter that lists
// this test while its family offers neither operation gives VEK_NOT_IMPLEMENTED.
TULM_ADAPTER_OPERATION TulmTestHardwareAlarms;
// Fails for a flash of an unknown part; otherwise the family's flash test decides, if it has one.
TULM_ADAPTER_OPERATION TulmTestFlash;

TULM_HARDWARE_TEST TulmTestNvmAutoload;
TULM_HARDWARE_TEST TulmTestIov;        // `stop` is required
TULM_HARDWARE_TEST TulmTestPushMode;   // likewise
TULM_LINK_TEST TulmTestEee;            // likewise
TULM_HARDWARE_TEST TulmTestRxFilters;  // likewise, and must not read TULM_STOP
// First with `prepare`, then without for the verdict.
VEK_STATUS TulmTestLinkDisconnect(TULM_ADAPTER_NODE* adapter, bool prepare);

// ---- Loopback tests

// They clear *stop. Packets that failed their verification make the result
// TULM_PACKET_VALIDATION_FAILED. TulmTestLoopback takes the mode from `settings`, without them the
// adapter's default. Afterwards the port has the speeds of `settings`, or all of its own if it has
// none of them.
TULM_LOOPBACK_TEST TulmTestLoopback;
TULM_LOOPBACK_TEST TulmTestPhyLoopback;
TULM_LOOPBACK_TEST TulmTestPcsPhyLoopback;
TULM_LOOPBACK_TEST TulmTestMacLoopback;
TULM_LOOPBACK_TEST TulmTestSwitchLoopback;
TULM_LOOPBACK_TEST TulmTestTcvrLoopback;

// Clears *stop and the statistics. `text` is null or has TULM_TEST_TEXT_SIZE bytes.
VEK_STATUS TulmTestExternalLoopback(TULM_ADAPTER_NODE* adapter,
                                    const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
                                    TULM_STOP_WORD* stop);

// With fixed parameters. `stop` is required and must not read TULM_STOP.
TULM_HARDWARE_TEST TulmTestPreconfiguredMacLoopback;
TULM_HARDWARE_TEST TulmTestPreconfiguredPhyLoopback;
TULM_HARDWARE_TEST TulmTestPreconfiguredPcsPhyLoopback;
TULM_HARDWARE_TEST TulmTestPreconfiguredSwitchLoopback;
TULM_HARDWARE_TEST TulmTestExtendedMacLoopback;
TULM_HARDWARE_TEST TulmTestExtendedPhyLoopback;
TULM_HARDWARE_TEST TulmTestPreconfiguredLoopback;  // these three in the default loopback mode
TULM_HARDWARE_TEST TulmTestExtendedLoopback;
TULM_HARDWARE_TEST TulmTestTso;

// ---- Queries and set-up

VEK_STATUS TulmGetIeeeStatistics(TULM_ADAPTER_NODE* adapter, TULM_IEEE_STATISTICS* statistics);
// Rates since the call before, and counts. Most families know only what the last
// VekGetAdapterStatistics has read.
TULM_ADAPTER_OPERATION TulmCalculateThroughput;
TULM_BYTE_COUNTER TulmGetTransmittedByteCount;
TULM_BYTE_COUNTER TulmGetReceivedByteCount;
bool TulmCheckMediaSelect(TULM_ADAPTER_NODE* adapter, uint32_t media);
// `quality` may be null. Not every result writes *grade. A few adapters keep their PHY set for the
// test until the adapter or its link is reset.
VEK_STATUS TulmGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                               TULM_CABLE_QUALITY* quality);
// An adapter without KXB gives 0, 1 and 0 beside VEK_NOT_IMPLEMENTED.
VEK_STATUS TulmGetKxbStatus(TULM_ADAPTER_NODE* adapter, uint32_t* state, uint32_t* code,
                            uint32_t* firmware_field);

// `enable` fills all four, of which the last three may be null; otherwise *addresses is the number
// of receive addresses to remove.
VEK_STATUS TulmSetupQuvixForTest(TULM_ADAPTER_NODE* adapter, uint32_t* addresses, uint32_t* pools,
                                 uint32_t* queues_per_pool, uint8_t* spread, bool enable);
TULM_TUNNEL_FILTER_SETUP TulmConfigureFiltersForTunneledPackets;    // adds the filter
TULM_TUNNEL_FILTER_SETUP TulmConfigureFiltersForTunneledPacketsEx;  // removes it

// No family offers these two.
VEK_STATUS TulmSetValueAndFlag(TULM_ADAPTER_NODE* adapter, uint32_t value, bool flag);
VEK_STATUS TulmNotImplementedEntryPoint(void*, uint32_t, uint32_t, uint64_t);
