// The 10GBASE-T PHYs. They negotiate when they are reset, restarted or powered up, in no time.
#include <utility>

#include "machine/models/lorvex/board.h"
#include "machine/parts/wire.h"

namespace lorvex_model {
namespace {

// Plays a copper PHY behind MDIO: a map of registers with hooks for reads and writes, and a COPPER
// state that holds the negotiated speed. Create enters the hooks; a reset at power-on then fills
// in the identity and calls ResetPhy, which restores the advertisements and ends in Negotiate.
// ReadPhy works the status registers out from the speed found, and Link tells it to the MAC. A
// changed advertisement takes effect at the next negotiation, which WritePhy starts on a reset, a
// restart or a change of power, and LorvexModelSetFarEnd on a new far end.
constexpr uint32_t ID_TNX = 0x00A1'9410;
// Left out of the comparison with ID_TNX, so that an identifier such as 0x00A19413 still counts as
// one.
constexpr uint32_t ID_REVISION = 0xF;

constexpr uint32_t ID_HIGH = MachinePhyPlace(1, 2);
constexpr uint32_t ID_LOW = MachinePhyPlace(1, 3);
constexpr uint32_t SPEED_ABILITY = MachinePhyPlace(1, 4);
constexpr uint32_t EXTENDED_ABILITY = MachinePhyPlace(1, 11);
constexpr uint32_t PMA_PROVISIONING = MachinePhyPlace(1, 0xE400);
constexpr uint16_t EXTERNAL_LOOPBACK = Bit(15);  // without it a PHY does not link with itself
constexpr uint32_t XS_CONTROL = MachinePhyPlace(4, 0);
constexpr uint16_t XS_RESET = Bit(15);
constexpr uint32_t AUTONEG_CONTROL = MachinePhyPlace(7, 0);
constexpr uint16_t AUTONEG_ENABLE = Bit(12);
constexpr uint16_t AUTONEG_RESTART = Bit(9);
constexpr uint32_t AUTONEG_STATUS = MachinePhyPlace(7, 1);
constexpr uint16_t AUTONEG_COMPLETE = Bit(5);
constexpr uint16_t AUTONEG_LINK = Bit(2);
constexpr uint32_t BASE_PAGE = MachinePhyPlace(7, 0x10);
constexpr uint32_t PARTNER_BASE_PAGE = MachinePhyPlace(7, 0x13);
constexpr BITS PAGE_PAUSE = {11, 10};
constexpr uint16_t PAGE_SELECTOR = Bit(0);
constexpr uint32_t TNX_NEXT_PAGE = MachinePhyPlace(7, 0x17);
constexpr uint32_t CONTROL_10G = MachinePhyPlace(7, 0x20);
constexpr uint32_t PROVISIONING = MachinePhyPlace(7, 0xC400);
constexpr uint32_t NEGOTIATED_SPEED = MachinePhyPlace(7, 0xC800);
constexpr uint32_t CONNECTION = MachinePhyPlace(7, 0xC810);
constexpr BITS CONNECTION_STATE = {13, 9};
constexpr uint32_t STATE_NEGOTIATING = 2;
constexpr uint32_t STATE_CONNECTED = 4;
constexpr uint32_t PARTNER_SPEEDS = MachinePhyPlace(7, 0xE820);
constexpr uint16_t PARTNER_1G = Bit(15);
constexpr uint32_t VENDOR_CONTROL = MachinePhyPlace(30, 0);
constexpr uint16_t POWER_DOWN = Bit(11);
constexpr uint32_t TNX_STATUS = MachinePhyPlace(30, 1);
constexpr uint16_t TNX_1G = Bit(4);
constexpr uint16_t TNX_LINK = Bit(3);
constexpr uint32_t TNX_FIRMWARE_VERSION = MachinePhyPlace(30, 0xB);
constexpr uint32_t FIRMWARE_VERSION = MachinePhyPlace(30, 0x20);

constexpr uint16_t kFirmwareVersion = 0x0402;

struct SPEED {
    uint32_t Megabits;
    uint32_t Place;  // of the bit that advertises it
    uint16_t Mask;
    uint16_t Code;  // in NEGOTIATED_SPEED
};

// From the fastest down.
constexpr SPEED kSpeeds[] = {
    {10'000, CONTROL_10G, Bit(12), 7}, {5'000, PROVISIONING, Bit(11), 11},
    {2'500, PROVISIONING, Bit(10), 9}, {1'000, PROVISIONING, Bit(15), 5},
    {100, BASE_PAGE, Bit(8), 3},
};
// 1 Gb/s stands in another register here than in kSpeeds. The order matters in both tables, since
// Negotiate takes the first match.
constexpr SPEED kTnxSpeeds[] = {
    {10'000, CONTROL_10G, Bit(12), 7},
    {1'000, TNX_NEXT_PAGE, Bit(14), 5},
    {100, BASE_PAGE, Bit(8), 3},
};

// A self-clearing bit does not stay in its register, so WritePhy has to look for it in the value
// written.
constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
    {.Place = SPEED_ABILITY, .ReadOnly = 0xFFFF},
    {.Place = EXTENDED_ABILITY, .ReadOnly = 0xFFFF},
    {.Place = MachinePhyPlace(3, 0xE810), .ReadOnly = 0xFFFF, .ClearOnRead = 0xFFFF},  // counters
    {.Place = MachinePhyPlace(3, 0xE811), .ReadOnly = 0xFFFF, .ClearOnRead = 0xFFFF},
    {.Place = MachinePhyPlace(3, 0xE820), .ReadOnly = 0xFFFF, .ClearOnRead = 0xFFFF},
    {.Place = MachinePhyPlace(3, 0xE821), .ReadOnly = 0xFFFF, .ClearOnRead = 0xFFFF},
    {.Place = XS_CONTROL, .SelfClearing = XS_RESET},
    {.Place = AUTONEG_CONTROL, .SelfClearing = AUTONEG_RESTART},
};

// Speed points into kSpeeds or kTnxSpeeds, which are constants, so the pointer does not go stale.
struct COPPER {
    uint32_t Id = 0;               // 0: the port has no such PHY
    const SPEED* Speed = nullptr;  // null: no link
    bool LinkWasLost = false;      // since the status was last read
};

// The first row that fits is taken, so a row for one device has to stand before its type's row
// with 0. Behind that row, device 0x7087 would get ID_TNX.
constexpr struct {
    uint32_t Type;
    uint16_t Device;  // 0: any other
    uint32_t Id;
} kUsualPhys[] = {
    // clang-format off
    {V128, 0, ID_TNX},
    {V129, 0x7087, 0x03A1'B420},
    {V129, 0, ID_TNX},
    {V344, 0, 0x0151'5900},
    {V345, 0, 0x0151'5910},
    {V345X, 0, 0x0151'5940},
    {V345A, 0x15C8, 0x0151'5950},
    // clang-format on
};

uint32_t UsualIdentifier(const FUNCTION& function) {
    if (MediaOf(function) != MEDIA::COPPER) return 0;
    for (const auto& row : kUsualPhys) {
        const bool fits = row.Device == 0 || row.Device == DeviceIdOf(function);
        if (row.Type == TypeOf(function) && fits) return row.Id;
    }
    // Reached, for example, by a copper V345A other than device 0x15C8. Create then leaves the
    // port alone.
    return 0;
}

bool IsTnx(FUNCTION& function) { return (function.State.Of<COPPER>().Id & ~ID_REVISION) == ID_TNX; }

// Null: this board's PHY has none of its own.
MACHINE_PHY_FLASH* FlashOf(FUNCTION& function) {
    const bool fitted = DeviceIdOf(function) == 0x15AD || DeviceIdOf(function) == 0x15C8;
    return fitted ? &function.State.Of<MACHINE_PHY_FLASH>() : nullptr;
}

std::span<const SPEED> SpeedsOf(FUNCTION& function) {
    if (IsTnx(function)) return kTnxSpeeds;
    return kSpeeds;
}

// Keeps the first speed that is advertised here and is among the far end's. With the defaults of
// ResetPhy, kSpeeds and a far end of 1'000 and 100, 10'000 fails at the far end, 5'000 and 2'500
// are not advertised, and 1'000 is taken.
void Negotiate(FUNCTION& function) {
    COPPER& copper = function.State.Of<COPPER>();
    auto& registers = PhyOf(function).Registers;
    // Cleared first, so that power-down and a search without a match both leave the port without a
    // link.
    copper.Speed = nullptr;
    // Set even if the same speed is found again, so that the next status read with a link tells of
    // the interruption.
    copper.LinkWasLost = true;
    if (registers[VENDOR_CONTROL] & POWER_DOWN) return;
    for (const SPEED& speed : SpeedsOf(function)) {
        if ((registers[speed.Place] & speed.Mask) &&
            FarEndOf(function).Speeds.contains(speed.Megabits)) {
            copper.Speed = &speed;
            return;
        }
    }
}

void ResetPhy(FUNCTION& function) {
    auto& registers = PhyOf(function).Registers;
    // The clearing has to end before BASE_PAGE gets its selector, since the 100 Mb/s row points to
    // that register too. The loop below then just adds bits, and BASE_PAGE ends as 0x0101.
    for (const SPEED& speed : SpeedsOf(function)) registers[speed.Place] = 0;
    registers[BASE_PAGE] = PAGE_SELECTOR;
    for (const SPEED& speed : SpeedsOf(function)) {
        // A link at 2.5 or 5 Gb/s needs the driver to set the bit in PROVISIONING and a
        // negotiation after that.
        const bool intermediate = speed.Megabits == 2'500 || speed.Megabits == 5'000;
        if (!intermediate) registers[speed.Place] |= speed.Mask;
    }
    registers[AUTONEG_CONTROL] = AUTONEG_ENABLE;
    registers[VENDOR_CONTROL] = 0;
    Negotiate(function);
}

// Places in the switch are worked out at each read, and what is stored under them does not show.
// The others go on to the load at the end.
uint16_t ReadPhy(MACHINE_MDIO_PHY* phy, uint32_t place) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    COPPER& copper = function.State.Of<COPPER>();
    const LORVEX_MODEL_FAR_END& far_end = FarEndOf(function);
    const SPEED* speed = copper.Speed;
    // Stands ahead of the switch, whose cases return early, so that no read skips it.
    FinishCableTester(function, IsTnx(function));
    switch (place) {
        case AUTONEG_STATUS:
            if (!speed) return 0;
            // The link bit is held back once after a negotiation: the first read gives 0x0020, the
            // second 0x0024. Without a link the flag is kept, as the line above has returned.
            return AUTONEG_COMPLETE | (std::exchange(copper.LinkWasLost, false) ? 0 : AUTONEG_LINK);
        case PARTNER_BASE_PAGE:
            if (!speed) return 0;
            return PAGE_SELECTOR |
                   PAGE_PAUSE.With(far_end.AsymmetricPause << 1 | far_end.SymmetricPause);
        case NEGOTIATED_SPEED:
            return speed ? speed->Code : 0;
        case CONNECTION: {
            const bool plugged = MachinePeer(function.Device) == function.Device;
            const bool external = phy->Registers[PMA_PROVISIONING] & EXTERNAL_LOOPBACK;
            // A port plugged into itself counts as connected just when EXTERNAL_LOOPBACK is set,
            // even if a speed was found. With that bit set, a link to another device does not
            // count.
            const bool connected = external ? plugged : speed && !plugged;
            return CONNECTION_STATE.With(connected ? STATE_CONNECTED : STATE_NEGOTIATING);
        }
        case PARTNER_SPEEDS:
            return speed && far_end.Speeds.contains(1'000) ? PARTNER_1G : 0;
        case TNX_STATUS:
            if (!speed || !IsTnx(function)) return 0;
            return TNX_LINK | (speed->Megabits == 1'000 ? TNX_1G : 0);
    }
    MACHINE_PHY_FLASH* flash = FlashOf(function);
    return flash ? MachinePhyFlashLoad(flash, phy, place) : MachinePhyLoad(phy, place);
}

void WritePhy(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    // Has to be taken before the store below replaces the old value.
    const uint16_t changed = phy->Registers[place] ^ value;
    if (MACHINE_PHY_FLASH* flash = FlashOf(function)) {
        MachinePhyFlashStore(flash, phy, place, value);
    } else {
        MachinePhyStore(phy, place, value);
    }
    StartCableTester(function, IsTnx(function), place, value);
    // Discards the advertisements that the driver has written and negotiates with the defaults.
    if (place == XS_CONTROL && (value & XS_RESET)) ResetPhy(function);
    if (place == AUTONEG_CONTROL && (value & AUTONEG_RESTART)) Negotiate(function);
    // Setting the bit drops the link, clearing it negotiates again. Writing the same state once
    // more leaves the link and LinkWasLost as they are.
    if (place == VENDOR_CONTROL && (changed & POWER_DOWN)) Negotiate(function);
}

uint32_t Link(FUNCTION& function) {
    const SPEED* speed = function.State.Of<COPPER>().Speed;
    return speed ? speed->Megabits : 0;
}

// On other boards than those of UsualIdentifier, phy= is for the topic that has their PHY.
bool Create(FUNCTION& function) {
    const uint32_t usual = UsualIdentifier(function);
    if (usual == 0) return true;
    PortOf(function).Link = Link;
    // With 0, Clause45 is off and neither Reset nor LorvexModelSetFarEnd negotiates, so that Link
    // has no speed to tell.
    function.State.Of<COPPER>().Id = PhyIdentifier(function, usual);
    MACHINE_MDIO_PHY& phy = PhyOf(function);
    phy.Clause45 = function.State.Of<COPPER>().Id != 0;
    phy.Rules = kRules;
    phy.Read = ReadPhy;
    phy.Write = WritePhy;
    return true;
}

// A reset of the MAC does not reach the PHY.
void Reset(FUNCTION& function, RESET kind) {
    const uint32_t id = function.State.Of<COPPER>().Id;
    if (kind != RESET::POWER || id == 0) return;
    // Replaces the whole map, so earlier settings are gone. The identifier is split over two
    // registers: ID_TNX gives 0x00A1 and 0x9410. ResetPhy has to follow, as it adds the
    // advertisements to this map.
    PhyOf(function).Registers = {
        {ID_HIGH, id >> 16},
        {ID_LOW, id & 0xFFFF},
        {SPEED_ABILITY, Bit(5) | Bit(4) | Bit(0)},     // 100 Mb/s, 1 and 10 Gb/s
        {EXTENDED_ABILITY, Bit(7) | Bit(5) | Bit(2)},  // the same on twisted pairs
        {IsTnx(function) ? TNX_FIRMWARE_VERSION : FIRMWARE_VERSION, kFirmwareVersion},
    };
    if (MACHINE_PHY_FLASH* flash = FlashOf(function)) MachinePhyFlashPowerOn(flash);
    ResetPhy(function);
}

}  // namespace

// A const at namespace scope has internal linkage by default; extern lets other files link to it.
extern const TOPIC kCopperPhyTopic = {.Create = Create, .Reset = Reset};

}  // namespace lorvex_model

using namespace lorvex_model;

// On a board for which FlashOf answers null, this flash takes no part in the reads, writes and
// resets above.
MACHINE_PHY_FLASH& LorvexModelPhyFlash(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<MACHINE_PHY_FLASH>();
}

void LorvexModelSetFarEnd(MACHINE_DEVICE* device, const LORVEX_MODEL_FAR_END& far_end) {
    const ENTRY entry(device);
    FarEndOf(entry.Function) = far_end;
    // Negotiate reads the far end, so that has to be stored first. Even an unchanged one sets
    // LinkWasLost, and a PHY that is powered down stays without a link.
    if (entry.Function.State.Of<COPPER>().Id != 0) Negotiate(entry.Function);
}
