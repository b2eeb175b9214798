#include "module3/flash/lorvex_storage_fixture.h"

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/lorvex_adapter.h"
#include "storage/flash_transfer.h"

namespace {

constexpr uint32_t CHECKSUM_WORD = 0x3F;
constexpr uint32_t FLASH_LINES_REQUESTED = 0x10;

uint32_t g_writes_to_failure;
uint32_t g_unreadable_word;

}  // namespace

BYTE_LIST LorvexPattern(uint32_t length, uint32_t seed) {
    BYTE_LIST bytes(length);
    uint8_t* byte = bytes.data();
    for (uint32_t i = 0; i < length; i++) byte[i] = (i + i / 4093 + 37 * seed) % 253;
    return bytes;
}

LORVEX_STORAGE_BENCH::LORVEX_STORAGE_BENCH(uint16_t device_id, const std::string& settings)
    : LORVEX_OPEN_BENCH(device_id, kStorageFlags, settings) {}

uint16_t LORVEX_STORAGE_BENCH::Word(uint32_t word) const {
    return LorvexModelNvmWord(Device, word);
}

WORD_LIST LORVEX_STORAGE_BENCH::Words(uint32_t first, uint32_t count) const {
    WORD_LIST words(count);
    for (uint32_t i = 0; i < count; i++) words[i] = Word(first + i);
    return words;
}

WORD_LIST LORVEX_STORAGE_BENCH::Words() const { return Words(0, LorvexModelNvmWords(Device)); }

void LORVEX_STORAGE_BENCH::SetWords(uint32_t first, const WORD_LIST& words) {
    for (const uint16_t word : words) LorvexModelSetNvmWord(Device, first++, word);
}

bool LORVEX_STORAGE_BENCH::IsSealed() const {
    const uint32_t count = LorvexModelNvmWords(Device);
    for (uint32_t word = 0; word < count; word++) {
        if (LorvexModelCommittedWord(Device, word) != Word(word)) return false;
    }
    return Word(CHECKSUM_WORD) == LorvexModelNvmChecksum(Device);
}

BYTE_LIST LORVEX_STORAGE_BENCH::Flash(uint32_t offset, uint32_t length) const {
    const std::span<uint8_t> part = LorvexModelFlash(Device).subspan(offset, length);
    return BYTE_LIST(part.data(), part.data() + length);
}

BYTE_LIST LORVEX_STORAGE_BENCH::Flash() const { return Flash(0, LorvexModelFlash(Device).size()); }

uint32_t LORVEX_STORAGE_BENCH::Place(uint32_t pointer_word) const {
    return (Word(pointer_word) & 0x7FFF) * 0x1000;
}

BYTE_LIST LORVEX_STORAGE_BENCH::Module(uint32_t pointer_word, uint32_t length) const {
    return Flash(Place(pointer_word), length);
}

bool LORVEX_STORAGE_BENCH::HoldsNothing() const {
    const uint32_t access = ModelRegister(Device, _VekLorvexHw(Handle)->mac_regs->flash_access);
    return LorvexModelHeldLocks(Device) == 0 && (access & FLASH_LINES_REQUESTED) == 0 &&
           !Handle->Flash.ReadOwned && !Handle->Flash.WriteOwned;
}

FAILURE_PLAN LORVEX_STORAGE_BENCH::FailingNvmSteps(uint32_t stride, uint32_t stride_from) const {
    return {.Stride = stride, .StrideFrom = stride_from, .Switch = [device = Device](uint32_t n) {
                return LorvexModelFailNvmStep(device, n);
            }};
}

void LorvexFailWordWrite(VEK_ADAPTER_HANDLE handle, uint32_t n) {
    g_writes_to_failure = n;
    handle->Table.WriteEeprom16 = [](VEK_ADAPTER_HANDLE adapter, uint32_t word, uint16_t value) {
        if (g_writes_to_failure != 0 && --g_writes_to_failure == 0) return VEK_EEPROM_WRITE_FAILED;
        return _VekLorvexWriteEeprom16(adapter, word, value);
    };
}

void LorvexFailWordRead(VEK_ADAPTER_HANDLE handle, uint32_t word) {
    g_unreadable_word = word;
    handle->Table.ReadEeprom16 = [](VEK_ADAPTER_HANDLE adapter, uint32_t at, uint16_t* value) {
        if (at == g_unreadable_word) return VEK_EEPROM_READ_FAILED;
        return _VekLorvexReadEeprom16(adapter, at, value);
    };
}

VEK_STATUS LorvexUpdateModuleAtOnce(VEK_ADAPTER_HANDLE handle, uint32_t module, BYTE_LIST data) {
    return WithFlashToChange(
        handle, [&] { return VekUpdateFlashModule(handle, module, data.data(), data.size()); });
}
