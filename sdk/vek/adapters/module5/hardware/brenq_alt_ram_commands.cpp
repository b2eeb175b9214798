#include "module5/hardware/brenq_alt_ram_commands.h"

#include "module5/hardware/brenq_common.h"
#include "module5/hardware/brenq_osdep.h"
#include "module5/hardware/brenq_registers.h"
#include "vek/os.h"

namespace {

constexpr brenq_aq_field kAddress1 = AqDword(16);
constexpr brenq_aq_field kValue1 = AqDword(20);
constexpr brenq_aq_field kAddress2 = AqDword(24);
constexpr brenq_aq_field kValue2 = AqDword(28);
constexpr brenq_aq_field kBlockAddress = AqDword(16);
constexpr brenq_aq_field kBlockCount = AqDword(20);
constexpr brenq_aq_field kFinishFlags = AqWord(16);
constexpr BIT_FIELD kResetNeeded = Bits(1, 1);

// Each function has a block of dwords; one overrides the NVM only while it is marked valid.
constexpr uint32_t kDwordsPerFunction = 64;
constexpr uint32_t kUserPriorityDword = 12;
constexpr uint32_t kOuterVlanDword = 13;
constexpr BIT_FIELD kValid = Bits(31, 31);

constexpr uint32_t kCoreResetDelayMs = 1000;
constexpr uint32_t kCoreResetPolls = 102;
constexpr uint32_t kCoreResetPauseMs = 50;
constexpr uint32_t kReprogramDelayMs = 100;

brenq_aq_desc build_write(uint32_t address1, uint32_t value1, uint32_t address2, uint32_t value2) {
    return brenq_aq_build(
        BRENQ_AQ_ALT_RAM_WRITE,
        {{kAddress1, address1}, {kValue1, value1}, {kAddress2, address2}, {kValue2, value2}});
}

brenq_aq_desc build_block_transfer(uint16_t opcode, uint32_t address, uint32_t count) {
    return brenq_aq_build(opcode, {{kBlockAddress, address}, {kBlockCount, count}});
}

brenq_status send_and_trace(brenq_hw* hw, brenq_aq_desc desc, const char* caller,
                            const char* what) {
    const brenq_status status = brenq_aq_send(hw, &desc, nullptr);
    if (status == BRENQ_SUCCESS) {
        brenq_trace("%s: AQ command sent Status : Success\n", caller);
    } else if (status == BRENQ_AQ_FAILED) {
        brenq_trace("%s: AQ command %s failed Opcode %x AQ Error: %d\n", caller, what, desc.opcode,
                    hw->aq.last_send_retval);
    } else {
        brenq_trace("%s: AQ command %s failed Opcode %x Status: %d\n", caller, what, desc.opcode,
                    status);
    }
    return status;
}

brenq_status reset_core(brenq_hw* hw, const char* caller) {
    brenq_write_register(hw, BRENQ_RESET_TRIGGER, PutBits(0u, BRENQ_RESET_TRIGGER_CORE, 1));
    VekDelayMilliseconds(kCoreResetDelayMs);
    const brenq_poll_result ready = brenq_poll_register(
        hw, BRENQ_GLNVM_ULD, BRENQ_GLNVM_ULD_CORE_READY, 1, kCoreResetPolls, kCoreResetPauseMs);
    if (ready.reached) {
        brenq_trace("%s: wait for CoreR done #%d\n", caller, ready.polls);
    } else {
        brenq_trace("%s: wait for Reset done timeout\n", caller);
    }
    brenq_trace("%s: BRENQ_GLNVM_ULD = 0x%x\n", caller, ready.value);
    return ready.reached ? BRENQ_SUCCESS : BRENQ_POLL_TIMEOUT;
}

}  // namespace

brenq_status brenq_aq_alt_ram_read(brenq_hw* hw, uint32_t address1, uint32_t address2,
                                   uint32_t* value1, uint32_t* value2) {
    if (value1 == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc =
        brenq_aq_build(BRENQ_AQ_ALT_RAM_READ, {{kAddress1, address1}, {kAddress2, address2}});
    const brenq_status status = brenq_aq_send(hw, &desc, nullptr);
    if (status != BRENQ_SUCCESS) return status;
    brenq_aq_copy_out(desc, kValue1, value1);
    brenq_aq_copy_out(desc, kValue2, value2);
    return BRENQ_SUCCESS;
}

brenq_status brenq_aq_alt_ram_write(brenq_hw* hw, uint32_t address1, uint32_t value1,
                                    uint32_t address2, uint32_t value2) {
    brenq_aq_desc desc = build_write(address1, value1, address2, value2);
    return brenq_aq_send(hw, &desc, nullptr);
}

// The firmware wants the buffer marked as one that it reads, although it only fills it.
brenq_status brenq_aq_alt_ram_read_block(brenq_hw* hw, uint32_t address, uint32_t count,
                                         void* buffer) {
    if (buffer == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = build_block_transfer(BRENQ_AQ_ALT_RAM_READ_BLOCK, address, count);
    return brenq_aq_send_buffer(hw, &desc, BRENQ_TO_FIRMWARE, buffer, count * sizeof(uint32_t),
                                nullptr);
}

brenq_status brenq_aq_alt_ram_write_block(brenq_hw* hw, uint32_t address, uint32_t count,
                                          const void* buffer) {
    if (buffer == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = build_block_transfer(BRENQ_AQ_ALT_RAM_WRITE_BLOCK, address, count);
    return brenq_aq_send_data(hw, &desc, buffer, count * sizeof(uint32_t), nullptr);
}

brenq_status brenq_aq_alt_ram_finish_config(brenq_hw* hw, uint8_t mode, bool* reset_needed) {
    if (reset_needed == nullptr) return BRENQ_BAD_PARAMETER;
    brenq_aq_desc desc = brenq_aq_build(BRENQ_AQ_ALT_RAM_FINISH_CONFIG, {{kFinishFlags, mode}});
    const brenq_status status = brenq_aq_send(hw, &desc, nullptr);
    if (status != BRENQ_SUCCESS) return status;
    *reset_needed = GetBits(brenq_aq_get(desc, kFinishFlags), kResetNeeded) != 0;
    return BRENQ_SUCCESS;
}

brenq_status brenq_read_pf_alternate_words(brenq_hw* hw, uint32_t* word15, uint32_t* word14,
                                           bool* valid14, bool* valid15) {
    const uint32_t block = hw->pf_number * kDwordsPerFunction;
    const brenq_status status = brenq_aq_alt_ram_read(hw, block + 15, block + 14, word15, word14);
    if (status != BRENQ_SUCCESS) return status;
    *valid14 = GetBits(*word14, kValid) != 0;
    *valid15 = GetBits(*word15, kValid) != 0;
    return BRENQ_SUCCESS;
}

brenq_status brenq_configure_alternate_structure(brenq_hw* hw, uint32_t pf_count) {
    brenq_trace("%s: Start alt ram config for %d pfs\n", __func__, pf_count);
    for (uint32_t pf = 0; pf < pf_count; ++pf) {
        const uint32_t block = pf * kDwordsPerFunction;
        const brenq_aq_desc desc = build_write(block + kOuterVlanDword, PutBits(pf + 1, kValid, 1),
                                               block + kUserPriorityDword, PutBits(0u, kValid, 1));
        const brenq_status status =
            send_and_trace(hw, desc, __func__, "set outer vlan tag priority");
        if (status != BRENQ_SUCCESS) continue;
        brenq_trace("%s: PF[%d], after alternate_set_outer _vlan_user_priority , status = 0x%x\n",
                    __func__, pf, static_cast<uint32_t>(status));
    }
    const brenq_status status = send_and_trace(hw, brenq_aq_build(BRENQ_AQ_ALT_RAM_FINISH_CONFIG),
                                               __func__, "alternate_write_done");
    brenq_trace("%s: end atr ram config , status = 0x%x\n", __func__,
                static_cast<uint32_t>(status));
    return status;
}

brenq_status brenq_init_mfp_altram(brenq_hw* hw, uint32_t mode) {
    if (hw->pf_number != 0) return BRENQ_SUCCESS;
    if (mode != BRENQ_MFP_MODE_FLEX10) return BRENQ_BAD_CONFIGURATION;
    const uint32_t pf_count =
        GetBits(brenq_read_register(hw, BRENQ_DEVICE_STATUS), BRENQ_DEVICE_STATUS_FUNCTION_COUNT);
    if (GetBits(brenq_read_register(hw, BRENQ_PARTITIONING), BRENQ_PARTITIONING_FLEX10) == 0) {
        brenq_trace("%s: MFP Flex10 mode disabled\n", __func__);
        return BRENQ_SUCCESS;
    }
    brenq_trace("%s: MFP Flex10 mode enabled\n", __func__);
    brenq_status status = brenq_configure_alternate_structure(hw, pf_count);
    if (status != BRENQ_SUCCESS) return status;

    brenq_adminq_disable(hw);
    status = reset_core(hw, __func__);
    VekDelayMilliseconds(kReprogramDelayMs);
    (void)brenq_adminq_reprogram(hw);
    VekDelayMilliseconds(kReprogramDelayMs);
    return status;
}
