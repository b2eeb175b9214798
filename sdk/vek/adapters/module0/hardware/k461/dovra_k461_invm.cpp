#include "module0/hardware/k461/dovra_k461_invm.h"

#include <optional>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/dovra_families.h"

namespace {

constexpr BIT_FIELD RECORD_VALUE = Bits(31, 16);
constexpr BIT_FIELD RECORD_ADDRESS = Bits(15, 9);
constexpr BIT_FIELD RECORD_TYPE = Bits(2, 0);
constexpr uint32_t CSR_DATA_DWORDS = 1;
constexpr uint32_t RSA_KEY_DWORDS = 8;

// Versions are added from this dword downwards, two to a dword.
constexpr uint32_t FIRST_VERSION_DWORD = 61;
constexpr BIT_FIELD VERSION_IMAGE_TYPE = Bits(28, 23);
constexpr BIT_FIELD VERSION_SECOND = Bits(22, 13);
constexpr BIT_FIELD VERSION_FIRST = Bits(12, 3);
constexpr BIT_FIELD VERSION_RECORD_TYPE = Bits(1, 0);  // not 0: the records reach up to here
constexpr BIT_FIELD NUMBER_MAJOR = Bits(9, 4);
constexpr BIT_FIELD NUMBER_MINOR = Bits(3, 0);

constexpr uint32_t NVM_ADDRESS_WORDS = 3;
constexpr uint32_t NVM_SUBSYSTEM_DEVICE_ID = 0x0B;
constexpr uint32_t NVM_SUBSYSTEM_VENDOR_ID = 0x0C;
constexpr uint32_t NVM_DEVICE_ID = 0x0D;
constexpr uint32_t NVM_VENDOR_ID = 0x0E;

constexpr uint16_t kUnmapped = 0xFFFF;

constexpr struct {
    uint8_t Address;
    uint16_t Value;
} kUsualWords[] = {
    // clang-format off
    {DOVRA_NVM_LED_DEFAULTS, 0xFFFF},
    {DOVRA_NVM_INIT_CONTROL_2, 0x7243},
    {0x13, 0x00C1},
    {0x1C, 0x0184},
    {0x1F, 0x200C},
    // clang-format on
};

uint16_t WordBehindTheAddress(dovra_hw* hw, uint32_t offset,
                              const char* function = __builtin_FUNCTION()) {
    if (offset == NVM_SUBSYSTEM_DEVICE_ID) return hw->subsystem_device_id;
    if (offset == NVM_SUBSYSTEM_VENDOR_ID) return hw->subsystem_vendor_id;
    if (offset == NVM_DEVICE_ID) return hw->device_id;
    if (offset == NVM_VENDOR_ID) return hw->vendor_id;
    for (const auto& usual : kUsualWords) {
        if (usual.Address != offset) continue;
        uint16_t word = usual.Value;
        (void)dovra_read_invm_word_k461(hw, usual.Address, &word);
        return word;
    }
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: NVM word 0x%02x is not mapped.\n", function,
                  offset);
    return kUnmapped;
}

// Whether the values of `field` have ended before this dword.
bool IsBehindTheLast(const uint32_t* dwords, uint32_t index, BIT_FIELD field) {
    if (GetBits(dwords[index], VERSION_RECORD_TYPE) != 0) return index != FIRST_VERSION_DWORD;
    return GetBits(dwords[index], field) == 0;
}

std::optional<uint32_t> LatestVersion(const uint32_t* dwords) {
    if (GetBits(dwords[FIRST_VERSION_DWORD], VERSION_FIRST) == 0) return 0;
    for (uint32_t index = FIRST_VERSION_DWORD; index > 0; --index) {
        if (IsBehindTheLast(dwords, index, VERSION_FIRST))
            return GetBits(dwords[index + 1], VERSION_SECOND);
        if (GetBits(dwords[index], VERSION_SECOND) == 0)
            return GetBits(dwords[index], VERSION_FIRST);
    }
    return std::nullopt;
}

std::optional<uint32_t> LatestImageType(const uint32_t* dwords) {
    if (GetBits(dwords[FIRST_VERSION_DWORD], VERSION_IMAGE_TYPE) == 0) return 0;
    for (uint32_t index = FIRST_VERSION_DWORD; index > 0; --index) {
        if (IsBehindTheLast(dwords, index, VERSION_IMAGE_TYPE))
            return GetBits(dwords[index + 1], VERSION_IMAGE_TYPE);
    }
    return std::nullopt;
}

}  // namespace

dovra_status dovra_read_invm_word_k461(dovra_hw* hw, uint8_t address, uint16_t* word) {
    VekTraceEntry();
    for (uint32_t index = 0; index < DOVRA_INVM_DWORDS; ++index) {
        const uint32_t record = dovra_read_reg_array(hw, DOVRA_INVM_DATA, index);
        const uint32_t type = GetBits(record, RECORD_TYPE);
        if (type == dovra_invm_uninitialised) break;
        if (type == dovra_invm_csr_autoload) index += CSR_DATA_DWORDS;
        if (type == dovra_invm_rsa_key) index += RSA_KEY_DWORDS;
        if (type != dovra_invm_word_autoload || GetBits(record, RECORD_ADDRESS) != address)
            continue;
        *word = GetBits(record, RECORD_VALUE);
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Read INVM Word 0x%02x = %x", __func__, address,
                      *word);
        return DOVRA_SUCCESS;
    }
    return VekTraceFailure(DOVRA_FAIL_INVM_NOT_FOUND, VEK_TRACE_HARDWARE_CODE,
                           "%s: Requested word 0x%02x not found in OTP\n", __func__, address);
}

dovra_status dovra_read_invm_k461(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    dovra_status status = DOVRA_SUCCESS;
    for (uint32_t i = 0; i < count; ++i) {
        if (offset + i >= NVM_ADDRESS_WORDS) {
            words[i] = WordBehindTheAddress(hw, offset + i);
        } else if (dovra_read_invm_word_k461(hw, offset + i, &words[i]) != DOVRA_SUCCESS) {
            status = DOVRA_FAIL_INVM_NOT_FOUND;
        }
    }
    return dovra_fail(status, "MAC Addr not found in iNVM");
}

dovra_status dovra_read_invm_version(dovra_hw* hw, dovra_fw_version* version) {
    VekTraceEntry();
    uint32_t dwords[DOVRA_INVM_DWORDS] = {};
    for (uint32_t index = 0; index < DOVRA_INVM_DWORDS; ++index)
        dwords[index] = dovra_read_reg_array(hw, DOVRA_INVM_DATA, index);

    const std::optional<uint32_t> number = LatestVersion(dwords);
    if (number) {
        version->invm_major = GetBits(*number, NUMBER_MAJOR);
        version->invm_minor = GetBits(*number, NUMBER_MINOR);
    }
    const std::optional<uint32_t> image_type = LatestImageType(dwords);
    if (image_type) version->invm_image_type = *image_type;
    return number || image_type ? DOVRA_SUCCESS : DOVRA_FAIL_INVM_NOT_FOUND;
}
