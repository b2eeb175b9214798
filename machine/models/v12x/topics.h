// What the topics of the model offer one another.
#pragma once
#include "machine/kit/controller.h"
#include "machine/models/v12x/v12x_model.h"

namespace v12x_model {

using namespace kit;

constexpr uint32_t FLASH_BYTES = 0x2'0000;

// ---- mac.cpp

extern const TOPIC kMacTopic;
bool HasLink(FUNCTION& function);
bool IsLoopedBack(FUNCTION& function);

// ---- storage.cpp

extern const TOPIC kStorageTopic;
void LoadStationAddress(FUNCTION& function);
uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes);
void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);

// ---- traffic.cpp

extern const TOPIC kTrafficTopic;

}  // namespace v12x_model
