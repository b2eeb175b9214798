#include "module0/link/k30x_loopback_scripts.h"

#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/link/k30x_phy_script.h"
#include "module0/phy/k30x_phy.h"
#include "vek/link.h"

namespace {

constexpr K30X_PAGED_REGISTER PHY_PAGED_CONTROL = {0, K30X_PHY_CONTROL};
constexpr K30X_PAGED_REGISTER PHY_MAC_CONTROL = {2, 21};
constexpr K30X_PAGED_REGISTER K363_PHY_EXTENDED_CONTROL = {0, 20};
constexpr uint16_t PHY_LINE_LOOPBACK = 0x4000;  // in either of the two
constexpr uint16_t PHY_MAC_CONTROL_SPEED = 0x7;

constexpr struct {
    uint16_t Speed;
    uint16_t PhyControl;
    uint16_t MacSideSpeed;
    uint32_t Control;
} kK461Speeds[] = {
    {10, K30X_PHY_LOOPBACK | K30X_PHY_10_FULL, 4, 0},
    {100, K30X_PHY_LOOPBACK | K30X_PHY_100_FULL, 5, K30X_CTRL_100},
    {1000, K30X_PHY_LOOPBACK | K30X_PHY_1000_FULL, 6, K30X_CTRL_1000},
};

constexpr uint32_t kK461SettleUs = 500;

// Forced to 1000 Mb/s and to be the master, without crossover.
void ForceGigabitMaster(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPlay(handle, {
                             PhyControl(K30X_PHY_1000_FULL),
                             PauseMs(10),
                             PhyWrite(9u, 0x1A00),
                             PhyWrite(18u, 0x0C10),
                             PhyWrite(18u, 0x1C10),
                         });
}

}  // namespace

VEK_STATUS _VekK30xSetLineLoopback(VEK_ADAPTER_HANDLE handle, uint8_t enable) {
    if (VekGetMediaType(handle) != VEK_MEDIA_COPPER) return VEK_NOT_IMPLEMENTED;
    const auto in = [&](K30X_PAGED_REGISTER reg) {
        return _VekK30xSetPhyLineLoopbackBit(handle, enable, reg.Page, reg.Number);
    };
    (void)_VekK30xInitPhyParamsIfNeeded(handle);
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    if (type == dovra_phy_qnl || type == dovra_phy_K273) return in(PHY_MAC_CONTROL);
    if (type == dovra_phy_m88 && handle->MacType == K30X_K363) return in(K363_PHY_EXTENDED_CONTROL);
    return VEK_NOT_IMPLEMENTED;
}

VEK_STATUS _VekK30xSetPhyLineLoopbackBit(VEK_ADAPTER_HANDLE handle, uint8_t enable, uint32_t page,
                                         uint32_t reg) {
    VEK_LINK_STATE state = {};
    (void)VekGetLinkState(handle, &state);
    if (enable && state.LoopbackMode != VEK_LOOPBACK_NONE) return VEK_NOT_IMPLEMENTED;
    uint16_t value = 0;
    const VEK_STATUS status = VekReadPhyRegister16Ex(handle, page, reg, &value);
    if (status != VEK_SUCCESS) return status;
    return VekWritePhyRegister16Ex(handle, page, reg,
                                   enable ? value | PHY_LINE_LOOPBACK : value & ~PHY_LINE_LOOPBACK);
}

void _VekK30xSetupExternalLoopbackPhyType3(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPlay(handle, {
                             MacWrite(DOVRA_CTRL, DOVRA_CTRL_SET_LINK_UP),
                             // Size and form of the receive buffers stay.
                             MacChange(DOVRA_RCTL, K30X_RCTL_LOOPBACK, 0x803E),
                             MacWrite(DOVRA_CTRL_EXT, 0xDD0),
                         });
    ForceGigabitMaster(handle);
    _VekK30xPlay(handle, {
                             PhyWrite(0x1F37u, 0x0076),
                             PhyWrite(0x1F33u, 1),
                             PhyWrite(0x1F33u, 0),
                             PauseMs(50),
                         });
}

void _VekK30xSetupExternalLoopbackPhyType4(VEK_ADAPTER_HANDLE handle) {
    ForceGigabitMaster(handle);
    _VekK30xPlay(handle, {
                             PhyWrite(0x1F35u, 0x0065),
                             PhyWrite(0x1837u, 0x3F7C),
                             PhyWrite(0x1437u, 0x3FDC),
                             PhyWrite(0x1237u, 0x3F7C),
                             PhyWrite(0x1137u, 0x3FDC),
                             PauseMs(50),
                         });
}

bool _VekK461SetPhyLoopback(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    bool known = false;
    for (const auto& row : kK461Speeds) {
        if (row.Speed != speed) continue;
        known = true;
        VekDebugPrint(VEK_TRACE_LINK, "Setting K461 PHY into loopback at %d Mbps\n", speed);
        _VekK30xPlay(handle, {
                                 MacForce(row.Control | K30X_CTRL_FORCED_FULL_DUPLEX),
                                 PhyChange(PHY_MAC_CONTROL, PHY_MAC_CONTROL_SPEED,
                                           row.MacSideSpeed | PHY_LINE_LOOPBACK),
                                 PhyWrite(PHY_PAGED_CONTROL, row.PhyControl | K30X_PHY_RESET),
                                 PauseMs(250),
                                 PhyWrite(PHY_PAGED_CONTROL, row.PhyControl),
                                 PauseMs(250),
                             });
    }
    VekDelayMicroseconds(kK461SettleUs);
    return known;
}
