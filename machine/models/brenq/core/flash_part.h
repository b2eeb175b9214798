// The controller's flash part. A topic of the family describes it when the controller is created.
#pragma once
#include "machine/models/brenq/core/chip.h"
#include "machine/parts/serial_flash.h"

namespace brenq_model {

struct FLASH_PART {
    MACHINE_SERIAL_FLASH Part;
    void (*BeforeChange)(CONTROLLER& controller) = nullptr;  // see FlashPartToChange
};
inline FLASH_PART& FlashPartOf(CONTROLLER& controller) { return controller.State.Of<FLASH_PART>(); }

// The content, as the firmware reads and writes it.
inline std::span<uint8_t> FlashBytes(CONTROLLER& controller) {
    return {FlashPartOf(controller).Part.Bytes, FlashPartOf(controller).Part.Size};
}

// The part, for the host's ways past the firmware. The shadow RAM does not follow their changes.
inline MACHINE_SERIAL_FLASH* FlashPartToChange(CONTROLLER& controller) {
    FLASH_PART& flash = FlashPartOf(controller);
    if (flash.BeforeChange) flash.BeforeChange(controller);
    return &flash.Part;
}

inline bool IsFlashBusy(CONTROLLER& controller) {
    return MachineSerialFlashBusy(&FlashPartOf(controller).Part);
}

}  // namespace brenq_model
