/*
 * Maps a port's device ID to its role and media type through one fixed table, and reads the
 * silicon revision from the fuses. The role and media lookups share KindOf, so a new board needs a
 * single row here. Nothing is cached: each lookup searches the table again.
 */
#include "module3/hardware/v345/lorvex_V345_roles.h"

#include "module3/hardware/common/lorvex_glue.h"
#include "module3/hardware/phy/lorvex_phy_codes.h"
#include "vek/pci_ids.h"

namespace {

using enum lorvex_role;

constexpr uint32_t FUSES = 0x11158;
// A fuse value of 0x40 gives revision 1, and 0xC0 gives 3.
constexpr BIT_FIELD FUSES_REVISION = Bits(7, 6);

struct PORT_KIND {
    uint16_t DeviceId;
    lorvex_role Role;
    uint32_t Media;
};

constexpr PORT_KIND kPortKinds[] = {
    {VEK_DEVICE_V345X_K1, X_KR_FIRST, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345X_K2, X_KX4, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345X_K3, X_KR_SECOND, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345X_P1, X_SFP, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V345X_T1, X_COPPER_FIRST, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V345X_T2, X_COPPER_SECOND, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V345A_K1, A_KR, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345A_K2, A_KR, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345A_G1, A_SGMII, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345A_G2, A_SGMII, LORVEX_MEDIA_BACKPLANE},
    {VEK_DEVICE_V345A_P1, A_SFP_FIRST, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V345A_P2, A_SFP_SECOND, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V345A_F1, A_FIBER_FIRST, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V345A_F2, A_FIBER_SECOND, LORVEX_MEDIA_FIBER},
    {VEK_DEVICE_V345A_T1, A_COPPER_10G, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V345A_T2, A_COPPER_1G, LORVEX_MEDIA_COPPER},
    {VEK_DEVICE_V345A_T3, A_COPPER_1G, LORVEX_MEDIA_COPPER},
};

// Returns the first row with this device ID. An ID without a row is no error: it gets NONE and
// unknown media, so role checks against real roles fail for it.
PORT_KIND KindOf(const lorvex_hw* hw) {
    for (const PORT_KIND& kind : kPortKinds) {
        if (kind.DeviceId == hw->device_id) return kind;
    }
    return {hw->device_id, NONE, LORVEX_MEDIA_UNKNOWN};
}

}  // namespace

lorvex_role lorvex_role_of(const lorvex_hw* hw) { return KindOf(hw).Role; }

uint32_t lorvex_get_media_type_V345em(lorvex_hw* hw) {
    VekTraceEntry();
    const PORT_KIND kind = KindOf(hw);
    // This write makes the query change hw, so phy.type can differ after a mere question about the
    // media.
    if (kind.Role == A_SGMII) hw->phy.type = LORVEX_PHY_SGMII;
    return kind.Media;
}

uint32_t lorvex_fused_revision_v345em(lorvex_hw* hw) {
    return GetBits(lorvex_read_reg(hw, FUSES), FUSES_REVISION);
}
