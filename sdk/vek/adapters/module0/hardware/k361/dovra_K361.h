// The locally administered address of a K361. A reset of one port can overwrite receive address 0
// of the other, so a copy is kept in the last entry. The other types have none.
#pragma once
#include "module0/hardware/dovra_hw.h"

bool dovra_get_laa_state_K361(dovra_hw* hw);
void dovra_set_laa_state_K361(dovra_hw* hw, bool state);  // true copies mac.addr

// The three groups of types.
inline bool dovra_is_K361_or_K362(const dovra_hw* hw) {
    return hw->mac.type == dovra_K361 || hw->mac.type == dovra_K362;
}
inline bool dovra_is_K364_or_K333(const dovra_hw* hw) {
    return hw->mac.type == dovra_K364 || hw->mac.type == dovra_K333;
}
inline bool dovra_is_K363_to_K333(const dovra_hw* hw) {
    return hw->mac.type == dovra_K363 || dovra_is_K364_or_K333(hw);
}
