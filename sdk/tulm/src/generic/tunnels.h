// Tests with NVGRE and VXLAN frames. The VXLAN tests register UDP port 1023 while they run.
#pragma once
#include "tulm/diagnostics.h"

// The family's filter steers tunnelled frames to queue 1, and plain ones stay on queue 0. A test
// that fails before its first packet leaves the adapter running.
TULM_FEATURE_TEST _TulmGenericTestNvgreFiltering;
TULM_FEATURE_TEST _TulmGenericTestVxlanFiltering;

// The adapter finds wrong checksums in the inner frame, and inserts right ones.
TULM_FEATURE_TEST _TulmGenericTestNvgreOffload;
TULM_FEATURE_TEST _TulmGenericTestVxlanOffload;
