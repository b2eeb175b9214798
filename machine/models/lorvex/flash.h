// What the topics around the flash share.
#pragma once
#include <cstdint>
#include <span>

#include "machine/models/lorvex/controller.h"
#include "machine/parts/serial_flash.h"

namespace lorvex_model {

constexpr uint32_t SECTOR_BYTES = 0x1000;
constexpr uint16_t IN_SECTORS = Bit(15);  // of a pointer to a module

// From the V345 on.
constexpr uint32_t FREE_AREA_POINTER = 64;
constexpr uint32_t FREE_AREA_SECTORS = 65;

// A module that the firmware authenticates, by its code in the command and in its trailer.
struct SIGNED_MODULE {
    uint8_t Code;
    uint32_t PointerWord;
};

constexpr uint8_t FIRMWARE_CODE = 0x01;
constexpr uint8_t PHY_CODE = 0x05;
constexpr SIGNED_MODULE kSignedModules[] = {{PHY_CODE, 4}, {0xFE, 5}, {FIRMWARE_CODE, 58}};

constexpr uint32_t TRAILER_BYTES = 0x294;
constexpr BYTES TRAILER_CODE = {0x3C, 4};

constexpr uint32_t TrailerAt(uint8_t code, uint32_t module_bytes) {
    return code == FIRMWARE_CODE ? 0 : module_bytes - TRAILER_BYTES;
}

// nvm.cpp. The size is known before the cells are.
uint32_t FlashBytes(const FUNCTION& function);
uint8_t* FlashCells(FUNCTION& function);
bool IsSecondBankActive(FUNCTION& function);

// 64 KB << this.
uint32_t FlashSizeCode(const FUNCTION& function);

// factory_image.cpp: the modules that these words of a shadow RAM point to, in an erased part.
void FillFlashAtFactory(const FUNCTION& function, std::span<const uint16_t> words,
                        std::span<uint8_t> flash);

// flash.cpp
MACHINE_SERIAL_FLASH& FlashPartOf(FUNCTION& function);
// Whether software holds all of these in the register of resources.
bool SoftwareHolds(FUNCTION& function, uint32_t resources);
constexpr uint32_t RESOURCE_FLASH = Bit(0);
// Offsets count from the window's start.
uint64_t ReadFlashWindow(MACHINE_DEVICE* device, uint64_t offset, uint32_t bytes);
void WriteFlashWindow(MACHINE_DEVICE* device, uint64_t offset, uint32_t bytes, uint64_t value);

}  // namespace lorvex_model
