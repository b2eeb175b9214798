// Which tests a 1 GbE adapter offers.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// False for the controllers that have only one-time words.
bool _TulmK30xHasEepromTest(const TULM_ADAPTER_NODE* adapter);

// VEK_NOT_ENOUGH_SPACE, with the full count, for a list that is too short.
VEK_STATUS _TulmK30xGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count, uint32_t* tests);
