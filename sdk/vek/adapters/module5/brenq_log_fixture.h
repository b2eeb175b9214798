// What a 40 GbE adapter is left with after its tools queue was used.
#pragma once
#include "machine/machine.h"

// Whether the length, head and tail registers of both tools rings are 0.
bool IsBrenqToolsQueueFree(MACHINE_DEVICE* device);
