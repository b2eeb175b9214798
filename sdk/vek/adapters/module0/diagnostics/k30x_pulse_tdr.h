// The cable test of the second and third ovq PHY, which have no tester: they send a pulse and hand
// its sampled reflection over as received frames. A run leaves the PHY in its test state until the
// next reset. The debug tables and the dump switch hold for the whole program and have no lock.
#pragma once
#include <cstdint>

#include "module0/diagnostics/k30x_pulse_analysis.h"
#include "tulm/diagnostics.h"

VEK_STATUS _TulmK30xDrumovGetCableQuality(TULM_ADAPTER_NODE* adapter, uint32_t* grade,
                                          TULM_CABLE_QUALITY* quality);
// Fails, and leaves the grade alone, unless 1 to 4 pairs are mismatched.
VEK_STATUS _TulmK30xDrumovMismatchGrade(uint32_t pairs, uint32_t* grade);

// ---- The steps of a run

// Writes pairs[pair], after a success only.
VEK_STATUS _TulmK30xDrumovTdr(TULM_ADAPTER_NODE* adapter, TULM_DRUMOV_CAPTURE_RESULT* pairs,
                              uint32_t pair);
VEK_STATUS _TulmK30xDrumovTdrConfigurePhy(TULM_ADAPTER_NODE* adapter);
VEK_STATUS _TulmK30xDrumovWaitForLinkState(TULM_ADAPTER_NODE* adapter, bool up);
// *length is the room in `capture`, and afterwards what was received.
VEK_STATUS _TulmK30xDrumovTdrPulseAndExtract(TULM_ADAPTER_NODE* adapter, uint32_t pair,
                                             uint32_t* length, uint8_t* capture);
VEK_STATUS _TulmK30xDrumovTdrReceiveCapture(TULM_ADAPTER_NODE* adapter, uint32_t* length,
                                            uint8_t* capture);

// ---- For those who tune the analysis. Both files lie in the current directory and grow.

void _TulmK30xDrumovTdrStoreDebugTables(uint32_t pair, const TULM_DRUMOV_CAPTURE_RESULT* captures);
// Each table gets 32 entries, *count for each pair.
void _TulmK30xDrumovTdrGetDebugTables(uint32_t* count, uint32_t* statuses, uint32_t* distances,
                                      uint32_t* sample_indexes, uint32_t* max_peaks,
                                      uint32_t* min_peaks, uint32_t* thresholds);
// Every capture that could be analysed goes to "GcdRxPac.hex".
void _TulmK30xTdrDebugDumpEnable();
void _TulmK30xTdrDebugDumpDisable();
bool _TulmK30xTdrIsDebugDumpEnabled();
// To "RegDump.txt". Gives the result of closing it, and 0 when it cannot be opened.
int _TulmK30xDrumovDumpRegisters(TULM_ADAPTER_NODE* adapter);
