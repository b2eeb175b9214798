/*
 * Builds and takes apart messages of 32-bit words, in which an item is a header word with its id
 * and its length in bytes, followed by its data. The put functions append to a message that
 * jorsk_tlv_msg_init has begun, whose own length marks where the next attribute goes.
 * jorsk_tlv_msg_parse picks a handler by id, lets jorsk_tlv_attr_parse check the attributes
 * against the handler's rules and sort them by id, and passes on the table, from which the get
 * functions can read. Nothing is allocated; the table points into the message, which must outlive
 * it.
 */
#include "module6/hardware/jorsk_tlv.h"

#include <bit>
#include <cstring>

#include "module6/hardware/jorsk_hw.h"

namespace {

static_assert(std::endian::native == std::endian::little, "data are copied as they lie in memory");

constexpr uint32_t kWordBytes = 4;

uint32_t LengthOf(const uint32_t* item) { return GetBits(*item, JORSK_TLV_LENGTH); }
uint32_t IdOf(const uint32_t* item) { return GetBits(*item, JORSK_TLV_ID); }
// On a message this is the first free word. The caller's buffer must have room for what is put
// there, as no function here is told its size.
uint32_t* EndOf(uint32_t* item) { return item + jorsk_tlv_words(*item); }

void Lengthen(uint32_t* item, uint32_t bytes) {
    *item = PutBits(*item, JORSK_TLV_LENGTH, LengthOf(item) + bytes);
}

// Gives the attribute's data, zeroed with their padding.
void* Append(uint32_t* message, uint16_t id, uint32_t length) {
    uint32_t* attribute = EndOf(message);
    *attribute = PutBits(uint32_t{id}, JORSK_TLV_LENGTH, length);
    const uint32_t words = jorsk_tlv_words(*attribute);
    // The message grows by whole words while the attribute's length stays exact: 6 bytes of data
    // make 1 + 2 words, so the message gains 12 bytes.
    Lengthen(message, words * kWordBytes);
    return std::memset(attribute + 1, 0, (words - 1) * kWordBytes);
}

bool IsNumberSize(uint32_t size) { return size == 1 || size == 2 || size == 4 || size == 8; }

bool Obeys(const uint32_t* attribute, const jorsk_attribute_rule& rule) {
    const uint32_t length = LengthOf(attribute);
    switch (rule.type) {
        case JORSK_TLV_STRING:
            // The length counts the closing zero, so a rule of 8 admits seven characters. An empty
            // item is refused first, or length - 1 would wrap round.
            return length >= 1 && length <= rule.length &&
                   reinterpret_cast<const char*>(attribute + 1)[length - 1] == '\0';
        case JORSK_TLV_MAC_VLAN:
            return length == JORSK_ADDRESS_BYTES;
        case JORSK_TLV_FLAG:
            return length == 0;
        case JORSK_TLV_UNSIGNED:
        case JORSK_TLV_SIGNED:
            return length == rule.length;
        case JORSK_TLV_STRUCTURE:
            return length % kWordBytes == 0 && length == rule.length;
        case JORSK_TLV_NESTED:
            return length % kWordBytes == 0;
    }
    return false;
}

}  // namespace

// ---- Building and reading

jorsk_status jorsk_tlv_msg_init(uint32_t* message, uint16_t id) {
    VekTraceEntry();
    if (message == nullptr) return JORSK_FAIL_PARAMETER;
    *message = PutBits(uint32_t{id}, JORSK_TLV_IS_MESSAGE, 1);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_put_null_string(uint32_t* message, uint16_t id, const char* text) {
    VekTraceEntry();
    if (message == nullptr || text == nullptr) return JORSK_FAIL_PARAMETER;
    const auto length = static_cast<uint32_t>(std::strlen(text) + 1);
    std::memcpy(Append(message, id, length), text, length);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_get_null_string(const uint32_t* attribute, char* text) {
    VekTraceEntry();
    if (attribute == nullptr || text == nullptr) return JORSK_FAIL_PARAMETER;
    // Copies the closing zero too. No size is passed, so text must hold as many bytes as the rule
    // allowed.
    std::memcpy(text, attribute + 1, LengthOf(attribute));
    return JORSK_SUCCESS;
}

// The length counts the address alone; the VLAN word travels in its padding.
jorsk_status jorsk_tlv_attr_put_mac_vlan(uint32_t* message, uint16_t id, const uint8_t* address,
                                         uint16_t vlan) {
    VekTraceEntry();
    if (message == nullptr || address == nullptr) return JORSK_FAIL_PARAMETER;
    auto* data = static_cast<uint8_t*>(Append(message, id, JORSK_ADDRESS_BYTES));
    std::memcpy(data, address, JORSK_ADDRESS_BYTES);
    // Six bytes are padded to eight, which leaves just these two; Append has already counted them
    // in the message's length.
    std::memcpy(data + JORSK_ADDRESS_BYTES, &vlan, sizeof vlan);
    return JORSK_SUCCESS;
}

// No length is checked, so the attribute must have passed a JORSK_TLV_MAC_VLAN rule.
jorsk_status jorsk_tlv_attr_get_mac_vlan(const uint32_t* attribute, uint8_t* address,
                                         uint16_t* vlan) {
    VekTraceEntry();
    if (attribute == nullptr || address == nullptr || vlan == nullptr) return JORSK_FAIL_PARAMETER;
    const auto* data = reinterpret_cast<const uint8_t*>(attribute + 1);
    std::memcpy(address, data, JORSK_ADDRESS_BYTES);
    std::memcpy(vlan, data + JORSK_ADDRESS_BYTES, sizeof *vlan);
    return JORSK_SUCCESS;
}

// Presence is the value: true is an attribute without data, false is leaving it out, which a parse
// shows as a null result.
jorsk_status jorsk_tlv_attr_put_bool(uint32_t* message, uint16_t id) {
    VekTraceEntry();
    if (message == nullptr) return JORSK_FAIL_PARAMETER;
    Append(message, id, 0);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_put_value(uint32_t* message, uint16_t id, uint64_t value,
                                      uint32_t size) {
    VekTraceEntry();
    if (message == nullptr || !IsNumberSize(size)) return JORSK_FAIL_PARAMETER;
    // The low bytes come first in memory, so 0x1234 with size 2 travels as 34 12.
    std::memcpy(Append(message, id, size), &value, size);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_get_value(const uint32_t* attribute, void* value, uint32_t size) {
    VekTraceEntry();
    if (attribute == nullptr || value == nullptr) return JORSK_FAIL_PARAMETER;
    if (LengthOf(attribute) != size || !IsNumberSize(size)) return JORSK_FAIL_PARAMETER;
    std::memcpy(value, attribute + 1, size);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_put_le_struct(uint32_t* message, uint16_t id, const void* data,
                                          uint32_t size) {
    VekTraceEntry();
    if (message == nullptr || data == nullptr) return JORSK_FAIL_PARAMETER;
    if (size == 0 || size % kWordBytes != 0) return JORSK_FAIL_PARAMETER;
    std::memcpy(Append(message, id, size), data, size);
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_attr_get_le_struct(const uint32_t* attribute, void* data, uint32_t size) {
    VekTraceEntry();
    if (attribute == nullptr || data == nullptr) return JORSK_FAIL_PARAMETER;
    if (LengthOf(attribute) != size) return JORSK_FAIL_PARAMETER;
    std::memcpy(data, attribute + 1, size - size % kWordBytes);
    return JORSK_SUCCESS;
}

// Opens an attribute that the put functions can fill as if it were a message. The outer length
// does not cover it before jorsk_tlv_attr_nest_stop, so until then anything put into the outer
// message would overwrite it.
uint32_t* jorsk_tlv_attr_nest_start(uint32_t* message, uint16_t id) {
    VekTraceEntry();
    if (message == nullptr) return nullptr;
    uint32_t* attribute = EndOf(message);
    *attribute = id;
    return attribute;
}

jorsk_status jorsk_tlv_attr_nest_stop(uint32_t* message) {
    VekTraceEntry();
    if (message == nullptr) return JORSK_FAIL_PARAMETER;
    const uint32_t length = LengthOf(EndOf(message));
    // The outer length still ends before the nest, which is how it was found. One value of 4 bytes
    // gives the nest length 8 and the message 12 more. An empty nest is not counted, and the next
    // attribute takes its place.
    if (length != 0) Lengthen(message, length + kWordBytes);
    return JORSK_SUCCESS;
}

// ---- Parsing

jorsk_status jorsk_tlv_attr_validate(const uint32_t* attribute, const jorsk_attribute_rule* rules) {
    VekTraceEntry();
    if (attribute == nullptr || rules == nullptr) return JORSK_FAIL_PARAMETER;
    if (GetBits(*attribute, JORSK_TLV_IS_MESSAGE)) return JORSK_FAIL_PARAMETER;
    while (rules->id < IdOf(attribute)) ++rules;
    // The rules must rise by id and end with an id that no attribute exceeds, or the search would
    // run past them. An id that falls in a gap is unknown, not malformed.
    if (rules->id != IdOf(attribute)) return JORSK_NOT_SUPPORTED;
    return Obeys(attribute, *rules) ? JORSK_SUCCESS : JORSK_FAIL_PARAMETER;
}

jorsk_status jorsk_tlv_attr_parse(const uint32_t* item, const uint32_t** results,
                                  const jorsk_attribute_rule* rules) {
    VekTraceEntry();
    if (item == nullptr || results == nullptr) return JORSK_FAIL_PARAMETER;
    for (uint32_t id = 0; id < JORSK_TLV_RESULT_COUNT; ++id) results[id] = nullptr;
    if (rules == nullptr) {
        // Without rules the item itself is the result; jorsk_tlv_msg_error needs this to find the
        // message's id.
        results[0] = item;
        return JORSK_SUCCESS;
    }

    const uint32_t* attribute = item + 1;
    for (uint32_t left = LengthOf(item); left != 0;) {
        // Ends the parse but keeps what was found. This status is positive, so jorsk_tlv_msg_parse
        // still calls the handler.
        if (IdOf(attribute) >= JORSK_TLV_RESULT_COUNT) return JORSK_NOT_SUPPORTED;
        const uint32_t words = jorsk_tlv_words(*attribute);
        // Before the validation, which reads the last byte of a string.
        if (words * kWordBytes > left) return JORSK_FAIL_PARAMETER;
        const jorsk_status status = jorsk_tlv_attr_validate(attribute, rules);
        if (status == JORSK_SUCCESS) {
            // If an id is repeated, the last one counts.
            results[IdOf(attribute)] = attribute;
        } else if (status != JORSK_NOT_SUPPORTED) {
            return status;
        }
        attribute += words;
        left -= words * kWordBytes;
    }
    return JORSK_SUCCESS;
}

jorsk_status jorsk_tlv_msg_parse(jorsk_hw* hw, const uint32_t* message, jorsk_mbx_info* mailbox,
                                 const jorsk_message_handler* handlers) {
    VekTraceEntry();
    if (message == nullptr || handlers == nullptr) return JORSK_FAIL_PARAMETER;
    if (!GetBits(*message, JORSK_TLV_IS_MESSAGE)) return JORSK_FAIL_PARAMETER;
    while (handlers->id != IdOf(message) && handlers->id != JORSK_TLV_END) ++handlers;

    // For an unknown id the search has stopped at the closing entry, whose handler is called like
    // any other.
    jorsk_tlv_results results;
    const jorsk_status status = jorsk_tlv_attr_parse(message, results, handlers->attributes);
    return status < 0 ? status : handlers->handle(hw, results, mailbox);
}

jorsk_status jorsk_tlv_msg_error(jorsk_hw* hw, const uint32_t* const* results,
                                 jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (results == nullptr || results[0] == nullptr) return JORSK_FAIL_PARAMETER;
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Unknown message ID %u\n", __func__,
                  IdOf(results[0]));
    return JORSK_NOT_SUPPORTED;
}
