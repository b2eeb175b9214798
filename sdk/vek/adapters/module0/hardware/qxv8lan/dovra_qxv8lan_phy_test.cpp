// The PHY of the chipset LAN: who owns it, finding it, its resets and its power states.
#include <gtest/gtest.h>

#include <cstring>

#include "module0/hardware/qxv8lan/dovra_qxv8lan_firmware.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_fixture.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_phy_reset.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_power.h"
#include "module0/hardware/qxv8lan/dovra_qxv8lan_workarounds.h"
#include "testing/fail_each_step_fixture.h"

namespace {

using DWORDS = std::vector<uint32_t>;
using BENCH = DOVRA_CHIPSET_BENCH;
using enum DOVRA_MODEL_PHY_STATE;

// Bit 15 marks a valid firmware and bit 6 permits PHY resets: 0x8040 is a firmware that blocks
// nothing, 0x8000 one that blocks, and 0 blocks without a valid firmware.
constexpr uint32_t kFirmware = 0x5B54;
constexpr uint32_t kAbsent = 0x40;  // values of that register
constexpr uint32_t kValid = 0x8040;
constexpr uint32_t kBlocking = 0x8000;
constexpr uint32_t kEmi = DOVRA_MODEL_DEBUG_WINDOW;

// The flag is bit 0x20 of register 0xF00; the preset 0x80 shows that taking and releasing it leave
// a neighbouring bit alone. A second claim by software fails after 100 ms, a claim against the
// firmware after 1,001 ms, both with DOVRA_FAIL_CONFIG.
TEST(DovraChipsetFlag, IsWaitedForAndNeverKeptAfterAFailure) {
    BENCH bench(kQxv9);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    const auto fails = [&] {
        EXPECT_EQ(dovra_acquire_swflag_qxv8lan(bench.Hw), DOVRA_FAIL_CONFIG);
    };
    bench.Set(0xF00, 0x80);
    ASSERT_EQ(dovra_acquire_swflag_qxv8lan(bench.Hw), DOVRA_SUCCESS);
    EXPECT_EQ(MillisecondsOf(fails), 100u);
    dovra_release_swflag_qxv8lan(bench.Hw);
    dovra_release_swflag_qxv8lan(bench.Hw);
    // The failed second claim writes nothing and the surplus release only traces, so one pair
    // remains: 0xA0 from taking the flag, 0x80 from releasing it.
    EXPECT_EQ(LoggedWritesTo(0xF00), (DWORDS{0xA0, 0x80}));
    EXPECT_TRUE(trace.Has("dovra_acquire_swflag_qxv8lan: SW has already locked the resource.\n"));
    EXPECT_EQ(trace.Count("Semaphore unexpectedly released by sw/fw/hw\n"), 1u);

    DovraModelFirmwareHoldsFlag(bench.Device, true);
    // With the old pair out of the log, the next 0xA0 and 0x80 are the request and its withdrawal
    // after the time-out. A request left standing would show as a missing 0x80.
    MachineClearLog();
    EXPECT_EQ(MillisecondsOf(fails), 1'001u);
    EXPECT_EQ(LoggedWritesTo(0xF00), (DWORDS{0xA0, 0x80}));
    EXPECT_TRUE(trace.Has("FW or HW has it: FWSM=0x00000040 EXTCNF_CTRL=0x00000080)\n"));
}

// Each register read made while the gate closes is failed in turn. The register must still end at
// 0x80, the gate bit alone; 0xA0 would mean that gating had taken the software flag as well.
TEST(DovraChipsetFlag, IsNotTakenByALostReadWhenTheHardwareIsHeldBack) {
    FailEachStep({MACHINE_READ}, [](FAILING_STEP& step) {
        BENCH bench(kZwb2);
        // Armed only around the call, so that neither building the bench nor the final check meets
        // a failing read.
        step.Arm();
        dovra_gate_hw_phy_config_qxv8lan(bench.Hw, true);
        step.Disarm();
        EXPECT_EQ(bench.Register(0xF00), 0x80u);
    });
}

// On kQxv9 the state 0x8044 counts as managed and 0x804C does not, while kZwb takes 0x804C as
// managed but ignores 0x0044, whose bit 15 is clear. State 0 on kZwb is the blocked case, which
// costs 300 ms of waiting before the PHY is left on. With link_setup_disabled nothing is tried,
// hence 0 ms.
TEST(DovraChipsetFirmware, KeepsThePhyPoweredWhileItManagesOrBlocks) {
    const struct {
        uint16_t device;
        uint32_t state;
        bool base_driver;
        bool powered_down;
        uint64_t milliseconds;
    } cases[] = {
        {kQxv9, 0x804C, false, true, 1},   {kQxv9, 0x8044, false, false, 0},
        {kZwb, 0x804C, false, false, 0},   {kZwb, 0x0044, false, true, 1},
        {kZwb, 0x0000, false, false, 300}, {kZwb, 0x0040, true, false, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        bench.Set(kFirmware, c.state);
        bench.Hw->phy.link_setup_disabled = c.base_driver;
        EXPECT_EQ(MillisecondsOf([&] { dovra_power_down_phy(bench.Hw); }), c.milliseconds);
        // 0x1940 is the basic control register with its power-down bit, 0x800, set.
        EXPECT_EQ(bench.PhyWrites(), c.powered_down ? "0=1940" : "");
    }
}

// The table runs the bring-up through PHY states and firmware permissions. With firmware 0 resets
// are blocked, so the sleeping PHY of kZwb2 gets neither power cycle nor reset and stays out of
// reach, whereas an awake one is used as it is. The last row recognises the PHY as type 8 and
// still fails.
TEST(DovraChipsetSetUp, ReachesThePhyByTheGentlestMeans) {
    const struct {
        uint16_t device;
        const char* settings;
        DOVRA_MODEL_PHY_STATE state;
        bool on_smbus;
        uint32_t firmware;
        dovra_status status;
        uint32_t phy_type;
        const char* steps;  // power cycle and reset
    } cases[] = {
        {kQxv8, "phy_address=5", AWAKE, false, kAbsent, DOVRA_SUCCESS, 6, ""},
        {kQxv8, "phy=0x01410C20", AWAKE, false, kAbsent, DOVRA_FAIL_PHY, 0, ""},
        {kQxv10, "", ASLEEP, false, kAbsent, DOVRA_FAIL_PHY_TYPE, 0, ""},
        {kZwb, "", ASLEEP, false, kAbsent, DOVRA_SUCCESS, 10, "cycle reset "},
        {kZwb, "", SLOW, false, kValid, DOVRA_SUCCESS, 10, "reset "},
        {kZwb, "", AWAKE, false, kBlocking, DOVRA_SUCCESS, 10, ""},
        {kZwb, "", AWAKE, false, 0, DOVRA_FAIL_PHY, 0, ""},
        {kZwb2, "", AWAKE, false, kAbsent, DOVRA_SUCCESS, 11, "reset "},
        {kZwb2, "", SLOW, false, kValid, DOVRA_SUCCESS, 11, "reset "},
        {kZwb2, "", ASLEEP, false, kAbsent, DOVRA_SUCCESS, 11, "cycle reset "},
        {kZwb2, "", AWAKE, false, 0, DOVRA_SUCCESS, 11, ""},
        {kZwb2, "", ASLEEP, false, 0, DOVRA_FAIL_PHY, 0, ""},
        {kDmk, "", AWAKE, true, kAbsent, DOVRA_SUCCESS, 12, "reset "},
        {kRqk, "", ASLEEP, false, kAbsent, DOVRA_SUCCESS, 12, "cycle reset "},
        {kRqk, "phy=0x01410C20 phy_address=9", AWAKE, false, kAbsent, DOVRA_FAIL_PHY, 0, "cycle "},
        {kRqk, "phy=0x01410F10", AWAKE, false, kAbsent, DOVRA_FAIL_PHY, 8, "reset "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_DEVICE_BENCH bench(c.device, c.settings);
        DovraModelSetPhyState(bench.Device, c.state);
        DovraModelSetPhyRegister(bench.Device, 769, 23, c.on_smbus);
        ModelSetRegister(bench.Device, kFirmware, c.firmware);
        // The PHY state and the firmware register are set before initialisation starts, and
        // clearing the log here keeps these preparations out of the steps.
        MachineClearLog();
        EXPECT_EQ(dovra_init_all_params(bench.Hw), c.status);
        EXPECT_EQ(bench.Hw->phy.type, c.phy_type);
        std::string steps;
        // Each write to register 0 is classed by its high bits: bit 31 is a PHY reset, and a high
        // half of exactly 1, as in 0x0001'0000, is the start of a power cycle. 0x0003'0000 gives 3
        // and adds nothing, so a cycle is counted once.
        for (const uint32_t control : LOG_VIEW().Writes().In(0).At({0x0}).Dwords()) {
            steps += control >> 31 ? "reset " : control >> 16 == 1 ? "cycle " : "";
        }
        EXPECT_EQ(steps, c.steps);
        // Relies on the device numbers being in order. From kDmk on the gate stays closed even
        // after a failure; on kZwb2 it does so only beside a valid firmware, and in the other rows
        // the register must read 0.
        const bool gated = c.device >= kDmk || (c.device == kZwb2 && c.firmware == kValid);
        EXPECT_EQ(ModelRegister(bench.Device, 0xF00), gated ? 0x80u : 0u);
        // Bit 0x800 must be clear in the end whatever route was taken, including for the PHY that
        // began on SMBus.
        EXPECT_EQ(ModelRegister(bench.Device, 0x18) & 0x800, 0u);
    }
}

TEST(DovraChipsetSetUp, GivesEachTypeItsParameters) {
    const struct {
        uint16_t device;
        uint16_t addresses;
        uint8_t revision;
    } cases[] = {{kQxv8, 6, 0x31}, {kQxv10, 7, 0x31}, {kZwb, 7, 1},
                 {kZwb2, 5, 1},    {kDmk, 12, 1},     {kRqk, 12, 0x31}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.device);
        BENCH bench(c.device, "revision=0x31");
        EXPECT_EQ(bench.Hw->mac.rar_entry_count, c.addresses);
        // The bench asks for revision 0x31 each time; kZwb, kZwb2 and kDmk must report 1, its last
        // hex digit, and the other three the whole value.
        EXPECT_EQ(bench.Hw->revision_id, c.revision);
        EXPECT_EQ(dovra_get_vlsk_lock_loss_workaround_qxv8lan(bench.Hw), c.device == kQxv8);
        EXPECT_EQ(dovra_get_bus_info(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Hw->bus.width, 1u);
    }
}

TEST(DovraChipsetPhyReset, IsFollowedByWhatThePhyNeeds) {
    const struct {
        uint16_t device;
        const char* settings;
        // Writes in order, as page.register=value: register numbers are decimal, values
        // hexadecimal, and page 0 has no prefix. Thus 769.25=4431 puts 0x4431 into register 25 of
        // page 769. With emi the address is hexadecimal and reached through the debug window.
        const char* writes;
    } cases[] = {
        {kQxv10, "", ""},
        {0x4543, "", "769.25=4431 770.16=A204 9=66C0 2.30=FFFF"},
        {kZwb, "phy=0x01515803 revision=2",
         "769.16=400 emi8823=18 emi8824=16 emi8825=1A emi888C=7 emi888D=7 emi888E=7 emi8827=1 "
         "emi8835=1 emi8834=1 emi8833=2 768.25=400 768.25=400 770.19=100 769.17=0 emi887=34 "
         "769.17=0"},
        {kZwb, "phy=0x01515802",
         "769.16=400 769.25=4431 770.16=A204 770.19=100 769.17=0 emi887=34 769.17=0"},
        {kZwb, "phy=0x004DD201 revision=2",
         "769.25=4431 770.16=A204 29=29 emi29=66C0 29=1E emi1E=FFFF 0=9140 0=3140 770.19=100 "
         "769.17=0 16=887 17=34 769.17=0"},
        {kZwb, "phy=0x004DD202", "770.19=100 769.17=0 16=887 17=34 769.17=0"},
        {kZwb2, "", "769.16=400 emi84F=34 emi2411=5 769.17=0 emi4805=1387"},
        {kRqk, "", "769.17=0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device, c.settings);
        EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        // A 0x200 left over in the status register would let the next reset's wait end at once, so
        // both bits must be gone.
        EXPECT_EQ(bench.Register(0x8) & 0x600, 0u);
        EXPECT_EQ(bench.Register(0xF00), c.device == kRqk ? 0x80u : 0u);
    }
}

// Puts a script of three value and address pairs into the flash. Address 0x24 is cut to its low
// five bits and becomes register 4; address 31 selects page 769, given as 769 << 5 = 0x6020; so
// the last pair lands in 769.25. Playing it therefore shows as "4=1111 769.25=2222", without a
// write for the page.
void InstallScript(BENCH& bench, uint32_t software_bits, uint32_t control = 0) {
    const uint16_t script[] = {0x1111, 0x24, 769 << 5, 31, 0x2222, 25};
    std::memcpy(&DovraModelChipsetFlash(bench.Device)[4 * 0x50], script, sizeof script);
    // The pointer counts 32-bit units, so 0x50 is byte 0x140, where the script was copied. The
    // length in 0xF08 counts the same units, one for each pair.
    bench.Set(0xF00, 0x50 << 16 | control);
    bench.Set(0xF08, 3 << 16);
    bench.Set(0x28, software_bits);
}

// Bit 0 of the software bits counts for device 0x44C0, bit 27 for the others that play the script.
// On kZwb control bit 0 stops everything and bit 3 only the two writes to page 768; kDmk heeds
// neither, as its row with 9 shows.
TEST(DovraChipsetPhyReset, PlaysTheNvmScriptWhereSoftwareIsToDoIt) {
    const struct {
        uint16_t device;
        uint32_t software_bits;
        uint32_t control;
        uint32_t frequency;
        const char* writes;
    } cases[] = {
        {0x44C0, 1, 0, 0, "4=1111 769.25=2222"},
        {0x44C0, 1 << 27, 0, 0, ""},
        {kQxv8, 1 << 27, 0, 0, "4=1111 769.25=2222"},
        {kQxv9, 1 << 27, 0, 0, ""},
        {kZwb, 1 << 27, 0, 2, "768.26=13E4 768.30=5678 4=1111 769.25=2222"},
        {kZwb, 1 << 27, 8, 0, "4=1111 769.25=2222"},
        {kZwb, 1 << 27, 1, 0, ""},
        {kDmk, 1 << 27, 9, 0, "768.26=13E4 768.30=5678 4=1111 769.25=2222"},
        {kDmk, 1 << 27, 0, 2, "768.26=3E4 768.30=5678 4=1111 769.25=2222"},
        {kDmk, 1 << 27, 0, 3, "768.26=12E4 768.30=5678 4=1111 769.25=2222"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device);
        InstallScript(bench, c.software_bits, c.control);
        // The address 0x64 replaces the low seven bits of 0x111B, giving 0x1164, and bits 7 and 9
        // are added: 0x13E4. On kDmk a nonzero frequency is stored less one, its low bit in bit 8
        // and its high bit in bit 12: 2 gives 0x03E4, 3 gives 0x12E4. Frequency 0 leaves those
        // bits alone, and kZwb ignores the field.
        bench.Set(0xC, 0x64 << 17 | c.frequency << 12);
        bench.Set(0xE00, 0x1234'5678);
        bench.SetPhy({{768, 26, 0x111B}});
        EXPECT_EQ(dovra_sw_lcd_config_qxv8lan(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes);

        // An NVM without words is not set up, so the same script is skipped and the call still
        // succeeds. The empty string also relies on PhyWrites having handed out the first run's
        // writes already.
        bench.Hw->nvm.word_size = 0;
        EXPECT_EQ(dovra_sw_lcd_config_qxv8lan(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), "");
    }
}

TEST(DovraChipsetPhyReset, ReportsItsFailures) {
    // The script is installed so that its own PHY commands are among those made to fail.
    const auto reset = [](BENCH& bench) {
        InstallScript(bench, 1 << 27);
        return dovra_phy_hw_reset(bench.Hw);
    };
    // Only the four commands that turn host wake-up off may fail unnoticed.
    DovraFailEachChipsetPhyCommand(kZwb, "", reset, {18, 19, 20, 21});
    DovraFailEachChipsetPhyCommand(kZwb2, "", reset, {13, 14, 15, 16});

    BENCH bench(kDmk);
    // Clearing this flash byte leaves no valid NVM bank, which is an error on kDmk but not on the
    // kQxv9 further down.
    DovraModelChipsetFlash(bench.Device)[0x27] = 0;
    EXPECT_EQ(dovra_phy_hw_reset(bench.Hw), DOVRA_FAIL_CONFIG);
}

// Each row holds a bit at 0 that the operation waits for, and the sum lists the waits it may then
// make. A missing 0x200 after a reset is tolerated, 10 + 152 + 10 = 172 ms. dovra_reset_hw carries
// on without the software flag and runs into three time-outs of 1,001 ms, 3,053 ms in all.
TEST(DovraChipsetPhyReset, NoWaitIsEndless) {
    const struct {
        uint32_t reg;
        uint32_t stuck_at_0;
        dovra_status (*operation)(dovra_hw*);
        dovra_status status;
        uint64_t milliseconds;
    } cases[] = {
        {0x8, 0x200, dovra_phy_hw_reset, DOVRA_SUCCESS, 10 + 152 + 10},
        {0x18, 0x4, [](dovra_hw* hw) { return dovra_toggle_lanphypc_zwb_dmk(hw), DOVRA_SUCCESS; },
         DOVRA_SUCCESS, 1 + 105 + 30},
        {0xF00, 0x20, dovra_init_phy_params, DOVRA_FAIL_CONFIG, 1'001},
        {0xF00, 0x20, dovra_reset_hw, DOVRA_FAIL_CONFIG, 10 + 1'001 + 20 + 10 + 10 + 2 * 1'001},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(kDmk);
        ModelForceBits(bench.Device, c.reg, c.stuck_at_0, 0);
        // The status is checked inside the timed call, so one run proves both.
        EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(c.operation(bench.Hw), c.status); }),
                  c.milliseconds);
        ModelForceBits(bench.Device, c.reg, 0, 0);
    }
}

// On kQxv9 neither the missing NVM bank, nor the bit that never reports the automatic read, nor
// the absent reset status is an error; the last two are only traced.
TEST(DovraChipsetPhyReset, AnOvq3WithoutAnNvmGetsItsStartUpScript) {
    BENCH bench(kQxv9);
    DovraModelChipsetFlash(bench.Device)[0x27] = 0;
    ModelForceBits(bench.Device, 0x10, 0x200, 0);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_get_cfg_done_qxv8lan(bench.Hw), DOVRA_SUCCESS);
    EXPECT_TRUE(trace.Has("Auto Read Done did not complete\n"));
    EXPECT_TRUE(trace.Has("PHY Reset Asserted not set - needs delay\n"));
    // The start-up script is judged by its last write alone: 0x1340 enables and restarts
    // autonegotiation.
    EXPECT_TRUE(bench.PhyWrites().ends_with("0=1340"));
}

// In D0 bits 0x02 and 0x40 of the control register count, otherwise 0x04 and 0x08. They become
// bits 0x04 (low-power link-up) and 0x40 (gigabit off) in 768.25, and 0x400 asks for a restart. So
// 0x42 in D0 gives 0x445. The restart is left out on kZwb outside D0, giving 0x41, and wherever
// the firmware blocks resets, giving 5.
TEST(DovraChipsetPower, CopiesThePowerSettingsOfTheStateIntoThePhy) {
    const struct {
        uint16_t device;
        bool d0;
        uint32_t phy_control;
        uint32_t firmware;
        const char* writes;
    } cases[] = {
        {kZwb, true, 0x0C, kAbsent, "768.25=401"},  {kZwb, true, 0x42, kAbsent, "768.25=445"},
        {kZwb, false, 0x08, kAbsent, "768.25=41"},  {kZwb2, false, 0x04, kAbsent, "768.25=405"},
        {kZwb2, true, 0x02, kBlocking, "768.25=5"}, {kQxv10, true, 0x42, kAbsent, ""},
    };
    for (const auto& c : cases) {
        BENCH bench(c.device);
        bench.Set(0x28, 1 << 27);
        bench.Set(0xF10, c.phy_control);
        bench.Set(kFirmware, c.firmware);
        // 0x45 starts with both power bits set, so a row also shows them being cleared; bit 0 is
        // foreign and must survive.
        bench.SetPhy({{768, 25, 0x45}});
        EXPECT_EQ(dovra_oem_bits_config_qxv8lan(bench.Hw, c.d0), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.writes) << &c - cases;
    }
}

// Rows with 0x0F and 0x0E differ in one advertised mode, and only the complete set lets low-power
// link-up go on for the sleep states. The interconnect writes appear for kQxv8 alone, and kZwb2
// keeps the setting in the PHY, 0x400 + 0x004.
TEST(DovraChipsetPower, SwitchesLowPowerLinkUp) {
    const struct {
        uint16_t device;
        const char* settings;
        dovra_status (*set)(dovra_hw*, bool);
        bool active;
        uint16_t advertised;
        uint32_t phy_control;
        const char* writes;
        const char* interconnect;
    } cases[] = {
        {kQxv8, "", dovra_set_d0_lplu_state, true, 0, 0x2, "16=1",
         "w34=230000 w34=31000 w34=30000"},
        {kQxv9, "", dovra_set_d0_lplu_state, false, 0, 0x4, "16=81", ""},
        {kQxv9, "", dovra_set_d3_lplu_state, true, 0x0F, 0x4, "16=1", ""},
        {kQxv9, "", dovra_set_d3_lplu_state, true, 0x0E, 0x0, "", ""},
        {kQxv8, "phy=0x00154200", dovra_set_d0_lplu_state, true, 0, 0x0, "", ""},
        {kQxv8, "phy=0x00154200", dovra_set_d3_lplu_state, false, 0, 0x2, "", ""},
        {kZwb2, "", dovra_set_d3_lplu_state, true, 0, 0x0, "768.25=404", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BENCH bench(c.device, c.settings);
        bench.Hw->phy.autoneg_advertised = c.advertised;
        bench.Hw->phy.smart_speed_mode = 1;
        // Switching off starts with both bits set, so the row shows that just one goes: 6 becomes
        // 4 for D0 and 2 for the other states.
        bench.Set(0xF10, c.active ? 0 : 6);
        // Smart speed, bit 0x80, starts opposite to what is expected: 0x81 must become 1, and 0x01
        // must become 0x81 because smart_speed_mode is 1.
        bench.SetPhy({{0, 16, static_cast<uint16_t>(c.active ? 0x81 : 0x01)}});
        EXPECT_EQ(c.set(bench.Hw, c.active), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Register(0xF10), c.phy_control);
        EXPECT_EQ(bench.PhyWrites(), c.writes);
        EXPECT_EQ(LOG_VIEW().Writes().At({0x34}).Text(), c.interconnect);
    }
}

TEST(DovraChipsetPower, SuspendsAndResumesAK467) {
    const struct {
        uint32_t firmware;
        uint16_t partner_eee;
        uint32_t phy_control;
        const char* suspend;
        const char* resume;
    } cases[] = {
        {kAbsent, 2, 0x40,
         "772.18=800 769.17=4 769.17=0 769.17=4 wake70=80 769.17=0 769.28=1000 772.26=1 772.29=2 "
         "768.26=280",
         "769.23=0 772.20=0 772.18=0 772.26=10 769.17=4 wake70=0 769.17=0 772.29=0"},
        {kValid, 4, 0x46, "772.29=2 768.26=280", "772.18=0 772.29=0"},
    };
    for (const auto& c : cases) {
        BENCH bench(kK468);
        bench.Set(kFirmware, c.firmware);
        bench.Set(0xF10, 0x06);
        bench.Set(0x10, 0x300);
        // The PHY advertises EEE as 6. A partner with 2 shares the 100 Mb/s bit, so low-power
        // link-up is dropped: 0x06 | 0x40 = 0x46 becomes 0x40. A partner with 4 does not share it,
        // and 0x46 stays.
        bench.SetPhy({{kEmi, 0x8001, 6}, {772, 26, 0x11}, {772, 20, 0x1000}});
        bench.Hw->dev_spec.qxv8lan.eee_partner_ability = c.partner_eee;
        bench.Hw->phy.autoneg_advertised = 0x2F;
        dovra_suspend_workarounds_qxv8lan(bench.Hw);
        EXPECT_EQ(bench.Register(0xF10), c.phy_control);
        EXPECT_EQ(bench.Register(0x10), 0x200u);
        // Register 70 of the wake-up page needs 769.17=4 before and 769.17=0 after each access.
        // The pair that comes first without a write between belongs to the read of the update.
        EXPECT_EQ(bench.PhyWrites(), c.suspend);
        EXPECT_EQ(dovra_resume_workarounds_zwblan(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), c.resume);
    }
    // The PHY's bring-up gets over a failure of its eight commands.
    DovraFailEachChipsetPhyCommand(
        kDmk, "", [](BENCH& bench) { return dovra_resume_workarounds_zwblan(bench.Hw); },
        {1, 2, 3, 4, 5, 6, 7, 8});
}

TEST(DovraChipsetPower, PreparesTheOlderPhysForAPowerDown) {
    for (const bool first_pass_fails : {false, true}) {
        BENCH bench(kQxv9);
        // Failing the fourth command spoils the first pass; 0 fails none. The workaround must then
        // reset the PHY once and try again, ending with the same write and the same 0x48 in both
        // runs.
        DovraModelFailPhyCommand(bench.Device, first_pass_fails ? 4 : 0);
        dovra_ovq3_phy_powerdown_workaround_qxv8lan(bench.Hw);
        EXPECT_EQ(bench.PhyWrites(), "776.18=200");
        EXPECT_EQ(bench.Register(0xF10), 0x48u);
        // The braces make a list of one element, bit 31 of register 0, and not a vector of that
        // length.
        EXPECT_EQ(LoggedWritesTo(0x0), first_pass_fails ? DWORDS{1u << 31} : DWORDS{});
    }
    for (const uint32_t revision : {2, 3}) {
        BENCH bench(kZwb, "revision=" + std::to_string(revision));
        EXPECT_EQ(dovra_pym_phy_powerdown_workaround_qxv8lan(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(bench.PhyWrites(), revision == 2 ? "768.25=444" : "");
    }
}

// Bit 1 of 770.19 reports the lost lock. A real reset clears it; the replacement only counts, so
// after 10 resets the call fails and 0x48 turns gigabit off for D0 and for the other states.
TEST(DovraChipsetLockLoss, ResetsThePhyAndAtLastGivesUpGigabit) {
    // Static, because the replacement must convert to a plain function pointer and so cannot
    // capture a local; it is set to 0 in each pass for the same reason.
    static uint32_t resets;
    for (const bool reset_helps : {true, false}) {
        BENCH bench(kQxv8);
        bench.SetPhy({{770, 19, 2}});
        resets = 0;
        if (!reset_helps)
            bench.Hw->phy.ops.phy_hw_reset = [](dovra_hw*) { return ++resets, DOVRA_SUCCESS; };
        uint16_t speed = 0;
        uint16_t duplex = 0;
        EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex),
                  reset_helps ? DOVRA_SUCCESS : DOVRA_FAIL_PHY);
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, 770, 19), reset_helps ? 0 : 2);
        EXPECT_EQ(resets, reset_helps ? 0u : 10u);
        EXPECT_EQ(bench.Register(0xF10), reset_helps ? 0u : 0x48u);

        // With the workaround off the same call succeeds, even in the pass where the lock is still
        // lost.
        dovra_set_vlsk_lock_loss_workaround_qxv8lan(bench.Hw, false);
        EXPECT_EQ(dovra_get_speed_and_duplex(bench.Hw, &speed, &duplex), DOVRA_SUCCESS);
    }
}

}  // namespace
