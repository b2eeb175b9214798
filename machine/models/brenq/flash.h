// The window through which the host sees the flash part.
#pragma once
#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/core/flash_part.h"

namespace brenq_model {

constexpr uint32_t SECTOR_BYTES = 0x1000;

// The size of the resource that holds the registers and the window; offsets count from its start.
uint64_t SpaceWithFlashWindow(CONTROLLER& controller);
uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes);
void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);

}  // namespace brenq_model
