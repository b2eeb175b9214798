#include "module5/shadow_ram/brenq_mac_preservation.h"

#include <algorithm>
#include <iterator>

#include "adapter.h"
#include "module5/brenq_adapter.h"
#include "module5/shadow_ram/brenq_mac_addresses.h"
#include "vek/os.h"

namespace {

struct IMAGE {
    VEK_ADAPTER_HANDLE Handle;
    uint16_t* Words;
    uint32_t WordCount;

    BRENQ_NVM_VIEW View() const { return {Handle, Words, WordCount}; }
};

// ---- The functions' addresses

struct KEPT_KIND {
    uint32_t Kind;
    const char* FailureMessage;
};
constexpr KEPT_KIND kSerialAddress = {BRENQ_ADDRESS_PCIE_SERIAL,
                                      "Error: Failed to preserve PCIe Serial MAC Address.\n"};
constexpr KEPT_KIND kFunctionAddresses[] = {
    {BRENQ_ADDRESS_LAN, "Error: Failed to preserve LAN MAC Address.\n"},
    {BRENQ_ADDRESS_BMC, "Error: Failed to preserve BMC MAC Address.\n"},
    {BRENQ_ADDRESS_SAN, "Error: Failed to preserve SAN MAC Address.\n"},
};

VEK_STATUS KeepAddress(const IMAGE& image, const KEPT_KIND& kept, uint32_t index) {
    return VekTraceFailure(_VekBrenqWriteMacAddressToImageByIndex(image.Handle, kept.Kind, index,
                                                                  image.Words, image.WordCount),
                           VEK_TRACE_EEPROM, "%s", kept.FailureMessage);
}

// With a blank NVM, `address` is from its sections, and need not be what its firmware served.
VEK_STATUS KeepInFields(const IMAGE& image, uint32_t kind, BRENQ_MAC_ADDRESS address) {
    if (_VekBrenqHw(image.Handle)->nvm.blank) {
        const VEK_STATUS status = _VekBrenqUnlessFieldIsMissing(
            _VekBrenqReadMacAddressFromFields(image.Handle, kind, address.data()));
        if (status != VEK_SUCCESS) return status;
    }
    return _VekBrenqWriteMacAddressToImmediateField(image.Handle, kind, address.data(), image.Words,
                                                    image.WordCount);
}

VEK_STATUS KeepFunctionAddresses(const IMAGE& image) {
    for (uint32_t function = 0; function < BRENQ_NVM_FUNCTIONS; ++function) {
        for (const KEPT_KIND& kept : kFunctionAddresses) {
            const VEK_STATUS status = KeepAddress(image, kept, function);
            if (status != VEK_SUCCESS) return status;
        }
    }
    return VEK_SUCCESS;
}

// ---- The ports' addresses

constexpr BRENQ_MAC_ADDRESS kErasedAddress = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

struct FUNCTION {
    BRENQ_MAC_ADDRESS LanAddress;
    uint32_t AdapterPort;
    uint32_t ImagePort;
};
using FUNCTIONS = std::array<FUNCTION, BRENQ_NVM_FUNCTIONS>;

VEK_STATUS DescribeFunction(const IMAGE& image, uint32_t index, FUNCTION* function) {
    BRENQ_ADDRESS_PLACE place = {};
    VEK_STATUS status = _VekBrenqFindMacAddress(image.View(), BRENQ_ADDRESS_LAN, index, &place);
    if (status == VEK_SUCCESS) {
        status = _VekBrenqReadMacAddressAt(image.View(), place, function->LanAddress.data());
    }
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_EEPROM,
                               "Error: Failed to read LAN MAC Address offset.\n");
    }
    // Without the table that tells it, a function is on no port.
    function->AdapterPort = function->ImagePort = BRENQ_NVM_PORTS;
    status = _VekBrenqUnlessFieldIsMissing(
        _VekBrenqGetPfPortNumber(image.Handle, index, &function->AdapterPort, nullptr, 0));
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_EEPROM,
                               "Error: Failed to read PF Port Num (EEPROM).\n");
    }
    status = _VekBrenqUnlessFieldIsMissing(_VekBrenqGetPfPortNumber(
        image.Handle, index, &function->ImagePort, image.Words, image.WordCount));
    return VekTraceFailure(status, VEK_TRACE_EEPROM,
                           "Error: Failed to read PF Port Num (NVM image).\n");
}

struct PORT_MOVE {
    BRENQ_MAC_ADDRESS Addresses[BRENQ_NVM_PORTS];  // by the adapter's ports
    bool Placed[BRENQ_NVM_PORTS];                  // likewise
    bool Taken[BRENQ_NVM_PORTS];                   // by the image's ports
};

VEK_STATUS PlaceAddress(const IMAGE& image, uint32_t port, uint32_t image_port, PORT_MOVE* move) {
    move->Placed[port] = true;
    move->Taken[image_port] = true;
    return VekTraceFailure(_VekBrenqWritePortMacAddress(image.Handle, move->Addresses[port].data(),
                                                        image_port, image.Words, image.WordCount),
                           VEK_TRACE_EEPROM, "Error: Failed to write Port MAC address to image.\n");
}

// Leaves the address unplaced when the port has no function, or that has no free port in the image.
VEK_STATUS FollowFirstFunction(const IMAGE& image, const FUNCTIONS& functions, uint32_t port,
                               PORT_MOVE* move) {
    const auto first = std::ranges::find(functions, port, &FUNCTION::AdapterPort);
    if (first == functions.end() || first->ImagePort >= BRENQ_NVM_PORTS ||
        move->Taken[first->ImagePort]) {
        return VEK_SUCCESS;
    }
    // A port may share the address of its own first function, but of no other.
    BRENQ_MAC_ADDRESS& address = move->Addresses[port];
    if (address != kErasedAddress &&
        std::ranges::find(functions, address, &FUNCTION::LanAddress) != functions.end()) {
        address = first->LanAddress;
    }
    return PlaceAddress(image, port, first->ImagePort, move);
}

VEK_STATUS PlaceRemainingAddresses(const IMAGE& image, PORT_MOVE* move) {
    uint32_t image_port = 0;
    for (uint32_t port = 0; port < BRENQ_NVM_PORTS; ++port) {
        if (move->Placed[port]) continue;
        while (move->Taken[image_port]) ++image_port;  // as many are free as are unplaced
        const VEK_STATUS status = PlaceAddress(image, port, image_port, move);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

bool HasPortAddresses(const IMAGE& image) {
    BRENQ_ADDRESS_PLACE place = {};
    return _VekBrenqFindMacAddress(image.View(), BRENQ_ADDRESS_PORT, 0, &place) !=
           VEK_NOT_SUPPORTED_IN_MODE;
}

VEK_STATUS TraceUnreadPortAddress(VEK_STATUS status) {
    return VekTraceFailure(status, VEK_TRACE_EEPROM, "Error: Failed to read Port MAC address.\n");
}

// On a flat NVM the firmware serves one port address from its fields, which may be the only one.
// The others are known to the sections alone.
VEK_STATUS KeepServedPortAddress(const IMAGE& image) {
    BRENQ_MAC_ADDRESS address = {};
    const VEK_STATUS status =
        VekReadMacAddressByIndex(image.Handle, BRENQ_ADDRESS_PORT, address.data(), 0);
    if (status != VEK_SUCCESS) return status;
    return _VekBrenqUnlessFieldIsMissing(KeepInFields(image, BRENQ_ADDRESS_PORT, address));
}

VEK_STATUS KeepPortAddresses(const IMAGE& image) {
    FUNCTIONS functions = {};
    for (uint32_t index = 0; index < functions.size(); ++index) {
        const VEK_STATUS status = DescribeFunction(image, index, &functions[index]);
        if (status != VEK_SUCCESS) return status;
    }
    const VEK_STATUS served = KeepServedPortAddress(image);
    if (served == VEK_NOT_SUPPORTED_IN_MODE && !HasPortAddresses(image)) return VEK_SUCCESS;
    if (served != VEK_SUCCESS) return TraceUnreadPortAddress(served);
    PORT_MOVE move = {};
    for (uint32_t port = 0; port < BRENQ_NVM_PORTS; ++port) {
        VEK_STATUS status = _VekBrenqReadMacAddressFromSection(image.Handle, BRENQ_ADDRESS_PORT,
                                                               move.Addresses[port].data(), port);
        if (status == VEK_NOT_SUPPORTED_IN_MODE) return VEK_SUCCESS;  // it was the only one
        (void)TraceUnreadPortAddress(status);
        if (status == VEK_SUCCESS) status = FollowFirstFunction(image, functions, port, &move);
        if (status != VEK_SUCCESS) return status;
    }
    return PlaceRemainingAddresses(image, &move);
}

// ---- The addresses of the 40 Gb/s MACs

constexpr uint16_t kFirstMapWith40GbAddresses = 0x2048;
constexpr uint32_t kEntryWords = 2;
constexpr uint32_t kAddressesWithFields = 2;
constexpr uint32_t kFieldStepPerAddress = 0x1000;

// The table names a section with the first two words of each address, then one with the third.
struct SECTIONS_40GB {
    uint32_t Number;  // of the first, as messages count them
    uint32_t TableEntry;
    BRENQ_ADDRESS_FIELDS FirstFields;
};
constexpr SECTIONS_40GB kSections40Gb[] = {
    {0, 47, {0xC83E, 0xC83F, 0xCA3E}},
    {2, 51, {0x643E, 0x643F, 0x663E}},
};

struct ADDRESSES_40GB {
    uint32_t Beginnings;
    uint32_t Ends;
    uint32_t Count;

    BRENQ_ADDRESS_PLACE Place(uint32_t index) const {
        const uint32_t entry = kEntryWords * index;
        return {Beginnings + entry, Beginnings + entry + 1, Ends + entry};
    }
};

VEK_STATUS FindAddresses40Gb(const BRENQ_NVM_VIEW& nvm, uint32_t table_entry,
                             ADDRESSES_40GB* addresses) {
    uint32_t ends = 0;
    VEK_STATUS status =
        _VekBrenqFindAddressSection(nvm, table_entry, &addresses->Beginnings, &addresses->Count);
    if (status != VEK_SUCCESS) return status;
    status = _VekBrenqFindAddressSection(nvm, table_entry + 2, &addresses->Ends, &ends);
    addresses->Count = std::min(addresses->Count, ends);
    return status;
}

// Does nothing to an image that is not flat.
VEK_STATUS WriteFields40Gb(const IMAGE& image, const SECTIONS_40GB& sections, uint32_t index,
                           const uint8_t* address) {
    if (index >= kAddressesWithFields) return VEK_SUCCESS;
    BRENQ_ADDRESS_FIELDS fields = sections.FirstFields;
    for (uint16_t& field : fields) field += kFieldStepPerAddress * index;
    const VEK_STATUS status = _VekBrenqUnlessFieldIsMissing(_VekBrenqWriteMacAddressToFields(
        image.Handle, fields, address, image.Words, image.WordCount));
    return VekTraceFailure(status, VEK_TRACE_EEPROM,
                           "ERROR: failed to preserve 40Gb MAC filed %d in ANVM.\n",
                           sections.Number);
}

VEK_STATUS KeepAddresses40Gb(const BRENQ_NVM_VIEW& adapter, const IMAGE& image,
                             uint32_t table_entry) {
    const auto sections = std::ranges::find(kSections40Gb, table_entry, &SECTIONS_40GB::TableEntry);
    if (sections == std::end(kSections40Gb)) return VEK_INVALID_PARAMETER;
    ADDRESSES_40GB own = {};
    VEK_STATUS status = FindAddresses40Gb(adapter, table_entry, &own);
    if (status == VEK_NOT_SUPPORTED_IN_MODE) return VEK_SUCCESS;  // none to lose
    ADDRESSES_40GB target = {};
    if (status == VEK_SUCCESS) status = FindAddresses40Gb(image.View(), table_entry, &target);
    const uint32_t count = std::min(own.Count, target.Count);
    for (uint32_t i = 0; i < count && status == VEK_SUCCESS; ++i) {
        BRENQ_MAC_ADDRESS address = {};
        status = _VekBrenqReadMacAddressAt(adapter, own.Place(i), address.data());
        if (status == VEK_SUCCESS) {
            status = _VekBrenqWriteMacAddressAt(image.Handle, target.Place(i), address.data(),
                                                image.Words, image.WordCount);
        }
        if (status == VEK_SUCCESS) status = WriteFields40Gb(image, *sections, i, address.data());
    }
    return status;
}

VEK_STATUS KeepAllAddresses40Gb(const IMAGE& image) {
    const auto keep = _VekBrenqHw(image.Handle)->nvm.blank ? _VekBrenqBlankFlashCopyMacAddressField
                                                           : _VekBrenqPreserve40GbMacField;
    for (const SECTIONS_40GB& sections : kSections40Gb) {
        const VEK_STATUS status =
            keep(image.Handle, image.Words, image.WordCount, sections.TableEntry);
        if (status == VEK_SUCCESS) continue;
        return VekTraceFailure(status, VEK_TRACE_EEPROM,
                               "ERROR: failed to preserve 40Gb MAC filed %d.\n", sections.Number);
    }
    return VEK_SUCCESS;
}

}  // namespace

VEK_STATUS _VekBrenqWriteMacAddressToImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    const IMAGE target = {handle, image, word_count};
    VEK_STATUS status = KeepAddress(target, kSerialAddress, 0);
    if (status == VEK_SUCCESS) status = KeepFunctionAddresses(target);
    if (status == VEK_SUCCESS) status = KeepPortAddresses(target);
    if (status != VEK_SUCCESS || handle->MacType != VEK_MAC_BRENQ_DISCRETE) return status;
    return VekTraceFailure(_VekBrenqPreserve40GbMacAddresses(handle, image, word_count),
                           VEK_TRACE_EEPROM, "Error: Failed to preserve 40Gb MAC addresses.\n");
}

VEK_STATUS _VekBrenqWriteMacAddressToImageByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                  uint32_t index, uint16_t* image,
                                                  uint32_t word_count) {
    if (kind == BRENQ_ADDRESS_PORT || image == nullptr) return VEK_INVALID_PARAMETER;
    BRENQ_MAC_ADDRESS address = {};
    VEK_STATUS status = VekReadMacAddressByIndex(handle, kind, address.data(), index);
    // An adapter may do without the other kinds, and then has none to lose.
    if (status == VEK_NOT_SUPPORTED_IN_MODE && kind != BRENQ_ADDRESS_LAN) return VEK_SUCCESS;
    if (status != VEK_SUCCESS) return status;
    BRENQ_ADDRESS_PLACE place = {};
    status = _VekBrenqFindMacAddress({handle, image, word_count}, kind, index, &place);
    if (status == VEK_SUCCESS) {
        status = _VekBrenqWriteMacAddressAt(handle, place, address.data(), image, word_count);
    }
    if (kind != BRENQ_ADDRESS_PCIE_SERIAL) return status;
    const VEK_STATUS in_fields = KeepInFields({handle, image, word_count}, kind, address);
    // One of the two places is enough.
    if (status == VEK_NOT_SUPPORTED_IN_MODE) return in_fields;
    return VekFirstFailure(status, _VekBrenqUnlessFieldIsMissing(in_fields));
}

VEK_STATUS _VekBrenqPreserve40GbMacAddresses(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                             uint32_t word_count) {
    uint16_t adapter_map = 0;
    uint16_t image_map = 0;
    uint16_t image_structure = 0;
    VEK_STATUS status = _VekBrenqGetNvmMapVersion(handle, &adapter_map, nullptr, nullptr, 0);
    if (status == VEK_SUCCESS) {
        status = _VekBrenqGetNvmMapVersion(handle, &image_map, &image_structure, image, word_count);
    }
    if (status != VEK_SUCCESS) {
        return VekTraceFailure(status, VEK_TRACE_EEPROM,
                               "ERROR: Can not retrieve NVM image Map Version.\n");
    }
    if (handle->MacType != VEK_MAC_BRENQ_DISCRETE ||
        std::min(adapter_map, image_map) < kFirstMapWith40GbAddresses) {
        VekDebugPrint(VEK_TRACE_EEPROM, "ERROR: 40Gb MAC addresses not supported.\n");
        return VEK_SUCCESS;
    }
    return KeepAllAddresses40Gb({handle, image, word_count});
}

VEK_STATUS _VekBrenqPreserve40GbMacField(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count, uint32_t table_entry) {
    return KeepAddresses40Gb({handle}, {handle, image, word_count}, table_entry);
}

VEK_STATUS _VekBrenqBlankFlashCopyMacAddressField(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                  uint32_t word_count, uint32_t table_entry) {
    return KeepAddresses40Gb({.Handle = handle, .FromFlash = true}, {handle, image, word_count},
                             table_entry);
}
