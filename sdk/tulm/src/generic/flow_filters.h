// The tests of the filters that steer a flow to a queue by its addresses, ports and protocol. Each
// filter gets a packet that it must catch, and as many packets are sent that none may catch.
#pragma once
#include "tulm/diagnostics.h"

// Needs the family's SetupFiveTupleFilters.
TULM_FEATURE_TEST _TulmGenericTestFiveTupleFilters;

// First as signature filters, then as perfect-match filters; only the latter are sure to leave the
// packets of other flows alone.
TULM_FEATURE_TEST _TulmGenericTestStrandelFilters;

// Fills and stores every flow filter; the caller has allocated their list and cleared the rest.
VEK_STATUS _TulmSetupStrandelTestFilters(TULM_ADAPTER_NODE* adapter,
                                         VEK_FLOW_FILTER_CONFIGURATION* configuration);
