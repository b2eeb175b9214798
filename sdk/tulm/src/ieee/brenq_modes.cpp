// The test patterns of the 40 GbE controller, and the test modes of its copper PHYs.
#include <algorithm>

#include "entry/test_frame.h"
#include "ieee/brenq_services.h"
#include "ieee/copper_phy.h"
#include "ieee/link_modes.h"
#include "ieee/set_ups.h"
#include "vek/registers.h"

namespace {

// ---- Indirect registers

struct FIELD {
    // Several fields can share one address, since a write names the bit range along with the
    // value.
    uint32_t Address;
    BIT_FIELD Range;
};

// Covers the two ranges below, so that a stop switches the lanes off whichever of them was used.
constexpr FIELD ALL_LANE_ENABLES = {0x9808, Bits(23, 0)};
constexpr FIELD XAUI_LANE_ENABLES = {0x9808, Bits(15, 8)};
constexpr FIELD LANE_ENABLES = {0x9808, Bits(7, 0)};
constexpr uint32_t kPatternWords = 10;
// The last word, n = 9, lies at 0x980C + 36 = 0x9830.
constexpr FIELD PatternWord(uint32_t n) { return {0x980C + 4 * n, Bits(31, 0)}; }
constexpr FIELD SOURCE = {0x9838, Bits(7, 5)};
// The middle bit of SOURCE: with the other two bits at 0, setting it is the same as writing 2 to
// SOURCE.
constexpr FIELD SOURCE_WORDS = {0x9838, Bits(6, 6)};
constexpr FIELD SEQUENCE = {0x9838, Bits(4, 2)};
constexpr FIELD SEQUENCE_ON = {0x9838, Bits(0, 0)};
constexpr FIELD PATTERN_LENGTH = {0x989C, Bits(15, 12)};
constexpr FIELD GENERATOR_MODE = {0x98A0, Bits(2, 1)};
constexpr FIELD GENERATOR_ON = {0x98A0, Bits(0, 0)};
// One register per port, 0x800 apart: port 1 has 0xC900.
constexpr uint32_t PortTest(uint32_t port) { return 0xC100 + 0x800 * port; }
// Takes in the on bit and the pattern, but not the bypass bit, which is written separately.
constexpr BIT_FIELD PORT_TEST_ALL = Bits(31, 29);
constexpr BIT_FIELD PORT_TEST_ON = Bits(31, 31);
constexpr BIT_FIELD PORT_TEST_PATTERN = Bits(30, 29);
constexpr BIT_FIELD PORT_TEST_BYPASS = Bits(24, 24);

// ---- The 1 Gb/s PHY

constexpr IEEE_STEP kM88Reset = Put(Phy(0, 0), 0x9140);
constexpr IEEE_REGISTER M88_GIGABIT_CONTROL = Phy(0, 9);
constexpr IEEE_REGISTER M88_PORT_CONTROL = Phy(0, 16);
constexpr uint32_t M88_FORCE_LINK = 0x0400;

// Words that are not given are 0 and still count towards the length. Test 50 has four words of
// which two are given, so it sends 64 ones and then 64 zeros; test 51 does the same with 128 each.
struct PATTERN {
    uint32_t Test;
    uint32_t Length;  // in words; those beyond the sixth are 0
    uint32_t Words[IEEE_CUSTOM_WORDS];
};

constexpr PATTERN kPatterns[] = {
    {33, 5, {0x07C1'F07C, 0x1F07'C1F0, 0x7C1F'07C1, 0xF07C'1F07, 0xC1F0'7C1F}},
    {34, 2, {0xAAAA'AAAA, 0xAAAA'AAAA}},
    {35, 2, {0xFF00'FF00, 0xFF00'FF00}},
    {42, 2, {0xFFFF'FFFF, 0xFFFF'FFFF}},
    {43, 2, {}},
    {44, 5, {0x3F33'3815, 0x553F'3338, 0x1555'3F33, 0x3815'553F, 0x3338'1555}},
    {45, 5, {0xFAC1'4FAC, 0x14FA'C14F, 0xAC14'FAC1, 0x4FAC'14FA, 0xC14F'AC14}},
    {50, 4, {0xFFFF'FFFF, 0xFFFF'FFFF}},
    {51, 8, {0xFFFF'FFFF, 0xFFFF'FFFF, 0xFFFF'FFFF, 0xFFFF'FFFF}},
};
// Indexed by test - 36, so test 36 uses sequence 7 and test 37 sequence 0.
constexpr uint32_t kSequences[] = {7, 0, 1, 2, 3, 4};  // tests 36 to 41

struct FIELD_WRITE {
    FIELD Field;
    uint32_t Value;
};

// Writes in the order of the list and goes on after a failure. Status ends up as that of the last
// write.
void WriteFields(IEEE_PLAYER* player, std::initializer_list<FIELD_WRITE> writes) {
    for (const auto& [field, value] : writes) {
        player->Status = IeeeWriteIndirectField(player->Handle, field.Address, field.Range.High,
                                                field.Range.Low, value);
    }
}

void EnableLanes(IEEE_PLAYER* player, uint32_t mode) {
    WriteFields(player, {{mode == IEEE_LINK_MODE_XAUI ? XAUI_LANE_ENABLES : LANE_ENABLES, 0xFF},
                         {GENERATOR_ON, 1}});
}

// Writes only the first IEEE_CUSTOM_WORDS words. A longer pattern, such as the eight words of test
// 51, relies on the caller having cleared the rest.
void SendWords(IEEE_PLAYER* player, uint32_t mode, uint32_t length, const uint32_t* words) {
    WriteFields(player, {{PATTERN_LENGTH, length}});
    for (uint32_t n = 0; n < IEEE_CUSTOM_WORDS; ++n) {
        WriteFields(player, {{PatternWord(n), words[n]}});
    }
    WriteFields(player, {{SOURCE_WORDS, 1}, {GENERATOR_MODE, 0}});
    EnableLanes(player, mode);
    WriteFields(player, {{SEQUENCE_ON, 0}, {GENERATOR_ON, 1}});
}

// Clears all ten words and the port's test bits first, so that nothing of an earlier pattern is
// sent. Then the test number selects the port's own patterns (31 and 32), fixed words, custom
// words (46) or a sequence (36 to 41). A number that matches none of these gets the clearing only.
void SetUpSerialLink(IEEE_PLAYER* player, const TULM_IEEE_TEST_RECORD& record, uint32_t mode,
                     uint32_t port) {
    const uint32_t test = record.TestId;
    for (uint32_t n = 0; n < kPatternWords; ++n) WriteFields(player, {{PatternWord(n), 0}});
    WriteFields(player, {{{PortTest(port), PORT_TEST_ALL}, 0}});

    if (test == 31 || test == 32) {
        // The on bit comes last, when bypass and pattern are already in place.
        WriteFields(player, {{{PortTest(port), PORT_TEST_BYPASS}, 0},
                             {{PortTest(port), PORT_TEST_PATTERN}, test == 31 ? 3u : 2u},
                             {{PortTest(port), PORT_TEST_ON}, 1}});
    }
    for (const PATTERN& pattern : kPatterns) {
        if (pattern.Test == test) SendWords(player, mode, pattern.Length, pattern.Words);
    }
    if (test == 46 && record.CustomWordCount > 0) {
        // The length is capped at what the record can hold. With a count of 0 nothing is sent.
        SendWords(player, mode, std::min<uint32_t>(record.CustomWordCount, IEEE_CUSTOM_WORDS),
                  record.CustomWord);
    }
    if (test >= 36 && test <= 41) {
        WriteFields(
            player,
            {{SOURCE, 2}, {SEQUENCE, kSequences[test - 36]}, {SEQUENCE_ON, 1}, {GENERATOR_ON, 1}});
        EnableLanes(player, mode);
    }
}

void SetUpM88(IEEE_PLAYER* player, uint32_t test) {
    // Read before the reset, so that the test mode is later put into the register's old value and
    // not into what the reset leaves there.
    const std::optional<uint32_t> old = player->Read(M88_GIGABIT_CONTROL);
    (void)IeeeSetPhyDebugMode(player->Handle, IEEE_PHY_DEBUG_ON);
    player->Play({Set(M88_PORT_CONTROL, M88_FORCE_LINK), kM88Reset, Pause(kCopperPauseMs)});
    player->WriteChanged(CopperGigabitStep(M88_GIGABIT_CONTROL, test), old);
}

// The vendor stays 0 if the call fails without writing one, and then none of the vendor branches
// is meant to match.
uint16_t VendorOf(VEK_ADAPTER_HANDLE handle) {
    uint16_t vendor = 0;
    (void)VekGetPhyIdHighWord(handle, &vendor);
    return vendor;
}

}  // namespace

// Stops the running test before it sets up the new one. The branches are separate tests of the
// number, not alternatives, and work together with the vendor: a copper test on a PHY of neither
// kind sets up nothing for 1000BASE-T or 100 Mb/s.
VEK_STATUS IeeeSetupBrenqTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                              TULM_IEEE_TEST_RECORD* record) {
    const VEK_ADAPTER_HANDLE handle = adapter->VekHandle;
    record->TrafficMode = IEEE_TRAFFIC_NOT_SET;
    // Must be set before SetUpSerialLink, which takes the number from the record.
    record->TestId = test;
    const uint16_t vendor = VendorOf(handle);
    const bool group = IeeeIsExternalPhyGroup(vendor);
    const uint32_t mode = VekGetLinkMode(handle);
    const uint32_t port = IeeeGetPort(adapter);
    (void)IeeeStopBrenqTest(adapter);

    IEEE_PLAYER player{handle};
    if (record->LinkMode != mode) {
        player.Status = IeeeConfigureLinkMode(handle, record->LinkMode, port);
    }
    if (group) (void)IeeeSetPhyDebugMode(handle, IEEE_PHY_DEBUG_OFF);

    if (test >= 31 && test <= 51) SetUpSerialLink(&player, *record, mode, port);
    if (IeeeIs10GBaseT(test)) player.Play({Copper10GStep(test)});
    if (IeeeIs1000BaseT(test) && vendor == VEK_PHY_VENDOR_M88) SetUpM88(&player, test);
    if (IeeeIs1000BaseT(test) && group) {
        player.Play({CopperGigabitStep(COPPER_SLOW_TESTS, test, kCopperPauseMs)});
    }
    if (IeeeIs100Mbps(test) && group) player.Play({Copper100Step(test, kCopperPauseMs)});
    // Replaces whatever status the steps before gave. The old test has been stopped by then, and
    // the link mode may have been changed.
    if (test < 10) player.Status = _TulmMakeStatus(TULM_TEST_MODE_NOT_SUPPORTED);

    if (group) (void)IeeeSetPhyDebugMode(handle, IEEE_PHY_DEBUG_ON);
    return player.Status;
}

// The external group goes on to the pattern fields after its PHY, while the M88 returns early and
// leaves those fields alone.
VEK_STATUS IeeeStopBrenqTest(TULM_ADAPTER_NODE* adapter) {
    IEEE_PLAYER player{adapter->VekHandle};
    const uint16_t vendor = VendorOf(player.Handle);
    if (IeeeIsExternalPhyGroup(vendor)) {
        (void)IeeeSetPhyDebugMode(player.Handle, IEEE_PHY_DEBUG_ON);
        player.Play(kCopperTestModesOff);
    }
    if (vendor == VEK_PHY_VENDOR_M88) {
        (void)IeeeSetPhyDebugMode(player.Handle, IEEE_PHY_DEBUG_OFF);
        // The reset follows the two clears, as it does the forced link in SetUpM88.
        player.Play({Clear(M88_GIGABIT_CONTROL, COPPER_GIGABIT_TEST_MODE),
                     Clear(M88_PORT_CONTROL, M88_FORCE_LINK), kM88Reset});
        return player.Status;
    }
    // The generator and the port's test bits are cleared together with the length, source and
    // lanes, so the next set-up starts from zeros in these fields.
    WriteFields(&player, {{PATTERN_LENGTH, 0},
                          {SOURCE, 0},
                          {ALL_LANE_ENABLES, 0},
                          {SEQUENCE_ON, 0},
                          {GENERATOR_ON, 0},
                          {{PortTest(IeeeGetPort(adapter)), PORT_TEST_ALL}, 0}});
    // Also takes back the override and the settings of each lane, 19 bits of them, so that the
    // lanes no longer keep values set for a test.
    for (uint32_t lane = 0; lane < IEEE_LANES; ++lane) {
        WriteFields(&player, {{{IeeeLaneOverride(lane), Bits(0, 0)}, 0},
                              {{IeeeLaneSettings(lane), Bits(18, 0)}, 0}});
    }
    return player.Status;
}
