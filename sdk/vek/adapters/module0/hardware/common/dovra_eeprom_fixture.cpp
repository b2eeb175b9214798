#include "module0/hardware/common/dovra_eeprom_fixture.h"

#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"

DOVRA_EEPROM_BENCH::DOVRA_EEPROM_BENCH(const std::string& settings, const std::string& others)
    : DOVRA_BENCH(settings, others) {
    const bool spi = settings.find("nvm=microwire") == std::string::npos;
    dovra_nvm_info& nvm = Hw->nvm;
    nvm.type = spi ? dovra_nvm_spi : dovra_nvm_microwire;
    nvm.word_size = DovraModelEepromWords(Device);
    nvm.opcode_bits = spi ? 8 : 3;
    nvm.delay_usec = spi ? 1 : 50;
    nvm.address_bits = nvm.word_size > 256 ? 16 : spi || nvm.word_size > 64 ? 8 : 6;
    nvm.page_size = nvm.word_size == 0x8000 ? 128 : nvm.word_size > 256 ? 32 : 8;
    nvm.write_delay_ms = 10;
    nvm.ops.acquire = dovra_acquire_nvm_generic;
    nvm.ops.release = dovra_release_nvm_generic;
    nvm.ops.read = spi ? dovra_read_nvm_spi : dovra_read_nvm_microwire;
    nvm.ops.write = spi ? dovra_write_nvm_spi : dovra_write_nvm_microwire;
    nvm.ops.validate = dovra_validate_nvm_checksum_generic;
    nvm.ops.update = dovra_update_nvm_checksum_generic;
}

std::vector<uint16_t> DOVRA_EEPROM_BENCH::Words() const {
    std::vector<uint16_t> words(DovraModelEepromWords(Device));
    for (uint32_t i = 0; i < words.size(); ++i) words[i] = DovraModelEepromWord(Device, i);
    return words;
}

void DOVRA_EEPROM_BENCH::Set(uint32_t offset, const std::vector<uint16_t>& words) {
    for (uint16_t word : words) DovraModelSetEepromWord(Device, offset++, word);
}

FAILURE_PLAN DOVRA_EEPROM_BENCH::FailingSteps() const {
    return {
        .Switch = [device = Device](uint32_t n) { return DovraModelFailEepromStep(device, n); }};
}
