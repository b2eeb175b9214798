// The library does not drive 10 GbE controllers: it recognises them, and the code of their
// generations does not exist. Each routine that gets written leaves this file.
#include "module3/hardware/lorvex_generations.h"

lorvex_status lorvex_init_ops_V128(lorvex_hw* hw) { return LORVEX_NOT_IMPLEMENTED; }
lorvex_status lorvex_init_ops_vf(lorvex_hw* hw) { return LORVEX_NOT_IMPLEMENTED; }
