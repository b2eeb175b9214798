// Finding things in the shadow RAM's layout, in an image or on the adapter: single words, the
// versions of the layout, and the immediate fields.
//
// Whatever takes an `image` of `word_count` words works on the adapter when that is null. A word
// beyond the image is VEK_EEPROM_INDEX_BAD.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

constexpr uint16_t BRENQ_NVM_WORD_STRUCTURE_VERSION = 0x2B;
constexpr uint16_t BRENQ_NVM_WORD_FUNCTION_TABLE_POINTER = 0x48;
constexpr uint16_t BRENQ_NVM_WORD_IMMEDIATE_FIELDS_POINTER = 0x4E;

// From this structure version on an NVM is flat, and the firmware serves its immediate fields.
constexpr uint16_t BRENQ_NVM_FIRST_FLAT_STRUCTURE = 0x4000;

// Up to this map version the words that point to features and metadata hold something else.
constexpr uint16_t BRENQ_NVM_LAST_MAP_WITHOUT_ADAPTIVE_NVM = 0x2023;

constexpr uint32_t BRENQ_NVM_BANK_WORDS = 0x8000;
constexpr uint16_t BRENQ_NVM_ERASED_WORD = 0xFFFF;

// A pointer with this bit counts sectors of 4 KB; one without it counts words.
constexpr uint16_t BRENQ_NVM_POINTER_COUNTS_SECTORS = 0x8000;

constexpr bool _VekBrenqIsErasedPointer(uint16_t pointer) {
    return (pointer | BRENQ_NVM_POINTER_COUNTS_SECTORS) == 0xFFFF;
}

// 0 is as unset as an erased pointer: at the start of the NVM lie its own version and pointers.
constexpr bool _VekBrenqPointsNowhere(uint16_t pointer) {
    return pointer == 0 || _VekBrenqIsErasedPointer(pointer);
}

// The words of an image or, without one, of the adapter.
struct BRENQ_NVM_VIEW {
    VEK_ADAPTER_HANDLE Handle;
    const uint16_t* Image = nullptr;
    uint32_t WordCount = 0;
    bool FromFlash = false;  // the adapter's valid bank, also when its NVM is not blank

    VEK_STATUS Read(uint32_t word, uint16_t* value) const;
    // Two words that follow each other.
    VEK_STATUS ReadPair(uint32_t word, uint16_t* first, uint16_t* second) const;
    // The word at `link` holds the distance from there to a section. When that is unset there is
    // no section: VEK_NOT_SUPPORTED_IN_MODE.
    VEK_STATUS FollowLink(uint32_t link, uint32_t* section) const;
};

// With a blank NVM the adapter's words come from the valid bank in its flash.
VEK_STATUS _VekBrenqReadImageOrNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value,
                                       const uint16_t* image, uint32_t word_count);

// On the adapter, under the caller's write ownership or under its own.
VEK_STATUS _VekBrenqWriteImageOrNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value,
                                        uint16_t* image, uint32_t word_count);

// One of the outputs may be null; they change only on success. An erased map version is
// VEK_FLASH_INDEX_BAD, an erased structure version reads as 0.
VEK_STATUS _VekBrenqGetNvmMapVersion(VEK_ADAPTER_HANDLE handle, uint16_t* map_version,
                                     uint16_t* structure_version, const uint16_t* image,
                                     uint32_t word_count);

// A field of a flat NVM. A missing module or field is VEK_NOT_SUPPORTED_IN_MODE; on any other NVM
// that is the answer to a read, and a write does nothing and succeeds.
VEK_STATUS _VekBrenqReadImmediateField(const BRENQ_NVM_VIEW& nvm, uint16_t field, uint16_t* value);
VEK_STATUS _VekBrenqWriteImmediateField(VEK_ADAPTER_HANDLE handle, uint16_t field, uint16_t value,
                                        uint16_t* image, uint32_t word_count);
