// Register scripts: a list of reads, writes, compares and delays that hangs from the adapter
// record. tulm/test_support.h describes the text. Families build such lists in code, too; whoever
// wants only his own lines frees the list first.
#pragma once
#include <cstdint>
#include <cstdio>

#include "tulm/diagnostics.h"

constexpr uint32_t TULM_WHOLE_VALUE = 0xFFFF'FFFF;  // as a mask

// Appends the file's lines up to the first wrong one, whose number goes to *error_line (if given).
VEK_STATUS _TulmParseRegisterScript(TULM_ADAPTER_NODE* adapter, std::FILE* file,
                                    uint32_t* error_line);
VEK_STATUS _TulmAddRegisterScriptLine(TULM_ADAPTER_NODE* adapter, uint32_t operation,
                                      uint32_t memory_type, uint32_t offset, uint32_t value,
                                      uint32_t mask, uint32_t line);
TULM_ADAPTER_OPERATION _TulmFreeRegisterScript;

// The outputs may be null and change only when a compare fails, which ends the run.
// A location that cannot be read fails its compare and is spared its masked write.
VEK_STATUS _TulmRunRegisterScript(TULM_ADAPTER_NODE* adapter, uint32_t* failed_offset,
                                  uint32_t* value_read, uint32_t* failed_line);

// Only the low `width` bits count; the merge clears the others.
bool _TulmCompareMaskedBits(uint32_t read, uint32_t expected, uint32_t mask, uint32_t width);
uint32_t _TulmMergeMaskedBits(uint32_t old_value, uint32_t new_value, uint32_t mask,
                              uint32_t width);
