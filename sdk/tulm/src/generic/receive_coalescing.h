// The test of receive-side coalescing: the hardware joins the segments of a TCP flow.
#pragma once
#include "tulm/diagnostics.h"

TULM_FEATURE_TEST _TulmGenericTestRscOffload;
