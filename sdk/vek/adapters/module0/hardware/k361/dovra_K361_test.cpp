/*
 * These tests drive the K361 group's code against a simulated device. Each test builds a bench
 * from a settings string, brings the model into some state, calls the driver and compares its
 * status, register writes, trace or elapsed time. The write log is shared by all steps on a bench,
 * so a test clears it just before the step whose writes it counts. Steps within a test often build
 * on the state that earlier ones left, so their order matters.
 */
#include "module0/hardware/k361/dovra_K361.h"

#include <gtest/gtest.h>

#include <array>

#include "module0/hardware/dovra_family_fixture.h"
#include "module0/hardware/k361/dovra_K361_phy.h"
#include "vek/os.h"

namespace {

constexpr char kK361[] = "device=0x4340";
constexpr char kK361Serdes[] = "device=0x4349";
constexpr char kK362[] = "device=0x4380";
constexpr char kK363[] = "device=0x43C0";
constexpr char kK363Flash[] = "device=0x43C0 nvm=flash";
constexpr char kK364[] = "device=0x4400";
constexpr char kK364Flash[] = "device=0x4400 nvm=flash";
constexpr char kK333[] = "device=0x4440";

TEST(DovraK361, PassesOverAStuckPortButNotOverTheFirmware) {
    DOVRA_FAMILY_BENCH bench("device=0x4340 words=64");
    DovraModelStickSemaphore(bench.Device, true);
    // A stuck port bit costs the full 65 tries three times, and the fourth call looks once. At 51
    // units of MachineTime a try that is 3315 for each long wait and 51 for the short one.
    for (const size_t tries : {65, 65, 65, 1}) {
        const uint64_t start = MachineTime();
        EXPECT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
        EXPECT_NEAR(MachineTime() - start, tries * 51, 10);
        dovra_release_phy(bench.Hw);
    }
    // The port bit has to be let go first, so that the failure below can come only from the
    // firmware's hold.
    DovraModelStickSemaphore(bench.Device, false);
    DovraModelFirmwareHoldsSemaphore(bench.Device, true);
    MachineClearLog();
    uint16_t word = 0;
    EXPECT_EQ(dovra_write_nvm(bench.Hw, 0, 1, &word), DOVRA_FAIL_NVM);
    // One write for each of the 65 tries and a last one that gives the claim back, which is why
    // the register reads 0 afterwards.
    EXPECT_EQ(LOG_VIEW().Writes().Rows.size(), 65u + 1);
    EXPECT_EQ(bench.Register(0x5B50), 0u);
}

TEST(DovraK361, OnlyTheFirstSetUpOfTwoPortsFreesTheSemaphore) {
    DOVRA_BENCH bench(kK361, "adapter 0:3:0.1 dovra device=0x4340\n");
    // Looks like a semaphore left behind by an earlier driver; the first set-up must clear it and
    // say so in the trace.
    ModelSetRegister(bench.Device, 0x5B50, 1);
    EXPECT_EQ(HardwareTraceOf([&] {
                  EXPECT_EQ(dovra_init_mac_params(bench.Hw), DOVRA_SUCCESS);
              }).ends_with("dovra_init_mac_params_K361: Please update your K361 Netlaunch\n"),
              true);
    EXPECT_EQ(ModelRegister(bench.Device, 0x5B50), 0u);  // and takes it
    EXPECT_EQ(dovra_init_mac_params(bench.AttachHw("0:3:0.1")), DOVRA_SUCCESS);
    // Reading the register in the check above set the bit again. It must still be 1 after the
    // second port's set-up, which could otherwise free a lock that the first port holds.
    EXPECT_EQ(ModelRegister(bench.Device, 0x5B50), 1u);
}

TEST(DovraK361, ResetsWithMdioOwnedOrWithout) {
    DOVRA_FAMILY_BENCH bench(kK364Flash);
    // Bit 0x2 must go and the others stay, so 0xFA is written back as 0xF8 in the expected text.
    bench.Set(0x400, 0xFA);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(LOG_VIEW().Writes().Text(),
              "w0=4 wD8=FFFFFFFF w100=0 w400=F8 wF00=20 w0=4000004 wF00=0 w18=2000 wD8=FFFFFFFF");

    // The ownership bit now reads 0 whatever is written, so a request is never granted.
    ModelForceBits(bench.Device, 0xF00, 0x20, 0);
    MachineClearLog();
    uint16_t value = 0;
    EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 0, &value), DOVRA_FAIL_PHY);
    // Ten requests, then a 0 that withdraws them. The same eleven writes are expected of the
    // reset, which goes on without ownership where the PHY read gives up.
    std::vector<uint32_t> requests(10, 0x20);
    requests.push_back(0);
    EXPECT_EQ(LOG_VIEW().Writes().Dwords(), requests);
    MachineClearLog();
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(LoggedWritesTo(0xF00), requests);

    // Unlike missing ownership, bit 0x200 of register 0x10 staying 0 does make the reset fail.
    ModelForceBits(bench.Device, 0x10, 0x200, 0);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_FAIL_RESET);
}

TEST(DovraK361, KnowsItsPhys) {
    // The same wrong address passes on the K361 and fails on the K333, so only the latter looks
    // for its PHY here. For the K364 the last digit of the identifier counts: F10 is taken and F12
    // refused.
    const std::pair<const char*, dovra_status> cases[] = {
        {"device=0x4340 phy_address=9", DOVRA_SUCCESS},  // not asked
        {"device=0x43C0 phy=0x01410CC2", DOVRA_SUCCESS},
        {"device=0x43C0 phy=0x01410C20", DOVRA_FAIL_PHY},
        {"device=0x4400 phy=0x01410F10", DOVRA_SUCCESS},
        {"device=0x4400 phy=0x01410F12", DOVRA_FAIL_PHY},
        {"device=0x4440 phy_address=9", DOVRA_FAIL_PHY},
    };
    for (const auto& [settings, status] : cases) {
        DOVRA_BENCH bench(settings);
        EXPECT_EQ(dovra_setup_init_funcs(bench.Hw, true), status) << settings;
    }
}

TEST(DovraK361, NvmSurvives) {
    ExpectNvmSurvives(kK361, 11);
    ExpectNvmSurvives(kK363);
    ExpectNvmSurvives(kK364Flash);
}

TEST(DovraK361, CorrectsTheWordsThatItWrites) {
    // What words 0x1B and 0x4A become when 0xFFFF is written to them. 0xFC3F has lost bits 9 to 6,
    // 0xFFBF bit 6 and 0xFFDF bit 5; 0xFFFF means that the type leaves the word alone.
    const std::pair<const char*, std::array<uint16_t, 2>> cases[] = {{kK362, {0xFC3F, 0xFFFF}},
                                                                     {kK363Flash, {0xFC3F, 0xFFDF}},
                                                                     {kK364, {0xFFBF, 0xFFFF}},
                                                                     {kK333, {0xFC3F, 0xFFFF}}};
    for (const auto& [settings, corrected] : cases) {
        SCOPED_TRACE(settings);
        DOVRA_FAMILY_BENCH bench(settings);
        std::vector<uint16_t> words(0x34, 0xFFFF), stored(0x34);
        words[1] = 0;
        std::vector<uint16_t> expected = words;
        // The write starts at word 0x18, so index 1 is word 0x19, index 3 is 0x1B and index 0x32
        // is 0x4A. Word 0x19 gains bit 12, hence 0 becomes 0x1000.
        expected[1] = 0x1000, expected[3] = corrected[0], expected[0x32] = corrected[1];
        EXPECT_EQ(dovra_write_nvm(bench.Hw, 0x18, 0x34, words.data()), DOVRA_SUCCESS);
        EXPECT_EQ(dovra_read_nvm(bench.Hw, 0x18, 0x34, stored.data()), DOVRA_SUCCESS);
        // The corrections are made in the caller's buffer as well as in the store.
        EXPECT_EQ(words, expected);
        EXPECT_EQ(stored, expected);

        // The last word alone may be written, but two words from there run past the end. That and
        // a count of zero are refused before any register is touched, as the empty log shows.
        const uint16_t last = DovraModelEepromWords(bench.Device) - 1;
        EXPECT_EQ(dovra_write_nvm(bench.Hw, last, 1, words.data()), DOVRA_SUCCESS);
        MachineClearLog();
        EXPECT_EQ(dovra_write_nvm(bench.Hw, last, 2, words.data()), DOVRA_FAIL_NVM);
        EXPECT_EQ(dovra_write_nvm(bench.Hw, 0, 0, words.data()), DOVRA_FAIL_NVM);
        EXPECT_EQ(LOG_VIEW().Text(), "");
    }
}

TEST(DovraK361, ValidationMendsAnUnmarkedFlashOnce) {
    // The mend needs a flash, bit 0x0010 of word 0x10 clear and bit 0x8000 of word 0x23 clear.
    // Each of the last three rows breaks one of these conditions.
    const struct {
        const char* settings;
        uint16_t word;
        uint16_t value;  // which spoils the checksum
        bool mended;
    } cases[] = {
        {kK363Flash, 0x10, 0x0001, true},
        {kK363Flash, 0x10, 0x0010, false},
        {kK363Flash, 0x23, 0x8000, false},
        {kK363, 0x10, 0x0001, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_FAMILY_BENCH bench(c.settings);
        EXPECT_EQ(bench.Register(0x10) & 0x10'0000, 0u);
        DovraModelSetEepromWord(bench.Device, c.word, c.value);
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), c.mended ? DOVRA_SUCCESS : DOVRA_FAIL_NVM);
        // A mend writes two words, which fits the mark in word 0x23 and the new checksum. A
        // refused one must write nothing.
        EXPECT_EQ(LoggedWritesTo(0x102C).size(), c.mended ? 2u : 0);
        // The mark is there after a mend, or because the row itself stored it; it is what keeps a
        // second mend from happening.
        EXPECT_EQ(DovraModelEepromWord(bench.Device, 0x23),
                  c.mended || c.word == 0x23 ? 0x8000 : 0);
    }
}

TEST(DovraK361, CommitsOnlyWhenTheLastCommitIsOver) {
    DOVRA_FAMILY_BENCH bench(kK364Flash);
    // Only 0xDB in the upper byte calls for the two writes to 0x8F00 ahead of the commit; the same
    // value in the lower byte does not.
    for (const uint32_t opcodes : {0x20DB, 0xDB20}) {
        bench.Set(0x103C, opcodes);
        MachineClearLog();
        EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(LOG_VIEW().Writes().Order({0x8F00, 0x10}),
                  opcodes == 0xDB20 ? "w8F00 w8F00 w10" : "w10");
    }
    // The log was cleared at the start of each pass, so these two writes belong to the 0xDB20 pass
    // alone.
    EXPECT_EQ(LoggedWritesTo(0x8F00), (std::vector<uint32_t>{0x40, 0x80}));

    // The commit bit stays set, as if the last commit never ended. The update must wait about two
    // seconds and fail without starting another.
    ModelForceBits(bench.Device, 0x10, 0x8'0000, 0x8'0000);
    MachineClearLog();
    EXPECT_NEAR(
        MillisecondsOf([&] { EXPECT_EQ(dovra_update_nvm_checksum(bench.Hw), DOVRA_FAIL_NVM); }),
        2005, 5);
    EXPECT_EQ(LoggedWritesTo(0x10).size(), 0u);
}

TEST(DovraK361, InitialisesEachTypeWithItsOwnBits) {
    const std::pair<const char*, const char*> cases[] = {
        {kK361,
         "w3828=400000 w3928=400000 w3840=87800001 w3940=97400001 w1100=1 w18=800000 w5008=30000 "
         "w3828=1410000 w3928=1410000"},
        {kK362,
         "w3828=400000 w3928=400000 w3840=87800001 w3940=97400001 w18=800000 w5008=30000 "
         "w3828=1410000 w3928=1410000"},
        {kK363,
         "w3828=400000 w3928=400000 w3840=80000001 w18=480000 w5008=30000 w3828=1410000 "
         "w5B00=8000000"},
        {kK333,
         "w3828=400000 w3928=400000 w3840=84000001 w18=480000 w5B00=400000 w5B64=1 w3828=1410000 "
         "w5B00=8400000"},
    };
    for (const auto& [settings, writes] : cases) {
        SCOPED_TRACE(settings);
        DOVRA_FAMILY_BENCH bench(settings);
        // The presets show which bits are cleared and which are set. On the K361, 0xF8000001
        // becomes 0x87800001: bits 30 to 27 go, bits 26 to 23 come, and bits 31 and 0 stay. In the
        // same way 0x18 goes from 0x880000 to 0x800000 there, but to 0x480000 on the K363.
        bench.Set(0x3840, 0xF800'0001);
        bench.Set(0x3940, 0xE000'0001);
        bench.Set(0x18, 0x88'0000);
        bench.Set(0x4120, 7);
        bench.Hw->phy.addr = 9, bench.Hw->phy.type = 0;  // so that the link fails
        EXPECT_EQ(dovra_init_hw(bench.Hw), DOVRA_FAIL_PHY);
        EXPECT_EQ(LOG_VIEW()
                      .Writes()
                      .At({0x3828, 0x3928, 0x3840, 0x3940, 0x1100, 0x18, 0x5008, 0x5B00, 0x5B64})
                      .Text(),
                  writes);
        // The preset 7 must be gone although the link failed, so a failed link doesn't cut the
        // initialisation short.
        EXPECT_EQ(bench.Register(0x4120), 0u);
    }
}

TEST(DovraK361, KeepsItsLocalAddressAndTheFirmwaresVlan) {
    for (const char* settings : {kK361, kK362, kK363}) {
        SCOPED_TRACE(settings);
        DOVRA_FAMILY_BENCH bench(settings);
        ASSERT_EQ(dovra_read_mac_addr(bench.Hw), DOVRA_SUCCESS);
        ASSERT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
        bench.Hw->fw_cookie.vlan_id = 100;
        bench.Set(0x560C, 0xFF);
        bench.Set(0x5468, 0xFF);
        ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
        // This compares pointers, which works because both sides come from the same array.
        EXPECT_EQ(dovra_get_laa_state_K361(bench.Hw), settings == kK361);
        EXPECT_EQ(bench.Register(0x5468), 0u);
        EXPECT_EQ(bench.Register(0x5470), settings == kK361 ? 0x0356'5402u : 0);
        // VLAN 100 lies in dword 100 / 32 = 3, at offset 0xC, and is bit 100 % 32 = 4, or 0x10. On
        // the K363 that bit alone survives from the preset 0xFF; the other two types clear the
        // whole dword.
        EXPECT_EQ(bench.Register(0x560C), settings == kK363 ? 0x10u : 0);
    }
}

TEST(DovraK361, WalksThroughTheStatesOfASerdesLink) {
    using enum DOVRA_MODEL_PARTNER;
    // Each row starts from the state that the row before it left, so rows can't be moved or
    // dropped singly. States 0 to 3 are DOWN, AN_PROG, AN_UP and FORCED_UP.
    const struct {
        DOVRA_MODEL_PARTNER partner;
        // Whether 20 ms pass before the check. The second row leaves them out, and the negotiation
        // falls back to DOWN.
        bool settles;
        uint32_t state;
        const char* step;
    } steps[] = {
        {NEGOTIATING, true, 1, "DOWN      -> AN_PROG"},
        {NEGOTIATING, false, 0, "AN_PROG   -> DOWN"},
        {NEGOTIATING, true, 1, "DOWN      -> AN_PROG"},
        {NEGOTIATING, true, 2, "AN_PROG   -> AN_UP"},
        {NEGOTIATING, true, 2, ""},
        {FORCED, true, 1, "AN_UP     -> AN_PROG"},
        {FORCED, true, 3, "AN_PROG   -> FORCED_UP"},
        {FORCED, true, 3, ""},
        {NEGOTIATING, true, 1, "FORCED_UP -> AN_PROG"},
        {GARBLED, true, 0, "ANYSTATE  -> DOWN"},
        {FORCED, true, 1, "DOWN      -> AN_PROG"},
        {OUT_OF_SYNC, true, 0, "ANYSTATE  -> DOWN"},
    };
    DOVRA_FAMILY_BENCH bench(kK361Serdes);
    dovra_mac_info& mac = bench.Hw->mac;
    ASSERT_EQ(dovra_init_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(bench.Register(0x24), 0x400u);
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        DovraModelSetPartner(bench.Device, step.partner);
        if (step.settles) VekDelayMilliseconds(20);
        const std::string trace =
            HardwareTraceOf([&] { EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS); });
        // A row without a step demands silence: a check that changes no state must not trace.
        EXPECT_TRUE(*step.step ? trace.ends_with(std::string("dovra_check_for_serdes_link_K361: ") +
                                                 step.step + "\n")
                               : trace.empty())
            << trace;
        EXPECT_EQ(mac.serdes_state, step.state);
        // Both AN_UP and FORCED_UP count as link. Only the forced state sets bit 0x40 of register
        // 0 and clears bit 31 of 0x178.
        EXPECT_EQ(mac.serdes_has_link, step.state >= 2);
        EXPECT_EQ((bench.Register(0x0) & 0x40) != 0, step.state == 3);
        EXPECT_EQ(bench.Register(0x178) >> 31, step.state != 3);
    }

    ModelForceBits(bench.Device, 0x180, 0x6800'0000, 0x6800'0000);  // invalid symbols beside /C/
    // The table ended in DOWN. The check must still move on to AN_PROG, adding bit 31 to 0x178 and
    // keeping the 0x20 that was there.
    bench.Set(0x178, 0x20);
    EXPECT_EQ(dovra_check_for_link(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(mac.serdes_state, 1u);
    EXPECT_EQ(bench.Register(0x178), 0x8000'0020u);
    EXPECT_EQ(dovra_reset_hw(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(mac.serdes_state, 0u);
}

TEST(DovraK361, LowPowerLinkUpLiesInThePhy) {
    DOVRA_FAMILY_BENCH bench(kK361);
    bench.SetPhy(16, 0x80);
    bench.Hw->phy.smart_speed_mode = 1;
    EXPECT_EQ(dovra_set_d0_lplu_state(bench.Hw, true), DOVRA_SUCCESS);
    // The log numbers PHY registers in hexadecimal, so 10 is the register 16 set above; its bit
    // 0x80 is cleared while low power link-up is on.
    EXPECT_EQ(bench.PhyWrites(), "19=2 10=0");
    for (const bool active : {true, false}) {
        // Switching on stops at the failed write. Switching off passes over it and still restores
        // 0x80 in register 16, since smart_speed_mode is 1.
        DovraModelFailPhyCommand(bench.Device, 4);  // the first write
        EXPECT_EQ(dovra_set_d0_lplu_state(bench.Hw, active),
                  active ? DOVRA_FAIL_PHY : DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), active ? "" : "10=80");
    }
    ModelForceBits(bench.Device, 0x1010, 0x4'0000, 0);
    EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_FAIL_RESET);
}

TEST(DovraK361, TheK364HasItsOwnPowerAndLeds) {
    DOVRA_FAMILY_BENCH bench(kK364);
    dovra_hw* hw = bench.Hw;
    EXPECT_EQ(dovra_set_d0_lplu_state(hw, true), DOVRA_SUCCESS);
    for (const auto& [advertised, active] :
         {std::pair{0x0C, true}, {0x2F, true}, {0x0C, true}, {0x0C, false}}) {
        hw->phy.autoneg_advertised = advertised;
        EXPECT_EQ(dovra_set_d3_lplu_state(hw, active), DOVRA_SUCCESS);
    }
    // The first write is the D0 call's bit 2. Advertising 0x0C does not set the D3 bit 4, 0x2F
    // does, and a later 0x0C leaves it set; only the inactive call takes it away, giving 2, 2, 6,
    // 6, 2.
    EXPECT_EQ(LoggedWritesTo(0xF10), (std::vector<uint32_t>{2, 2, 6, 6, 2}));

    hw->mac.ledctl_mode2 = 0x0E8E'0F0E;
    EXPECT_EQ(dovra_led_on(hw), DOVRA_SUCCESS);
    // 0x9FFF has every bit but 14 and 13, and the PHY goes down. 0x4000 has one of those two, and
    // the PHY must be left alone.
    for (const uint16_t mode : {0x4000, 0x9FFF}) {
        DovraModelSetEepromWord(bench.Device, 0x0F, mode);
        dovra_power_down_phy(hw);
        EXPECT_EQ(bench.PhyWrites(), mode == 0x4000 ? "" : "0=1940");
    }
    EXPECT_EQ(dovra_led_on(hw), DOVRA_SUCCESS);
    // The second call comes after the PHY was powered down. The bytes that equal 0x0E then gain
    // 0x40, while 0x8E and 0x0F stay as they are.
    EXPECT_EQ(LoggedWritesTo(0xE00), (std::vector<uint32_t>{0x0E8E'0F0E, 0x4E8E'0F4E}));
    for (const auto& [stored, used] : {std::pair{0x0000, 0x0000}, {0xF746, 0x1811}}) {
        // Starts at 1 so that the 0 of the first row is seen to have been written.
        uint16_t word = 1;
        DovraModelSetEepromWord(bench.Device, 0x04, stored);
        EXPECT_EQ(hw->nvm.ops.valid_led_default(hw, &word), DOVRA_SUCCESS);
        EXPECT_EQ(word, used);
    }

    // A hang needs register 21 at 0xFFFF and the low byte of register 10 at 0xFF. The 0x30 above
    // that byte is ignored, and one count less in either register means no hang.
    for (const auto [receive, idle, hangs] :
         {std::array{0xFFFF, 0x30FF, 1}, {0xFFFE, 0xFF, 0}, {0xFFFF, 0xFE, 0}}) {
        bench.SetPhy(21, receive);
        bench.SetPhy(10, idle);
        EXPECT_EQ(dovra_check_phy_K364(hw), hangs);
    }
}

}  // namespace
