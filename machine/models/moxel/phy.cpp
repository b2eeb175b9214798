// One MDIO bus with the PHYs of all ports, and the lanes' view of the link.
#include "machine/models/moxel/controller.h"
#include "machine/parts/mdio_phy.h"
#include "machine/parts/wire.h"

namespace moxel_model {
namespace {

constexpr BITS MDIO_START = {31, 30};
constexpr BITS MDIO_OPERATION = {29, 28};
constexpr BITS MDIO_PHY = {27, 23};
constexpr BITS MDIO_TARGET = {22, 18};
constexpr BITS MDIO_TURNAROUND = {17, 16};
constexpr BITS MDIO_DATA = {15, 0};
constexpr uint32_t MDIO_STATUS = INDIRECT + 0x21F0;
constexpr uint32_t MDIO_ENDED = Bit(0);

// Of port 0; the other ports share the next set.
constexpr uint32_t LANE_STATUS = INDIRECT + 0x2800;
// Lies 12 bytes into the same set as LANE_STATUS, which is how ReadLanes tells the two apart.
constexpr uint32_t LANE_SYNC = INDIRECT + 0x280C;

constexpr uint32_t CLAUSE_22_CONTROL = MachinePhyPlace(0, 0);
constexpr uint32_t PMA_CONTROL = MachinePhyPlace(1, 0);
constexpr uint32_t ID_HIGH = MachinePhyPlace(1, 2);
constexpr uint32_t ID_LOW = MachinePhyPlace(1, 3);
constexpr uint32_t PROCESSOR = MachinePhyPlace(1, 0xC300);
constexpr uint16_t PROCESSOR_RUNS = 2;
constexpr uint32_t PCS_STATUS = MachinePhyPlace(3, 0x21);
constexpr uint32_t HEARTBEAT = MachinePhyPlace(3, 0xD7EE);
constexpr uint32_t FIRMWARE_STATE = MachinePhyPlace(3, 0xD7FD);
constexpr uint32_t XS_CONTROL = MachinePhyPlace(4, 0xC000);
constexpr uint32_t XS_LOOPBACK = Bit(14);
constexpr uint32_t AUTONEG_RESULT = MachinePhyPlace(7, 0x30);

constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = CLAUSE_22_CONTROL, .SelfClearing = 0x8000},
    {.Place = PMA_CONTROL, .SelfClearing = 0x8000},
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
};

constexpr uint64_t kFrameUs = 26;

MACHINE_MDIO_PHY& PhyOf(FUNCTION& function) { return function.State.Of<MACHINE_MDIO_PHY>(); }

// A looped back port has link without any peer; otherwise there must be a peer and it must have
// power.
bool HasLink(FUNCTION& function) {
    const MACHINE_DEVICE* peer = MachinePeer(function.Device);
    return IsLoopedBack(function) || (peer != nullptr && MachineHasPower(peer));
}

// Hooked into the PHY by Reset. Three registers are worked out at the time of the read, the rest
// come from what is stored.
uint16_t ReadPhy(MACHINE_MDIO_PHY* phy, uint32_t place) {
    const bool runs = phy->Registers[PROCESSOR] == PROCESSOR_RUNS;
    // Goes up by one with each read while PROCESSOR holds 2 and stands still otherwise, so two
    // reads in a row show whether the processor runs.
    if (place == HEARTBEAT) return phy->Registers[HEARTBEAT] += runs;
    if (place == FIRMWARE_STATE) return runs ? 0x70 : 0;
    if (place == PCS_STATUS) return HasLink(*static_cast<FUNCTION*>(phy->Owner)) ? 0x8000 : 0;
    return MachinePhyLoad(phy, place);
}

void WriteMdio(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, MDIO) = value;
    // Any other turnaround is just stored and starts no frame.
    if (MDIO_TURNAROUND.Of(value) != 2) return;
    // The frame is built from the copied value, so what the host writes to MDIO in the meantime
    // does not change it.
    After(function, kFrameUs, [&function, value] {
        const MACHINE_MDIO_FRAME frame = {MDIO_START.Of(value), MDIO_OPERATION.Of(value),
                                          MDIO_PHY.Of(value), MDIO_TARGET.Of(value),
                                          static_cast<uint16_t>(MDIO_DATA.Of(value))};
        // The PHYs of all ports see the frame, whichever port sent it. Their answers are ANDed as
        // on a shared line that anyone can pull low, starting from what an empty bus reads.
        uint32_t answer = MACHINE_MDIO_NOBODY_ANSWERS;
        for (FUNCTION* port : function.Controller->Functions) {
            answer &= MachineMdioTransfer(&PhyOf(*port), frame);
        }
        // The data field takes the answer and the other fields stay as written. This comes before
        // the ended bit, so that a host that sees the bit finds the answer.
        Cell(function, MDIO) = (value & ~MDIO_DATA.Mask()) | answer;
        // Stays set until the host writes a one to it; a clause 22 frame does not set it.
        if (frame.Start == MACHINE_MDIO_CLAUSE_45) Cell(function, MDIO_STATUS) |= MDIO_ENDED;
    });
}

uint32_t ReadLanes(FUNCTION& function, uint32_t offset) {
    const bool first_set = offset < LANE_STATUS + PORT_STRIDE;
    // The sets lie PORT_STRIDE apart, so the remainder names the register: 0x2A0C is LANE_SYNC of
    // the second set, since 0x2A0C and 0x280C both leave 0xC.
    const bool is_sync = offset % PORT_STRIDE == LANE_SYNC % PORT_STRIDE;
    for (FUNCTION* port : function.Controller->Functions) {
        // Port 0 alone decides the first set. The second one shows link as soon as any of the
        // other ports has it.
        if ((port->Port == 0) == first_set && HasLink(*port)) return is_sync ? 0xF : 0x0F0F'0000;
    }
    return 0;
}

bool Create(FUNCTION& function) {
    PhyTypeOf(function.Device);  // refuses a wrong setting also when the EEPROM exists
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    const uint8_t type = PhyTypeOf(function.Device);
    // Types 2 and 5 answer clause 22 frames only and type 1 answers neither clause. The rest, type
    // 4 for example, answer clause 45 only.
    const bool clause_22 = type == 2 || type == 5;
    // Replaces the whole PHY on every kind of reset: what the host wrote is gone, a loopback in
    // XS_CONTROL included, and the processor runs again at once.
    PhyOf(function) = {
        .Address = PhyAddressOf(function.Port),
        .Clause22 = clause_22,
        .Clause45 = !clause_22 && type != 1,
        .Registers = {{ID_HIGH, 0x0151},
                      {ID_LOW, 0x5A02},
                      {PROCESSOR, PROCESSOR_RUNS},
                      {AUTONEG_RESULT, 0x19}},
        .Rules = kRules,
        .Owner = &function,
        .Read = ReadPhy,
    };
}

constexpr REGISTER kRegisters[] = {
    {.Offset = MDIO, .Write = WriteMdio},
    {.Offset = MDIO_STATUS, .ReadOnly = ~MDIO_ENDED, .ClearOnOne = MDIO_ENDED},
    {.Offset = LANE_STATUS, .Count = 2, .Stride = PORT_STRIDE, .Read = ReadLanes},
    {.Offset = LANE_SYNC, .Count = 2, .Stride = PORT_STRIDE, .Read = ReadLanes},
};

}  // namespace

uint8_t PhyTypeOf(const MACHINE_DEVICE* device) {
    return static_cast<uint8_t>(MachineNumberSetting(device, "phy", 4, UINT8_MAX));
}

bool IsLoopedBack(FUNCTION& function) {
    // The PHY's register is the one place where loopback is kept. The host sets it over MDIO, and
    // the packet code asks here on every frame.
    return (PhyOf(function).Registers[XS_CONTROL] & XS_LOOPBACK) != 0;
}

constinit const TOPIC kPhy = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace moxel_model

MACHINE_MDIO_PHY* MoxelModelPhy(MACHINE_DEVICE* device) {
    return &moxel_model::PhyOf(kit::ENTRY(device).Function);
}
