#include "module0/hardware/qxv8lan/dovra_qxv8lan_flash.h"

#include <algorithm>

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t FLASH_STATUS = 0x04;
constexpr uint16_t FLASH_STATUS_DESCRIPTOR_VALID = 0x4000;
constexpr uint16_t FLASH_STATUS_BUSY = 0x0020;
constexpr BIT_FIELD FLASH_STATUS_ERASE_SIZE = Bits(4, 3);
constexpr uint16_t FLASH_STATUS_ACCESS_ERROR = 0x0004;  // a written 1 clears these three
constexpr uint16_t FLASH_STATUS_ERROR = 0x0002;
constexpr uint16_t FLASH_STATUS_DONE = 0x0001;
constexpr BIT_FIELD FLASH_STATUS_CONTROL = Bits(31, 16);  // the RQK has both in one register

constexpr uint32_t FLASH_CONTROL = 0x06;
constexpr BIT_FIELD FLASH_CONTROL_LAST_BYTE = Bits(9, 8);
constexpr BIT_FIELD FLASH_CONTROL_KIND = Bits(2, 1);
constexpr uint16_t FLASH_CONTROL_GO = 0x0001;
constexpr uint32_t CYCLE_READ = 0;
constexpr uint32_t CYCLE_WRITE = 2;
constexpr uint32_t CYCLE_ERASE = 3;

constexpr uint32_t FLASH_ADDRESS = 0x08;
constexpr uint32_t FLASH_ADDRESS_MASK = 0xFF'FFFF;
constexpr uint32_t FLASH_DATA = 0x10;

constexpr uint32_t kSectorBytes[] = {256, 4096, 8192, 65536};  // by FLASH_STATUS_ERASE_SIZE

constexpr uint32_t kPolls = 10'000'000;
constexpr uint32_t kPollPauseUs = 1;
constexpr uint32_t kBeforeAttemptUs = 1;
constexpr uint32_t kAttempts = 11;
constexpr uint32_t kEraseRepeats = 9;  // for the whole bank
constexpr uint32_t kWriteRepeats = 100;
constexpr uint32_t kBeforeRepeatUs = 100;

bool IsRqk(const dovra_hw* hw) { return hw->mac.type == dovra_zwb_rqk; }

// An offset that does not fit is cut to one that no cycle accepts.
uint32_t BytesOf(uint32_t words) { return 2 * std::min(words, UINT32_MAX / 2); }

dovra_status Write32(dovra_hw* hw, uint32_t reg, uint32_t value) {
    return dovra_write_flash_reg32(hw->back, hw->flash_address, reg, value);
}

uint16_t ReadStatus(dovra_hw* hw) {
    return dovra_read_flash_reg16(hw->back, hw->flash_address, FLASH_STATUS);
}

dovra_status WriteStatus(dovra_hw* hw, uint16_t status) {
    if (IsRqk(hw)) return Write32(hw, FLASH_STATUS, status);
    return dovra_write_flash_reg16(hw->back, hw->flash_address, FLASH_STATUS, status);
}

// `wide`: as the upper half of the status register.
template <typename Change>
dovra_status ChangeControl(dovra_hw* hw, bool wide, Change change) {
    if (wide) {
        const uint32_t both = dovra_read_flash_reg32(hw->back, hw->flash_address, FLASH_STATUS);
        const auto control = static_cast<uint16_t>(GetBits(both, FLASH_STATUS_CONTROL));
        return Write32(hw, FLASH_STATUS, PutBits(0u, FLASH_STATUS_CONTROL, change(control)));
    }
    const uint16_t control = dovra_read_flash_reg16(hw->back, hw->flash_address, FLASH_CONTROL);
    return dovra_write_flash_reg16(hw->back, hw->flash_address, FLASH_CONTROL, change(control));
}

// The last cycle's place would be read, programmed or erased in place of this one, so an address
// that does not read back is written once more.
dovra_status SetAddress(dovra_hw* hw, uint32_t address) {
    const dovra_status status = Write32(hw, FLASH_ADDRESS, address);
    const auto found = dovra_read_flash_reg32(hw->back, hw->flash_address, FLASH_ADDRESS);
    return status != DOVRA_SUCCESS || found == address ? status
                                                       : Write32(hw, FLASH_ADDRESS, address);
}

// `set_up` puts kind and size into the control once more: after a lost write those of the last
// cycle would still be there, and a read behind an erase would erase.
template <typename SetUp>
dovra_status RunCycle(dovra_hw* hw, uint32_t timeout, SetUp set_up) {
    VekTraceEntry(VEK_TRACE_ENTRY, "dovra_flash_cycle_qxv8lan");
    if (hw->flash_address == nullptr) return DOVRA_FAIL_NVM;
    const dovra_status started = ChangeControl(hw, IsRqk(hw), [&](uint16_t control) -> uint16_t {
        return set_up(control) | FLASH_CONTROL_GO;
    });
    if (started != DOVRA_SUCCESS) return started;
    uint16_t status = 0;
    const bool done =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, uint64_t{timeout} + 1, kPollPauseUs, [&] {
            status = ReadStatus(hw);
            return status & FLASH_STATUS_DONE;
        });
    return done && (status & FLASH_STATUS_ERROR) == 0 ? DOVRA_SUCCESS : DOVRA_FAIL_NVM;
}

// After a failed cycle: one that has ended may be repeated, one that hangs may not.
bool HasCycleEnded(dovra_hw* hw) {
    return ReadStatus(hw) & (FLASH_STATUS_ERROR | FLASH_STATUS_DONE);
}

struct TRANSFER {
    uint32_t Kind;
    uint32_t Offset;
    uint32_t Size;
    bool WideControl;
};

dovra_status Transfer(dovra_hw* hw, const TRANSFER& transfer, uint32_t* data,
                      const char* function = __builtin_FUNCTION()) {
    const auto set_up = [&](uint16_t control) {
        control = PutBits(control, FLASH_CONTROL_LAST_BYTE, transfer.Size - 1);
        return PutBits(control, FLASH_CONTROL_KIND, transfer.Kind);
    };
    for (uint32_t attempt = 0; attempt < kAttempts; ++attempt) {
        VekDelayMicroseconds(kBeforeAttemptUs);
        dovra_status status = dovra_flash_cycle_init_qxv8lan(hw);
        if (status != DOVRA_SUCCESS) return status;
        status = ChangeControl(hw, transfer.WideControl, set_up);
        if (status == DOVRA_SUCCESS) {
            status =
                SetAddress(hw, (transfer.Offset & FLASH_ADDRESS_MASK) + hw->nvm.flash_base_addr);
        }
        if (status == DOVRA_SUCCESS && transfer.Kind == CYCLE_WRITE) {
            status = Write32(hw, FLASH_DATA, *data);
        }
        if (status != DOVRA_SUCCESS) continue;

        if (RunCycle(hw, kPolls, set_up) == DOVRA_SUCCESS) {
            if (transfer.Kind == CYCLE_READ) {
                *data = dovra_read_flash_reg32(hw->back, hw->flash_address, FLASH_DATA);
            }
            return DOVRA_SUCCESS;
        }
        if (!HasCycleEnded(hw)) {
            return dovra_fail(DOVRA_FAIL_NVM, "Timeout error - flash cycle did not complete.",
                              function);
        }
    }
    return DOVRA_FAIL_NVM;
}

template <typename Write>
dovra_status WriteWithRepeats(uint32_t offset, uint32_t data, int digits, Write write,
                              const char* function = __builtin_FUNCTION()) {
    dovra_status status = write();
    for (uint32_t repeat = 0; repeat < kWriteRepeats && status != DOVRA_SUCCESS; ++repeat) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Retrying Byte %.*X at offset %u\n", function,
                      digits, data, offset);
        VekDelayMicroseconds(kBeforeRepeatUs);
        status = write();
    }
    return status;
}

uint32_t BankBytes(const dovra_hw* hw) { return 2 * hw->nvm.flash_bank_size; }

uint32_t BankAddress(const dovra_hw* hw, uint32_t bank) {
    return hw->nvm.flash_base_addr + (bank != 0 ? BankBytes(hw) : 0);
}

uint32_t ReadSectorBytes(dovra_hw* hw) {
    return kSectorBytes[GetBits(ReadStatus(hw), FLASH_STATUS_ERASE_SIZE)];
}

dovra_status EraseSector(dovra_hw* hw, uint32_t address, uint32_t* repeats_left) {
    const auto set_up = [](uint16_t control) {
        return PutBits(control, FLASH_CONTROL_KIND, CYCLE_ERASE);
    };
    for (;; --*repeats_left) {
        dovra_status status = dovra_flash_cycle_init_qxv8lan(hw);
        if (status != DOVRA_SUCCESS) return status;
        status = ChangeControl(hw, IsRqk(hw), set_up);
        if (status == DOVRA_SUCCESS) status = SetAddress(hw, address);
        if (status != DOVRA_SUCCESS) return status;
        status = RunCycle(hw, kPolls, set_up);
        if (status == DOVRA_SUCCESS || !HasCycleEnded(hw) || *repeats_left == 0) return status;
    }
}

}  // namespace

dovra_status dovra_flash_cycle_init_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    if (hw->flash_address == nullptr) return DOVRA_FAIL_NVM;
    uint16_t status = ReadStatus(hw);
    if ((status & FLASH_STATUS_DESCRIPTOR_VALID) == 0) {
        return dovra_fail(DOVRA_FAIL_NVM, "Flash descriptor invalid.  SW Sequencing must be used.");
    }
    status |= FLASH_STATUS_ERROR | FLASH_STATUS_ACCESS_ERROR;
    const dovra_status cleared = WriteStatus(hw, status);
    if (cleared != DOVRA_SUCCESS) return cleared;

    const auto is_idle = [&] {
        status = ReadStatus(hw);
        return (status & FLASH_STATUS_BUSY) == 0;
    };
    if ((status & FLASH_STATUS_BUSY) &&
        !VekPoll(POLL_ORDER::READ_THEN_PAUSE, kPolls, kPollPauseUs, is_idle)) {
        return dovra_fail(DOVRA_FAIL_NVM, "Flash controller busy, cannot get access");
    }
    return WriteStatus(hw, status | FLASH_STATUS_DONE);
}

dovra_status dovra_flash_cycle_qxv8lan(dovra_hw* hw, uint32_t timeout) {
    return RunCycle(hw, timeout, [](uint16_t control) { return control; });
}

dovra_status dovra_read_flash_data_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t size,
                                           uint16_t* data) {
    VekTraceEntry();
    if (size < 1 || size > 2 || offset > FLASH_ADDRESS_MASK) return DOVRA_FAIL_NVM;
    uint32_t value = 0;
    const dovra_status status =
        Transfer(hw, {CYCLE_READ, offset, size, /*WideControl=*/false}, &value);
    if (status != DOVRA_SUCCESS) return status;
    *data = size == 1 ? static_cast<uint8_t>(value) : static_cast<uint16_t>(value);
    return DOVRA_SUCCESS;
}

dovra_status dovra_read_flash_data32_qxv8lan(dovra_hw* hw, uint32_t offset, uint32_t* data) {
    VekTraceEntry();
    if (!IsRqk(hw) || offset > FLASH_ADDRESS_MASK) return DOVRA_FAIL_NVM;
    return Transfer(hw, {CYCLE_READ, offset, 4, /*WideControl=*/true}, data);
}

dovra_status dovra_read_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t* data) {
    if (IsRqk(hw)) return DOVRA_FAIL_NVM;
    uint16_t value = 0;
    const dovra_status status = dovra_read_flash_data_qxv8lan(hw, offset, 1, &value);
    if (status == DOVRA_SUCCESS) *data = static_cast<uint8_t>(value);
    return status;
}

dovra_status dovra_read_flash_word_qxv8lan(dovra_hw* hw, uint32_t word, uint16_t* data) {
    VekTraceEntry();
    if (data == nullptr) return DOVRA_FAIL_NVM;
    return dovra_read_flash_data_qxv8lan(hw, BytesOf(word), 2, data);
}

dovra_status dovra_read_flash_dword_qxv8lan(dovra_hw* hw, uint32_t word, uint32_t* data) {
    VekTraceEntry();
    if (data == nullptr) return DOVRA_FAIL_NVM;
    return dovra_read_flash_data32_qxv8lan(hw, BytesOf(word), data);
}

dovra_status dovra_write_flash_data_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t size,
                                            uint16_t data) {
    VekTraceEntry();
    const bool size_fits = IsRqk(hw) ? size == 4 : size == 1 || size == 2;
    if (!size_fits || offset > FLASH_ADDRESS_MASK) return DOVRA_FAIL_NVM;
    uint32_t value = size == 1 ? static_cast<uint8_t>(data) : data;
    return Transfer(hw, {CYCLE_WRITE, offset, size, IsRqk(hw)}, &value);
}

dovra_status dovra_write_flash_data32_qxv8lan(dovra_hw* hw, uint32_t offset, uint32_t data) {
    VekTraceEntry();
    if (IsRqk(hw) && offset > FLASH_ADDRESS_MASK) return DOVRA_FAIL_NVM;
    return Transfer(hw, {CYCLE_WRITE, offset, 4, IsRqk(hw)}, &data);
}

dovra_status dovra_write_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t data) {
    VekTraceEntry();
    return dovra_write_flash_data_qxv8lan(hw, offset, 1, data);
}

dovra_status dovra_write_flash_word_qxv8lan(dovra_hw* hw, uint32_t word, uint16_t data) {
    VekTraceEntry();
    return dovra_write_flash_data_qxv8lan(hw, BytesOf(word), 2, data);
}

dovra_status dovra_retry_write_flash_byte_qxv8lan(dovra_hw* hw, uint32_t offset, uint8_t data) {
    VekTraceEntry();
    return WriteWithRepeats(offset, data, 2,
                            [&] { return dovra_write_flash_byte_qxv8lan(hw, offset, data); });
}

dovra_status dovra_retry_write_flash_dword_qxv8lan(dovra_hw* hw, uint32_t word, uint32_t data) {
    VekTraceEntry();
    const uint32_t offset = BytesOf(word);
    return WriteWithRepeats(offset, data, 8,
                            [&] { return dovra_write_flash_data32_qxv8lan(hw, offset, data); });
}

dovra_status dovra_erase_flash_bank_qxv8lan(dovra_hw* hw, uint32_t bank) {
    VekTraceEntry();
    if (hw->flash_address == nullptr) return DOVRA_FAIL_NVM;
    // One of the larger sectors holds a whole image.
    const uint32_t sector_bytes = ReadSectorBytes(hw);
    const uint32_t sectors = sector_bytes == kSectorBytes[0] ? BankBytes(hw) / sector_bytes : 1;
    uint32_t repeats_left = kEraseRepeats;
    for (uint32_t sector = 0; sector < sectors; ++sector) {
        const dovra_status status =
            EraseSector(hw, BankAddress(hw, bank) + sector * sector_bytes, &repeats_left);
        if (status != DOVRA_SUCCESS) return status;
    }
    return DOVRA_SUCCESS;
}

bool dovra_can_erase_flash_bank_alone(dovra_hw* hw, uint32_t bank) {
    if (hw->flash_address == nullptr) return false;
    const uint32_t sector_bytes = ReadSectorBytes(hw);
    return sector_bytes <= BankBytes(hw) && BankAddress(hw, bank) % sector_bytes == 0;
}
