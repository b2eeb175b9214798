/*
 * Drives the PHY routines against a modelled PHY and judges them by status, recorded register
 * writes, trace text and elapsed model time. A test builds a port, identifies its PHY where the
 * routine needs that, then injects faults by register bits or by the number of the MDIO cycle that
 * is to fail. One register access takes two cycles, address first and data second, so a cycle
 * number picks both the access and its half. Taking the recorded writes also empties the record,
 * so each check sees only what came after the one before.
 */
#include "module3/hardware/phy/lorvex_phy.h"

#include <gtest/gtest.h>

#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using PHY_WRITES = std::vector<MACHINE_PHY_WRITE>;

// Identification runs in the constructor, so the PHY's address and type are known before a test
// counts cycles or writes.
struct IDENTIFIED_PORT : LORVEX_PORT {
    explicit IDENTIFIED_PORT(uint16_t device_id, const std::string& settings = "")
        : LORVEX_PORT(device_id, settings) {
        EXPECT_EQ(lorvex_identify_phy(Hw), LORVEX_SUCCESS);
    }
    // Forced bits override what the PHY would answer on reads, for as long as they stand; a zero
    // mask gives the register back.
    void Force(uint32_t device, uint32_t reg, uint16_t mask, uint16_t bits) {
        Phy().Forced[MachinePhyPlace(device, reg)] = {mask, bits};
    }
    PHY_WRITES TakeWrites() { return std::exchange(Phy().Writes, {}); }
};

TEST(LorvexMdio, AddressCycleComesFirstAndThePortsOwnLockIsHeld) {
    LORVEX_PORT port(VEK_DEVICE_V129_T1, "phy_address=5");
    lorvex_hw* hw = port.SecondPort();
    ASSERT_EQ(lorvex_identify_phy(hw), LORVEX_SUCCESS);
    // Drops the cycles of identification, which would otherwise come first in the log compared
    // below.
    MachineClearLog();
    uint16_t value = 0;
    EXPECT_EQ(lorvex_write_phy_reg(hw, 0xC123, 30, 0xBEEF), LORVEX_SUCCESS);
    EXPECT_EQ(lorvex_read_phy_reg(hw, 0xC123, 30, &value), LORVEX_SUCCESS);
    EXPECT_EQ(value, 0xBEEF);
    // In 40BEC123 bit 30 starts the cycle, C123 is the register, and BE holds PHY address 5 (5 <<
    // 5 = A0) with device 30 (1E). The data cycle adds 04 in the top byte for a write and 0C for a
    // read. Lock bit 4 belongs to the second port, and is taken and given back once per access,
    // around both cycles.
    EXPECT_EQ(LOG_VIEW().Writes().At({0x10160, 0x425C, 0x4260}).Text(),
              "w10160=4 w4260=BEEF w425C=40BEC123 w425C=44BEC123 w10160=0 "
              "w10160=4 w425C=40BEC123 w425C=4CBEC123 w10160=0");
}

TEST(LorvexMdio, FailuresAreNamedAndLeaveTheValueAlone) {
    struct {
        bool writes;
        // 1 fails the address cycle, 2 the data cycle; the count starts anew with each row.
        uint32_t cycle;
        const char* message;
    } const cases[] = {
        {false, 1, "lorvex_read_phy_reg_mdi: PHY address command did not complete.\n\n"},
        {false, 2, "lorvex_read_phy_reg_mdi: PHY read command didn't complete\n\n"},
        {true, 1, "lorvex_write_phy_reg_mdi: PHY address cmd didn't complete\n\n"},
        {true, 2, "lorvex_write_phy_reg_mdi: PHY write cmd didn't complete\n\n"},
    };
    IDENTIFIED_PORT port(VEK_DEVICE_V129_T1);
    // A marker that no read here may replace, checked once after all the failures.
    uint16_t value = 0xDEAD;
    for (const auto& c : cases) {
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        LorvexModelFailMdioCycle(port.Device, c.cycle);
        EXPECT_EQ(c.writes ? lorvex_write_phy_reg(port.Hw, 0x100, 1, 1)
                           : lorvex_read_phy_reg(port.Hw, 2, 1, &value),
                  LORVEX_FAIL_PHY);
        EXPECT_TRUE(trace.Has(c.message)) << trace.Text();
    }
    // 0x2 is port 0's own PHY lock; while the firmware holds it, neither access gets as far as a
    // cycle.
    port.FirmwareHolds(0x2);
    EXPECT_EQ(lorvex_read_phy_reg(port.Hw, 2, 1, &value), LORVEX_FAIL_SEMAPHORE);
    EXPECT_EQ(lorvex_write_phy_reg(port.Hw, 0x100, 1, 1), LORVEX_FAIL_SEMAPHORE);
    EXPECT_EQ(value, 0xDEAD);
    EXPECT_EQ(port.TakeWrites(), PHY_WRITES{});
}

TEST(LorvexPhy, IdentificationFindsAddressAndType) {
    struct {
        uint16_t device;
        const char* settings;
        // The PHY address stands from bit 3 up: 0x49 gives 9 and 0x20 gives 4. Zero leaves the
        // address to a search, which finds the PHY even at 31. In the last row the PHY is at 3 but
        // 4 is named, so identification fails and 4 stays behind as the address.
        uint32_t select;
        // Decides between the types for an unknown identifier: 0x20 (1000BASE-T) makes it other
        // copper, while 0xFFDB, which lacks just 0x20 and 0x4 (10GBASE-T), makes it type 27.
        uint16_t abilities;
        int status;
        // The low four bits of the identifier are split off as the revision: 0x01515939 becomes
        // 0x01515930 and 9. An identifier of zero fails on a V344, but a V345_T1 gets 0x01515910
        // in its place.
        uint32_t type, id, revision, address;
    } const cases[] = {
        {VEK_DEVICE_V129_T1, "", 0, 0, 0, 2, 0x00A19410, 0, 0},
        {VEK_DEVICE_V129_T2, "phy_address=31", 0, 0, 0, 3, 0x03A1B420, 0, 31},
        {VEK_DEVICE_V344_T1, "phy=0x01515939", 0, 0, 0, 3, 0x01515930, 9, 0},
        {VEK_DEVICE_V345X_T1, "phy_address=9", 0x100'0049, 0, 0, 6, 0x01515940, 0, 9},
        {VEK_DEVICE_V344_T1, "phy=0x0043A400", 0, 0, 0, 8, 0x0043A400, 0, 0},
        {VEK_DEVICE_V344_T1, "phy=0x01410EA2", 0, 0, 0, 26, 0x01410EA0, 2, 0},
        {VEK_DEVICE_V128_P1, "", 0, 0, 0, 10, 0x03429050, 0, 0},
        {VEK_DEVICE_V344_T1, "phy=0x12340000", 0, 0x20, 0, 7, 0x12340000, 0, 0},
        {VEK_DEVICE_V344_T1, "phy=0x12340000", 0, 0xFFDB, 0, 27, 0x12340000, 0, 0},
        {VEK_DEVICE_V344_T1, "phy=0x00001230", 0, 0, -17, 0, 0, 0, 0},
        {VEK_DEVICE_V344_T1, "phy=0", 0, 0, -17, 0, 0, 0, 0},
        {VEK_DEVICE_V345_T1, "phy=0", 0, 0, 0, 3, 0x01515910, 0, 0},
        {VEK_DEVICE_V345_T1, "phy_address=3", 0x20, 0, -17, 0, 0, 0, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        LORVEX_PORT port(c.device, c.settings);
        lorvex_phy_info& phy = port.Hw->phy;
        // Both this and the abilities must be in place before the call, since identification reads
        // them.
        phy.mgmt_phy_select = c.select;
        port.Phy().Registers[MachinePhyPlace(1, 11)] = c.abilities;
        EXPECT_EQ(lorvex_identify_phy_generic(port.Hw), c.status);
        EXPECT_EQ(std::tuple(phy.type, phy.id, phy.id_revision, phy.mdio_addr),
                  std::tuple(c.type, c.id, c.revision, c.address));
    }
}

TEST(LorvexPhy, AFailedReadMakesNoIdentity) {
    // Six cycles are three complete reads, and losing either half of any of them must leave the
    // port without an identifier.
    for (uint32_t cycle = 1; cycle <= 6; ++cycle) {
        LORVEX_PORT port(VEK_DEVICE_V129_T1);
        LorvexModelFailMdioCycle(port.Device, cycle);
        EXPECT_EQ(lorvex_identify_phy(port.Hw), LORVEX_FAIL_PHY_ADDRESS) << cycle;
        EXPECT_EQ(port.Hw->phy.id, 0u) << cycle;
    }
}

TEST(LorvexPhy, ALostReadGivesNoOtherPortsLock) {
    LORVEX_PORT port(VEK_DEVICE_V129_T1);
    // The first register read after setup is lost. The port must still end up with its own mask
    // 0x2, not with the 0x4 of the other port.
    MachineFail(MACHINE_READ, 1);
    EXPECT_EQ(lorvex_identify_phy(port.Hw), LORVEX_SUCCESS);
    EXPECT_TRUE(MachineFailed());
    EXPECT_EQ(port.Hw->phy.phy_sync_mask, 0x2u);
}

TEST(LorvexPhy, ResetSparesAHotPhyAndTheFirmwaresLink) {
    // Bit 15 of register 0 in the PHY XS device starts the reset.
    const PHY_WRITES reset = {{4, 0, 0x8000}};
    IDENTIFIED_PORT port(VEK_DEVICE_V129_T1);
    EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_SUCCESS);
    EXPECT_EQ(port.TakeWrites(), reset);

    // Raises the overheat bit. The check reports it, while the reset counts as a success although
    // it writes nothing.
    port.Force(1, 0x9005, 0x8, 0x8);
    EXPECT_EQ(lorvex_tn_check_overtemp(port.Hw), LORVEX_FAIL_TOO_HOT);
    EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_SUCCESS);
    EXPECT_EQ(port.TakeWrites(), PHY_WRITES{});
    // The same bit means nothing under this device ID, so the overheat check depends on the ID and
    // not just on the register.
    port.Hw->device_id = VEK_DEVICE_V129_T2;
    EXPECT_EQ(lorvex_tn_check_overtemp(port.Hw), LORVEX_SUCCESS);
    port.Hw->device_id = VEK_DEVICE_V129_T1;

    // With this flag the reset is written even though the overheat bit is still forced.
    port.Hw->phy.reset_despite_overtemp = true;
    // The reset bit now never clears, so the routine polls until its limit of 3 seconds and then
    // fails.
    port.Force(4, 0, 0x8000, 0x8000);
    EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_FAIL_RESET); }),
                3000, 20);
    EXPECT_EQ(port.TakeWrites(), reset);

    // Releases the reset bit only; the overheat bit stays forced and the flag stays set for the
    // steps below.
    port.Force(4, 0, 0, 0);
    // Cycles 1 and 2 are the write that starts the reset, so its failure is returned at once,
    // without polling.
    LorvexModelFailMdioCycle(port.Device, 2);
    EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_FAIL_PHY);
    // Bit 30 of the command register is the start bit; held at one, it makes every cycle look
    // unfinished.
    ModelForceBits(port.Device, 0x425C, 1u << 30, 1u << 30);  // nothing answers any more
    EXPECT_NE(lorvex_reset_phy(port.Hw), LORVEX_SUCCESS);
    ModelForceBits(port.Device, 0x425C, 0, 0);
    // Cycle 3 is the address half of the first poll. Losing it costs one more round of waiting,
    // not the reset.
    LorvexModelFailMdioCycle(port.Device, 3);  // an unread register counts as still in reset
    EXPECT_EQ(MillisecondsOf([&] { EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_SUCCESS); }), 201u);
    (void)port.TakeWrites();

    port.Veto();
    EXPECT_EQ(lorvex_reset_phy(port.Hw), LORVEX_SUCCESS);
    EXPECT_EQ(port.TakeWrites(), PHY_WRITES{});
}

TEST(LorvexPhy, NlResetPlaysTheModulesScript) {
    struct {
        const char* what;
        uint32_t at;
        // The first word is skipped. After that the top four bits give the kind and the low twelve
        // its argument: 0x1002 writes two words from register C0FF upwards, 0x0123 waits 0x123 =
        // 291 ms, and 0x1000 takes its register word but writes nothing. 0xF000 is passed over and
        // 0xFFFF ends the script.
        std::vector<uint16_t> script;
        int status;
        // Writes made before the fault stay made. In the last row the script starts at 0x7FC, so
        // register 7 is written before the next word, at 0x800 = 2048, is found to lie outside the
        // EEPROM.
        PHY_WRITES writes;
        uint64_t milliseconds;
        const char* message;
    } const cases[] = {
        {"all kinds",
         0x400,
         {0x7777, 0xF000, 0x1002, 0xC0FF, 0xA, 0xB, 0x0123, 0x1000, 0x5555, 0xFFFF},
         0,
         {{1, 0xC0FF, 0xA}, {1, 0xC100, 0xB}},
         0x123,
         "lorvex_reset_phy_nl: Wrote 000b to c100\n"},
        {"unknown kind", 0x400, {0, 0x1001, 7, 8, 0x2000}, -3, {{1, 7, 8}}, 0, "Bad control type"},
        {"unknown marker", 0x400, {0, 0xF001}, -3, {}, 0, "Bad control value"},
        {"past the end", 0x7FC, {0, 0x1FFF, 7, 8}, -3, {{1, 7, 8}}, 0, "at offset 2048 failed"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        IDENTIFIED_PORT port(VEK_DEVICE_V128_P1, "words=2048");
        port.Veto();  // which the V128 does not have
        port.Hw->phy.module_type = LORVEX_MODULE_V128_LR;
        // Word 0x2B points to the list of modules, whose entries start one word later: module type
        // 2, the place of its script, then 0xFFFF as the end.
        port.SetWords(0x2B, {0x300});
        port.SetWords(0x301, {2, static_cast<uint16_t>(c.at), 0xFFFF});
        port.SetWords(c.at, c.script);
        port.Phy().Registers[MachinePhyPlace(4, 0)] = 0x2040;
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        EXPECT_NEAR(MillisecondsOf([&] { EXPECT_EQ(lorvex_reset_phy_nl(port.Hw), c.status); }),
                    c.milliseconds, 5);
        PHY_WRITES expected = c.writes;
        // The PHY's own reset precedes the script and keeps the register's other bits: 0x2040 |
        // 0x8000 = 0xA040.
        expected.insert(expected.begin(), {4, 0, 0xA040});
        EXPECT_EQ(port.TakeWrites(), expected);
        EXPECT_TRUE(trace.Has(c.message)) << trace.Text();
    }
}

TEST(LorvexPhy, PowerGoesDownOnlyWhenTheFirmwareDoesWithout) {
    for (const auto forbid : {&LORVEX_PORT::Veto, &LORVEX_PORT::PassManagementTraffic}) {
        IDENTIFIED_PORT port(VEK_DEVICE_V344_T1);
        port.Phy().Registers[MachinePhyPlace(30, 0)] = 0x0041;
        // Nothing forbids it yet, so power goes down: 0x0041 gains bit 0x0800.
        EXPECT_EQ(lorvex_set_copper_phy_power(port.Hw, false), LORVEX_SUCCESS);
        (port.*forbid)();
        // Power up is written despite the ban, as it cannot cost the firmware its link; the power
        // down after it succeeds without a write.
        EXPECT_EQ(lorvex_set_copper_phy_power(port.Hw, true), LORVEX_SUCCESS);
        EXPECT_EQ(lorvex_set_copper_phy_power(port.Hw, false), LORVEX_SUCCESS);
        // Cycle 2 ends the read of the old value. Without that value nothing may be written, so
        // the list below has just two entries.
        LorvexModelFailMdioCycle(port.Device, 2);
        EXPECT_EQ(lorvex_set_copper_phy_power(port.Hw, true), LORVEX_FAIL_PHY);
        EXPECT_EQ(port.TakeWrites(), (PHY_WRITES{{30, 0, 0x0841}, {30, 0, 0x0041}}));
    }
}

TEST(LorvexCopperLink, EachGenerationAdvertisesTheSpeedsThatItHas) {
    struct {
        uint16_t device;
        uint32_t speeds;
        uint32_t capabilities;
        // All ones make each cleared bit visible. Asked for 0x80 alone, a V344 keeps 0x1000 (10G)
        // in 0x20, and clears 0x8000 (1G) in 0xC400 and 0x0100 (100M) in 0x10. A V129 has its 1G
        // bit, 0x4000, in 0x17. Registers for speeds that the PHY lacks are left alone, as the
        // V345X row shows for 2.5G, 5G and 100M.
        PHY_WRITES writes;  // into registers that read all ones
    } const cases[] = {
        {VEK_DEVICE_V344_T1,
         0x28,
         0xA8,
         {{7, 0x20, 0xEFFF}, {7, 0xC400, 0xFFFF}, {7, 0x10, 0xFF7F}}},
        {VEK_DEVICE_V344_T1,
         0x80,
         0xA8,
         {{7, 0x20, 0xFFFF}, {7, 0xC400, 0x7FFF}, {7, 0x10, 0xFE7F}}},
        {VEK_DEVICE_V345_T1,
         0x400,
         0xCA8,
         {{7, 0x20, 0xEFFF},
          {7, 0xC400, 0xF7FF},
          {7, 0xC400, 0xF7FF},
          {7, 0xC400, 0x77FF},
          {7, 0x10, 0xFE7F}}},
        {VEK_DEVICE_V345X_T1, 0xC08, 0xA0, {{7, 0x20, 0xEFFF}, {7, 0xC400, 0x7FFF}}},
        {VEK_DEVICE_V129_T1, 0x80, 0xA8, {{7, 0x20, 0xFFFF}, {7, 0x17, 0xBFFF}, {7, 0x10, 0xFEFF}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        IDENTIFIED_PORT port(c.device);
        if (port.Hw->phy.ops.init) (void)port.Hw->phy.ops.init(port.Hw);
        for (uint32_t reg : {0x10, 0x17, 0x20, 0xC400}) {
            port.Phy().Registers[MachinePhyPlace(7, reg)] = 0xFFFF;
        }
        // The two added bits are no speeds and must be dropped from advertised_speeds. A real
        // speed stays there even when the PHY cannot do it, such as 0xC08 on the V345X.
        EXPECT_EQ(lorvex_setup_phy_link_speed(port.Hw, c.speeds | 0x1'0001, true), LORVEX_SUCCESS);
        EXPECT_EQ(port.Hw->phy.advertised_speeds, c.speeds);
        EXPECT_EQ(port.Hw->phy.supported_speeds, c.capabilities);
        PHY_WRITES expected = c.writes;
        // The restart of autonegotiation (0x0200, beside the enable bit 0x1000) must come last, or
        // the link would be negotiated with the old advertisement.
        expected.push_back({7, 0, 0x1200});
        EXPECT_EQ(port.TakeWrites(), expected);
    }
}

TEST(LorvexCopperLink, NoWriteFollowsAFailedReadAndNoRestartAVeto) {
    IDENTIFIED_PORT port(VEK_DEVICE_V345_T1);
    uint32_t speeds = 1;
    bool autoneg = false;
    LorvexModelFailMdioCycle(port.Device, 2);
    EXPECT_EQ(lorvex_get_copper_link_capabilities_generic(port.Hw, &speeds, &autoneg), -3);
    // Even on failure both outputs are overwritten: no speeds, and autonegotiation on.
    EXPECT_EQ(std::pair(speeds, autoneg), std::pair(0u, true));

    port.Veto();
    // Cycle 4 ends the read of register 0x20, so its 10G write is missing below while the other
    // registers are still updated. The veto removes only the final restart, and the call succeeds
    // all the same.
    LorvexModelFailMdioCycle(port.Device, 4);  // the second read, after that of the abilities
    EXPECT_EQ(lorvex_setup_phy_link_speed(port.Hw, 0x80, false), LORVEX_SUCCESS);
    EXPECT_EQ(port.TakeWrites(),
              (PHY_WRITES{{7, 0xC400, 0x8000}, {7, 0xC400, 0x8000}, {7, 0xC400, 0}, {7, 0x10, 1}}));
}

TEST(LorvexCopperLink, TheTnxPhyTellsItsLinkAndVersion) {
    IDENTIFIED_PORT port(VEK_DEVICE_V129_T1);
    // Run before the calls through the table below, whose version differs from what the generic
    // routine returns.
    ASSERT_EQ(port.Hw->phy.ops.init(port.Hw), LORVEX_SUCCESS);
    const auto link_to = [&](std::set<uint32_t> speeds) {
        LorvexModelSetFarEnd(port.Device, {speeds});
        std::pair<bool, uint32_t> link;
        EXPECT_EQ(lorvex_check_phy_link(port.Hw, &link.second, &link.first), LORVEX_SUCCESS);
        return link;
    };
    EXPECT_EQ(link_to({1'000, 10'000}), std::pair(true, 0x80u));
    EXPECT_EQ(link_to({1'000}), std::pair(true, 0x20u));
    // Without a link the speed still reads 10G, so a caller has to look at the link flag first.
    EXPECT_EQ(link_to({}), std::pair(false, 0x80u));

    // Gives the register that the generic routine reads a value of its own, so that the two
    // results show which routine ran.
    port.Force(30, 0x20, 0xFFFF, 0x0777);
    uint16_t version = 0;
    EXPECT_EQ(lorvex_get_phy_firmware_version(port.Hw, &version), LORVEX_SUCCESS);
    EXPECT_EQ(version, 0x0402);
    EXPECT_EQ(lorvex_get_phy_firmware_version_generic(port.Hw, &version), LORVEX_SUCCESS);
    EXPECT_EQ(version, 0x0777);
}

}  // namespace
