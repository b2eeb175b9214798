// The cable testers that are built into the copper PHYs of the 1 GbE family. All outputs have four
// entries, pair A first. A tester that cannot be started or read has not completed.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// ---- One word for each pair. They answer whether the run completed, and end with a PHY reset.

using TULM_K30X_WORD_TESTER = bool(TULM_ADAPTER_NODE* adapter, uint32_t* words, bool* good);
TULM_K30X_WORD_TESTER _TulmM88PerformTdr;
TULM_K30X_WORD_TESTER _TulmM88PerformTdrPage7;
TULM_K30X_WORD_TESTER _TulmK30xPerformTdrPage5;
TULM_K30X_WORD_TESTER _TulmK30xPerformTdrK390;

// The TULM_CABLE_STATUS in such a word; the 88EC022 has none there.
uint32_t _TulmM88StatusOfWord(uint32_t word);

// ---- A TULM_CABLE_STATUS and a distance in metres for each pair. They answer whether the run was
// valid, and reset the adapter before and after it.

using TULM_K30X_PAIR_TESTER = bool(TULM_ADAPTER_NODE* adapter, uint32_t* statuses,
                                   uint32_t* distances, bool* good);
TULM_K30X_PAIR_TESTER _TulmPymLsiPerformTdrCheck;
TULM_K30X_PAIR_TESTER _TulmPymLsiPerformTdrCheckIndirect;
TULM_K30X_PAIR_TESTER _TulmPymAthPerformTdrCheck;
