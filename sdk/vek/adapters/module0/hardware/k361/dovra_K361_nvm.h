// The NVM of the K361 group. Words written to a flash stay in its shadow RAM until the checksum is
// updated; a validation may do that too, once, to mend the factory's content.
#pragma once
#include "module0/hardware/dovra_hw.h"

dovra_status dovra_init_nvm_params_K361(dovra_hw* hw);
