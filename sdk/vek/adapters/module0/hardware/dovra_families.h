// What the frame of the hardware code calls of the generic code and of the sub-families.
#pragma once
#include "module0/hardware/dovra_hw.h"

struct dovra_fw_version;

void dovra_init_function_pointers_K302(dovra_hw* hw);
void dovra_init_function_pointers_K303(dovra_hw* hw);
void dovra_init_function_pointers_K300(dovra_hw* hw);
void dovra_init_function_pointers_K301(dovra_hw* hw);
void dovra_init_function_pointers_K361(dovra_hw* hw);
void dovra_init_function_pointers_k390(dovra_hw* hw);
void dovra_init_function_pointers_qxv8lan(dovra_hw* hw);
void dovra_init_function_pointers_K365(dovra_hw* hw);
void dovra_init_function_pointers_k461(dovra_hw* hw);
void dovra_init_function_pointers_vf(dovra_hw* hw);

bool dovra_get_flash_presence_k461(dovra_hw* hw);
dovra_status dovra_read_invm_version(dovra_hw* hw, dovra_fw_version* version);
