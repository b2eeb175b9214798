// The test of the Fibre Channel CRC that the controller inserts.
#pragma once
#include "tulm/diagnostics.h"

// No entry point runs it. The parameters must enable VEK_CAPABILITY_FCOE and accept broadcasts.
TULM_FEATURE_TEST _TulmLorvexTestFcoeCrcOffload;
