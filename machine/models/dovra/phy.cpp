// The copper PHYs: their pages and windows, their resets, and the negotiation with the partner.
#include "machine/models/dovra/phy.h"

#include <string_view>
#include <utility>

#include "machine/models/dovra/cable_tester.h"
#include "machine/models/dovra/chipset_model.h"
#include "machine/models/dovra/phy_model.h"

namespace dovra_model {
namespace {

// Plays the copper PHY of a port as a store of registers, each at a place made of a page and a
// register. ReadPhy and WritePhy send a frame through Transfer; Locate turns its address and
// register into a place by way of the page selects and windows, and Read and Write add what a
// plain store lacks. The link is never stored: LinkOf works it out from the control register, the
// partner and the time. Create must build a PHY's identity before LoadDefaults fills its
// registers, since the defaults depend on its kind.
constexpr uint32_t PHY_CONTROL = 0;
constexpr uint16_t CONTROL_RESET = Bit(15);
constexpr uint16_t CONTROL_LOOPBACK = Bit(14);
constexpr uint16_t CONTROL_100 = Bit(13);
constexpr uint16_t CONTROL_NEGOTIATE = Bit(12);
constexpr uint16_t CONTROL_POWER_DOWN = Bit(11);
constexpr uint16_t CONTROL_RESTART = Bit(9);
constexpr uint16_t CONTROL_FULL_DUPLEX = Bit(8);
constexpr uint16_t CONTROL_1000 = Bit(6);

constexpr uint32_t PHY_STATUS = 1;
constexpr uint16_t STATUS_NEGOTIATED = Bit(5);
constexpr uint16_t STATUS_LINK = Bit(2);

constexpr uint32_t ID_HIGH = 2;
constexpr uint32_t ID_LOW = 3;

constexpr uint32_t ADVERTISEMENT = 4;
constexpr uint32_t PARTNER_ABILITIES = 5;
constexpr uint16_t ABILITY_100_FULL = Bit(8);
constexpr uint16_t ABILITY_100_HALF = Bit(7);
constexpr uint16_t ABILITY_10_FULL = Bit(6);
constexpr uint16_t ABILITY_10_HALF = Bit(5);

constexpr uint32_t GIGABIT_CONTROL = 9;
constexpr uint16_t GIGABIT_FULL = Bit(9);
constexpr uint32_t GIGABIT_STATUS = 10;
constexpr uint16_t RECEIVERS_OK = Bit(13) | Bit(12);
constexpr uint16_t PARTNER_GIGABIT_FULL = Bit(11);

constexpr uint32_t MMD_CONTROL = 13;
constexpr BITS MMD_FUNCTION = {15, 14};  // 0: the next register takes an address
constexpr BITS MMD_DEVICE = {4, 0};
constexpr uint32_t MMD_DATA = 14;

constexpr uint32_t M88_EXTENDED_CONTROL = 20;
constexpr uint16_t M88_DOWNSHIFT = 0x0F00;  // the first M88 has none
constexpr uint32_t FIRST_M88 = 0x01410C50;
constexpr uint32_t K467 = 0x01515820;

constexpr uint32_t LAST_UNPAGED = 15;
constexpr uint32_t PAGE_SELECT = 22;
constexpr uint32_t K273_SECOND_SELECT = 29;
constexpr uint32_t OFFSET_SELECT = 31;  // has the page in its bits from 5 on
constexpr uint32_t QNL_POWER = 25;
constexpr uint32_t QNL_CONTROL = 16;
constexpr uint16_t QNL_ENERGY_DETECT = Bit(9) | Bit(8);
constexpr uint32_t QNL_STATUS = 17;
constexpr uint16_t QNL_SLEEPS = Bit(4);
constexpr uint32_t MAC_PHY_POWER_DOWN = Bit(24);

constexpr uint32_t PORT_ADDRESS = 1;
constexpr uint32_t COPPER_ADDRESS = 2;
constexpr uint32_t FIRST_PORT_PAGE = 768;
constexpr uint32_t PORT_CONTROL = MachinePhyPlace(769, 17);
constexpr uint16_t PORT_CONTROL_WINDOW = Bit(2);
constexpr uint32_t PORT_MODE = MachinePhyPlace(769, 16);
constexpr uint16_t PORT_MODE_SLOW = Bit(10);
constexpr uint32_t SMBUS_CONTROL = MachinePhyPlace(769, 23);
constexpr uint16_t SMBUS_FORCED = Bit(0);
constexpr uint32_t MAC_EXTENDED_CONTROL = 0x18;
constexpr uint32_t MAC_SMBUS_FORCED = Bit(11);
constexpr uint32_t WAKEUP_PAGE = 800;
constexpr uint32_t WAKEUP_ADDRESS = MachinePhyPlace(WAKEUP_PAGE, 17);
constexpr uint32_t WAKEUP_DATA = MachinePhyPlace(WAKEUP_PAGE, 18);
constexpr uint32_t UPPER_WAKEUP_ADDRESS = MachinePhyPlace(WAKEUP_PAGE + 1, 17);
constexpr uint32_t UPPER_WAKEUP_DATA = MachinePhyPlace(WAKEUP_PAGE + 1, 18);

constexpr uint32_t MDIO_CONFIGURATION = 0xE04;
constexpr uint32_t MDIO_LEADS_OUTSIDE = Bit(31);

constexpr uint64_t kLinkUs = 20 * MILLISECOND;
constexpr uint64_t kUntilAsleepUs = 12'000 * MILLISECOND;

enum class KIND { M88, OVQ, K273, YAL, QNL, K368, K367, K330 };

// Identifiers of an M88, an nz52t and of unknown PHYs are the rest.
KIND KindOf(uint32_t id) {
    // The lowest digits are left out of the comparison. K273 and QNL differ only in the second
    // lowest digit, so they need a shift by 4: 0x01410F00 is a K273 and 0x01410F11 a QNL.
    if (id >> 8 == 0x001541) return KIND::OVQ;
    if (id >> 8 == 0x001542) return KIND::YAL;
    if (id >> 8 == 0x004DD2) return KIND::K368;
    if (id >> 4 == 0x01410F0) return KIND::K273;
    if (id >> 4 == 0x01410F1) return KIND::QNL;
    if (id >> 8 == 0x015158) return id < 0x01515830 ? KIND::K367 : KIND::K330;
    return KIND::M88;
}

// Only the identifier is given here; KindOf derives the behaviour from it.
constexpr struct {
    uint32_t LastType;
    uint32_t Id;
} kUsualPhys[] = {
    // clang-format off
    {K303, 0x01410C50},
    {K304, 0x01410C30},
    {K306B, 0x01410C20},
    {K362, 0x00154100},
    {K363, 0x01410CC0},
    {K333, 0x01410F11},
    {K390, 0x01410F00},
    {QXV10, 0x00154110},
    {ZWB1, 0x01515800},
    {ZWB2, 0x01515810},
    {ZWBR, 0x01515820},
    {K366, 0x00154110},
    {K330, 0x01515830},
    {K476, 0x01515840},
    {K462, 0x01410C00},
    // clang-format on
};

// For these devices the row takes the place of the type's usual identifier, bus and address. The
// settings of a test still go before it.
constexpr SGMII_PHY kSgmiiPhys[] = {
    {0x4708, 0x01410CC0, PHY_BUS::I2C, 6},
    {0x4746, 0x01410DD0, PHY_BUS::MDIO, 2},
    {0x4782, 0x01410EA2, PHY_BUS::MDIO, 3},
    {0x47C7, 0x01410CC0, PHY_BUS::I2C, 6},
};

// Part.Owner and Tester.Phy point back into this object once Build has run, so it must stay where
// it is; a copy would still lead to the first one.
struct PHY {
    bool Present = false;
    uint32_t Id = 0;
    KIND Kind = KIND::M88;
    PHY_BUS Bus = PHY_BUS::MDIO;
    uint32_t Address = 1;
    bool TwoAddresses = false;  // a chipset's qnl or pym PHY
    MACHINE_MDIO_PHY Part;      // its Address is that of the frame under way
    DOVRA_MODEL_COPPER_PARTNER Partner;
    CABLE_TESTER Tester;
    // Until this time a partner gives no link; loopback does not wait for it.
    uint64_t LinkAt = 0;
    uint64_t SleepsAt = NEVER;  // a qnl PHY whose cable is out
    DOVRA_MODEL_PHY_STATE State = DOVRA_MODEL_PHY_STATE::AWAKE;
};

PHY& PhyOf(FUNCTION& function) { return function.State.Of<PHY>(); }
// State.Of finds an object by its type, so a second PHY of the same function needs a type of its
// own.
struct SPARE_PHY {
    PHY Phy;
};
PHY& SparePhyOf(FUNCTION& function) { return function.State.Of<SPARE_PHY>().Phy; }
PHY& PhyOn(FUNCTION& function, PHY_BUS bus) {
    // Only MDIO can lead to the spare PHY, and only while the configuration register does not lead
    // outside. I2C goes to the main one.
    const bool spare = bus == PHY_BUS::MDIO && HasSparePhy(function) &&
                       !(Cell(function, MDIO_CONFIGURATION) & MDIO_LEADS_OUTSIDE);
    return spare ? SparePhyOf(function) : PhyOf(function);
}
PHY& PhyOf(MACHINE_MDIO_PHY* part) { return *static_cast<PHY*>(part->Owner); }
// Goes past Read and Write: no link bits are added, no rules apply and no timer starts.
uint16_t& Stored(PHY& phy, uint32_t place) { return phy.Part.Registers[place]; }
// The selects are kept on a page of their own, so they stay within reach whatever page is chosen.
constexpr uint32_t Select(uint32_t reg) { return MachinePhyPlace(DOVRA_MODEL_PAGE_SELECTS, reg); }

// ---- Pages and windows

uint32_t OnPageOf(PHY& phy, uint32_t select, uint32_t reg) {
    // Without this the select would move with the page that it chooses, and there would be no way
    // back.
    if (reg == select) return Select(reg);
    const uint32_t value = Stored(phy, Select(select));
    // 0x6020 in register 31 gives page 769, so register 17 is then PORT_CONTROL.
    return MachinePhyPlace(select == OFFSET_SELECT ? value >> 5 : value, reg);
}

// While the window is closed its data register is an ordinary one that leads nowhere.
uint32_t LocateAtPortAddress(PHY& phy, uint32_t reg) {
    if (reg <= LAST_UNPAGED) return MachinePhyPlace(FIRST_PORT_PAGE, reg);
    const uint32_t place = OnPageOf(phy, OFFSET_SELECT, reg);
    if (place == WAKEUP_DATA && (Stored(phy, PORT_CONTROL) & PORT_CONTROL_WINDOW)) {
        // The address register chooses the place: with 5 in it, the data register leads to
        // register 5 of the window.
        return MachinePhyPlace(DOVRA_MODEL_WAKEUP_WINDOW, Stored(phy, WAKEUP_ADDRESS));
    }
    if (place == UPPER_WAKEUP_DATA && (Stored(phy, PORT_CONTROL) & PORT_CONTROL_WINDOW)) {
        return MachinePhyPlace(DOVRA_MODEL_UPPER_WAKEUP_WINDOW, Stored(phy, UPPER_WAKEUP_ADDRESS));
    }
    if (place == QNL_POWER && phy.Kind == KIND::QNL) return place;
    // Pages below 768 do not exist at this address and fall back to 768, except for the power
    // register of a QNL just above.
    return place >> 16 < FIRST_PORT_PAGE ? MachinePhyPlace(FIRST_PORT_PAGE, reg) : place;
}

uint32_t LocateInQnl(PHY& phy, uint32_t reg) {
    if (reg <= LAST_UNPAGED) return reg;
    // With one address, register 31 leads to the port's pages until register 22 is written again.
    const bool on_port_page = Stored(phy, Select(OFFSET_SELECT)) >> 5 >= FIRST_PORT_PAGE;
    // Register 22 must not go this way: writing it is what ends the stay on the port's pages, as
    // Write clears register 31 then.
    if (!phy.TwoAddresses && reg != PAGE_SELECT && (reg == OFFSET_SELECT || on_port_page)) {
        return LocateAtPortAddress(phy, reg);
    }
    return OnPageOf(phy, PAGE_SELECT, reg);
}

uint32_t LocateInM88(PHY& phy, uint32_t reg) {
    // On these PHYs the page applies to the cable tester's register alone; all others stay where
    // they are.
    if (phy.Tester.HasPageSelect && reg != PAGE_SELECT && reg != M88_CABLE_TESTER) return reg;
    const uint32_t place = OnPageOf(phy, PAGE_SELECT, reg);
    // To reach register 0x3C of device 7, write 7 to register 13, 0x3C to register 14 and 0x4007
    // to register 13; register 14 then leads there. The address does not advance, whatever the
    // function. On other pages register 14 is ordinary.
    if (place != MMD_DATA || MMD_FUNCTION.Of(Stored(phy, MMD_CONTROL)) == 0) return place;
    return MachinePhyPlace(DOVRA_MODEL_MMD + MMD_DEVICE.Of(Stored(phy, MMD_CONTROL)),
                           Stored(phy, MMD_DATA));
}

uint32_t LocateInPym(PHY& phy, uint32_t address_port, uint32_t reg) {
    // The data port is the register after the address port: 30 after 29, or 17 after 16.
    if (reg != address_port + 1) return reg;
    return MachinePhyPlace(DOVRA_MODEL_DEBUG_WINDOW, Stored(phy, address_port));
}

uint32_t Locate(MACHINE_MDIO_PHY* part, uint32_t reg) {
    PHY& phy = PhyOf(part);
    // Address 1 of such a PHY has the port's pages. Address 2 goes on to the switch below, by the
    // PHY's kind.
    if (phy.TwoAddresses && part->Address == PORT_ADDRESS) return LocateAtPortAddress(phy, reg);
    switch (phy.Kind) {
        case KIND::M88:
            return LocateInM88(phy, reg);
        case KIND::OVQ:
            return reg <= LAST_UNPAGED ? reg : OnPageOf(phy, OFFSET_SELECT, reg);
        case KIND::K273:
            // Two selects work side by side: register 29 for itself and those above it, register
            // 22 for the rest. Even registers 0 to 15 are paged here, so Read and Write see the
            // control register only on page 0.
            return OnPageOf(phy, reg >= K273_SECOND_SELECT ? K273_SECOND_SELECT : PAGE_SELECT, reg);
        case KIND::QNL:
            return LocateInQnl(phy, reg);
        case KIND::K368:
            return LocateInPym(phy, 29, reg);
        case KIND::K367:
        case KIND::K330:
            return LocateInPym(phy, 16, reg);
        case KIND::YAL:
            break;
    }
    return reg;
}

// ---- The link

LINK LinkOf(PHY& phy) {
    const uint16_t control = Stored(phy, PHY_CONTROL);
    const uint32_t speed = control & CONTROL_1000 ? 1000 : control & CONTROL_100 ? 100 : 10;
    const LINK forced = {true, speed, (control & CONTROL_FULL_DUPLEX) != 0};
    // The order of these checks matters: power-down beats loopback, loopback needs neither partner
    // nor waiting time, and a forced speed still needs both.
    if (control & CONTROL_POWER_DOWN) return {};
    if (control & CONTROL_LOOPBACK) return forced;
    if (!phy.Partner.Present || MachineTime() < phy.LinkAt) return {};
    if (!(control & CONTROL_NEGOTIATE)) return forced;

    // Gigabit is agreed on in full duplex only, and goes before all that the abilities offer.
    if (phy.Kind != KIND::YAL && phy.Partner.Gigabit &&
        (Stored(phy, GIGABIT_CONTROL) & GIGABIT_FULL)) {
        return {true, 1000, true};
    }
    // The best common mode wins: 100 before 10, and full before half duplex. With nothing in
    // common the link stays down.
    const uint16_t common = Stored(phy, ADVERTISEMENT) & phy.Partner.Abilities;
    if (common & (ABILITY_100_FULL | ABILITY_100_HALF)) {
        return {true, 100, (common & ABILITY_100_FULL) != 0};
    }
    return {(common & (ABILITY_10_FULL | ABILITY_10_HALF)) != 0, 10,
            (common & ABILITY_10_FULL) != 0};
}

// What the maker's own status register says of a link that is up.
uint16_t OwnStatus(const PHY& phy, uint32_t place, const LINK& link) {
    // At 1000 in full duplex the code is 2, which gives 0xAC00 in the M88 layout, 0xC000 for OVQ,
    // 0x1240 for K367 and 0x0200 for K330.
    const uint32_t speed = link.Speed == 1000 ? 2 : link.Speed == 100 ? 1 : 0;
    switch (phy.Kind) {
        case KIND::M88:
        case KIND::K273:
        case KIND::QNL:
        case KIND::K368:
            return place == 17 ? speed << 14 | link.FullDuplex << 13 | Bit(11) | Bit(10) : 0;
        case KIND::OVQ:
            return place == 17 ? (speed + 1) << 14 : 0;
        case KIND::K367:
            return place == 26 ? Bit(12) | speed << 8 | Bit(6) : 0;
        case KIND::K330:
            return place == 26 ? speed << 8 : 0;
        case KIND::YAL:
            break;
    }
    return 0;
}

uint16_t Read(MACHINE_MDIO_PHY* part, uint32_t place) {
    PHY& phy = PhyOf(part);
    // A test's SLOW state hides the identifier until the driver has set the slow mode; the other
    // registers still answer.
    const bool too_fast =
        phy.State == DOVRA_MODEL_PHY_STATE::SLOW && !(Stored(phy, PORT_MODE) & PORT_MODE_SLOW);
    if (too_fast && (place == ID_HIGH || place == ID_LOW)) return 0xFFFF;
    // Comes before the load, so that whatever the tester changes in the registers shows in this
    // same read.
    BeforePhyRead(phy.Tester, place);
    const uint16_t value = MachinePhyLoad(part, place);
    const LINK link = LinkOf(phy);
    if (phy.Kind == KIND::QNL && place == QNL_STATUS && !phy.Partner.Present &&
        MachineTime() >= phy.SleepsAt) {
        return value | QNL_SLEEPS;
    }
    if (!link.Up) return value;
    const bool negotiated = Stored(phy, PHY_CONTROL) & CONTROL_NEGOTIATE;
    if (place == PHY_STATUS) return value | STATUS_LINK | (negotiated ? STATUS_NEGOTIATED : 0);
    // Takes the place of the stored value instead of adding to it; a forced link has heard no
    // abilities.
    if (place == PARTNER_ABILITIES) return negotiated ? phy.Partner.Abilities : 0;
    if (place == GIGABIT_STATUS && link.Speed == 1000) return value | PARTNER_GIGABIT_FULL;
    return value | OwnStatus(phy, place, link);
}

void Write(MACHINE_MDIO_PHY* part, uint32_t place, uint16_t value) {
    PHY& phy = PhyOf(part);
    // Must come before the store, as it compares with the old value. Writing the same value again
    // keeps the link, but 0x1340 over 0x1140 restarts negotiation and takes it down for 20 ms.
    if (place == PHY_CONTROL && value != Stored(phy, place)) phy.LinkAt = MachineTime() + kLinkUs;
    if (place == PHY_CONTROL && (value & CONTROL_RESET)) {
        // Both energy detect bits must be set by the time of the reset; setting them later has no
        // effect until the next one. The reset itself leaves the other registers as they are.
        const bool may_sleep = (~Stored(phy, QNL_CONTROL) & QNL_ENERGY_DETECT) == 0;
        phy.SleepsAt = may_sleep ? MachineTime() + kUntilAsleepUs : NEVER;
    }
    if (place == Select(PAGE_SELECT) && phy.Kind == KIND::QNL && !phy.TwoAddresses) {
        // This is how register 22 leads back from the port's pages in LocateInQnl.
        Stored(phy, Select(OFFSET_SELECT)) = 0;
    }
    // The bits are dropped before the store, so a driver that reads them back finds 0.
    if (place == M88_EXTENDED_CONTROL && phy.Id >> 4 == FIRST_M88 >> 4) value &= ~M88_DOWNSHIFT;
    MachinePhyStore(part, place, value);
    AfterPhyWrite(phy.Tester, place, value);
}

// ---- Power-on

constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = PHY_CONTROL, .SelfClearing = CONTROL_RESET | CONTROL_RESTART},
    {.Place = PHY_STATUS, .ReadOnly = 0xFFFF},
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
    {.Place = PARTNER_ABILITIES, .ReadOnly = 0xFFFF},
    {.Place = GIGABIT_STATUS, .ReadOnly = 0xFFFF},
};

// Needs phy.Kind and phy.Id, so Build calls it after it has set both.
TESTER_KIND TesterOf(const PHY& phy, uint32_t type) {
    switch (phy.Kind) {
        case KIND::M88:
            return type >= K476 ? TESTER_KIND::PAGE_7 : TESTER_KIND::M88;
        case KIND::OVQ:
            return TESTER_KIND::PULSE;
        case KIND::K273:
            return type == K390 ? TESTER_KIND::K390 : TESTER_KIND::K273;
        case KIND::YAL:
            return TESTER_KIND::YAL;
        case KIND::QNL:
            return TESTER_KIND::EC022;
        case KIND::K368:
            return TESTER_KIND::ATH;
        case KIND::K367:
        case KIND::K330:
            break;
    }
    // Only the digits above the revision count: 0x01515820 to 0x0151582F have the indirect tester.
    return phy.Id >> 4 == K467 >> 4 ? TESTER_KIND::INDIRECT_LSI : TESTER_KIND::LSI;
}

// Replaces the whole store, so page selects and windows are cleared too. The partner, the state
// and the forced bits stay. LinkAt is left to the caller.
void LoadDefaults(PHY& phy) {
    phy.Tester.Forget();
    phy.SleepsAt = NEVER;
    const bool gigabit = phy.Kind != KIND::YAL;
    // 0x1140 asks for negotiation, full duplex and 1000; 0x3100 asks for the same at 100.
    phy.Part.Registers = {
        {PHY_CONTROL, gigabit ? 0x1140 : 0x3100},
        {PHY_STATUS, gigabit ? 0x7949 : 0x7849},
        {ID_HIGH, phy.Id >> 16},
        {ID_LOW, phy.Id & 0xFFFF},
        {ADVERTISEMENT, 0x01E1},
        {GIGABIT_CONTROL, gigabit ? GIGABIT_FULL : 0},
        {GIGABIT_STATUS, gigabit ? RECEIVERS_OK : 0},
    };
    if (phy.Kind != KIND::OVQ) return;
    // The gains of a short cable; on the other PHYs zeros say the same.
    for (const uint32_t page : {0x8D, 0x95, 0xA5, 0xC5}) {
        // A gain of 10 in the field from bit 9 on, which is 0x1400.
        Stored(phy, MachinePhyPlace(page, 17)) = 10 << 9;
        Stored(phy, MachinePhyPlace(page - 2, 18)) = 10
                                                     << 7;  // where the first generation has them
    }
}

void ResetPhy(FUNCTION& function) {
    LoadDefaults(PhyOf(function));
    // The spare PHY is not touched. Unlike at power-on, the link has to come up again.
    PhyOf(function).LinkAt = MachineTime() + kLinkUs;
}

// Leaves the registers empty; the reset at power-on fills them.
void Build(FUNCTION& function, PHY& phy, uint32_t id) {
    phy.Id = id;
    phy.Kind = KindOf(phy.Id);
    // A K330 is not among them: it answers at one address, though it shares the debug window with
    // the K367.
    phy.TwoAddresses = phy.Kind == KIND::K368 || phy.Kind == KIND::K367 ||
                       (phy.Kind == KIND::QNL && IsChipset(function));
    phy.Part = {.Clause22 = true,
                .Rules = kRules,
                .Owner = &phy,
                .Locate = Locate,
                .Read = Read,
                .Write = Write};
    phy.Tester = {.Kind = TesterOf(phy, TypeOf(function)), .Port = &function, .Phy = &phy.Part};
}

bool Create(FUNCTION& function) {
    PHY& phy = PhyOf(function);
    PORT& port = PortOf(function);
    const MACHINE_DEVICE* device = function.Device;
    // Naming a PHY in the settings gives one to a port of another medium as well.
    phy.Present = port.Media == MEDIA::COPPER || MachineTextSetting(device, "phy") != nullptr;
    const bool is_k364_board = device->Identity.DeviceId == 0x4430;
    const SGMII_PHY* sgmii = FindSgmiiPhy(device->Identity.DeviceId);
    const uint32_t own_id = RowOfType(kUsualPhys, TypeOf(function)).Id;
    // The board's own PHY goes first, then the SGMII table, then the type's usual one; the setting
    // in the next line overrides them all.
    const uint32_t usual_id = is_k364_board ? 0x01410CD0 : sgmii ? sgmii->Id : own_id;
    Build(function, phy, MachineNumberSetting(device, "phy", usual_id, UINT32_MAX));
    // The spare keeps the type's usual identifier, whatever the settings say, and the default
    // address 1 on MDIO.
    Build(function, SparePhyOf(function), own_id);
    SparePhyOf(function).Present = true;
    if (IsType(function, K300, K306B)) phy.Present = true;  // it drives their serial link too
    phy.Address = MachineNumberSetting(device, "phy_address", sgmii ? sgmii->Address : 1, 31);
    const std::string_view bus =
        MachineTextSetting(device, "phy_bus", sgmii && sgmii->Bus == PHY_BUS::I2C ? "i2c" : "mdio");
    if (bus != "mdio" && bus != "i2c") return MachineRefuse("phy_bus is mdio or i2c") != nullptr;
    phy.Bus = bus == "i2c" ? PHY_BUS::I2C : PHY_BUS::MDIO;
    // Follows the change of Present above, so the types with a serial link get the reset too.
    // Their link does not come from CopperLink, which is for copper alone.
    if (phy.Present) port.ResetPhy = ResetPhy;
    if (port.Media == MEDIA::COPPER) port.Link = CopperLink;
    return true;
}

// A reset of the MAC leaves the PHY alone. The link is there when the computer has started.
void Reset(FUNCTION& function, RESET kind) {
    if (kind != RESET::POWER) return;
    LoadDefaults(PhyOf(function));
    LoadDefaults(SparePhyOf(function));
    // No waiting time here, unlike in ResetPhy: the link is up at once if the partner allows it.
    PhyOf(function).LinkAt = 0;
}

uint16_t Transfer(FUNCTION& function, PHY_BUS bus, const MACHINE_MDIO_FRAME& frame) {
    MACHINE_MDIO_PHY& part = PhyOn(function, bus).Part;
    // Has to be set before the transfer, because Locate tells the two addresses of a PHY apart by
    // it.
    part.Address = frame.Phy;
    return MachineMdioTransfer(&part, frame);
}

}  // namespace

const SGMII_PHY* FindSgmiiPhy(uint16_t device_id) {
    for (const SGMII_PHY& row : kSgmiiPhys) {
        if (row.Device == device_id) return &row;
    }
    return nullptr;
}

// Empty if there is no PHY or if it sits on I2C.
std::optional<uint32_t> MdioAddressOfPhy(FUNCTION& function) {
    const PHY& phy = PhyOf(function);
    if (!phy.Present || phy.Bus != PHY_BUS::MDIO) return {};
    return phy.Address;
}

LINK CopperLink(FUNCTION& function) { return LinkOf(PhyOf(function)); }

void ForcePhyBits(FUNCTION& function, uint32_t place, MACHINE_PHY_FORCED_BITS bits) {
    // Where there is a spare PHY, the bits are forced on that one, not on the PHY outside.
    PHY& own = HasSparePhy(function) ? SparePhyOf(function) : PhyOf(function);
    own.Part.Forced[place] = bits;
}

bool PhyAnswers(FUNCTION& function, PHY_BUS bus, uint32_t address) {
    PHY& phy = PhyOn(function, bus);
    if (!phy.Present || phy.Bus != bus || phy.State == DOVRA_MODEL_PHY_STATE::ASLEEP) return false;
    if (IsType(function, ZWBD, ZWBR)) {
        const bool mac_on_smbus = Cell(function, MAC_EXTENDED_CONTROL) & MAC_SMBUS_FORCED;
        // MAC and PHY must agree: if just one of them is forced to SMBus, the PHY is silent until
        // the other follows.
        if (mac_on_smbus != ((Stored(phy, SMBUS_CONTROL) & SMBUS_FORCED) != 0)) return false;
    }
    // The phy_address setting plays no part for these PHYs.
    if (phy.TwoAddresses) return address == PORT_ADDRESS || address == COPPER_ADDRESS;
    return address == phy.Address;
}

uint16_t ReadPhy(FUNCTION& function, PHY_BUS bus, uint32_t address, uint32_t reg) {
    // The power-down bit belongs to the MAC, so no register of the PHY changes; the upper half of
    // the identifier just reads as 0.
    const bool powered_down =
        PhyOf(function).Kind == KIND::QNL && (Cell(function, CONTROL) & MAC_PHY_POWER_DOWN);
    if (powered_down && reg == ID_HIGH) return 0;
    // Does not ask whether the PHY is there, awake or at this address. Callers check PhyAnswers
    // first, as the pins of the K303 do.
    return Transfer(function, bus,
                    {.Operation = MACHINE_MDIO_READ_22, .Phy = address, .Target = reg});
}

void WritePhy(FUNCTION& function, PHY_BUS bus, uint32_t address, uint32_t reg, uint16_t value) {
    Transfer(function, bus,
             {.Operation = MACHINE_MDIO_WRITE, .Phy = address, .Target = reg, .Data = value});
}

bool IsPhyInLoopback(FUNCTION& function) {
    const uint16_t control = Stored(PhyOf(function), PHY_CONTROL);
    // A powered-down PHY does not loop back, the same order as in LinkOf.
    return (control & (CONTROL_LOOPBACK | CONTROL_POWER_DOWN)) == CONTROL_LOOPBACK;
}

void SetPhyPower(FUNCTION& function, bool on) {
    DOVRA_MODEL_PHY_STATE& state = PhyOf(function).State;
    // SLOW is set by a test and outlasts any change of power; only DovraModelSetPhyState ends it.
    if (state != DOVRA_MODEL_PHY_STATE::SLOW)
        state = on ? DOVRA_MODEL_PHY_STATE::AWAKE : DOVRA_MODEL_PHY_STATE::ASLEEP;
    // Runs in both directions, so what the driver has written is lost at power-off as well as at
    // power-on.
    ResetPhy(function);
}

extern const TOPIC kCopperPhyTopic = {.Create = Create, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

// Gives the stored value, so the link bits that the driver would see in the status are missing.
// The page may also be one of the model's own, such as that of the selects.
uint16_t DovraModelPhyRegister(MACHINE_DEVICE* device, uint32_t page, uint32_t reg) {
    const ENTRY entry(device);
    return Stored(PhyOf(entry.Function), MachinePhyPlace(page, reg));
}

void DovraModelSetPhyRegister(MACHINE_DEVICE* device, uint32_t page, uint32_t reg, uint16_t value) {
    const ENTRY entry(device);
    // Sets read-only registers too, and a change of the control register made here does not
    // interrupt the link.
    Stored(PhyOf(entry.Function), MachinePhyPlace(page, reg)) = value;
}

std::vector<MACHINE_PHY_WRITE> DovraModelTakePhyWrites(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    // Empties the list, so the next call gives only what was written in between.
    return std::exchange(PhyOf(entry.Function).Part.Writes, {});
}

void DovraModelSetPhyState(MACHINE_DEVICE* device, DOVRA_MODEL_PHY_STATE state) {
    const ENTRY entry(device);
    // Keeps the registers and the link's timer, unlike SetPhyPower.
    PhyOf(entry.Function).State = state;
}

void DovraModelSetCopperPartner(MACHINE_DEVICE* device, DOVRA_MODEL_COPPER_PARTNER partner) {
    const ENTRY entry(device);
    // Counts from the next look at the link. LinkAt does not move, so a partner that appears after
    // the waiting time gives a link at once.
    PhyOf(entry.Function).Partner = partner;
}

void DovraModelSetCable(MACHINE_DEVICE* device, const DOVRA_MODEL_CABLE& cable) {
    const ENTRY entry(device);
    PhyOf(entry.Function).Tester.Cable = cable;
}
