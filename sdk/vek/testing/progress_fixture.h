// A progress callback for operations on flash, EEPROM and PHY images.
#pragma once
#include <cstdint>
#include <vector>

void RecordProgress(uint64_t percent, uint64_t remainder);
// The percentages that it got since the COMPUTER was made, or since the test cleared them.
std::vector<uint64_t>& RecordedProgress();
