// The register tests of the 10 GbE family. They reset the MAC before and after, and take the place
// of a register script that the adapter has loaded. *failing_register is 0 unless a comparison
// failed; `stop` is not read.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

using TULM_LORVEX_REGISTER_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                             TULM_STOP_WORD* stop);

TULM_LORVEX_REGISTER_TEST _TulmLorvexTestRegistersV128;
TULM_LORVEX_REGISTER_TEST _TulmLorvexTestRegistersV129;
TULM_LORVEX_REGISTER_TEST _TulmLorvexTestRegistersV344;  // and all later ones
