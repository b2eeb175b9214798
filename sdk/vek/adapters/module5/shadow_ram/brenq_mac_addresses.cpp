#include "module5/shadow_ram/brenq_mac_addresses.h"

#include <algorithm>
#include <iterator>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"
#include "module5/flash/brenq_flash.h"
#include "module5/hardware/brenq_nvm_commands.h"
#include "storage/keeping.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint16_t kAddressTablePointer = 0x07;
constexpr uint16_t kSanSectionPointer = 0x28;
constexpr uint16_t kOldPortSectionPointer = 0x3B;

// Entries of the address table: two words whose sum is the start of a section.
constexpr uint32_t kSerialAddressEntry = 7;
constexpr uint32_t kPortBeginningsEntry = 11;
constexpr uint32_t kPortEndsEntry = 13;
constexpr uint32_t kFunctionPortsEntry = 21;
constexpr uint32_t kSectionEntryWords = 2;
constexpr BIT_FIELD SECTION_HEADER_ENTRIES = Bits(15, 5);

// Links of the function table. Older structures of the first generation have them earlier.
constexpr uint32_t kBmcLink = 23;
constexpr uint32_t kLanLink = 24;
constexpr uint32_t kOldLinkShift = 8;
constexpr uint16_t kFirstStructureWithLateLinks = 0x2001;
constexpr uint32_t kLanEntryWords = 4;

// Map versions of the first generation.
constexpr uint16_t kFirstMapWithFunctionTables = 0x2011;
constexpr uint16_t kNewMapWithOldNumber = 0x1016;
constexpr uint16_t kLastMapOfFirstPortLayout = 0x1090;
constexpr uint16_t kMapsOfSecondPortLayout[] = {0x1095, 0x1099, 0x2003};

// Of the ports' addresses in the old section.
struct OLD_PORT_LAYOUT {
    uint32_t Beginnings;
    uint32_t Ends;
};
constexpr OLD_PORT_LAYOUT kFirstPortLayout = {0x43, 0x4E};
constexpr OLD_PORT_LAYOUT kSecondPortLayout = {0x58, 0x63};

constexpr uint16_t kPortAddressField = 0x3C;
constexpr uint16_t kSerialAddressField = 0x3D;

// An immediate field as the firmware takes and gives it.
struct FIELD_ELEMENT {
    uint16_t Id;
    uint16_t Options;
    uint16_t Value;
    uint16_t Reserved[2];
};

struct KIND {
    uint32_t Count;
    const char* BadIndexMessage;
};
constexpr char kBadPfIndex[] = "ERROR: Invalid PF MAC address index\n";
constexpr KIND kKinds[] = {
    {BRENQ_NVM_FUNCTIONS, kBadPfIndex},
    {BRENQ_NVM_FUNCTIONS, "ERROR: Invalid SAN MAC address index\n"},
    {BRENQ_NVM_FUNCTIONS, kBadPfIndex},
    {BRENQ_NVM_PORTS, "ERROR: Invalid Port MAC address index\n"},
    {BRENQ_NVM_FUNCTIONS, kBadPfIndex},
    {1, "ERROR: Invalid PCIe Serial address index\n"},
};

bool IsFirstGeneration(VEK_ADAPTER_HANDLE handle) {
    return handle->MacType == VEK_MAC_BRENQ_DISCRETE;
}

VEK_STATUS ReadVersions(const BRENQ_NVM_VIEW& nvm, uint16_t* map, uint16_t* structure) {
    return _VekBrenqGetNvmMapVersion(nvm.Handle, map, structure, nvm.Image, nvm.WordCount);
}

void PutAddressWord(BRENQ_MAC_ADDRESS* address, uint32_t word, uint16_t value) {
    (*address)[2 * word] = static_cast<uint8_t>(value);
    (*address)[2 * word + 1] = static_cast<uint8_t>(value >> 8);
}

bool IsOwnAddress(const uint8_t* of_adapter, const BRENQ_MAC_ADDRESS& of_image) {
    uint16_t words[2][BRENQ_ADDRESS_WORDS];
    for (uint32_t i = 0; i < BRENQ_ADDRESS_WORDS; ++i) {
        words[0][i] = _VekBrenqAddressWord(of_adapter, i);
        words[1][i] = _VekBrenqAddressWord(of_image.data(), i);
    }
    return IsOwnValue(words[0], words[1], BRENQ_ADDRESS_WORDS);
}

// ---- Places

// An unset pointer would lead to the first words of the NVM, one of which marks it as valid.
VEK_STATUS ReadPointer(const BRENQ_NVM_VIEW& nvm, uint32_t word, uint16_t* pointer) {
    const VEK_STATUS status = nvm.Read(word, pointer);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqPointsNowhere(*pointer) ? VEK_NOT_SUPPORTED_IN_MODE : VEK_SUCCESS;
}

VEK_STATUS FindSection(const BRENQ_NVM_VIEW& nvm, uint32_t table_entry, uint32_t* start) {
    uint16_t table = 0;
    VEK_STATUS status = ReadPointer(nvm, kAddressTablePointer, &table);
    if (status != VEK_SUCCESS) return status;
    uint16_t base = 0;
    uint16_t distance = 0;
    status = nvm.ReadPair(table + table_entry, &base, &distance);
    if (status != VEK_SUCCESS) return status;
    *start = base + distance;
    // Of an unset pair, the distance may be left.
    const bool unset = *start <= BRENQ_NVM_WORD_IMMEDIATE_FIELDS_POINTER ||
                       _VekBrenqIsErasedPointer(base) || _VekBrenqIsErasedPointer(distance);
    return unset ? VEK_NOT_SUPPORTED_IN_MODE : VEK_SUCCESS;
}

VEK_STATUS CountEntries(const BRENQ_NVM_VIEW& nvm, uint32_t section, uint32_t* entries) {
    uint16_t header = 0;
    const VEK_STATUS status = nvm.Read(section - 1, &header);
    if (status == VEK_SUCCESS) *entries = GetBits(header, SECTION_HEADER_ENTRIES);
    return status;
}

// The addresses follow the section's length word.
VEK_STATUS FindFunctionAddresses(const BRENQ_NVM_VIEW& nvm, uint32_t link, uint32_t* section) {
    uint16_t map = 0;
    uint16_t structure = 0;
    VEK_STATUS status = ReadVersions(nvm, &map, &structure);
    if (status != VEK_SUCCESS) return status;
    if (IsFirstGeneration(nvm.Handle)) {
        if (map < kFirstMapWithFunctionTables && map != kNewMapWithOldNumber) {
            return VekTraceFailure(VEK_EEPROM_IMAGE_BAD, VEK_TRACE_EEPROM,
                                   "ERROR: Not supported NVM map version\n");
        }
        if (structure < kFirstStructureWithLateLinks) link -= kOldLinkShift;
    }
    uint16_t table = 0;
    status = ReadPointer(nvm, BRENQ_NVM_WORD_FUNCTION_TABLE_POINTER, &table);
    return status != VEK_SUCCESS ? status : nvm.FollowLink(table + link, section);
}

// Of any kind whose three words follow each other.
VEK_STATUS FindFirstWord(const BRENQ_NVM_VIEW& nvm, uint32_t kind, uint32_t index,
                         uint32_t* first) {
    if (kind == BRENQ_ADDRESS_PCIE_SERIAL) return FindSection(nvm, kSerialAddressEntry, first);
    if (kind == BRENQ_ADDRESS_SAN) {
        uint16_t section = 0;
        const VEK_STATUS status = ReadPointer(nvm, kSanSectionPointer, &section);
        *first = section + 1 + BRENQ_ADDRESS_WORDS * index;
        return status;
    }
    const bool bmc = kind == BRENQ_ADDRESS_BMC;
    uint32_t section = 0;
    const VEK_STATUS status = FindFunctionAddresses(nvm, bmc ? kBmcLink : kLanLink, &section);
    *first = section + 1 + (bmc ? BRENQ_ADDRESS_WORDS : kLanEntryWords) * index;
    return status;
}

// Null: the address table names the ports' sections.
const OLD_PORT_LAYOUT* OldPortLayout(VEK_ADAPTER_HANDLE handle, uint16_t map) {
    if (!IsFirstGeneration(handle) || map == kNewMapWithOldNumber) return nullptr;
    if (map <= kLastMapOfFirstPortLayout) return &kFirstPortLayout;
    return std::ranges::count(kMapsOfSecondPortLayout, map) != 0 ? &kSecondPortLayout : nullptr;
}

VEK_STATUS FindPortSections(const BRENQ_NVM_VIEW& nvm, uint32_t* beginnings, uint32_t* ends) {
    uint16_t map = 0;
    VEK_STATUS status = ReadVersions(nvm, &map, nullptr);
    if (status != VEK_SUCCESS) return status;
    if (const OLD_PORT_LAYOUT* layout = OldPortLayout(nvm.Handle, map)) {
        uint16_t section = 0;
        status = ReadPointer(nvm, kOldPortSectionPointer, &section);
        *beginnings = section + layout->Beginnings;
        *ends = section + layout->Ends;
        return status;
    }
    status = FindSection(nvm, kPortBeginningsEntry, beginnings);
    return status != VEK_SUCCESS ? status : FindSection(nvm, kPortEndsEntry, ends);
}

VEK_STATUS FindPortAddress(const BRENQ_NVM_VIEW& nvm, uint32_t port, BRENQ_ADDRESS_PLACE* place) {
    uint32_t beginnings = 0;
    uint32_t ends = 0;
    const VEK_STATUS status = FindPortSections(nvm, &beginnings, &ends);
    const uint32_t entry = kSectionEntryWords * port;
    if (status == VEK_SUCCESS) *place = {beginnings + entry, beginnings + entry + 1, ends + entry};
    return status;
}

// ---- Reading and writing

VEK_STATUS IsServedByFirmware(VEK_ADAPTER_HANDLE handle, uint32_t kind, bool* served) {
    *served = false;
    if (kind != BRENQ_ADDRESS_PORT && kind != BRENQ_ADDRESS_PCIE_SERIAL) return VEK_SUCCESS;
    uint16_t map = 0;
    uint16_t structure = 0;
    const VEK_STATUS status = ReadVersions({handle}, &map, &structure);
    *served = structure >= BRENQ_NVM_FIRST_FLAT_STRUCTURE && !_VekBrenqHw(handle)->nvm.blank;
    return status;
}

// Of a port or serial address.
VEK_STATUS GetFields(VEK_ADAPTER_HANDLE handle, uint32_t kind, BRENQ_ADDRESS_FIELDS* fields) {
    uint16_t first = 0;
    const VEK_STATUS status = _VekBrenqGetImmediateFieldBase(handle, kind, &first);
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        (*fields)[word] = static_cast<uint16_t>(first + BRENQ_ADDRESS_FIELD_STEP * word);
    }
    return status;
}

VEK_STATUS ReadFields(const BRENQ_NVM_VIEW& nvm, const BRENQ_ADDRESS_FIELDS& fields,
                      uint8_t* address) {
    BRENQ_MAC_ADDRESS read = {};
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        uint16_t value = 0;
        const VEK_STATUS status = _VekBrenqReadImmediateField(nvm, fields[word], &value);
        if (status != VEK_SUCCESS) return status;
        PutAddressWord(&read, word, value);
    }
    std::ranges::copy(read, address);
    return VEK_SUCCESS;
}

VEK_STATUS FindAndWrite(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t index,
                        const uint8_t* address, uint16_t* image, uint32_t word_count) {
    BRENQ_ADDRESS_PLACE place = {};
    const VEK_STATUS status =
        _VekBrenqFindMacAddress({handle, image, word_count}, kind, index, &place);
    if (status != VEK_SUCCESS) return status;
    return VekTraceFailure(_VekBrenqWriteMacAddressAt(handle, place, address, image, word_count),
                           VEK_TRACE_EEPROM, "Failed to write Port MAC Address\n");
}

uint32_t OwnIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind) {
    const brenq_hw* hw = _VekBrenqHw(handle);
    if (kind == BRENQ_ADDRESS_PF || kind == BRENQ_ADDRESS_SAN || kind == BRENQ_ADDRESS_LAN) {
        return hw->pf_number;
    }
    return kind == BRENQ_ADDRESS_PORT ? hw->port : 0;
}

// Calls `command(hw, word, element)` for the field of each word, until one fails.
template <typename Command>
VEK_STATUS ForEachFirmwareField(VEK_ADAPTER_HANDLE handle, uint32_t kind, Command command) {
    BRENQ_ADDRESS_FIELDS fields = {};
    const VEK_STATUS status = GetFields(handle, kind, &fields);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqRunFirmwareCommand(handle, VEK_ADMINQ_COMMAND_FAILED, [&] {
        for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
            FIELD_ELEMENT element = {};
            element.Id = fields[word];
            const brenq_status result = command(_VekBrenqHw(handle), word, element);
            if (result != BRENQ_SUCCESS) return result;
        }
        return BRENQ_SUCCESS;
    });
}

}  // namespace

VEK_STATUS _VekBrenqReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address) {
    return VekReadMacAddressByIndex(handle, kind, address, OwnIndex(handle, kind));
}

VEK_STATUS _VekBrenqWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address) {
    return VekWriteMacAddressByIndex(handle, kind, address, OwnIndex(handle, kind));
}

VEK_STATUS _VekBrenqReadMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address, uint32_t index) {
    bool by_firmware = false;
    const VEK_STATUS status = IsServedByFirmware(handle, kind, &by_firmware);
    if (status != VEK_SUCCESS) return status;
    if (by_firmware) return _VekBrenqReadMacAddressByAdminQ(handle, kind, address);
    const VEK_STATUS read = _VekBrenqReadMacAddressFromSection(handle, kind, address, index);
    // A blank flat NVM may have it in its fields alone.
    return read == VEK_NOT_SUPPORTED_IN_MODE
               ? _VekBrenqReadMacAddressFromFields(handle, kind, address)
               : read;
}

VEK_STATUS _VekBrenqReadMacAddressFromSection(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                              uint8_t* address, uint32_t index) {
    return _VekBrenqWithReadOwnership(handle, [&] {
        BRENQ_ADDRESS_PLACE place = {};
        const VEK_STATUS found = _VekBrenqFindMacAddress({handle}, kind, index, &place);
        if (found != VEK_SUCCESS) return found;
        return VekTraceFailure(_VekBrenqReadMacAddressAt({handle}, place, address),
                               VEK_TRACE_EEPROM, "Failed to read Shadow RAM\n");
    });
}

VEK_STATUS _VekBrenqReadMacAddressFromFields(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                             uint8_t* address) {
    BRENQ_ADDRESS_FIELDS fields = {};
    if (GetFields(handle, kind, &fields) != VEK_SUCCESS) return VEK_NOT_SUPPORTED_IN_MODE;
    return ReadFields({handle}, fields, address);
}

VEK_STATUS _VekBrenqWriteMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address, uint32_t index) {
    bool by_firmware = false;
    const VEK_STATUS status = IsServedByFirmware(handle, kind, &by_firmware);
    if (status != VEK_SUCCESS) return status;
    if (by_firmware) return _VekBrenqWriteMacAddressByAdminQ(handle, kind, address);
    // Under one ownership, or another port's image may move the place before it is written.
    return WithFlashOwnership(handle, VEK_FLASH_OWNERSHIP_WRITE, FLASH_OWNERSHIP::REQUIRED, [&] {
        return FindAndWrite(handle, kind, index, address, nullptr, 0);
    });
}

VEK_STATUS _VekBrenqGetMacAddressLocation(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t index,
                                          uint32_t* first_word, uint32_t* third_word,
                                          const uint16_t* image, uint32_t word_count) {
    BRENQ_ADDRESS_PLACE place = {};
    const VEK_STATUS status =
        _VekBrenqFindMacAddress({handle, image, word_count}, kind, index, &place);
    if (status != VEK_SUCCESS) return status;
    *first_word = place.front();
    if (third_word != nullptr) *third_word = place.back();
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqFindMacAddress(const BRENQ_NVM_VIEW& nvm, uint32_t kind, uint32_t index,
                                   BRENQ_ADDRESS_PLACE* place) {
    if (kind >= std::size(kKinds)) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM,
                               "ERROR: Invalid mac address type\n");
    }
    if (index >= kKinds[kind].Count) {
        return VekTraceFailure(VEK_INVALID_PARAMETER, VEK_TRACE_EEPROM, "%s",
                               kKinds[kind].BadIndexMessage);
    }
    if (kind == BRENQ_ADDRESS_PORT) return FindPortAddress(nvm, index, place);
    uint32_t first = 0;
    const VEK_STATUS status = FindFirstWord(nvm, kind, index, &first);
    if (status == VEK_SUCCESS) *place = {first, first + 1, first + 2};
    return status;
}

VEK_STATUS _VekBrenqFindAddressSection(const BRENQ_NVM_VIEW& nvm, uint32_t table_entry,
                                       uint32_t* start, uint32_t* entries) {
    const VEK_STATUS status = FindSection(nvm, table_entry, start);
    return status != VEK_SUCCESS ? status : CountEntries(nvm, *start, entries);
}

VEK_STATUS _VekBrenqGetPfPortNumber(VEK_ADAPTER_HANDLE handle, uint32_t function, uint32_t* port,
                                    const uint16_t* image, uint32_t word_count) {
    const BRENQ_NVM_VIEW nvm = {handle, image, word_count};
    uint16_t map = 0;
    VEK_STATUS status = ReadVersions(nvm, &map, nullptr);
    if (status != VEK_SUCCESS) return status;
    if (IsFirstGeneration(handle) && map < kFirstMapWithFunctionTables) return VEK_EEPROM_IMAGE_BAD;

    uint32_t section = 0;
    status = FindSection(nvm, kFunctionPortsEntry, &section);
    if (status != VEK_SUCCESS) return status;
    uint16_t low = 0;
    uint16_t high = 0;
    status = nvm.ReadPair(section + kSectionEntryWords * function, &low, &high);
    if (status == VEK_SUCCESS) *port = uint32_t{high} << 16 | low;
    return status;
}

VEK_STATUS _VekBrenqGetPortMacAddressCount(VEK_ADAPTER_HANDLE handle, uint32_t* count) {
    uint32_t first = 0;
    const VEK_STATUS status =
        _VekBrenqGetMacAddressLocation(handle, BRENQ_ADDRESS_PORT, 0, &first, nullptr, nullptr, 0);
    return status != VEK_SUCCESS ? status : CountEntries({handle}, first, count);
}

VEK_STATUS _VekBrenqGetImmediateFieldBase(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint16_t* first_field) {
    if (kind != BRENQ_ADDRESS_PORT && kind != BRENQ_ADDRESS_PCIE_SERIAL) {
        return VEK_INVALID_PARAMETER;
    }
    *first_field = kind == BRENQ_ADDRESS_PORT ? kPortAddressField : kSerialAddressField;
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqReadMacAddressAt(const BRENQ_NVM_VIEW& nvm, const BRENQ_ADDRESS_PLACE& place,
                                     uint8_t* address) {
    BRENQ_MAC_ADDRESS read = {};
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        uint16_t value = 0;
        const VEK_STATUS status = nvm.Read(place[word], &value);
        if (status != VEK_SUCCESS) return status;
        PutAddressWord(&read, word, value);
    }
    std::ranges::copy(read, address);
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWriteMacAddressAt(VEK_ADAPTER_HANDLE handle, const BRENQ_ADDRESS_PLACE& place,
                                      const uint8_t* address, uint16_t* image,
                                      uint32_t word_count) {
    if (image != nullptr) {
        BRENQ_MAC_ADDRESS of_image = {};
        const VEK_STATUS status =
            _VekBrenqReadMacAddressAt({handle, image, word_count}, place, of_image.data());
        if (status != VEK_SUCCESS || !IsOwnAddress(address, of_image)) return status;
    }
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS; ++word) {
        const VEK_STATUS status = _VekBrenqWriteImageOrNvmWord(
            handle, place[word], _VekBrenqAddressWord(address, word), image, word_count);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekBrenqWritePortMacAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                        uint32_t port, uint16_t* image, uint32_t word_count) {
    return _VekBrenqWithReadOwnership(handle, [&] {
        return FindAndWrite(handle, BRENQ_ADDRESS_PORT, port, address, image, word_count);
    });
}

VEK_STATUS _VekBrenqWriteMacAddressToFields(VEK_ADAPTER_HANDLE handle,
                                            const BRENQ_ADDRESS_FIELDS& fields,
                                            const uint8_t* address, uint16_t* image,
                                            uint32_t word_count) {
    BRENQ_MAC_ADDRESS of_image = {};
    VEK_STATUS status = ReadFields({handle, image, word_count}, fields, of_image.data());
    if (status != VEK_SUCCESS || !IsOwnAddress(address, of_image)) return status;
    for (uint32_t word = 0; word < BRENQ_ADDRESS_WORDS && status == VEK_SUCCESS; ++word) {
        status = _VekBrenqWriteImmediateField(
            handle, fields[word], _VekBrenqAddressWord(address, word), image, word_count);
    }
    return status;
}

VEK_STATUS _VekBrenqWriteMacAddressToImmediateField(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                    const uint8_t* address, uint16_t* image,
                                                    uint32_t word_count) {
    BRENQ_ADDRESS_FIELDS fields = {};
    const VEK_STATUS status = GetFields(handle, kind, &fields);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqWriteMacAddressToFields(handle, fields, address, image, word_count);
}

VEK_STATUS _VekBrenqReadMacAddressByAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           uint8_t* address) {
    BRENQ_MAC_ADDRESS read = {};
    const VEK_STATUS status =
        ForEachFirmwareField(handle, kind, [&](brenq_hw* hw, uint32_t word, FIELD_ELEMENT element) {
            const brenq_status result = brenq_aq_read_nvm_config(
                hw, BRENQ_NVM_CONFIG_READ_DIRECT, element.Id, &element, sizeof element, nullptr);
            PutAddressWord(&read, word, element.Value);
            return result;
        });
    if (status == VEK_SUCCESS) std::ranges::copy(read, address);
    return status;
}

VEK_STATUS _VekBrenqWriteMacAddressByAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address) {
    return ForEachFirmwareField(
        handle, kind, [&](brenq_hw* hw, uint32_t word, FIELD_ELEMENT element) {
            element.Value = _VekBrenqAddressWord(address, word);
            return brenq_aq_write_nvm_config(hw, BRENQ_NVM_CONFIG_WRITE_DIRECT, &element,
                                             sizeof element, 1);
        });
}
