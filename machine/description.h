// Reads the text of machine.txt. Also the home of model.h's settings and MachineNewDevice.
#pragma once
#include <string>
#include <string_view>

// Adds what the text describes to the computer. Answers nothing, or the first wrong line's
// message: `machine.txt:3: unknown setting "imag"`.
std::string MachineBuild(std::string_view text);

// Whether MachineRefuse was called for the function being created.
bool MachineIsRefused();
