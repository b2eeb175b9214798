// The M88 of the V345A's 1 Gb/s copper boards: clause 22, with pages in place of devices.
// It takes its advertisement over at a reset or restart, and negotiates in no time.
#include "machine/models/lorvex/embedded.h"

namespace lorvex_model {
namespace {

// Models the copper PHY behind device IDs 0x7207 and 0x7208, from its registers up to the speed
// the port reports as its link. Create hooks Locate, ReadPhy and WritePhy into the function's PHY
// and Link into its port, and a power-on reset then loads the registers. The speeds in Offered are
// a snapshot of the advertisement registers, which Link compares with the far end's speeds. A
// changed advertisement therefore has no effect on the link until the snapshot is taken again.
constexpr uint32_t PAGE = 22;  // the same on all pages; kept on page 0
constexpr uint32_t CONTROL_REGISTER = 0;
constexpr uint32_t COPPER_CONTROL = MachinePhyPlace(0, CONTROL_REGISTER);
constexpr uint16_t SOFT_RESET = Bit(15);
constexpr uint16_t NEGOTIATES = Bit(12);
constexpr uint16_t POWER_DOWN = Bit(11);
constexpr uint16_t RESTART = Bit(9);
constexpr uint32_t STATUS = MachinePhyPlace(0, 1);
constexpr uint16_t STATUS_NEGOTIATED_LINK = Bit(5) | Bit(2);
constexpr uint32_t ID_HIGH = MachinePhyPlace(0, 2);
constexpr uint32_t ID_LOW = MachinePhyPlace(0, 3);
constexpr uint32_t ADVERTISEMENT = MachinePhyPlace(0, 4);
constexpr uint32_t PARTNER = MachinePhyPlace(0, 5);
constexpr BITS PAUSE = {11, 10};
constexpr uint16_t SELECTOR = Bit(0);
constexpr uint32_t GIGABIT_CONTROL = MachinePhyPlace(0, 9);
constexpr uint32_t SGMII_CONTROL = MachinePhyPlace(1, CONTROL_REGISTER);
constexpr uint32_t MODE = MachinePhyPlace(18, 20);

// Fastest first, and the order matters: Offered keeps it, and Link returns the first speed that
// the far end has too.
constexpr struct {
    uint32_t Megabits;
    uint32_t Place;
    uint16_t Mask;
} kSpeeds[] = {
    {1'000, GIGABIT_CONTROL, Bit(9)},
    {100, ADVERTISEMENT, Bit(8)},
    {10, ADVERTISEMENT, Bit(6)},
};

constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = COPPER_CONTROL, .SelfClearing = SOFT_RESET | RESTART},
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
    {.Place = SGMII_CONTROL, .SelfClearing = SOFT_RESET | RESTART},
    {.Place = MODE, .SelfClearing = SOFT_RESET},
};

struct M88 {
    uint32_t Id = 0;  // 0: the port has none
    std::vector<uint32_t> Offered;
};

void TakeAdvertisementOver(FUNCTION& function) {
    std::vector<uint32_t>& offered = function.State.Of<M88>().Offered;
    offered.clear();
    // With the power-on values 0x0300 and 0x01E1 the three masks all match, so Offered becomes
    // 1000, 100, 10.
    for (const auto& speed : kSpeeds) {
        if (PhyOf(function).Registers[speed.Place] & speed.Mask) offered.push_back(speed.Megabits);
    }
}

uint32_t Link(FUNCTION& function) {
    // One comparison checks both bits: negotiation must be on and power-down off. The power-on
    // value 0x1140 passes; 0x1940 has bit 11 set as well and gives no link.
    if ((PhyOf(function).Registers[COPPER_CONTROL] & (NEGOTIATES | POWER_DOWN)) != NEGOTIATES) {
        return 0;
    }
    for (const uint32_t speed : function.State.Of<M88>().Offered) {
        if (FarEndOf(function).Speeds.contains(speed)) return speed;
    }
    return 0;
}

uint32_t Locate(MACHINE_MDIO_PHY* phy, uint32_t reg) {
    // The page register must be reachable from whichever page is selected, or a driver could not
    // leave it. With 18 in it, register 20 leads to MODE.
    return reg == PAGE ? PAGE : MachinePhyPlace(phy->Registers[PAGE], reg);
}

uint16_t ReadPhy(MACHINE_MDIO_PHY* phy, uint32_t place) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    if (!HoldsToken(function)) return MACHINE_MDIO_NOBODY_ANSWERS;
    if (place != STATUS && place != PARTNER) return MachinePhyLoad(phy, place);
    // Without a link both computed registers read 0, so neither a partner nor a finished
    // negotiation is shown.
    if (Link(function) == 0) return 0;
    if (place == STATUS) return STATUS_NEGOTIATED_LINK;
    const LORVEX_MODEL_FAR_END& far_end = FarEndOf(function);
    // The asymmetric bit lands in bit 11 and the symmetric one in bit 10; a far end with both
    // reads as 0x0C01.
    return SELECTOR | PAUSE.With(far_end.AsymmetricPause << 1 | far_end.SymmetricPause);
}

void WritePhy(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    FUNCTION& function = *static_cast<FUNCTION*>(phy->Owner);
    if (!HoldsToken(function)) return;
    MachinePhyStore(phy, place, value);
    // Tests the written value and not the register, because both bits clear themselves there.
    if (place == COPPER_CONTROL && (value & (SOFT_RESET | RESTART)))
        TakeAdvertisementOver(function);
}

bool Create(FUNCTION& function) {
    const uint16_t device_id = DeviceIdOf(function);
    if (device_id != 0x7207 && device_id != 0x7208) return true;
    PortOf(function).Link = Link;
    function.State.Of<M88>().Id =
        PhyIdentifier(function, device_id == 0x7207 ? 0x0141'0DD0 : 0x0141'0EA0);
    MACHINE_MDIO_PHY& phy = PhyOf(function);
    // An identifier of 0 keeps the PHY silent on clause 22, and Reset then loads no registers
    // either.
    phy.Clause22 = function.State.Of<M88>().Id != 0;
    phy.Rules = kRules;
    phy.Locate = Locate;
    phy.Read = ReadPhy;
    phy.Write = WritePhy;
    return true;
}

// A reset of the MAC does not reach the PHY.
void Reset(FUNCTION& function, RESET kind) {
    const uint32_t id = function.State.Of<M88>().Id;
    if (kind != RESET::POWER || id == 0) return;
    // Replaces the whole map, so the page register and whatever else was written are dropped too.
    // The snapshot below has to come after it, as it reads these values.
    PhyOf(function).Registers = {
        {COPPER_CONTROL, 0x1140}, {ID_HIGH, id >> 16},       {ID_LOW, id & 0xFFFF},
        {ADVERTISEMENT, 0x01E1},  {GIGABIT_CONTROL, 0x0300},
    };
    TakeAdvertisementOver(function);
}

}  // namespace

extern const TOPIC kM88PhyTopic = {.Create = Create, .Reset = Reset};

}  // namespace lorvex_model
