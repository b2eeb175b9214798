// The quality of the signal on a 10 Gb/s serial link of the 10 GbE family, and the logarithms that
// it is computed with.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Takes 4 s. VEK_NO_LINK when the link is down or of another kind, VEK_INVALID_MAC_REGISTER when a
// reading is 0; *decibels stays then.
VEK_STATUS IeeeGetSerialLinkSignalQuality(TULM_ADAPTER_NODE* adapter, double* decibels);
// Gives the status of its last write. A level that could not be read is 0.
VEK_STATUS IeeeReadSerialLinkLevel(TULM_ADAPTER_NODE* adapter, uint32_t* level);

double IeeeLnIntegral(double x);  // exact only near 1; -1e37 unless x is positive
double IeeeLn(double x);          // these two give -1e308 then
double IeeeLog10(double x);
