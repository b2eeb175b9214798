// The modules of the NVM: which ones a device has, how large they are, and where they lie in the
// flash and in an image. Offsets and sizes count bytes; images need no alignment.
//
// A structured NVM begins with two banks of the shadow RAM, whose pointer words locate the modules.
// The firmware writes an update into a spare area, the module's "FPA module", and switches over
// when it is complete. A flat NVM has modules 0, 7 and 13 only, which are rewritten in place.
#pragma once
#include <cstdint>

#include "module5/shadow_ram/brenq_nvm_map.h"
#include "storage/flash_transfer.h"
#include "vek/flash.h"
#include "vek/records.h"
#include "vek/status.h"

// Beside the VEK_FLASH_MODULE_ numbers. The other modules are known by their number only.
constexpr uint32_t BRENQ_MODULE_METADATA = 12;
constexpr uint32_t BRENQ_MODULE_FLAT_BODY = 13;
constexpr uint32_t BRENQ_MODULE_LARGE_FPA = 24;
constexpr uint32_t BRENQ_MODULE_SMALL_FPA = 25;
constexpr uint32_t BRENQ_MODULE_MEDIUM_FPA = 26;
constexpr uint32_t BRENQ_MODULE_EXTRA_FPA = 27;
constexpr uint32_t BRENQ_MODULE_NONE = VEK_FLASH_MODULE_LAST + 1;

constexpr uint32_t BRENQ_NVM_BANK_SIZE = BRENQ_NVM_BANK_WORDS * sizeof(uint16_t);
constexpr uint32_t BRENQ_FLASH_PAGE_SIZE = 4096;           // no transfer crosses a page's end
constexpr uint32_t BRENQ_FIRMWARE_VERSION_OFFSET = 0x3C8;  // 32 bits in the firmware's module

// By a bank's word 0.
bool _VekBrenqIsValidBank(uint16_t control_word);

// ---- The device

// False also when the device could not be asked. Whoever would skip a module because it is absent
// uses one of the next two, which tell that apart.
uint8_t _VekBrenqIsFlashModuleSupported(VEK_ADAPTER_HANDLE handle, uint32_t module);
VEK_STATUS _VekBrenqProbeFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module, bool* present);
// Those that an image can hold, in ascending order.
VEK_STATUS _VekBrenqListFlashModules(VEK_ADAPTER_HANDLE handle, FLASH_MODULE_LIST* list);
// "Invalid parameter" for a module that is absent.
VEK_STATUS _VekBrenqRequireFlashModule(VEK_ADAPTER_HANDLE handle, uint32_t module);

// The outputs of these four change only on success.
VEK_STATUS _VekBrenqGetFlashModuleSize(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* size);
// The number of the shadow-RAM word that points to the module, not its value.
VEK_STATUS _VekBrenqGetFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                          uint8_t* pointer_word);
VEK_STATUS _VekBrenqGetFlashModuleOffset(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                         uint32_t* offset);
// Succeeds and leaves *fpa_module alone for a module that has none.
VEK_STATUS _VekBrenqGetFpaModule(VEK_ADAPTER_HANDLE handle, uint32_t module, uint32_t* fpa_module);

// The version in the firmware's module, with the major number in the high half.
VEK_STATUS _VekBrenqReadFirmwareModuleVersion(VEK_ADAPTER_HANDLE handle, uint32_t* version);

// Whether a word of the shadow RAM points to a module, under a firmware of this version.
bool _VekBrenqIsFlashModulePointer(VEK_ADAPTER_HANDLE handle, uint32_t version, uint32_t word);

// ---- Images

// On success all *module_length bytes lie inside the image; that is the size of the device's
// module. After a failure the outputs are null and 0. Works with a blank NVM too.
VEK_STATUS _VekBrenqGetModuleFromComboImage(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                            uint8_t* image, uint32_t length, uint8_t** module_data,
                                            uint32_t* module_length);

// Once a structured image's shadow RAM is written, modules are found by its map, which may move
// module 10 or lack module 11. Gives the failure that locating them would then give.
VEK_STATUS _VekBrenqCheckMapOfImage(VEK_ADAPTER_HANDLE handle, uint8_t* image, uint32_t length);

// As _VekBrenqGetFlashModuleSize, but an FPA module's size comes from `image`, a shadow RAM.
VEK_STATUS _VekBrenqReadFlashModuleSizeField(VEK_ADAPTER_HANDLE handle, uint32_t module,
                                             const uint8_t* image, uint32_t length, uint32_t* size);

// Of the device when `image` is null.
VEK_STATUS _VekBrenqIsFlatNvmImage(VEK_ADAPTER_HANDLE handle, bool* flat, uint8_t* image,
                                   uint32_t length);
