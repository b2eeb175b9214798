// The test patterns of the 10 GbE MAC and its analog core, and the test modes of its copper PHYs.
#include "entry/test_frame.h"
#include "ieee/copper_phy.h"
#include "ieee/link_modes.h"
#include "ieee/set_ups.h"

namespace {

constexpr VEK_MAC_TYPE kMacV345 = VekMakeMacType(VEK_MODULE_LORVEX, 4);

constexpr IEEE_REGISTER LINK_CONTROL = Mac(0x42A0);
constexpr uint32_t LINK_FORCED_UP = 0x1;
constexpr IEEE_REGISTER LANE_TESTS = Mac(0x42B8);
// The stop clears this bit together with the pattern field and keeps the rest of the register.
constexpr uint32_t LANE_TEST_ON = 0x8000'0000;
constexpr uint32_t LANE_PATTERN = 0x6000'0000;  // 0: the two words below
constexpr uint32_t LANE_PATTERN_OF_TEST_32 = 0x4000'0000;
constexpr IEEE_REGISTER PATTERN_LOW = Mac(0x42C4);
constexpr IEEE_REGISTER PATTERN_HIGH = Mac(0x42C8);

constexpr IEEE_REGISTER SERIAL_PATTERN = Analog(1, 3);
constexpr IEEE_REGISTER SEQUENCE_KIND = Analog(1, 30);
constexpr uint32_t SEQUENCE_BITS = 0x30;
constexpr IEEE_REGISTER LANE_SET_UP = Analog(2, 19);
constexpr IEEE_REGISTER SERIAL_CONTROL = Analog(3, 0);
constexpr uint32_t SERIAL_PATTERN_ON = 0x20;

constexpr IEEE_REGISTER PMA_CONTROL = Phy(1, 0);
constexpr uint32_t PMA_RESET = 0x8000;
constexpr IEEE_REGISTER TNX_GIGABIT_TESTS = Phy(30, 0x13B);

constexpr uint32_t kGapMs = 1;

// Differs from test 38 in bit 0x40 of LANE_SET_UP; both end with the sequence bits at 0.
constexpr IEEE_STEP kTest37[] = {
    Set(LANE_SET_UP, 0x58, kGapMs),
    Clear(SERIAL_CONTROL, SERIAL_PATTERN_ON, kGapMs),
    Clear(SEQUENCE_KIND, SEQUENCE_BITS, kGapMs),
};
constexpr IEEE_STEP kTest38[] = {
    Set(LANE_SET_UP, 0x18, kGapMs),
    Clear(SERIAL_CONTROL, SERIAL_PATTERN_ON, kGapMs),
    Pause(kGapMs),
    Clear(SEQUENCE_KIND, SEQUENCE_BITS, kGapMs),
    Pause(kGapMs),
};
// Clears the lane bits that tests 37 and 38 set: 0x09 in LANE_SET_UP becomes 0x01, and 0x1F in
// SEQUENCE_KIND becomes 0x2F.
constexpr IEEE_STEP kTest40[] = {
    Pause(kGapMs), Clear(LANE_SET_UP, 0x18, kGapMs),
    Pause(kGapMs), Clear(SERIAL_CONTROL, SERIAL_PATTERN_ON, kGapMs),
    Pause(kGapMs), Change(SEQUENCE_KIND, SEQUENCE_BITS, 0x20, kGapMs),
    Pause(kGapMs), Set(Mac(0x42F0), 0x8'0000),
    Pause(kGapMs),
};

constexpr struct {
    // The rows for 33 and 34 apply where SerialPattern has nothing for the link mode.
    uint32_t Test;
    uint32_t Low, High;
} kPatternWords[] = {
    {33, 0x307C'1F07, 0x307},  //
    {34, 0x1555'5555, 0x155},  //
    {42, 0x00FF'FFFF, 0xFFF},  //
    {43, 0, 0},                //
    {44, 0x0FAA'AB05, 0x155},  //
    {45, 0x0FAC'14FA, 0x305},
};

// The MAC's registers as they are to be written back.
struct MAC_STATE {
    // Read once, changed in memory by ChoosePattern and written back by SetUpSerialLink, so bits
    // that a test does not name survive.
    uint32_t Link, Lanes, Low, High;
};

// Forces the link up and replaces the pattern field, keeping the other lane bits: 0x0000'0011 with
// the pattern of test 32 gives 0xC000'0011.
void SelectMacPattern(MAC_STATE* mac, uint32_t pattern) {
    mac->Link |= LINK_FORCED_UP;
    mac->Lanes = (mac->Lanes & ~LANE_PATTERN) | LANE_TEST_ON | pattern;
}

// The analog core's own pattern for a test; 0: it has none.
uint32_t SerialPattern(uint32_t test, uint32_t mode) {
    // Test 35 has a pattern in every link mode, 33 in KR, and 34 in KR and SFI.
    const bool kr = mode == IEEE_LINK_MODE_KR;
    if (test == 35 || (test == 33 && kr)) return 8;
    return test == 34 && (kr || mode == IEEE_LINK_MODE_SFI) ? 1 : 0;
}

void ChoosePattern(IEEE_PLAYER* player, const TULM_IEEE_TEST_RECORD& record, uint32_t mode,
                   MAC_STATE* mac) {
    const uint32_t test = record.TestId;
    // The analog core makes the pattern here, so the link is not forced up and the MAC's two words
    // go back as they were read.
    if (const uint32_t pattern = SerialPattern(test, mode)) {
        mac->Lanes |= LANE_TEST_ON;
        return player->Play({Set(SERIAL_CONTROL, SERIAL_PATTERN_ON, kGapMs),
                             Change(SERIAL_PATTERN, 0x7F, pattern, kGapMs)});
    }
    for (const auto& row : kPatternWords) {
        if (row.Test != test) continue;
        SelectMacPattern(mac, 0);
        mac->Low = row.Low;
        mac->High = row.High;
    }
    if (test == 31) {
        SelectMacPattern(mac, 0);
        // This test writes the register twice, with pattern 0 here and with the whole field set in
        // SetUpSerialLink: 0x0000'0011 goes to 0x8000'0011 and then to 0xE000'0011.
        player->Play({Put(LANE_TESTS, mac->Lanes), Pause(kGapMs)});
        SelectMacPattern(mac, LANE_PATTERN);
    }
    if (test == 32) SelectMacPattern(mac, LANE_PATTERN_OF_TEST_32);
    // These switch the lane test on but neither change the pattern field nor force the link up.
    if (test == 37 || test == 38 || test == 40) mac->Lanes |= LANE_TEST_ON;
    if (test == 37) player->Play(kTest37);
    if (test == 38) player->Play(kTest38);
    if (test == 40) player->Play(kTest40);
    if (test == 46) {
        SelectMacPattern(mac, 0);
        // A zero word leaves the register's value as it was.
        if (record.CustomWord[0] != 0) mac->Low = record.CustomWord[0];
        if (record.CustomWord[1] != 0) mac->High = record.CustomWord[1];
    }
}

void SetUpSerialLink(IEEE_PLAYER* player, const TULM_IEEE_TEST_RECORD& record) {
    // A read that yields no value counts as 0.
    const auto read = [&](IEEE_REGISTER reg) { return player->Read(reg).value_or(0); };
    MAC_STATE mac{read(LINK_CONTROL), read(LANE_TESTS), read(PATTERN_LOW), read(PATTERN_HIGH)};
    ChoosePattern(player, record, VekGetLinkMode(player->Handle), &mac);
    // All four are written, also those the test left alone. Test 36 matches no case in
    // ChoosePattern, so it gets its old values back.
    player->Play({Put(LINK_CONTROL, mac.Link), Pause(kGapMs), Put(LANE_TESTS, mac.Lanes),
                  Pause(kGapMs), Put(PATTERN_LOW, mac.Low), Pause(kGapMs),
                  Put(PATTERN_HIGH, mac.High)});
}

}  // namespace

VEK_STATUS IeeeSetupLorvexTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                               TULM_IEEE_TEST_RECORD* record) {
    record->TrafficMode = IEEE_TRAFFIC_NOT_SET;
    // ChoosePattern takes the number from here. The stop that follows has to come before the
    // registers are read: where it clears the lane register, an earlier pattern does not end up in
    // MAC_STATE. Its status is dropped.
    record->TestId = test;
    (void)IeeeStopLorvexTest(adapter);
    IEEE_PLAYER player{adapter->VekHandle};
    uint16_t vendor = 0;
    (void)VekGetPhyIdHighWord(player.Handle, &vendor);
    const bool group = IeeeIsExternalPhyGroup(vendor);

    if (test >= 31 && test <= 46) SetUpSerialLink(&player, *record);
    if (IeeeIs1000BaseT(test)) {
        // Any PHY outside the group takes this path and gets 0x8000 ahead of the mode: test 16
        // writes 0x8000 and then 0x2000.
        if (!group) player.Write(TNX_GIGABIT_TESTS, 0x8000);
        player.Play({CopperGigabitStep(group ? COPPER_SLOW_TESTS : TNX_GIGABIT_TESTS, test)});
    }
    if (IeeeIs10GBaseT(test)) player.Play({Copper10GStep(test)});
    if (IeeeIs100Mbps(test) && group) player.Play({Copper100Step(test)});

    // With a PHY of the group, kMacV345 is the one MAC type that takes the 100 Mb/s tests. The
    // answer comes after the step has been played.
    const bool no_100 = group && VekGetMacType(player.Handle) != kMacV345;
    if (IeeeIs10Mbps(test) || (IeeeIs100Mbps(test) && no_100)) {
        return _TulmMakeStatus(TULM_TEST_MODE_NOT_SUPPORTED);
    }
    return player.Status;
}

VEK_STATUS IeeeStopLorvexTest(TULM_ADAPTER_NODE* adapter) {
    IEEE_PLAYER player{adapter->VekHandle};
    uint16_t vendor = 0;
    // A failure to read the ID becomes the starting status, which also keeps the TNX step below
    // from running.
    player.Status = VekGetPhyIdHighWord(player.Handle, &vendor);
    const bool v345 = VekGetMacType(player.Handle) == kMacV345;
    const bool group = IeeeIsExternalPhyGroup(vendor);

    // The forced link and the lane pattern are left alone for two PHY vendors and for kMacV345.
    if (vendor != VEK_PHY_VENDOR_TNX && vendor != VEK_PHY_VENDOR_03A1 && !v345) {
        player.Play(
            {Clear(LINK_CONTROL, LINK_FORCED_UP), Clear(LANE_TESTS, LANE_TEST_ON | LANE_PATTERN)});
    }
    if (group) player.Play(kCopperTestModesOff);
    if (player.Status == VEK_SUCCESS && vendor == VEK_PHY_VENDOR_TNX) {
        player.Play({Clear(TNX_GIGABIT_TESTS, COPPER_GIGABIT_TEST_MODE)});
    }
    // The reset gets 500 ms of its own; the 300 ms below are spent on every adapter, reset or not.
    if (group && !v345) player.Play({Set(PMA_CONTROL, PMA_RESET), Pause(500)});
    player.Play({Pause(300)});
    return player.Status;
}
