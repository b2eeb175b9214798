// What the topics of the model offer one another.
#pragma once
#include "machine/kit/controller.h"
#include "machine/models/k20x/k20x_model.h"

namespace k20x_model {

using namespace kit;

constexpr uint32_t FLASH_BYTES = 0x2'0000;

extern const TOPIC kUnitsTopic;

// ---- phy.cpp

extern const TOPIC kPhyTopic;
bool IsPlugged(FUNCTION& function);
bool IsPhyLooped(FUNCTION& function);

// ---- storage.cpp

extern const TOPIC kStorageTopic;
uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes);
void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);

}  // namespace k20x_model
