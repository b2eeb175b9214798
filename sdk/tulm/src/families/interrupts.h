// The steps that the families' interrupt tests share. They work on adapter->InterruptTest.
#pragma once
#include <cstdint>

#include "generic/message_interrupts.h"
#include "tulm/diagnostics.h"

// Frees the rows and both pages of TulmSetupInterruptTest, as far as they exist.
void _TulmFreeInterruptTest(TULM_ADAPTER_NODE* adapter);

// Room for the entries that _TulmProgramMsiXTable saves, for VekFreeMemory. Null, with a trace,
// when there is no memory.
uint32_t* _TulmAllocateMsiXSaveArea();

// Lowers RowCount to the size of the adapter's MSI-X table, since what lies behind the table must
// not be written. Returns that size.
uint32_t _TulmLimitRowsToMsiXTable(TULM_ADAPTER_NODE* adapter);

// The word that receives a row's message.
uint32_t _TulmReadMessage(const TULM_INTERRUPT_TEST_ROW& row);
void _TulmClearMessage(const TULM_INTERRUPT_TEST_ROW& row);
// Both for all rows: they clear the words, and give the causes together.
void _TulmClearMessages(const TULM_ADAPTER_NODE* adapter);
uint32_t _TulmCausesOfRows(const TULM_ADAPTER_NODE* adapter);
// Whether the word holds the row's data; traces the "OK" or the "Failed" line with both.
bool _TulmCheckMessage(const TULM_INTERRUPT_TEST_ROW& row);

struct TULM_VECTOR_REGISTERS {
    uint32_t Cause;
    uint32_t CauseSet;
    uint32_t MaskSet;
    uint32_t AutoClear;
    uint32_t Pending;
    const char* PendingName;  // in the trace of each vector
};

// With MSI-X on and the table programmed: enables the rows' causes with auto-clear, then raises
// each while its vector is masked and expects the message on unmasking, and no cause at the end.
VEK_STATUS _TulmTestMaskedVectors(TULM_ADAPTER_NODE* adapter,
                                  const TULM_VECTOR_REGISTERS& registers);
