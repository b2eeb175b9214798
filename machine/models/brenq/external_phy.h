// The external PHYs, as the MDIO master and the other topics of the model see them.
#pragma once
#include "machine/models/brenq/controller.h"
#include "machine/models/brenq/phy_model.h"

namespace brenq_model {

// Whether the PHY sends the port's frames back to it: the PCS or PMA loopback of the Qlx PHY, the
// internal or external one of a copper PHY.
bool IsPhyLoopedBack(FUNCTION& function);

// A piece of work that takes time. Unlike a timer it is not the controller's, whose resets
// therefore leave it alone.
struct JOB {
    uint64_t Due = NEVER;

    bool Busy() const { return Due != NEVER; }
    void Start(uint64_t microseconds) { Due = MachineTime() + microseconds; }
    // True once, when its time has come.
    bool Ends() {
        if (!Busy() || MachineTime() < Due) return false;
        Due = NEVER;
        return true;
    }
};

// A PHY's register: its device and its number.
constexpr uint32_t At(uint32_t device, uint32_t reg) { return MachinePhyPlace(device, reg); }

enum class PHY_KIND { NONE, COPPER, COPPER_WITH_CLAUSE_22, QLX };

struct PHY {
    PHY_KIND Kind = PHY_KIND::NONE;
    MACHINE_MDIO_PHY Mdio;
    STATES State;
};

PHY& PhyOf(FUNCTION& function);

// The cable tester of a copper PHY: before every read, and with every write. Owner is the PHY.
void AdvanceCableTester(MACHINE_MDIO_PHY* mdio);
void ShowWriteToCableTester(MACHINE_MDIO_PHY* mdio, uint32_t place, uint16_t value);

// The Qlx PHY. It catches up with the clock before every access.
void ResetQlx(PHY& phy, bool by_pin);
uint16_t ReadQlx(MACHINE_MDIO_PHY* mdio, uint32_t place);  // Owner is the PHY
void WriteQlx(MACHINE_MDIO_PHY* mdio, uint32_t place, uint16_t value);
uint32_t ReadSbus(PHY& phy, uint32_t receiver, uint32_t reg);
void WriteSbus(PHY& phy, uint32_t receiver, uint32_t reg, uint32_t value);

// Counts a collision if the firmware may be using the buses too.
void NoteI2cTransfer(FUNCTION& function);
bool AreI2cPinsDrivenBySoftware(FUNCTION& function, uint32_t bus);

}  // namespace brenq_model
