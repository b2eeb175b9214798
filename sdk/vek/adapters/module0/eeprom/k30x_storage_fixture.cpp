#include "module0/eeprom/k30x_storage_fixture.h"

K30X_STORAGE_BENCH::K30X_STORAGE_BENCH(VEK_MAC_TYPE index, const std::string& settings, bool open)
    : K30X_BENCH(K30xDeviceOf(index), settings) {
    if (open) OpenAndDetect();
}

void K30X_STORAGE_BENCH::OpenAndDetect() {
    RequireSuccess(Open(kStorageFlags), "opening");
    VekGetEepromInfoStructure(Handle);
}

NVM_WORDS K30X_STORAGE_BENCH::Words(uint32_t first, uint32_t count) {
    NVM_WORDS words;
    for (uint32_t i = 0; i < count; ++i) words.push_back(DovraModelEepromWord(Device, first + i));
    return words;
}

void K30X_STORAGE_BENCH::SetWord(uint32_t word, uint16_t value) {
    if (word < 0x3F)
        DovraModelSetEepromWord(Device, 0x3F, Words(0x3F, 1)[0] + Words(word, 1)[0] - value);
    DovraModelSetEepromWord(Device, word, value);
}

FLASH_BYTES K30X_STORAGE_BENCH::Flash(uint32_t offset, uint32_t length) {
    const std::span<uint8_t> bytes = DovraModelFlash(Device).subspan(offset, length);
    return {bytes.begin(), bytes.end()};
}

NVM_WORDS K30X_STORAGE_BENCH::Read(uint32_t first, uint32_t count) {
    NVM_WORDS words(count);
    RequireSuccess(VekReadEepromBuffer16(Handle, first, count, words.data()), "reading words");
    return words;
}

FLASH_BYTES K30X_STORAGE_BENCH::Address(uint32_t kind) {
    FLASH_BYTES address(6);
    RequireSuccess(VekReadMacAddressFromNvm(Handle, kind, address.data()), "reading an address");
    return address;
}

FLASH_BYTES K30xPattern(uint32_t length, uint32_t seed) {
    FLASH_BYTES bytes(length);
    for (uint32_t i = 0; i < length; ++i) bytes[i] = static_cast<uint8_t>(i * 13 + i / 256 + seed);
    return bytes;
}

FAILURE_PLAN NvmSteps(uint32_t stride) {
    return {.Stride = stride, .Switch = [](uint32_t n) {
                return DovraModelFailEepromStep(RequireDevice("0:3:0.0"), n);
            }};
}
