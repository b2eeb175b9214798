#include "module0/hardware/k365/dovra_K365_eee.h"

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/hardware/phy/dovra_phy_registers.h"

namespace {

constexpr uint32_t LPI_CONTROL = 0x0E30;
constexpr uint32_t LPI_CONTROL_ALL = 0x0007'0000;  // flow control, receive, transmit
constexpr uint32_t EEE_STATUS = 0x0E34;
constexpr uint32_t EEE_STATUS_CLOCK_STOP = 0x0080'0000;
constexpr uint32_t PHY_CONFIGURATION = 0x0E38;
constexpr BIT_FIELD PHY_CONFIGURATION_EEE_1000 = Bits(3, 3);
constexpr BIT_FIELD PHY_CONFIGURATION_EEE_100 = Bits(2, 2);

constexpr uint16_t M88_EEE_PAGE = 18;
constexpr uint32_t M88_EEE_CONTROL = 0;
constexpr BIT_FIELD M88_EEE_CONTROL_MASTER = Bits(0, 0);

constexpr uint8_t MMD_PCS = 3;
constexpr uint16_t PCS_STATUS = 1;
constexpr BIT_FIELD PCS_STATUS_LPI_RECEIVED = Bits(11, 10);

constexpr uint8_t MMD_NEGOTIATION = 7;
constexpr uint16_t EEE_ADVERTISEMENT = 0x3C;
constexpr BIT_FIELD EEE_ADVERTISEMENT_1000 = Bits(2, 2);
constexpr BIT_FIELD EEE_ADVERTISEMENT_100 = Bits(1, 1);

bool HasM88WithEee(const dovra_hw* hw) {
    return hw->phy.media_type == dovra_media_copper &&
           (hw->phy.id == DOVRA_PHY_ID_M88E1543 || hw->phy.id == DOVRA_PHY_ID_M88E1512);
}

dovra_status SwitchOnInM88(dovra_hw* hw) {
    dovra_status status = hw->phy.ops.write_reg(hw, DOVRA_M88_PAGE, M88_EEE_PAGE);
    if (status == DOVRA_SUCCESS)
        status = dovra_update_phy_reg(hw, M88_EEE_CONTROL, {{M88_EEE_CONTROL_MASTER, 1}});
    return dovra_back_to_first_page_K365(hw, status);
}

}  // namespace

dovra_status dovra_set_eee_k475(dovra_hw* hw, bool advertise_1000, bool advertise_100) {
    VekTraceEntry();
    if (hw->mac.type < dovra_K475 || hw->phy.media_type != dovra_media_copper) return DOVRA_SUCCESS;
    const bool on = !hw->dev_spec.K365.eee_disabled;
    uint32_t configuration = dovra_read_reg(hw, PHY_CONFIGURATION);
    const uint32_t control = dovra_read_reg(hw, LPI_CONTROL);
    if (on && (dovra_read_reg(hw, EEE_STATUS) & EEE_STATUS_CLOCK_STOP))
        dovra_trace("LPI Clock Stop Bit should not be set!");

    configuration = PutBits(configuration, PHY_CONFIGURATION_EEE_1000, on && advertise_1000);
    configuration = PutBits(configuration, PHY_CONFIGURATION_EEE_100, on && advertise_100);
    dovra_write_reg(hw, PHY_CONFIGURATION, configuration);
    dovra_write_reg(hw, LPI_CONTROL, on ? control | LPI_CONTROL_ALL : control & ~LPI_CONTROL_ALL);
    dovra_read_reg(hw, PHY_CONFIGURATION);
    dovra_read_reg(hw, LPI_CONTROL);
    return DOVRA_SUCCESS;
}

dovra_status dovra_set_eee_k476(dovra_hw* hw, bool advertise_1000, bool advertise_100) {
    VekTraceEntry();
    if (!HasM88WithEee(hw)) return DOVRA_SUCCESS;
    const bool on = !hw->dev_spec.K365.eee_disabled;
    dovra_status status = on ? SwitchOnInM88(hw) : DOVRA_SUCCESS;
    if (status != DOVRA_SUCCESS) return status;

    uint16_t advertised = 0;
    status = dovra_read_xmdio_reg(hw, EEE_ADVERTISEMENT, MMD_NEGOTIATION, &advertised);
    if (status != DOVRA_SUCCESS) return status;
    advertised = PutBits(advertised, EEE_ADVERTISEMENT_1000, on && advertise_1000);
    advertised = PutBits(advertised, EEE_ADVERTISEMENT_100, on && advertise_100);
    return dovra_write_xmdio_reg(hw, EEE_ADVERTISEMENT, MMD_NEGOTIATION, advertised);
}

dovra_status dovra_get_eee_status_k476(dovra_hw* hw, bool* active) {
    VekTraceEntry();
    if (!HasM88WithEee(hw)) return DOVRA_SUCCESS;
    uint16_t state = 0;
    const dovra_status status = dovra_read_xmdio_reg(hw, PCS_STATUS, MMD_PCS, &state);
    if (status == DOVRA_SUCCESS) *active = GetBits(state, PCS_STATUS_LPI_RECEIVED) != 0;
    return status;
}
