// The tests of the registers of a 40 GbE controller and of its external PHY. Every register gets
// its value back, except the first to fail in the mapped pass. The adapter is left stopped.
#pragma once
#include <cstdint>

#include "tulm/diagnostics.h"

// All three passes. *failing_register is all ones after a success, and untouched otherwise.
VEK_STATUS _TulmBrenqTestRegisters(TULM_ADAPTER_NODE* adapter, uint32_t* failing_register,
                                   TULM_STOP_WORD* stop);
TULM_ADAPTER_OPERATION _TulmBrenqTestRegistersViaAdminQ;
TULM_HARDWARE_TEST _TulmBrenqTestPhyRegisters;

void _TulmBrenqSetPhyRegisterTestRow(uint32_t device, uint32_t reg, uint16_t expected,
                                     uint16_t mask, uint16_t value, bool write,
                                     TULM_REGISTER_TEST_ROW* row);
