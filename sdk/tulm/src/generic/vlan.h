// Tests of the VLAN filter and of tag stripping. Both leave the filter off, and their settings in
// the parameters.
#pragma once
#include "tulm/diagnostics.h"

// Every enabled ID comes back with its tag stripped, and no disabled one comes back.
TULM_FEATURE_TEST _TulmGenericTestVlan;
// Ten packets, for the stripping only. `settings` is not read.
TULM_FEATURE_TEST _TulmGenericTestVlanStripping;
