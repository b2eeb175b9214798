// The format of mailbox messages: a header word, then attributes, each a header word and data
// padded to whole words. A put appends to the message, or to a nested attribute; the caller's
// buffer must hold it. A missing pointer gives JORSK_FAIL_PARAMETER, so a handler may pass an
// attribute on that it did not get.
#pragma once
#include <cstdint>

#include "module6/hardware/jorsk_status.h"
#include "vek/registers.h"

struct jorsk_hw;
struct jorsk_mbx_info;

constexpr BIT_FIELD JORSK_TLV_LENGTH = Bits(31, 20);  // the bytes that follow the header
constexpr BIT_FIELD JORSK_TLV_IS_MESSAGE = Bits(16, 16);
constexpr BIT_FIELD JORSK_TLV_ID = Bits(15, 0);

// Of a message or an attribute, with its header: 1 to 1025.
constexpr uint16_t jorsk_tlv_words(uint32_t header) {
    return static_cast<uint16_t>(1 + (GetBits(header, JORSK_TLV_LENGTH) + 3) / 4);
}

constexpr uint32_t JORSK_TLV_STRING = 0;  // its length is the longest, with the terminator
constexpr uint32_t JORSK_TLV_MAC_VLAN = 1;
constexpr uint32_t JORSK_TLV_FLAG = 2;
constexpr uint32_t JORSK_TLV_UNSIGNED = 3;
constexpr uint32_t JORSK_TLV_SIGNED = 4;
constexpr uint32_t JORSK_TLV_STRUCTURE = 5;
constexpr uint32_t JORSK_TLV_NESTED = 6;

// Both kinds of table are sorted by ID and end with this one.
constexpr uint32_t JORSK_TLV_END = 0xFFFF'FFFF;

struct jorsk_attribute_rule {
    uint32_t id;
    uint32_t type;
    uint32_t length;
};

// A message's attributes by their IDs, each null or pointing at its header.
constexpr uint32_t JORSK_TLV_RESULT_COUNT = 32;
using jorsk_tlv_results = const uint32_t* [JORSK_TLV_RESULT_COUNT];

// The table's last entry gets the messages that have none.
struct jorsk_message_handler {
    uint32_t id;
    const jorsk_attribute_rule* attributes;  // null: results[0] is the message itself
    jorsk_status (*handle)(jorsk_hw* hw, const uint32_t* const* results, jorsk_mbx_info* mailbox);
};

// ---- Building and reading

jorsk_status jorsk_tlv_msg_init(uint32_t* message, uint16_t id);
jorsk_status jorsk_tlv_attr_put_null_string(uint32_t* message, uint16_t id, const char* text);
// `text` has room for the length that the attribute's rule allows.
jorsk_status jorsk_tlv_attr_get_null_string(const uint32_t* attribute, char* text);
jorsk_status jorsk_tlv_attr_put_mac_vlan(uint32_t* message, uint16_t id, const uint8_t* address,
                                         uint16_t vlan);
jorsk_status jorsk_tlv_attr_get_mac_vlan(const uint32_t* attribute, uint8_t* address,
                                         uint16_t* vlan);
jorsk_status jorsk_tlv_attr_put_bool(uint32_t* message, uint16_t id);
// Numbers of 1, 2, 4 or 8 bytes.
jorsk_status jorsk_tlv_attr_put_value(uint32_t* message, uint16_t id, uint64_t value,
                                      uint32_t size);
jorsk_status jorsk_tlv_attr_get_value(const uint32_t* attribute, void* value, uint32_t size);
// Whole words.
jorsk_status jorsk_tlv_attr_put_le_struct(uint32_t* message, uint16_t id, const void* data,
                                          uint32_t size);
jorsk_status jorsk_tlv_attr_get_le_struct(const uint32_t* attribute, void* data, uint32_t size);
// Gives the attribute to put into. It joins the message at the stop, unless it is empty.
uint32_t* jorsk_tlv_attr_nest_start(uint32_t* message, uint16_t id);
jorsk_status jorsk_tlv_attr_nest_stop(uint32_t* message);

// ---- Parsing; all words of the item that is passed must be there, and no other is read

// JORSK_NOT_SUPPORTED: the table has no such attribute.
jorsk_status jorsk_tlv_attr_validate(const uint32_t* attribute, const jorsk_attribute_rule* rules);
// Skips unknown attributes; an ID that has no place in the results ends it with
// JORSK_NOT_SUPPORTED, and the results hold those before it.
jorsk_status jorsk_tlv_attr_parse(const uint32_t* item, const uint32_t** results,
                                  const jorsk_attribute_rule* rules);
// Gives the handler's result, unless the message is malformed.
jorsk_status jorsk_tlv_msg_parse(jorsk_hw* hw, const uint32_t* message, jorsk_mbx_info* mailbox,
                                 const jorsk_message_handler* handlers);
// The handler of unknown messages.
jorsk_status jorsk_tlv_msg_error(jorsk_hw* hw, const uint32_t* const* results,
                                 jorsk_mbx_info* mailbox);

// ---- The message with which two peers check each other's encoder and decoder

constexpr uint16_t JORSK_TEST_MESSAGE = 0;
constexpr uint32_t JORSK_TEST_MESSAGE_WORDS = 56;  // with every flag
extern const jorsk_attribute_rule JORSK_TEST_ATTRIBUTES[];

// Bit n of the flags, 1 to 11, adds attribute n; bit 12 + n adds it within a nested one.
jorsk_status jorsk_tlv_msg_test_create(uint32_t* message, uint32_t flags);
// Answers a test with its verdict, and keeps the verdict of an answer in the mailbox's test_result.
jorsk_status jorsk_tlv_msg_test(jorsk_hw* hw, const uint32_t* const* results,
                                jorsk_mbx_info* mailbox);
