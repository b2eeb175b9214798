// A PHY behind MDIO, in clause 22, clause 45 or both: its registers and the frames that reach them.
// The master is the model's, with its registers or pins and the time that a frame takes. The part
// takes no lock: call it under the lock of the model that owns it.
#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <unordered_map>
#include <vector>

constexpr uint16_t MACHINE_MDIO_NOBODY_ANSWERS = 0xFFFF;

// Where a register is kept: its device (or its page) and its number.
constexpr uint32_t MachinePhyPlace(uint32_t device, uint32_t reg) { return device << 16 | reg; }

struct MACHINE_PHY_RULE {
    uint32_t Place = 0;
    uint16_t ReadOnly = 0;
    uint16_t SelfClearing = 0;  // at once
    uint16_t ClearOnRead = 0;
};

struct MACHINE_PHY_FORCED_BITS {
    uint16_t Mask;
    uint16_t Bits;
};

struct MACHINE_PHY_WRITE {
    uint32_t Device;
    uint32_t Register;
    uint16_t Value;
    bool operator==(const MACHINE_PHY_WRITE&) const = default;
};

// Fill in Address, the clauses (with neither it is absent) and the Registers that do not start as
// 0.
struct MACHINE_MDIO_PHY {
    uint32_t Address = 0;
    bool Clause22 = false;
    bool Clause45 = false;
    uint32_t Clause22Device = 0;  // whose first 32 registers clause 22 reaches
    std::unordered_map<uint32_t, uint16_t> Registers = {};  // by place
    std::span<const MACHINE_PHY_RULE> Rules = {};  // a register without one keeps what is written

    // Behaviour beyond the rules; each may be null. Owner is for these three.
    void* Owner = nullptr;
    // For a PHY with pages: the place of a clause 22 register, in place of Clause22Device's.
    uint32_t (*Locate)(MACHINE_MDIO_PHY* phy, uint32_t reg) = nullptr;
    // In place of MachinePhyLoad and MachinePhyStore, which they call for what is ordinary.
    uint16_t (*Read)(MACHINE_MDIO_PHY* phy, uint32_t place) = nullptr;
    void (*Write)(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value) = nullptr;

    // For tests.
    std::map<uint32_t, MACHINE_PHY_FORCED_BITS> Forced = {};  // by place: frames read these bits so
    std::vector<MACHINE_PHY_WRITE> Writes = {};  // as frames brought them; it stops at 4,096

    uint16_t Pointers[32] = {};  // each device's last address cycle
};

// The values of a frame's first two fields.
constexpr uint32_t MACHINE_MDIO_CLAUSE_45 = 0;
constexpr uint32_t MACHINE_MDIO_CLAUSE_22 = 1;
constexpr uint32_t MACHINE_MDIO_SET_ADDRESS = 0;  // clause 45 only
constexpr uint32_t MACHINE_MDIO_WRITE = 1;
constexpr uint32_t MACHINE_MDIO_READ_22 = 2;
constexpr uint32_t MACHINE_MDIO_READ_45 = 3;

struct MACHINE_MDIO_FRAME {
    uint32_t Start = MACHINE_MDIO_CLAUSE_22;
    uint32_t Operation = 0;
    uint32_t Phy = 0;
    uint32_t Target = 0;  // below 32: the register in clause 22, the device in clause 45
    uint16_t Data = 0;    // to be written, or the address to be set
};

// Whether the frame has the PHY's address and a clause that it understands.
bool MachineMdioIsFor(const MACHINE_MDIO_PHY* phy, const MACHINE_MDIO_FRAME& frame);
// Gives what was read. Every other frame gives MACHINE_MDIO_NOBODY_ANSWERS, so the answers of
// several PHYs on one bus can be ANDed. A read with the other clause's operation does nothing.
uint16_t MachineMdioTransfer(MACHINE_MDIO_PHY* phy, const MACHINE_MDIO_FRAME& frame);

// A register by its rule alone.
uint16_t MachinePhyLoad(MACHINE_MDIO_PHY* phy, uint32_t place);
void MachinePhyStore(MACHINE_MDIO_PHY* phy, uint32_t place, uint16_t value);
