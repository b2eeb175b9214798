#include "module3/hardware/phy/lorvex_module.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "module3/hardware/phy/lorvex_i2c.h"
#include "module3/hardware/phy/lorvex_phy_fixture.h"

namespace {

using MODULE_BYTES = std::map<uint8_t, uint8_t>;

constexpr uint32_t kOwn = 0x005456;
constexpr uint32_t kOther = 0x123456;
constexpr uint32_t kUnchanged = 99;

void Plug(MACHINE_DEVICE* device, bool qsfp, const MODULE_BYTES& bytes, uint32_t oui) {
    auto& page = LorvexModelModulePage(device) = {static_cast<uint8_t>(qsfp ? 13 : 3)};
    for (uint32_t i = 0; i < 3; ++i) page[(qsfp ? 165 : 37) + i] = oui >> (16 - 8 * i);
    for (const auto& [offset, value] : bytes) page[offset] = value;
}

// A board that takes only tested modules.
struct STRICT_PORT : LORVEX_PORT {
    explicit STRICT_PORT(bool qsfp) : LORVEX_PORT(qsfp ? VEK_DEVICE_V129_Q1 : VEK_DEVICE_V129_P1) {
        SetWords(0x2C, {0});
        Hw->accept_untested_modules = false;
    }
};

TEST(LorvexModule, EveryKindIsClassifiedOnBothPorts) {
    struct {
        const char* what;
        bool qsfp;
        MODULE_BYTES bytes;
        uint32_t oui;
        int status;
        uint32_t module_on_port_0, type, layer;
        bool dual_speed = false;
    } const cases[] = {
        {"passive before SR", false, {{8, 0x04}, {3, 0x10}}, kOther, 0, 3, 12, 0x8},
        {"passive, named vendor", false, {{8, 0x04}}, 0x004076, 0, 3, 11, 0x8},
        {"active of that vendor", false, {{8, 0x08}, {60, 0x04}}, 0x004076, 0, 7, kUnchanged, 0},
        {"active, other named vendor", false, {{8, 0x08}, {60, 0x04}}, 0x009065, 0, 7, 16, 0x2000},
        {"active, not limiting", false, {{8, 0x08}, {60, 0xFB}}, kOther, 0, 0xFFFF, 13, 0x2000},
        {"own SR and SX", false, {{3, 0x10}, {6, 0x01}}, kOwn, 0, 5, 18, 0x40, true},
        {"own LR and LX", false, {{3, 0xA0}, {6, 0x02}}, kOwn, 0, 5, 18, 0x10, true},
        {"own LR and SX", false, {{3, 0x20}, {6, 0x01}}, kOwn, 0, 5, 18, 0x10},
        {"foreign SR", false, {{3, 0x10}}, 0x00176A, -19, 5, 23, 0},
        {"ER before 1000BASE-T", false, {{3, 0x80}, {6, 0x08}}, kOther, 0, 15, 17, 0x2},
        {"1000BASE-T before SX", false, {{6, 0x09}}, 0x00176A, 0, 9, 14, 0x2},
        {"SX before LX", false, {{6, 0x03}}, 0x009065, 0, 11, 15, 0x4000},
        {"LX", false, {{6, 0x02}}, kOther, 0, 13, 17, 0},
        {"no codes", false, {}, kOther, -19, 0xFFFF, 23, 0},
        {"no SFP", false, {{0, 13}, {8, 0x04}}, kOwn, -19, 0xFFFF, 23, 0},
        {"CR4", true, {{131, 0x08}}, kOther, 0, 3, 19, 0x8},
        {"CR4 that claims SR", true, {{131, 0x18}}, kOwn, 0, 3, 21, 0x40},
        {"own QSFP LR and LX", true, {{131, 0x20}, {134, 0x02}}, kOwn, 0, 5, 21, 0x10, true},
        {"foreign QSFP SR", true, {{131, 0x10}}, kOther, -19, 5, 23, 0},
        {"active by its code", true, {{131, 0x01}}, kOther, 0, 7, 20, 0x2000},
        {"active by its build",
         true,
         {{130, 0x23}, {146, 3}, {147, 0x0F}},
         kOther,
         0,
         7,
         20,
         0x2000},
        {"other transmitter", true, {{130, 0x23}, {146, 3}, {147, 0x10}}, kOwn, -19, 0xFFFF, 23, 0},
        {"no length", true, {{130, 0x23}}, kOwn, -19, 0xFFFF, 23, 0},
        {"separable", true, {{130, 0x0C}, {146, 3}}, kOwn, -19, 0xFFFF, 23, 0},
        {"no QSFP+", true, {{0, 3}, {131, 0x08}}, kOwn, -19, 0xFFFF, 23, 0},
    };
    for (const auto& c : cases) {
        STRICT_PORT port(c.qsfp);
        for (const uint32_t number : {0, 1}) {
            SCOPED_TRACE(testing::Message() << c.what << " on port " << number);
            lorvex_hw* hw = number == 0 ? port.Hw : port.SecondPort();
            Plug(number == 0 ? port.Device : port.SecondDevice, c.qsfp, c.bytes, c.oui);
            hw->accept_untested_modules = false;
            hw->bus.lan_id = 0;
            hw->phy.type = kUnchanged;
            const bool typed = c.module_on_port_0 != 0xFFFF;
            EXPECT_EQ(lorvex_identify_module_generic(hw), c.status);
            EXPECT_EQ(hw->phy.module_type, c.module_on_port_0 + (typed ? number : 0));
            EXPECT_EQ(hw->phy.type, c.type);
            EXPECT_EQ(hw->phy.dual_speed_fiber, c.dual_speed);
            EXPECT_EQ(std::exchange(hw->phy.module_setup_pending, false), typed);
            EXPECT_EQ(lorvex_get_supported_phy_sfp_layer_generic(hw), c.layer);
            EXPECT_FALSE(hw->phy.module_setup_pending) << "it is the same module";
        }
    }
}

TEST(LorvexModule, UntestedOpticsNeedTheBoardsOrTheUsersConsent) {
    for (const bool qsfp : {false, true}) {
        STRICT_PORT port(qsfp);
        Plug(port.Device, qsfp, {{3, 0x10}, {131, 0x10}}, kOther);
        const auto trace_of = [&](int status) {
            return HardwareTraceOf(
                [&] { EXPECT_EQ(lorvex_identify_module_generic(port.Hw), status); });
        };
        EXPECT_TRUE(
            trace_of(-19).ends_with(qsfp ? "qsfp_module_generic: QSFP module not supported\n"
                                         : "_sfp_module_generic: SFP+ module not supported\n"));
        port.Hw->accept_untested_modules = true;
        EXPECT_NE(trace_of(0).find("module_generic: WARNING: Tavro (R) Network"),
                  std::string::npos);
        EXPECT_EQ(port.Hw->phy.type, qsfp ? 22u : 17u);
        EXPECT_EQ(port.Hw->phy.id, qsfp ? 13u : 3u);
        port.SetWords(0x2C, {1});
        EXPECT_EQ(trace_of(0), "");
    }
}

TEST(LorvexModule, TheFirstGenerationHasItsOwnTypesAndKeepsItsPhy) {
    LORVEX_PORT port(VEK_DEVICE_V128_P1);
    lorvex_hw* hw = port.Hw;
    hw->mac.ops.get_media_type = [](lorvex_hw*) { return LORVEX_MEDIA_FIBER; };
    hw->accept_untested_modules = false;
    ASSERT_EQ(lorvex_identify_phy(hw), LORVEX_SUCCESS);
    const std::pair<MODULE_BYTES, uint32_t> cases[] = {
        {{{8, 0x04}, {3, 0x10}}, 0}, {{{3, 0x30}}, 1}, {{{3, 0x20}}, 2}, {{{6, 0x08}}, 0xFFFF}};
    for (const auto& [bytes, module_type] : cases) {
        Plug(port.Device, false, bytes, kOther);
        EXPECT_EQ(lorvex_identify_module_generic(hw), LORVEX_SUCCESS);
        EXPECT_EQ(hw->phy.module_type, module_type);
    }
    LorvexModelPlugModule(port.Device, LORVEX_MODEL_MODULE::NONE);
    EXPECT_EQ(lorvex_identify_module_generic(hw), LORVEX_FAIL_MODULE_ABSENT);
    EXPECT_EQ(std::pair(hw->phy.type, hw->phy.id), std::pair(10u, VEK_PHY_ID_NL));
}

uint8_t unreadable_byte;

TEST(LorvexModule, NoUnreadableByteIsTakenForData) {
    struct {
        bool qsfp;
        MODULE_BYTES bytes;
        std::vector<uint8_t> read;
        int status;
    } const cases[] = {
        {false, {{8, 0x08}, {60, 0x04}}, {0, 6, 3, 8, 60, 37, 38, 39}, -20},
        {true, {{131, 0x10}}, {0, 131, 134, 165, 166, 167}, -20},
        {true, {{130, 0x23}, {146, 3}}, {130, 146, 147}, -19},
    };
    for (const auto& c : cases) {
        STRICT_PORT port(c.qsfp);
        lorvex_phy_info& phy = port.Hw->phy;
        Plug(port.Device, c.qsfp, c.bytes, kOwn);
        phy.ops.read_i2c_eeprom = [](lorvex_hw* hw, uint8_t offset, uint8_t* value) {
            return lorvex_read_i2c_byte(hw, offset, offset == unreadable_byte ? 0x50 : 0xA0, value);
        };
        for (const uint8_t byte : c.read) {
            SCOPED_TRACE(int{byte});
            unreadable_byte = 255;
            ASSERT_EQ(lorvex_identify_module_generic(port.Hw), LORVEX_SUCCESS);
            unreadable_byte = byte;
            EXPECT_EQ(lorvex_identify_module_generic(port.Hw), c.status);
            if (c.status != -20) continue;
            EXPECT_EQ(std::tuple(phy.module_type, phy.type, phy.id), std::tuple(0xFFFEu, 0u, 0u));
        }
    }
}

TEST(LorvexModule, TheScriptIsLookedUpByTheFoldedType) {
    const std::vector<uint16_t> list = {3,     0x503, 4,      0, 5,     0x505, 6,
                                        0x506, 1,     0xFFFF, 0, 0x500, 0xFFFF};
    struct {
        uint32_t module_type;
        int status;
        uint16_t list_offset = 0, data_offset = 0;
        uint16_t pointer = 0x400;
        uint16_t device = VEK_DEVICE_V129_P1;
    } const cases[] = {
        {3, 0, 0x402, 0x503},
        {7, 0, 0x406, 0x505},
        {15, 0, 0x406, 0x505},
        {6, 0, 0x408, 0x506},
        {16, 0, 0x408, 0x506},
        {0, 0, 0x40C, 0x500},
        {0, -19, 0, 0, 0x400, VEK_DEVICE_V128_P1},
        {4, -19},
        {1, -19},
        {2, -19},
        {0xFFFF, -19},
        {0xFFFE, -20},
        {3, -21, 0, 0, 0},
        {3, -21, 0, 0, 0xFFFF},
        {3, -3, 0, 0, 0xFFFE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &c - cases);
        LORVEX_PORT port(c.device);
        port.SetWords(0x2B, {c.pointer});
        port.SetWords(0x401, list);
        port.Hw->phy.module_type = c.module_type;
        std::pair<uint16_t, uint16_t> found;
        EXPECT_EQ(lorvex_get_sfp_init_sequence_offsets(port.Hw, &found.first, &found.second),
                  c.status);
        if (c.status != 0) continue;
        EXPECT_EQ(found, std::pair(c.list_offset, c.data_offset));
    }
}

TEST(LorvexModule, RandomModulesAndScriptsEndInAStatedStatus) {
    std::mt19937 random(12);
    std::set<int> statuses;
    for (uint32_t round = 0; round < 60; ++round) {
        const bool qsfp = round % 2;
        LORVEX_PORT port(qsfp ? VEK_DEVICE_V129_Q1 : VEK_DEVICE_V129_P1, "words=512");
        for (uint8_t& byte : std::span(LorvexModelModulePage(port.Device)).subspan(1)) {
            byte = random() & random();
        }
        // Small numbers are module types and pointers at once, and never end a list or a script.
        for (uint32_t word = 0x100; word < 512; ++word) {
            port.SetWords(word, {static_cast<uint16_t>(random() % (round % 3 ? 8 : 0x10000))});
        }
        port.SetWords(0x2B, {static_cast<uint16_t>(0x100 + random() % 0x110)});
        statuses.insert(lorvex_reset_hw(port.Hw));
    }
    EXPECT_EQ(statuses, (std::set<int>{0, -3, -19}));
}

}  // namespace
