#include "module0/hardware/qxv8lan/dovra_qxv8lan_filters.h"

#include "module0/hardware/common/dovra_filters.h"
#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy_access.h"
#include "module0/hardware/phy/dovra_phy_pages.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_registers.h"

namespace {

constexpr BIT_FIELD RCTL_STRIP_CRC = Bits(26, 26);
constexpr uint32_t ZWB2_SHARED_ADDRESSES = 0x5430;  // as if entry 0 were among them
constexpr BIT_FIELD FWSM_LAST_FREE_ADDRESS = Bits(9, 7);
constexpr uint32_t ALL_ADDRESSES_FREE = 0;
constexpr uint32_t NO_ADDRESS_FREE = 1;
constexpr uint32_t FILTER_DEBUG = 0x5F04;
constexpr BIT_FIELD FILTER_DEBUG_JUMBO = Bits(17, 14);
constexpr uint32_t ADDRESS_CRCS = 0x5F50;

constexpr uint32_t INTERCONNECT_CONTROL = 1;
constexpr BIT_FIELD INTERCONNECT_CONTROL_JUMBO = Bits(0, 0);
constexpr uint32_t INTERCONNECT_HALF_DUPLEX = 16;
constexpr BIT_FIELD INTERCONNECT_HALF_DUPLEX_GAP = Bits(11, 8);

constexpr uint32_t PYM_RECEIVE_PATH = dovra_phy_offset(769, 20);
constexpr BIT_FIELD PYM_RECEIVE_PATH_OFF = Bits(14, 14);
constexpr uint32_t PYM_RECEIVE_FIFO = dovra_phy_offset(776, 23);
constexpr uint32_t WAKEUP_ADDRESSES = 16;  // four registers each
constexpr uint16_t WAKEUP_ADDRESS_VALID = 0x8000;
constexpr uint32_t WAKEUP_MULTICAST_TABLE = 128;

constexpr uint32_t kCrcPolynomial = 0xEDB8'8320;
constexpr uint32_t kEntriesOfFirstArray = 16;
constexpr uint32_t kHalfDuplexGap = 0xB;

struct FRAME_SETTINGS {
    uint32_t FilterDebug;
    uint32_t SmbusControl;
    uint32_t TransmitGap;
    uint16_t ReceiveFifo;
};
constexpr FRAME_SETTINGS kJumboFrames = {0xE, 0x37, 0x1F, 0xF100};
constexpr FRAME_SETTINGS kStandardFrames = {0x0, 0x00, 0x08, 0x7E00};

dovra_receive_address ReadEntry(dovra_hw* hw, uint32_t base, uint32_t index) {
    return {dovra_read_reg_array(hw, base, 2 * index),
            dovra_read_reg_array(hw, base, 2 * index + 1)};
}

dovra_receive_address ReadOrdinaryEntry(dovra_hw* hw, uint32_t index) {
    if (index < kEntriesOfFirstArray) return ReadEntry(hw, DOVRA_RECEIVE_ADDRESSES, index);
    return ReadEntry(hw, DOVRA_RECEIVE_ADDRESSES_FROM_16, index - kEntriesOfFirstArray);
}

dovra_status WriteEntry(dovra_hw* hw, uint32_t base, uint32_t index, dovra_receive_address entry) {
    dovra_write_reg_array(hw, base, 2 * index, entry.low);
    dovra_flush(hw);
    dovra_write_reg_array(hw, base, 2 * index + 1, entry.high);
    dovra_flush(hw);
    return DOVRA_SUCCESS;
}

enum class SHARED_WRITE { DONE, NO_FLAG, LOCKED };

SHARED_WRITE WriteSharedEntry(dovra_hw* hw, uint32_t base, uint32_t index,
                              dovra_receive_address entry) {
    if (dovra_with_swflag(hw, [&] { return WriteEntry(hw, base, index, entry); }) !=
        DOVRA_SUCCESS) {
        return SHARED_WRITE::NO_FLAG;
    }
    const dovra_receive_address stored = ReadEntry(hw, base, index);
    return stored.low == entry.low && stored.high == entry.high ? SHARED_WRITE::DONE
                                                                : SHARED_WRITE::LOCKED;
}

dovra_status RefuseEntry(uint32_t index, const char* function = __builtin_FUNCTION()) {
    return VekTraceFailure(DOVRA_FAIL_CONFIG, VEK_TRACE_HARDWARE_CODE,
                           "%s: Failed to write receive address at index %d\n", function, index);
}

bool IsLeftToSoftware(dovra_hw* hw, uint32_t index) {
    const uint32_t last = GetBits(dovra_read_reg(hw, DOVRA_FWSM), FWSM_LAST_FREE_ADDRESS);
    return last == ALL_ADDRESSES_FREE || (last != NO_ADDRESS_FREE && index <= last);
}

// The caller holds the flag.
template <typename Work>
dovra_status WithWakeupWindow(dovra_hw* hw, Work work) {
    uint16_t saved = 0;
    const dovra_status status = dovra_enable_phy_wakeup_reg_access_qnl(hw, &saved);
    if (status != DOVRA_SUCCESS) return status;
    work();
    return dovra_disable_phy_wakeup_reg_access_qnl(hw, &saved);
}

void WriteWakeupPair(dovra_hw* hw, uint32_t reg, uint16_t first, uint16_t second) {
    (void)hw->phy.ops.write_reg_page(hw, dovra_phy_offset(DOVRA_PYM_WAKEUP_PAGE, reg), first);
    (void)hw->phy.ops.write_reg_page(hw, dovra_phy_offset(DOVRA_PYM_WAKEUP_PAGE, reg + 1), second);
}

void WriteWakeupDword(dovra_hw* hw, uint32_t reg, uint32_t value) {
    WriteWakeupPair(hw, reg, static_cast<uint16_t>(value), static_cast<uint16_t>(value >> 16));
}

void CopyMulticastTable(dovra_hw* hw) {
    for (uint32_t i = 0; i < hw->mac.mta_reg_count; ++i) {
        WriteWakeupDword(hw, WAKEUP_MULTICAST_TABLE + 2 * i, hw->mac.mta_shadow[i]);
    }
}

void CopyAddresses(dovra_hw* hw) {
    for (uint32_t index = 0; index < hw->mac.rar_entry_count; ++index) {
        const dovra_receive_address entry = ReadOrdinaryEntry(hw, index);
        const uint32_t reg = WAKEUP_ADDRESSES + 4 * index;
        WriteWakeupDword(hw, reg, entry.low);
        WriteWakeupPair(hw, reg + 2, static_cast<uint16_t>(entry.high),
                        entry.high & DOVRA_RECEIVE_ADDRESS_VALID ? WAKEUP_ADDRESS_VALID : 0);
    }
}

void WriteAddressCrcs(dovra_hw* hw) {
    for (uint32_t index = 0; index < hw->mac.rar_entry_count; ++index) {
        const dovra_receive_address entry = ReadOrdinaryEntry(hw, index);
        if ((entry.high & DOVRA_RECEIVE_ADDRESS_VALID) == 0) continue;
        const uint64_t packed = uint64_t{entry.high} << 32 | entry.low;
        uint8_t address[DOVRA_ADDRESS_BYTES];
        for (uint32_t i = 0; i < DOVRA_ADDRESS_BYTES; ++i)
            address[i] = static_cast<uint8_t>(packed >> 8 * i);
        dovra_write_reg_array(hw, ADDRESS_CRCS, index, dovra_calc_rx_da_crc(address));
    }
}

dovra_status PutInterconnectField(dovra_hw* hw, uint32_t reg, BIT_FIELD field, uint32_t bits) {
    uint16_t value = 0;
    const dovra_status status = dovra_read_vlsk_reg_generic(hw, reg, &value);
    return status != DOVRA_SUCCESS
               ? status
               : dovra_write_vlsk_reg_generic(hw, reg, PutBits(value, field, bits));
}

// A register that cannot be read counts as 0.
uint16_t PeekPhy(dovra_hw* hw, uint32_t offset) {
    uint16_t value = 0;
    (void)hw->phy.ops.read_reg(hw, offset, &value);
    return value;
}

dovra_status PutPhyField(dovra_hw* hw, uint32_t offset, BIT_FIELD field, uint32_t bits) {
    return hw->phy.ops.write_reg(hw, offset, PutBits(PeekPhy(hw, offset), field, bits));
}

dovra_status SetFrameSize(dovra_hw* hw, bool jumbo) {
    const FRAME_SETTINGS& settings = jumbo ? kJumboFrames : kStandardFrames;
    dovra_write_reg(
        hw, FILTER_DEBUG,
        PutBits(dovra_read_reg(hw, FILTER_DEBUG), FILTER_DEBUG_JUMBO, settings.FilterDebug));
    dovra_write_reg(hw, DOVRA_RCTL, PutBits(dovra_read_reg(hw, DOVRA_RCTL), RCTL_STRIP_CRC, jumbo));

    dovra_status status =
        PutInterconnectField(hw, INTERCONNECT_CONTROL, INTERCONNECT_CONTROL_JUMBO, jumbo);
    if (status != DOVRA_SUCCESS) return status;
    status = PutInterconnectField(hw, INTERCONNECT_HALF_DUPLEX, INTERCONNECT_HALF_DUPLEX_GAP,
                                  kHalfDuplexGap);
    if (status != DOVRA_SUCCESS) return status;

    status = PutPhyField(hw, PYM_SMBUS_CONTROL, PYM_SMBUS_CONTROL_JUMBO, settings.SmbusControl);
    if (status != DOVRA_SUCCESS) return status;
    status = PutPhyField(hw, PYM_INTERCONNECT_MODE, PYM_INTERCONNECT_MODE_STANDARD_FRAMES, !jumbo);
    if (status != DOVRA_SUCCESS) return status;
    status = PutPhyField(hw, PYM_TRANSMIT_FIFO, PYM_TRANSMIT_FIFO_GAP, settings.TransmitGap);
    if (status != DOVRA_SUCCESS) return status;
    status = hw->phy.ops.write_reg(hw, PYM_RECEIVE_FIFO, settings.ReceiveFifo);
    if (status != DOVRA_SUCCESS) return status;
    return PutPhyField(hw, PYM_POWER_CONTROL, PYM_POWER_CONTROL_JUMBO, jumbo);
}

}  // namespace

dovra_status dovra_rar_set_zwb2lan(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    const dovra_receive_address entry = dovra_pack_receive_address(address);
    if (index == 0) return WriteEntry(hw, DOVRA_RECEIVE_ADDRESSES, 0, entry);
    if (index >= hw->mac.rar_entry_count) return RefuseEntry(index);

    const SHARED_WRITE outcome = WriteSharedEntry(hw, ZWB2_SHARED_ADDRESSES, index, entry);
    if (outcome == SHARED_WRITE::LOCKED) {
        VekDebugPrint(VEK_TRACE_HARDWARE_CODE,
                      "%s: SHRA[%d] might be locked by Qerin - FWSM=0x%8.8x\n", __func__, index - 1,
                      dovra_read_reg(hw, DOVRA_FWSM));
    }
    return outcome == SHARED_WRITE::DONE ? DOVRA_SUCCESS : RefuseEntry(index);
}

dovra_status dovra_rar_set_zwb_dmk(dovra_hw* hw, const uint8_t* address, uint32_t index) {
    VekTraceEntry();
    const dovra_receive_address entry = dovra_pack_receive_address(address);
    if (index == 0) return WriteEntry(hw, DOVRA_RECEIVE_ADDRESSES, 0, entry);
    const bool written =
        index < hw->mac.rar_entry_count && IsLeftToSoftware(hw, index) &&
        WriteSharedEntry(hw, DOVRA_RECEIVE_ADDRESSES, index, entry) == SHARED_WRITE::DONE;
    return written ? DOVRA_SUCCESS : RefuseEntry(index);
}

void dovra_update_mc_addr_list_zwb2lan(dovra_hw* hw, const uint8_t* addresses, uint32_t count) {
    VekTraceEntry();
    dovra_update_mc_addr_list_generic(hw, addresses, count);
    (void)dovra_with_swflag(hw,
                            [&] { return WithWakeupWindow(hw, [&] { CopyMulticastTable(hw); }); });
}

void dovra_copy_rx_addrs_to_phy_qxv8lan(dovra_hw* hw) {
    VekTraceEntry();
    (void)dovra_with_swflag(hw, [&] { return WithWakeupWindow(hw, [&] { CopyAddresses(hw); }); });
}

uint32_t dovra_calc_rx_da_crc(const uint8_t* address) {
    VekTraceEntry();
    uint32_t crc = UINT32_MAX;
    for (uint32_t i = 0; i < DOVRA_ADDRESS_BYTES; ++i) {
        crc ^= address[i];
        for (uint32_t bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? kCrcPolynomial : 0);
    }
    return ~crc;
}

dovra_status dovra_sdy_jumbo_workaround_qxv8lan(dovra_hw* hw, bool enable) {
    VekTraceEntry();
    if (hw->mac.type < dovra_zwb2lan || hw->mac.type > dovra_zwb_rqk) return DOVRA_SUCCESS;
    const uint16_t path = PeekPhy(hw, PYM_RECEIVE_PATH);
    dovra_status status =
        hw->phy.ops.write_reg(hw, PYM_RECEIVE_PATH, PutBits(path, PYM_RECEIVE_PATH_OFF, 1));
    if (status != DOVRA_SUCCESS) return status;
    if (enable) {
        WriteAddressCrcs(hw);
        dovra_copy_rx_addrs_to_phy_qxv8lan(hw);
    }
    status = SetFrameSize(hw, enable);
    if (status != DOVRA_SUCCESS) return status;
    return hw->phy.ops.write_reg(hw, PYM_RECEIVE_PATH, PutBits(path, PYM_RECEIVE_PATH_OFF, 0));
}
