// The descriptor that carries commands to the firmware and its events back, the opcodes, and the
// firmware's return values. All fields are little-endian, like the host.
#pragma once
#include <cstdint>
#include <initializer_list>

struct brenq_aq_desc {
    uint16_t flags;
    uint16_t opcode;
    uint16_t datalen;  // bytes in the buffer
    uint16_t retval;
    uint32_t cookie_high;
    uint32_t cookie_low;
    // Each command has its own layout over these 16 bytes; see brenq_aq_field.
    uint32_t param0;
    uint32_t param1;
    uint32_t addr_high;  // with a buffer: its bus address, filled in by the send
    uint32_t addr_low;
};
static_assert(sizeof(brenq_aq_desc) == 32);

constexpr uint16_t BRENQ_AQ_FLAG_DEFAULT = 0x2000;  // on every command
constexpr uint16_t BRENQ_AQ_FLAG_BUFFER = 0x1000;
constexpr uint16_t BRENQ_AQ_FLAG_FIRMWARE_READS = 0x0400;
constexpr uint16_t BRENQ_AQ_FLAG_LARGE_BUFFER = 0x0200;
constexpr uint16_t BRENQ_AQ_FLAG_ERROR = 0x0004;
constexpr uint32_t BRENQ_AQ_SMALL_BUFFER_LIMIT = 512;  // bytes

constexpr uint16_t BRENQ_AQ_RETVAL_READ_ONLY = 1;
constexpr uint16_t BRENQ_AQ_RETVAL_NOT_IMPLEMENTED = 3;
constexpr uint16_t BRENQ_AQ_RETVAL_PHY_NOT_READY = 5;
constexpr uint16_t BRENQ_AQ_RETVAL_AGAIN = 8;
constexpr uint16_t BRENQ_AQ_RETVAL_BUSY = 12;
constexpr uint16_t BRENQ_AQ_RETVAL_LIST_REFUSED = 16;  // the results are valid all the same

// Of a command that was written back, or an event: 0 is success. The upper byte does not count.
constexpr uint8_t brenq_aq_result(const brenq_aq_desc& desc) {
    return static_cast<uint8_t>(desc.retval);
}

// Commands whose purpose is not known go by their number; see brenq_numbered_commands.h.
constexpr uint16_t BRENQ_AQ_GET_VERSION = 0x0001;
constexpr uint16_t BRENQ_AQ_ANNOUNCE_SHUTDOWN = 0x0003;
constexpr uint16_t BRENQ_AQ_SET_PF_CONTEXT = 0x0004;
constexpr uint16_t BRENQ_AQ_REQUEST_RESOURCE = 0x0008;
constexpr uint16_t BRENQ_AQ_RELEASE_RESOURCE = 0x0009;
constexpr uint16_t BRENQ_AQ_LIST_FUNCTION_CAPABILITIES = 0x000A;
constexpr uint16_t BRENQ_AQ_LIST_DEVICE_CAPABILITIES = 0x000B;
constexpr uint16_t BRENQ_AQ_READ_MAC_ADDRESSES = 0x0107;
constexpr uint16_t BRENQ_AQ_WRITE_MAC_ADDRESS = 0x0108;
constexpr uint16_t BRENQ_AQ_CLEAR_PXE_MODE = 0x0110;
constexpr uint16_t BRENQ_AQ_SET_FILTER_ENTRY = 0x0120;
constexpr uint16_t BRENQ_AQ_GET_FILTER_STATUS = 0x0121;
constexpr uint16_t BRENQ_AQ_GET_SWITCH_CONFIG = 0x0200;
constexpr uint16_t BRENQ_AQ_READ_RX_CONTROL = 0x0206;
constexpr uint16_t BRENQ_AQ_WRITE_RX_CONTROL = 0x0207;
constexpr uint16_t BRENQ_AQ_ADD_VSI = 0x0210;
constexpr uint16_t BRENQ_AQ_UPDATE_VSI = 0x0211;
constexpr uint16_t BRENQ_AQ_GET_VSI = 0x0212;
constexpr uint16_t BRENQ_AQ_ADD_VEB = 0x0230;
constexpr uint16_t BRENQ_AQ_GET_VEB = 0x0232;
constexpr uint16_t BRENQ_AQ_DELETE_ELEMENT = 0x0243;
constexpr uint16_t BRENQ_AQ_ADD_MAC_VLAN_FILTERS = 0x0250;
constexpr uint16_t BRENQ_AQ_REMOVE_MAC_VLAN_FILTERS = 0x0251;
constexpr uint16_t BRENQ_AQ_SET_PROMISCUOUS = 0x0254;
constexpr uint16_t BRENQ_AQ_ADD_ETHTYPE_FILTER = 0x025A;
constexpr uint16_t BRENQ_AQ_REMOVE_ETHTYPE_FILTER = 0x025B;
constexpr uint16_t BRENQ_AQ_ADD_CLOUD_FILTERS = 0x025C;
constexpr uint16_t BRENQ_AQ_REMOVE_CLOUD_FILTERS = 0x025D;
constexpr uint16_t BRENQ_AQ_GET_PHY_CAPABILITIES = 0x0600;
constexpr uint16_t BRENQ_AQ_SET_LINK_SETTINGS = 0x0601;
constexpr uint16_t BRENQ_AQ_SET_MAC_CONFIG = 0x0603;
constexpr uint16_t BRENQ_AQ_GET_LINK_INFO = 0x0607;  // also the link event
constexpr uint16_t BRENQ_AQ_SET_LINK_EVENT_MASK = 0x0613;
constexpr uint16_t BRENQ_AQ_SET_PHY_DEBUG = 0x0622;
constexpr uint16_t BRENQ_AQ_READ_NVM = 0x0701;
constexpr uint16_t BRENQ_AQ_ERASE_NVM = 0x0702;   // an event of the same opcode follows
constexpr uint16_t BRENQ_AQ_UPDATE_NVM = 0x0703;  // an event of the same opcode follows
constexpr uint16_t BRENQ_AQ_READ_NVM_CONFIG = 0x0704;
constexpr uint16_t BRENQ_AQ_WRITE_NVM_CONFIG = 0x0705;
constexpr uint16_t BRENQ_AQ_NVM_UPDATE_COMMAND = 0x0720;
constexpr uint16_t BRENQ_AQ_SEND_MESSAGE_TO_PF = 0x0802;
constexpr uint16_t BRENQ_AQ_ALT_RAM_WRITE = 0x0900;
constexpr uint16_t BRENQ_AQ_ALT_RAM_WRITE_BLOCK = 0x0901;
constexpr uint16_t BRENQ_AQ_ALT_RAM_READ = 0x0902;
constexpr uint16_t BRENQ_AQ_ALT_RAM_READ_BLOCK = 0x0903;
constexpr uint16_t BRENQ_AQ_ALT_RAM_FINISH_CONFIG = 0x0904;
constexpr uint16_t BRENQ_AQ_STOP_LLDP_AGENT = 0x0A05;
constexpr uint16_t BRENQ_AQ_ADD_UDP_TUNNEL = 0x0B00;
constexpr uint16_t BRENQ_AQ_DELETE_UDP_TUNNEL = 0x0B01;
constexpr uint16_t BRENQ_AQ_WRITE_RSS_KEY = 0x0B02;
constexpr uint16_t BRENQ_AQ_WRITE_RSS_LUT = 0x0B03;
constexpr uint16_t BRENQ_AQ_READ_RSS_KEY = 0x0B04;
constexpr uint16_t BRENQ_AQ_READ_RSS_LUT = 0x0B05;
constexpr uint16_t BRENQ_AQ_DEBUG_READ_REGISTER = 0xFF03;
constexpr uint16_t BRENQ_AQ_DEBUG_WRITE_REGISTER = 0xFF04;

// A parameter or result of a command: `size` bytes from byte `first` of the descriptor.
struct brenq_aq_field {
    uint8_t first;
    uint8_t size;
};

// A field outside the 16 parameter bytes does not compile.
consteval brenq_aq_field brenq_aq_bytes(uint8_t first, uint8_t size) {
    if (first < 16 || first + size > 32) __builtin_unreachable();
    return {first, size};
}
consteval brenq_aq_field AqByte(uint8_t first) { return brenq_aq_bytes(first, 1); }
consteval brenq_aq_field AqWord(uint8_t first) { return brenq_aq_bytes(first, 2); }
consteval brenq_aq_field AqDword(uint8_t first) { return brenq_aq_bytes(first, 4); }

uint32_t brenq_aq_get(const brenq_aq_desc& desc, brenq_aq_field field);
// Bits of the value that the field has no room for are dropped.
void brenq_aq_put(brenq_aq_desc* desc, brenq_aq_field field, uint32_t value);

// Copies up to 16 bytes to the start of the parameters.
void brenq_aq_put_bytes(brenq_aq_desc* desc, const void* bytes, uint8_t size);

// Hands a result to a caller who may not have asked for it.
template <typename T>
void brenq_aq_copy_out(const brenq_aq_desc& desc, brenq_aq_field field, T* output) {
    if (output != nullptr) *output = static_cast<T>(brenq_aq_get(desc, field));
}

// All zeros but the opcode and BRENQ_AQ_FLAG_DEFAULT.
void brenq_init_aq_descriptor(brenq_aq_desc* desc, uint16_t opcode);

struct brenq_aq_parameter {
    brenq_aq_field field;
    uint32_t value;
};

// A new descriptor with these parameters.
brenq_aq_desc brenq_aq_build(uint16_t opcode,
                             std::initializer_list<brenq_aq_parameter> parameters = {});

enum brenq_aq_direction : uint16_t {
    BRENQ_FROM_FIRMWARE = BRENQ_AQ_FLAG_BUFFER,
    BRENQ_TO_FIRMWARE = BRENQ_AQ_FLAG_BUFFER | BRENQ_AQ_FLAG_FIRMWARE_READS,
};

// The flags that announce a buffer of `size` bytes.
constexpr uint16_t brenq_aq_buffer_flags(brenq_aq_direction direction, uint64_t size) {
    return direction | (size > BRENQ_AQ_SMALL_BUFFER_LIMIT ? BRENQ_AQ_FLAG_LARGE_BUFFER : 0);
}
