// The locks of PHY and NVM in the K361 group.
#pragma once
#include "module0/hardware/dovra_hw.h"

// K361, K362 and K363. The other port's bit is counted and passed over when it stays set, and from
// the third time on not waited for; only the firmware's refusal gives DOVRA_FAIL_NVM.
dovra_status dovra_get_hw_semaphore_K361(dovra_hw* hw);
void dovra_put_hw_semaphore_K361(dovra_hw* hw);

// Ownership of MDIO; DOVRA_FAIL_PHY after 20 ms.
dovra_status dovra_get_hw_semaphore_K363(dovra_hw* hw);
void dovra_put_hw_semaphore_K363(dovra_hw* hw);

// K364 and K333: the same, for the NVM too.
dovra_status dovra_get_hw_semaphore_K364(dovra_hw* hw);
void dovra_put_hw_semaphore_K364(dovra_hw* hw);
