// The MAC addresses that the NVM stores: where each lies, and reading and writing one. An address
// is six bytes in the order of the wire; in the NVM it is three words, low byte first.
//
// Whatever takes an `image` of `word_count` words works on the adapter when that is null. A write
// to the adapter ends the caller's flash ownership and reaches the flash with the next checksum
// update.
#pragma once
#include <array>
#include <cstdint>

#include "module5/shadow_ram/brenq_nvm_map.h"
#include "vek/records.h"
#include "vek/status.h"

// Kinds of address. The index counts functions unless noted.
constexpr uint32_t BRENQ_ADDRESS_PF = 0;  // the same as the LAN address
constexpr uint32_t BRENQ_ADDRESS_SAN = 1;
constexpr uint32_t BRENQ_ADDRESS_BMC = 2;
constexpr uint32_t BRENQ_ADDRESS_PORT = 3;  // one a port
constexpr uint32_t BRENQ_ADDRESS_LAN = 4;
constexpr uint32_t BRENQ_ADDRESS_PCIE_SERIAL = 5;  // one only

constexpr uint32_t BRENQ_NVM_FUNCTIONS = 16;
constexpr uint32_t BRENQ_NVM_PORTS = 4;
constexpr uint32_t BRENQ_ADDRESS_WORDS = 3;

// In the NVM itself, the IDs of the immediate fields of one address lie this far apart.
constexpr uint16_t BRENQ_ADDRESS_FIELD_STEP = 0x10;

using BRENQ_MAC_ADDRESS = std::array<uint8_t, 2 * BRENQ_ADDRESS_WORDS>;
using BRENQ_ADDRESS_PLACE = std::array<uint32_t, BRENQ_ADDRESS_WORDS>;   // the number of each word
using BRENQ_ADDRESS_FIELDS = std::array<uint16_t, BRENQ_ADDRESS_WORDS>;  // the ID of each word's

constexpr uint16_t _VekBrenqAddressWord(const uint8_t* address, uint32_t word) {
    return static_cast<uint16_t>(address[2 * word] | address[2 * word + 1] << 8);
}

// For an image without some immediate field there is nothing to keep in step.
constexpr VEK_STATUS _VekBrenqUnlessFieldIsMissing(VEK_STATUS status) {
    return status == VEK_NOT_SUPPORTED_IN_MODE ? VEK_SUCCESS : status;
}

// ---- The adapter's operations. A read changes `address` only on success.

// Of this function, or of its port.
VEK_STATUS _VekBrenqReadMacAddressFromNvm(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address);
VEK_STATUS _VekBrenqWriteMacAddressToEeprom(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address);

// On a flat NVM the firmware serves port and serial address, whatever the index. When that is blank
// they are read like all others.
VEK_STATUS _VekBrenqReadMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint8_t* address, uint32_t index);
VEK_STATUS _VekBrenqWriteMacAddressByIndex(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           const uint8_t* address, uint32_t index);

// ---- Places. A kind of address whose pointer is unset has none: VEK_NOT_SUPPORTED_IN_MODE.

// The third word of a port's address lies apart. `third_word` may be null.
VEK_STATUS _VekBrenqGetMacAddressLocation(VEK_ADAPTER_HANDLE handle, uint32_t kind, uint32_t index,
                                          uint32_t* first_word, uint32_t* third_word,
                                          const uint16_t* image, uint32_t word_count);
// The same as a list.
VEK_STATUS _VekBrenqFindMacAddress(const BRENQ_NVM_VIEW& nvm, uint32_t kind, uint32_t index,
                                   BRENQ_ADDRESS_PLACE* place);

// A section that the address table names at `table_entry`: its first word, and the number of its
// entries, which have two words each.
VEK_STATUS _VekBrenqFindAddressSection(const BRENQ_NVM_VIEW& nvm, uint32_t table_entry,
                                       uint32_t* start, uint32_t* entries);

VEK_STATUS _VekBrenqGetPfPortNumber(VEK_ADAPTER_HANDLE handle, uint32_t function, uint32_t* port,
                                    const uint16_t* image, uint32_t word_count);
VEK_STATUS _VekBrenqGetPortMacAddressCount(VEK_ADAPTER_HANDLE handle, uint32_t* count);

// The ID of an address's first immediate field; only port and serial address have such fields.
VEK_STATUS _VekBrenqGetImmediateFieldBase(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                          uint16_t* first_field);

// ---- The ways to an address

VEK_STATUS _VekBrenqReadMacAddressAt(const BRENQ_NVM_VIEW& nvm, const BRENQ_ADDRESS_PLACE& place,
                                     uint8_t* address);

// An image keeps its own address when `address` is none: erased, or half erased.
VEK_STATUS _VekBrenqWriteMacAddressAt(VEK_ADAPTER_HANDLE handle, const BRENQ_ADDRESS_PLACE& place,
                                      const uint8_t* address, uint16_t* image, uint32_t word_count);

// What the adapter has at the place of the address, also when its firmware serves another.
VEK_STATUS _VekBrenqReadMacAddressFromSection(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                              uint8_t* address, uint32_t index);
// What a flat NVM has in its immediate fields, for the firmware to serve.
VEK_STATUS _VekBrenqReadMacAddressFromFields(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                             uint8_t* address);

VEK_STATUS _VekBrenqWritePortMacAddress(VEK_ADAPTER_HANDLE handle, const uint8_t* address,
                                        uint32_t port, uint16_t* image, uint32_t word_count);

// Into the immediate fields of a flat image: the three that have these IDs, or those of a port or
// serial address. When one of them is missing, none changes.
VEK_STATUS _VekBrenqWriteMacAddressToFields(VEK_ADAPTER_HANDLE handle,
                                            const BRENQ_ADDRESS_FIELDS& fields,
                                            const uint8_t* address, uint16_t* image,
                                            uint32_t word_count);
VEK_STATUS _VekBrenqWriteMacAddressToImmediateField(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                                    const uint8_t* address, uint16_t* image,
                                                    uint32_t word_count);

// Through the firmware, with the same field IDs as in an image.
VEK_STATUS _VekBrenqReadMacAddressByAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                           uint8_t* address);
VEK_STATUS _VekBrenqWriteMacAddressByAdminQ(VEK_ADAPTER_HANDLE handle, uint32_t kind,
                                            const uint8_t* address);
