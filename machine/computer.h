// What the platform needs of the computer as a whole, beyond machine.h.
#pragma once
#include <cstdint>

// Counts the starts, so that a handle can tell that its computer is gone.
uint64_t MachineGeneration();

// A computer in a folder appends the text to debugger.log there.
void MachineTellDebugger(const char* text);
