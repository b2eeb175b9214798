// Tests of one offload or filter feature each, with fixed parameters; tests.h says what holds for
// all entry points. An adapter without the feature's capability gives TULM_TEST_NOT_SUPPORTED.
// `settings` may be null. Only TulmTestBcnRx clears *stop and shows in the test state. The port has
// the loopback, the offloads and the types of descriptors afterwards that it had before.
#pragma once
#include <cstdint>

#include "tulm/tests.h"

// These repeat the test for the tunnelled packets that the adapter knows, until one run fails.
TULM_LINK_TEST TulmTestTxChecksumOffload;
TULM_LINK_TEST TulmTestRxChecksumOffload;
TULM_LINK_TEST TulmTestRssOffload;
// A missing adapter, stop word or capability gives VEK_NOT_IMPLEMENTED for these two.
TULM_LINK_TEST TulmTestSctpTxCrcOffload;
TULM_LINK_TEST TulmTestSctpRxCrcOffload;

TULM_LINK_TEST TulmTestVlan;
TULM_LINK_TEST TulmTestPortVlan;
TULM_LINK_TEST TulmTestQuvix;
TULM_LINK_TEST TulmTestDceArbiter;
TULM_LINK_TEST TulmTestMultipleRxQueues;
TULM_LINK_TEST TulmTestNfsPacketType;
TULM_LINK_TEST TulmTestLinkSec;
TULM_LINK_TEST TulmTestIpSec;
TULM_LINK_TEST TulmTestIpSecWithTso;
TULM_LINK_TEST TulmTestBcnTx;
TULM_LINK_TEST TulmTestTimeSync;
TULM_LINK_TEST TulmTestRscOffload;
TULM_LINK_TEST TulmTestFiveTupleFilters;
TULM_LINK_TEST TulmTestFiveTupleFilterOffload;  // the same
TULM_LINK_TEST TulmTestFcoeTxRxFeatures;
TULM_LINK_TEST TulmTestStrandelFilters;
TULM_LINK_TEST TulmTestNvgreFiltering;
TULM_LINK_TEST TulmTestNvgreOffload;
TULM_LINK_TEST TulmTestVxlanFiltering;
TULM_LINK_TEST TulmTestVxlanOffload;
TULM_HARDWARE_TEST TulmRunWakeUpFilterTest;  // `stop` is required

constexpr uint32_t TULM_BCN_ONE_FILTER = 1;  // 0 means the same
constexpr uint32_t TULM_BCN_ALL_FILTERS = 2;

// Tests every filter of the variant and returns the first failure. Leaves the adapter stopped.
VEK_STATUS TulmTestBcnRx(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings, uint32_t variant,
                         TULM_STOP_WORD* stop);

// Bring the adapter's table from its present count to configuration->Count, which is cut to the
// adapter's capacity: new rows are random, dropped ones zero. The caller's table must have that
// capacity (VekGetMaxIpSecSaCount, VekGetFilterCapability) and hold the present rows: start with
// VekGetIpSecConfiguration or VekGetFiveTupleFilterConfiguration, since an adapter comes with one
// association.
VEK_STATUS TulmGenerateIpSecAssociations(TULM_ADAPTER_NODE* adapter,
                                         VEK_IPSEC_CONFIGURATION* configuration);
// Without a table, this call only allocates one (for VekFreeMemory); the next one fills it.
VEK_STATUS TulmGenerateFiveTupleFilters(TULM_ADAPTER_NODE* adapter,
                                        VEK_FIVE_TUPLE_CONFIGURATION* configuration);
