#include "module0/hardware/phy/dovra_phy_status.h"

#include <gtest/gtest.h>

#include "module0/hardware/phy/dovra_phy_fixture.h"

namespace {

using VALUES = std::vector<DOVRA_PHY_VALUE>;

VALUES Gains(uint16_t a, uint16_t b, uint16_t c, uint16_t d) {
    VALUES values = {{0x8D, 17, a}, {0x95, 17, b}, {0xA5, 17, c}, {0xC5, 17, d}};
    for (DOVRA_PHY_VALUE& value : values) value.Value = value.Value << 9 | 0x1FF;
    return values;
}

TEST(DovraPhyStatus, MeasuresTheCable) {
    constexpr int kKept = 999;
    struct {
        const char* kind;
        uint32_t id;
        VALUES values;
        int least = kKept, most = kKept, length = kKept;
    } const cases[] = {
        {"m88", 0, {}, 0, 50, 25},
        {"m88", 0, {{0, 17, 5 << 7}}, 140, 255, 197},
        {"m88", 0, {{0, 17, 6 << 7}}},
        {"K461", 0, {{7, 17, 2345}}, 23, 23, 23},
        {"gen2", 0, {{7, 17, 87}, {7, 21, 0x0400}}, 87, 87, 87},
        {"gen2", 0x01410C90, {{5, 26, 2 << 7}}, 80, 110, 95},
        {"gen2", 0x01410C90, {{5, 26, 7 << 7}}},
        {"gen2", 0x01410CC0, {}},
        {"ovq2", 0, Gains(10, 20, 30, 40), 7, 37, 22},
        {"ovq2", 0, Gains(9, 9, 9, 9), 0, 20, 10},
        {"ovq2", 0, Gains(112, 112, 112, 112), 109, 139, 124},
        {"ovq2", 0, Gains(10, 0, 30, 40)},
        {"ovq2", 0, Gains(10, 20, 30, 113)},
        {"K367", 0, {{0, 31, 0xFC03 | 254 << 2}}, kKept, kKept, 254},
        {"K367", 0, {{0, 31, 255 << 2}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        DOVRA_PHY_BENCH bench(c.kind, c.id);
        dovra_phy_info& phy = bench.Hw->phy;
        phy.cable_length = phy.cable_length_min = phy.cable_length_max = kKept;
        bench.Set(c.values);
        EXPECT_EQ(bench.Kind.CableLength(bench.Hw),
                  c.length == kKept ? DOVRA_FAIL_PHY : DOVRA_SUCCESS);
        EXPECT_EQ(phy.cable_length_min, c.least);
        EXPECT_EQ(phy.cable_length_max, c.most);
        EXPECT_EQ(phy.cable_length, c.length);
        if (bench.Kind.Name != std::string("gen2")) continue;
        EXPECT_EQ(DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22), 0);
    }
}

TEST(DovraPhyStatus, AFailedMeasurementPutsThePageBack) {
    for (const auto& [id, restoring_step] : {std::pair(0x01410EA0u, 5u), {0x01410C90u, 4u}}) {
        const auto measure = [](DOVRA_PHY_BENCH& bench) {
            bench.Set({{DOVRA_MODEL_PAGE_SELECTS, 22, 1}});
            return dovra_get_cable_length_m88_gen2(bench.Hw);
        };
        DovraFailEachPhyCommand("gen2", id, measure, {}, [&](auto& bench, uint32_t failed) {
            if (failed == restoring_step) return;
            EXPECT_EQ(DovraModelPhyRegister(bench.Device, DOVRA_MODEL_PAGE_SELECTS, 22), 1);
        });
    }
}

TEST(DovraPhyStatus, ReportsWhatThePhySees) {
    struct {
        const char* kind;
        bool gigabit;
        VALUES values;
        const char* seen;  // Correction state, Reversed, crossed (X), receivers Local and Far
    } const cases[] = {
        {"m88", true, {{0, 16, 0x0002}, {0, 17, 0x0040}, {0, 10, 0x2000}}, "CXL"},
        {"m88", false, {{0, 17, 0x0002}}, "R"},
        {"ovq", true, {{0, 17, 0x0802}, {0, 10, 0x1000}}, "CXF"},
        {"ovq", true, {{5, 20, 0x0010}}, "CRLF"},
        {"ovq", false, {{0, 17, 0x0002}}, "CR"},
        {"yal", false, {{0, 16, 0x0100}}, "CR"},
        {"yal", false, {{0, 17, 0x0020}, {0, 28, 0x0020}}, "CX"},
        {"yal", false, {{0, 17, 0x0030}}, "R"},
        {"K367", true, {{0, 26, 0x0400}}, "CRLF"},
        {"K330", false, {{0, 26, 0x0800}}, "CX"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto info = [&](DOVRA_PHY_BENCH& bench) {
            DovraModelSetCopperPartner(bench.Device, {.Gigabit = c.gigabit});
            bench.Set(c.values);
            return bench.Kind.Info(bench.Hw);
        };
        DovraFailEachPhyCommand(c.kind, 0, info, {1}, [&](auto& bench, uint32_t failed) {
            if (failed != 0) return;
            const dovra_phy_info& phy = bench.Hw->phy;
            std::string seen = phy.polarity_correction_state ? "C" : "";
            if (phy.cable_polarity == 1) seen += 'R';
            if (phy.mdix_active) seen += 'X';
            if (phy.local_rx_status == 1) seen += 'L';
            if (phy.remote_rx_status == 1) seen += 'F';
            EXPECT_EQ(seen, c.seen);
        });
    }
}

TEST(DovraPhyStatus, NeedsCopperAndALink) {
    for (const char* kind : {"m88", "ovq", "yal", "K367"}) {
        DOVRA_PHY_BENCH bench(kind);
        DovraModelSetCopperPartner(bench.Device, {.Present = false});
        EXPECT_EQ(bench.Kind.Info(bench.Hw), DOVRA_FAIL_CONFIG);
        EXPECT_FALSE(bench.Hw->phy.polarity_correction_state);
    }
    DOVRA_PHY_BENCH bench("m88");
    bench.Hw->phy.media_type = dovra_media_fiber;
    EXPECT_EQ(dovra_get_phy_info_m88(bench.Hw), DOVRA_FAIL_CONFIG);
    EXPECT_EQ(bench.Commands(), "");
}

TEST(DovraPhyStatus, EachTypeShowsADownshiftInItsOwnPlace) {
    for (const DOVRA_PHY_KIND& kind : DovraPhyKinds()) {
        DOVRA_PHY_BENCH bench(kind.Name);
        std::string places;
        for (const VALUES& values : {VALUES{{0, 17, 0x20}}, {{0, 17, 0}, {0, 19, 0x8000}}}) {
            bench.Set(values);
            bench.Hw->phy.speed_downshifted = true;
            EXPECT_EQ(dovra_check_downshift_generic(bench.Hw), DOVRA_SUCCESS);
            places += bench.Hw->phy.speed_downshifted ? 'y' : 'n';
        }
        const char* const by_type[] = {"",   "",   "yn", "ny", "ny", "yn", "ny", "nn",
                                       "yn", "yn", "nn", "nn", "nn", "nn", "",   "yn"};
        EXPECT_EQ(places, by_type[kind.Type]) << kind.Name;
    }
}

}  // namespace
