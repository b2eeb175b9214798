#include "module5/hardware/brenq_nvm.h"

#include <algorithm>

#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "registers/confirmed_read.h"
#include "storage/nvm_lock.h"
#include "vek/os.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t kSmallestShadowRamWords = 512;
constexpr uint32_t kDonePolls = 100'000;
constexpr uint32_t kDonePauseUs = 5;
constexpr uint32_t kMostRequests = 3;

constexpr uint32_t kCompletionLimitMs = 80'000;
constexpr uint32_t kSimulatedCompletionLimitMs = 200'000;
constexpr uint32_t kEventPauseMs = 2;
constexpr uint32_t kNoEventPauseMs = 100;

constexpr uint16_t kPbaBlockPresent = 0xFAFA;
constexpr uint16_t kErasedWord = 0xFFFF;

bool reads_by_command(const brenq_hw* hw) {
    return (hw->flags & BRENQ_FLAG_NVM_READ_BY_COMMAND) != 0;
}

// ---- The lock

FAMILY_STATUS request_lock(void* hw, uint32_t access, uint64_t* milliseconds) {
    return FAMILY_STATUS{brenq_aq_request_resource(static_cast<brenq_hw*>(hw), BRENQ_RESOURCE_NVM,
                                                   static_cast<brenq_access>(access), 0,
                                                   milliseconds)};
}

// Neither a timeout nor a lost reading of the queue is an answer.
bool release_lock(void* hw) {
    const brenq_status status =
        brenq_aq_release_resource(static_cast<brenq_hw*>(hw), BRENQ_RESOURCE_NVM, 0);
    return status != BRENQ_AQ_TIMEOUT && status != BRENQ_QUEUE_UNUSABLE;
}

NVM_LOCK lock_of(brenq_hw* hw) {
    return NVM_LOCK(hw, request_lock, release_lock, hw->adapter, BRENQ_MICROSECOND_TIMER,
                    &hw->aq.last_send_retval, hw->aq.send_timeout + 1, &hw->nvm.semaphore_deadline);
}

// ---- The control register

brenq_status wait_for_done(brenq_hw* hw, uint32_t* control) {
    VekTraceEntry(VEK_TRACE_ENTRY, "brenq_poll_sr_srctl_done_bit");
    if (brenq_await_shadow_ram(hw, kDonePolls, kDonePauseUs, control)) return BRENQ_SUCCESS;
    brenq_trace("Done bit in GLNVM_SRCTL not set");
    return BRENQ_POLL_TIMEOUT;
}

// A wrong word here would end up in the checksum, so a lost access must not pass for a value.
bool fetch_word(brenq_hw* hw, uint16_t word, uint16_t* value) {
    if (brenq_poll_sr_srctl_done_bit(hw) != BRENQ_SUCCESS) return false;
    const uint32_t request = PutBits(PutBits(0u, GLNVM_SRCTL_WORD, word), GLNVM_SRCTL_START, 1);
    // After a lost request the register is still done with an earlier word, so it is made again.
    // A register that does not keep the word's number gets all requests, and is believed.
    uint32_t answered = UINT32_MAX;
    for (uint32_t made = 0; made < kMostRequests && answered != word; ++made) {
        brenq_write_register(hw, GLNVM_SRCTL, request);
        uint32_t control = 0;
        if (wait_for_done(hw, &control) != BRENQ_SUCCESS) return false;
        answered = GetBits(control, GLNVM_SRCTL_WORD);
    }

    uint32_t data = 0;  // an erased word may read all ones
    if (_VekReadConfirmedMacRegister32(hw->adapter, BRENQ_SHADOW_RAM_DATA, &data) != VEK_SUCCESS) {
        return false;
    }
    *value = GetBits(data, BRENQ_SHADOW_RAM_DATA_READ);
    return true;
}

// ---- Transfers by command

enum class transfer_fault { NONE, BEYOND_THE_END, TOO_LONG, ACROSS_SECTORS };

transfer_fault check_transfer(const brenq_hw* hw, uint32_t word, uint16_t count) {
    if (uint64_t{word} + count > hw->nvm.shadow_ram_words) return transfer_fault::BEYOND_THE_END;
    if (count > BRENQ_NVM_SECTOR_WORDS) return transfer_fault::TOO_LONG;
    const uint32_t last = word + count - 1;
    if (last / BRENQ_NVM_SECTOR_WORDS != word / BRENQ_NVM_SECTOR_WORDS) {
        return transfer_fault::ACROSS_SECTORS;
    }
    return transfer_fault::NONE;
}

// ---- The checksum

brenq_status sum_shadow_ram(brenq_hw* hw, uint16_t* sector, uint16_t* sum) {
    uint16_t first_block = 0;
    uint16_t second_block = 0;
    brenq_status status =
        brenq_read_nvm_word_held(hw, BRENQ_NVM_WORD_FIRST_UNSUMMED_POINTER, &first_block);
    if (status != BRENQ_SUCCESS) return status;
    status = brenq_read_nvm_word_held(hw, BRENQ_NVM_WORD_SECOND_UNSUMMED_POINTER, &second_block);
    if (status != BRENQ_SUCCESS) return status;

    for (uint32_t first = 0; first < hw->nvm.shadow_ram_words; first += BRENQ_NVM_SECTOR_WORDS) {
        uint16_t count = BRENQ_NVM_SECTOR_WORDS;
        status = brenq_read_nvm_buffer_held(hw, first, &count, sector);
        if (status != BRENQ_SUCCESS) return status;
        for (uint32_t i = 0; i < count; ++i) {
            if (brenq_nvm_word_is_summed(first + i, first_block, second_block)) *sum += sector[i];
        }
    }
    return BRENQ_SUCCESS;
}

// ---- Completion events

struct nvm_update {
    uint8_t module;
    uint32_t offset;
    uint16_t length;
};

bool completes(const brenq_aq_desc& event, const nvm_update& update) {
    return event.opcode == BRENQ_AQ_UPDATE_NVM &&
           brenq_aq_get(event, BRENQ_AQ_NVM_MODULE) == update.module &&
           brenq_aq_get(event, BRENQ_AQ_NVM_OFFSET) == update.offset &&
           brenq_aq_get(event, BRENQ_AQ_NVM_LENGTH) == update.length;
}

bool update_succeeds(brenq_hw* hw, const nvm_update& update, const char* caller) {
    const uint32_t limit = hw->simulated_link ? kSimulatedCompletionLimitMs : kCompletionLimitMs;
    // Events that wait when the time is up are still looked at, but no more than the ring holds.
    const uint32_t last_limit = limit + kNoEventPauseMs + hw->aq.receive.count * kEventPauseMs;
    uint16_t pending = 0;
    for (uint32_t elapsed = 0; elapsed < (pending != 0 ? last_limit : limit);) {
        VekDelayMilliseconds(kEventPauseMs);
        brenq_arq_event event{};
        pending = 0;
        const brenq_status status = brenq_arq_receive_element(hw, &event, &pending);
        if (status != BRENQ_SUCCESS && status != BRENQ_AQ_NO_EVENT) {
            VekDebugPrint(VEK_TRACE_EEPROM | VEK_TRACE_FLASH, "%s - SC error %d on AQ (0x%X) \n",
                          caller, status, hw->aq.last_receive_retval);
        }
        if (completes(event.desc, update)) {
            return status == BRENQ_SUCCESS && brenq_aq_result(event.desc) == 0;
        }

        const bool got_event = status == BRENQ_SUCCESS || status == BRENQ_AQ_FAILED;
        if (!got_event) VekDelayMilliseconds(kNoEventPauseMs);
        elapsed += got_event ? kEventPauseMs : kNoEventPauseMs;
    }
    return false;
}

// ---- The part number

using word_reader = brenq_status (*)(brenq_hw* hw, uint16_t word, uint16_t* value);

constexpr char kPbaReader[] = "brenq_read_pba_string";

brenq_status find_pba_text(brenq_hw* hw, word_reader read_word, uint16_t* first, uint16_t* count) {
    uint16_t flag = 0;
    brenq_status status = read_word(hw, BRENQ_NVM_WORD_PBA_FLAG, &flag);
    if (status != BRENQ_SUCCESS || flag != kPbaBlockPresent) {
        brenq_trace("%s: Failed to read PBA flags or flag is invalid.\n", kPbaReader);
        return status != BRENQ_SUCCESS ? status : BRENQ_FAILED;
    }
    uint16_t block = 0;
    status = read_word(hw, BRENQ_NVM_WORD_PBA_POINTER, &block);
    if (status != BRENQ_SUCCESS) {
        brenq_trace("%s: Failed to read PBA Block pointer.\n", kPbaReader);
        return status;
    }
    uint16_t length = 0;  // it counts its own word
    status = read_word(hw, block, &length);
    if (status != BRENQ_SUCCESS || length == 0 || length == kErasedWord) {
        brenq_trace("%s: Failed to read PBA Block size.\n", kPbaReader);
        return status != BRENQ_SUCCESS ? status : BRENQ_FAILED;
    }
    *first = block + 1;
    *count = length - 1;
    return BRENQ_SUCCESS;
}

brenq_status read_pba_text(brenq_hw* hw, word_reader read_word, char* text, uint32_t size) {
    uint16_t first = 0;
    uint16_t count = 0;
    brenq_status status = find_pba_text(hw, read_word, &first, &count);
    if (status != BRENQ_SUCCESS) return status;
    if (text == nullptr || size < 2u * count + 1) {
        brenq_trace("%s: Buffer to small for PBA data.\n", kPbaReader);
        return BRENQ_BAD_PARAMETER;
    }
    for (uint16_t i = 0; i < count; ++i) {
        uint16_t pair = 0;
        status = read_word(hw, first + i, &pair);
        if (status != BRENQ_SUCCESS) {
            brenq_trace("%s: Failed to read PBA Block word %d.\n", kPbaReader, i);
            break;
        }
        *text++ = static_cast<char>(pair >> 8);
        *text++ = static_cast<char>(pair);
    }
    *text = '\0';
    return status;
}

}  // namespace

brenq_status brenq_init_nvm(brenq_hw* hw) {
    VekTraceEntry();
    uint32_t geometry = 0;
    uint32_t control = 0;
    if (brenq_read_confirmed(hw, BRENQ_NVM_STATUS, &geometry) != BRENQ_SUCCESS ||
        brenq_read_confirmed(hw, BRENQ_FLASH_CONTROL, &control) != BRENQ_SUCCESS) {
        return BRENQ_FAILED;
    }
    // The largest size comes out as 0, with which no word can be read.
    hw->nvm.shadow_ram_words =
        static_cast<uint16_t>(kSmallestShadowRamWords << GetBits(geometry, BRENQ_NVM_STATUS_SIZE));
    hw->nvm.blank = GetBits(control, BRENQ_FLASH_CONTROL_VALID_NVM) == 0;
    if (hw->nvm.blank) {
        brenq_trace("NVM init error: unsupported blank mode.\n");
        return BRENQ_BLANK_NVM;
    }
    hw->nvm.semaphore_timeout = NVM_LOCK_PATIENCE_MS;
    return BRENQ_SUCCESS;
}

brenq_status brenq_acquire_nvm(brenq_hw* hw, brenq_access access) {
    VekTraceEntry();
    return hw->nvm.blank ? BRENQ_SUCCESS : brenq_status{_VekAcquireNvmLock(lock_of(hw), access)};
}

brenq_status brenq_keep_nvm(brenq_hw* hw, bool* waited) {
    return hw->nvm.blank ? BRENQ_SUCCESS
                         : brenq_status{_VekKeepNvmLock(lock_of(hw), BRENQ_ACCESS_WRITE, waited)};
}

void brenq_release_nvm(brenq_hw* hw) {
    VekTraceEntry();
    if (!hw->nvm.blank) _VekReleaseNvmLock(lock_of(hw));
}

brenq_status brenq_read_nvm_word(brenq_hw* hw, uint16_t word, uint16_t* value) {
    uint16_t count = 1;
    return brenq_read_nvm_buffer(hw, word, &count, value);
}

brenq_status brenq_read_nvm_word_held(brenq_hw* hw, uint16_t word, uint16_t* value) {
    return reads_by_command(hw) ? brenq_read_nvm_word_aq(hw, word, value)
                                : brenq_read_nvm_word_srctl(hw, word, value);
}

brenq_status brenq_read_nvm_buffer(brenq_hw* hw, uint16_t word, uint16_t* count, uint16_t* values) {
    if (!reads_by_command(hw)) return brenq_read_nvm_buffer_srctl(hw, word, count, values);
    brenq_status status = brenq_acquire_nvm(hw, BRENQ_ACCESS_READ);
    if (status != BRENQ_SUCCESS) {
        *count = 0;
        return status;
    }
    status = brenq_read_nvm_buffer_aq(hw, word, count, values);
    brenq_release_nvm(hw);
    return status;
}

brenq_status brenq_read_nvm_buffer_held(brenq_hw* hw, uint16_t word, uint16_t* count,
                                        uint16_t* values) {
    return reads_by_command(hw) ? brenq_read_nvm_buffer_aq(hw, word, count, values)
                                : brenq_read_nvm_buffer_srctl(hw, word, count, values);
}

// All ones is a read that failed, although it has the done bit.
bool brenq_await_shadow_ram(brenq_hw* hw, uint32_t polls, uint32_t pause_us, uint32_t* control) {
    return VekPoll(POLL_ORDER::READ_THEN_PAUSE, polls, pause_us, [&] {
        *control = brenq_read_register(hw, GLNVM_SRCTL);
        return *control != BRENQ_REGISTER_UNREADABLE && GetBits(*control, GLNVM_SRCTL_DONE) != 0;
    });
}

brenq_status brenq_poll_sr_srctl_done_bit(brenq_hw* hw) {
    uint32_t control = 0;
    return wait_for_done(hw, &control);
}

brenq_status brenq_read_nvm_word_srctl(brenq_hw* hw, uint16_t word, uint16_t* value) {
    VekTraceEntry();
    if (word >= hw->nvm.shadow_ram_words) {
        brenq_trace("NVM read error: Offset %d beyond Shadow RAM limit %d\n", word,
                    hw->nvm.shadow_ram_words);
        return BRENQ_BAD_PARAMETER;
    }
    if (fetch_word(hw, word, value)) return BRENQ_SUCCESS;
    brenq_trace("NVM read error: Couldn't access Shadow RAM address: 0x%x\n", word);
    return BRENQ_POLL_TIMEOUT;
}

brenq_status brenq_read_nvm_buffer_srctl(brenq_hw* hw, uint16_t word, uint16_t* count,
                                         uint16_t* values) {
    const uint16_t wanted = *count;
    for (uint16_t done = 0; done < wanted; ++done) {
        const brenq_status status = brenq_read_nvm_word_srctl(hw, word + done, &values[done]);
        if (status != BRENQ_SUCCESS) {
            *count = done;
            return status;
        }
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_read_nvm_word_aq(brenq_hw* hw, uint16_t word, uint16_t* value) {
    return brenq_read_nvm_aq(hw, BRENQ_NVM_MODULE_SHADOW_RAM, word, 1, value, true);
}

brenq_status brenq_read_nvm_buffer_aq(brenq_hw* hw, uint16_t word, uint16_t* count,
                                      uint16_t* values) {
    const uint32_t wanted = *count;
    for (uint32_t done = 0; done < wanted;) {
        const uint32_t first = word + done;
        const uint32_t rest_of_sector = BRENQ_NVM_SECTOR_WORDS - first % BRENQ_NVM_SECTOR_WORDS;
        const uint32_t chunk = std::min(wanted - done, rest_of_sector);
        const brenq_status status = brenq_read_nvm_aq(hw, BRENQ_NVM_MODULE_SHADOW_RAM, first, chunk,
                                                      &values[done], done + chunk == wanted);
        if (status != BRENQ_SUCCESS) {
            *count = done;
            return status;
        }
        done += chunk;
    }
    return BRENQ_SUCCESS;
}

brenq_status brenq_read_nvm_aq(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                               void* data, bool last_command) {
    switch (check_transfer(hw, word, count)) {
        case transfer_fault::NONE:
            return brenq_aq_read_nvm(hw, module, word * 2, count * 2, data, last_command);
        case transfer_fault::BEYOND_THE_END:
            brenq_trace("NVM write error: offset %d beyond Shadow RAM limit %d\n", word + count,
                        hw->nvm.shadow_ram_words);
            break;
        case transfer_fault::TOO_LONG:
            brenq_trace("NVM write fail error: tried to write %d words, limit is %d.\n", count,
                        BRENQ_NVM_SECTOR_WORDS);
            break;
        case transfer_fault::ACROSS_SECTORS:
            brenq_trace(
                "NVM write error: cannot spread over two sectors in a single write offset=%d "
                "words=%d\n",
                word, count);
            break;
    }
    return BRENQ_FAILED;
}

brenq_status brenq_write_nvm_aq(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                                const void* data, bool last_command) {
    switch (check_transfer(hw, word, count)) {
        case transfer_fault::NONE:
            return brenq_aq_update_nvm(hw, module, word * 2, count * 2, data, last_command);
        case transfer_fault::BEYOND_THE_END:
            brenq_trace("%s: NVM write error: offset beyond Shadow RAM limit.\n", __func__);
            break;
        case transfer_fault::TOO_LONG:
            brenq_trace("%s: NVM write fail error: cannot write more than 4KB in a single write.\n",
                        __func__);
            break;
        case transfer_fault::ACROSS_SECTORS:
            brenq_trace("%s: NVM write error: cannot spread over two sectors in a single write.\n",
                        __func__);
            break;
    }
    return BRENQ_FAILED;
}

brenq_status __brenq_write_nvm_word(brenq_hw* hw, uint32_t word, const uint16_t* value) {
    return brenq_write_nvm_aq(hw, BRENQ_NVM_MODULE_SHADOW_RAM, word, 1, value, false);
}

brenq_status __brenq_write_nvm_buffer(brenq_hw* hw, uint8_t module, uint32_t word, uint16_t count,
                                      const void* data) {
    return brenq_write_nvm_aq(hw, module, word, count, data, false);
}

brenq_status brenq_calc_nvm_checksum(brenq_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    brenq_virt_mem sector{};
    brenq_status status =
        brenq_alloc_virt_mem(hw, &sector, BRENQ_NVM_SECTOR_WORDS * sizeof(uint16_t));
    if (status != BRENQ_SUCCESS) return status;
    uint16_t sum = 0;
    status = sum_shadow_ram(hw, static_cast<uint16_t*>(sector.address), &sum);
    (void)brenq_free_virt_mem(hw, &sector);
    if (status != BRENQ_SUCCESS) return BRENQ_BAD_CHECKSUM;
    *checksum = BRENQ_NVM_CHECKSUM_TOTAL - sum;
    return BRENQ_SUCCESS;
}

brenq_status brenq_update_nvm_checksum(brenq_hw* hw) {
    uint16_t checksum = 0;
    const brenq_status status = brenq_calc_nvm_checksum(hw, &checksum);
    if (status != BRENQ_SUCCESS) return status;
    return brenq_write_nvm_aq(hw, BRENQ_NVM_MODULE_SHADOW_RAM, BRENQ_NVM_WORD_CHECKSUM, 1,
                              &checksum, true);
}

brenq_status brenq_validate_nvm_checksum(brenq_hw* hw, uint16_t* checksum) {
    uint16_t calculated = 0;
    const brenq_status status = brenq_calc_nvm_checksum(hw, &calculated);
    if (reads_by_command(hw)) brenq_release_nvm(hw);  // the read below takes the lock itself
    if (status != BRENQ_SUCCESS) return status;
    if (checksum != nullptr) *checksum = calculated;

    uint16_t stored = 0;
    const bool readable =
        brenq_read_nvm_word(hw, BRENQ_NVM_WORD_CHECKSUM, &stored) == BRENQ_SUCCESS;
    return readable && stored == calculated ? BRENQ_SUCCESS : BRENQ_BAD_CHECKSUM;
}

bool brenq_nvm_update_succeeds(brenq_hw* hw, uint8_t module, uint32_t offset, uint16_t length,
                               const char* caller) {
    return update_succeeds(hw, {module, offset, length}, caller);
}

brenq_status brenq_read_pba_string(brenq_hw* hw, char* text, uint32_t size) {
    return read_pba_text(hw, brenq_read_nvm_word, text, size);
}

brenq_status brenq_read_pba_string_held(brenq_hw* hw, char* text, uint32_t size) {
    return read_pba_text(hw, brenq_read_nvm_word_held, text, size);
}
