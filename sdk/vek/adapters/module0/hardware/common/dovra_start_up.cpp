#include "module0/hardware/common/dovra_start_up.h"

#include <algorithm>
#include <span>

#include "module0/hardware/common/dovra_bus.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/common/dovra_mac.h"

namespace {

constexpr BIT_FIELD EECD_SIZE_CODE = Bits(14, 11);
constexpr uint32_t kSmallestSizeExponent = 6;
constexpr uint32_t kLargestSizeExponent = 14;

// Of nvm.override.
constexpr uint32_t kSmallSpi = 1;
constexpr uint32_t kLargeSpi = 2;

constexpr uint32_t NVM_MANAGEMENT = 0x1010;
constexpr uint32_t NVM_MANAGEMENT_PORT_0_DONE = 0x0004'0000;
constexpr uint32_t kConfigurationReads = 100;
constexpr uint32_t kConfigurationPauseUs = 1'000;

constexpr BIT_FIELD TCTL_MULTIPLE_REQUESTS = Bits(28, 28);
constexpr BIT_FIELD TARC_SINGLE_REQUEST = Bits(28, 28);

constexpr uint32_t TXDCTL_IN_DESCRIPTORS = 0x0100'0000;  // the unit of the thresholds
constexpr BIT_FIELD TXDCTL_WRITE_BACK_THRESHOLD = Bits(21, 16);

constexpr uint32_t kFrameSizeCounters[] = {0x405C, 0x4060, 0x4064, 0x4068, 0x406C, 0x4070,
                                           0x40D8, 0x40DC, 0x40E0, 0x40E4, 0x40E8, 0x40EC};
constexpr uint32_t kErrorCounters[] = {0x4004, 0x400C, 0x4034, 0x403C, 0x40F8, 0x40FC};
constexpr uint32_t kManagementCounters[] = {0x40B4, 0x40B8, 0x40BC};
constexpr uint32_t kInterruptCounters[] = {0x4100, 0x4124, 0x4104, 0x4108, 0x410C,
                                           0x4110, 0x4118, 0x411C, 0x4120};

constexpr struct {
    DOVRA_COUNTERS Name;
    std::span<const uint32_t> Counters;
} kCounterGroups[] = {
    {DOVRA_COUNTERS::FRAME_SIZES, kFrameSizeCounters},
    {DOVRA_COUNTERS::ERRORS, kErrorCounters},
    {DOVRA_COUNTERS::MANAGEMENT, kManagementCounters},
    {DOVRA_COUNTERS::INTERRUPTS, kInterruptCounters},
};

}  // namespace

void dovra_set_spi_addressing(dovra_hw* hw, uint32_t eecd) {
    dovra_nvm_info& nvm = hw->nvm;
    const bool large = nvm.override == kLargeSpi ||
                       (nvm.override != kSmallSpi && (eecd & DOVRA_EECD_WIDE_ADDRESS));
    nvm.type = dovra_nvm_spi;
    nvm.opcode_bits = 8;
    nvm.delay_usec = 1;
    nvm.address_bits = large ? 16 : 8;
    nvm.page_size = large ? 32 : 8;
}

uint16_t dovra_spi_word_size(uint32_t eecd) {
    return 1 << std::min(GetBits(eecd, EECD_SIZE_CODE) + kSmallestSizeExponent,
                         kLargestSizeExponent);
}

void dovra_stop_bus_master(dovra_hw* hw, const char* function) {
    (void)dovra_fail(dovra_disable_pcie_master_generic(hw),
                     "PCI-E Master disable polling has failed.", function);
}

void dovra_stop_traffic(dovra_hw* hw, const char* function) {
    dovra_trace("Masking off all interrupts", function);
    dovra_write_reg(hw, DOVRA_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    dovra_write_reg(hw, DOVRA_RCTL, 0);
    dovra_write_reg(hw, DOVRA_TCTL, DOVRA_TCTL_PAD_SHORT_PACKETS);
    dovra_flush(hw);
}

void dovra_write_reg_preferring_io(dovra_hw* hw, uint32_t reg, uint32_t value) {
    if (dovra_write_reg_io(hw, reg, value) != VEK_SUCCESS) dovra_write_reg(hw, reg, value);
}

void dovra_silence_interrupts(dovra_hw* hw) {
    dovra_write_reg(hw, DOVRA_INTERRUPT_MASK_CLEAR, DOVRA_ALL_INTERRUPTS);
    dovra_read_reg(hw, DOVRA_INTERRUPT_CAUSE);
}

dovra_status dovra_wait_for_port_configuration(dovra_hw* hw, uint32_t port, const char* function) {
    const bool done = VekPoll(
        POLL_ORDER::READ_THEN_PAUSE, kConfigurationReads, kConfigurationPauseUs,
        [&] { return dovra_read_reg(hw, NVM_MANAGEMENT) & NVM_MANAGEMENT_PORT_0_DONE << port; });
    if (done) return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_RESET, "MNG configuration cycle has not completed.", function);
}

void dovra_prepare_id_led(dovra_hw* hw, const char* function) {
    (void)dovra_fail(hw->mac.ops.id_led_init(hw), "Error initializing identification LED",
                     function);
}

void dovra_zero_multicast_table(dovra_hw* hw, bool flush_each, const char* function) {
    dovra_trace("Zeroing the MTA", function);
    for (uint32_t index = 0; index < hw->mac.mta_reg_count; ++index) {
        dovra_write_reg_array(hw, DOVRA_MULTICAST_TABLE, index, 0);
        if (flush_each) dovra_flush(hw);
    }
}

void dovra_write_back_each_descriptor(dovra_hw* hw, uint32_t queue, uint32_t further_bits) {
    const uint32_t control = dovra_read_reg(hw, DOVRA_TXDCTL[queue]);
    dovra_write_reg(
        hw, DOVRA_TXDCTL[queue],
        PutBits(control, TXDCTL_WRITE_BACK_THRESHOLD, 1) | TXDCTL_IN_DESCRIPTORS | further_bits);
}

void dovra_write_second_arbiter(dovra_hw* hw, uint32_t value) {
    const bool multiple = GetBits(dovra_read_reg(hw, DOVRA_TCTL), TCTL_MULTIPLE_REQUESTS);
    dovra_write_reg(hw, DOVRA_TARC[1], PutBits(value, TARC_SINGLE_REQUEST, !multiple));
}

void dovra_let_phy_lead_link(dovra_hw* hw) {
    const uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | DOVRA_CTRL_SET_LINK_UP;
    dovra_write_reg(hw, DOVRA_CTRL, control & ~(DOVRA_CTRL_FORCE_SPEED | DOVRA_CTRL_FORCE_DUPLEX));
}

void dovra_clear_counters_up_to(dovra_hw* hw, DOVRA_COUNTERS last) {
    dovra_clear_hw_cntrs_base_generic(hw);
    for (const auto& group : kCounterGroups) {
        if (group.Name > last) break;
        for (uint32_t counter : group.Counters) dovra_read_reg(hw, counter);
    }
}
