// The flash part of a controller, for the topics that keep an NVM in it or lead to it.
#pragma once
#include <cstdint>
#include <span>

#include "machine/models/dovra/controller.h"
#include "machine/parts/parallel_flash.h"
#include "machine/parts/serial_flash.h"

namespace dovra_model {

constexpr uint32_t FLASH_RESOURCE = 1;  // up to the K366; later ones have the window in resource 0

enum class FLASH_ACCESS {
    OPEN,
    HIDDEN,  // the pins do not reach the part
    SHARED,  // nor does a write to the window
};

struct FLASH_PART {
    std::span<uint8_t> Bytes;  // empty: there is none
    MACHINE_SERIAL_FLASH Serial;
    MACHINE_PARALLEL_FLASH Parallel;  // in place of the serial one, when its Bytes are set
    FLASH_ACCESS Access = FLASH_ACCESS::OPEN;
    FUNCTION* PinOwner = nullptr;
};

inline FLASH_PART& FlashPartOf(FUNCTION& function) {
    return function.Controller->State.Of<FLASH_PART>();
}

// By the settings, so also before the part has been created.
uint32_t FlashBytes(FUNCTION& function);
uint32_t FlashSizeCode(FUNCTION& function);  // 64 KB << code
uint8_t SectorEraseOpcode(FUNCTION& function);

// Changes a word of a section that FillNvmSection has made, and keeps its checksum right.
void SetFactoryWord(uint8_t* section, uint32_t word, uint16_t value);
// What the NVM topics put into a new part, which is erased.
void FillFlashOfK363(FUNCTION& function, std::span<uint8_t> flash);
void FillFlashOfChipset(FUNCTION& function, std::span<uint8_t> flash);
void FillFlashOfK461(FUNCTION& function, std::span<uint8_t> flash);

// K363, K364 and K333: whether the opcode register fits the part, so that a commit erases.
bool CanEraseForCommit(FUNCTION& function);

// ---- The window

uint64_t RegisterResourceBytes(FUNCTION& function);
void ConnectFlashWindow(FUNCTION& function);
// False: the access is not one to the flash. They take the lock if it is.
bool ReadFlashWindow(FUNCTION& function, uint32_t resource, uint64_t offset, uint32_t bytes,
                     uint64_t* value);
bool WriteFlashWindow(FUNCTION& function, uint32_t resource, uint64_t offset, uint32_t bytes,
                      uint64_t value);

// ---- The shadow RAM of K461 and K462

uint16_t ShadowWord(FUNCTION& function, uint32_t word);
void StoreInShadowAndBank(FUNCTION& function, uint32_t word, uint16_t value);

}  // namespace dovra_model
