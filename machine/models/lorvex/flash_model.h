// What tests may see and change of a 10 GbE controller's flash. README.md has the settings.
#pragma once
#include <cstdint>
#include <span>

#include "machine/machine.h"

// The part's cells themselves.
std::span<uint8_t> LorvexModelFlash(MACHINE_DEVICE* device);
// What the firmware answers when it is asked how it treats updates; 3 lets older modules in.
void LorvexModelSetUpdateBehavior(MACHINE_DEVICE* device, uint8_t behavior);
