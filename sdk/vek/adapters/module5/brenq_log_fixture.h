// The traffic of a 40 GbE adapter as text, for tests of its order.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>

#include "machine/machine.h"

// Since MachineClearLog, separated by blanks and in hexadecimal: every command ("cmd8") and
// completion event ("event703"), and the reads ("r80240") and writes ("w80240") of these registers.
std::string BrenqTraffic(std::initializer_list<uint32_t> registers = {});

// Whether the length, head and tail registers of both tools rings are 0.
bool IsBrenqToolsQueueFree(MACHINE_DEVICE* device);
