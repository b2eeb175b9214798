#include "module0/link/k30x_phy_loopback.h"

#include <utility>

#include "module0/hardware/common/dovra_glue.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_loopback_scripts.h"
#include "module0/link/k30x_phy_script.h"
#include "vek/link.h"

namespace {

constexpr uint32_t CTRL_EXT_SPEED_BYPASS = 0x8000;
constexpr uint32_t CTRL_EXT_CLOCK_GATING = 0x8'0000;

constexpr uint32_t M88_CONTROL = 16;
constexpr uint16_t M88_CARRIER_ON_TRANSMIT = 0x800;
constexpr uint16_t M88_CROSSOVER = 0x60;
constexpr uint16_t M88_CONTROL_FOR_LOOPBACK = 0x808;
constexpr uint32_t M88_EXTENDED_CONTROL = 20;
constexpr uint16_t M88_TRANSMIT_CLOCK_25_MHZ = 0x70;
constexpr uint32_t M88_PAGE_SELECT = 22;
constexpr uint16_t M88_FIRST_ANALOG_PAGE = 0x1F;
constexpr uint16_t M88_SECOND_ANALOG_PAGE = 0x1A;

constexpr uint32_t OVQ_PORT_CONFIGURATION = 16;
constexpr uint16_t OVQ_FORCE_LINK = 0x4000;

constexpr uint32_t K273_PORT_MODE = 0x1830;
constexpr uint32_t K273_MAC_CONTROL = 0x55;
constexpr uint16_t K273_MAC_CONTROL_FOR_LOOPBACK = 0x1040;

constexpr K30X_PAGED_REGISTER QNL_MAC_CONTROL = {2, 21};
constexpr uint16_t QNL_MAC_SPEED = 0x7;
constexpr K30X_PAGED_REGISTER QNL_PORT_LINK = {0x301, 20};

constexpr uint32_t kLinkModeSgmii = 3;
constexpr uint32_t kK303Tries = 10;
constexpr uint32_t kSettleUs = 500;
constexpr uint32_t kLinkLimitMs = 5000;
constexpr uint32_t kLinkPauseMs = 10;

// One speed in the words of each register.
struct SPEED {
    uint16_t Mbps;
    uint16_t Phy;
    uint16_t PhyToMac;
    uint32_t Mac;
    uint32_t Pcs;
    uint32_t Status;
    uint16_t Interconnect;
    const char* Name;
};

constexpr SPEED kSpeeds[] = {
    // clang-format off
    {10, K30X_PHY_10_FULL, 4, 0, 0, 0, K30X_INTERCONNECT_AT_10, "10mbit"},
    {100, K30X_PHY_100_FULL, 5, K30X_CTRL_100, K30X_PCS_100, DOVRA_STATUS_SPEED_100,
     K30X_INTERCONNECT_AT_100, "100mbit"},
    {1000, K30X_PHY_1000_FULL, 6, K30X_CTRL_1000, K30X_PCS_1000, DOVRA_STATUS_SPEED_1000,
     K30X_INTERCONNECT_AT_1000, "1gb"},
    // clang-format on
};

const SPEED* FindSpeed(uint16_t mbps) {
    for (const SPEED& speed : kSpeeds) {
        if (speed.Mbps == mbps) return &speed;
    }
    return nullptr;
}

const SPEED& SpeedOrFastest(uint16_t mbps) {
    const SPEED* speed = FindSpeed(mbps);
    return speed != nullptr ? *speed : kSpeeds[2];
}

void TraceSpeed(const char* phy, const SPEED& speed) {
    VekDebugPrint(VEK_TRACE_LINK, "Setting %s PHY into loopback at %d Mbps\n", phy, speed.Mbps);
}

// How most scripts begin. Null for a speed that there is none of.
const SPEED* Begin(VEK_ADAPTER_HANDLE handle, const char* phy, uint16_t mbps) {
    _VekK30xHw(handle)->mac.autoneg = false;
    const SPEED* speed = FindSpeed(mbps);
    if (speed != nullptr) {
        TraceSpeed(phy, *speed);
    } else {
        VekDebugPrint(VEK_TRACE_LINK, "Invalid speed value loopback mode \"%d\"\n", mbps);
    }
    return speed;
}

constexpr K30X_STEP Loop(const SPEED& speed) { return PhyControl(K30X_PHY_LOOPBACK | speed.Phy); }

uint32_t ControlWith(VEK_ADAPTER_HANDLE handle, uint32_t bits) {
    return (dovra_read_reg(_VekK30xHw(handle), DOVRA_CTRL) & ~K30X_CTRL_SPEED) | bits;
}

bool IsSerialAndHalfDuplex(VEK_ADAPTER_HANDLE handle) {
    return VekGetMediaType(handle) != VEK_MEDIA_COPPER &&
           (_VekReadMacRegister32Value(handle, DOVRA_STATUS) & DOVRA_STATUS_FULL_DUPLEX) == 0;
}

// Every reset of the PHY undoes this.
void PrepareK303Phy(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPlay(handle, {PhySet(M88_EXTENDED_CONTROL, M88_TRANSMIT_CLOCK_25_MHZ),
                          PhySet(M88_CONTROL, M88_CARRIER_ON_TRANSMIT)});
}

void PrepareEarlyM88(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    _VekK30xPlay(handle, {PhyWrite(M88_CONTROL, M88_CONTROL_FOR_LOOPBACK),
                          PhyControl(K30X_PHY_RESET | K30X_PHY_NEGOTIATE | K30X_PHY_1000_FULL),
                          PhyControl(K30X_PHY_RESET | K30X_PHY_1000_FULL)});
    if (mbps == 1000) return;
    _VekK30xPlay(handle,
                 {PhyControl(K30X_PHY_RESET | K30X_PHY_10_FULL),
                  PhyWrite(M88_EXTENDED_CONTROL, mbps == 100 ? 0xC14 : 0xC04),
                  PhyControl(K30X_PHY_RESET | (mbps == 100 ? K30X_PHY_LOOPBACK | K30X_PHY_100_FULL
                                                           : K30X_PHY_10_FULL))});
}

void ForceMacForM88(VEK_ADAPTER_HANDLE handle, const SPEED& speed) {
    constexpr uint32_t kPretendLink = K30X_CTRL_INVERT_SIGNAL | DOVRA_CTRL_SET_LINK_UP;
    uint32_t control = ControlWith(handle, K30X_CTRL_FORCED_FULL_DUPLEX | speed.Mac);
    if (speed.Mbps != 1000)
        return _VekK30xWriteRegister(handle, DOVRA_CTRL, control | kPretendLink);

    const uint32_t media = VekGetMediaType(handle);
    if (media == VEK_MEDIA_SERDES) {
        _VekK30xPlay(handle, {MacWrite(DOVRA_CTRL, control), PauseMs(100)});
        control = dovra_read_reg(_VekK30xHw(handle), DOVRA_CTRL);
    }
    if (media == VEK_MEDIA_COPPER && _VekK30xHw(handle)->phy.type == dovra_phy_m88) {
        control |= K30X_CTRL_INVERT_SIGNAL;
    }
    if (IsSerialAndHalfDuplex(handle)) {
        VekDebugPrint(VEK_TRACE_LINK, "Link seems unstable in PHY Loopback setup\n");
        control |= kPretendLink;
    }
    _VekK30xWriteRegister(handle, DOVRA_CTRL, control);
}

void WaitForYarroweLink(VEK_ADAPTER_HANDLE handle, const SPEED& speed) {
    uint32_t elapsed_ms = 0;
    (void)VekPoll(
        POLL_ORDER::READ_THEN_PAUSE, kLinkLimitMs / kLinkPauseMs, kLinkPauseMs * 1000, [&] {
            const uint32_t now_ms = std::exchange(elapsed_ms, elapsed_ms + kLinkPauseMs);
            const uint32_t status = _VekReadMacRegister32Value(handle, DOVRA_STATUS);
            if ((status & (DOVRA_STATUS_LINK_UP | DOVRA_STATUS_FULL_DUPLEX)) == 0) return false;
            VekDebugPrint(VEK_TRACE_LINK, "Yarrowe link up indication after %d iterations\n",
                          now_ms);
            if ((status & speed.Status) != speed.Status) return false;
            VekDebugPrint(VEK_TRACE_LINK, "Yarrowe %s loopback link detected after %d iterations\n",
                          speed.Name, now_ms);
            return true;
        });
}

bool LoopBehindInterconnect(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    VekDebugPrint(VEK_TRACE_LINK, "Enabling Ostrel Velmosk phy loopback mode.\n");
    _VekK30xPlay(
        handle,
        {InterconnectWrite(K30X_INTERCONNECT_MODE, SpeedOrFastest(mbps).Interconnect),
         InterconnectClear(K30X_INTERCONNECT_IN_BAND, 0x2),
         InterconnectClear(K30X_INTERCONNECT_DIAGNOSTICS, K30X_INTERCONNECT_NEAR_LOOPBACK)});
    if (mbps < 1000) _VekK30xPlay(handle, {PhySet(OVQ_PORT_CONFIGURATION, OVQ_FORCE_LINK)});
    return _VekK30xSetPhyLoopbackYarrowe(handle, mbps);
}

void WriteAnalogPages(VEK_ADAPTER_HANDLE handle, uint16_t first, uint16_t second) {
    const auto script = {
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, M88_FIRST_ANALOG_PAGE),
        PhyWrite(K30X_PHY_DEBUG_DATA, first),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, M88_SECOND_ANALOG_PAGE),
        PhyWrite(K30X_PHY_DEBUG_DATA, second),
    };
    _VekK30xPlay(handle, script);
}

// ---- The choice

bool LoopK303(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    for (uint32_t tries = 0; tries < kK303Tries; ++tries) {
        if (_VekK30xSetPhyLoopbackK303(handle, speed)) return true;
    }
    return false;
}

bool LoopChipsetPhy(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    VekDebugPrint(VEK_TRACE_LINK, "Enabling Ostrel loopback mode for phy %d.\n", type);
    if (type == dovra_phy_qnl) return _VekK30xSetPhyLoopbackQuenlow(handle, speed);
    if (type == dovra_phy_K368) return _VekK30xSetPhyLoopbackAth(handle, speed);
    if (type >= dovra_phy_K367 && type <= dovra_phy_K330) {
        return _VekK30xSetPhyLoopbackStoddry(handle, speed);
    }
    return _VekK30xSetPhyLoopbackOstrel(handle, speed);
}

bool RunScript(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    const auto run = [&](auto script, const char* name) -> bool {
        VekDebugPrint(VEK_TRACE_LINK, "Enabling %s loopback mode.\n", name);
        return script(handle, speed);
    };
    const uint32_t phy_type = _VekK30xHw(handle)->phy.type;
    if (K30xIsChipset(handle->MacType)) return LoopChipsetPhy(handle, speed);
    if (K30xIsOneOf(handle->MacType, K30X_K303, K30X_K304) &&
        VekGetMediaType(handle) != VEK_MEDIA_COPPER) {
        VekDebugPrint(VEK_TRACE_LINK,
                      "dovra_set_phy_loopback called on non-supported adapter.  No action.\n");
        return false;
    }
    switch (handle->MacType) {
        case K30X_K303:
            VekDebugPrint(VEK_TRACE_LINK, "Enabling K303-{GC,PC} PHYloopback workaround\n");
            return LoopK303(handle, speed);
        case K30X_K304:
        case K30X_K300:
        case K30X_K305:
        case K30X_K363:
            return run(_VekK30xSetPhyLoopbackM88, "M88E1000");
        case K30X_K301:
        case K30X_K307:
        case K30X_K361:
            return run(_VekK30xSetPhyLoopbackK380, "K380");
        case K30X_K364:
            return run(_VekK30xSetPhyLoopbackQuenlow, "Quenlow for Glenmoss");
        case K30X_K390:
            if (phy_type == dovra_phy_ovq3) return run(_VekK30xSetPhyLoopbackK380, "K380");
            return run(_VekK30xSetPhyLoopbackPimbrook, "M88E1000");
        case K30X_K365:
        case K30X_K366:
            return run(_VekK30xSetPhyLoopbackYarrowe, "Kelb/Fenstra/Corsmoor/Yarrowe");
        case K30X_K461:
        case K30X_K462:
            return run(_VekK461SetPhyLoopback, "Cordale/Wendmere");
    }
    VekDebugPrint(VEK_TRACE_LINK, "Falling to DEFAULT PHY LB enable\n");
    if (phy_type == dovra_phy_m88) return run(_VekK30xSetPhyLoopbackM88, "M88E1000");
    return _VekK30xSetPhyLoopbackK380(handle, speed);
}

}  // namespace

bool dovra_set_phy_loopback(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    const uint8_t stopped = std::exchange(handle->Stopped, 0);
    bool done = RunScript(handle, speed);
    // The scripts go on after a failed access, and on a port without a PHY all of them fail.
    if (done) done = _VekK30xIsPhyLoopback(handle, true);
    handle->Stopped = stopped;
    if (done) _VekK30xInterface(handle)->LoopbackMode = VEK_LOOPBACK_PHY;
    return done;
}

bool _VekK30xSetPhyLoopbackK303(VEK_ADAPTER_HANDLE handle, uint16_t speed) {
    _VekK30xPlay(handle, {MacSet(DOVRA_CTRL, K30X_CTRL_FORCED_FULL_DUPLEX | K30X_CTRL_1000 |
                                                 K30X_CTRL_INVERT_SIGNAL),
                          PhyClear(M88_CONTROL, M88_CROSSOVER)});
    (void)dovra_phy_sw_reset(_VekK30xHw(handle));
    PrepareK303Phy(handle);
    _VekK30xPlay(handle, {PhyControl(K30X_PHY_RESET | K30X_PHY_10_FULL), PauseUs(kSettleUs)});
    PrepareK303Phy(handle);
    _VekK30xSetPhyAnalogLoopback(handle);
    _VekK30xPlay(handle, {PhySet(K30X_PHY_CONTROL, K30X_PHY_LOOPBACK)});
    PrepareK303Phy(handle);
    return _VekK30xPhyValue(handle, K30X_PHY_CONTROL) == (K30X_PHY_LOOPBACK | K30X_PHY_10_FULL) &&
           _VekK30xPhyValue(handle, M88_EXTENDED_CONTROL) == M88_TRANSMIT_CLOCK_25_MHZ &&
           _VekK30xPhyValue(handle, K30X_PHY_DEBUG_ADDRESS) == M88_SECOND_ANALOG_PAGE;
}

bool _VekK30xSetPhyLoopbackM88(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const SPEED* speed = Begin(handle, "M88E1000", mbps);
    if (speed != nullptr) {
        if (VekGetLinkMode(handle) == kLinkModeSgmii) {
            (void)_VekK30xChangeRegister(handle, DOVRA_PCS_LINK_CONTROL, K30X_PCS_SPEED,
                                         K30X_PCS_FORCED_LINK | speed->Pcs);
        }
        const uint32_t id = _VekK30xHw(handle)->phy.id;
        if (_VekK30xIsLateM88(id) || id == VEK_PHY_ID_NZ52T) {
            _VekK30xPlay(handle, {PhyWrite(M88_PAGE_SELECT, 0)});
        } else {
            PrepareEarlyM88(handle, mbps);
        }
        _VekK30xPlay(handle, {Loop(*speed)});
        ForceMacForM88(handle, *speed);
    }
    _VekK30xPhyValue(handle, K30X_PHY_CONTROL);
    _VekK30xSetPhyAnalogLoopback(handle);
    VekDelayMicroseconds(kSettleUs);
    _VekK30xPhyValue(handle, M88_CONTROL);
    _VekK30xPhyValue(handle, M88_EXTENDED_CONTROL);
    return speed != nullptr;
}

bool _VekK30xSetPhyLoopbackPimbrook(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    _VekK30xPlay(handle, {PhyWrite(K273_PORT_MODE, 0x1CC)});
    const SPEED* speed = Begin(handle, "Pimbrook", mbps);
    if (speed != nullptr) {
        _VekK30xPlay(handle,
                     {PhyWrite(K273_MAC_CONTROL, K273_MAC_CONTROL_FOR_LOOPBACK | speed->PhyToMac)});
        if (mbps != 1000) _VekK30xPlay(handle, {PhyControl(K30X_PHY_RESET | speed->Phy)});
        _VekK30xPlay(handle, {Loop(*speed)});
    }
    _VekK30xPhyValue(handle, K30X_PHY_CONTROL);
    return speed != nullptr;
}

bool _VekK30xSetPhyLoopbackK380(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const SPEED* speed = Begin(handle, "K380", mbps);
    if (speed != nullptr) {
        _VekK30xPlay(handle, {Loop(*speed)});
        if (mbps == 1000) VekDelayMilliseconds(250);
        if (mbps == 10) _VekK30xPlay(handle, {PhySet(OVQ_PORT_CONFIGURATION, OVQ_FORCE_LINK)});
        uint32_t control = ControlWith(handle, K30X_CTRL_FORCED_FULL_DUPLEX | speed->Mac);
        if (K30xIsChipset(handle->MacType)) control |= DOVRA_CTRL_SET_LINK_UP;
        _VekK30xWriteRegister(handle, DOVRA_CTRL, control);
        if (IsSerialAndHalfDuplex(handle)) {
            _VekK30xWriteRegister(handle, DOVRA_CTRL,
                                  control | K30X_CTRL_INVERT_SIGNAL | DOVRA_CTRL_SET_LINK_UP);
        }
    }
    VekDelayMicroseconds(kSettleUs);
    return speed != nullptr;
}

bool _VekK30xSetPhyLoopbackQuenlow(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const bool k364 = handle->MacType == K30X_K364;
    if (k364) _VekK30xSetBits(handle, DOVRA_CTRL, K30X_CTRL_INVERT_SIGNAL);
    const SPEED& speed = SpeedOrFastest(mbps);
    TraceSpeed("Quenlow", speed);
    _VekK30xPlay(handle, {PhyChange(QNL_MAC_CONTROL, QNL_MAC_SPEED, speed.PhyToMac),
                          PhySet(K30X_PHY_CONTROL, K30X_PHY_RESET), PauseMs(1)});
    if (!k364) {
        const auto script = {
            PhySet(K30X_PHY_PORT_MODE, 0xC),
            PhySet(K30X_PHY_PORT_CONTROL, 0x40),
            PhySet(K30X_PHY_PORT_MODE, 0x40),
            PhySet(QNL_PORT_LINK, 0x400),
        };
        _VekK30xPlay(handle, script);
    }
    return _VekK30xSetPhyLoopbackK380(handle, mbps);
}

bool _VekK30xSetPhyLoopbackOstrel(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    bool done = false;
    if (type == dovra_phy_ovq3 || type == dovra_phy_qnl)
        done = LoopBehindInterconnect(handle, mbps);
    if (type == dovra_phy_yal) done = _VekK30xSetPhyLoopbackYal(handle, mbps);
    if (done) {
        (void)_VekK30xChangeRegister(handle, DOVRA_CTRL_EXT, CTRL_EXT_CLOCK_GATING,
                                     CTRL_EXT_SPEED_BYPASS);
    }
    return done;
}

bool _VekK30xSetPhyLoopbackYarrowe(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const SPEED* speed = FindSpeed(mbps);
    if (speed != nullptr && mbps != 10) {
        TraceSpeed("Yarrowe", *speed);
        _VekK30xPlay(handle, {Loop(*speed)});
    }
    const bool done = _VekK30xSetPhyLoopbackK380(handle, mbps);
    if (speed != nullptr) WaitForYarroweLink(handle, *speed);
    return done;
}

bool _VekK30xSetPhyLoopbackAth(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    VekDebugPrint(VEK_TRACE_LINK, "Enabling Ath PHY Loopback\n");
    const SPEED& speed = SpeedOrFastest(mbps);
    if (speed.Mbps == 1000) _VekK30xPlay(handle, {PhyWrite(M88_EXTENDED_CONTROL, 0x2C)});
    const auto script = {
        Loop(speed),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x29),
        PhyWrite(K30X_PHY_DEBUG_DATA, 0),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x11),
        PhyWrite(K30X_PHY_DEBUG_DATA, 0),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0xB),
        PhyWrite(K30X_PHY_DEBUG_DATA, 0),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x3),
        PhyWrite(K30X_PHY_DEBUG_DATA, 0x3FF),
        PauseMs(250),
        PhyWrite(K30X_PHY_PORT_MODE, 0x21C0),
        PhyWrite(K30X_PHY_PORT_CONTROL, 0x440),
        PhyWrite(K30X_PHY_PORT_LOOPBACK, 0x101),
        PauseMs(500),
    };
    _VekK30xPlay(handle, script);
    return true;
}

bool _VekK30xSetPhyLoopbackStoddry(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    if (_VekK30xHw(handle)->phy.type == dovra_phy_K369) {
        VekDebugPrint(VEK_TRACE_LINK, "Entering Stoddry special PHY setup\n");
        _VekK30xPlay(handle, {PhyClear(21u, 0x8), PhySet(K30X_PHY_PORT_LOOPBACK, 0x1),
                              PhyWrite(K30X_PAGED_REGISTER{0, 19}, 0x8001)});
    }
    _VekK30xPlay(handle, {Loop(SpeedOrFastest(mbps)), PauseMs(500)});
    return true;
}

bool _VekK30xSetPhyLoopbackYal(VEK_ADAPTER_HANDLE handle, uint16_t mbps) {
    const SPEED* speed = Begin(handle, "YAL", mbps == 1000 ? 100 : mbps);
    if (speed != nullptr) {
        _VekK30xPlay(handle, {Loop(*speed), MacForce(K30X_CTRL_FORCED_LINK | speed->Mac)});
    }
    VekDelayMicroseconds(kSettleUs);
    return speed != nullptr;
}

void _VekK30xSetPhyAnalogLoopback(VEK_ADAPTER_HANDLE handle) {
    WriteAnalogPages(handle, 0x8FFC, 0x8FF0);
}

void _VekK30xClearPhyAnalogLoopback(VEK_ADAPTER_HANDLE handle) { WriteAnalogPages(handle, 0, 0); }

bool _VekK30xIsLateM88(uint32_t phy_id) {
    return phy_id == VEK_PHY_ID_M88_DC0 || phy_id == VEK_PHY_ID_M88E1512 ||
           phy_id == VEK_PHY_ID_M88_DF0 || phy_id == VEK_PHY_ID_M88E1543;
}
