#include "module3/eeprom/lorvex_eeprom_records.h"

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/hardware/common/lorvex_nvm_version.h"
#include "module3/hardware/common/lorvex_registers.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/hardware/lorvex_api.h"
#include "module3/lorvex_adapter.h"
#include "storage/eeprom_generic.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"

namespace {

// In the block of word 6.
constexpr uint32_t WORD6_FUNCTION_CONTROL = 5;
constexpr uint16_t FUNCTIONS_SWAPPED_V128 = 1u << 10;
constexpr uint16_t FUNCTIONS_SWAPPED = 1u << 3;
constexpr uint16_t FUNCTION0_STAYS_PORT0 = 1u << 0;

constexpr uint32_t FUNCTION_CONTROL_V345 = 1;
constexpr uint16_t FUNCTIONS_SWAPPED_V345 = 1u << 15;

constexpr uint32_t NVM_VERSION = 0x18;
constexpr BIT_FIELD NVM_VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD NVM_VERSION_MINOR = Bits(11, 4);
constexpr BIT_FIELD NVM_VERSION_ID = Bits(3, 0);
constexpr uint32_t OLD_NVM_VERSION = 0x29;  // two words
constexpr uint32_t ETRACK_ID = 0x2D;        // two words, the low one first

constexpr size_t kVersionTextSize = 64;

uint32_t FunctionOf(VEK_ADAPTER_HANDLE handle) { return PciFunction(handle->Location.Slot); }

VEK_STATUS ReadControlWord(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* value) {
    if ((handle->InitFlags & VEK_INIT_SHADOW_RAM) != 0) {
        return _VekLorvexReadEepromIfPresent(handle, word, value);
    }
    *value = _VekLorvexEepromWordOrZero(handle, word);
    return VEK_SUCCESS;
}

VEK_STATUS ReadFunctionControl(VEK_ADAPTER_HANDLE handle, uint16_t* control) {
    if (handle->MacType >= VEK_MAC_V345) {
        return ReadControlWord(handle, FUNCTION_CONTROL_V345, control);
    }
    uint16_t block = 0;
    const VEK_STATUS status = ReadControlWord(handle, LORVEX_WORD6_POINTER, &block);
    if (status != VEK_SUCCESS || lorvex_is_pointer_unset(block)) return status;
    return ReadControlWord(handle, block + WORD6_FUNCTION_CONTROL, control);
}

struct PORT {
    VEK_STATUS Status;  // after a failure the others are as without a swap
    bool Swapped;
    uint32_t Number;
};

PORT FindPort(VEK_ADAPTER_HANDLE handle) {
    uint16_t control = 0;
    const VEK_STATUS status = ReadFunctionControl(handle, &control);
    const uint16_t swap_bit = handle->MacType == VEK_MAC_V128   ? FUNCTIONS_SWAPPED_V128
                              : handle->MacType >= VEK_MAC_V345 ? FUNCTIONS_SWAPPED_V345
                                                                : FUNCTIONS_SWAPPED;
    const bool swapped = (control & swap_bit) != 0;
    const uint32_t function = FunctionOf(handle);
    const uint16_t device = handle->Ids.DeviceId;
    if (device == VEK_DEVICE_V128_F1 || device == VEK_DEVICE_V128_F2) {
        const bool moved = !swapped && (control & FUNCTIONS_SWAPPED_V128) != 0 && function == 0 &&
                           (control & FUNCTION0_STAYS_PORT0) == 0;
        return {status, swapped, moved ? 1 : function};
    }
    return {status, swapped, swapped ? function == 0 : function};
}

// An unset pointer would lead into the EEPROM's header.
VEK_STATUS ReadPointer(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t* pointer) {
    const VEK_STATUS status = VekReadEeprom16(handle, word, pointer);
    if (status != VEK_SUCCESS) return status;
    return lorvex_is_pointer_unset(*pointer) ? VEK_EEPROM_INDEX_BAD : VEK_SUCCESS;
}

uint16_t WordOf(const uint8_t* address, uint32_t i) {
    return static_cast<uint16_t>(address[2 * i] | address[2 * i + 1] << 8);
}

VEK_STATUS ReadAddress(VEK_ADAPTER_HANDLE handle, uint32_t first, uint8_t* address) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < LORVEX_ADDRESS_WORDS; i++) {
        uint16_t word = 0;
        status = VekFirstFailure(status, VekReadEeprom16(handle, first + i, &word));
        address[2 * i] = static_cast<uint8_t>(word);
        address[2 * i + 1] = static_cast<uint8_t>(word >> 8);
    }
    return status;
}

// Another port's image may move an address between the reading of its pointer and the access to its
// words, so from the V344 on both are one turn at the EEPROM. Before that every access takes its
// own turn and cannot work inside another one.
template <typename Work>
VEK_STATUS InOneTurn(VEK_ADAPTER_HANDLE handle, Work work) {
    if (handle->MacType < VEK_MAC_V344) return work();
    lorvex_hw* hw = _VekLorvexHw(handle);
    // A refusal has dropped the other port's claim, so the accesses would now break into its turn.
    if (lorvex_acquire_swfw_semaphore(hw, LORVEX_RESOURCE_EEPROM) != LORVEX_SUCCESS) {
        return VEK_EEPROM_READ_FAILED;
    }
    const VEK_STATUS status = work();
    lorvex_release_swfw_semaphore(hw, LORVEX_RESOURCE_EEPROM);
    return status;
}

VEK_STATUS ReadAddressBehind(VEK_ADAPTER_HANDLE handle, uint32_t pointer_word, uint32_t distance,
                             uint8_t* address) {
    return InOneTurn(handle, [&] {
        uint16_t pointer = 0;
        const VEK_STATUS status = ReadPointer(handle, pointer_word, &pointer);
        return status != VEK_SUCCESS ? status : ReadAddress(handle, pointer + distance, address);
    });
}

VEK_STATUS WriteAddressBehind(VEK_ADAPTER_HANDLE handle, uint32_t pointer_word, uint32_t distance,
                              const uint8_t* address) {
    return InOneTurn(handle, [&] {
        uint16_t pointer = 0;
        VEK_STATUS status = ReadPointer(handle, pointer_word, &pointer);
        if (status != VEK_SUCCESS) return status;
        for (uint32_t i = 0; i < LORVEX_ADDRESS_WORDS; i++) {
            status = VekFirstFailure(
                status, VekWriteEeprom16(handle, pointer + distance + i, WordOf(address, i)));
        }
        return status;
    });
}

VEK_STATUS ReadLanAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    const PORT port = FindPort(handle);
    if (port.Status != VEK_SUCCESS) return port.Status;
    return ReadAddressBehind(handle, port.Number != 0 ? LORVEX_PORT1_POINTER : LORVEX_PORT0_POINTER,
                             1, address);
}

VEK_STATUS WriteLanAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    const PORT port = FindPort(handle);
    if (port.Status != VEK_SUCCESS) return port.Status;  // a guess could hit the other port
    VEK_STATUS status = WriteAddressBehind(
        handle, port.Number == 1 ? LORVEX_PORT1_POINTER : LORVEX_PORT0_POINTER, 1, address);
    if (status == VEK_SUCCESS && handle->MacType == VEK_MAC_V129 && port.Number == 0) {
        status = _VekLorvexWriteWord6MacAddress(handle, nullptr, 0, address);
        if (status == VEK_FEATURE_NOT_SUPPORTED) status = VEK_SUCCESS;
    }
    if (handle->MacType >= VEK_MAC_V129) {
        const uint32_t entry = port.Swapped ? port.Number != 1 : port.Number;
        (void)WriteAddressBehind(handle, LORVEX_ADDRESS_TABLE_POINTER, entry * LORVEX_ADDRESS_WORDS,
                                 address);
    }
    return status;
}

VEK_STATUS WriteSanAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    if (lorvex_set_san_mac_addr(_VekLorvexHw(handle), address) != LORVEX_SUCCESS) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    const uint32_t copy = FunctionOf(handle) == 1 ? LORVEX_ADDRESS_WORDS : 0;
    (void)WriteAddressBehind(handle, LORVEX_STORAGE_COPY_POINTER, LORVEX_STORAGE_COPY + copy,
                             address);
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekLorvexReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           uint8_t* address) {
    switch (kind) {
        case LORVEX_ADDRESS_KIND_LAN:
            return ReadLanAddress(handle, address);
        case LORVEX_ADDRESS_KIND_SAN:
            return lorvex_get_san_mac_addr(_VekLorvexHw(handle), address) == LORVEX_SUCCESS
                       ? VEK_SUCCESS
                       : VEK_FEATURE_NOT_SUPPORTED;
        case LORVEX_ADDRESS_KIND_WORD6:
            return _VekLorvexReadWord6MacAddress(handle, address);
        case LORVEX_ADDRESS_KIND_TABLE:
            return ReadAddressBehind(handle, LORVEX_ADDRESS_TABLE_POINTER, 0, address);
    }
    return VEK_FEATURE_NOT_SUPPORTED;
}

VEK_STATUS _VekLorvexWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                             const uint8_t* address) {
    // Another port's image would write the old address back.
    return WithShadowRam(handle, [&] {
        switch (kind) {
            case LORVEX_ADDRESS_KIND_LAN:
                return WriteLanAddress(handle, address);
            case LORVEX_ADDRESS_KIND_SAN:
                return WriteSanAddress(handle, address);
            case LORVEX_ADDRESS_KIND_WORD6:
                return _VekLorvexWriteWord6MacAddress(handle, nullptr, 0, address);
        }
        return VEK_FEATURE_NOT_SUPPORTED;
    });
}

VEK_STATUS _VekLorvexReadMacAddressByKind(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address, uint32_t size) {
    if (kind != LORVEX_ADDRESS_KIND_WORD6) return VEK_FEATURE_NOT_SUPPORTED;
    return _VekLorvexReadWord6MacAddress(handle, address);
}

VEK_STATUS _VekLorvexGetWord6MacAddressOffset(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count, uint16_t* offset) {
    if (image != nullptr && word_count <= LORVEX_WORD6_POINTER) return VEK_CONFIGURATION_FAILED;
    VEK_STATUS status =
        image == nullptr ? _VekLorvexGetEepromSize(handle, &word_count) : VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    uint16_t block = 0;
    status = _VekReadEepromWord(handle, LORVEX_WORD6_POINTER, image, word_count, &block);
    if (status != VEK_SUCCESS) return status;

    const VEK_MAC_TYPE type = handle->MacType;
    const uint32_t first =
        block + (type == VEK_MAC_V345 ? LORVEX_WORD6_ADDRESS_V345 : LORVEX_WORD6_ADDRESS);
    if (type < VEK_MAC_V129 || type > VEK_MAC_V345 || lorvex_is_pointer_unset(block) ||
        block >= word_count || first > UINT16_MAX) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    *offset = static_cast<uint16_t>(first);
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadWord6MacAddress(VEK_ADAPTER_HANDLE handle, uint8_t* address) {
    if (address == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t first = 0;
    const VEK_STATUS status = _VekLorvexGetWord6MacAddressOffset(handle, nullptr, 0, &first);
    return status != VEK_SUCCESS ? status : ReadAddress(handle, first, address);
}

VEK_STATUS _VekLorvexWriteWord6MacAddress(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                          uint32_t word_count, const uint8_t* address) {
    uint16_t first = 0;
    VEK_STATUS status = _VekLorvexGetWord6MacAddressOffset(handle, image, word_count, &first);
    for (uint32_t i = 0; i < LORVEX_ADDRESS_WORDS && status == VEK_SUCCESS; i++) {
        status = _VekWriteEepromWord(handle, first + i, image, word_count, WordOf(address, i));
    }
    return status;
}

bool _VekLorvexIsLanFunctionSwapped(VEK_ADAPTER_HANDLE handle) { return FindPort(handle).Swapped; }

uint32_t _VekLorvexGetPortNumber(VEK_ADAPTER_HANDLE handle) { return FindPort(handle).Number; }

VEK_STATUS _VekLorvexGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (handle == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t first = 0;
    uint16_t second = 0;
    VEK_STATUS status = VekReadEeprom16(handle, OLD_NVM_VERSION, &first);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, OLD_NVM_VERSION + 1, &second);
    if (status != VEK_SUCCESS) return status;
    if (handle->MacType < VEK_MAC_V344) {
        FormatText(text, kVersionTextSize, "%04x.%04x", first, second);
        return VEK_SUCCESS;
    }
    uint16_t version = 0;
    status = VekReadEeprom16(handle, NVM_VERSION, &version);
    if (status != VEK_SUCCESS) return status;
    FormatText(text, kVersionTextSize, "%.1x.%02x.%.1x", GetBits(version, NVM_VERSION_MAJOR),
               GetBits(version, NVM_VERSION_MINOR), GetBits(version, NVM_VERSION_ID));
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    lorvex_nvm_version version = {};
    lorvex_get_nvm_version(_VekLorvexHw(handle), &version);
    *id = version.etrack_id;
    return VEK_SUCCESS;
}

VEK_STATUS _VekLorvexWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    const VEK_STATUS status = VekWriteEeprom16(handle, ETRACK_ID, static_cast<uint16_t>(id));
    if (status != VEK_SUCCESS) return status;
    return VekWriteEeprom16(handle, ETRACK_ID + 1, static_cast<uint16_t>(id >> 16));
}

uint8_t _VekLorvexIsFlashModuleIdValid(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    return handle->MacType >= VEK_MAC_V128 && ((id >= 3 && id <= 15) || id == 43);
}

VEK_STATUS _VekLorvexGetNvmImageParameter(uint32_t* value) {
    if (value == nullptr) return VEK_INVALID_PARAMETER;
    *value = 0;
    return VEK_SUCCESS;
}
