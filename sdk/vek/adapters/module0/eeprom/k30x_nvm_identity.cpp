#include "module0/eeprom/k30x_nvm_identity.h"

#include <cstring>

#include "module0/eeprom/k30x_eeprom.h"
#include "module0/eeprom/k30x_storage.h"
#include "module0/hardware/dovra_families.h"
#include "storage/image_helpers.h"
#include "vek/pci.h"

namespace {

constexpr uint32_t K461_FLASH_STATE = 0x1'2010;
constexpr uint32_t FLASH_STATE_FOUND = 0x40;

constexpr uint32_t ADDRESS_BYTES = 2 * NVM_ADDRESS_WORDS;
constexpr uint8_t SECOND_PORT_BIT = 0x01;  // of the last byte

constexpr uint32_t FUNCTIONS_WORD = 0x21;
constexpr uint16_t FUNCTIONS_SWAPPED = 0x1000;

constexpr uint32_t K366_PORT_0_POINTER_WORD = 0x56;
constexpr uint32_t K366_PORT_1_POINTER_WORD = 0x59;
constexpr uint32_t K366_SECOND_ADDRESS = 9;  // words behind the pointer

constexpr uint16_t COMPATIBILITY_HAS_VERSION = 0x0800;
constexpr uint32_t VERSION_WORD = 5;
constexpr uint32_t FIRST_BOARD_WORD = 8;
constexpr uint32_t SECOND_BOARD_WORD = 9;
constexpr BIT_FIELD VERSION_MAJOR = Bits(15, 12);
constexpr BIT_FIELD VERSION_OLD_MAJOR = Bits(14, 12);
constexpr BIT_FIELD VERSION_OLD_MINOR = Bits(11, 4);
constexpr BIT_FIELD VERSION_MINOR = Bits(7, 0);
constexpr BIT_FIELD VERSION_BUILD = Bits(3, 0);
constexpr size_t kVersionTextSize = 16;

constexpr uint32_t TRACK_ID_LOW_WORD = 0x42;
constexpr uint32_t TRACK_ID_HIGH_WORD = 0x43;

// After a failure *port is a guess, by which no address may be stored.
VEK_STATUS FindPort(VEK_ADAPTER_HANDLE handle, uint32_t* port) {
    const VEK_MAC_TYPE index = handle->MacType;
    VEK_STATUS status = VEK_SUCCESS;
    if (index >= K30X_K330) {
        uint32_t value = 0;
        status = ReadStorageRegister(handle, DOVRA_STATUS, &value);
        *port = GetBits(value, DOVRA_STATUS_FUNCTION);
    } else {
        *port = index >= K30X_ZWB1 && index < K30X_K365 ? 0 : PciFunction(handle->Location.Slot);
    }
    if (index != K30X_K361 && index < K30X_K365) return status;
    uint16_t functions = 0;
    const VEK_STATUS read = _VekK30xReadConfirmedWords(handle, FUNCTIONS_WORD, 1, &functions);
    if (index >= K30X_K330) return status;
    if (functions & FUNCTIONS_SWAPPED) *port = *port == 0 ? 1 : 0;
    return read;
}

VEK_STATUS ReadAddress(VEK_ADAPTER_HANDLE handle, uint32_t first, uint8_t* address) {
    uint16_t words[NVM_ADDRESS_WORDS] = {};
    const VEK_STATUS status = _VekK30xReadConfirmedWords(handle, first, NVM_ADDRESS_WORDS, words);
    if (status == VEK_SUCCESS) std::memcpy(address, words, ADDRESS_BYTES);
    return status;
}

VEK_STATUS WriteAddress(VEK_ADAPTER_HANDLE handle, uint32_t first, const uint8_t* address) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < NVM_ADDRESS_WORDS; ++i) {
        status =
            VekFirstFailure(status, VekWriteEeprom16(handle, first + i, ImageWord(address, i)));
    }
    return status;
}

VEK_STATUS FindSecondAddress(VEK_ADAPTER_HANDLE handle, uint32_t* first) {
    const VEK_MAC_TYPE index = handle->MacType;
    if (index == K30X_K301 || index == K30X_K363) {
        *first = index == K30X_K301 ? 0x9B : 0x80;
        return VEK_SUCCESS;
    }
    if (index != K30X_K361 && index != K30X_K390 && index != K30X_K366) {
        return VEK_FEATURE_NOT_SUPPORTED;
    }
    uint32_t port = 0;
    VEK_STATUS status = FindPort(handle, &port);
    *first = port == 1 ? 0x52 : 0x42;
    if (status != VEK_SUCCESS || index != K30X_K366) return status;
    uint16_t pointer = 0;
    status = _VekK30xReadConfirmedWords(
        handle, port == 1 ? K366_PORT_1_POINTER_WORD : K366_PORT_0_POINTER_WORD, 1, &pointer);
    *first = pointer + K366_SECOND_ADDRESS;
    // Without the module the address would lie on the board number and the subsystem ID.
    return status == VEK_SUCCESS && pointer == 0 ? VEK_FEATURE_NOT_SUPPORTED : status;
}

VEK_STATUS WriteAddressToFlash(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < ADDRESS_BYTES; ++i) {
        status = VekFirstFailure(status, VekWriteFlash8(handle, i, address[i]));
    }
    return status;
}

VEK_STATUS WriteAddressOfPort(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    uint32_t port = 0;
    const VEK_STATUS status = FindPort(handle, &port);
    if (status != VEK_SUCCESS) return status;
    return WriteAddress(handle, dovra_nvm_section_of_port(port), address);
}

void WriteAlternateAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address) {
    uint16_t pointer = 0;
    if (_VekK30xReadConfirmedWords(handle, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, 1, &pointer) !=
            VEK_SUCCESS ||
        dovra_is_nvm_word_unset(pointer)) {
        return;
    }
    const uint32_t function = PciFunction(handle->Location.Slot);
    (void)WriteAddress(handle, pointer + NVM_ADDRESS_WORDS * (function < NVM_PORTS ? function : 0),
                       address);
}

}  // namespace

uint32_t _VekK30xGetPortNumber(VEK_ADAPTER_HANDLE handle) {
    uint32_t port = 0;
    (void)FindPort(handle, &port);
    return port;
}

VEK_STATUS _VekK30xReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                         uint8_t* address) {
    if (kind == K30X_ADDRESS_SECOND) {
        uint32_t first = 0;
        const VEK_STATUS status = FindSecondAddress(handle, &first);
        return status != VEK_SUCCESS ? status : ReadAddress(handle, first, address);
    }
    if (kind != K30X_ADDRESS_OWN && kind != K30X_ADDRESS_ALTERNATE)
        return VEK_FEATURE_NOT_SUPPORTED;
    uint32_t port = 0;
    uint16_t first = 0;
    VEK_STATUS status = FindPort(handle, &port);
    if (status == VEK_SUCCESS && kind == K30X_ADDRESS_ALTERNATE) {
        status = VekReadEeprom16(handle, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, &first);
    }
    if (status == VEK_SUCCESS) status = ReadAddress(handle, first, address);
    if (status == VEK_SUCCESS && port == 1) address[ADDRESS_BYTES - 1] ^= SECOND_PORT_BIT;
    return status;
}

VEK_STATUS _VekK30xWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address) {
    if (kind == K30X_ADDRESS_SECOND) {
        uint32_t first = 0;
        const VEK_STATUS status = FindSecondAddress(handle, &first);
        return status != VEK_SUCCESS ? status : WriteAddress(handle, first, address);
    }
    if (kind != K30X_ADDRESS_OWN) return VEK_FEATURE_NOT_SUPPORTED;
    uint32_t port = 0;
    const VEK_STATUS status = FindPort(handle, &port);
    if (status != VEK_SUCCESS) return status;
    uint8_t stored[ADDRESS_BYTES];
    std::memcpy(stored, address, ADDRESS_BYTES);
    if (port == 1) stored[ADDRESS_BYTES - 1] ^= SECOND_PORT_BIT;
    return WriteAddress(handle, 0, stored);
}

VEK_STATUS _VekK330ReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                         uint8_t* address) {
    if (kind != K30X_ADDRESS_OWN && kind != K30X_ADDRESS_ALTERNATE)
        return VEK_FEATURE_NOT_SUPPORTED;
    uint32_t port = 0;
    uint16_t alternates = 0;
    VEK_STATUS status = FindPort(handle, &port);
    if (status == VEK_SUCCESS && kind == K30X_ADDRESS_ALTERNATE) {
        status = VekReadEeprom16(handle, DOVRA_NVM_ALTERNATE_ADDRESS_POINTER, &alternates);
    }
    if (status != VEK_SUCCESS) return status;
    const uint32_t first =
        alternates != 0 ? alternates + NVM_ADDRESS_WORDS * port : dovra_nvm_section_of_port(port);
    return ReadAddress(handle, first, address);
}

VEK_STATUS _VekK330WriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address) {
    if (kind != K30X_ADDRESS_OWN) return VEK_FEATURE_NOT_SUPPORTED;
    const bool to_flash = handle->MacType == K30X_K461 &&
                          (StorageRegister(handle, K461_FLASH_STATE) & FLASH_STATE_FOUND) == 0;
    const VEK_STATUS status =
        to_flash ? WriteAddressToFlash(handle, address) : WriteAddressOfPort(handle, address);
    if (handle->MacType > K30X_K330) WriteAlternateAddress(handle, address);
    return status;
}

VEK_STATUS _VekK30xGetNvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    if (handle == nullptr || text == nullptr) return VEK_INVALID_PARAMETER;
    uint16_t compatibility = 0;
    uint16_t first = 0;
    uint16_t second = 0;
    uint16_t version = 0;
    VEK_STATUS status = VekReadEeprom16(handle, DOVRA_NVM_COMPATIBILITY, &compatibility);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, FIRST_BOARD_WORD, &first);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, SECOND_BOARD_WORD, &second);
    if (status == VEK_SUCCESS) status = VekReadEeprom16(handle, VERSION_WORD, &version);
    if (status != VEK_SUCCESS) return status;

    const VEK_MAC_TYPE index = handle->MacType;
    if (index < K30X_K301) return VEK_NOT_IMPLEMENTED;
    if (index < K30X_QXV8 && (compatibility & COMPATIBILITY_HAS_VERSION) == 0) {
        FormatText(text, kVersionTextSize, "%04x%04x", first, second);
    } else if (index < K30X_QXV8 && (first != NVM_ERASED_WORD || second != NVM_ERASED_WORD)) {
        FormatText(text, kVersionTextSize, "%d.%d.%d", GetBits(first, VERSION_MAJOR),
                   GetBits(first, VERSION_OLD_MINOR), GetBits(first, VERSION_BUILD));
    } else if (version == NVM_ERASED_WORD) {
        return VEK_NOT_IMPLEMENTED;
    } else if (index <= K30X_K330) {
        FormatText(text, kVersionTextSize, "%d.%d", GetBits(version, VERSION_OLD_MAJOR),
                   GetBits(version, VERSION_OLD_MINOR));
    } else {
        FormatText(text, kVersionTextSize, "%x.%x", GetBits(version, VERSION_MAJOR),
                   GetBits(version, VERSION_MINOR));
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekK461GetInvmVersionString(VEK_ADAPTER_HANDLE handle, char* text) {
    dovra_fw_version version = {};
    const dovra_status status = dovra_read_invm_version(_VekK30xHw(handle), &version);
    if (status != DOVRA_SUCCESS) return static_cast<VEK_STATUS>(status);
    FormatText(text, kVersionTextSize, "%d%d.%d-%d", GetBits(version.invm_major, Bits(7, 4)),
               GetBits(version.invm_major, Bits(3, 0)), version.invm_minor,
               version.invm_image_type);
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xReadETrackId(VEK_ADAPTER_HANDLE handle, uint32_t* id) {
    dovra_fw_version version = {};
    dovra_get_fw_version(_VekK30xHw(handle), &version);
    *id = version.etrack_id;
    return VEK_SUCCESS;
}

VEK_STATUS _VekK30xWriteETrackId(VEK_ADAPTER_HANDLE handle, uint32_t id) {
    const VEK_STATUS status =
        VekWriteEeprom16(handle, TRACK_ID_LOW_WORD, static_cast<uint16_t>(id));
    if (status != VEK_SUCCESS) return status;
    return VekWriteEeprom16(handle, TRACK_ID_HIGH_WORD, static_cast<uint16_t>(id >> 16));
}

VEK_STATUS _VekK30xGetNvmImageParameter(uint32_t* value) {
    *value = 0;
    return VEK_SUCCESS;
}
