// The PHYs of the K361 group. On the K364 and K333 phy.id keeps the revision.
#pragma once
#include "module0/hardware/dovra_hw.h"

// An unknown PHY, also that of the K364 validation board, gives DOVRA_FAIL_PHY and a full table.
dovra_status dovra_init_phy_params_K361(dovra_hw* hw);
// True when the PHY hangs: its counters of receive and idle errors have both run full.
bool dovra_check_phy_K364(dovra_hw* hw);
