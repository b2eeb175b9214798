#include "module5/shadow_ram/brenq_nvm_map.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/flash/brenq_blank_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/shadow_ram/brenq_shadow_ram.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

VEK_STATUS ReadFromValidBank(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    uint32_t base = 0;
    const VEK_STATUS status = _VekBrenqBlankFlashGetShadowRamOffset(handle, &base);
    if (status != VEK_SUCCESS) return status;
    if (word >= BRENQ_NVM_BANK_WORDS) return VEK_EEPROM_INDEX_BAD;
    return VekReadFlash16(handle, base + word * sizeof(uint16_t), value);
}

VEK_STATUS ReadVersions(const BRENQ_NVM_VIEW& nvm, uint16_t* map_version,
                        uint16_t* structure_version) {
    uint16_t map = 0;
    uint16_t structure = 0;
    if (map_version != nullptr) {
        const VEK_STATUS status = nvm.Read(BRENQ_NVM_WORD_MAP_VERSION, &map);
        if (status != VEK_SUCCESS) return status;
        if (map == BRENQ_NVM_ERASED_WORD) return VEK_FLASH_INDEX_BAD;
    }
    if (structure_version != nullptr) {
        const VEK_STATUS status = nvm.Read(BRENQ_NVM_WORD_STRUCTURE_VERSION, &structure);
        if (status != VEK_SUCCESS) return status;
        *structure_version = structure == BRENQ_NVM_ERASED_WORD ? 0 : structure;
    }
    if (map_version != nullptr) *map_version = map;
    return VEK_SUCCESS;
}

VEK_STATUS FindImmediateFields(const BRENQ_NVM_VIEW& nvm, uint32_t* module) {
    uint16_t pointer = 0;
    const VEK_STATUS status = nvm.Read(BRENQ_NVM_WORD_IMMEDIATE_FIELDS_POINTER, &pointer);
    if (status != VEK_SUCCESS) return status;
    if (_VekBrenqPointsNowhere(pointer)) {
        return VekTraceFailure(VEK_NOT_SUPPORTED_IN_MODE, VEK_TRACE_EEPROM,
                               "ERROR: Invalid Immediate Field module pointer\n");
    }
    *module = pointer < BRENQ_NVM_POINTER_COUNTS_SECTORS
                  ? pointer
                  : (pointer - BRENQ_NVM_POINTER_COUNTS_SECTORS) * BRENQ_NVM_SECTOR_WORDS;
    return VEK_SUCCESS;
}

// The module is a length word, then pairs of ID and value.
VEK_STATUS FindFieldValue(const BRENQ_NVM_VIEW& nvm, uint32_t module, uint16_t field,
                          uint32_t* value_word) {
    uint16_t length = 0;
    VEK_STATUS status = nvm.Read(module, &length);
    if (status != VEK_SUCCESS) return status;
    if (length == BRENQ_NVM_ERASED_WORD) length = 0;
    for (uint32_t pair = module + 1; pair < module + length; pair += 2) {
        uint16_t id = 0;
        status = nvm.Read(pair, &id);
        if (status != VEK_SUCCESS) return status;
        if (id != field) continue;
        *value_word = pair + 1;
        return VEK_SUCCESS;
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "ERROR: Did not found requested Immediate Field ID (0x%X)\n",
                  field);
    return VEK_NOT_SUPPORTED_IN_MODE;
}

VEK_STATUS FindField(const BRENQ_NVM_VIEW& nvm, uint16_t field, uint32_t* value_word) {
    uint32_t module = 0;
    const VEK_STATUS status = FindImmediateFields(nvm, &module);
    return status != VEK_SUCCESS ? status : FindFieldValue(nvm, module, field, value_word);
}

}  // namespace

VEK_STATUS BRENQ_NVM_VIEW::Read(uint32_t word, uint16_t* value) const {
    if (FromFlash) return ReadFromValidBank(Handle, word, value);
    return _VekBrenqReadImageOrNvmWord(Handle, word, value, Image, WordCount);
}

VEK_STATUS BRENQ_NVM_VIEW::ReadPair(uint32_t word, uint16_t* first, uint16_t* second) const {
    const VEK_STATUS status = Read(word, first);
    return status != VEK_SUCCESS ? status : Read(word + 1, second);
}

VEK_STATUS BRENQ_NVM_VIEW::FollowLink(uint32_t link, uint32_t* section) const {
    uint16_t distance = 0;
    const VEK_STATUS status = Read(link, &distance);
    if (status != VEK_SUCCESS) return status;
    if (_VekBrenqPointsNowhere(distance)) return VEK_NOT_SUPPORTED_IN_MODE;
    *section = link + distance;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadImageOrNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value,
                                       const uint16_t* image, uint32_t word_count) {
    if (image == nullptr) {
        return _VekBrenqHw(handle)->nvm.blank ? ReadFromValidBank(handle, word, value)
                                              : VekReadEeprom16(handle, word, value);
    }
    if (word >= word_count) return VEK_EEPROM_INDEX_BAD;
    *value = image[word];
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWriteImageOrNvmWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value,
                                        uint16_t* image, uint32_t word_count) {
    if (image == nullptr) {
        return handle->Flash.WriteOwned && !_VekBrenqUsesBaseDriver(handle)
                   ? _VekBrenqWriteShadowRam16Held(handle, word, value)
                   : VekWriteEeprom16(handle, word, value);
    }
    if (word >= word_count) return VEK_EEPROM_INDEX_BAD;
    image[word] = value;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqGetNvmMapVersion(VEK_ADAPTER_HANDLE handle, uint16_t* map_version,
                                     uint16_t* structure_version, const uint16_t* image,
                                     uint32_t word_count) {
    if (map_version == nullptr && structure_version == nullptr) {
        VekDebugPrint(VEK_TRACE_EEPROM, "ERROR %s: invalid input parameter\n", __func__);
        return VEK_INVALID_PARAMETER;
    }
    return VekTraceFailure(
        ReadVersions({handle, image, word_count}, map_version, structure_version), VEK_TRACE_EEPROM,
        "ERROR: Failed to read recognize NVM map version\n");
}

VEK_STATUS _VekBrenqReadImmediateField(const BRENQ_NVM_VIEW& nvm, uint16_t field, uint16_t* value) {
    uint16_t structure = 0;
    VEK_STATUS status =
        _VekBrenqGetNvmMapVersion(nvm.Handle, nullptr, &structure, nvm.Image, nvm.WordCount);
    if (status != VEK_SUCCESS) return status;
    if (structure < BRENQ_NVM_FIRST_FLAT_STRUCTURE) return VEK_NOT_SUPPORTED_IN_MODE;
    uint32_t word = 0;
    status = FindField(nvm, field, &word);
    return status != VEK_SUCCESS ? status : nvm.Read(word, value);
}

VEK_STATUS _VekBrenqWriteImmediateField(VEK_ADAPTER_HANDLE handle, uint16_t field, uint16_t value,
                                        uint16_t* image, uint32_t word_count) {
    uint16_t structure = 0;
    VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, nullptr, &structure, image, word_count);
    if (status != VEK_SUCCESS || structure < BRENQ_NVM_FIRST_FLAT_STRUCTURE) return status;

    uint32_t word = 0;
    status = FindField({handle, image, word_count}, field, &word);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqWriteImageOrNvmWord(handle, word, value, image, word_count);
}
