// The MAC's MDIO master, and the media of the boards.
#include <utility>

#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

// Runs the MDIO cycles that the host starts through a command and a data register, and tells which
// media a board has. WriteCommand stores the command and schedules RunCycle, which passes the
// transfer to the function's PHY, stores what was read and then drops BUSY. The PHY's state
// belongs to the function, and PhyOf is the way to it for the board's PHY models as well as for
// tests. A test can arm a failure that leaves a chosen cycle unfinished.
constexpr uint32_t MDIO_COMMAND = 0x425C;
constexpr uint32_t BUSY = Bit(30);
constexpr BITS START = {29, 28};
constexpr BITS OPERATION = {27, 26};
constexpr BITS PHY = {25, 21};
constexpr BITS TARGET = {20, 16};
constexpr BITS ADDRESS = {15, 0};

constexpr uint32_t MDIO_DATA = 0x4260;
constexpr BITS DATA_READ = {31, 16};
constexpr BITS DATA_TO_WRITE = {15, 0};

constexpr uint32_t MANAGEMENT_VETO = 0x42D0;

constexpr uint64_t kCycleUs = 5;

struct DEVICES_OF_MEDIA {
    MEDIA Media;
    // Both ends belong to the range.
    uint16_t First;
    uint16_t Last;
};

// V344 and V345 are copper throughout.
// clang-format off
constexpr DEVICES_OF_MEDIA kMedia[] = {
    {MEDIA::SFP, 0x7043, 0x7043}, {MEDIA::SFP, 0x10FB, 0x10FB}, {MEDIA::SFP, 0x154A, 0x154A},
    {MEDIA::SFP, 0x7080, 0x7083}, {MEDIA::SFP, 0xF302, 0xF302}, {MEDIA::SFP, 0x15AC, 0x15AC},
    {MEDIA::SFP, 0x15CE, 0x15CE}, {MEDIA::SFP, 0x7202, 0x7202}, {MEDIA::SFP, 0x7205, 0x7206},
    {MEDIA::QSFP, 0x7085, 0x7085},
    {MEDIA::FIXED_OPTICS, 0x10C7, 0x10C8}, {MEDIA::FIXED_OPTICS, 0x7042, 0x7042},
    {MEDIA::FIXED_OPTICS, 0x7044, 0x7045}, {MEDIA::FIXED_OPTICS, 0x155C, 0x155C},
    {MEDIA::FIXED_OPTICS, 0x7084, 0x7084},
    {MEDIA::COPPER, 0x7046, 0x7047}, {MEDIA::COPPER, 0x7086, 0x7087}, {MEDIA::COPPER, 0x15AD, 0x15AD},
    {MEDIA::COPPER, 0x71C3, 0x71C3}, {MEDIA::COPPER, 0x15C8, 0x15C8}, {MEDIA::COPPER, 0x7207, 0x7208},
    {MEDIA::BACKPLANE, 0x7040, 0x7041}, {MEDIA::BACKPLANE, 0x10FC, 0x10FC},
    {MEDIA::BACKPLANE, 0x7088, 0x708D}, {MEDIA::BACKPLANE, 0x71C0, 0x71C2},
    {MEDIA::BACKPLANE, 0x7200, 0x7201}, {MEDIA::BACKPLANE, 0x7203, 0x7204},
    {MEDIA::CX4, 0x7048, 0x7049}, {MEDIA::CX4, 0x708E, 0x708E},
};
// clang-format on

struct FAILURE {
    // Counts commands that start a cycle; 0 means that no failure is armed.
    uint32_t CyclesLeft = 0;
    bool Met = false;
};

void RunCycle(FUNCTION& function, uint32_t command, uint16_t data) {
    const uint32_t operation = OPERATION.Of(command);
    // The data field has two uses: a write sends the data register's low half, other operations
    // send the command's address field.
    const uint16_t read = MachineMdioTransfer(
        &PhyOf(function),
        {.Start = START.Of(command),
         .Operation = operation,
         .Phy = PHY.Of(command),
         .Target = TARGET.Of(command),
         .Data =
             operation == MACHINE_MDIO_WRITE ? data : static_cast<uint16_t>(ADDRESS.Of(command))});
    if (operation == MACHINE_MDIO_READ_22 || operation == MACHINE_MDIO_READ_45) {
        // A read fills the upper half and keeps the lower: 0x1234 read over 0x00FF gives
        // 0x1234'00FF.
        Cell(function, MDIO_DATA) = DATA_READ.With(read) | data;
    }
    // Last, because a driver that sees BUSY fall goes on to fetch the data.
    Cell(function, MDIO_COMMAND) &= ~BUSY;
}

void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t command) {
    Cell(function, MDIO_COMMAND) = command;
    if (!(command & BUSY)) return;
    FAILURE& failure = function.State.Of<FAILURE>();
    // With 1 armed, the next cycle fails: nothing is scheduled, so BUSY stays set until the
    // command register is written again.
    if (failure.CyclesLeft != 0 && --failure.CyclesLeft == 0) {
        failure.Met = true;
        return;
    }
    // Taken at the start of the cycle, so a later write to the data register does not change what
    // is sent.
    const uint16_t data = DATA_TO_WRITE.Of(Cell(function, MDIO_DATA));
    After(function, kCycleUs, [&function, command, data] { RunCycle(function, command, data); });
}

bool Create(FUNCTION& function) {
    // The PHY models cast Owner back to the function in their read and write handlers, so it must
    // be set before a transfer.
    PhyOf(function).Owner = &function;
    PhyOf(function).Address = MachineNumberSetting(function.Device, "phy_address", 0, 31);
    return true;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = MDIO_COMMAND, .Write = WriteCommand},
    {.Offset = MDIO_DATA, .ReadOnly = DATA_READ.Mask()},
    {.Offset = MANAGEMENT_VETO, .Shared = true},  // the firmware's: it outlasts a reset
};

}  // namespace

MEDIA MediaOf(const FUNCTION& function) {
    // Decided by type, whatever the device ID. For the others the first matching row counts, so
    // 0x7206 is SFP, and an ID in no row has no media.
    if (TypeOf(function) == V344 || TypeOf(function) == V345) return MEDIA::COPPER;
    for (const DEVICES_OF_MEDIA& row : kMedia) {
        if (DeviceIdOf(function) >= row.First && DeviceIdOf(function) <= row.Last) return row.Media;
    }
    return MEDIA::NONE;
}

MACHINE_MDIO_PHY& PhyOf(FUNCTION& function) { return function.State.Of<MACHINE_MDIO_PHY>(); }

// The setting "phy" overrides the usual identifier; the PHY models take 0 to mean that no PHY
// answers.
uint32_t PhyIdentifier(const FUNCTION& function, uint32_t usual) {
    return MachineNumberSetting(function.Device, "phy", usual, UINT32_MAX);
}

extern const TOPIC kMdioTopic = {.Registers = kRegisters, .Create = Create};

}  // namespace lorvex_model

using namespace lorvex_model;

MACHINE_MDIO_PHY& LorvexModelPhy(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    return PhyOf(entry.Function);
}

bool LorvexModelFailMdioCycle(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    // Arms the n-th cycle from now and tells whether the failure armed before was met. The
    // exchange also clears Met; an n of 0 disarms.
    return std::exchange(entry.Function.State.Of<FAILURE>(), {n}).Met;
}
