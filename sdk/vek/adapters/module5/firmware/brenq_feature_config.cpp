#include "module5/firmware/brenq_feature_config.h"

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/shadow_ram/brenq_nvm_map.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint16_t kFeatureBlockPointer = 0x49;
constexpr uint16_t kMetadataPointer = 0x4D;

// A block is its length in words, then for each record an ID and a value.
constexpr uint32_t kRecordWords = 2;

uint32_t BlockWord(uint16_t pointer) {
    if ((pointer & BRENQ_NVM_POINTER_COUNTS_SECTORS) == 0) return pointer;
    return (pointer & ~BRENQ_NVM_POINTER_COUNTS_SECTORS) * BRENQ_NVM_SECTOR_WORDS;
}

uint32_t RecordWord(uint32_t block, uint32_t record) { return block + 1 + record * kRecordWords; }

BRENQ_FEATURE_ITEM ItemOf(const uint16_t* record) {
    return {{static_cast<uint8_t>(record[0] >> 8), static_cast<uint8_t>(record[0])},
            {static_cast<uint8_t>(record[1] >> 8), static_cast<uint8_t>(record[1])}};
}

void StoreItem(const BRENQ_FEATURE_ITEM& item, uint16_t* record) {
    record[0] = static_cast<uint16_t>(item.Id[0] << 8 | item.Id[1]);
    record[1] = static_cast<uint16_t>(item.Value[0] << 8 | item.Value[1]);
}

bool LeadsToBlock(uint16_t map_version, uint16_t pointer) {
    return map_version > BRENQ_NVM_LAST_MAP_WITHOUT_ADAPTIVE_NVM &&
           map_version != BRENQ_NVM_ERASED_WORD && !_VekBrenqPointsNowhere(pointer);
}

VEK_STATUS FindBlockOfDevice(VEK_ADAPTER_HANDLE handle, uint32_t* block, uint16_t* length) {
    uint16_t map_version = 0;
    VEK_STATUS status = VekReadEeprom16(handle, BRENQ_NVM_WORD_MAP_VERSION, &map_version);
    uint16_t pointer = 0;
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, kFeatureBlockPointer, &pointer);
    if (status != VEK_SUCCESS) return status;
    if (!LeadsToBlock(map_version, pointer)) return VEK_NOT_ENABLED;
    *block = BlockWord(pointer);
    status = VekReadEeprom16(handle, *block, length);
    return status == VEK_SUCCESS && *length == BRENQ_NVM_ERASED_WORD ? VEK_NOT_ENABLED : status;
}

VEK_STATUS ReadItemsOfDevice(VEK_ADAPTER_HANDLE handle, uint32_t block, uint16_t length,
                             BRENQ_FEATURE_ITEM* items) {
    auto* words = VekAllocate<uint16_t>(length);
    if (words == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const VEK_STATUS status = VekReadEepromBuffer16(handle, RecordWord(block, 0), length, words);
    for (uint32_t i = 0; status == VEK_SUCCESS && i < length / kRecordWords; ++i) {
        items[i] = ItemOf(&words[i * kRecordWords]);
    }
    VekFreeMemory(words);
    return status;
}

VEK_STATUS FindBlockOfImage(const uint16_t* image, uint32_t word_count, uint32_t* block) {
    if (word_count <= kFeatureBlockPointer) return VEK_FLASH_IMAGE_BAD;
    if (!LeadsToBlock(image[BRENQ_NVM_WORD_MAP_VERSION], image[kFeatureBlockPointer])) {
        return VEK_NOT_ENABLED;
    }
    *block = BlockWord(image[kFeatureBlockPointer]);
    if (*block >= word_count) return VEK_FLASH_IMAGE_BAD;
    return image[*block] == BRENQ_NVM_ERASED_WORD ? VEK_NOT_ENABLED : VEK_SUCCESS;
}

VEK_STATUS CommandStatus(brenq_status result) {
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_ADMINQ_COMMAND_FAILED;
}

VEK_STATUS SendWrite(VEK_ADAPTER_HANDLE handle, const void* buffer, uint16_t length, uint16_t count,
                     bool direct) {
    const uint8_t flags = direct ? BRENQ_NVM_CONFIG_WRITE_DIRECT : 0;
    return CommandStatus(
        brenq_aq_write_nvm_config(_VekBrenqHw(handle), flags, buffer, length, count));
}

VEK_STATUS SendRead(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer, uint16_t length,
                    uint16_t* count, bool direct) {
    const uint8_t flags = (element == 0 ? BRENQ_NVM_CONFIG_READ_FROM_FIRST : 0) |
                          (direct ? BRENQ_NVM_CONFIG_READ_DIRECT : 0);
    return CommandStatus(
        brenq_aq_read_nvm_config(_VekBrenqHw(handle), flags, element, buffer, length, count));
}

// Not through the library, whose ownership operations do nothing in driverless mode.
template <typename Work>
VEK_STATUS WithNvmLock(VEK_ADAPTER_HANDLE handle, uint8_t mode, Work work) {
    const VEK_STATUS acquired = _VekBrenqAcquireFlashOwnership(handle, mode);
    if (acquired != VEK_SUCCESS) return acquired;
    const VEK_STATUS status = work();
    return VekFirstFailure(status, _VekBrenqReleaseFlashOwnership(handle));
}

}  // namespace

uint8_t _VekBrenqIsNvmFeatureConfigSupported(VEK_ADAPTER_HANDLE handle) {
    if (handle->MacType == VEK_MAC_BRENQ_INTEGRATED) return 1;
    if (handle->MacType != VEK_MAC_BRENQ_DISCRETE) return 0;
    for (const uint32_t word :
         {kFeatureBlockPointer, kMetadataPointer, BRENQ_NVM_WORD_IMMEDIATE_FIELDS_POINTER}) {
        uint16_t pointer = 0;
        if (VekReadEeprom16(handle, word, &pointer) != VEK_SUCCESS) return 0;
        if (_VekBrenqPointsNowhere(pointer)) return 0;
    }
    const uint16_t id = handle->Ids.DeviceId;
    return id == VEK_DEVICE_R862_Q1 || id == VEK_DEVICE_R862_Q2 || id == VEK_DEVICE_R862_Q3;
}

VEK_STATUS _VekBrenqSendNvmFeatureConfigWrite(VEK_ADAPTER_HANDLE handle, void* buffer,
                                              uint16_t length, uint16_t count, bool direct) {
    return _VekBrenqWithToolsAdminQ(
        handle, [&] { return SendWrite(handle, buffer, length, count, direct); });
}

VEK_STATUS _VekBrenqSendNvmFeatureConfigRead(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                             void* buffer, uint16_t length, uint16_t* count,
                                             bool direct) {
    return _VekBrenqWithToolsAdminQ(
        handle, [&] { return SendRead(handle, element, buffer, length, count, direct); });
}

VEK_STATUS _VekBrenqWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer, uint16_t length,
                                          uint16_t count) {
    return _VekBrenqSendNvmFeatureConfigWrite(handle, buffer, length, count, false);
}

VEK_STATUS _VekBrenqWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                uint16_t length, uint16_t count) {
    return _VekBrenqSendNvmFeatureConfigWrite(handle, buffer, length, count, true);
}

VEK_STATUS _VekBrenqReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element, void* buffer,
                                         uint16_t length, uint16_t* count) {
    return _VekBrenqSendNvmFeatureConfigRead(handle, element, buffer, length, count, false);
}

VEK_STATUS _VekBrenqReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                               void* buffer, uint16_t length, uint16_t* count) {
    return _VekBrenqSendNvmFeatureConfigRead(handle, element, buffer, length, count, true);
}

VEK_STATUS _VekBrenqBaseDriverSendNvmFeatureConfigWrite(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                        uint16_t length, uint16_t count,
                                                        bool direct) {
    return WithNvmLock(handle, VEK_FLASH_OWNERSHIP_WRITE,
                       [&] { return SendWrite(handle, buffer, length, count, direct); });
}

VEK_STATUS _VekBrenqBaseDriverSendNvmFeatureConfigRead(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                                       void* buffer, uint16_t length,
                                                       uint16_t* count, bool direct) {
    return WithNvmLock(handle, VEK_FLASH_OWNERSHIP_READ,
                       [&] { return SendRead(handle, element, buffer, length, count, direct); });
}

VEK_STATUS _VekBrenqBaseDriverWriteNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                    uint16_t length, uint16_t count) {
    return _VekBrenqBaseDriverSendNvmFeatureConfigWrite(handle, buffer, length, count, false);
}

VEK_STATUS _VekBrenqBaseDriverWriteNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle, void* buffer,
                                                          uint16_t length, uint16_t count) {
    return _VekBrenqBaseDriverSendNvmFeatureConfigWrite(handle, buffer, length, count, true);
}

VEK_STATUS _VekBrenqBaseDriverReadNvmFeatureConfig(VEK_ADAPTER_HANDLE handle, uint32_t element,
                                                   void* buffer, uint16_t length, uint16_t* count) {
    return _VekBrenqBaseDriverSendNvmFeatureConfigRead(handle, element, buffer, length, count,
                                                       false);
}

VEK_STATUS _VekBrenqBaseDriverReadNvmFeatureConfigDirect(VEK_ADAPTER_HANDLE handle,
                                                         uint32_t element, void* buffer,
                                                         uint16_t length, uint16_t* count) {
    return _VekBrenqBaseDriverSendNvmFeatureConfigRead(handle, element, buffer, length, count,
                                                       true);
}

VEK_STATUS _VekBrenqReadDeviceFeatureConfiguration(VEK_ADAPTER_HANDLE handle,
                                                   BRENQ_FEATURE_ITEM* items, uint32_t* count) {
    const uint32_t room = *count;
    *count = 0;
    uint32_t block = 0;
    uint16_t length = 0;
    const VEK_STATUS status = FindBlockOfDevice(handle, &block, &length);
    if (status != VEK_SUCCESS) return status;

    *count = length / kRecordWords;
    if (items == nullptr || *count == 0) return VEK_SUCCESS;
    if (room < *count) return VEK_NOT_ENOUGH_SPACE;
    return ReadItemsOfDevice(handle, block, length, items);
}

VEK_STATUS _VekBrenqReadImageFeatureConfiguration(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                                  uint32_t word_count, BRENQ_FEATURE_ITEM* items,
                                                  uint32_t* count) {
    const uint32_t room = *count;
    *count = 0;
    uint32_t block = 0;
    const VEK_STATUS status = FindBlockOfImage(image, word_count, &block);
    if (status != VEK_SUCCESS) return status;

    *count = image[block] / kRecordWords;
    if (items == nullptr) return VEK_SUCCESS;
    if (room < *count) return VEK_NOT_ENOUGH_SPACE;
    for (uint32_t i = 0; i < *count; ++i) {
        if (RecordWord(block, i + 1) > word_count) {
            *count = i;
            return VEK_FLASH_IMAGE_BAD;
        }
        items[i] = ItemOf(&image[RecordWord(block, i)]);
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWriteImageFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                   uint32_t word_count,
                                                   const BRENQ_FEATURE_ITEM* items,
                                                   uint32_t count) {
    uint32_t block = 0;
    const VEK_STATUS status = FindBlockOfImage(image, word_count, &block);
    if (status != VEK_SUCCESS) return status;
    if (image[block] / kRecordWords < count) return VEK_INVALID_PARAMETER;

    image[block] = static_cast<uint16_t>(count * kRecordWords);
    for (uint32_t i = 0; i < count; ++i) {
        if (RecordWord(block, i + 1) > word_count) return VEK_FLASH_IMAGE_BAD;
        StoreItem(items[i], &image[RecordWord(block, i)]);
    }
    return VEK_SUCCESS;
}
