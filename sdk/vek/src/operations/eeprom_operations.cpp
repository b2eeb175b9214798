// The public EEPROM operations that trace, or stand in for a family that lacks them.
#include "adapter.h"
#include "vek/flash.h"
#include "vek/operations.h"

namespace {

constexpr uint32_t MAC_ADDRESS_KIND_LAN = 0;
constexpr uint32_t MAC_ADDRESS_KIND_SECOND = 1;
constexpr uint32_t MAC_ADDRESS_WORDS = 3;  // from word 0 on
constexpr uint32_t PBA_HIGH_WORD = 8;
constexpr uint32_t PBA_LOW_WORD = 9;
constexpr uint16_t ERASED_WORD = 0xFFFF;

VEK_STATUS ReadMacAddressWords(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    for (uint32_t word = 0; word < MAC_ADDRESS_WORDS; word++) {
        uint16_t value = 0;
        const VEK_STATUS status = VekReadEeprom16(handle, word, &value);
        if (status != VEK_SUCCESS) return status;
        address[2 * word] = static_cast<uint8_t>(value);
        address[2 * word + 1] = static_cast<uint8_t>(value >> 8);
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteMacAddressWords(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    for (uint32_t word = 0; word < MAC_ADDRESS_WORDS; word++) {
        const auto value = static_cast<uint16_t>(address[2 * word] | address[2 * word + 1] << 8);
        const VEK_STATUS status = VekWriteEeprom16(handle, word, value);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS ReadPbaWords(VEK_ADAPTER_HANDLE handle, uint32_t* number) {
    uint16_t high = 0;
    uint16_t low = 0;
    VEK_STATUS status = VekReadEeprom16(handle, PBA_HIGH_WORD, &high);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, PBA_LOW_WORD, &low);
    *number = uint32_t{high} << 16 | low;
    return status;
}

VEK_STATUS EraseWordByWord(VEK_ADAPTER_HANDLE handle) {
    uint32_t size = 0;
    if (VekGetEepromSize(handle, &size) != VEK_SUCCESS) size = 0;
    VekDebugPrint(VEK_TRACE_EEPROM, "Erasing EEPROM generically\n");
    if (size == 0) return VEK_NOT_IMPLEMENTED;
    for (uint32_t word = 0; word < size; word++) {
        const VEK_STATUS status = VekWriteEeprom16(handle, word, ERASED_WORD);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS VekReadEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadEeprom16, handle, word, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read 0x%04x from word 0x%04x\n", *value, word);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read from word %d failed code %08x %s\n", word, status,
                      VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekReadEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                 uint16_t* buffer) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr || word_count == 0) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        CallSlot(handle->Table.ReadEepromBuffer16, handle, word, word_count, buffer);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read %04d words from offset 0x%04x\n", word_count, word);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read from offset 0x%04x failed code %08x %s", word, status,
                      VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekWriteEeprom16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WriteEeprom16, handle, word, value);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Wrote 0x%04x to word %d\n", value, word);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Write to word %d failed code %08x %s\n", word, status,
                      VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekWriteEepromBuffer16(VEK_ADAPTER_HANDLE handle, uint32_t word, uint32_t word_count,
                                  const uint16_t* buffer) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (buffer == nullptr || word_count == 0) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        CallSlot(handle->Table.WriteEepromBuffer16, handle, word, word_count, buffer);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Writen buffer of %04d words from offset 0x%04x\n",
                      word_count, word);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Write buffer from offset 0x%04x failed code %08x %s", word,
                      status, VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (id == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadETrackId, handle, id);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read ETrackId: 0x%08x\n", *id);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Read ETrackId failed code %08x %s\n", status,
                      VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.WriteETrackId, handle, id);
    if (status == VEK_SUCCESS) {
        VekDebugPrint(VEK_TRACE_EEPROM, "Wrote ETrackId 0x%08X\n", id);
    } else {
        VekDebugPrint(VEK_TRACE_EEPROM, "Write ETrackId failed code %08X %s\n", status,
                      VekGetStatusText(status));
    }
    return status;
}

VEK_STATUS VekReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadMacAddressFromNvm, handle, kind, address);
    if (status != VEK_NOT_IMPLEMENTED) return status;
    if (kind == MAC_ADDRESS_KIND_LAN) return ReadMacAddressWords(handle, address);
    return kind == MAC_ADDRESS_KIND_SECOND ? VEK_FEATURE_NOT_SUPPORTED : VEK_NOT_IMPLEMENTED;
}

VEK_STATUS VekWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                      const uint8_t* address) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status =
        CallSlot(handle->Table.WriteMacAddressToEeprom, handle, kind, address);
    if (status != VEK_NOT_IMPLEMENTED || kind != MAC_ADDRESS_KIND_LAN) return status;
    return WriteMacAddressWords(handle, address);
}

VEK_STATUS VekReadPbaNumber(VEK_ADAPTER_HANDLE handle, uint32_t* number) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (number == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_STATUS status = CallSlot(handle->Table.ReadPbaNumber, handle, number);
    return status != VEK_NOT_IMPLEMENTED ? status : ReadPbaWords(handle, number);
}

VEK_STATUS VekEraseEeprom(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    const VEK_STATUS status = CallSlot(handle->Table.EraseEeprom, handle);
    return status != VEK_NOT_IMPLEMENTED ? status : EraseWordByWord(handle);
}

VEK_STATUS VekUpdateAllEepromChecksums(VEK_ADAPTER_HANDLE handle) {
    VEK_STATUS status = VekUpdateManageabilityChecksums(handle, nullptr, 0);
    // They are calculated from words that may have been misread.
    if (status == VEK_SUCCESS) status = VekVerifyManageabilityChecksums(handle, nullptr, 0);
    // An EEPROM without manageability areas fails here, and needs its own checksum all the same.
    if (status != VEK_SUCCESS) (void)VekUpdateManageabilityChecksums(handle, nullptr, 0);
    return VekUpdateEepromChecksum(handle);
}

VEK_EEPROM_INFO* VekGetEepromInfoStructure(VEK_ADAPTER_HANDLE handle) {
    if (!_VekIsAdapterHandleValid(handle)) return nullptr;
    if (handle->Eeprom.WordCount == 0) {
        uint32_t size = 0;
        (void)VekGetEepromSize(handle, &size);  // the family fills the record on the way
    }
    return &handle->Eeprom;
}
