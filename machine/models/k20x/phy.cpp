// The PHY behind the MDI register, and the latch for a change of its link.
#include <bit>

#include "machine/models/k20x/topics.h"

namespace k20x_model {
namespace {

// Carries MDI commands to a simulated PHY and answers for it. WriteMdi hands each command to the
// MDIO part, which calls back ReadPhy and WritePhy; these work out link, speed and cable readings
// from the stored registers and the PHY state, and leave the rest to the common load and store.
// Plugging or pulling the cable changes that state and latches an event for the driver.
constexpr uint32_t MDI = 0x10;
constexpr uint32_t MDI_READY = Bit(28);
constexpr BITS MDI_OPCODE = {27, 26};
constexpr BITS MDI_PHY = {25, 21};
constexpr BITS MDI_REGISTER = {20, 16};
constexpr BITS MDI_DATA = {15, 0};

constexpr uint32_t EVENTS = 0x18;
constexpr uint32_t LINK_CHANGED = Bit(31);

constexpr uint32_t PHY_CONTROL = 0;
constexpr uint16_t RESET_AND_RESTART = 0x8200;
constexpr uint32_t RESET = Bit(15);
constexpr uint32_t LOOPED = Bit(14);
constexpr uint32_t FORCED_100 = Bit(13);
constexpr uint32_t NEGOTIATES = Bit(12);
constexpr uint32_t FORCED_FULL = Bit(8);
constexpr uint32_t PHY_STATUS = 1;
// The fixed part of the status; ReadPhy adds link and negotiation at each read.
constexpr uint32_t ABILITIES = 0x7809;
constexpr uint32_t NEGOTIATED = Bit(5);
constexpr uint32_t LINK = Bit(2);
constexpr uint32_t ID_HIGH = 2;
constexpr uint32_t ID_LOW = 3;
constexpr uint32_t ADVERTISEMENT = 4;
constexpr BITS SPEEDS = {8, 5};
constexpr uint32_t PARTNER = 5;
constexpr uint32_t ACKNOWLEDGES_EVERYTHING = 0x45E1;
constexpr uint32_t RESULT = 16;
constexpr uint32_t INTEGRATED_STATE = 17;
constexpr BITS INTEGRATED_SPEED = {14, 13};
constexpr uint32_t INTEGRATED_LINK = Bit(10);
constexpr uint32_t CROSSOVER = 28;
constexpr BITS CROSSED = {6, 6};
constexpr uint32_t TESTER = 29;
constexpr uint16_t TESTER_START = 0xA000;

constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = PHY_CONTROL, .SelfClearing = RESET_AND_RESTART},
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
};

struct PHY {
    MACHINE_MDIO_PHY Part;
    bool Plugged = true;
    bool Integrated = false;  // it tells its speed in another register
    std::vector<uint16_t> CableReadings[2];
};

PHY& PhyOf(FUNCTION& function) { return function.State.Of<PHY>(); }

// 0 to 3: 10 Mb/s half and full duplex, 100 Mb/s half and full duplex.
uint32_t SpeedOf(MACHINE_MDIO_PHY& part) {
    const uint32_t control = part.Registers[PHY_CONTROL];
    // The highest advertised ability wins, as the partner offers all four. Of 0x01E1 the field is
    // 0b1111, shifted 0b111, which is 3 bits wide: 100 Mb/s full duplex. With the lowest ability
    // alone the shift leaves 0, for 10 Mb/s half duplex.
    if (control & NEGOTIATES) return std::bit_width(SPEEDS.Of(part.Registers[ADVERTISEMENT]) >> 1);
    return (control & FORCED_100 ? 2 : 0) + (control & FORCED_FULL ? 1 : 0);
}

uint16_t ReadPhy(MACHINE_MDIO_PHY* part, uint32_t place) {
    const PHY& phy = *static_cast<PHY*>(part->Owner);
    const uint32_t control = part->Registers[PHY_CONTROL];
    // A looped PHY has link even without a cable, but negotiation needs the cable.
    const bool link = phy.Plugged || (control & LOOPED);
    if (place == PHY_STATUS)
        return ABILITIES | (link ? LINK : 0) |
               (phy.Plugged && (control & NEGOTIATES) ? NEGOTIATED : 0);
    if (place == PARTNER) return phy.Plugged ? ACKNOWLEDGES_EVERYTHING : 0;
    // Either kind of PHY answers with its speed in one register only; the other one falls through
    // to the plain load below.
    if (place == RESULT && !phy.Integrated) return SpeedOf(*part);
    if (place == INTEGRATED_STATE && phy.Integrated)
        return INTEGRATED_SPEED.With(SpeedOf(*part)) | (link ? INTEGRATED_LINK : 0);
    return MachinePhyLoad(part, place);
}

// The cable tester works at a forced 100 Mb/s only.
void WritePhy(MACHINE_MDIO_PHY* part, uint32_t place, uint16_t value) {
    PHY& phy = *static_cast<PHY*>(part->Owner);
    // The crossover bit, as set by an earlier write, selects the pair under test.
    auto& readings = phy.CableReadings[CROSSED.Of(part->Registers[CROSSOVER])];
    // Negotiation must be off as well as 100 Mb/s set, hence the mask of both bits.
    const bool forced = (part->Registers[PHY_CONTROL] & (NEGOTIATES | FORCED_100)) == FORCED_100;
    if (place == TESTER && value == TESTER_START && forced && !readings.empty()) {
        // The reading goes into the low bits beside the start bits: 0xA000 with a reading of
        // 0x0214 is stored as 0xA214. The test is thus over at once, and the last reading is never
        // removed, so it repeats.
        value |= readings.front();
        if (readings.size() > 1) readings.erase(readings.begin());
    }
    MachinePhyStore(part, place, value);
    // Must follow the store, which would overwrite the bit: a reset turns negotiation back on.
    if (place == PHY_CONTROL && (value & RESET)) part->Registers[PHY_CONTROL] |= NEGOTIATES;
}

void WriteMdi(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint16_t read = MachineMdioTransfer(
        &PhyOf(function).Part, {MACHINE_MDIO_CLAUSE_22, MDI_OPCODE.Of(value), MDI_PHY.Of(value),
                                MDI_REGISTER.Of(value), static_cast<uint16_t>(value)});
    // Only a read replaces the data bits; after a write the register shows the data that was sent.
    if (MDI_OPCODE.Of(value) == MACHINE_MDIO_READ_22) value = (value & ~MDI_DATA.Mask()) | read;
    // The transfer is already over, so the first poll finds the register ready.
    Cell(function, offset) = value | MDI_READY;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = MDI, .Write = WriteMdi},
    {.Offset = EVENTS, .ClearOnOne = LINK_CHANGED},
};

bool Create(FUNCTION& function) {
    const MACHINE_IDENTITY& identity = function.Device->Identity;
    const uint32_t id = MachineNumberSetting(function.Device, "phy", 0x0015'4000, UINT32_MAX);
    PHY& phy = PhyOf(function);
    // These two identifiers make the part report its speed in register 17 rather than 16.
    phy.Integrated = id == 0x0015'4061 || id == 0x004D'D061;
    // The fiber board has its PHY at address 0, others at 1. The callbacks find the cable state
    // through Owner, so the PHY object must stay where it is.
    phy.Part = {
        .Address = identity.SubsystemVendorId == 0x0E11 && identity.SubsystemId == 0xB0E1 ? 0u : 1u,
        .Clause22 = true,
        .Registers = {{PHY_CONTROL, NEGOTIATES},
                      {ID_HIGH, id >> 16},
                      {ID_LOW, id},
                      {ADVERTISEMENT, 0x01E1}},
        .Rules = kRules,
        .Owner = &phy,
        .Read = ReadPhy,
        .Write = WritePhy,
    };
    return true;
}

}  // namespace

constinit const TOPIC kPhyTopic = {.Registers = kRegisters, .Create = Create};

bool IsPlugged(FUNCTION& function) { return PhyOf(function).Plugged; }
bool IsPhyLooped(FUNCTION& function) {
    return PhyOf(function).Part.Registers[PHY_CONTROL] & LOOPED;
}

}  // namespace k20x_model

using namespace k20x_model;

MACHINE_MDIO_PHY& K20xModelPhy(MACHINE_DEVICE* device) {
    return PhyOf(ENTRY(device).Function).Part;
}

std::vector<uint16_t>& K20xModelCableReadings(MACHINE_DEVICE* device, uint32_t pair) {
    return PhyOf(ENTRY(device).Function).CableReadings[pair];
}

void K20xModelPlugCable(MACHINE_DEVICE* device, bool plugged) {
    const ENTRY entry(device);
    // Compared before the state changes, so that plugging in a plugged cable latches nothing. The
    // event stays until the driver writes a one to it.
    if (IsPlugged(entry.Function) != plugged) Cell(entry.Function, EVENTS) |= LINK_CHANGED;
    PhyOf(entry.Function).Plugged = plugged;
}
