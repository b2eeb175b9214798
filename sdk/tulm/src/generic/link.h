// The link in the feature tests: back to the default loopback, the time to link, a line loopback.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Restarts the link with `settings`, without them in the adapter's default loopback mode;
// VEK_NOT_IMPLEMENTED when it has none. A link that is merely down is no failure.
VEK_STATUS _TulmResetLinkToDefaultLoopback(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings);

// Resets adapter and link, and gives the milliseconds until a link came that then held for 3 s, or
// TULM_NO_STABLE_LINK. `settings` and `stop` may be null.
uint32_t _TulmTestTimeToLink(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                             TULM_STOP_WORD* stop);

// Switches the PHY's line loopback on after every change of the link, until it is stopped or the
// adapter turns out to have none. Leaves the adapter stopped. `settings` may be null.
VEK_STATUS _TulmHoldLineLoopback(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                 TULM_STOP_WORD* stop);
