/*
 * Runs the K300 operations against a modelled adapter and compares the register, EEPROM and PHY
 * writes that result. The K300 bench sets up the tables and clears the log, so a test sees only
 * the accesses of the operation it calls. Tables of cases vary the device id, since that selects
 * revision and media and with them the path through the code. Other tests make the model fail at
 * one step after another and check that each failure reaches the caller.
 */
#include <gtest/gtest.h>

#include "machine/models/dovra/dovra_model.h"
#include "module0/hardware/dovra_api.h"
#include "module0/hardware/phy/dovra_phy_fixture.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/log_fixture.h"

namespace {

// Passes true to dovra_setup_init_funcs, so the init functions have run as well. A test that must
// change a field before they run uses DOVRA_BENCH directly.
struct K300 : DOVRA_BENCH {
    explicit K300(const std::string& settings, const std::string& others = "")
        : DOVRA_BENCH(settings, others) {
        EXPECT_EQ(dovra_setup_init_funcs(Hw, true), DOVRA_SUCCESS);
        Hw->mac.autoneg = true;
        MachineClearLog();
    }
    uint32_t Register(uint32_t offset) { return ModelRegister(Device, offset); }
};

TEST(DovraK300, ResetsByTheWayOfItsRevision) {
    const struct {
        const char* settings;
        const char* mapped;  // empty: through the I/O resource
    } cases[] = {
        {"device=0x4100", ""},           {"device=0x4140", ""},
        {"device=0x4180", "w4=4000040"}, {"device=0x41C0", ""},
        {"device=0x4200", "w4=4000040"}, {"device=0x4100 ports=0", "w0=4000040"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K300 k300(c.settings);
        // Starting values that show what the reset keeps: 0x40 must come back beside the reset bit
        // as 4000040, and 0x2001 must lose only its ARP bit and be written as 1.
        ModelSetRegister(k300.Device, 0x0, 0x40);
        ModelSetRegister(k300.Device, 0x38, 0x8100);
        ModelSetRegister(k300.Device, 0x5820, 0x2001);
        EXPECT_EQ(dovra_reset_hw(k300.Hw), DOVRA_SUCCESS);
        // Register 0xD8 is written before and after the reset, so interrupts are masked on both
        // sides of it.
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0xD8, 0x100, 0x400, 0x5820}).Text(),
                  "wD8=FFFFFFFF w100=0 w400=8 w5820=1 wD8=FFFFFFFF");
        EXPECT_EQ(LOG_VIEW().Writes().In(0).At({0x0, 0x4}).Text(), c.mapped);
        // Through the I/O resource one register write takes two accesses: w0 selects register 0
        // and w4 carries the value.
        EXPECT_EQ(LOG_VIEW().Writes().In(2).Text(), *c.mapped ? "" : "w0=0 w4=4000040");
        EXPECT_EQ(k300.Register(0x38), 0u);
    }
}

TEST(DovraK300, InitialisesWhatItsTypeAndDeviceNeedAlsoWithoutALink) {
    const struct {
        const char* settings;
        uint32_t vlan_type;
        uint32_t extended_control;
    } cases[] = {
        {"device=0x4140", 0, 0},
        {"device=0x4180", 0x77, 0},
        {"device=0x4201", 0x77, 0x2'0000},
        {"device=0x4202", 0x77, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K300 k300(c.settings);
        // Filled with 0x77 beforehand, so a zero afterwards shows that the initialisation wrote
        // there.
        const uint32_t cleared[] = {0x53FC, 0x5470, 0x57FC, 0x4000, 0x405C, 0x40BC};
        for (uint32_t offset : cleared) ModelSetRegister(k300.Device, offset, 0x77);
        ModelSetRegister(k300.Device, 0x38, 0x77);
        ModelSetRegister(k300.Device, 0x3828, 0x00FE'0005);
        ModelForceBits(k300.Device, 0x20, 1 << 28, 0);  // the PHY never answers
        // The failure is returned, yet the checks below demand that the steps after the link
        // set-up were done too.
        EXPECT_EQ(dovra_init_hw(k300.Hw), DOVRA_FAIL_PHY);
        for (uint32_t offset : cleared) EXPECT_EQ(k300.Register(offset), 0u) << offset;
        EXPECT_EQ(k300.Register(0x38), c.vlan_type);
        EXPECT_EQ(k300.Register(0x18), c.extended_control);
        // The low half keeps its 5, while the upper half changes from 0xFE to 0x1C1.
        EXPECT_EQ(k300.Register(0x3828), 0x01C1'0005u);
    }
}

TEST(DovraK300, TunesThePhyOfTheLaterRevisions) {
    const struct {
        const char* settings;
        uint16_t words_6_and_7;
        // PHY writes as register=value in hex, of which only the beginning is compared. An empty
        // string means that there may be none at all.
        const char* writes;
    } cases[] = {
        {"device=0x4180", 0x8000, "29=B 30=8104 16=8 16=868"},
        {"device=0x4180", 0xFFFF, "16=8 4="},
        {"device=0x4180", 0x7FFF, "16=8 4="},
        {"device=0x4200", 0x8000, "16=8 4="},
        {"device=0x41C0", 0x8000, "4="},
        {"device=0x4205", 0x1235, "26=5 29=5 30=1 29=4 30=801 29=7"},
        {"device=0x4205", 0xFFFF, "29=5 30=1 29=4 30=801 29=7"},
        {"device=0x4204", 0x1235, "29=5 30=1 29=4 30=801 29=7"},
        {"device=0x4141", 0x1235, ""},
    };
    for (const auto& c : cases) {
        // The row number, because several rows have the same settings.
        SCOPED_TRACE(&c - cases);
        K300 k300(c.settings);
        // Both words get the same value, as a K305_b copper port reads only word 7 and a SerDes
        // port only word 6.
        for (uint32_t word : {6, 7}) DovraModelSetEepromWord(k300.Device, word, c.words_6_and_7);
        // The page that the VCO set-up has to find and put back, hence 29=7 at the end of its
        // rows.
        DovraModelSetPhyRegister(k300.Device, 0, 29, 7);
        DovraModelSetPhyRegister(k300.Device, 0, 30, 0x101);
        // With the set-up disabled, 16=868 can follow only if the mode change has enabled it
        // again. The rows without a mode change therefore go from 16=8 straight to register 4.
        k300.Hw->phy.link_setup_disabled = true;
        EXPECT_EQ(k300.Hw->mac.ops.setup_physical_interface(k300.Hw), DOVRA_SUCCESS);
        const std::string writes = DovraPhyWrites(k300.Device);
        EXPECT_TRUE(*c.writes ? writes.starts_with(c.writes) : writes.empty()) << writes;
    }
}

TEST(DovraK300, ReportsEveryFailureOfTheSerdesTuning) {
    K300 k300("device=0x4182");
    const auto fail = [&](uint32_t n) { return DovraModelFailPhyCommand(k300.Device, n); };
    const uint32_t steps = FailEachStep({.Switch = fail}, [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(dovra_setup_link(k300.Hw) == DOVRA_SUCCESS);
    });
    // Tuning with an amplitude takes 9 PHY commands: one for the amplitude, one to read the page,
    // three for each of the two settings and one to restore the page.
    EXPECT_EQ(steps, 9u);
    DovraModelFailEepromStep(k300.Device, 1);
    // A failed EEPROM read keeps its own status and is not turned into a PHY failure.
    EXPECT_EQ(k300.Hw->mac.ops.setup_physical_interface(k300.Hw), DOVRA_FAIL_NVM);
}

TEST(DovraK300, SizesItsEepromAndRefusesAForeignPhy) {
    const struct {
        const char* settings;
        uint32_t override;
        uint16_t words;
        dovra_status status;
    } cases[] = {
        {"", 0, 64, DOVRA_SUCCESS},
        {"words=256", 0, 256, DOVRA_SUCCESS},
        {"words=256", 3, 64, DOVRA_SUCCESS},
        {"phy=0x01410C30", 4, 256, DOVRA_FAIL_PHY},
    };
    for (const auto& c : cases) {
        DOVRA_BENCH bench(std::string("device=0x4100 ") + c.settings);
        // The override must be in place before the init functions run, so the plain bench is used
        // here.
        bench.Hw->nvm.override = c.override;
        EXPECT_EQ(dovra_init_all_params(bench.Hw), c.status) << &c - cases;
        // The size is right even when the PHY is refused, because the NVM parameters come before
        // those of the PHY.
        EXPECT_EQ(bench.Hw->nvm.word_size, c.words) << &c - cases;
        // An override can state a size that the modelled part does not have, so the contents are
        // read only without one.
        if (c.override != 0) continue;
        EXPECT_EQ(dovra_validate_nvm_checksum(bench.Hw), DOVRA_SUCCESS);
    }
}

TEST(DovraK300, AFailedEepromUpdateIsReportedAndGivesTheEepromBack) {
    K300 k300("device=0x4100");
    const auto fail = [&](uint32_t n) { return DovraModelFailEepromStep(k300.Device, n); };
    // The stride thins out the many EEPROM steps that a write and a checksum update take.
    FailEachStep({.Stride = 31, .StrideFrom = 3, .Switch = fail}, [&](FAILING_STEP& step) {
        uint16_t word = step.Number;
        step.Arm();
        dovra_status status = dovra_write_nvm(k300.Hw, 0x20, 1, &word);
        if (status == DOVRA_SUCCESS) status = dovra_update_nvm_checksum(k300.Hw);
        step.ExpectReported(status == DOVRA_SUCCESS);
        // Must hold after a failed step as well, or the EEPROM would stay claimed.
        EXPECT_EQ(k300.Register(0x10) & 0xC0, 0u);
    });
    EXPECT_EQ(dovra_validate_nvm_checksum(k300.Hw), DOVRA_SUCCESS);
}

TEST(DovraK300, TheSecondPortHasTheNextAddress) {
    K300 k300("device=0x41C0", "adapter 0:3:0.1 dovra device=0x41C0\n");
    // Word 2 holds the last two address bytes, low byte first, so 0x1000 makes the last one 0x10.
    // The second port then ends in 0x11.
    DovraModelSetEepromWord(k300.Device, 2, 0x1000);
    dovra_hw* const ports[] = {k300.Hw, k300.AttachHw("0:3:0.1")};
    for (uint32_t port : {0, 1}) {
        ASSERT_EQ(dovra_init_all_params(ports[port]), DOVRA_SUCCESS);
        // Supplies the port number from which dovra_read_mac_addr derives the address.
        ASSERT_EQ(dovra_get_bus_info(ports[port]), DOVRA_SUCCESS);
        ASSERT_EQ(dovra_read_mac_addr(ports[port]), DOVRA_SUCCESS);
        EXPECT_EQ(ports[port]->mac.addr[5], 0x10 + port);
    }
}

TEST(DovraK300, KeepsThePhyPoweredForManagement) {
    K300 k300("device=0x4100");
    for (const uint32_t management : {1, 0}) {
        ModelSetRegister(k300.Device, 0x5820, management);
        dovra_power_down_phy(k300.Hw);
        // 0x1940 contains bit 11, the power-down bit of the standard MII control register.
        EXPECT_EQ(DovraPhyWrites(k300.Device), management ? "" : "0=1940");
    }
}

}  // namespace
