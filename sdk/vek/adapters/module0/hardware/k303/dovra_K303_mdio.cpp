#include "module0/hardware/k303/dovra_K303_mdio.h"

#include "module0/hardware/common/dovra_glue.h"

namespace {

constexpr uint32_t CTRL_MDC_OUTPUT = 0x0200'0000;
constexpr uint32_t CTRL_MDIO_OUTPUT = 0x0100'0000;
constexpr uint32_t CTRL_MDC = 0x0020'0000;
constexpr BIT_FIELD CTRL_MDIO = Bits(20, 20);

// A read sends its frame only up to the register.
constexpr BIT_FIELD FRAME_START = Bits(31, 30);
constexpr BIT_FIELD FRAME_OPCODE = Bits(29, 28);
constexpr BIT_FIELD FRAME_PHY = Bits(27, 23);
constexpr BIT_FIELD FRAME_REGISTER = Bits(22, 18);
constexpr BIT_FIELD FRAME_TURNAROUND = Bits(17, 16);
constexpr BIT_FIELD FRAME_DATA = Bits(15, 0);
constexpr uint32_t START = 1;
constexpr uint32_t OPCODE_WRITE = 1;
constexpr uint32_t OPCODE_READ = 2;
constexpr uint32_t TURNAROUND = 2;
constexpr uint32_t PREAMBLE = 0xFFFF'FFFF;

constexpr uint32_t kFrameBits = 32;
constexpr uint32_t kHeaderBits = 14;
constexpr uint32_t kDataBits = 16;
constexpr uint32_t kPinSettleUs = 10;

void DrivePins(dovra_hw* hw, uint32_t control) {
    dovra_write_reg(hw, DOVRA_CTRL, control);
    dovra_flush(hw);
    VekDelayMicroseconds(kPinSettleUs);
}

void dovra_mdc_high_K303(dovra_hw* hw, const uint32_t* control) {
    DrivePins(hw, *control | CTRL_MDC);
}

void dovra_mdc_low_K303(dovra_hw* hw, const uint32_t* control) {
    DrivePins(hw, *control & ~CTRL_MDC);
}

void PulseClock(dovra_hw* hw, uint32_t control) {
    dovra_mdc_high_K303(hw, &control);
    dovra_mdc_low_K303(hw, &control);
}

void dovra_mdio_shift_out_K303(dovra_hw* hw, uint32_t value, uint32_t count) {
    uint32_t control = dovra_read_reg(hw, DOVRA_CTRL) | CTRL_MDIO_OUTPUT | CTRL_MDC_OUTPUT;
    for (uint32_t bit = count; bit-- > 0;) {
        control = PutBits(control, CTRL_MDIO, value >> bit);
        DrivePins(hw, control);
        PulseClock(hw, control);
    }
}

uint16_t dovra_mdio_shift_in_K303(dovra_hw* hw) {
    uint32_t control = PutBits(dovra_read_reg(hw, DOVRA_CTRL) & ~CTRL_MDIO_OUTPUT, CTRL_MDIO, 0);
    dovra_write_reg(hw, DOVRA_CTRL, control);
    dovra_flush(hw);
    PulseClock(hw, control);  // the turnaround

    uint16_t data = 0;
    for (uint32_t bit = 0; bit < kDataBits; ++bit) {
        dovra_mdc_high_K303(hw, &control);
        control = dovra_read_reg(hw, DOVRA_CTRL);
        dovra_mdc_low_K303(hw, &control);
        data = data << 1 | GetBits(control, CTRL_MDIO);
    }
    PulseClock(hw, control);
    return data;
}

dovra_status CheckRegister(uint32_t reg, const char* function = __builtin_FUNCTION()) {
    if (reg <= MaxBits(FRAME_REGISTER)) return DOVRA_SUCCESS;
    return VekTraceFailure(DOVRA_FAIL_PARAM, VEK_TRACE_HARDWARE_CODE,
                           "%s: PHY Address %d is out of range\n", function, reg);
}

uint32_t Header(const dovra_hw* hw, uint32_t opcode, uint32_t reg) {
    const uint32_t frame = PutBits(PutBits(0u, FRAME_START, START), FRAME_OPCODE, opcode);
    return PutBits(PutBits(frame, FRAME_PHY, hw->phy.addr), FRAME_REGISTER, reg);
}

}  // namespace

dovra_status dovra_read_phy_reg_K303(dovra_hw* hw, uint32_t reg, uint16_t* data) {
    VekTraceEntry();
    const dovra_status status = CheckRegister(reg);
    if (status != DOVRA_SUCCESS) return status;
    dovra_mdio_shift_out_K303(hw, PREAMBLE, kFrameBits);
    dovra_mdio_shift_out_K303(hw, Header(hw, OPCODE_READ, reg) >> (kFrameBits - kHeaderBits),
                              kHeaderBits);
    *data = dovra_mdio_shift_in_K303(hw);
    return DOVRA_SUCCESS;
}

dovra_status dovra_write_phy_reg_K303(dovra_hw* hw, uint32_t reg, uint16_t value) {
    VekTraceEntry();
    const dovra_status status = CheckRegister(reg);
    if (status != DOVRA_SUCCESS) return status;
    const uint32_t frame = PutBits(Header(hw, OPCODE_WRITE, reg), FRAME_TURNAROUND, TURNAROUND);
    dovra_mdio_shift_out_K303(hw, PREAMBLE, kFrameBits);
    dovra_mdio_shift_out_K303(hw, PutBits(frame, FRAME_DATA, value), kFrameBits);
    return DOVRA_SUCCESS;
}
