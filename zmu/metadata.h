// The link modes that an adapter's NVM lists, and the one that it selects.
// Offsets count 16-bit words. Nothing in the NVM is trusted, and nothing here writes to it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "adapter_record.h"
#include "messages.h"
#include "tulm/adapter_list.h"

constexpr uint16_t ZMU_LINK_MODE_FEATURE = 0xFFF1;

struct VEK_NVM_FEATURE_CONFIG {
    uint16_t FeatureId;
    uint16_t Options;
    uint16_t Selection;
};

// From the shadow RAM as far as it reaches, else from the flash.
VEK_STATUS ZmuDeviceReadNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t offset, uint16_t* value);

uint32_t ZmuConvertNvmPointer(uint16_t word);
// `flash_size` in bytes.
bool ZmuIsNvmPointerValid(uint32_t offset, uint32_t flash_size);
bool ZmuIsNvmLengthValid(uint32_t length, uint32_t flash_size);
bool ZmuIsNvmStructureVersionValid(uint16_t version);

// The first fills the record's options, the second its current code, the third both. What they
// stored before a failure stays in the record, for ZmuFreeAdapterStructure.
ZMU_STATUS ZmuDeviceParseMetadata(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record);
ZMU_STATUS ZmuDeviceParseFeatureConfiguration(TULM_ADAPTER_NODE* entry,
                                              ZMU_ADAPTER_STRUCTURE* record);
ZMU_STATUS ZmuParseAnvm(TULM_ADAPTER_NODE* entry, ZMU_ADAPTER_STRUCTURE* record);

// The record's own text, or "Invalid".
const char* ZmuGetCurrentLinkModeString(const ZMU_ADAPTER_STRUCTURE* record);
// ZMU_MODE_NOT_SUPPORTED for a mode that this revision of the controller cannot run.
ZMU_STATUS ZmuIsLinkModeRefused(const ZMU_ADAPTER_STRUCTURE* record, const char* name);
// A mode also goes by the first word of its name.
size_t ZmuFirstWordLength(const char* name);
