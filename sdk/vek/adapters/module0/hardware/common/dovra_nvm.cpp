#include "module0/hardware/common/dovra_nvm.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac_defaults.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/common/dovra_protected_blocks.h"
#include "module0/hardware/dovra_api.h"

namespace {

constexpr uint16_t SPI_WRITE = 0x02;
constexpr uint16_t SPI_READ = 0x03;
constexpr uint16_t SPI_READ_STATUS = 0x05;
constexpr uint16_t SPI_WRITE_ENABLE = 0x06;
constexpr uint16_t SPI_NINTH_ADDRESS_BIT = 0x08;  // in the opcode
constexpr uint16_t SPI_STATUS_BUSY = 0x01;

constexpr uint16_t MICROWIRE_WRITE = 0x5;
constexpr uint16_t MICROWIRE_READ = 0x6;
constexpr uint16_t MICROWIRE_WRITE_DISABLE = 0x10;  // these two take two bits of the address
constexpr uint16_t MICROWIRE_WRITE_ENABLE = 0x13;

constexpr uint16_t kWordBits = 16;
constexpr uint16_t kWordsOfEightAddressBits = 128;
constexpr uint32_t kPollPauseUs = 5;
constexpr uint32_t kSpiStatusReads = 5'000;
constexpr uint32_t kGrantReads = 1 + 1'000;
constexpr uint32_t kWordRegisterReads = 100'000;
constexpr uint32_t kMicrowireWriteReads = 200;
constexpr uint32_t kMicrowireWritePauseUs = 50;

uint16_t SwapBytes(uint16_t word) { return static_cast<uint16_t>(word << 8 | word >> 8); }

// After the first access that fails no more bits are sent, for they would make up another command
// than the one that was meant.
uint32_t ReadLines(dovra_hw* hw) {
    uint32_t control = 0;
    if (!hw->nvm.lines_lost)
        hw->nvm.lines_lost = dovra_read_nvm_reg(hw, DOVRA_EECD, &control) != DOVRA_SUCCESS;
    return control;
}

void SetLines(dovra_hw* hw, uint32_t control) {
    if (!hw->nvm.lines_lost)
        hw->nvm.lines_lost = dovra_write_nvm_reg(hw, DOVRA_EECD, control) != DOVRA_SUCCESS;
}

void DriveLines(dovra_hw* hw, uint32_t control) {
    if (hw->nvm.lines_lost) return;
    SetLines(hw, control);
    dovra_flush(hw);
    VekDelayMicroseconds(hw->nvm.delay_usec);
}

// Runs `transfer` on a part that is ours and ready.
template <typename Transfer>
dovra_status WithEeprom(dovra_hw* hw, Transfer transfer) {
    dovra_status status = hw->nvm.ops.acquire(hw);
    if (status != DOVRA_SUCCESS) return status;
    hw->nvm.lines_lost = false;
    status = dovra_ready_nvm_eeprom(hw);
    if (status == DOVRA_SUCCESS) status = transfer();
    if (status == DOVRA_SUCCESS && hw->nvm.lines_lost) status = DOVRA_FAIL_NVM;
    hw->nvm.lines_lost = false;
    hw->nvm.ops.release(hw);
    return status;
}

void SendSpiCommand(dovra_hw* hw, uint16_t opcode, uint16_t word) {
    if (hw->nvm.address_bits == 8 && word >= kWordsOfEightAddressBits)
        opcode |= SPI_NINTH_ADDRESS_BIT;
    dovra_shift_out_eec_bits(hw, opcode, hw->nvm.opcode_bits);
    dovra_shift_out_eec_bits(hw, word * 2, hw->nvm.address_bits);
}

// Stops at the end of the page, where the part would wrap. Gives the number of words sent.
uint16_t WriteSpiPage(dovra_hw* hw, uint16_t offset, uint16_t count, const uint16_t* words) {
    dovra_standby_nvm(hw);
    dovra_shift_out_eec_bits(hw, SPI_WRITE_ENABLE, hw->nvm.opcode_bits);
    dovra_standby_nvm(hw);
    SendSpiCommand(hw, SPI_WRITE, offset);
    uint16_t sent = 0;
    while (sent < count) {
        dovra_shift_out_eec_bits(hw, SwapBytes(words[sent++]), kWordBits);
        if ((offset + sent) * 2 % hw->nvm.page_size == 0) {
            dovra_standby_nvm(hw);
            break;
        }
    }
    VekDelayMilliseconds(hw->nvm.write_delay_ms);
    return sent;
}

void SendMicrowireCommand(dovra_hw* hw, uint16_t opcode, uint16_t word) {
    dovra_shift_out_eec_bits(hw, opcode, hw->nvm.opcode_bits);
    dovra_shift_out_eec_bits(hw, word, hw->nvm.address_bits);
}

void SendMicrowireSwitch(dovra_hw* hw, uint16_t opcode) {
    dovra_shift_out_eec_bits(hw, opcode, hw->nvm.opcode_bits + 2);
    dovra_shift_out_eec_bits(hw, 0, hw->nvm.address_bits - 2);
}

// False: the part did not finish.
bool WriteMicrowireWord(dovra_hw* hw, uint16_t offset, uint16_t word) {
    dovra_standby_nvm(hw);
    SendMicrowireCommand(hw, MICROWIRE_WRITE, offset);
    dovra_shift_out_eec_bits(hw, word, kWordBits);
    dovra_standby_nvm(hw);
    return VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kMicrowireWriteReads, kMicrowireWritePauseUs,
                   [&] { return hw->nvm.lines_lost || (ReadLines(hw) & DOVRA_EECD_DATA_OUT); });
}

// *value is the register's when it says "done".
dovra_status WaitForWord(dovra_hw* hw, uint32_t reg, uint32_t* value) {
    dovra_status status = DOVRA_SUCCESS;
    const bool over =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kWordRegisterReads, kPollPauseUs, [&] {
            if (dovra_read_nvm_reg(hw, reg, value) == DOVRA_SUCCESS)
                return (*value & DOVRA_EERW_DONE) != 0;
            // All ones is the erased last word of a large part, or a device that has gone.
            uint32_t state = 0;
            status = dovra_read_nvm_reg(hw, DOVRA_STATUS, &state);
            *value = UINT32_MAX;
            return true;
        });
    return over ? status : DOVRA_FAIL_NVM;
}

}  // namespace

void dovra_init_nvm_ops_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_ops& ops = hw->nvm.ops;
    ops.init_nvm_params = dovra_null_ops_generic;
    ops.acquire = dovra_null_ops_generic;
    ops.read = dovra_null_read_nvm;
    ops.release = dovra_null_nvm_generic;
    ops.reload = dovra_reload_nvm_generic;
    ops.update = dovra_null_ops_generic;
    ops.valid_led_default = dovra_null_led_default;
    ops.validate = dovra_null_ops_generic;
    ops.write = dovra_null_write_nvm;
    ops.get_protected_block_size = dovra_get_protected_block_size_generic;
    ops.read_protected_blocks = dovra_read_protected_blocks_generic;
    ops.write_protected_blocks = dovra_write_protected_blocks_generic;
}

dovra_status dovra_null_read_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_write_nvm(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

dovra_status dovra_null_led_default(dovra_hw* hw, uint16_t* word) {
    VekTraceEntry();
    return DOVRA_SUCCESS;
}

void dovra_null_nvm_generic(dovra_hw* hw) { VekTraceEntry(); }

void dovra_raise_eec_clk(dovra_hw* hw, uint32_t* control) {
    VekTraceEntry();
    *control |= DOVRA_EECD_CLOCK;
    DriveLines(hw, *control);
}

void dovra_lower_eec_clk(dovra_hw* hw, uint32_t* control) {
    VekTraceEntry();
    *control &= ~DOVRA_EECD_CLOCK;
    DriveLines(hw, *control);
}

void dovra_shift_out_eec_bits(dovra_hw* hw, uint16_t data, uint16_t count) {
    VekTraceEntry();
    uint32_t control = ReadLines(hw);
    if (hw->nvm.type == dovra_nvm_spi) control |= DOVRA_EECD_DATA_OUT;
    if (hw->nvm.type == dovra_nvm_microwire) control &= ~DOVRA_EECD_DATA_OUT;
    for (uint32_t bit = count; bit-- > 0;) {
        control &= ~DOVRA_EECD_DATA_IN;
        if (data >> bit & 1) control |= DOVRA_EECD_DATA_IN;
        DriveLines(hw, control);
        dovra_raise_eec_clk(hw, &control);
        dovra_lower_eec_clk(hw, &control);
    }
    SetLines(hw, control & ~DOVRA_EECD_DATA_IN);
}

uint16_t dovra_shift_in_eec_bits(dovra_hw* hw, uint16_t count) {
    VekTraceEntry();
    uint32_t control = ReadLines(hw) & ~(DOVRA_EECD_DATA_OUT | DOVRA_EECD_DATA_IN);
    uint16_t data = 0;
    for (uint32_t bit = 0; bit < count; ++bit) {
        dovra_raise_eec_clk(hw, &control);
        control = ReadLines(hw) & ~DOVRA_EECD_DATA_IN;
        data = data << 1 | ((control & DOVRA_EECD_DATA_OUT) != 0);
        dovra_lower_eec_clk(hw, &control);
    }
    return data;
}

// An SPI part is selected by a low line, a Microwire part by a high one.
void dovra_standby_nvm(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = ReadLines(hw);
    if (hw->nvm.type == dovra_nvm_microwire) {
        control &= ~(DOVRA_EECD_SELECT | DOVRA_EECD_CLOCK);
        DriveLines(hw, control);
        dovra_raise_eec_clk(hw, &control);
        control |= DOVRA_EECD_SELECT;
        DriveLines(hw, control);
        dovra_lower_eec_clk(hw, &control);
    } else if (hw->nvm.type == dovra_nvm_spi) {
        DriveLines(hw, control | DOVRA_EECD_SELECT);
        DriveLines(hw, control & ~DOVRA_EECD_SELECT);
    }
}

void dovra_stop_nvm(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = ReadLines(hw);
    if (hw->nvm.type == dovra_nvm_spi) {
        control |= DOVRA_EECD_SELECT;
        dovra_lower_eec_clk(hw, &control);
    } else if (hw->nvm.type == dovra_nvm_microwire) {
        control &= ~(DOVRA_EECD_SELECT | DOVRA_EECD_DATA_IN);
        SetLines(hw, control);
        dovra_raise_eec_clk(hw, &control);
        dovra_lower_eec_clk(hw, &control);
    }
}

dovra_status dovra_ready_nvm_eeprom(dovra_hw* hw) {
    VekTraceEntry();
    uint32_t control = ReadLines(hw);
    if (hw->nvm.type == dovra_nvm_microwire) {
        control &= ~(DOVRA_EECD_DATA_IN | DOVRA_EECD_CLOCK);
        SetLines(hw, control);
        SetLines(hw, control | DOVRA_EECD_SELECT);
    }
    if (hw->nvm.type != dovra_nvm_spi) return DOVRA_SUCCESS;

    SetLines(hw, control & ~(DOVRA_EECD_SELECT | DOVRA_EECD_CLOCK));
    dovra_flush(hw);
    VekDelayMicroseconds(1);
    for (uint32_t read = 0; read < kSpiStatusReads; ++read) {
        dovra_shift_out_eec_bits(hw, SPI_READ_STATUS, hw->nvm.opcode_bits);
        if ((dovra_shift_in_eec_bits(hw, 8) & SPI_STATUS_BUSY) == 0) return DOVRA_SUCCESS;
        VekDelayMicroseconds(kPollPauseUs);
        dovra_standby_nvm(hw);
    }
    return dovra_fail(DOVRA_FAIL_NVM, "SPI NVM Status error");
}

dovra_status dovra_acquire_nvm_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_change_nvm_reg(hw, DOVRA_EECD, 0, DOVRA_EECD_REQUEST);
    const bool over = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kGrantReads, kPollPauseUs, [&] {
        uint32_t control = 0;
        if (status == DOVRA_SUCCESS) status = dovra_read_nvm_reg(hw, DOVRA_EECD, &control);
        return status != DOVRA_SUCCESS || (control & DOVRA_EECD_GRANT);
    });
    if (over && status == DOVRA_SUCCESS) return DOVRA_SUCCESS;
    dovra_give_back(hw, DOVRA_EECD, DOVRA_EECD_REQUEST);
    return dovra_fail(DOVRA_FAIL_NVM, "Could not acquire NVM grant");
}

void dovra_release_nvm_generic(dovra_hw* hw) {
    VekTraceEntry();
    dovra_stop_nvm(hw);
    hw->nvm.lines_lost = false;
    dovra_give_back(hw, DOVRA_EECD, DOVRA_EECD_REQUEST);
}

dovra_status dovra_read_nvm_spi(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    const dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    if (status != DOVRA_SUCCESS) return status;
    return WithEeprom(hw, [&] {
        dovra_standby_nvm(hw);
        SendSpiCommand(hw, SPI_READ, offset);
        for (uint16_t i = 0; i < count; ++i)
            words[i] = SwapBytes(dovra_shift_in_eec_bits(hw, kWordBits));
        return DOVRA_SUCCESS;
    });
}

dovra_status dovra_read_nvm_microwire(dovra_hw* hw, uint16_t offset, uint16_t count,
                                      uint16_t* words) {
    VekTraceEntry();
    const dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    if (status != DOVRA_SUCCESS) return status;
    return WithEeprom(hw, [&] {
        for (uint16_t i = 0; i < count; ++i) {
            SendMicrowireCommand(hw, MICROWIRE_READ, offset + i);
            words[i] = dovra_shift_in_eec_bits(hw, kWordBits);
            dovra_standby_nvm(hw);
        }
        return DOVRA_SUCCESS;
    });
}

dovra_status dovra_read_nvm_eerd(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    if (status != DOVRA_SUCCESS) return status;
    for (uint32_t i = 0; i < count; ++i) {
        status = dovra_write_nvm_reg(hw, DOVRA_EERD,
                                     (offset + i) << DOVRA_EERW_ADDRESS_SHIFT | DOVRA_EERW_START);
        uint32_t value = 0;
        if (status == DOVRA_SUCCESS) status = WaitForWord(hw, DOVRA_EERD, &value);
        if (status != DOVRA_SUCCESS) break;
        words[i] = GetBits(value, DOVRA_EERW_DATA);
    }
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: NVM read error: %d\n", __func__,
                           status);
}

dovra_status dovra_poll_eerd_eewr_done(dovra_hw* hw, dovra_nvm_poll which) {
    VekTraceEntry();
    uint32_t value = 0;
    return WaitForWord(hw, which == DOVRA_NVM_POLL_READ ? DOVRA_EERD : DOVRA_EEWR, &value);
}

dovra_status dovra_write_nvm_spi(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    for (uint16_t done = 0; status == DOVRA_SUCCESS && done < count;) {
        status = WithEeprom(hw, [&] {
            done += WriteSpiPage(hw, offset + done, count - done, words + done);
            return DOVRA_SUCCESS;
        });
    }
    return status;
}

dovra_status dovra_write_nvm_microwire(dovra_hw* hw, uint16_t offset, uint16_t count,
                                       uint16_t* words) {
    VekTraceEntry();
    const dovra_status status = dovra_check_nvm_bounds(hw, offset, count);
    if (status != DOVRA_SUCCESS) return status;
    return WithEeprom(hw, [&, function = __func__] {
        SendMicrowireSwitch(hw, MICROWIRE_WRITE_ENABLE);
        for (uint16_t i = 0; i < count; ++i) {
            if (!WriteMicrowireWord(hw, offset + i, words[i])) {
                return dovra_fail(DOVRA_FAIL_NVM, "NVM Write did not complete", function);
            }
        }
        dovra_standby_nvm(hw);
        SendMicrowireSwitch(hw, MICROWIRE_WRITE_DISABLE);
        return DOVRA_SUCCESS;
    });
}

dovra_status dovra_check_nvm_bounds(const dovra_hw* hw, uint16_t offset, uint16_t count,
                                    const char* function) {
    if (offset < hw->nvm.word_size && count != 0 && count <= hw->nvm.word_size - offset)
        return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_NVM, "nvm parameter(s) out of bounds", function);
}

dovra_status dovra_read_nvm_word(dovra_hw* hw, uint64_t offset, uint16_t* word) {
    return offset <= UINT16_MAX ? dovra_read_nvm(hw, offset, 1, word) : DOVRA_FAIL_NVM;
}
