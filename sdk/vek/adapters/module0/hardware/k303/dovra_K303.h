// Whether the set-up of a K303 leaves its PHY without a reset. Never on a K304.
#pragma once
#include "module0/hardware/dovra_hw.h"

bool dovra_init_phy_disabled_K303(dovra_hw* hw);
void dovra_disable_init_phy_K303(dovra_hw* hw, bool state);
