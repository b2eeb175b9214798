// What the vendors' tables for the PHYs of the 1 GbE and the 100 Mb family have in common.
#pragma once
#include <cstdint>

#include "ieee/set_ups.h"
#include "ieee/steps.h"

// A PHY and the test that it is being set up for.
struct IEEE_PHY : IEEE_PLAYER {
    IEEE_PHY(const TULM_ADAPTER_NODE* adapter, uint32_t test);

    uint32_t Test;
    VEK_MAC_TYPE MacType;
    uint32_t Id = 0;  // without the revision in its low four bits
    VEK_STATUS IdStatus;
    uint16_t Vendor = 0;
    bool Done = false;  // the test is set up, and the record's selectors are not to be applied
};

constexpr IEEE_REGISTER PHY_CONTROL = Phy(0);
constexpr uint32_t PHY_CONTROL_RESET = 0x8000;
constexpr uint32_t PHY_CONTROL_100 = 0x2000;
constexpr uint32_t PHY_CONTROL_NEGOTIATE = 0x1000;
constexpr uint32_t PHY_CONTROL_RESTART = 0x0200;
constexpr uint32_t PHY_CONTROL_RESET_TO_1000 = 0x9140;
constexpr IEEE_REGISTER PHY_GIGABIT_CONTROL = Phy(9);
constexpr uint32_t PHY_GIGABIT_TEST_MODE = 0xE000;
constexpr IEEE_REGISTER PHY_PORT_CONTROL = Phy(16);  // its bits are the vendor's

// The step for tests 15 to 19 that every vendor's PHY takes.
void IeeeWriteGigabitTestMode(IEEE_PHY* phy);

// Each vendor's table leaves its result in phy->Status.
void IeeeSetupM88(IEEE_PHY* phy);
void IeeeStopM88(IEEE_PHY* phy);
void IeeeSetupOvq(IEEE_PHY* phy);
void IeeeStopOvq(IEEE_PHY* phy);
void IeeeSetupK368(IEEE_PHY* phy);
void IeeeSetupK368FastEthernet(IEEE_PHY* phy);
void IeeeStopK368(IEEE_PHY* phy);
void IeeeSetupK367(IEEE_PHY* phy);
void IeeeStopK367(IEEE_PHY* phy);

// The record's selectors as steps for the vendor's own registers.
IEEE_STEP IeeeSelectM88PortControl(const IEEE_PHY& phy, const TULM_IEEE_TEST_RECORD& record);
IEEE_STEP IeeeSelectOvqPortControl(const TULM_IEEE_TEST_RECORD& record);
IEEE_STEP IeeeSelectOvqPortMode(const TULM_IEEE_TEST_RECORD& record);

// Adds to a changing step what a selector says of `bits`.
constexpr void IeeeSelect(IEEE_STEP* step, uint32_t selector, uint32_t bits) {
    if (selector == IEEE_SET) step->Set |= bits;
    if (selector == IEEE_CLEAR) step->Clear |= bits;
}
