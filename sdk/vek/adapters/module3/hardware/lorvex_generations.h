// What the frame of the hardware code calls of the generations' own code.
#pragma once
#include "module3/hardware/lorvex_hw.h"

lorvex_status lorvex_init_ops_V128(lorvex_hw* hw);
lorvex_status lorvex_init_ops_V129(lorvex_hw* hw);
lorvex_status lorvex_init_ops_V344(lorvex_hw* hw);
lorvex_status lorvex_init_ops_V345(lorvex_hw* hw);
lorvex_status lorvex_init_ops_V345EM_x(lorvex_hw* hw);
lorvex_status lorvex_init_ops_V345EM_a(lorvex_hw* hw);
lorvex_status lorvex_init_ops_vf(lorvex_hw* hw);
