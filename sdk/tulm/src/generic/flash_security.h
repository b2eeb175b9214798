// The check that an adapter's flash is protected.
#pragma once
#include "tulm/diagnostics.h"

// TULM_TEST_NOT_SUPPORTED for a family that cannot tell.
TULM_ADAPTER_OPERATION TulmGenericTestFlashSecurity;
