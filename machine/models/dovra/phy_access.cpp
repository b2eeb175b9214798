// The MAC's ways to PHY registers: MDIO, the I2C command, the interconnect and the mPHY's window.
#include <array>
#include <map>
#include <utility>

#include "machine/models/dovra/phy.h"
#include "machine/models/dovra/phy_model.h"

namespace dovra_model {
namespace {

constexpr BITS DATA = {15, 0};

constexpr uint32_t MDIO = 0x20;
constexpr uint32_t MDIO_EXTERNAL = Bit(31);  // read only; K365 and K366
constexpr uint32_t MDIO_ERROR = Bit(30);
constexpr uint32_t MDIO_READY = Bit(28);
constexpr BITS MDIO_OPERATION = {27, 26};
constexpr BITS MDIO_PHY = {25, 21};
constexpr BITS MDIO_REGISTER = {20, 16};

constexpr uint32_t I2C = 0x1028;
constexpr uint32_t I2C_ERROR = Bit(31);
constexpr uint32_t I2C_READY = Bit(29);
constexpr uint32_t I2C_READ = Bit(27);
constexpr BITS I2C_DEVICE = {26, 24};  // 0 and 1 are a module's two memories
constexpr BITS I2C_OFFSET = {23, 16};

constexpr uint32_t INTERCONNECT = 0x34;
constexpr uint32_t INTERCONNECT_READ = Bit(21);
constexpr BITS INTERCONNECT_REGISTER = {20, 16};
constexpr uint32_t INTERCONNECT_DIAGNOSTICS = 3;
constexpr uint16_t LOOPBACKS = Bit(13) | Bit(12);
constexpr uint32_t INTERCONNECT_MODE = 31;
constexpr uint16_t MODE_RELIABLE_PAGES = 0x4;

constexpr uint32_t MPHY_CONTROL = 0x24;
constexpr uint32_t MPHY_LOCKED = Bit(31);
constexpr uint32_t MPHY_OPEN = Bit(30);
constexpr uint32_t MPHY_BUSY = Bit(16);
constexpr BITS MPHY_ADDRESS = {15, 0};
constexpr uint32_t MPHY_DATA = 0xE10;
constexpr uint32_t MPHY_PATH = 4;  // one of its own registers
constexpr uint32_t MPHY_PATH_LOOPBACK = 0x60'0770;

constexpr uint64_t kMdioUs = 26;
constexpr uint64_t kI2cUs = 120;
constexpr uint64_t kInterconnectUs = 3;
constexpr uint64_t kMphyUs = 10;

// At most one command is chosen to fail. CommandsLeft counts down to it and 0 means that none is
// chosen. Met turns true once the chosen command has come by, and stays so until
// DovraModelFailPhyCommand replaces the whole struct.
struct FAILURE {
    uint32_t CommandsLeft = 0;
    bool Arrives = false;
    bool Met = false;
};

// Runs `transfer`, which answers whether somebody was there, unless the command is to be lost.
template <typename TRANSFER>
bool Succeeds(FUNCTION& function, TRANSFER transfer) {
    FAILURE& failure = function.State.Of<FAILURE>();
    // Zero is tested before the decrement, so the counter cannot wrap. Armed with 2, the first
    // command takes it to 1 and runs as usual, the second takes it to 0 and fails, and from the
    // third on the left test lets them through again.
    if (failure.CommandsLeft == 0 || --failure.CommandsLeft != 0) return transfer();
    failure.Met = true;
    // The transfer has its effect here, but its own answer is dropped: the caller still reports an
    // error.
    if (failure.Arrives) transfer();
    return false;
}

// `data` is not masked, so it must fit in 16 bits or it would spill into the command's fields.
uint32_t WithData(uint32_t command, uint32_t data) { return (command & ~DATA.Mask()) | data; }

// Nothing acknowledges a write, so only a read notices an address that is not taken.
uint32_t AnswerMdio(FUNCTION& function, uint32_t command) {
    const uint32_t address = MDIO_PHY.Of(command);
    const uint32_t reg = MDIO_REGISTER.Of(command);
    const uint32_t operation = MDIO_OPERATION.Of(command);
    // A read starts from all ones and keeps them if no PHY answers or the command is lost on its
    // way. A write gives back its own data.
    uint16_t data = operation == MACHINE_MDIO_WRITE ? DATA.Of(command) : 0xFFFF;
    const bool good = Succeeds(function, [&] {
        if (!PhyAnswers(function, PHY_BUS::MDIO, address)) return operation == MACHINE_MDIO_WRITE;
        if (operation == MACHINE_MDIO_WRITE) WritePhy(function, PHY_BUS::MDIO, address, reg, data);
        if (operation == MACHINE_MDIO_READ_22)
            data = ReadPhy(function, PHY_BUS::MDIO, address, reg);
        // Any operation other than these two ends with the error bit and leaves the PHY alone.
        return operation == MACHINE_MDIO_WRITE || operation == MACHINE_MDIO_READ_22;
    });
    return WithData(command, data) | MDIO_READY | (good ? 0 : MDIO_ERROR);
}

void WriteMdio(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The status bits of the written value are dropped: ready and error stay clear until the
    // answer comes, and the external bit is carried over from the register's present content.
    const uint32_t command = (value & ~(MDIO_EXTERNAL | MDIO_READY | MDIO_ERROR)) |
                             (Cell(function, MDIO) & MDIO_EXTERNAL);
    Cell(function, MDIO) = command;
    // The command is captured by value, so the answer belongs to what was written here even if the
    // register changes meanwhile. The function is captured by reference and must outlive the
    // delay.
    After(function, kMdioUs,
          [&function, command] { Cell(function, MDIO) = AnswerMdio(function, command); });
}

// Two bytes in the order of the bus, on which a PHY sends its high byte first.
bool TransferI2c(FUNCTION& function, uint32_t command, std::array<uint8_t, 2>& bytes) {
    const PORT& port = PortOf(function);
    // The check is optional: a port that has none counts as reachable. Where it refuses, neither a
    // PHY nor a memory sees the command.
    if (port.IsCageReachable && !port.IsCageReachable(function)) return false;
    const uint32_t device = I2C_DEVICE.Of(command);
    const uint32_t offset = I2C_OFFSET.Of(command);
    // A PHY at this device number hides a memory with the same number.
    if (PhyAnswers(function, PHY_BUS::I2C, device)) {
        // The offset field is eight bits wide but ReadPhy takes registers below 32 only, so larger
        // offsets must end here.
        if (offset > 31) return false;
        if (command & I2C_READ) {
            const uint16_t value = ReadPhy(function, PHY_BUS::I2C, device, offset);
            bytes = {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
        } else {
            WritePhy(function, PHY_BUS::I2C, device, offset, bytes[0] << 8 | bytes[1]);
        }
        return true;
    }
    MACHINE_I2C_MEMORIES& memories = I2cBusOf(function).Memories;
    // Device 1 lies two above device 0, the spacing of address bytes whose lowest bit gives the
    // direction.
    const uint8_t address = MACHINE_I2C_MODULE + 2 * device;
    return command & I2C_READ ? MachineI2cRead(memories, address, offset, bytes)
                              : MachineI2cWrite(memories, address, offset, bytes);
}

void WriteI2c(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t command = value & ~(I2C_READY | I2C_ERROR);
    Cell(function, I2C) = command;
    After(function, kI2cUs, [&function, command] {
        // The command's low byte is the first on the bus, while a PHY sends its high byte first,
        // so PHY data appears swapped in the register: a value of 0x1234 travels as 0x12, 0x34 and
        // reads as 0x3412. If a transfer leaves the bytes alone, the command's own data comes
        // back.
        std::array bytes = {static_cast<uint8_t>(command), static_cast<uint8_t>(command >> 8)};
        const bool good = Succeeds(function, [&] { return TransferI2c(function, command, bytes); });
        Cell(function, I2C) =
            WithData(command, bytes[1] << 8 | bytes[0]) | I2C_READY | (good ? 0 : I2C_ERROR);
    });
}

struct INTERCONNECT_STATE {
    std::array<uint16_t, 32> Registers = {};
};

void WriteInterconnect(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, INTERCONNECT) = value;
    // This refers to the stored register itself, so the delayed read below returns what it holds
    // when the delay ends, not when the command was written.
    uint16_t& reg =
        function.State.Of<INTERCONNECT_STATE>().Registers[INTERCONNECT_REGISTER.Of(value)];
    // A write takes effect at once and needs no completion.
    if (!(value & INTERCONNECT_READ)) {
        reg = DATA.Of(value);
        return;
    }
    After(function, kInterconnectUs,
          [&function, &reg, value] { Cell(function, INTERCONNECT) = WithData(value, reg); });
}

// A register that was never written reads as 0, because looking it up in the map creates it with
// that value.
struct MPHY {
    std::map<uint32_t, uint32_t> Registers;
};

// The open bit outweighs the locked bit, so a control value with both set is not locked.
bool IsLocked(uint32_t control) { return (control & (MPHY_LOCKED | MPHY_OPEN)) == MPHY_LOCKED; }

// A busy mPHY takes nothing, a locked one nothing but the bit that opens it.
void WriteMphyControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t control = Cell(function, MPHY_CONTROL);
    if (control & MPHY_BUSY) return;
    // While locked, the old control value stays, its address included, and only the open bit can
    // be added. Software therefore has to open it, wait until it is no longer busy, and then write
    // the address it wants.
    Cell(function, MPHY_CONTROL) =
        (IsLocked(control) ? control | (value & MPHY_OPEN) : value) | MPHY_BUSY;
    After(function, kMphyUs, [&function] { Cell(function, MPHY_CONTROL) &= ~MPHY_BUSY; });
}

// Null while busy or locked; a data read then gives 0 and a data write is lost. The address does
// not advance by itself.
uint32_t* MphyRegister(FUNCTION& function) {
    const uint32_t control = Cell(function, MPHY_CONTROL);
    if ((control & MPHY_BUSY) || IsLocked(control)) return nullptr;
    return &function.State.Of<MPHY>().Registers[MPHY_ADDRESS.Of(control)];
}

uint32_t ReadMphyData(FUNCTION& function, uint32_t offset) {
    const uint32_t* reg = MphyRegister(function);
    return reg ? *reg : 0;
}

void WriteMphyData(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (uint32_t* reg = MphyRegister(function)) *reg = value;
}

template <typename STATE>
void ForgetAtPowerOn(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER) function.State.Of<STATE>() = {};
}

void ResetMphy(FUNCTION& function, RESET kind) {
    ForgetAtPowerOn<MPHY>(function, kind);
    // Every kind of reset ends the loopback, since the erased register reads as 0 again. The other
    // registers go only at power-on.
    function.State.Of<MPHY>().Registers.erase(MPHY_PATH);
}

void ResetInterconnect(FUNCTION& function, RESET kind) {
    // The wipe has to come first, or it would also remove the K390's mode that is set below.
    ForgetAtPowerOn<INTERCONNECT_STATE>(function, kind);
    function.State.Of<INTERCONNECT_STATE>().Registers[INTERCONNECT_DIAGNOSTICS] &= ~LOOPBACKS;
    if (kind != RESET::POWER || TypeOf(function) != K390) return;
    function.State.Of<INTERCONNECT_STATE>().Registers[INTERCONNECT_MODE] = MODE_RELIABLE_PAGES;
}

constexpr REGISTER kMdio[] = {{.Offset = MDIO, .Write = WriteMdio}};
constexpr REGISTER kI2c[] = {{.Offset = I2C, .Write = WriteI2c}};
constexpr REGISTER kInterconnect[] = {{.Offset = INTERCONNECT, .Write = WriteInterconnect}};
constexpr REGISTER kMphy[] = {
    {.Offset = MPHY_CONTROL, .Write = WriteMphyControl},
    {.Offset = MPHY_DATA, .Read = ReadMphyData, .Write = WriteMphyData},
};

}  // namespace

// The type is tested first, so on other types the register is neither looked up nor created.
bool IsMphyInLoopback(FUNCTION& function) {
    return TypeOf(function) == K476 &&
           function.State.Of<MPHY>().Registers[MPHY_PATH] == MPHY_PATH_LOOPBACK;
}

// `reg` must be below 32, as the array does not check its index.
uint16_t InterconnectRegister(FUNCTION& function, uint32_t reg) {
    return function.State.Of<INTERCONNECT_STATE>().Registers[reg];
}

// A const at namespace scope is private to its source file unless declared extern, and the topics
// have to be visible to others.
extern const TOPIC kMdioTopic = {.Registers = kMdio};
extern const TOPIC kI2cCommandTopic = {.Registers = kI2c};
extern const TOPIC kInterconnectTopic = {.Registers = kInterconnect, .Reset = ResetInterconnect};
extern const TOPIC kMphyTopic = {.Registers = kMphy, .Reset = ResetMphy};

}  // namespace dovra_model

using namespace dovra_model;

bool DovraModelFailPhyCommand(MACHINE_DEVICE* device, uint32_t n, bool arrives) {
    const ENTRY entry(device);
    // The new failure replaces the old one in the same step that reads the old Met. The
    // initializer leaves the new Met false, so each result is reported once.
    return std::exchange(entry.Function.State.Of<FAILURE>(), {n, arrives}).Met;
}

MACHINE_I2C_MEMORIES& DovraModelModule(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    return I2cBusOf(entry.Function).Memories;
}
