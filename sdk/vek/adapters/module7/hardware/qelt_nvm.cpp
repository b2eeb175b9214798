#include "module7/hardware/qelt_nvm.h"

#include <algorithm>

#include "module7/hardware/qelt_osdep.h"
#include "module7/hardware/qelt_registers.h"
#include "storage/nvm_lock.h"
#include "vek/os.h"

namespace {

constexpr qelt_cq_field RESOURCE_ID = {16, 2};
constexpr qelt_cq_field RESOURCE_ACCESS = {18, 2};
constexpr qelt_cq_field RESOURCE_TIME_LEFT = {20, 4};
constexpr qelt_cq_field RESOURCE_INDEX = {24, 4};

constexpr uint32_t NVM_OFFSET_LIMIT = 0x100'0000;
constexpr uint32_t SMALLEST_SHADOW_RAM_WORDS = 512;
constexpr uint32_t UNSUMMED_AREA_WORDS = 512;
constexpr uint16_t CHECKSUM_TOTAL = 0xBABA;
constexpr uint16_t PBA_PRESENT = 0xFAFA;

qelt_cq_desc new_nvm_command(uint16_t opcode, uint8_t type, uint32_t offset, uint16_t length,
                             bool last) {
    qelt_cq_desc desc = qelt_new_command(opcode);
    qelt_put_field(&desc, QELT_NVM_FIELD_LAST, last);
    qelt_put_field(&desc, QELT_NVM_FIELD_TYPE, type);
    qelt_put_field(&desc, QELT_NVM_FIELD_LENGTH, length);
    qelt_put_field(&desc, QELT_NVM_FIELD_OFFSET, offset);
    return desc;
}

FAMILY_STATUS request_lock(void* hw, uint32_t access, uint64_t* milliseconds) {
    return FAMILY_STATUS{qelt_aq_request_resource(static_cast<qelt_hw*>(hw), QELT_RESOURCE_NVM,
                                                  static_cast<uint16_t>(access), 0, milliseconds)};
}

bool release_lock(void* hw) {
    const qelt_status status =
        qelt_aq_release_resource(static_cast<qelt_hw*>(hw), QELT_RESOURCE_NVM, 0);
    return status == QELT_SUCCESS || status == QELT_CQ_FAILED;
}

NVM_LOCK lock_of(qelt_hw* hw) {
    return NVM_LOCK(hw, request_lock, release_lock, hw->adapter, QELT_TIMER,
                    &hw->admin_queue.last_send_error, hw->admin_queue.send_timeout + 1,
                    &hw->nvm.semaphore_deadline);
}

enum class RANGE { GOOD, BEYOND_THE_END, TOO_LONG, IN_TWO_SECTORS };

RANGE judge_range(const qelt_hw* hw, uint32_t offset, uint32_t count) {
    if (uint64_t{offset} + count > hw->nvm.shadow_ram_words) return RANGE::BEYOND_THE_END;
    if (count > QELT_NVM_SECTOR_WORDS) return RANGE::TOO_LONG;
    const bool crosses = offset % QELT_NVM_SECTOR_WORDS + count > QELT_NVM_SECTOR_WORDS;
    return crosses ? RANGE::IN_TWO_SECTORS : RANGE::GOOD;
}

template <typename Work>
qelt_status with_nvm(qelt_hw* hw, Work work) {
    qelt_status status = qelt_acquire_nvm(hw, QELT_ACCESS_READ);
    if (status != QELT_SUCCESS) return status;
    status = work();
    qelt_release_nvm(hw);
    return status;
}

// `sector` has room for one.
qelt_status sum_shadow_ram(qelt_hw* hw, uint16_t* sector, uint16_t* sum) {
    uint16_t first = 0;
    uint16_t second = 0;
    qelt_status status = qelt_read_nvm_word_held(hw, QELT_NVM_WORD_FIRST_UNSUMMED_POINTER, &first);
    if (status != QELT_SUCCESS) return status;
    status = qelt_read_nvm_word_held(hw, QELT_NVM_WORD_SECOND_UNSUMMED_POINTER, &second);
    if (status != QELT_SUCCESS) return status;

    const uint32_t size = hw->nvm.shadow_ram_words;
    for (uint32_t word = 0; word < size; ++word) {
        if (word % QELT_NVM_SECTOR_WORDS == 0) {
            uint32_t count = std::min(QELT_NVM_SECTOR_WORDS, size - word);
            status = qelt_read_nvm_buffer_held(hw, word, &count, sector);
            if (status != QELT_SUCCESS) return status;
        }
        const bool left_out = word == QELT_NVM_WORD_CHECKSUM ||
                              word - first < UNSUMMED_AREA_WORDS ||
                              word - second < UNSUMMED_AREA_WORDS;
        if (!left_out) *sum += sector[word % QELT_NVM_SECTOR_WORDS];
    }
    return QELT_SUCCESS;
}

qelt_status report_pba(qelt_status status, const char* problem) {
    return VekTraceFailure(status, VEK_TRACE_HARDWARE_CODE, "%s: %s\n", "qelt_read_pba_string",
                           problem);
}

// *words counts the block's length word too.
qelt_status find_pba_block(qelt_hw* hw, uint16_t* block, uint16_t* words) {
    uint16_t flags = 0;
    qelt_status status = qelt_read_nvm_word(hw, QELT_NVM_WORD_PBA_FLAGS, &flags);
    if (status == QELT_SUCCESS && flags != PBA_PRESENT) status = QELT_BAD_PARAMETER;
    if (status != QELT_SUCCESS) {
        return report_pba(status, "Failed to read PBA flags or flag is invalid.");
    }
    status = qelt_read_nvm_word(hw, QELT_NVM_WORD_PBA_POINTER, block);
    if (status != QELT_SUCCESS) return report_pba(status, "Failed to read PBA Block pointer.");
    status = qelt_read_nvm_word(hw, *block, words);
    if (status == QELT_SUCCESS && *words == 0) status = QELT_BAD_PARAMETER;
    return report_pba(status, "Failed to read PBA Block size.");
}

}  // namespace

qelt_status qelt_init_nvm(qelt_hw* hw) {
    VekTraceEntry();
    uint32_t geometry = 0;
    uint32_t mode = 0;
    qelt_status status = qelt_read_confirmed(hw, QELT_NVM_GEOMETRY, &geometry);
    if (status == QELT_SUCCESS) status = qelt_read_confirmed(hw, QELT_NVM_MODE, &mode);
    if (status != QELT_SUCCESS) return status;
    hw->nvm.shadow_ram_words = SMALLEST_SHADOW_RAM_WORDS
                               << GetBits(geometry, QELT_NVM_GEOMETRY_SIZE);
    hw->nvm.blank = GetBits(mode, QELT_NVM_MODE_NORMAL) == 0;
    if (!hw->nvm.blank) return QELT_SUCCESS;
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "NVM init error: unsupported blank mode.\n");
    return QELT_NVM_BLANK;
}

qelt_status qelt_aq_request_resource(qelt_hw* hw, uint16_t resource, uint16_t access, uint8_t index,
                                     uint64_t* time_left, qelt_details details) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "%s\n", __func__);
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_REQUEST_RESOURCE);
    qelt_put_field(&desc, RESOURCE_ID, resource);
    qelt_put_field(&desc, RESOURCE_ACCESS, access);
    qelt_put_field(&desc, RESOURCE_INDEX, index);
    const qelt_status status = qelt_aq_send(hw, &desc, details);
    if (status == QELT_SUCCESS || hw->admin_queue.last_send_error == QELT_CQ_RETVAL_BUSY) {
        *time_left = qelt_get_field(desc, RESOURCE_TIME_LEFT);
    }
    return status;
}

qelt_status qelt_aq_release_resource(qelt_hw* hw, uint16_t resource, uint8_t index,
                                     qelt_details details) {
    qelt_debug_print(hw, QELT_DEBUG_GENERAL, "%s\n", __func__);
    qelt_cq_desc desc = qelt_new_command(QELT_AQ_RELEASE_RESOURCE);
    qelt_put_field(&desc, RESOURCE_ID, resource);
    qelt_put_field(&desc, RESOURCE_INDEX, index);
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_read_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                             void* data, bool last, qelt_details details) {
    VekTraceEntry();
    if (offset >= NVM_OFFSET_LIMIT) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = new_nvm_command(QELT_AQ_READ_NVM, type, offset, length, last);
    return qelt_aq_send_out(hw, &desc, data, length, details);
}

qelt_status qelt_aq_erase_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                              bool last, qelt_details details) {
    VekTraceEntry();
    if (offset >= NVM_OFFSET_LIMIT) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = new_nvm_command(QELT_AQ_ERASE_NVM, type, offset, length, last);
    return qelt_aq_send(hw, &desc, details);
}

qelt_status qelt_aq_update_nvm(qelt_hw* hw, uint8_t type, uint32_t offset, uint16_t length,
                               void* data, bool last, qelt_details details) {
    VekTraceEntry();
    if (offset >= NVM_OFFSET_LIMIT) return QELT_BAD_PARAMETER;
    qelt_cq_desc desc = new_nvm_command(QELT_AQ_UPDATE_NVM, type, offset, length, last);
    return qelt_aq_send_in(hw, &desc, data, length, details);
}

qelt_status qelt_acquire_nvm(qelt_hw* hw, uint16_t access) {
    VekTraceEntry();
    return hw->nvm.blank ? QELT_SUCCESS : qelt_status{_VekAcquireNvmLock(lock_of(hw), access)};
}

qelt_status qelt_keep_nvm(qelt_hw* hw, bool* waited) {
    return hw->nvm.blank ? QELT_SUCCESS
                         : qelt_status{_VekKeepNvmLock(lock_of(hw), QELT_ACCESS_WRITE, waited)};
}

void qelt_release_nvm(qelt_hw* hw) {
    VekTraceEntry();
    if (!hw->nvm.blank) _VekReleaseNvmLock(lock_of(hw));
}

qelt_status qelt_read_nvm_aq(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                             uint16_t* words, bool last) {
    VekTraceEntry();
    switch (judge_range(hw, offset, count)) {
        case RANGE::BEYOND_THE_END:
            qelt_debug_print(hw, QELT_DEBUG_GENERAL,
                             "NVM read error: end %u lies beyond the Shadow RAM's %u words.\n",
                             offset + count, hw->nvm.shadow_ram_words);
            return QELT_NVM_BAD_RANGE;
        case RANGE::TOO_LONG:
            qelt_debug_print(hw, QELT_DEBUG_GENERAL,
                             "NVM read error: %u words are more than the %u of a single read.\n",
                             count, QELT_NVM_SECTOR_WORDS);
            return QELT_NVM_BAD_RANGE;
        case RANGE::IN_TWO_SECTORS:
            qelt_debug_print(hw, QELT_DEBUG_GENERAL,
                             "NVM read error: from offset %u on, %u words lie in two sectors.\n",
                             offset, count);
            return QELT_NVM_BAD_RANGE;
        case RANGE::GOOD:
            break;
    }
    const qelt_cq_cmd_details details = {};
    return qelt_aq_read_nvm(hw, type, 2 * offset, static_cast<uint16_t>(2 * count), words, last,
                            &details);
}

qelt_status qelt_write_nvm_aq(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                              uint16_t* words, bool last) {
    VekTraceEntry();
    const auto refuse = [name = __func__](const char* problem) {
        return VekTraceFailure(QELT_NVM_BAD_RANGE, VEK_TRACE_HARDWARE_CODE, "%s: %s\n", name,
                               problem);
    };
    switch (judge_range(hw, offset, count)) {
        case RANGE::BEYOND_THE_END:
            return refuse("NVM write error: offset beyond Shadow RAM limit.");
        case RANGE::TOO_LONG:
            return refuse("NVM write fail error: cannot write more than 4KB in a single write.");
        case RANGE::IN_TWO_SECTORS:
            return refuse("NVM write error: cannot spread over two sectors in a single write.");
        case RANGE::GOOD:
            break;
    }
    return qelt_aq_update_nvm(hw, type, 2 * offset, static_cast<uint16_t>(2 * count), words, last);
}

qelt_status __qelt_write_nvm_word(qelt_hw* hw, uint32_t offset, uint16_t word) {
    VekTraceEntry();
    return qelt_write_nvm_aq(hw, QELT_NVM_TYPE_FLAT, offset, 1, &word, false);
}

qelt_status __qelt_write_nvm_buffer(qelt_hw* hw, uint8_t type, uint32_t offset, uint32_t count,
                                    uint16_t* words) {
    VekTraceEntry();
    return qelt_write_nvm_aq(hw, type, offset, count, words, false);
}

qelt_status qelt_read_nvm_word_aq(qelt_hw* hw, uint32_t offset, uint16_t* word) {
    VekTraceEntry();
    uint16_t read = 0;
    const qelt_status status = qelt_read_nvm_aq(hw, QELT_NVM_TYPE_FLAT, offset, 1, &read, true);
    if (status == QELT_SUCCESS) *word = read;
    return status;
}

qelt_status qelt_read_nvm_buffer_aq(qelt_hw* hw, uint32_t offset, uint32_t* count,
                                    uint16_t* words) {
    VekTraceEntry();
    const uint32_t wanted = *count;
    for (*count = 0; *count < wanted;) {
        const uint32_t at = offset + *count;
        const uint32_t piece =
            std::min(wanted - *count, QELT_NVM_SECTOR_WORDS - at % QELT_NVM_SECTOR_WORDS);
        const qelt_status status = qelt_read_nvm_aq(hw, QELT_NVM_TYPE_FLAT, at, piece,
                                                    words + *count, *count + piece == wanted);
        if (status != QELT_SUCCESS) return status;
        *count += piece;
    }
    return QELT_SUCCESS;
}

qelt_status qelt_read_nvm_word_held(qelt_hw* hw, uint32_t offset, uint16_t* word) {
    return qelt_read_nvm_word_aq(hw, offset, word);
}

qelt_status qelt_read_nvm_buffer_held(qelt_hw* hw, uint32_t offset, uint32_t* count,
                                      uint16_t* words) {
    return qelt_read_nvm_buffer_aq(hw, offset, count, words);
}

qelt_status qelt_read_nvm_word(qelt_hw* hw, uint32_t offset, uint16_t* word) {
    return with_nvm(hw, [&] { return qelt_read_nvm_word_aq(hw, offset, word); });
}

qelt_status qelt_read_nvm_buffer(qelt_hw* hw, uint32_t offset, uint32_t* count, uint16_t* words) {
    return with_nvm(hw, [&] { return qelt_read_nvm_buffer_aq(hw, offset, count, words); });
}

qelt_status qelt_calc_nvm_checksum(qelt_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    auto* sector = VekAllocate<uint16_t>(QELT_NVM_SECTOR_WORDS);
    if (sector == nullptr) return QELT_OUT_OF_MEMORY;
    uint16_t sum = 0;
    const qelt_status status = sum_shadow_ram(hw, sector, &sum);
    VekFreeMemory(sector);
    if (status != QELT_SUCCESS) return QELT_NVM_BAD_CHECKSUM;
    *checksum = static_cast<uint16_t>(CHECKSUM_TOTAL - sum);
    return QELT_SUCCESS;
}

qelt_status qelt_update_nvm_checksum(qelt_hw* hw) {
    VekTraceEntry();
    uint16_t checksum = 0;
    const qelt_status status = qelt_calc_nvm_checksum(hw, &checksum);
    if (status != QELT_SUCCESS) return status;
    return qelt_write_nvm_aq(hw, QELT_NVM_TYPE_FLAT, QELT_NVM_WORD_CHECKSUM, 1, &checksum, true);
}

qelt_status qelt_validate_nvm_checksum(qelt_hw* hw, uint16_t* checksum) {
    VekTraceEntry();
    uint16_t calculated = 0;
    qelt_status status = with_nvm(hw, [&] { return qelt_calc_nvm_checksum(hw, &calculated); });
    if (status != QELT_SUCCESS) return status;
    if (checksum != nullptr) *checksum = calculated;
    uint16_t stored = 0;
    status = qelt_read_nvm_word(hw, QELT_NVM_WORD_CHECKSUM, &stored);
    return status == QELT_SUCCESS && stored == calculated ? QELT_SUCCESS : QELT_NVM_BAD_CHECKSUM;
}

qelt_status qelt_read_pba_string(qelt_hw* hw, char* text, uint32_t length, uint32_t* needed) {
    uint16_t block = 0;
    uint16_t block_words = 0;
    qelt_status status = find_pba_block(hw, &block, &block_words);
    if (status != QELT_SUCCESS) return status;
    const uint32_t words = block_words - 1u;
    if (length < 2 * words + 1) {
        if (needed != nullptr) *needed = 2 * words + 1;
        return report_pba(QELT_BAD_PARAMETER, "Buffer to small for PBA data.");
    }
    for (uint32_t i = 0; i < words; ++i) {
        uint16_t word = 0;
        status = qelt_read_nvm_word(hw, block + 1 + i, &word);
        if (status != QELT_SUCCESS) {
            VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Failed to read PBA Block word %d.\n",
                          __func__, i);
            break;
        }
        *text++ = static_cast<char>(word >> 8);
        *text++ = static_cast<char>(word);
    }
    *text = '\0';
    return status;
}
