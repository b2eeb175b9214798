#include "module5/shadow_ram/brenq_shadow_ram_image.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/firmware/brenq_base_driver.h"
#include "module5/firmware/brenq_base_driver_flash.h"
#include "module5/firmware/brenq_feature_config.h"
#include "module5/flash/brenq_flash.h"
#include "module5/flash/brenq_flash_modules.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/shadow_ram/brenq_mac_preservation.h"
#include "module5/shadow_ram/brenq_nvm_map.h"
#include "module5/shadow_ram/brenq_protected_blocks.h"
#include "module5/shadow_ram/brenq_shadow_ram.h"
#include "storage/keeping.h"
#include "vek/base_driver.h"
#include "vek/os.h"

namespace {

constexpr uint32_t kWordBytes = sizeof(uint16_t);

constexpr uint32_t kPointerOfDiscreteOnly = 0x03;
constexpr uint32_t kKeptPointerWords[] = {0x03, 0x04, 0x05, 0x09, 0x0B,
                                          0x0C, 0x0E, 0x0F, 0x40, 0x46};

// Places in the function table.
constexpr uint32_t kOemTechnologyWord = 4;
constexpr uint32_t kPfAllocationLink = 5;

struct IMAGE {
    VEK_ADAPTER_HANDLE Handle;
    uint16_t* Words;
    uint32_t WordCount;
    const uint16_t* Current;  // may be null
};

// Runs `work` with a span of `count` zeroed objects, which may be none.
template <typename T, typename Work>
VEK_STATUS WithMemory(uint32_t count, Work work) {
    T* memory = VekAllocate<T>(std::max(count, 1u));
    if (memory == nullptr) return VEK_NOT_ENOUGH_SPACE;
    const VEK_STATUS status = work(std::span(memory, count));
    VekFreeMemory(memory);
    return status;
}

VEK_STATUS RequireShadowRam(VEK_ADAPTER_HANDLE handle, const char* caller) {
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) != 0) return VEK_SUCCESS;
    VekDebugPrint(VEK_TRACE_EEPROM,
                  "%s: Access to the Shadow RAM (aka EEPROM) was not initialized. Use the proper "
                  "init level.\n",
                  caller);
    return VEK_RESOURCE_UNAVAILABLE;
}

VEK_STATUS KeepMacAddresses(const IMAGE& image, const char* caller) {
    const VEK_STATUS status =
        _VekBrenqWriteMacAddressToImage(image.Handle, image.Words, image.WordCount);
    return VekTraceFailure(status, VEK_TRACE_EEPROM, "%s: Can not update image to write", caller);
}

VEK_STATUS CutToShadowRam(IMAGE* image) {
    uint32_t size = 0;
    const VEK_STATUS status = VekGetEepromSize(image->Handle, &size);
    image->WordCount = std::min(image->WordCount, size);
    return status;
}

// ---- Writing through the firmware

struct NEW_WORDS {
    VEK_ADAPTER_HANDLE Handle;
    const uint16_t* Words;
    uint32_t WordCount;
    const uint16_t* Current;  // may be null

    bool IsUnchanged(uint32_t word) const { return Current && Current[word] == Words[word]; }
};

bool KeepsLock(const NEW_WORDS& image) {
    bool waited = false;
    if (brenq_keep_nvm(_VekBrenqHw(image.Handle), &waited) != BRENQ_SUCCESS) return false;
    return !waited ||
           HoldsShadowRamWords(image.Handle, image.Words, image.Current, image.WordCount);
}

VEK_STATUS WriteWordByWord(const NEW_WORDS& image, uint32_t first, uint32_t count) {
    for (uint32_t word = first; word < first + count; ++word) {
        if (image.IsUnchanged(word)) continue;
        if (!KeepsLock(image)) return VEK_FLASH_WRITE_FAILED;
        const VEK_STATUS status =
            _VekBrenqWriteShadowRam16Held(image.Handle, word, image.Words[word]);
        if (status != VEK_SUCCESS && status != VEK_READ_ONLY_WORD) return status;
    }
    return VEK_SUCCESS;
}

// The firmware refuses a whole chunk for one read-only word in it.
VEK_STATUS WriteChunk(const NEW_WORDS& image, uint32_t first, std::span<uint16_t> chunk) {
    const VEK_ADAPTER_HANDLE handle = image.Handle;
    std::copy_n(image.Words + first, chunk.size(), chunk.begin());
    if (!KeepsLock(image)) return VEK_FLASH_WRITE_FAILED;
    const uint32_t offset = first * kWordBytes;
    const auto length = static_cast<uint16_t>(chunk.size_bytes());
    bool accepted = false;
    // With a blank NVM or direct register access ownership comes without the tools queue.
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(handle, [&] {
        accepted = brenq_aq_update_nvm(_VekBrenqHw(handle), BRENQ_NVM_MODULE_SHADOW_RAM, offset,
                                       length, chunk.data(), false) == BRENQ_SUCCESS;
        if (!accepted) return VEK_ADMINQ_COMMAND_FAILED;
        return _VekBrenqWaitForNvmUpdateCompletion(handle, BRENQ_NVM_MODULE_SHADOW_RAM, offset,
                                                   length);
    });
    return accepted ? status : WriteWordByWord(image, first, chunk.size());
}

VEK_STATUS WriteChunks(const NEW_WORDS& image, std::span<uint16_t> buffer) {
    for (uint32_t first = 0; first < image.WordCount; first += buffer.size()) {
        const uint32_t count = LengthBelow(first, buffer.size(), image.WordCount);
        const VEK_STATUS status = WriteChunk(image, first, buffer.first(count));
        if (status != VEK_SUCCESS) return status;
    }
    return KeepsLock(image) ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;  // for the checksum
}

VEK_STATUS WriteOwned(const IMAGE& image, std::span<uint16_t> buffer) {
    const auto seal = [&] { return VekUpdateEepromChecksum(image.Handle); };
    // With a blank NVM the words only last until the next reset, and not every adapter can read
    // the old ones.
    if (_VekBrenqHw(image.Handle)->nvm.blank) {
        const NEW_WORDS words = {image.Handle, image.Words, image.WordCount, image.Current};
        return VekFirstFailure(WriteChunks(words, buffer), seal());
    }
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        // The old words go back whatever another agent has changed meanwhile.
        bool waited = false;
        if (words != image.Words &&
            brenq_keep_nvm(_VekBrenqHw(image.Handle), &waited) != BRENQ_SUCCESS) {
            return VEK_FLASH_WRITE_FAILED;
        }
        return WriteChunks({image.Handle, words, image.WordCount, current}, buffer);
    };
    return WriteShadowRamWords(image.Handle, image.Words, image.WordCount, write, seal);
}

// ---- Writing through the base driver

// The first and the last sector, where the read-only words lie, go word by word.
constexpr uint32_t kFirstWholeSectorWord = BRENQ_NVM_SECTOR_WORDS;
constexpr uint32_t kLastSectorWord = BRENQ_NVM_BANK_WORDS - BRENQ_NVM_SECTOR_WORDS;
constexpr uint32_t kBaseDriverLimitMs = 4000;
constexpr uint32_t kWordPollUs = 1000;
constexpr uint32_t kSectorPollUs = 20'000;

// *phase moves on once the base driver has begun the update.
VEK_STATUS SendToBaseDriver(const NEW_WORDS& image, uint32_t first, uint32_t count,
                            uint32_t poll_us, uint32_t* phase) {
    const uint32_t offset = first * kWordBytes;
    const uint32_t length = count * kWordBytes;
    VekDebugPrint(VEK_TRACE_EEPROM, "Write offset: 0x%X, data size %d.\n", offset, length);
    const VEK_STATUS status = _VekBrenqBaseDriverRetry([&] {
        return VekBaseDriverNvmCommand(image.Handle, *phase, BRENQ_NVM_MODULE_SHADOW_RAM, offset,
                                       image.Words + first, length);
    });
    if (status != VEK_SUCCESS && status != VEK_FLASH_REGION_PROTECTED) {
        (void)_VekBrenqBaseDriverFinishNvmUpdate(image.Handle, BRENQ_NVM_MODULE_SHADOW_RAM);
        VekDebugPrint(VEK_TRACE_EEPROM, "Error: Can not write Shadow RAM, offset: %d.\n", offset);
        return status;
    }
    if (status == VEK_SUCCESS) *phase = BRENQ_BASE_DRIVER_FURTHER_WRITE;
    return _VekBrenqBaseDriverWaitForStatus(image.Handle, kBaseDriverLimitMs, poll_us);
}

VEK_STATUS WriteWithBaseDriver(const NEW_WORDS& image, uint32_t firmware_version) {
    uint32_t phase = BRENQ_BASE_DRIVER_FIRST_WRITE;
    for (uint32_t word = 0, count = 0; word < image.WordCount; word += count) {
        const bool whole_sector = word >= kFirstWholeSectorWord && word < kLastSectorWord;
        count = whole_sector ? LengthBelow(word, BRENQ_NVM_SECTOR_WORDS, image.WordCount) : 1;
        if (!whole_sector &&
            (image.IsUnchanged(word) ||
             _VekBrenqIsFlashModulePointer(image.Handle, firmware_version, word))) {
            continue;
        }
        const VEK_STATUS status = SendToBaseDriver(
            image, word, count, whole_sector ? kSectorPollUs : kWordPollUs, &phase);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteThroughBaseDriver(const IMAGE& image, uint32_t firmware_version) {
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        return WriteWithBaseDriver({image.Handle, words, image.WordCount, current},
                                   firmware_version);
    };
    return WriteShadowRamWords(image.Handle, image.Words, image.WordCount, write, [&] {
        return VekTraceFailure(VekUpdateEepromChecksum(image.Handle), VEK_TRACE_EEPROM,
                               "Error: Can not update Shadow RAM checksum in flash.\n");
    });
}

// ---- Protected blocks

using BLOCKS = std::span<brenq_protected_block>;

VEK_STATUS BlockStatus(brenq_status result, const char* message_of_failure) {
    return VekTraceFailure(result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED,
                           VEK_TRACE_EEPROM, "%s", message_of_failure);
}

// Runs `work` with the list of the blocks of `words`, which is null for the adapter.
template <typename Work>
VEK_STATUS WithBlocksOf(const IMAGE& image, const uint16_t* words, uint32_t kinds,
                        const char* message_of_failure, Work work) {
    brenq_hw* hw = _VekBrenqHw(image.Handle);
    uint16_t count = 0;
    const auto list = [&](brenq_protected_block* blocks) {
        return brenq_get_protected_blocks(hw, blocks, &count, kinds, words, image.WordCount);
    };
    if (list(nullptr) != BRENQ_SUCCESS || count == 0) return VEK_NOT_IMPLEMENTED;
    return WithMemory<brenq_protected_block>(count, [&](BLOCKS blocks) {
        const VEK_STATUS status = BlockStatus(list(blocks.data()), message_of_failure);
        return status != VEK_SUCCESS ? status : work(blocks);
    });
}

VEK_STATUS CompareLayouts(BLOCKS new_blocks, BLOCKS current_blocks) {
    if (new_blocks.size() != current_blocks.size()) {
        return VekTraceFailure(VEK_EEPROM_MERGE_FAILED, VEK_TRACE_EEPROM,
                               "Cannot merge config data with new EEPROM image!\n");
    }
    for (uint32_t i = 0; i < new_blocks.size(); ++i) {
        if (new_blocks[i].size == current_blocks[i].size) continue;
        VekDebugPrint(VEK_TRACE_EEPROM, "Block size mismatch at block %d!\n", i);
        return VEK_EEPROM_MERGE_FAILED;
    }
    return VEK_SUCCESS;
}

// The buffers stay with `current_blocks`, also after a failure. Both lists may be one.
VEK_STATUS CarryBlocksOver(const IMAGE& image, BLOCKS new_blocks, BLOCKS current_blocks) {
    VEK_STATUS status = CompareLayouts(new_blocks, current_blocks);
    if (status != VEK_SUCCESS) return status;
    for (size_t i = 0; i < current_blocks.size(); ++i) {
        current_blocks[i].data = VekAllocate<uint16_t>(std::max(current_blocks[i].size, 1u));
        if (current_blocks[i].data == nullptr) return VEK_NOT_ENOUGH_SPACE;
        new_blocks[i].data = current_blocks[i].data;
    }
    brenq_hw* hw = _VekBrenqHw(image.Handle);
    const auto count = static_cast<uint16_t>(current_blocks.size());
    status = BlockStatus(brenq_read_protected_blocks(hw, current_blocks.data(), count,
                                                     image.Current, image.WordCount),
                         "Error: Cannot read current EEPROM blocks content!\n");
    if (status != VEK_SUCCESS) return status;
    return BlockStatus(
        brenq_write_protected_blocks(hw, new_blocks.data(), count, image.Words, image.WordCount),
        "Error: Cannot write current EEPROM blocks content!\n");
}

VEK_STATUS MergeBlocksOfKinds(const IMAGE& image, uint32_t kinds) {
    const auto merge_into = [&](BLOCKS new_blocks) {
        const auto carry_over = [&](BLOCKS current_blocks) {
            const VEK_STATUS status = CarryBlocksOver(image, new_blocks, current_blocks);
            for (const brenq_protected_block& block : current_blocks) VekFreeMemory(block.data);
            return status;
        };
        return WithBlocksOf(image, image.Current, kinds,
                            "Error: Cannot read current EEPROM blocks!\n", carry_over);
    };
    return WithBlocksOf(image, image.Words, kinds, "Error: Cannot read new EEPROM blocks!\n",
                        merge_into);
}

VEK_STATUS MergeBlocks(const IMAGE& image, uint32_t kinds, BLOCKS given) {
    const auto merge = [&] {
        return given.data() != nullptr ? CarryBlocksOver(image, given, given)
                                       : MergeBlocksOfKinds(image, kinds);
    };
    // With a blank NVM or direct register access ownership comes without the tools queue.
    if ((_VekBrenqHw(image.Handle)->flags & BRENQ_FLAG_NVM_READ_BY_COMMAND) == 0) return merge();
    return _VekBrenqWithToolsAdminQ(image.Handle, merge);
}

// ---- The allocation of functions, and the features

struct PF_ALLOCATION {
    uint32_t OemWord;
    uint32_t Start;  // behind its length word
    uint16_t Length;
};

// An NVM may have the table without an allocation, which then has no words.
VEK_STATUS FindPfAllocation(const BRENQ_NVM_VIEW& nvm, PF_ALLOCATION* allocation) {
    uint16_t table = 0;
    VEK_STATUS status = nvm.Read(BRENQ_NVM_WORD_FUNCTION_TABLE_POINTER, &table);
    if (status != VEK_SUCCESS) return status;
    if (_VekBrenqPointsNowhere(table)) return VEK_NOT_SUPPORTED_IN_MODE;
    allocation->OemWord = table + kOemTechnologyWord;
    uint32_t section = 0;
    status = nvm.FollowLink(table + kPfAllocationLink, &section);
    if (status == VEK_NOT_SUPPORTED_IN_MODE) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    allocation->Start = section + 1;
    return nvm.Read(section, &allocation->Length);
}

using FEATURES = std::span<BRENQ_FEATURE_ITEM>;

void CopyFeatureValues(FEATURES from, FEATURES to) {
    for (const BRENQ_FEATURE_ITEM& source : from) {
        const auto target = std::ranges::find_if(to, [&](const BRENQ_FEATURE_ITEM& item) {
            return std::ranges::equal(item.Id, source.Id);
        });
        if (target != to.end()) *target = source;
    }
}

VEK_STATUS PutFeaturesIntoImage(const IMAGE& image, FEATURES of_device) {
    uint32_t count = 0;
    const auto read = [&](BRENQ_FEATURE_ITEM* items) {
        return _VekBrenqReadImageFeatureConfiguration(image.Handle, image.Words, image.WordCount,
                                                      items, &count);
    };
    const VEK_STATUS counted = VekTraceFailure(
        read(nullptr), VEK_TRACE_EEPROM, "No preservation of Feature Configuration in image.\n");
    if (counted != VEK_SUCCESS) return counted;
    return WithMemory<BRENQ_FEATURE_ITEM>(count, [&](FEATURES of_image) {
        const VEK_STATUS status =
            VekTraceFailure(read(of_image.data()), VEK_TRACE_EEPROM,
                            "Error: Cannot read ANVM Feature Configuration from image.\n");
        if (status != VEK_SUCCESS) return status;
        CopyFeatureValues(of_device, of_image);
        return VekTraceFailure(
            _VekBrenqWriteImageFeatureConfiguration(image.Handle, image.Words, image.WordCount,
                                                    of_image.data(), count),
            VEK_TRACE_EEPROM, "Error: Feature Configuration preservation failed.\n");
    });
}

}  // namespace

VEK_STATUS _VekBrenqWriteSharedShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t overwrite_mac,
                                              uint8_t overwrite_pointers, const uint16_t* current) {
    VekTraceEntry();
    const char* const name = __func__;
    return WithMemory<uint16_t>(BRENQ_NVM_SECTOR_WORDS, [&](std::span<uint16_t> buffer) {
        IMAGE target = {handle, image, word_count, current};
        VEK_STATUS status = RequireShadowRam(handle, name);
        if (status != VEK_SUCCESS) return status;
        // One ownership over all, or the images of two ports that are updated together would mix,
        // and an address be looked for where the other image has just moved it from.
        if (VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE) != VEK_SUCCESS) {
            return VEK_FLASH_WRITE_FAILED;
        }
        if (!overwrite_mac) status = KeepMacAddresses(target, name);
        if (status == VEK_SUCCESS && !overwrite_pointers) {
            status = _VekBrenqWritePointersToImage(handle, image, word_count);
        }
        if (status == VEK_SUCCESS) status = CutToShadowRam(&target);
        if (status == VEK_SUCCESS) status = WriteOwned(target, buffer);
        if (OwnsFlash(handle)) (void)VekReleaseFlashOwnership(handle);
        return status;
    });
}

VEK_STATUS _VekBrenqWriteShadowRamImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                        uint32_t word_count, uint8_t overwrite_mac,
                                        const uint16_t* current) {
    return VekWriteSharedEepromImage(handle, image, word_count, overwrite_mac, false, current);
}

VEK_STATUS _VekBrenqWriteShadowRamImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                uint32_t word_count, uint8_t overwrite_mac,
                                                uint16_t* buffer, uint32_t buffer_word_count) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_EEPROM);
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    const VEK_STATUS status =
        overwrite_mac ? VEK_SUCCESS : _VekBrenqWriteMacAddressToImage(handle, image, word_count);
    std::memmove(buffer, image, std::min(word_count, buffer_word_count) * sizeof *image);
    return status;
}

VEK_STATUS _VekBrenqWriteShadowRamImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                  uint32_t word_count, uint8_t write,
                                                  const uint16_t* current, uint32_t block_kinds,
                                                  void* blocks, uint32_t block_count) {
    VekTraceEntry(VEK_TRACE_ENTRY | VEK_TRACE_EEPROM);
    const BLOCKS given(static_cast<brenq_protected_block*>(blocks), blocks ? block_count : 0);
    for (brenq_protected_block& block : given) block.data = nullptr;
    if (given.size() > UINT16_MAX) return VEK_INVALID_PARAMETER;

    VEK_STATUS status = VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE);
    if (status != VEK_SUCCESS) return status;
    status = MergeBlocks({handle, image, word_count, current}, block_kinds, given);
    // Under the same ownership, or what another port has just changed would be lost.
    if (status == VEK_SUCCESS && write == 1) {
        status = VekWriteSharedEepromImage(handle, image, word_count, false, true, current);
    }
    if (OwnsFlash(handle)) (void)VekReleaseFlashOwnership(handle);
    return status;
}

VEK_STATUS _VekBrenqBaseDriverWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                     uint32_t word_count, uint8_t overwrite_mac,
                                                     uint8_t overwrite_pointers,
                                                     const uint16_t* current) {
    VEK_STATUS status = RequireShadowRam(handle, __func__);
    if (status != VEK_SUCCESS) return status;
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    if (current == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t version = 0;
    status = _VekBrenqReadFirmwareModuleVersion(handle, &version);
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_EEPROM, "Can't read flash module.\n");
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "FW version from flash: %X.\n", version);

    IMAGE target = {handle, image, word_count, current};
    if (!overwrite_mac) status = KeepMacAddresses(target, __func__);
    if (status == VEK_SUCCESS) status = CutToShadowRam(&target);
    return status != VEK_SUCCESS ? status : WriteThroughBaseDriver(target, version);
}

VEK_STATUS _VekBrenqWritePointersToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count) {
    const bool blank = _VekBrenqHw(handle)->nvm.blank;
    for (const uint32_t word : kKeptPointerWords) {
        if (word >= word_count) break;
        if (word == kPointerOfDiscreteOnly && handle->MacType != VEK_MAC_BRENQ_DISCRETE) continue;
        uint16_t pointer = 0;
        const VEK_STATUS status = VekReadEeprom16(handle, word, &pointer);
        if (status != VEK_SUCCESS && !blank) return status;
        const bool set = status == VEK_SUCCESS && !_VekBrenqPointsNowhere(pointer);
        if (set || !blank) image[word] = pointer;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqPreservePfAllocation(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count) {
    if (_VekBrenqHw(handle)->nvm.blank) {
        return VekTraceFailure(
            VEK_NOT_ENABLED, VEK_TRACE_EEPROM,
            "Error: MFP configuration preservation not supported in Flash Blank mode.\n");
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "Preserving PF Allocation and OEM Technology fields.\n");
    PF_ALLOCATION own = {};
    PF_ALLOCATION target = {};
    VEK_STATUS status = FindPfAllocation({handle}, &own);
    if (status == VEK_SUCCESS) status = FindPfAllocation({handle, image, word_count}, &target);
    if (status == VEK_NOT_SUPPORTED_IN_MODE) return VEK_SUCCESS;  // nothing to keep, or no place
    // The image has the OEM word, for it has the link behind it.
    if (status == VEK_SUCCESS) {
        status = VekReadEeprom16(handle, own.OemWord, &image[target.OemWord]);
    }
    if (status != VEK_SUCCESS) return status;

    if (own.Length != target.Length) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Error: Can not preserve PF allocations, size mismatch.\n");
        return VEK_SUCCESS;
    }
    if (!RangeFits(target.Start, target.Length, word_count)) return VEK_EEPROM_INDEX_BAD;
    if (own.Length == 0) return VEK_SUCCESS;
    return VekReadEepromBuffer16(handle, own.Start, own.Length, image + target.Start);
}

VEK_STATUS _VekBrenqPreserveFeatureConfiguration(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                 uint32_t word_count) {
    if (image == nullptr) return VEK_INVALID_PARAMETER;
    uint32_t count = 0;
    const VEK_STATUS counted =
        VekTraceFailure(_VekBrenqReadDeviceFeatureConfiguration(handle, nullptr, &count),
                        VEK_TRACE_EEPROM, "No preservation of Feature Configuration on device.\n");
    if (counted != VEK_SUCCESS) return counted;
    return WithMemory<BRENQ_FEATURE_ITEM>(count, [&](FEATURES of_device) {
        const VEK_STATUS status = VekTraceFailure(
            _VekBrenqReadDeviceFeatureConfiguration(handle, of_device.data(), &count),
            VEK_TRACE_EEPROM, "Error: Cannot read ANVM Feature Configuration from device.\n");
        if (status != VEK_SUCCESS) return status;
        return PutFeaturesIntoImage({handle, image, word_count, nullptr}, of_device.first(count));
    });
}
