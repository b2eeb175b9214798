// The test that an adapter stamps PTP frames in loopback.
#pragma once
#include "tulm/diagnostics.h"

TULM_FEATURE_TEST _TulmGenericTestTimeSync;
