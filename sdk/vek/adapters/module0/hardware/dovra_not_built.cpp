// What the library lacks of the 1 GbE hardware code: the tables of these sub-families keep the
// generic operations, and the routines answer as for hardware that has nothing to offer. Each one
// that gets written leaves this file.
#include "module0/hardware/dovra_families.h"

void dovra_init_function_pointers_K365(dovra_hw* hw) {}
void dovra_init_function_pointers_k461(dovra_hw* hw) {}
bool dovra_get_flash_presence_k461(dovra_hw* hw) { return false; }
dovra_status dovra_read_invm_version(dovra_hw* hw, dovra_fw_version* version) {
    return DOVRA_FAIL_INVM_NOT_FOUND;
}
