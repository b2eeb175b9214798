// The test message: one attribute of every kind, with values that both peers know.
#include <cstring>

#include "module6/hardware/jorsk_hw.h"
#include "module6/hardware/jorsk_tlv.h"

namespace {

constexpr uint16_t kStringId = 1;
constexpr uint16_t kMacVlanId = 2;
constexpr uint16_t kStructureId = 11;
constexpr uint16_t kNestedId = 12;
constexpr uint16_t kResultId = 13;

constexpr uint32_t kNestedFlagsShift = 12;
constexpr uint32_t kLongestString = 80;

constexpr char kString[] = "jorsk";
constexpr uint8_t kAddress[JORSK_ADDRESS_BYTES] = {0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC};
constexpr uint16_t kVlan = 4077;
constexpr uint32_t kStructure[] = {0x1234'5678, 0x9ABC'DEF0};

// The signed ones as their bytes.
constexpr struct {
    uint16_t id;
    uint32_t size;
    uint64_t value;
} kNumbers[] = {
    {3, 1, 0x87},
    {4, 2, 0x8765},
    {5, 4, 0x8765'4321},
    {6, 8, 0xFEDC'BA98'7654'3210},
    {7, 1, static_cast<uint8_t>(-18)},
    {8, 2, static_cast<uint16_t>(-4660)},
    {9, 4, static_cast<uint32_t>(-19'093'112)},
    {10, 8, 0xEDCB'A987'6543'2110},
};

void PutSelected(uint32_t* item, uint32_t flags) {
    const auto has = [&](uint16_t id) { return (flags >> id & 1) != 0; };
    if (has(kStringId)) (void)jorsk_tlv_attr_put_null_string(item, kStringId, kString);
    if (has(kMacVlanId)) (void)jorsk_tlv_attr_put_mac_vlan(item, kMacVlanId, kAddress, kVlan);
    for (const auto& number : kNumbers) {
        if (has(number.id)) {
            (void)jorsk_tlv_attr_put_value(item, number.id, number.value, number.size);
        }
    }
    if (has(kStructureId)) {
        (void)jorsk_tlv_attr_put_le_struct(item, kStructureId, kStructure, sizeof kStructure);
    }
}

jorsk_status Verdict(jorsk_status read, bool matches) {
    return read != JORSK_SUCCESS || matches ? read : JORSK_FAIL_TEST_MISMATCH;
}

jorsk_status CheckString(const uint32_t* attribute) {
    char text[kLongestString] = {};
    const jorsk_status read = jorsk_tlv_attr_get_null_string(attribute, text);
    return Verdict(read, std::memcmp(text, kString, sizeof kString) == 0);
}

jorsk_status CheckMacVlan(const uint32_t* attribute) {
    uint8_t address[JORSK_ADDRESS_BYTES] = {};
    uint16_t vlan = 0;
    const jorsk_status read = jorsk_tlv_attr_get_mac_vlan(attribute, address, &vlan);
    return Verdict(read, std::memcmp(address, kAddress, sizeof kAddress) == 0 && vlan == kVlan);
}

jorsk_status CheckStructure(const uint32_t* attribute) {
    uint32_t words[2] = {};
    const jorsk_status read = jorsk_tlv_attr_get_le_struct(attribute, words, sizeof words);
    return Verdict(read, std::memcmp(words, kStructure, sizeof kStructure) == 0);
}

jorsk_status CheckLevel(const uint32_t* const* results) {
    jorsk_status status = JORSK_SUCCESS;
    const auto is_due = [&](uint16_t id) { return status == JORSK_SUCCESS && results[id]; };
    if (is_due(kStringId)) status = CheckString(results[kStringId]);
    if (is_due(kMacVlanId)) status = CheckMacVlan(results[kMacVlanId]);
    for (const auto& number : kNumbers) {
        if (!is_due(number.id)) continue;
        uint64_t value = 0;
        const jorsk_status read = jorsk_tlv_attr_get_value(results[number.id], &value, number.size);
        status = Verdict(read, value == number.value);
    }
    if (is_due(kStructureId)) status = CheckStructure(results[kStructureId]);
    return status;
}

// A loop, for the peer chooses the depth.
jorsk_status CheckAllLevels(const uint32_t* const* results) {
    jorsk_tlv_results nested;
    for (;; results = nested) {
        jorsk_status status = CheckLevel(results);
        if (status != JORSK_SUCCESS || results[kNestedId] == nullptr) return status;
        status = jorsk_tlv_attr_parse(results[kNestedId], nested, JORSK_TEST_ATTRIBUTES);
        if (status != JORSK_SUCCESS) return status;
    }
}

}  // namespace

constinit const jorsk_attribute_rule JORSK_TEST_ATTRIBUTES[] = {
    {kStringId, JORSK_TLV_STRING, kLongestString},
    {kMacVlanId, JORSK_TLV_MAC_VLAN, JORSK_ADDRESS_BYTES},
    {3, JORSK_TLV_UNSIGNED, 1},
    {4, JORSK_TLV_UNSIGNED, 2},
    {5, JORSK_TLV_UNSIGNED, 4},
    {6, JORSK_TLV_UNSIGNED, 8},
    {7, JORSK_TLV_SIGNED, 1},
    {8, JORSK_TLV_SIGNED, 2},
    {9, JORSK_TLV_SIGNED, 4},
    {10, JORSK_TLV_SIGNED, 8},
    {kStructureId, JORSK_TLV_STRUCTURE, sizeof kStructure},
    {kNestedId, JORSK_TLV_NESTED, 0},
    {kResultId, JORSK_TLV_SIGNED, 4},
    {JORSK_TLV_END, 0, 0},
};

jorsk_status jorsk_tlv_msg_test_create(uint32_t* message, uint32_t flags) {
    VekTraceEntry();
    const jorsk_status status = jorsk_tlv_msg_init(message, JORSK_TEST_MESSAGE);
    if (status != JORSK_SUCCESS) return status;
    PutSelected(message, flags);
    if (flags >> kNestedFlagsShift == 0) return JORSK_SUCCESS;
    PutSelected(jorsk_tlv_attr_nest_start(message, kNestedId), flags >> kNestedFlagsShift);
    return jorsk_tlv_attr_nest_stop(message);
}

jorsk_status jorsk_tlv_msg_test(jorsk_hw* hw, const uint32_t* const* results,
                                jorsk_mbx_info* mailbox) {
    VekTraceEntry();
    if (results == nullptr || mailbox == nullptr) return JORSK_FAIL_PARAMETER;
    if (results[kResultId] != nullptr) {
        return jorsk_tlv_attr_get_value(results[kResultId], &mailbox->test_result,
                                        sizeof mailbox->test_result);
    }
    const jorsk_status verdict = CheckAllLevels(results);
    uint32_t reply[3];
    (void)jorsk_tlv_msg_init(reply, JORSK_TEST_MESSAGE);
    (void)jorsk_tlv_attr_put_value(reply, kResultId, static_cast<uint32_t>(verdict), 4);
    return mailbox->ops.enqueue_message(hw, mailbox, reply);
}
