#include "module5/shadow_ram/brenq_shadow_ram.h"

#include <algorithm>
#include <iterator>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash.h"
#include "module5/hardware/brenq_nvm.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"

namespace {

constexpr uint32_t kImageParameter = 52;

constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_MINOR = Bits(7, 0);
constexpr size_t kVersionTextRoom = 13;

constexpr uint32_t kModuleIdOfDiscreteOnly = 3;
constexpr uint8_t kModuleIds[] = {4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 22, 23, 39, 40,
                                  47, 48, 49, 55, 56, 58, 59, 60, 64, 66, 68, 70, 72, 73, 77, 78};

constexpr uint32_t kDonePolls = 500;
constexpr uint32_t kDonePauseUs = 10;

void TraceEntry(const char* function = __builtin_FUNCTION()) {
    VekDebugPrint(VEK_TRACE_ENTRY | VEK_TRACE_EEPROM, "Entering %s.\n", function);
}

// The second generation reads by command. Ownership does not vouch for the tools queue that this
// needs: with a blank NVM or direct register access it is granted without.
template <typename Work>
brenq_status RunRead(VEK_ADAPTER_HANDLE handle, Work read) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if ((hw->flags & BRENQ_FLAG_NVM_READ_BY_COMMAND) == 0) return read(hw);
    if (_VekBrenqAcquireToolsAdminQ(handle) != VEK_SUCCESS) return BRENQ_QUEUE_UNUSABLE;
    const brenq_status result = read(hw);
    (void)_VekBrenqReleaseToolsAdminQ(handle);
    return result;
}

// Runs a write under the ownership just taken and gives that back. It takes the tools queue for
// the same reason as a read.
template <typename Work>
VEK_STATUS WriteAndRelease(VEK_ADAPTER_HANDLE handle, Work write) {
    const VEK_STATUS status = _VekBrenqWithToolsAdminQ(handle, write);
    (void)VekReleaseFlashOwnership(handle);
    return status;
}

VEK_STATUS WaitUntilWritten(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    return _VekBrenqWaitForNvmUpdateCompletion(handle, BRENQ_NVM_MODULE_SHADOW_RAM,
                                               word * sizeof(uint16_t), sizeof(uint16_t));
}

bool WriteWordByRegister(brenq_hw* hw, uint32_t word, uint16_t value) {
    uint32_t control = 0;
    if (!brenq_await_shadow_ram(hw, kDonePolls, kDonePauseUs, &control)) return false;
    control = PutBits(control, GLNVM_SRCTL_WORD, word);
    control = PutBits(control, GLNVM_SRCTL_WRITE, 1);
    control = PutBits(control, GLNVM_SRCTL_START, 1);
    const REGISTER_STEP steps[] = {Write(BRENQ_SHADOW_RAM_DATA, value),
                                   Write(GLNVM_SRCTL, control)};
    return VekPlayRegisterSteps(hw->adapter, steps) == VEK_SUCCESS &&
           brenq_await_shadow_ram(hw, kDonePolls, kDonePauseUs, &control);
}

VEK_STATUS WriteWordByCommand(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value,
                              const char* caller) {
    brenq_hw* hw = _VekBrenqHw(handle);
    if (__brenq_write_nvm_word(hw, word, &value) == BRENQ_SUCCESS) {
        return WaitUntilWritten(handle, word);
    }
    if (hw->aq.last_send_retval == BRENQ_AQ_RETVAL_READ_ONLY) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to write the Shadow RAM RO word 0x%x\n", caller,
                      word);
        return VEK_READ_ONLY_WORD;
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to write the Shadow RAM word 0x%x\n", caller, word);
    return VEK_EEPROM_WRITE_FAILED;
}

VEK_STATUS ChecksumStatus(brenq_status result) {
    return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_CHECKSUM_CALCULATION_FAILED;
}

// Both words, or the first failure.
VEK_STATUS ReadTwoWords(VEK_ADAPTER_HANDLE handle, uint32_t first, uint32_t second,
                        uint16_t (&values)[2]) {
    const VEK_STATUS status = VekReadEeprom16(handle, first, &values[0]);
    return status != VEK_SUCCESS ? status : VekReadEeprom16(handle, second, &values[1]);
}

// The block's first word counts itself; each of the others holds two characters.
void ReportRoomForPba(VEK_ADAPTER_HANDLE handle, uint32_t* length) {
    uint16_t block = 0;
    uint16_t words = 0;
    if (VekReadEeprom16(handle, BRENQ_NVM_WORD_PBA_POINTER, &block) == VEK_SUCCESS &&
        VekReadEeprom16(handle, block, &words) == VEK_SUCCESS && words != 0) {
        *length = 2 * (words - 1) + 1;
    }
}

}  // namespace

VEK_STATUS _VekBrenqGetShadowRamSize(VEK_ADAPTER_HANDLE handle, uint32_t* word_count) {
    TraceEntry();
    if (word_count == nullptr) return VEK_INVALID_PARAMETER;
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) == 0) {
        VekDebugPrint(VEK_TRACE_EEPROM,
                      "%s: Access to the Shadow RAM (aka EEPROM) was not initialized. Use the "
                      "proper init level.\n",
                      __func__);
        *word_count = 0;
        return VEK_SUCCESS;
    }
    *word_count = _VekBrenqHw(handle)->nvm.shadow_ram_words;
    handle->Eeprom.WordCount = *word_count;
    handle->Eeprom.Kind = VEK_EEPROM_KIND_SHADOW_RAM;
    handle->Eeprom.Present[0] = handle->Eeprom.Present[1] = 1;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    TraceEntry();
    uint32_t size = 0;
    (void)_VekBrenqGetShadowRamSize(handle, &size);
    if (word >= size) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Offset is beyond Shadow RAM limit.\n", __func__);
        return VEK_INVALID_PARAMETER;
    }
    const VEK_STATUS status = _VekBrenqWithReadOwnership(handle, [&] {
        const brenq_status result = RunRead(handle, [&](brenq_hw* hw) {
            return brenq_read_nvm_word_held(hw, static_cast<uint16_t>(word), value);
        });
        return result == BRENQ_SUCCESS ? VEK_SUCCESS : VEK_EEPROM_READ_FAILED;
    });
    if (status == VEK_EEPROM_READ_FAILED) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to read the Shadow RAM word 0x%x\n", __func__,
                      word);
    } else if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to acquire NVM ownership\n", __func__);
    }
    return status;
}

VEK_STATUS _VekBrenqReadShadowRamBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word,
                                          uint32_t word_count, uint16_t* buffer) {
    TraceEntry();
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    if (buffer == nullptr || word_count == 0 || !RangeFits(word, word_count, size)) {
        return VEK_INVALID_PARAMETER;
    }
    return _VekBrenqWithReadOwnership(handle, [&] {
        auto count = static_cast<uint16_t>(word_count);
        const brenq_status result = RunRead(handle, [&](brenq_hw* hw) {
            return brenq_read_nvm_buffer_held(hw, static_cast<uint16_t>(word), &count, buffer);
        });
        if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
        return result == BRENQ_NOT_AVAILABLE ? VEK_NOT_IMPLEMENTED : VEK_EEPROM_READ_FAILED;
    });
}

VEK_STATUS _VekBrenqWriteShadowRam16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    TraceEntry();
    const char* const name = __func__;
    uint32_t size = 0;
    (void)_VekBrenqGetShadowRamSize(handle, &size);
    if (word >= size) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: word offset \n", name);
        return VEK_INVALID_PARAMETER;
    }
    if (_VekBrenqHw(handle)->nvm.blank) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: working in the blank NVM programming mode\n", name);
        if (WriteWordByRegister(_VekBrenqHw(handle), word, value)) return VEK_SUCCESS;
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to write the Shadow RAM word (timeout) 0x%x\n",
                      name, word);
        return VEK_EEPROM_WRITE_FAILED;
    }
    VekDebugPrint(VEK_TRACE_EEPROM, "%s: working in the normal NVM programming mode\n", name);
    const VEK_STATUS status = VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE);
    if (status != VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "%s: Failed to aquire NVM ownership\n", name);
        return status;
    }
    return WriteAndRelease(handle, [&] { return WriteWordByCommand(handle, word, value, name); });
}

VEK_STATUS _VekBrenqWriteShadowRam16Held(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (_VekBrenqHw(handle)->nvm.blank) return _VekBrenqWriteShadowRam16(handle, word, value);
    const char* const name = __func__;
    return _VekBrenqWithToolsAdminQ(handle,
                                    [&] { return WriteWordByCommand(handle, word, value, name); });
}

VEK_STATUS _VekBrenqUpdateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    const VEK_STATUS status = VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE);
    if (status != VEK_SUCCESS) return status;
    return WriteAndRelease(handle, [&] {
        if (brenq_update_nvm_checksum(_VekBrenqHw(handle)) == BRENQ_SUCCESS) {
            return WaitUntilWritten(handle, BRENQ_NVM_WORD_CHECKSUM);
        }
        VekDebugPrint(VEK_TRACE_EEPROM, "ERROR: Failed to update checksum\n");
        return VEK_EEPROM_WRITE_FAILED;
    });
}

VEK_STATUS _VekBrenqCalculateShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle, uint16_t* checksum) {
    TraceEntry();
    return _VekBrenqWithReadOwnership(handle, [&] {
        return ChecksumStatus(
            RunRead(handle, [&](brenq_hw* hw) { return brenq_calc_nvm_checksum(hw, checksum); }));
    });
}

VEK_STATUS _VekBrenqVerifyShadowRamSwChecksum(VEK_ADAPTER_HANDLE handle) {
    TraceEntry();
    // The validation may let go of the lock, so no ownership of the caller's can outlast it.
    const VEK_STATUS status = VekAcquireFlashOwnership(handle, VEK_FLASH_OWNERSHIP_READ);
    if (status != VEK_SUCCESS) return status;
    const brenq_status result =
        RunRead(handle, [](brenq_hw* hw) { return brenq_validate_nvm_checksum(hw, nullptr); });
    (void)VekReleaseFlashOwnership(handle);
    return ChecksumStatus(result);
}

VEK_STATUS _VekBrenqReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    TraceEntry();
    uint16_t halves[2] = {};
    const VEK_STATUS status =
        ReadTwoWords(handle, BRENQ_NVM_WORD_TRACK_ID_LOW, BRENQ_NVM_WORD_TRACK_ID_HIGH, halves);
    if (status == VEK_SUCCESS) *id = uint32_t{halves[1]} << 16 | halves[0];
    return status;
}

VEK_STATUS _VekBrenqWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    TraceEntry();
    VEK_STATUS status =
        VekWriteEeprom16(handle, BRENQ_NVM_WORD_TRACK_ID_LOW, static_cast<uint16_t>(id));
    if (status != VEK_SUCCESS) return status;
    status =
        VekWriteEeprom16(handle, BRENQ_NVM_WORD_TRACK_ID_HIGH, static_cast<uint16_t>(id >> 16));
    if (status != VEK_SUCCESS) return status;
    return VekUpdateEepromChecksum(handle);
}

VEK_STATUS _VekBrenqGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    TraceEntry();
    uint16_t versions[2] = {};
    const VEK_STATUS status =
        ReadTwoWords(handle, BRENQ_NVM_WORD_VERSION, BRENQ_NVM_WORD_MAP_VERSION, versions);
    if (status != VEK_SUCCESS) return status;
    const auto [nvm, map] = versions;
    FormatText(text, kVersionTextRoom, "%.1x.%02x MAP%.1x.%02x", GetBits(nvm, VERSION_MAJOR),
               GetBits(nvm, VERSION_MINOR), GetBits(map, VERSION_MAJOR),
               GetBits(map, VERSION_MINOR));
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadPbaString(VEK_ADAPTER_HANDLE handle, char* text, uint32_t* length) {
    if (length == nullptr) return VEK_INVALID_PARAMETER;
    const auto read = OwnsFlash(handle) ? brenq_read_pba_string_held : brenq_read_pba_string;
    const brenq_status result =
        RunRead(handle, [&](brenq_hw* hw) { return read(hw, text, *length); });
    if (result == BRENQ_SUCCESS) return VEK_SUCCESS;
    if (result == BRENQ_BAD_PARAMETER) ReportRoomForPba(handle, length);
    VekDebugPrint(VEK_TRACE_EEPROM, "ERROR: Failed to read Part Number string.\n");
    return VEK_EEPROM_READ_FAILED;
}

uint8_t _VekBrenqIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t module) {
    TraceEntry();
    if (module == kModuleIdOfDiscreteOnly) return VekGetMacType(handle) != VEK_MAC_BRENQ_INTEGRATED;
    return std::ranges::find(kModuleIds, module) != std::end(kModuleIds);
}

VEK_STATUS _VekBrenqGetNvmImageParameter(uint32_t* value) {
    TraceEntry();
    *value = kImageParameter;
    return VEK_SUCCESS;
}
