// The flows of the RSS test, with the Toeplitz hash of each under the key that the families set.
#pragma once
#include <array>

#include "packets/filter_packets.h"

extern const std::array<TULM_RSS_TEST_CASE, 88> TulmRssTestCases;
