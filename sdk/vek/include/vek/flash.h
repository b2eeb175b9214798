// The description of an adapter's flash, and the flash and EEPROM queries that no family answers.
// The operations that a family carries out are in "vek/operations.h". Flash offsets and sizes are
// in bytes, EEPROM offsets and sizes in 16-bit words.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Told how far a long transfer has come: with i of n done, i * 100 / n and i * 100 % n.
// Every operation that takes one also accepts null.
using VEK_FLASH_PROGRESS_CALLBACK = void (*)(uint64_t percent, uint64_t remainder);

// Modes of VekAcquireFlashOwnership.
constexpr uint8_t VEK_FLASH_OWNERSHIP_READ = 0;
constexpr uint8_t VEK_FLASH_OWNERSHIP_WRITE = 1;

// Options of the image and region writers.
constexpr uint32_t VEK_FLASH_SKIP_ERASE = 0x1;
constexpr uint32_t VEK_FLASH_OVERWRITE_MAC = 0x2;  // the adapter's MAC addresses need not be kept
constexpr uint32_t VEK_FLASH_SKIP_OPTION_ROM = 0x4;

// Flash modules are numbered from 0 to VEK_FLASH_MODULE_LAST; each family says which ones it has
// and what the others are.
constexpr uint32_t VEK_FLASH_MODULE_SHADOW_RAM = 0;
constexpr uint32_t VEK_FLASH_MODULE_OPTION_ROM = 7;
constexpr uint32_t VEK_FLASH_MODULE_FIRMWARE = 15;
constexpr uint32_t VEK_FLASH_MODULE_UNVERIFIED = 16;     // left out when a whole NVM is verified
constexpr uint32_t VEK_FLASH_MODULE_LAST_IN_IMAGE = 21;  // a combined image holds none above
constexpr uint32_t VEK_FLASH_MODULE_LAST = 28;
constexpr uint32_t VEK_FLASH_MODULE_WHOLE_FLASH = 30;  // only as failing module of VekVerifyNvm

// Flash IDs that stand for no particular part.
constexpr uint16_t VEK_FLASH_ID_GENERIC = 0xFDFD;
constexpr uint16_t VEK_FLASH_ID_PROTECTED = 0xFAFA;
constexpr uint16_t VEK_FLASH_ID_PROTECTED_40G = 0xFEFE;

// How a serial part is programmed.
enum VEK_FLASH_KIND : uint32_t {
    VEK_FLASH_KIND_PAGES = 0,           // up to 256 bytes a command
    VEK_FLASH_KIND_AUTO_INCREMENT = 1,  // word after word; the part counts the address up
    VEK_FLASH_KIND_PROTECTED = 2,       // not by this library
};

// Where the pins of a serial part show in the controller's registers.
struct VEK_SERIAL_FLASH_INTERFACE {
    uint32_t ControlRegister;
    uint32_t ClockMask;
    uint32_t ChipSelectMask;  // set: the part is deselected
    uint32_t DataRegister;
    uint32_t DataOutMask;
    uint32_t DataInMask;
    uint8_t DataInShift;
    // Optional hooks around every sequence on the pins. Acquire answers whether software got the
    // pins: after a failure nothing is sent and that failure is the sequence's result. Release is
    // called in either case.
    VEK_STATUS (*Acquire)(VEK_ADAPTER_HANDLE handle);
    void (*Release)(VEK_ADAPTER_HANDLE handle);
};

// Where the registers of a controller's flash command engine ("Flsw") lie.
struct VEK_FLSW_REGISTERS {
    uint32_t Control;
    uint32_t Data;
    uint32_t Count;
};

struct VEK_FLASH_INFO {
    uint16_t FlashId;          // maker << 8 | type
    uint16_t PartId;           // of the applied row, whatever a family makes of FlashId
    uint32_t FlashSize;        // usable: the length of the window
    uint32_t FlashDeviceSize;  // of the whole part

    // From the part's row in the table of known parts; meaningful when PartApplied is 1.
    uint32_t PartSize;         // as applied, whatever a family makes of FlashDeviceSize
    uint32_t SmallSectorSize;  // sizes and opcodes are 0 where the part lacks the command
    uint32_t BlockSize;
    const char* PartName;
    VEK_FLASH_KIND Kind;
    uint8_t ChipEraseOpcode;
    uint8_t SmallSectorEraseOpcode;
    uint8_t BlockEraseOpcode;
    uint8_t ReadOpcode;
    uint8_t ProgramOpcode;
    uint16_t WriteEnableOpcodes;  // low byte for the array, high byte for the status register
    uint8_t Unprotect;            // block protection must be cleared before use
    uint8_t PartApplied;

    // Only VekAcquireFlashOwnership and VekReleaseFlashOwnership change these two.
    uint8_t ReadOwned;
    uint8_t WriteOwned;

    // Set by the family.
    uint64_t FlashBarAddress;  // physical address of the window; 0: the flash is not exposed
    void* FlashWindow;         // null: not mapped
    VEK_SERIAL_FLASH_INTERFACE Serial;
    VEK_FLSW_REGISTERS Flsw;
    uint32_t ExpansionRomEnabled;  // the family switched the expansion ROM on to get a window
    uint32_t SavedExpansionRom;    // the configuration dword to put back then
    uint16_t FlashIdRegister;      // the part's ID as the controller itself has read it
    uint8_t Reserved[26];
};
static_assert(sizeof(VEK_FLASH_INFO) == 160);

// The size of the whole part, of which the window may show less. The result says whether the flash
// ID names a known part; the size is stored either way. An invalid handle gives VEK_SUCCESS and
// leaves *size alone.
VEK_STATUS VekGetFlashChipSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// The size in bytes of an external PHY's storage, which is detected first if need be.
VEK_STATUS VekGetPhyFlashSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);
VEK_STATUS VekGetPhyEepromSize(VEK_ADAPTER_HANDLE handle, uint32_t* size);

// Updates the manageability checksums, then the EEPROM's own, whose result is returned.
VEK_STATUS VekUpdateAllEepromChecksums(VEK_ADAPTER_HANDLE handle);

// The adapter's own record, filled first if it is still empty; null for an invalid handle.
VEK_EEPROM_INFO* VekGetEepromInfoStructure(VEK_ADAPTER_HANDLE handle);
