/*
 * Answers MDIO frames from a PHY's map of registers. MachineMdioTransfer turns away frames for
 * others, finds the register's place and goes through Read or Write to the PHY's own handler or,
 * without one, to MachinePhyLoad or MachinePhyStore, which apply the rules. Clause 45 needs two
 * frames: one leaves the register number in Pointers, and a later read or write of that device
 * uses it.
 */
#include "machine/parts/mdio_phy.h"

#include <algorithm>

namespace {

constexpr size_t kWritesKept = 4096;

MACHINE_PHY_RULE RuleOf(const MACHINE_MDIO_PHY* phy, uint32_t place) {
    const auto rule = std::ranges::find(phy->Rules, place, &MACHINE_PHY_RULE::Place);
    return rule == phy->Rules.end() ? MACHINE_PHY_RULE{} : *rule;
}

uint32_t PlaceOf(MACHINE_MDIO_PHY* phy, const MACHINE_MDIO_FRAME& frame) {
    if (frame.Start == MACHINE_MDIO_CLAUSE_45) {
        // The pointer does not move on, so repeated frames reach the same register. Target indexes
        // 32 pointers and must be below 32.
        return MachinePhyPlace(frame.Target, phy->Pointers[frame.Target]);
    }
    if (phy->Locate) return phy->Locate(phy, frame.Target);
    return MachinePhyPlace(phy->Clause22Device, frame.Target);
}

uint16_t Read(MACHINE_MDIO_PHY* phy, uint32_t place) {
    // The load runs even if all bits are forced, so its side effects, such as clearing on read,
    // still happen.
    const uint16_t value = (phy->Read ? phy->Read : MachinePhyLoad)(phy, place);
    const auto forced = phy->Forced.find(place);
    if (forced == phy->Forced.end()) return value;
    // Only the answer changes, not the register: 0x1234 with mask 0x00FF and bits 0x000F reads as
    // 0x120F.
    return (value & ~forced->second.Mask) | (forced->second.Bits & forced->second.Mask);
}

void Write(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    // A full log stops growing, but the write below still takes place.
    if (phy->Writes.size() < kWritesKept)
        phy->Writes.push_back({place >> 16, place & 0xFFFF, value});
    (phy->Write ? phy->Write : MachinePhyStore)(phy, place, value);
}

}  // namespace

bool MachineMdioIsFor(const MACHINE_MDIO_PHY* phy, const MACHINE_MDIO_FRAME& frame) {
    return frame.Phy == phy->Address && ((frame.Start == MACHINE_MDIO_CLAUSE_22 && phy->Clause22) ||
                                         (frame.Start == MACHINE_MDIO_CLAUSE_45 && phy->Clause45));
}

uint16_t MachineMdioTransfer(MACHINE_MDIO_PHY* phy, const MACHINE_MDIO_FRAME& frame) {
    if (!MachineMdioIsFor(phy, frame)) return MACHINE_MDIO_NOBODY_ANSWERS;
    const bool clause_45 = frame.Start == MACHINE_MDIO_CLAUSE_45;
    if (frame.Operation == (clause_45 ? MACHINE_MDIO_READ_45 : MACHINE_MDIO_READ_22)) {
        return Read(phy, PlaceOf(phy, frame));
    }
    if (frame.Operation == MACHINE_MDIO_WRITE) Write(phy, PlaceOf(phy, frame), frame.Data);
    if (frame.Operation == MACHINE_MDIO_SET_ADDRESS && clause_45) {
        phy->Pointers[frame.Target] = frame.Data;
    }
    return MACHINE_MDIO_NOBODY_ANSWERS;
}

uint16_t MachinePhyLoad(MACHINE_MDIO_PHY* phy, uint32_t place) {
    uint16_t& stored = phy->Registers[place];
    const uint16_t value = stored;
    stored &= ~RuleOf(phy, place).ClearOnRead;
    return value;
}

void MachinePhyStore(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) {
    const MACHINE_PHY_RULE rule = RuleOf(phy, place);
    uint16_t& stored = phy->Registers[place];
    // Read-only bits keep their stored value, self-clearing ones are stored as 0, and the rest
    // come from the frame.
    stored = (stored & rule.ReadOnly) | (value & ~rule.ReadOnly & ~rule.SelfClearing);
}
