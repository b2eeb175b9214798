#include "module0/hardware/phy/dovra_phy_access.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t MDIO = 0x0020;
constexpr BIT_FIELD MDIO_ERROR = Bits(30, 30);
constexpr BIT_FIELD MDIO_READY = Bits(28, 28);
constexpr BIT_FIELD MDIO_OPCODE = Bits(27, 26);
constexpr BIT_FIELD MDIO_PHY = Bits(25, 21);
constexpr BIT_FIELD MDIO_REGISTER = Bits(20, 16);
constexpr BIT_FIELD MDIO_DATA = Bits(15, 0);
constexpr uint32_t MDIO_WRITE = 1;
constexpr uint32_t MDIO_READ = 2;

constexpr uint32_t I2C = 0x1028;
constexpr BIT_FIELD I2C_ERROR = Bits(31, 31);
constexpr BIT_FIELD I2C_READY = Bits(29, 29);
constexpr BIT_FIELD I2C_READ = Bits(27, 27);
constexpr BIT_FIELD I2C_PHY = Bits(26, 24);
constexpr BIT_FIELD I2C_MODULE_OFFSET = Bits(24, 16);  // in place of PHY and register
constexpr BIT_FIELD I2C_REGISTER = Bits(23, 16);
constexpr BIT_FIELD I2C_DATA = Bits(15, 0);  // a PHY register's high byte comes first
constexpr BIT_FIELD I2C_FIRST_BYTE = Bits(7, 0);

constexpr uint32_t INTERCONNECT = 0x0034;
constexpr BIT_FIELD INTERCONNECT_READ = Bits(21, 21);
constexpr BIT_FIELD INTERCONNECT_REGISTER = Bits(20, 16);
constexpr BIT_FIELD INTERCONNECT_DATA = Bits(15, 0);

constexpr uint32_t MPHY_CONTROL = 0x0024;
constexpr BIT_FIELD MPHY_LOCKED = Bits(31, 31);
constexpr BIT_FIELD MPHY_OPEN = Bits(30, 30);
constexpr BIT_FIELD MPHY_WRITE_FLAG = Bits(29, 29);
constexpr BIT_FIELD MPHY_BUSY = Bits(16, 16);
constexpr BIT_FIELD MPHY_ADDRESS = Bits(15, 0);
constexpr uint32_t MPHY_DATA = 0x0E10;

constexpr uint32_t kMdioPolls = 1'920;
constexpr uint32_t kI2cPolls = 200;
constexpr uint32_t kPollUs = 50;
constexpr uint8_t kLastSlowK367Revision = 2;
constexpr uint32_t kSlowK367Ms = 10;
constexpr uint32_t kZwb2RestUs = 100;
constexpr uint32_t kInterconnectUs = 2;
constexpr uint32_t kMphyPolls = 2;
constexpr uint32_t kMphyPauseUs = 20;

// *data goes out with the command, and is replaced by the answer's on success.
dovra_status mdio_transaction(dovra_hw* hw, uint32_t opcode, uint32_t reg, uint16_t* data,
                              const char* caller) {
    // The further bits would address another PHY.
    if (reg > MaxBits(MDIO_REGISTER)) return DOVRA_FAIL_PHY;
    uint32_t word = PutBits(0u, MDIO_DATA, *data);
    word = PutBits(word, MDIO_REGISTER, reg);
    word = PutBits(word, MDIO_PHY, hw->phy.addr);
    // Behind a command that was not sent, the register still has the answer to the last one.
    word = PutBits(word, MDIO_OPCODE, opcode);
    if (dovra_write_nvm_reg(hw, MDIO, word) != DOVRA_SUCCESS) return DOVRA_FAIL_PHY;
    if (hw->phy.type == dovra_phy_K367 && hw->revision_id <= kLastSlowK367Revision) {
        VekDelayMilliseconds(kSlowK367Ms);
    }

    const bool ready = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kMdioPolls, kPollUs, [&] {
        word = dovra_read_reg(hw, MDIO);
        return GetBits(word, MDIO_READY) != 0;
    });
    const char* const verb = opcode == MDIO_READ ? "Read" : "Write";
    if (!ready)
        return VekTraceFailure(DOVRA_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                               "%s: MDI %s did not complete\n", caller, verb);
    if (GetBits(word, MDIO_ERROR)) return dovra_fail(DOVRA_FAIL_PHY, "MDI Error", caller);
    if (GetBits(word, MDIO_REGISTER) != reg) {
        return VekTraceFailure(DOVRA_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                               "%s: MDI %s offset error - requested %d, returned %d\n", caller,
                               verb, reg, GetBits(word, MDIO_REGISTER));
    }
    *data = static_cast<uint16_t>(GetBits(word, MDIO_DATA));
    if (hw->mac.type == dovra_zwb2lan) VekDelayMicroseconds(kZwb2RestUs);
    return DOVRA_SUCCESS;
}

uint16_t swap_bytes(uint32_t word) {
    return static_cast<uint16_t>(GetBits(word, Bits(7, 0)) << 8 | GetBits(word, Bits(15, 8)));
}

// All ones is a lost reading; the next command would meet this one on the bus.
bool is_i2c_ready(uint32_t answer) { return answer != UINT32_MAX && GetBits(answer, I2C_READY); }

uint32_t i2c_phy_command(const dovra_hw* hw, uint32_t reg) {
    return PutBits(PutBits(0u, I2C_REGISTER, reg), I2C_PHY, hw->phy.addr);
}

dovra_status i2c_outcome(bool done, uint32_t answer, const char* verb, const char* caller) {
    if (!done)
        return VekTraceFailure(DOVRA_FAIL_PHY, VEK_TRACE_HARDWARE_CODE,
                               "%s: I2CCMD %s did not complete\n", caller, verb);
    if (GetBits(answer, I2C_ERROR)) {
        return dovra_fail(DOVRA_FAIL_PHY, "I2CCMD Error bit set", caller);
    }
    return DOVRA_SUCCESS;
}

dovra_status i2c_transaction(dovra_hw* hw, uint32_t command, uint32_t* answer, const char* caller) {
    if (dovra_write_nvm_reg(hw, I2C, command) != DOVRA_SUCCESS) return DOVRA_FAIL_PHY;
    const bool done = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kI2cPolls, kPollUs, [&] {
        *answer = dovra_read_reg(hw, I2C);
        return is_i2c_ready(*answer);
    });
    return i2c_outcome(done, *answer, GetBits(command, I2C_READ) ? "Read" : "Write", caller);
}

dovra_status check_module_offset(uint16_t offset, const char* caller) {
    if (offset <= MaxBits(I2C_MODULE_OFFSET)) return DOVRA_SUCCESS;
    return dovra_fail(DOVRA_FAIL_PHY, "I2CCMD command address exceeds upper limit", caller);
}

template <typename Work>
dovra_status unless_semaphore_is_missing(dovra_hw* hw, bool locked, Work work) {
    if (!locked && hw->phy.ops.acquire == nullptr) return DOVRA_SUCCESS;
    return dovra_with_phy_semaphore(hw, locked, work);
}

dovra_status select_ovq_page(dovra_hw* hw, uint32_t offset) {
    if (offset <= DOVRA_MII_LAST_UNPAGED) return DOVRA_SUCCESS;
    return dovra_write_phy_reg_mdic(hw, DOVRA_OVQ_PAGE, static_cast<uint16_t>(offset));
}

dovra_status select_nz52t_page(dovra_hw* hw, uint32_t offset) {
    const auto page = static_cast<uint16_t>(GetBits(offset, DOVRA_NZ52T_OFFSET_PAGE));
    return dovra_write_phy_reg_mdic(hw, DOVRA_M88_PAGE, page);
}

void send_to_interconnect(dovra_hw* hw, uint32_t offset, uint32_t command) {
    dovra_write_reg(hw, INTERCONNECT, PutBits(command, INTERCONNECT_REGISTER, offset));
    dovra_flush(hw);
    VekDelayMicroseconds(kInterconnectUs);
}

// Opens the mPHY, points its data register at `address`, runs `move_data` and locks it.
template <typename Move>
dovra_status access_mphy(dovra_hw* hw, uint32_t address, bool write_flag, Move move_data) {
    if (!dovra_is_mphy_ready(hw)) return DOVRA_FAIL_PHY;
    uint32_t control = dovra_read_reg(hw, MPHY_CONTROL);
    const bool was_locked = GetBits(control, MPHY_LOCKED);
    if (was_locked) {
        if (!dovra_is_mphy_ready(hw)) return DOVRA_FAIL_PHY;
        control = PutBits(control, MPHY_OPEN, 1);
        dovra_write_reg(hw, MPHY_CONTROL, control);
    }

    if (!dovra_is_mphy_ready(hw)) return DOVRA_FAIL_PHY;
    control = PutBits(control, MPHY_WRITE_FLAG, write_flag);
    dovra_write_reg(hw, MPHY_CONTROL, PutBits(control, MPHY_ADDRESS, address));
    if (!dovra_is_mphy_ready(hw)) return DOVRA_FAIL_PHY;
    move_data();

    if (was_locked && !dovra_is_mphy_ready(hw)) return DOVRA_FAIL_PHY;
    dovra_write_reg(hw, MPHY_CONTROL, PutBits(0u, MPHY_LOCKED, 1));
    return DOVRA_SUCCESS;
}

}  // namespace

dovra_status dovra_read_phy_reg_mdic(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    uint16_t answer = 0;
    const dovra_status status = mdio_transaction(hw, MDIO_READ, reg, &answer, __func__);
    if (status == DOVRA_SUCCESS) *data = answer;
    return status;
}

dovra_status dovra_write_phy_reg_mdic(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    return mdio_transaction(hw, MDIO_WRITE, reg, &value, __func__);
}

dovra_status dovra_set_page_ovq(dovra_hw* hw, uint16_t page) {
    VekTraceEntry();
    VekDebugPrint(VEK_TRACE_HARDWARE_CODE, "%s: Setting page 0x%x\n", __func__, page);
    hw->phy.addr = 1;
    return dovra_write_phy_reg_mdic(hw, DOVRA_OVQ_PAGE, page);
}

uint16_t dovra_read_interconnect(dovra_hw* hw, uint32_t offset) {
    send_to_interconnect(hw, offset, PutBits(0u, INTERCONNECT_READ, 1));
    return static_cast<uint16_t>(GetBits(dovra_read_reg(hw, INTERCONNECT), INTERCONNECT_DATA));
}

void dovra_write_interconnect(dovra_hw* hw, uint32_t offset, uint16_t value) {
    send_to_interconnect(hw, offset, PutBits(0u, INTERCONNECT_DATA, value));
}

dovra_status dovra_read_phy_reg_i2c(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    uint32_t answer = 0;
    const uint32_t command = PutBits(i2c_phy_command(hw, reg), I2C_READ, 1);
    const dovra_status status = i2c_transaction(hw, command, &answer, __func__);
    if (status == DOVRA_SUCCESS) *data = swap_bytes(answer);
    return status;
}

dovra_status dovra_write_phy_reg_i2c(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    // Address 0 is the module's own EEPROM.
    if (hw->phy.addr == 0 || hw->phy.addr > MaxBits(I2C_PHY)) {
        return VekTraceFailure(DOVRA_FAIL_CONFIG, VEK_TRACE_HARDWARE_CODE,
                               "%s: PHY I2C Address %d is out of range.\n", __func__, hw->phy.addr);
    }
    uint32_t answer = 0;
    const uint32_t command = PutBits(i2c_phy_command(hw, reg), I2C_DATA, swap_bytes(value));
    return i2c_transaction(hw, command, &answer, __func__);
}

dovra_status dovra_read_sfp_data_byte(dovra_hw* hw, uint16_t offset, uint8_t* data) {
    VekTraceEntry();
    dovra_status status = check_module_offset(offset, __func__);
    if (status != DOVRA_SUCCESS) return status;
    uint32_t answer = 0;
    const uint32_t command = PutBits(PutBits(0u, I2C_MODULE_OFFSET, offset), I2C_READ, 1);
    status = i2c_transaction(hw, command, &answer, __func__);
    if (status == DOVRA_SUCCESS) *data = static_cast<uint8_t>(GetBits(answer, I2C_FIRST_BYTE));
    return status;
}

// A command moves two bytes, so the second is read first. Both phases share the polls.
dovra_status dovra_write_sfp_data_byte(dovra_hw* hw, uint16_t offset, uint8_t value) {
    VekTraceEntry();
    const dovra_status status = check_module_offset(offset, __func__);
    if (status != DOVRA_SUCCESS) return status;
    const uint32_t command = PutBits(0u, I2C_MODULE_OFFSET, offset);
    const uint32_t read = PutBits(command, I2C_READ, 1);
    if (dovra_write_nvm_reg(hw, I2C, read) != DOVRA_SUCCESS) return DOVRA_FAIL_PHY;

    uint32_t answer = 0;
    const bool done = VekPoll(POLL_ORDER::PAUSE_THEN_READ, kI2cPolls, kPollUs, [&] {
        answer = dovra_read_reg(hw, I2C);
        if (!is_i2c_ready(answer)) return false;
        // After a failed read the second byte is unknown and must not be written.
        if (!GetBits(answer, I2C_READ) || GetBits(answer, I2C_ERROR)) return true;
        const uint32_t bytes = PutBits(GetBits(answer, I2C_DATA), I2C_FIRST_BYTE, value);
        dovra_write_reg(hw, I2C, PutBits(command, I2C_DATA, bytes));
        return false;
    });
    return i2c_outcome(done, answer, "Write", __func__);
}

dovra_status dovra_read_phy_reg_m88(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, false, [&] {
        return dovra_read_phy_reg_mdic(hw, GetBits(reg, DOVRA_PHY_OFFSET_REGISTER), data);
    });
}

dovra_status dovra_write_phy_reg_m88(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, false, [&] {
        return dovra_write_phy_reg_mdic(hw, GetBits(reg, DOVRA_PHY_OFFSET_REGISTER), value);
    });
}

dovra_status __dovra_read_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, locked, [&] {
        const dovra_status status = select_ovq_page(hw, offset);
        if (status != DOVRA_SUCCESS) return status;
        return dovra_read_phy_reg_mdic(hw, GetBits(offset, DOVRA_PHY_OFFSET_REGISTER), data);
    });
}

dovra_status __dovra_write_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, locked, [&] {
        const dovra_status status = select_ovq_page(hw, offset);
        if (status != DOVRA_SUCCESS) return status;
        return dovra_write_phy_reg_mdic(hw, GetBits(offset, DOVRA_PHY_OFFSET_REGISTER), value);
    });
}

dovra_status dovra_read_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_phy_reg_ovq(hw, offset, data, false);
}

dovra_status dovra_write_phy_reg_ovq(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_phy_reg_ovq(hw, offset, value, false);
}

dovra_status dovra_read_phy_reg_ovq_locked(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_phy_reg_ovq(hw, offset, data, true);
}

dovra_status dovra_write_phy_reg_ovq_locked(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_phy_reg_ovq(hw, offset, value, true);
}

dovra_status dovra_read_phy_reg_nz52t(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false, [&] {
        const dovra_status status = select_nz52t_page(hw, offset);
        if (status != DOVRA_SUCCESS) return status;
        return dovra_read_phy_reg_mdic(hw, GetBits(offset, DOVRA_NZ52T_OFFSET_REGISTER), data);
    });
}

dovra_status dovra_write_phy_reg_nz52t(dovra_hw* hw, uint32_t offset, uint16_t value) {
    VekTraceEntry();
    return dovra_with_phy_semaphore(hw, false, [&] {
        const dovra_status status = select_nz52t_page(hw, offset);
        if (status != DOVRA_SUCCESS) return status;
        return dovra_write_phy_reg_mdic(hw, GetBits(offset, DOVRA_NZ52T_OFFSET_REGISTER), value);
    });
}

dovra_status __dovra_read_vlsk_reg(dovra_hw* hw, uint32_t offset, uint16_t* data, bool locked) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, locked, [&] {
        *data = dovra_read_interconnect(hw, offset);
        return DOVRA_SUCCESS;
    });
}

dovra_status __dovra_write_vlsk_reg(dovra_hw* hw, uint32_t offset, uint16_t value, bool locked) {
    VekTraceEntry();
    return unless_semaphore_is_missing(hw, locked, [&] {
        dovra_write_interconnect(hw, offset, value);
        return DOVRA_SUCCESS;
    });
}

dovra_status dovra_read_vlsk_reg_generic(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_vlsk_reg(hw, offset, data, false);
}

dovra_status dovra_write_vlsk_reg_generic(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_vlsk_reg(hw, offset, value, false);
}

dovra_status dovra_read_vlsk_reg_locked(dovra_hw* hw, uint32_t offset, uint16_t* data) {
    return __dovra_read_vlsk_reg(hw, offset, data, true);
}

dovra_status dovra_write_vlsk_reg_locked(dovra_hw* hw, uint32_t offset, uint16_t value) {
    return __dovra_write_vlsk_reg(hw, offset, value, true);
}

dovra_status dovra_read_phy_reg_mphy(dovra_hw* hw, uint32_t address, uint32_t* data,
                                     bool write_flag) {
    VekTraceEntry();
    return access_mphy(hw, address, false, [&] { *data = dovra_read_reg(hw, MPHY_DATA); });
}

dovra_status dovra_write_phy_reg_mphy(dovra_hw* hw, uint32_t address, uint32_t data,
                                      bool write_flag) {
    VekTraceEntry();
    return access_mphy(hw, address, write_flag, [&] { dovra_write_reg(hw, MPHY_DATA, data); });
}

bool dovra_is_mphy_ready(dovra_hw* hw) {
    VekTraceEntry();
    const bool ready = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kMphyPolls, kMphyPauseUs, [&] {
        return !GetBits(dovra_read_reg(hw, MPHY_CONTROL), MPHY_BUSY);
    });
    if (!ready) dovra_trace("ERROR READING mPHY control register, phy is busy.");
    return ready;
}
