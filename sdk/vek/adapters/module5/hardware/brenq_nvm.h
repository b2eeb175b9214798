// The shadow RAM as 16-bit words: the firmware's lock, reads, writes and the software checksum.
// The first generation reads through a control register and needs no lock for it; the second reads
// by command. Writes always go by command, under the write lock.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_nvm_commands.h"
#include "vek/status.h"

constexpr uint8_t BRENQ_NVM_MODULE_SHADOW_RAM = 0;
constexpr uint32_t BRENQ_NVM_SECTOR_WORDS = 2048;

// Words of the shadow RAM.
constexpr uint16_t BRENQ_NVM_WORD_PBA_FLAG = 0x15;
constexpr uint16_t BRENQ_NVM_WORD_PBA_POINTER = 0x16;
constexpr uint16_t BRENQ_NVM_WORD_OEM_POINTER = 0x17;
constexpr uint16_t BRENQ_NVM_WORD_VERSION = 0x18;
constexpr uint16_t BRENQ_NVM_WORD_MAP_VERSION = 0x29;
constexpr uint16_t BRENQ_NVM_WORD_TRACK_ID_LOW = 0x2D;
constexpr uint16_t BRENQ_NVM_WORD_TRACK_ID_HIGH = 0x2E;
constexpr uint16_t BRENQ_NVM_WORD_FIRST_UNSUMMED_POINTER = 0x2F;
constexpr uint16_t BRENQ_NVM_WORD_SECOND_UNSUMMED_POINTER = 0x3E;
constexpr uint16_t BRENQ_NVM_WORD_CHECKSUM = 0x3F;

// The checksum word makes the sum of the shadow RAM, without two blocks, come out as the total.
constexpr uint16_t BRENQ_NVM_CHECKSUM_TOTAL = 0xBABA;
constexpr uint32_t BRENQ_NVM_UNSUMMED_WORDS = 512;

// Whether a word is added up, given the values of the two pointers to unsummed blocks.
constexpr bool brenq_nvm_word_is_summed(uint32_t word, uint32_t first_block,
                                        uint32_t second_block) {
    const auto lies_in = [word](uint32_t block) {
        return word >= block && word - block < BRENQ_NVM_UNSUMMED_WORDS;
    };
    return word != BRENQ_NVM_WORD_CHECKSUM && !lies_in(first_block) && !lies_in(second_block);
}

// Fills size and mode of hw->nvm; BRENQ_BLANK_NVM when there is no valid image, BRENQ_FAILED when
// the registers cannot be read.
brenq_status brenq_init_nvm(brenq_hw* hw);

// Waits up to 18 s for another owner. In blank mode neither does anything.
brenq_status brenq_acquire_nvm(brenq_hw* hw, brenq_access access);
void brenq_release_nvm(brenq_hw* hw);
// For the owner of a write lock, before every step of long work: gives it back and takes it again
// when little time is left, or none. When that had to wait (*waited), the other owner may have
// changed what the work has written.
brenq_status brenq_keep_nvm(brenq_hw* hw, bool* waited);

// *count goes in as the words wanted and comes back as the words read.
// Where reads go by command, these two take the lock and release it, also one the caller held.
brenq_status brenq_read_nvm_word(brenq_hw* hw, uint16_t word, uint16_t* value);
brenq_status brenq_read_nvm_buffer(brenq_hw* hw, uint16_t word, uint16_t* count, uint16_t* values);
// For a caller who holds the lock.
brenq_status brenq_read_nvm_word_held(brenq_hw* hw, uint16_t word, uint16_t* value);
brenq_status brenq_read_nvm_buffer_held(brenq_hw* hw, uint16_t word, uint16_t* count,
                                        uint16_t* values);

// Whether the control register shows "done" within so many reads; *control is the last of them.
bool brenq_await_shadow_ram(brenq_hw* hw, uint32_t polls, uint32_t pause_us, uint32_t* control);

// The two routes by themselves.
brenq_status brenq_poll_sr_srctl_done_bit(brenq_hw* hw);
brenq_status brenq_read_nvm_word_srctl(brenq_hw* hw, uint16_t word, uint16_t* value);
brenq_status brenq_read_nvm_buffer_srctl(brenq_hw* hw, uint16_t word, uint16_t* count,
                                         uint16_t* values);
brenq_status brenq_read_nvm_word_aq(brenq_hw* hw, uint16_t word, uint16_t* value);
brenq_status brenq_read_nvm_buffer_aq(brenq_hw* hw, uint16_t word, uint16_t* count,
                                      uint16_t* values);

// One command. BRENQ_FAILED unless the words lie in one sector and within the shadow RAM's size.
brenq_status brenq_read_nvm_aq(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                               void* data, bool last_command);
brenq_status brenq_write_nvm_aq(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                                const void* data, bool last_command);
// Without the last-command flag: the flash has the words only after a checksum update.
brenq_status __brenq_write_nvm_word(brenq_hw* hw, uint32_t word, const uint16_t* value);
brenq_status __brenq_write_nvm_buffer(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                                      const void* data);

// The caller holds the lock. A word that cannot be read gives BRENQ_BAD_CHECKSUM, and no checksum.
brenq_status brenq_calc_nvm_checksum(brenq_hw* hw, uint16_t* checksum);
// Writes the checksum word as the last command; wait for its completion afterwards.
brenq_status brenq_update_nvm_checksum(brenq_hw* hw);
// *checksum (may be null) receives the calculated value, also when the stored one differs.
// Where reads go by command, the caller's lock is gone afterwards.
brenq_status brenq_validate_nvm_checksum(brenq_hw* hw, uint16_t* checksum);

// Waits up to 80 s (200 s on an FPGA) for the event of the update with these arguments, in bytes,
// and drops all other events. Fails too when the event says that the update failed.
// `caller` is the name under which errors of the queue are traced.
bool brenq_nvm_update_succeeds(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                               const char* caller);

// The board's part number as a terminated text; `size` counts the terminator.
brenq_status brenq_read_pba_string(brenq_hw* hw, char* text, uint32_t size);
// For a caller who holds the lock, and keeps it.
brenq_status brenq_read_pba_string_held(brenq_hw* hw, char* text, uint32_t size);
