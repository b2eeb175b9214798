// The register tests of the 1 GbE family. The first two end with the third on a copper port.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// Patterns, before the K365. *failing_register becomes 0xFFFFFFFF when all are kept.
VEK_STATUS _TulmK30xTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop);
// The values after a reset, from the K365 on. *failing_register is not written.
VEK_STATUS _TulmK365TestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop);
TULM_ADAPTER_OPERATION _TulmK30xTestPhyRegisters;
