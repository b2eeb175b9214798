// The loopback through a plug, for which each PHY has to be talked into a link with itself.
#include "module0/hardware/phy/dovra_phy.h"
#include "module0/k30x_adapter.h"
#include "module0/k30x_register_access.h"
#include "module0/link/k30x_loopback.h"
#include "module0/link/k30x_loopback_scripts.h"
#include "module0/link/k30x_phy_loopback.h"
#include "module0/link/k30x_phy_script.h"
#include "vek/link.h"

namespace {

constexpr VEK_DEBUG_MASK kTrace = VEK_TRACE_LINK | VEK_TRACE_DIAGNOSTICS;

constexpr uint32_t MDI_CONTROL = 0x20;

constexpr K30X_PAGED_REGISTER PAGED_CONTROL = {0, K30X_PHY_CONTROL};
constexpr uint32_t GIGABIT_CONTROL = 9;
// Master is set by hand because a port joined to itself has no partner to settle the clock roles
// with.
constexpr uint16_t GIGABIT_FORCED_MASTER = 0x1B00;
constexpr K30X_PAGED_REGISTER LOOPBACK_CONTROL = {0, 19};
constexpr uint16_t LOOPBACK_CONTROL_CABLE = 0x80;
constexpr uint32_t ZWB_PORT_CONFIGURATION = 0x6051;

// Offers a single speed and asks the reset to wait for the link. The result is dropped, so the
// scripts that follow run even if no link came up.
void Negotiate(VEK_ADAPTER_HANDLE handle, uint32_t speed) {
    VEK_LINK_SETTINGS settings = {};
    settings.Size = sizeof settings;
    settings.AutoNegEnabled = 1;
    settings.AutoNegAdvertisedSpeedDuplex = speed;
    settings.WaitForLink = 1;
    (void)VekResetLink(handle, &settings, nullptr);
}

// Writes the control word with the reset bit and, after a pause, once more without it, then forces
// the MAC to the same speed. Any speed but VEK_SPEED_100M is taken as 10 Mb/s, for which the MAC
// gets no speed bit.
void Force(VEK_ADAPTER_HANDLE handle, uint32_t speed) {
    const bool fast = speed == VEK_SPEED_100M;
    const uint16_t control = fast ? K30X_PHY_100_FULL : K30X_PHY_10_FULL;
    const auto script = {
        PhyControl(K30X_PHY_RESET | control),
        PauseMs(10),
        PhyControl(control),
        PauseMs(10),
        MacForce(K30X_CTRL_FORCED_LINK | (fast ? K30X_CTRL_100 : 0)),
    };
    _VekK30xPlay(handle, script);
}

void LoopBelowGigabit(VEK_ADAPTER_HANDLE handle, uint32_t speed) {
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    // These two PHYs negotiate with the one speed on offer instead of being forced, and their port
    // loopback is switched on only after that.
    if (type != dovra_phy_K368 && type != dovra_phy_K367) return Force(handle, speed);
    VekDebugPrint(kTrace, "Using AutoNeg with only %s FULL for external loopback\n",
                  speed == VEK_SPEED_100M ? "100M" : "10M");
    Negotiate(handle, speed);
    _VekK30xPlay(handle, {PhyWrite(K30X_PHY_PORT_LOOPBACK, 0x101), PauseMs(500)});
}

// Unlike NegotiateThenLoop, switches the stub test on before the negotiation. If the control
// register can't be read, its rewrite is left out and the negotiation still runs.
void LoopK461(VEK_ADAPTER_HANDLE handle) {
    _VekK30xPlay(handle, {PhyWrite(K30X_M88_STUB_TEST, K30X_M88_STUB_TEST_ON)});
    uint16_t control = 0;
    if (VekReadPhyRegister16Ex(handle, PAGED_CONTROL.Page, PAGED_CONTROL.Number, &control) ==
        VEK_SUCCESS) {
        // The PHY's internal loopback has to go, as it would keep the signal from reaching the
        // plug.
        control = (control & ~K30X_PHY_LOOPBACK) | K30X_PHY_FULL_DUPLEX | K30X_PHY_NEGOTIATE;
        // The bits are added one write at a time: first the mode, then the restart, then the
        // reset, each write keeping those before it.
        _VekK30xPlay(
            handle,
            {PhyWrite(PAGED_CONTROL, control), PhyWrite(PAGED_CONTROL, control | K30X_PHY_RESTART),
             PhyWrite(PAGED_CONTROL, control | K30X_PHY_RESTART | K30X_PHY_RESET)});
    }
    Negotiate(handle, VEK_SPEED_1G);
}

// Brings the link up first and changes the PHY afterwards. The register of the stub test depends
// on the PHY's ID; an ID that matches neither test gets only the cable bit. The bits are set one
// by one, so the rest of each register stays.
void NegotiateThenLoop(VEK_ADAPTER_HANDLE handle) {
    Negotiate(handle, VEK_SPEED_1G);
    const uint32_t id = _VekK30xHw(handle)->phy.id;
    if (id == VEK_PHY_ID_M88_C90) {
        _VekK30xPlay(handle, {PhySet(K30X_M88_OLD_STUB_TEST, K30X_M88_OLD_STUB_TEST_ON)});
    } else if (_VekK30xIsLateM88(id)) {
        _VekK30xPlay(handle, {PhySet(K30X_M88_STUB_TEST, K30X_M88_STUB_TEST_ON)});
    }
    _VekK30xPlay(handle, {PhySet(LOOPBACK_CONTROL, LOOPBACK_CONTROL_CABLE)});
}

// Forces the MAC to 1 Gb/s at both ends of the script, with the PHY's reset in between. Each pair
// of MDI writes picks a debug register and then gives its value: 0x045D'000B followed by
// 0x045E'3C00 puts 0x3C00 into 0xB. No step polls for the end of an MDI write, so the pauses
// between them have to stay.
void LoopK368(VEK_ADAPTER_HANDLE handle) {
    const auto script = {
        MacForce(K30X_CTRL_FORCED_LINK | K30X_CTRL_1000),
        PauseMs(100),
        PhySet(11u, 0x8000),
        PhySet(17u, 0x1),
        MacWrite(MDI_CONTROL,
                 0x045D'000B),  // debug register 0xB of the PHY at address 2
        PauseMs(100),
        MacWrite(MDI_CONTROL, 0x045E'3C00),
        PauseMs(100),
        MacWrite(MDI_CONTROL, 0x045D'0011),  // and 0x11
        PauseMs(100),
        MacWrite(MDI_CONTROL, 0x045E'7553),
        PauseMs(100),
        PhyControl(K30X_PHY_RESET | K30X_PHY_1000_FULL),
        PauseMs(100),
        PhyWrite(K30X_PHY_PORT_MODE, 0x21C0),
        PhyWrite(K30X_PHY_PORT_CONTROL, 0x440),
        PhyWrite(K30X_PHY_PORT_LOOPBACK, 0x101),
        PauseMs(500),
        MacForce(K30X_CTRL_FORCED_LINK | K30X_CTRL_1000),
        PauseMs(100),
    };
    _VekK30xPlay(handle, script);
}

// These are whole-register writes: whatever the four registers held before is lost.
void LoopOvq3(VEK_ADAPTER_HANDLE handle) {
    const auto script = {
        PhyControl(K30X_PHY_1000_FULL),
        PhyWrite(GIGABIT_CONTROL, GIGABIT_FORCED_MASTER),
        PhyWrite(18u, 0x1610),
        PhyWrite(0x1F37u, 0x3F1C),
    };
    _VekK30xPlay(handle, script);
}

// The debug registers are reached in pairs, address first and data second. PhySet changes the
// register addressed last, so a pair must not be split or reordered: the first one adds 0x8 to
// debug register 0x7 and keeps its other bits.
void LoopK363(VEK_ADAPTER_HANDLE handle) {
    VekDebugPrint(kTrace, "Setting up Skarrow external loopback at 1gb\n");
    const auto script = {
        PhyWrite(18u, 0),
        PhyWrite(GIGABIT_CONTROL, GIGABIT_FORCED_MASTER),
        PhySet(K30X_PHY_CONTROL, K30X_PHY_RESET),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x7),
        PhySet(K30X_PHY_DEBUG_DATA, 0x8),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x10),
        PhySet(K30X_PHY_DEBUG_DATA, 0x2),
        PhyWrite(K30X_PHY_DEBUG_ADDRESS, 0x12),
        PhySet(K30X_PHY_DEBUG_DATA, 0x1),
    };
    _VekK30xPlay(handle, script);
}

// False: there is no script for this PHY.
bool LoopAtGigabit(VEK_ADAPTER_HANDLE handle) {
    // The first match wins, so the order of the branches matters. A K364 with an m88 PHY takes the
    // branch for that PHY, not the later one that names its MAC type. The device ID is looked at
    // before the range of PHY types, and that range depends on the order of the enumeration.
    const uint32_t type = _VekK30xHw(handle)->phy.type;
    if (type == dovra_phy_ovq) {
        _VekK30xSetupExternalLoopbackPhyType3(handle);
    } else if (type == dovra_phy_ovq2) {
        _VekK30xSetupExternalLoopbackPhyType4(handle);
    } else if (handle->Ids.DeviceId == VEK_DEVICE_K366_F1) {
        VekDebugPrint(kTrace, "Setting up 1gb external loopback\n");
        Negotiate(handle, VEK_SPEED_1G);
        VekDelayMilliseconds(1000);
    } else if ((type >= dovra_phy_K367 && type <= dovra_phy_K330) || type == dovra_phy_m88 ||
               type == dovra_phy_K461) {
        (handle->MacType >= K30X_K461 ? LoopK461 : NegotiateThenLoop)(handle);
        VekDelayMilliseconds(100);
    } else if (type == dovra_phy_K368) {
        LoopK368(handle);
    } else if (type == dovra_phy_K273 || type == dovra_phy_qnl || handle->MacType == K30X_K364) {
        VekDebugPrint(kTrace, "Setting up PIMBROOK 1gb external loopback\n");
        // Here the stub test is on before the link is negotiated, the reverse of
        // NegotiateThenLoop.
        _VekK30xPlay(handle, {PhySet(K30X_M88_OLD_STUB_TEST, K30X_M88_OLD_STUB_TEST_ON)});
        Negotiate(handle, VEK_SPEED_1G);
        VekDelayMilliseconds(1000);
    } else if (type == dovra_phy_ovq3) {
        LoopOvq3(handle);
    } else if (handle->MacType == K30X_K363) {
        LoopK363(handle);
    } else {
        return false;
    }
    return true;
}

// Below gigabit there is always a way, so the answer is true. VEK_SPEED_1G needs a script for the
// PHY and is refused without one, while K30X_SPEED_MAXIMUM settles for a forced 100 Mb/s. A speed
// outside these four is refused before any register is touched.
bool LoopAt(VEK_ADAPTER_HANDLE handle, uint32_t speed) {
    if (speed == VEK_SPEED_10M || speed == VEK_SPEED_100M) {
        LoopBelowGigabit(handle, speed);
        return true;
    }
    if (speed != VEK_SPEED_1G && speed != K30X_SPEED_MAXIMUM) return false;
    if (LoopAtGigabit(handle)) return true;
    if (speed == VEK_SPEED_1G) {
        VekDebugPrint(
            kTrace, "Error: 1gb or max external loopback specified but no PHY type programmed.\n");
        return false;
    }
    VekDebugPrint(
        kTrace, "Warning: No script provided for this PHY so defaulting to 'max' 100mbit extlb.\n");
    Force(handle, VEK_SPEED_100M);
    return true;
}

}  // namespace

bool _VekK30xSetExternalLoopback(VEK_ADAPTER_HANDLE handle, const VEK_LINK_SETTINGS* settings) {
    // True means that a script was chosen and played, not that a link came up.
    const bool done = LoopAt(handle, settings->ForcedSpeedDuplex);
    // This write and the one for the K476 come after the scripts, and are made even when the speed
    // was refused.
    if (K30xIsOneOf(handle->MacType, K30X_ZWB1, K30X_ZWB2)) {
        _VekK30xPlay(handle, {PhyWrite(ZWB_PORT_CONFIGURATION, 0x9004)});
    }
    if (handle->MacType == K30X_K476) {
        _VekK30xPlay(handle, {PhyWrite(K30X_M88_STUB_TEST, K30X_M88_STUB_TEST_ON)});
    }
    // Remembered because a loop through a plug need not show in the loopback bits;
    // _VekK30xGetLoopbackMode falls back on this field when the registers show none. A refused
    // speed leaves the earlier mode in place.
    if (done) _VekK30xInterface(handle)->LoopbackMode = VEK_LOOPBACK_EXTERNAL;
    return done;
}
