/*
 * Reads and writes the EEPROM words for storage networks: a port's SAN address, the name prefixes,
 * the FCoE boot flag and the capabilities word. The first three lie in sections found through
 * pointer words, where 0 and 0xFFFF mean that there is no section. FindAddress divides the address
 * section between the ports for both the getter and the setter. The getters preset their outputs,
 * or overwrite them after a failure, so that an absent item has a recognisable value.
 */
#include "module3/hardware/common/lorvex_san.h"

#include <algorithm>

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/common/lorvex_words.h"

namespace {

constexpr uint32_t BOOT_POINTER = 0x17;
constexpr uint16_t BOOT_FCOE_ENABLED = 1u << 0;  // in the section's first word
constexpr uint32_t NAMES_POINTER = 0x27;
constexpr uint16_t NAMES_HAVE_PREFIXES = 1u << 0;  // in the section's first word
// Counted from the start of the section: with the pointer at 0x120 the prefixes are words 0x127
// and 0x128.
constexpr uint32_t NAMES_NODE_PREFIX = 7;
constexpr uint32_t NAMES_PORT_PREFIX = 8;
constexpr uint32_t ADDRESSES_POINTER = 0x28;
constexpr uint32_t ADDRESS_WORDS = 3;
constexpr uint32_t DEVICE_CAPABILITIES = 0x2C;
constexpr uint32_t BOOT_CAPABILITIES = 0x33;
constexpr uint16_t BOOT_CAPABILITIES_FCOE = 1u << 5;

constexpr uint16_t kNotKnown = 0xFFFF;

// The first word of this port's address. False: the EEPROM has none.
bool FindAddress(lorvex_hw* hw, uint32_t* first) {
    uint16_t section = 0;
    if (lorvex_get_san_mac_addr_offset(hw, &section) != LORVEX_SUCCESS ||
        lorvex_is_pointer_unset(section))
        return false;
    // Comes before bus.func is read below. A section at 0x120 gives 0x120, or 0x123 for function
    // 1. The sum keeps 32 bits: 0xFFFE + 3 is 0x10001, which the word helpers refuse.
    hw->mac.ops.set_lan_id(hw);
    *first = section + (hw->bus.func == 1 ? ADDRESS_WORDS : 0);
    return true;
}

}  // namespace

lorvex_status lorvex_get_san_mac_addr_offset(lorvex_hw* hw, uint16_t* offset) {
    VekTraceEntry();
    return VekTraceFailure(lorvex_read_word(hw, ADDRESSES_POINTER, offset), VEK_TRACE_HARDWARE_CODE,
                           "%s: eeprom at offset %d failed\n", __func__, ADDRESSES_POINTER);
}

lorvex_status lorvex_get_san_mac_addr_generic(lorvex_hw* hw, uint8_t* address) {
    VekTraceEntry();
    uint32_t first = 0;
    bool known = FindAddress(hw, &first);
    for (uint32_t i = 0; i < ADDRESS_WORDS && known; ++i) {
        uint16_t word = 0;
        // The low byte comes first: word 0x1102 gives 0x02, 0x11. A failed read ends the loop, and
        // the fill below wipes the bytes already stored.
        known = lorvex_read_word_traced(hw, first + i, &word) == LORVEX_SUCCESS;
        address[2 * i] = static_cast<uint8_t>(word);
        address[2 * i + 1] = word >> 8;
    }
    if (!known) std::fill_n(address, 2 * ADDRESS_WORDS, 0xFF);
    return LORVEX_SUCCESS;
}

lorvex_status lorvex_set_san_mac_addr_generic(lorvex_hw* hw, const uint8_t* address) {
    VekTraceEntry();
    uint32_t first = 0;
    if (!FindAddress(hw, &first)) return LORVEX_FAIL_NO_SAN_ADDRESS;
    lorvex_status status = LORVEX_SUCCESS;
    for (uint32_t i = 0; i < ADDRESS_WORDS; ++i) {
        const lorvex_status written =
            lorvex_write_word(hw, first + i, address[2 * i + 1] << 8 | address[2 * i]);
        // Keeps the first failure, yet goes on to write the remaining words.
        if (status == LORVEX_SUCCESS) status = written;
    }
    return status;
}

lorvex_status lorvex_get_wwn_prefix_generic(lorvex_hw* hw, uint16_t* node_prefix,
                                            uint16_t* port_prefix) {
    VekTraceEntry();
    *node_prefix = *port_prefix = kNotKnown;
    // Stays 0 if the read fails, which counts as an unset pointer.
    uint16_t section = 0;
    (void)lorvex_read_word_traced(hw, NAMES_POINTER, &section);
    if (lorvex_is_pointer_unset(section)) return LORVEX_SUCCESS;
    // Stays 0 if the read fails, so bit 0 is clear and both prefixes remain 0xFFFF.
    uint16_t capabilities = 0;
    (void)lorvex_read_word_traced(hw, section, &capabilities);
    if (!(capabilities & NAMES_HAVE_PREFIXES)) return LORVEX_SUCCESS;
    (void)lorvex_read_word_traced(hw, section + NAMES_NODE_PREFIX, node_prefix);
    (void)lorvex_read_word_traced(hw, section + NAMES_PORT_PREFIX, port_prefix);
    return LORVEX_SUCCESS;
}

// Passes a failed read on, unlike the getter of the prefixes. Success with 0xFFFF means that the
// capability bit is clear or the pointer unset.
lorvex_status lorvex_get_fcoe_boot_status_generic(lorvex_hw* hw, uint16_t* boot_status) {
    VekTraceEntry();
    *boot_status = kNotKnown;
    uint16_t capabilities = 0;
    lorvex_status status = lorvex_read_word(hw, BOOT_CAPABILITIES, &capabilities);
    if (status != LORVEX_SUCCESS || !(capabilities & BOOT_CAPABILITIES_FCOE)) return status;
    uint16_t section = 0;
    status = lorvex_read_word(hw, BOOT_POINTER, &section);
    if (status != LORVEX_SUCCESS || lorvex_is_pointer_unset(section)) return status;
    uint16_t flags = 0;
    status = lorvex_read_word(hw, section, &flags);
    if (status == LORVEX_SUCCESS) *boot_status = (flags & BOOT_FCOE_ENABLED) != 0;
    return status;
}

lorvex_status lorvex_get_device_caps_generic(lorvex_hw* hw, uint16_t* capabilities) {
    VekTraceEntry();
    *capabilities = 0;
    (void)lorvex_read_word(hw, DEVICE_CAPABILITIES, capabilities);
    return LORVEX_SUCCESS;
}
