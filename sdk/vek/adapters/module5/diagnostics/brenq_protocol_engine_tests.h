// The two tests of the RDMA protocol engine. Each brings the engine up and releases it again,
// whatever happens between.
#pragma once
#include "tulm/diagnostics.h"

// Adds and deletes an ARP entry.
VEK_STATUS _TulmBrenqPreconfiguredPeBasicTest(TULM_ADAPTER_NODE* adapter);
// Sends five buffers from one connection of the port to another. The bytes are not compared.
VEK_STATUS _TulmBrenqPreconfiguredIwarpLoopbackTest(TULM_ADAPTER_NODE* adapter);
