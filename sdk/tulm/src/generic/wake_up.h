// The test that a frame raises no wake-up cause but its own. An adapter that shows none passes.
#pragma once
#include "tulm/diagnostics.h"

TULM_FEATURE_TEST TulmTestWakeUpFilters;
