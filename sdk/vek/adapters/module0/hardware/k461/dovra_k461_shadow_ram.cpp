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

// The NVM's usual access would wait for what is ours already.
template <typename Work>
dovra_status WithOwnNvm(dovra_hw* hw, Work work) {
    dovra_nvm_ops& ops = hw->nvm.ops;
    if (ops.acquire(hw) != DOVRA_SUCCESS) return DOVRA_RESOURCE_BUSY;
    const auto usual_read = std::exchange(ops.read, dovra_read_nvm_eerd);
    const auto usual_write = std::exchange(ops.write, dovra_write_nvm_srwr);
    const dovra_status status = work();
    ops.read = usual_read;
    ops.write = usual_write;
    ops.release(hw);
    return status;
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
    return WithOwnNvm(hw, [&] { return dovra_validate_nvm_checksum_generic(hw); });
}

dovra_status dovra_update_nvm_checksum_k461(dovra_hw* hw) {
    VekTraceEntry();
    uint16_t first = 0;
    dovra_status status = dovra_read_nvm_eerd(hw, 0, 1, &first);
    if (status != DOVRA_SUCCESS) return dovra_fail(status, "EEPROM read failed");
    const char* const function = __func__;
    status = WithOwnNvm(hw, [&] { return dovra_seal_nvm_section(hw, 0, function); });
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
