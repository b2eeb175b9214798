// Speed, packet and PHY selectors of the twisted-pair tests.
#include "entry/test_frame.h"
#include "ieee/set_ups.h"
#include "ieee/steps.h"
#include "vek/link.h"

namespace {

// What a test puts into the record. Speed also decides about the link: with 0 the speed and
// negotiation settings that were read are applied again unchanged.
struct TEST_ROW {
    uint32_t Speed;
    uint32_t PacketSize;
    uint32_t PacketType;
    uint32_t DataPattern;
    uint32_t Controls[4];
    // Passed on in the record only. Whether the link negotiates here depends on Speed.
    uint32_t Autoneg;
    uint32_t Traffic;
};

constexpr uint32_t kOn = IEEE_SET, kOff = IEEE_CLEAR;
constexpr uint32_t k10 = VEK_SPEED_10M_HALF, k100 = VEK_SPEED_100M;
constexpr uint32_t kForced = IEEE_AUTONEG_OFF, kNegotiated = IEEE_AUTONEG_RESTART;

// Test n is in row n - 1, so rows must not be moved or left out. The tests that only turn on a
// transmit or receive unit send no packets and have size 0.
constexpr TEST_ROW kTests[] = {
    {k10, 1500, 0, 6, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},         // 1
    {k10, 512, 1, 1, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},          // 2
    {k10, 1500, 0, 5, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},         // 3
    {k10, 0, 0, 0, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_TRANSMIT_UNIT},      // 4
    {k10, 1500, 0, 1, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},         // 5
    {k10, 0, 0, 0, {kOff, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_RECEIVE_UNIT},      // 6
    {k10, 1500, 1, 1, {kOff, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},        // 7
    {k10, 0, 0, 0, {kOff, kOff, kOff, kOff}, kNegotiated, IEEE_TRAFFIC_NONE},          // 8
    {k10, 1500, 0, 11, {kOn, kOff, kOff, kOff}, kForced, IEEE_TRAFFIC_PACKETS},        // 9
    {k100, 512, 0, 10, {kOn, kOn, kOn, kOff}, IEEE_LEAVE, IEEE_TRAFFIC_PACKETS},       // 10
    {k100, 0, 0, 0, {kOn, kOn, kOn, kOff}, IEEE_LEAVE, IEEE_TRAFFIC_TRANSMIT_UNIT},    // 11
    {k100, 64, 0, 0, {kOn, kOn, kOff, kOn}, IEEE_LEAVE, IEEE_TRAFFIC_PACKETS},         // 12
    {k100, 0, 0, 0, {kOn, kOff, kOff, kOff}, IEEE_LEAVE, IEEE_TRAFFIC_TRANSMIT_UNIT},  // 13
    {k100, 0, 0, 0, {kOff, kOff, kOff, kOff}, IEEE_LEAVE, IEEE_TRAFFIC_RECEIVE_UNIT},  // 14
};
constexpr TEST_ROW kGigabitTests = {VEK_SPEED_1G, 0, 0, 0, {}, IEEE_LEAVE, IEEE_TRAFFIC_NOT_SET};
constexpr TEST_ROW kOtherTests = {
    0, 0, 0, 0, {kOff, kOff, kOff, kOff}, IEEE_LEAVE, IEEE_TRAFFIC_NONE};

constexpr IEEE_REGISTER CONTROL = Phy(0);
constexpr uint32_t kAfterLinkResetMs = 250;

// The index holds only as long as the 10 and 100 Mbps checks accept no test outside 1 to 14.
const TEST_ROW& RowOf(uint32_t test) {
    if (IeeeIs10Mbps(test) || IeeeIs100Mbps(test)) return kTests[test - 1];
    return IeeeIs1000BaseT(test) ? kGigabitTests : kOtherTests;
}

}  // namespace

// Fills the record from the test's row and brings the link to its speed. Fields that the row does
// not cover, such as the caller's custom words, keep their values. The result is success even if
// the link settings could not be read or applied.
VEK_STATUS GenericSetupIeeeTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                TULM_IEEE_TEST_RECORD* record) {
    VEK_LINK_SETTINGS settings;
    (void)ReadLinkSettings(adapter, &settings);

    const TEST_ROW& row = RowOf(test);
    record->TestId = test;
    record->TestSpeed = row.Speed;
    record->PacketSize = row.PacketSize;
    record->PacketType = row.PacketType;
    record->DataPattern = row.DataPattern;
    record->PhyControl1 = row.Controls[0];
    record->PhyControl2 = row.Controls[1];
    record->PhyControl3 = row.Controls[2];
    record->PhyControl4 = row.Controls[3];
    record->AutonegSelect = row.Autoneg;
    record->TrafficMode = row.Traffic;

    if (row.Speed != 0) {
        // With the same single speed forced and advertised, the link has no other to choose,
        // whether it negotiates or not.
        settings.ForcedSpeedDuplex = settings.AutoNegAdvertisedSpeedDuplex = row.Speed;
        // 1000BASE-T needs negotiation to agree on master and slave, while 10 and 100 Mbps are
        // forced.
        settings.AutoNegEnabled = row.Speed >= VEK_SPEED_1G;
    }
    // The values of both reads of CONTROL are dropped; no decision rests on them.
    IEEE_PLAYER player{adapter->VekHandle};
    (void)player.Read(CONTROL);
    ApplyLinkSettings(adapter, &settings);
    // Gives the link time after the new settings before the PHY is accessed again.
    VekDelayMilliseconds(kAfterLinkResetMs);
    (void)player.Read(CONTROL);
    VekDebugPrint(VEK_TRACE_FRONT_END, "GenericSetupIeeeTest exit status is %x!\n", VEK_SUCCESS);
    return VEK_SUCCESS;
}
