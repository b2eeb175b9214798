// Every device of the family, from the set-up to a link.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "module0/hardware/dovra_api.h"
#include "module0/hardware/dovra_fixture.h"

namespace {

constexpr dovra_media_type kCopper = dovra_media_copper;
constexpr dovra_media_type kFiber = dovra_media_fiber;
constexpr dovra_media_type kSerdes = dovra_media_serdes;

struct DEVICES {
    uint16_t First;
    uint16_t Last;
    uint32_t Type;
    dovra_media_type Media;
    uint16_t Speed = 1000;
    const char* Settings = "";           // of the model
    dovra_status SetUp = DOVRA_SUCCESS;  // the link is started after a failure too
};

// clang-format off
constexpr DEVICES kDevices[] = {
    // K302
    {0x4040, 0x4040, 1, kFiber},

    // K303 and K304
    {0x4080, 0x4080, 2, kCopper},
    {0x4081, 0x4081, 2, kFiber},
    {0x40C0, 0x40C2, 3, kCopper},
    {0x40C3, 0x40C3, 3, kFiber},

    // K300, K305 and K306
    {0x4100, 0x4103, 4, kCopper},
    {0x4104, 0x4104, 4, kFiber},
    {0x4140, 0x4140, 5, kCopper},
    {0x4141, 0x4141, 5, kFiber},
    {0x4180, 0x4180, 6, kCopper},
    {0x4181, 0x4181, 6, kFiber},
    {0x4182, 0x4182, 6, kSerdes},
    {0x41C0, 0x41C1, 7, kCopper},
    {0x41C2, 0x41C2, 7, kFiber},
    {0x107B, 0x107B, 8, kCopper},
    {0x4200, 0x4203, 8, kCopper},
    {0x4204, 0x4204, 8, kFiber},
    {0x4205, 0x4205, 8, kSerdes},

    // K301 and K307
    {0x1014, 0x1014, 9, kCopper},
    {0x1078, 0x1078, 9, kCopper},
    {0x4240, 0x4240, 9, kCopper, 1000, "nvm=microwire"},
    {0x4280, 0x4283, 10, kCopper},
    {0x42C0, 0x42C1, 11, kCopper},
    {0x4300, 0x4300, 12, kCopper},

    // K361 to K333
    {0x4340, 0x4344, 13, kCopper},
    {0x4345, 0x4348, 13, kFiber},
    {0x4349, 0x434B, 13, kSerdes},
    {0x4380, 0x4381, 14, kCopper},
    {0x4382, 0x4382, 14, kFiber},
    {0x4383, 0x4383, 14, kSerdes},
    {0x43C0, 0x43C2, 15, kCopper},
    {0x43C0, 0x43C0, 15, kCopper, 1000, "nvm=flash"},
    {0x4400, 0x4401, 16, kCopper, 1000, "nvm=flash"},
    {0x4430, 0x4430, 16, kCopper, 1000, "", DOVRA_FAIL_PHY},
    {0x4440, 0x4440, 17, kCopper},

    // K390
    {0x4480, 0x4482, 18, kCopper},
    {0x4483, 0x4483, 18, kSerdes},

    // Chipset LAN
    {0x44C0, 0x44C7, 19, kCopper},
    {0x44C2, 0x44C2, 19, kCopper, 100, "phy=0x00154200"},  // yal
    {0x4500, 0x450A, 20, kCopper},
    {0x4502, 0x4502, 20, kCopper, 1000, "phy=0x01410F10"},  // qnl
    {0x4530, 0x4530, 20, kCopper, 1000, "", DOVRA_FAIL_CONFIG},  // a board without the flash
    {0x4540, 0x4544, 21, kCopper},
    {0x4543, 0x4543, 21, kCopper, 1000, "phy=0x01410F10"},
    {0x4570, 0x4570, 21, kCopper, 1000, "", DOVRA_FAIL_CONFIG},
    {0x4580, 0x4585, 22, kCopper},
    {0x4580, 0x4580, 22, kCopper, 1000, "phy=0x004DD201"},  // K368
    {0x45C0, 0x45C1, 23, kCopper},
    {0x4600, 0x4607, 24, kCopper},
    {0x4640, 0x4648, 25, kCopper},

    // K365 to K476; their fiber modules count as SerDes
    {0x4680, 0x4683, 26, kCopper},
    {0x4684, 0x4685, 26, kSerdes},
    {0x46B0, 0x46B0, 26, kCopper},
    {0x46C0, 0x46C3, 27, kCopper},
    {0x46C4, 0x46C7, 27, kSerdes},
    {0x46F0, 0x46F0, 27, kCopper},
    {0x4700, 0x4703, 28, kCopper},
    {0x4704, 0x4707, 28, kSerdes},
    {0x4708, 0x4708, 28, kCopper},
    {0x4709, 0x470A, 28, kSerdes},
    {0x4730, 0x4731, 28, kCopper},
    {0x4740, 0x4743, 29, kCopper},
    {0x4744, 0x4745, 29, kSerdes},
    {0x4746, 0x4746, 29, kCopper},
    {0x4770, 0x4770, 29, kCopper},
    {0x4780, 0x4780, 30, kSerdes},
    {0x4781, 0x4781, 30, kSerdes, 2500},
    {0x4782, 0x4783, 30, kCopper},

    // K461 and K462
    {0x47C0, 0x47C4, 31, kCopper},
    {0x47C0, 0x47C0, 31, kCopper, 1000, "flash=0"},
    {0x47C5, 0x47C6, 31, kSerdes},
    {0x47C7, 0x47C8, 31, kCopper},
    {0x47F0, 0x47F0, 31, kCopper},
    {0x4800, 0x4802, 32, kCopper},

    // Virtual functions
    {0x4840, 0x4841, 33, dovra_media_unknown},
    {0x4880, 0x4881, 34, dovra_media_unknown},
};
// clang-format on

void ExpectLink(const DEVICES& row, uint16_t id) {
    DOVRA_DEVICE_BENCH bench(id, row.Settings);
    dovra_hw* hw = bench.Hw;
    ASSERT_EQ(dovra_setup_init_funcs(hw, true), row.SetUp);
    ASSERT_EQ(DovraStartLink(hw), DOVRA_SUCCESS);
    EXPECT_EQ(hw->mac.type, row.Type);
    EXPECT_EQ(hw->phy.media_type, row.Media);

    uint16_t speed = 0;
    uint16_t duplex = 0;
    EXPECT_EQ(dovra_get_speed_and_duplex(hw, &speed, &duplex), DOVRA_SUCCESS);
    EXPECT_EQ(speed, row.Speed);
    EXPECT_EQ(duplex, 2);

    std::array<uint8_t, 6> address = {0x02, 0x54, 0x56, 3, 0, 0};
    if (row.Type >= dovra_vf) address[2] = 0x80;
    EXPECT_EQ(std::to_array(hw->mac.addr), address);
}

TEST(DovraDevices, EachGoesFromTheSetUpToALink) {
    for (const DEVICES& row : kDevices) {
        for (uint16_t id = row.First; id <= row.Last; ++id) {
            SCOPED_TRACE(testing::Message() << std::hex << id << ' ' << row.Settings);
            ExpectLink(row, id);
        }
    }
}

TEST(DovraDevices, TheTableLacksNone) {
    dovra_hw hw = {};
    for (uint32_t id = 0; id <= UINT16_MAX; ++id) {
        hw.device_id = id;
        if (dovra_set_mac_type(&hw) != DOVRA_SUCCESS) continue;
        const auto has_id = [&](const DEVICES& row) { return id >= row.First && id <= row.Last; };
        EXPECT_TRUE(std::ranges::any_of(kDevices, has_id)) << std::hex << id;
    }
}

}  // namespace
