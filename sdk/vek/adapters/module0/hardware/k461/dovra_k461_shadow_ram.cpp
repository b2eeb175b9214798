#include "module0/hardware/k461/dovra_k461_shadow_ram.h"

#include <algorithm>
#include <utility>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/common/dovra_nvm_contents.h"
#include "module0/hardware/k365/dovra_K365_sync.h"

namespace {

constexpr uint32_t EECD_UPDATE_DONE = 0x0400'0000;
constexpr uint32_t EECD_UPDATE_FLASH = 0x0080'0000;

constexpr uint32_t SHADOW_RAM_WRITE = 0x1'2018;  // with the fields of DOVRA_EERD

constexpr uint32_t kChunkWords = 512;  // so that the firmware gets its turn
constexpr uint32_t kWriteReads = 100'000;
constexpr uint32_t kUpdateReads = 20'000;
constexpr uint32_t kPollPauseUs = 5;

dovra_status WaitForBit(dovra_hw* hw, uint32_t reg, uint32_t bit, uint32_t reads) {
    dovra_status status = DOVRA_SUCCESS;
    const bool over = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, reads, kPollPauseUs, [&] {
        uint32_t value = 0;
        status = dovra_read_nvm_reg(hw, reg, &value);
        return status != DOVRA_SUCCESS || (value & bit);
    });
    return over ? status : DOVRA_FAIL_NVM;
}

// An empty run is one chunk, which `move` refuses. So is the first chunk that leaves the NVM, long
// before an offset could wrap.
dovra_status MoveInChunks(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words,
                          decltype(dovra_nvm_ops::read) move) {
    dovra_status status = DOVRA_SUCCESS;
    uint32_t done = 0;
    do {
        if (hw->nvm.ops.acquire(hw) != DOVRA_SUCCESS) return DOVRA_RESOURCE_BUSY;
        status = move(hw, offset + done, std::min(count - done, kChunkWords), words + done);
        hw->nvm.ops.release(hw);
        done += kChunkWords;
    } while (status == DOVRA_SUCCESS && done < count);
    return status;
}

dovra_status AddWords(dovra_hw* hw, uint16_t count, uint16_t* sum) {
    for (uint16_t offset = 0; offset < count; ++offset) {
        uint16_t word = 0;
        const dovra_status status = dovra_read_nvm_eerd(hw, offset, 1, &word);
        if (status != DOVRA_SUCCESS) return status;
        *sum += word;
    }
    return DOVRA_SUCCESS;
}

dovra_status WriteChecksum(dovra_hw* hw, const char* function = __builtin_FUNCTION()) {
    uint16_t sum = 0;
    dovra_status status = AddWords(hw, DOVRA_NVM_CHECKSUM, &sum);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "NVM Read Error while updating checksum.", function);
    uint16_t checksum = DOVRA_NVM_SUM - sum;
    status = dovra_write_nvm_srwr(hw, DOVRA_NVM_CHECKSUM, 1, &checksum);
    if (status != DOVRA_SUCCESS)
        return dovra_fail(status, "NVM Write Error while updating checksum.", function);
    sum = 0;
    status = AddWords(hw, DOVRA_NVM_CHECKSUM + 1, &sum);
    if (status != DOVRA_SUCCESS) return status;
    return sum == DOVRA_NVM_SUM ? DOVRA_SUCCESS
                                : dovra_fail(DOVRA_FAIL_NVM, "NVM Checksum Invalid", function);
}

}  // namespace

dovra_status dovra_read_nvm_srrd_k461(dovra_hw* hw, uint16_t offset, uint16_t count,
                                      uint16_t* words) {
    VekTraceEntry();
    return MoveInChunks(hw, offset, count, words, dovra_read_nvm_eerd);
}

dovra_status dovra_write_nvm_srwr_k461(dovra_hw* hw, uint16_t offset, uint16_t count,
                                       uint16_t* words) {
    VekTraceEntry();
    return MoveInChunks(hw, offset, count, words, dovra_write_nvm_srwr);
}

dovra_status dovra_write_nvm_srwr(dovra_hw* hw, uint16_t offset, uint16_t count, uint16_t* words) {
    VekTraceEntry();
    const dovra_status bounds = dovra_check_nvm_bounds(hw, offset, count);
    if (bounds != DOVRA_SUCCESS) return bounds;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t command = (offset + i) << DOVRA_EERW_ADDRESS_SHIFT | DOVRA_EERW_START;
        dovra_status status =
            dovra_write_nvm_reg(hw, SHADOW_RAM_WRITE, PutBits(command, DOVRA_EERW_DATA, words[i]));
        if (status != DOVRA_SUCCESS) return status;
        status = WaitForBit(hw, SHADOW_RAM_WRITE, DOVRA_EERW_DONE, kWriteReads);
        if (status != DOVRA_SUCCESS) return dovra_fail(status, "Shadow RAM write EEWR timed out");
    }
    return DOVRA_SUCCESS;
}

dovra_status dovra_validate_nvm_checksum_k461(dovra_hw* hw) {
    VekTraceEntry();
    dovra_nvm_ops& ops = hw->nvm.ops;
    if (ops.acquire(hw) != DOVRA_SUCCESS) return DOVRA_RESOURCE_BUSY;
    // The usual read would wait for the NVM that is ours already.
    const auto usual_read = std::exchange(ops.read, dovra_read_nvm_eerd);
    const dovra_status status = dovra_validate_nvm_checksum_generic(hw);
    ops.read = usual_read;
    ops.release(hw);
    return status;
}

dovra_status dovra_update_nvm_checksum_k461(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t first = 0;
    dovra_status status = dovra_read_nvm_eerd(hw, 0, 1, &first);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "EEPROM read failed");
    if (hw->nvm.ops.acquire(hw) != DOVRA_SUCCESS) return DOVRA_RESOURCE_BUSY;
    status = WriteChecksum(hw);
    hw->nvm.ops.release(hw);
    return status != DOVRA_SUCCESS ? status : dovra_update_flash_k461(hw);
}

dovra_status dovra_update_flash_k461(dovra_hw* hw) {
    VekTraceEntry();
    dovra_status status = dovra_pool_flash_update_done_k461(hw);
    if (status == DOVRA_SUCCESS) {
        status = dovra_start_by_reg(hw, DOVRA_EECD, EECD_UPDATE_FLASH, EECD_UPDATE_DONE, 0);
    }
    if (status == DOVRA_SUCCESS) status = dovra_pool_flash_update_done_k461(hw);
    dovra_trace(status == DOVRA_SUCCESS ? "Flash update complete" : "Flash update time out");
    return status;
}

dovra_status dovra_pool_flash_update_done_k461(dovra_hw* hw) {
    VekTraceEntry();
    return WaitForBit(hw, DOVRA_EECD, EECD_UPDATE_DONE, kUpdateReads);
}
