// The test modes of the M88 vendor's PHYs.
#include "ieee/twisted_pair.h"
#include "vek/pci_ids.h"

namespace {

constexpr VEK_MAC_TYPE kMacWithFurtherSelectors = 3;
constexpr VEK_MAC_TYPE kMacK390 = 40;

constexpr uint32_t PORT_FORCE_LINK = 0x0400;
constexpr uint32_t PORT_SELECTED_BY_3 = 0x0200;
constexpr uint32_t PORT_SELECTED_BY_2 = 0x0100;
constexpr uint32_t PORT_CROSSOVER = 0x0060;
constexpr uint32_t PORT_CROSSED = 0x0020;
constexpr uint32_t PORT_CLEARED_ON_QNL = 0x00F0;
constexpr IEEE_REGISTER PAGE = Phy(22);
constexpr IEEE_REGISTER TEST_CONTROL = Phy(26);
constexpr uint32_t TEST_SIGNAL = 0x000C;
constexpr IEEE_REGISTER DEBUG_ADDRESS = Phy(29);
constexpr uint32_t DEBUG_TEST_CONTROL = 2;  // of the PHYs that lack register 26
constexpr IEEE_REGISTER DEBUG_DATA = Phy(30);
constexpr IEEE_REGISTER MAC_PHY_POWER = Mac(0x0E14);
constexpr uint32_t PHY_POWER_TEST = 0x20;

constexpr IEEE_STEP kResetTo100 = Put(PHY_CONTROL, PHY_CONTROL_RESET | PHY_CONTROL_100);

constexpr IEEE_STEP kSpecialTestSignalOff[] = {
    Clear(TEST_CONTROL, TEST_SIGNAL),
    Clear(MAC_PHY_POWER, PHY_POWER_TEST),
};

// An nz52t core goes back to page 0 before every access. So the second write clears its port
// control register, which ends the automatic crossover; the selectors then force the link again.
constexpr IEEE_STEP kSpecialPacketTests[] = {
    Put(PAGE, 6),
    Pause(100),  //
    Put(PHY_PORT_CONTROL, 0),
    Pause(100),  //
    Put(PAGE, 0),
    Pause(100),  //
    Put(PHY_CONTROL, 0),
    Pause(1000),
};

bool IsSpecial(const IEEE_PHY& phy) {
    return phy.Id == VEK_PHY_ID_NZ52T || phy.Id == VEK_PHY_ID_M88E1512 ||
           phy.Id == VEK_PHY_ID_M88E1543;
}

bool HasTestControl(const IEEE_PHY& phy) {
    return phy.MacType == kMacK390 || phy.Id == VEK_PHY_ID_QNL || phy.Id == VEK_PHY_ID_M88_DC0;
}

// Of tests 10 to 14.
uint32_t TestSignal(uint32_t test) {
    if (test == 10) return 0x8;
    return test == 12 ? 0xC : 0;
}

void SetUpSpecial10Mbps(IEEE_PHY* phy) {
    const uint32_t test = phy->Test;
    const bool packets = test == 1 || test == 2 || test == 3 || test == 5;
    phy->Write(PHY_CONTROL, 0);
    if (packets || test == 9) phy->Play({Set(PHY_PORT_CONTROL, PORT_FORCE_LINK), Pause(100)});
    if (packets) phy->Play(kSpecialPacketTests);
    if (test == 6) phy->Play({Set(MAC_PHY_POWER, PHY_POWER_TEST)});
    phy->Done = test == 8 || test == 9;
}

void SetUpSpecial100Mbps(IEEE_PHY* phy) {
    phy->Done = true;
    const uint32_t signal = TestSignal(phy->Test);
    phy->Play(
        {kResetTo100, Pause(1000), signal != 0 ? Set(TEST_CONTROL, signal) : Put(TEST_CONTROL, 0)});
    if (phy->Test == 14) return;
    const uint32_t port = phy->Read(PHY_PORT_CONTROL).value_or(0);
    if ((port & PORT_CROSSOVER) == 0) return;
    phy->Play(
        {Put(PHY_PORT_CONTROL, port & ~PORT_CROSSOVER), Pause(100), kResetTo100, Pause(1000)});
}

void SetUpOrdinary100Mbps(IEEE_PHY* phy) {
    phy->Done = true;
    const bool qnl = phy->Id == VEK_PHY_ID_QNL;
    const uint32_t signal = TestSignal(phy->Test);
    phy->Play({kResetTo100});
    if (!qnl) phy->Play({Set(PHY_PORT_CONTROL, PORT_FORCE_LINK)});
    if (HasTestControl(*phy)) {
        phy->Play({Change(TEST_CONTROL, TEST_SIGNAL, signal)});
    } else {
        phy->Play(
            {Put(DEBUG_ADDRESS, DEBUG_TEST_CONTROL), Change(DEBUG_DATA, TEST_SIGNAL, signal)});
    }
    if (qnl) phy->Play({Clear(PHY_PORT_CONTROL, PORT_CLEARED_ON_QNL), kResetTo100});
}

void PrepareGigabit(IEEE_PHY* phy) {
    phy->Play({phy->Id == VEK_PHY_ID_K273 ? Clear(PHY_PORT_CONTROL, PORT_CROSSOVER)
                                          : Put(PHY_CONTROL, 0x0140)});
    if (phy->Id == VEK_PHY_ID_M88E1512 || phy->Id == VEK_PHY_ID_M88E1543) {
        phy->Play({Put(Phy(0, 16), PORT_FORCE_LINK), Put(Phy(0, 0), PHY_CONTROL_RESET_TO_1000)});
    }
}

}  // namespace

void IeeeSetupM88(IEEE_PHY* phy) {
    phy->Play({Clear(PHY_PORT_CONTROL, PORT_FORCE_LINK)});
    if (IsSpecial(*phy)) {
        phy->Play(kSpecialTestSignalOff);
        if (IeeeIs10Mbps(phy->Test)) SetUpSpecial10Mbps(phy);
        if (IeeeIs100Mbps(phy->Test)) SetUpSpecial100Mbps(phy);
    } else if (IeeeIs100Mbps(phy->Test)) {
        SetUpOrdinary100Mbps(phy);
    }
    if (IeeeIs1000BaseT(phy->Test)) PrepareGigabit(phy);
}

void IeeeStopM88(IEEE_PHY* phy) {
    if (IsSpecial(*phy)) return phy->Play(kSpecialTestSignalOff);
    if (HasTestControl(*phy)) return phy->Play({Clear(TEST_CONTROL, TEST_SIGNAL)});
    phy->Play({Put(DEBUG_ADDRESS, DEBUG_TEST_CONTROL), Put(DEBUG_DATA, 0)});
}

IEEE_STEP IeeeSelectM88PortControl(const IEEE_PHY& phy, const TULM_IEEE_TEST_RECORD& record) {
    IEEE_STEP step = Change(PHY_PORT_CONTROL, 0, 0);
    IeeeSelect(&step, record.PhyControl1, PORT_FORCE_LINK);
    if (phy.MacType == kMacWithFurtherSelectors) {
        IeeeSelect(&step, record.PhyControl2, PORT_SELECTED_BY_2);
        IeeeSelect(&step, record.PhyControl3, PORT_SELECTED_BY_3);
    }
    if (record.PhyControl5 == 1 || record.PhyControl5 == 3) step.Clear |= PORT_CROSSOVER;
    if (record.PhyControl5 == 1) step.Set |= PORT_CROSSED;
    if (record.PhyControl5 == 2) step.Set |= PORT_CROSSOVER;
    if (phy.Id == VEK_PHY_ID_QNL) {
        const uint32_t off = PORT_CLEARED_ON_QNL | (IeeeIs100Mbps(phy.Test) ? PORT_FORCE_LINK : 0);
        step.Clear |= off;
        step.Set &= ~off;
    }
    return step;
}
