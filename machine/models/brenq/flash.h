// The controller's flash part, and the window through which the host sees it.
#pragma once
#include "machine/models/brenq/controller.h"
#include "machine/parts/serial_flash.h"

namespace brenq_model {

constexpr uint32_t SECTOR_BYTES = 0x1000;

// The content, as the firmware reads and writes it.
std::span<uint8_t> FlashBytes(CONTROLLER& controller);
// The part, for the host's ways past the firmware. The shadow RAM does not follow their changes.
MACHINE_SERIAL_FLASH* FlashPartToChange(CONTROLLER& controller);
bool IsFlashBusy(CONTROLLER& controller);

// The size of the resource that holds the registers and the window; offsets count from its start.
uint64_t SpaceWithFlashWindow(CONTROLLER& controller);
uint64_t ReadFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes);
void WriteFlashWindow(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);

}  // namespace brenq_model
