// The small services that belong to no larger topic.
#include "device_generic.h"

#include <algorithm>
#include <cstring>

#include "adapter.h"

namespace {

constexpr uint32_t kMacAddressBytes = 6;
constexpr uint32_t kMacAddressWords = kMacAddressBytes / sizeof(uint16_t);
constexpr uint32_t kDerivedByte = 2;
constexpr uint32_t kLastDerivedIndex = 254;

}  // namespace

VEK_STATUS _VekGenericWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t overwrite_mac,
                                               uint16_t* buffer, uint32_t buffer_word_count) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    const uint32_t count = std::min(word_count, buffer_word_count);
    (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);  // not every family has one
    for (uint32_t word = overwrite_mac != 0 ? 0 : kMacAddressWords; word < count; ++word) {
        buffer[word] = image[word];
    }
    return VEK_SUCCESS;
}

VEK_STATUS _VekDeriveMacAddress(const uint8_t* address, uint32_t index, uint8_t* derived) {
    if (address == nullptr || derived == nullptr) return VEK_INVALID_PARAMETER;
    if (index > kLastDerivedIndex) return VEK_INVALID_PARAMETER;
    memmove(derived, address, kMacAddressBytes);
    derived[kDerivedByte] = static_cast<uint8_t>(derived[kDerivedByte] + index);
    return VEK_SUCCESS;
}

void _VekStringToUpper(char* text) {
    for (; text != nullptr && *text != '\0'; ++text) {
        if (*text >= 'a' && *text <= 'z') *text = static_cast<char>(*text - 'a' + 'A');
    }
}
