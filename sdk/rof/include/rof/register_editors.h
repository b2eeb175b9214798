// Small screens for one register that the user picks by page, port, address and offset. A value is
// written as soon as it is entered, unless it is the one shown, which F5 reads again. They run
// until Esc and answer 0, or ROF_ALLOCATION_FAILED.
#pragma once
#include "rof/status.h"
#include "vek/records.h"

ROF_STATUS RofEditPhyRegister(VEK_ADAPTER_HANDLE adapter, const void* unused);
ROF_STATUS RofEditMvrxRegister(VEK_ADAPTER_HANDLE adapter, const void* unused);
ROF_STATUS RofEditMphyRegister(VEK_ADAPTER_HANDLE adapter);
ROF_STATUS RofEditAnalogRegister(VEK_ADAPTER_HANDLE adapter, const void* unused);
ROF_STATUS RofEditI2CCombinedRegister(VEK_ADAPTER_HANDLE adapter, const void* unused);

// Switches the mPHY of a 1 GbE adapter between its three modes.
ROF_STATUS RofMphyModeMenu(VEK_ADAPTER_HANDLE adapter);
