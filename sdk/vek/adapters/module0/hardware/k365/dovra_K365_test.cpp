#include "module0/hardware/k365/dovra_K365.h"

#include <gtest/gtest.h>

#include "module0/hardware/common/dovra_nvm.h"
#include "module0/hardware/k365/dovra_K365_fixture.h"
#include "module0/hardware/k365/dovra_K365_i2c.h"
#include "module0/hardware/k365/dovra_K365_link.h"
#include "module0/hardware/k365/dovra_K365_phy.h"
#include "module0/hardware/k365/dovra_K365_sync.h"
#include "module0/hardware/phy/dovra_phy_status.h"

namespace {

TEST(DovraK365, EachTypeHasItsTablesAndItsOwnPhy) {
    const struct {
        const char* settings;
        uint16_t addresses, unicast_words;
        uint32_t phy_type;
        dovra_status crossover_when_forced, protected_blocks;
        bool special;
    } cases[] = {
        {"device=0x4680", 16, 0, 6, DOVRA_FAIL_CONFIG, DOVRA_FAIL_CONFIG, false},
        {"device=0x46C0", 24, 128, 6, DOVRA_FAIL_CONFIG, DOVRA_SUCCESS, false},
        {"device=0x4700", 24, 128, 13, DOVRA_SUCCESS, DOVRA_SUCCESS, false},
        {"device=0x4740", 32, 128, 13, DOVRA_SUCCESS, DOVRA_SUCCESS, false},
        {"device=0x4745", 32, 128, 1, DOVRA_SUCCESS, DOVRA_SUCCESS, false},
        {"device=0x4770 phy=0x01410CD0 phy_address=7", 32, 128, 2, DOVRA_SUCCESS, DOVRA_SUCCESS,
         true},
        {"device=0x4782", 32, 128, 2, DOVRA_SUCCESS, DOVRA_SUCCESS, false},
        {"device=0x47C0", 16, 128, 15, DOVRA_SUCCESS, DOVRA_FAIL_CONFIG, false},
        {"device=0x4800", 16, 128, 15, DOVRA_SUCCESS, DOVRA_FAIL_CONFIG, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        K365_BENCH bench(c.settings);
        dovra_hw* hw = bench.Hw;
        EXPECT_EQ(hw->mac.rar_entry_count, c.addresses);
        EXPECT_EQ(hw->mac.uta_reg_count, c.unicast_words);
        EXPECT_EQ(hw->phy.type, c.phy_type);
        EXPECT_EQ(hw->mac.special_device, c.special);
        hw->mac.autoneg = false;
        EXPECT_EQ(dovra_validate_mdi_setting(hw), c.crossover_when_forced);
        uint16_t count = 0;
        EXPECT_EQ(dovra_get_protected_blocks(hw, nullptr, &count, 1, nullptr, 0),
                  c.protected_blocks);

        MachineClearLog();
        uint16_t id = 0;
        EXPECT_EQ(dovra_read_phy_reg(hw, 2, &id), DOVRA_SUCCESS);
        EXPECT_EQ(id, hw->phy.id >> 16);
        EXPECT_EQ(LoggedWritesTo(0x5B5C).empty(), c.special || c.phy_type == 1);
    }
}

TEST(DovraK365, TheNvmsGeometryComesFromItsRegisterOrTheOverride) {
    const struct {
        uint32_t size_code, wide, override;
        uint16_t words, page, address_bits;
    } cases[] = {
        {2, 0, 0, 256, 8, 8},     {2, 0, 2, 256, 32, 16},    {6, 1, 1, 4096, 8, 8},
        {8, 1, 3, 16384, 32, 16}, {9, 1, 0, 32768, 128, 16}, {15, 1, 1, 32768, 128, 8},
    };
    K365_BENCH bench("device=0x46C0");
    dovra_nvm_info& nvm = bench.Hw->nvm;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ModelForceBits(bench.Device, 0x10, 0x7C00, c.size_code << 11 | c.wide << 10);
        nvm.override = c.override;
        EXPECT_EQ(dovra_init_nvm_params(bench.Hw), DOVRA_SUCCESS);
        EXPECT_EQ(nvm.word_size, c.words);
        EXPECT_EQ(nvm.page_size, c.page);
        EXPECT_EQ(nvm.address_bits, c.address_bits);
        EXPECT_EQ(nvm.ops.read, c.words == 32768 ? dovra_read_nvm_spi : dovra_read_nvm_eerd);
    }
}

TEST(DovraK365, TheModuleDecidesOnTheMediaOrElseTheLinkMode) {
    constexpr uint32_t kSgmii = 0x80'0000;
    constexpr uint32_t kSerdes = 0xC0'0000;
    const struct {
        uint32_t before;
        uint8_t identifier, compliance;  // no module without an identifier
        dovra_media_type media;
        bool sgmii, present;
        uint32_t after;
    } cases[] = {
        {0, 3, 0x01, dovra_media_copper, false, false, 0},
        {0x40'0000, 3, 0x08, dovra_media_serdes, false, false, 0x40'0000},
        {kSgmii, 3, 0x01, dovra_media_serdes, false, true, kSerdes},
        {kSgmii, 2, 0x2A, dovra_media_serdes, false, true, kSgmii},
        {kSerdes | 0x80, 3, 0x28, dovra_media_serdes, true, true, kSerdes},
        {kSerdes | 0x200'0000, 3, 0x08, dovra_media_copper, true, true, kSgmii | 0x200'0000},
        {kSerdes, 3, 0x10, dovra_media_serdes, false, true, kSerdes},
        {kSgmii, 0x0D, 0x01, dovra_media_copper, true, false, kSgmii},
        {kSgmii | 0x80, 0, 0, dovra_media_copper, true, false, kSgmii},
        {kSerdes, 0, 0, dovra_media_serdes, false, false, kSerdes},
    };
    K365_BENCH bench("device=0x46C4");
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        MACHINE_I2C_MEMORIES& cage = DovraModelModule(bench.Device);
        cage.clear();
        if (c.identifier != 0) cage[0xA0] = {c.identifier, 0, 0, 0, 0, 0, c.compliance};
        bench.Set(0x18, c.before);
        const uint64_t took = MillisecondsOf([&] {
            EXPECT_EQ(dovra_get_media_type_K365(bench.Hw),
                      c.identifier != 0 ? DOVRA_SUCCESS : DOVRA_FAIL_PHY);
        });
        EXPECT_EQ(took, c.identifier != 0 ? 0 : 200);
        EXPECT_EQ(bench.Hw->phy.media_type, c.media);
        EXPECT_EQ(dovra_sgmii_active_K365(bench.Hw), c.sgmii);
        EXPECT_EQ(bench.Hw->dev_spec.K365.sfp_module_present, c.present);
        EXPECT_EQ(bench.Register(0x18), c.after);
    }
}

TEST(DovraK365, AnSgmiiPhyOnMdioIsFoundWithoutI2c) {
    for (const std::string device : {"device=0x46C0", "device=0x4740"}) {
        K365_BENCH bench(device + " link=sgmii phy=0x01410CC0 phy_address=19");
        EXPECT_EQ(bench.SetUp(), DOVRA_SUCCESS);
        EXPECT_TRUE(dovra_sgmii_active_K365(bench.Hw));
        EXPECT_EQ(bench.Hw->phy.addr, 19u);
        EXPECT_EQ(bench.Hw->phy.ops.get_cable_length, dovra_get_cable_length_m88);
        EXPECT_TRUE(LoggedWritesTo(0x1028).empty());
        EXPECT_EQ(DovraStartLink(bench.Hw), DOVRA_SUCCESS);
    }
}

TEST(DovraK365, AnUnknownPhyIsRefusedButCanBeRead) {
    DOVRA_BENCH bench("device=0x4740 phy=0x01410C20");
    EXPECT_EQ(dovra_setup_init_funcs(bench.Hw, true), DOVRA_FAIL_PHY);
    uint16_t id = 0;
    EXPECT_EQ(dovra_read_phy_reg(bench.Hw, 3, &id), DOVRA_SUCCESS);
    EXPECT_EQ(id, 0x0C20);
    EXPECT_EQ(dovra_setup_copper_link_K365(bench.Hw), DOVRA_FAIL_PHY);
}

TEST(DovraK365, ThePhyWithTwoMediaIsLeftOnItsFirstPage) {
    K365_BENCH bench("device=0x4700 phy=0x01410C90");
    const auto page = [&] {
        return DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22);
    };
    for (const uint16_t mode : {1, 2, 3, 6}) {
        DovraModelSetPhyRegister(bench.Device, 2, 16, mode << 7 | 0x400);
        EXPECT_EQ(bench.SetUp(), DOVRA_SUCCESS);
        EXPECT_EQ(bench.Hw->mac.ops.check_for_link == dovra_check_for_link_media_swap,
                  mode == 2 || mode == 3);
        EXPECT_EQ(page(), 0);
    }
    const uint32_t steps = FailEachStep(bench.FailingPhyCommands(), [&](FAILING_STEP& step) {
        step.Arm();
        step.ExpectReported(bench.SetUp() == DOVRA_SUCCESS);
        EXPECT_EQ(page(), 0);
    });
    EXPECT_EQ(steps, 5u);
}

// ---- Taking turns

TEST(DovraK365Sync, EachPortTakesItsOwnPhyAndLeavesTheOtherBitsAlone) {
    for (const std::string device : {"device=0x4740", "device=0x47C0"}) {
        K365_BENCH bench(device);
        bench.Set(0x5B5C, 0x0001'0008);
        uint16_t port = 0;
        for (const uint32_t bit : {0x02, 0x04, 0x20, 0x40, 0x02}) {
            bench.Hw->bus.func = port++;
            ASSERT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
            EXPECT_EQ(bench.Register(0x5B5C), 0x0001'0008 | bit);
            dovra_release_phy(bench.Hw);
            EXPECT_EQ(bench.Register(0x5B5C), 0x0001'0008u);
        }
        for (const uint32_t holder : {0x0000'0002, 0x0002'0000}) {
            bench.Set(0x5B5C, holder);
            MachineClearLog();
            const uint64_t took = MillisecondsOf(
                [&] { EXPECT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_FAIL_SWFW_SYNC); });
            EXPECT_NEAR(took, 1'000, 5);
            EXPECT_EQ(LoggedWritesTo(0x5B50).size(), 2 * 200u);
            EXPECT_EQ(bench.Register(0x5B5C), holder);
        }
    }
}

TEST(DovraK365Sync, ALostReadIsNeverWrittenBack) {
    for (const std::string device : {"device=0x4740", "device=0x4700"}) {
        K365_BENCH bench(device);
        FailEachStep({MACHINE_READ}, [&](FAILING_STEP& step) {
            MachineClearLog();
            step.Arm();
            if (bench.Hw->nvm.ops.acquire(bench.Hw) == DOVRA_SUCCESS)
                bench.Hw->nvm.ops.release(bench.Hw);
            step.Disarm();
            for (const uint32_t written : LoggedWritesTo(0x10)) EXPECT_LT(written, 0x8000'0000);
        });
    }
}

TEST(DovraK365Sync, NoWaitForTheSemaphoreIsEndless) {
    for (const std::string device : {"device=0x46C0 words=64", "device=0x47C0"}) {
        for (const auto block : {DovraModelStickSemaphore, DovraModelFirmwareHoldsSemaphore}) {
            K365_BENCH bench(device);
            bench.Hw->nvm.word_size = 64;
            ASSERT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
            block(bench.Device, true);
            uint16_t word = 0;
            EXPECT_EQ(dovra_write_nvm(bench.Hw, 9, 1, &word), bench.Hw->mac.type == dovra_K461
                                                                  ? DOVRA_RESOURCE_BUSY
                                                                  : DOVRA_FAIL_SWFW_SYNC);
            const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
            dovra_release_phy(bench.Hw);
            EXPECT_EQ(trace.Count("Driver can't access"), 10u);
            EXPECT_EQ(bench.Register(0x5B5C), 2u);
            block(bench.Device, false);
            dovra_release_phy(bench.Hw);
        }
    }
}

TEST(DovraK365Sync, AK461ClearsALeftOverSemaphoreOnce) {
    K365_BENCH bench("device=0x47C0");
    bench.Set(0x5B50, 1);
    EXPECT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_SUCCESS);
    dovra_release_phy(bench.Hw);
    bench.Set(0x5B50, 1);
    const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
    EXPECT_EQ(dovra_acquire_phy(bench.Hw), DOVRA_FAIL_SWFW_SYNC);
    EXPECT_TRUE(trace.Has("semaphore_k461: Driver can't access device - SMBI bit is set.\n"));
    bench.Set(0x5B50, 0);
}

TEST(DovraK365Sync, AnOlderControllerHasItsPhyAtOnceAndNoI2c) {
    DOVRA_BENCH bench("device=0x4100");
    MachineClearLog();
    EXPECT_EQ(dovra_acquire_phy_K365(bench.Hw), DOVRA_SUCCESS);
    dovra_release_phy_K365(bench.Hw);
    EXPECT_FALSE(dovra_sgmii_uses_mdio_K365(bench.Hw));
    EXPECT_EQ(dovra_write_i2c_byte_generic(bench.Hw, 0, 0xF8, 0), DOVRA_RESOURCE_BUSY);
    EXPECT_TRUE(LOG_VIEW().Rows.empty());
}

TEST(DovraK365Sync, ErrorsOfAnEarlierEepromAccessAreCleared) {
    const std::pair<const char*, uint32_t> cases[] = {
        {"device=0x4700", 0x8000}, {"device=0x4740", 0x1'0000}, {"device=0x4740", 0x2'8000}};
    for (const auto& [settings, errors] : cases) {
        K365_BENCH bench(settings);
        bench.Set(0x10, errors);
        const TRACE_RECORDER trace(VEK_TRACE_HARDWARE_CODE);
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(bench.Hw->nvm.ops.acquire(bench.Hw), DOVRA_SUCCESS);
            bench.Hw->nvm.ops.release(bench.Hw);
        }
        EXPECT_EQ(trace.Count("acquire_nvm_K365: Nvm bit banging access error detected"), 1u);
        EXPECT_EQ(bench.Register(0x10) & 0x7'8000, 0u);
    }
}

}  // namespace
