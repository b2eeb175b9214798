// The families that a line of machine.txt can name.
#pragma once
#include <string_view>

#include "machine/machine.h"

const MACHINE_MODEL* MachineFindModel(std::string_view family);  // null: there is none
