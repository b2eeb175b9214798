// The register and interrupt tests of the first 10 GbE family.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// *failing_register: the first register of the block that failed, all ones after a pass. Leaves the
// adapter reset.
VEK_STATUS _TulmV12xTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                  TULM_STOP_WORD* stop);

TULM_ADAPTER_OPERATION _TulmV12xTestInterrupt;  // leaves the adapter stopped
// Sets each cause while all are masked, and looks for it in the cause register.
bool _TulmV12xTestInterruptCauses(TULM_ADAPTER_NODE* adapter);
// Whether an interrupt reaches the kernel driver.
bool _TulmV12xTestInterruptPropagation(VEK_ADAPTER_HANDLE handle);
void _TulmV12xMaskInterrupts(VEK_ADAPTER_HANDLE handle);  // and clears the causes

constexpr uint32_t TULM_V12X_CAUSES = 32;
// One byte for each cause bit: 1 when it can be tested.
void _TulmV12xGetInterruptCauseMask(VEK_MAC_TYPE type, uint8_t* map);
