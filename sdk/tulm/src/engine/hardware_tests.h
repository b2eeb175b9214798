// The tests that need no traffic: registers, packet buffer, EEPROM and link.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Both mark each row as passed or not and go on after a wrong value. PHY registers get their
// values back, MAC registers do not. The second ends at the first access that fails.
VEK_STATUS _TulmTestRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                       uint32_t count, TULM_STOP_WORD* stop);
VEK_STATUS _TulmTestPhyRegistersFromTable(TULM_ADAPTER_NODE* adapter, TULM_REGISTER_TEST_ROW* rows,
                                          uint32_t count, TULM_STOP_WORD* stop);

// Writes `value` to `count` registers, `step` bytes apart. Returns how many did not read back as
// `value` AND `pattern_mask`.
uint32_t _TulmBlockMemoryTest(TULM_ADAPTER_NODE* adapter, uint32_t first, uint32_t value,
                              uint32_t pattern_mask, uint32_t count, int32_t step,
                              TULM_STOP_WORD* stop);
// That test with 50 patterns; returns the result of the first that fails.
uint32_t _TulmBlockPatternTest(TULM_ADAPTER_NODE* adapter, uint32_t first, uint32_t pattern_mask,
                               uint32_t value_mask, uint32_t count, TULM_STOP_WORD* stop);

// The FIFO and the EEPROM test leave the adapter stopped.
TULM_HARDWARE_TEST _TulmGenericTestFifo;
VEK_STATUS _TulmFifoPatternTest(TULM_ADAPTER_NODE* adapter, uint32_t dwords, TULM_STOP_WORD* stop);
VEK_STATUS _TulmGenericTestEepromChecksum(TULM_ADAPTER_NODE* adapter, uint16_t checksum_word);
TULM_HARDWARE_TEST _TulmGenericTestLink;
