// The cable tests that turn a measurement into a verdict and a text for the operator. They empty
// `text` first; it may be null, and so may `stop`.
#pragma once
#include "tulm/diagnostics.h"

// Asks the adapter's GetCableQuality up to three times. An impedance mismatch passes. `stop` is
// not read.
VEK_STATUS _TulmK30xTdrTest(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);

// The verdict of _TulmM88TdrTest on one run of the M88 tester and its four result words. A fault on
// pair A or B alone passes; TULM_CABLE_NOT_FOUND for one on C or D, TULM_CABLE_DIAGNOSTIC_FAILED
// for a run that did not finish.
VEK_STATUS _TulmM88JudgeTdr(bool completed, bool good, const uint32_t* words, char* text,
                            const TULM_STOP_WORD* stop);
// For an M88 that has no page 7. `stop` is read once, after the run.
VEK_STATUS _TulmM88TdrTest(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);
