#include <gtest/gtest.h>

#include "adapter.h"
#include "engine/engine_fixture.h"
#include "ieee/ieee.h"
#include "machine/kit/inspect.h"
#include "machine/models/dovra/phy_model.h"
#include "machine/models/k20x/k20x_model.h"
#include "vek/operations.h"

namespace {

constexpr char kK303[] = "dovra device=0x4080";
constexpr char kNz52t[] = "dovra device=0x47C0";
constexpr char kM88E1543[] = "dovra device=0x4782";
constexpr char kM88E1512[] = "dovra device=0x4782 phy=0x01410DD0";
constexpr char kM88Dc0[] = "dovra device=0x4782 phy=0x01410DC0";
constexpr char kQnl[] = "dovra device=0x4400";
constexpr char kK273[] = "dovra device=0x4480";
constexpr char kOvq[] = "dovra device=0x4340";
constexpr char kOvq3[] = "dovra device=0x4680";
constexpr char kK368[] = "dovra device=0x4580 phy=0x004DD201";
constexpr char kK367[] = "dovra device=0x4580";
constexpr char kK369[] = "dovra device=0x45C0";
constexpr char kK467[] = "dovra device=0x4600";
constexpr char kK330[] = "dovra device=0x4700";
constexpr char kK475[] = "dovra device=0x4740";

// A port whose PHY has known values and no writes to show, also after a reset of the link.
struct PORT : ENGINE_BENCH {
    explicit PORT(const char* adapter) : ENGINE_BENCH(adapter) {
        static PORT* current;
        static decltype(Handle->Table.ResetLink) reset;
        current = this;
        reset = Handle->Table.ResetLink;
        Handle->Table.ResetLink = [](auto handle, auto settings, auto state) {
            current->Link = *settings;
            const VEK_STATUS status = reset(handle, settings, state);
            current->Preset();
            return status;
        };
        Preset();
    }

    void Preset() {
        constexpr std::pair<uint32_t, uint16_t> kValues[] = {
            {0, 0x1140}, {9, 0x2E01}, {16, 0x0F70}, {18, 0x3603},
            {21, 0xFF},  {26, 0xFF},  {30, 0xFF}};
        for (const auto& [reg, value] : kValues) DovraModelSetPhyRegister(Device, 0, reg, value);
        for (const uint32_t reg : {0x10, 0x12, 0x29}) {
            DovraModelSetPhyRegister(Device, DOVRA_MODEL_DEBUG_WINDOW, reg, 0xFFFF);
        }
        DovraModelSetPhyRegister(Device, 776, 18, 0x10);
        DovraModelTakePhyWrites(Device);
    }

    // "16=b70 6.16=0 @888a=3": values and indirect addresses in hexadecimal. Selecting a page or an
    // indirect address does not show.
    std::string TakeWrites() {
        std::vector<MACHINE_PHY_WRITE> writes = DovraModelTakePhyWrites(Device);
        std::erase_if(writes, [](auto& write) { return write.Device == DOVRA_MODEL_PAGE_SELECTS; });
        std::string text;
        for (size_t i = 0; i < writes.size(); ++i) {
            const auto [page, reg, value] = writes[i];
            const bool selects = i + 1 < writes.size() && page == 0 &&
                                 writes[i + 1].Device == DOVRA_MODEL_DEBUG_WINDOW &&
                                 writes[i + 1].Register == value;
            if (selects) continue;
            char word[24];
            if (page == DOVRA_MODEL_DEBUG_WINDOW) {
                FormatText(word, " @%x=%x", reg, value);
            } else if (page != 0) {
                FormatText(word, " %u.%u=%x", page, reg, value);
            } else {
                FormatText(word, " %u=%x", reg, value);
            }
            text += word;
        }
        return text.empty() ? text : text.substr(1);
    }

    VEK_LINK_SETTINGS Link{};
};

struct MODE {
    const char* adapter;
    uint32_t test;  // 0: the stop
    std::string writes;
    VEK_STATUS status = VEK_SUCCESS;
    uint32_t crossover = 0;
};

void ExpectModes(std::initializer_list<MODE> modes) {
    for (const MODE& mode : modes) {
        SCOPED_TRACE(std::string(mode.adapter) + " test " + std::to_string(mode.test));
        PORT port(mode.adapter);
        TULM_IEEE_TEST_RECORD record{};
        record.PhyControl5 = mode.crossover;
        EXPECT_EQ(IeeeSetupTest(port.Adapter, mode.test, &record), mode.status);
        EXPECT_EQ(port.TakeWrites(), mode.writes);
    }
}

TEST(IeeeTwistedPair, M88Phys) {
    ExpectModes({
        {kK303, 1, "16=b70 16=c70 16=c70 0=140"},
        {kK303, 8, "16=b70 16=830 16=830 0=1340", VEK_SUCCESS, 1},
        {kK303, 10, "16=b70 0=a000 16=f70 29=2 30=fb"},
        {kK303, 0, "9=e01 29=2 30=0"},
        {kQnl, 1, "16=b70 16=f00 16=f00 0=140", VEK_SUCCESS, 2},
        {kQnl, 12, "16=b70 0=a000 26=ff 16=b00 0=a000"},
        {kQnl, 0, "9=e01 26=f3"},
        {kK273, 11, "16=b70 0=a000 16=f70 26=f3"},
        {kK273, 17, "16=b70 16=b10 0=140 9=1 9=5b01 0=9140"},
        {kK273, 0, "9=e01 26=f3"},
        {kM88Dc0, 12, "16=b70 0=a000 16=f70 26=ff"},
        {kM88Dc0, 0, "9=e01 26=f3"},
        {kM88E1512, 19, "16=b70 26=f3 0=140 16=400 0=9140 0=140 9=1 9=9b01"},
        {kM88E1543, 1, "16=b70 26=f3 0=0 16=f70 6.16=0 0=0 16=f70 16=f70 0=0"},
        {kNz52t, 1, "16=b70 26=f3 0=0 16=f70 16=0 0=0 16=400 16=400 0=0"},
        {kNz52t, 9, "16=b70 26=f3 0=0 16=f70"},
        {kNz52t, 10, "16=b70 26=f3 0=a000 26=fb 16=b10 0=a000"},
        {kNz52t, 14, "16=b70 26=f3 0=a000 26=0"},
        {kNz52t, 15, "16=b70 26=f3 0=140 0=140 9=1 0=1000 9=1"},
        {kNz52t, 16, "16=b70 26=f3 0=140 0=140 9=1 9=3b01"},
        {kM88E1543, 18, "16=b70 26=f3 0=140 16=400 0=9140 0=140 9=1 9=7301"},
        {kM88E1543, 0, "9=e01 26=f3"},
    });

    PORT port(kNz52t);
    TULM_IEEE_TEST_RECORD record{};
    ASSERT_EQ(IeeeSetupTest(port.Adapter, 6, &record), VEK_SUCCESS);
    EXPECT_TRUE(ModelRegister(port.Device, 0x0E14) & 0x20);
    ASSERT_EQ(IeeeStopTest(port.Adapter), VEK_SUCCESS);
    EXPECT_FALSE(ModelRegister(port.Device, 0x0E14) & 0x20);
}

TEST(IeeeTwistedPair, OvqPhys) {
    ExpectModes({
        {kOvq, 6, "16=770 0=140 18=2603", VEK_SUCCESS, 1},
        {kOvq, 10, "18=609 16=4f70"},
        {kOvq, 11, "16=5f70 0=1140 18=603", VEK_SUCCESS, 3},
        {kOvq, 19, "18=603 0=140 9=bf01"},
        {kOvq3, 12, "18=608 16=4f70"},
        {kOvq3, 19, "18=603 0=140 9=1 9=9b01"},
        {kOvq3, 0, "9=e01 16=770 18=3e00"},
    });
}

TEST(IeeeTwistedPair, K368Phy) {
    const std::string prepared = "776.18=1 16=f10 0=9140 @b=3c09 @29=7ffe ";
    ExpectModes({
        {kK368, 1, prepared + "@12=fffc"},
        {kK368, 4, prepared + "@12=ffdc"},
        {kK368, 6, prepared + "29=12 0=0 @12=ffdc"},
        {kK368, 7, prepared + "@12=ffdc", VEK_NOT_IMPLEMENTED},
        {kK368, 13, prepared + "0=2000 @10=ff9f"},
        {kK368, 14, prepared + "0=2000 29=10 0=2000 @10=ff1f"},
        {kK368, 16, prepared + "0=140 9=1 9=3b01"},
        {kK368, 0, "9=e01 @12=ffdc @10=ff1f"},
    });
}

TEST(IeeeTwistedPair, K367PhyAndItsSuccessors) {
    const std::string shared = " @940e=1 @9410=3 ";
    const std::string first =
        "@888b=3 @888b=0 @888a=4 @888a=0 @280e=0 @2810=0 @2817=0 @280f=0 19=1401 18=3607" + shared;
    const std::string at_10 = first + "0=4100 @280e=1 @2810=1 @280f=3 @280f=0";
    const std::string later = " @180e=0 @1810=0 @1817=0 @180f=0 19=1001 18=3607" + shared;
    ExpectModes({
        {kK330, 2, at_10 + " @280f=1 @2817=2e @888a=3 @888a=0"},
        {kK330, 7, at_10, VEK_NOT_IMPLEMENTED},
        {kK330, 8, at_10 + " 0=4000 @888a=0"},
        {kK367, 6, at_10 + " 0=0 21=f7 776.18=11 18=3007"},
        {kK367, 9, at_10 + " @280f=4 @2817=5ca @888a=3 @888a=0"},
        {kK367, 13, first + "0=6000 19=1401 0=6000"},
        {kK367, 17, first + "0=140 9=1 9=5b01", VEK_NOT_IMPLEMENTED},
        {kK369, 10, "@38ad=3 @38ad=0 @38ac=4 @38ac=0" + later + "0=6000 @38ad=3"},
        {kK475, 14, "@38b5=3 @38b5=0 @38b4=4 @38b4=0" + later + "0=6000 0=2100 18=3607 18=3603"},
        {kK467, 12,
         "@b413=3 @b413=0 @b412=4 @b412=0 @940c=0 @9414=0 @9411=0 @940d=0 19=1001 18=840e" +
             shared + "0=6000 @b413=1"},
        {kK467, 0, "9=e01 @940d=0 @b413=0"},
    });
}

TEST(IeeeTwistedPair, RestartsTheLinkAtTheSpeedOfTheTest) {
    struct {
        uint32_t test, speed, negotiates, traffic;
    } const cases[] = {{4, 0x1, 0, 2}, {8, 0x1, 0, 1}, {14, 0x8, 0, 4}, {16, 0x20, 1, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.test);
        PORT port(kQnl);
        TULM_IEEE_TEST_RECORD record{};
        ASSERT_EQ(IeeeSetupTest(port.Adapter, c.test, &record), VEK_SUCCESS);
        EXPECT_EQ(port.Link.ForcedSpeedDuplex, c.speed);
        EXPECT_EQ(port.Link.AutoNegAdvertisedSpeedDuplex, c.speed);
        EXPECT_EQ(port.Link.AutoNegEnabled, c.negotiates);
        EXPECT_EQ(record.TrafficMode, c.traffic);
    }
}

TEST(IeeeTwistedPair, TheStopLeavesAnUnreadRegisterAloneAndGoesOn) {
    PORT port(kOvq3);
    DovraModelFailPhyCommand(port.Device, 1);
    EXPECT_EQ(IeeeStopTest(port.Adapter), VEK_SUCCESS);
    EXPECT_EQ(port.TakeWrites(), "16=770 18=3e00");
}

TEST(IeeeTwistedPair, FastEthernetPhys) {
    constexpr char kK368Relative[] = "k20x phy=0x004DD061";
    struct {
        const char* adapter;
        uint32_t test, reg;
        uint16_t before, after;
        VEK_STATUS status = VEK_SUCCESS;
    } const cases[] = {
        {"k20x", 1, 17, 0xD801, 0x0003},
        {"k20x", 10, 17, 0x1003, 0xC801},
        {"k20x", 12, 17, 0x4000, 0x9800},
        {"k20x", 14, 17, 0xFFFF, 0x27FD},
        {"k20x", 15, 17, 0xFFFF, 0xFFFF, TULM_TEST_MODE_NOT_SUPPORTED},
        {kK368Relative, 4, 30, 0x00FC, 0x00DF},
        {kK368Relative, 7, 30, 0x00FF, 0x00DC, VEK_NOT_IMPLEMENTED},
        {kK368Relative, 10, 30, 0x01FF, 0x015F},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ENGINE_BENCH bench(c.adapter);
        auto& registers = K20xModelPhy(bench.Device).Registers;
        registers[c.reg] = c.before;
        TULM_IEEE_TEST_RECORD record{};
        EXPECT_EQ(IeeeSetupTest(bench.Adapter, c.test, &record), c.status);
        EXPECT_EQ(registers[c.reg], c.after);
        EXPECT_EQ(IeeeStopTest(bench.Adapter), VEK_SUCCESS);
    }
}

}  // namespace
