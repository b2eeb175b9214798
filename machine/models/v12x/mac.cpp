// Resets, link, interrupts, the optics behind MDIO, and the windows to the packet buffer.
#include <cstring>

#include "machine/models/v12x/topics.h"

namespace v12x_model {
namespace {

constexpr uint32_t CONTROL = 0x00;
constexpr uint32_t GLOBAL_RESET = Bit(26);
constexpr uint32_t LED_OFF = Bit(18);
constexpr uint32_t MAC_LOOPBACK = Bit(5);
constexpr uint32_t LINK_RESET = Bit(3);
constexpr uint64_t RESET_TIME = 500;

constexpr uint32_t SECOND_CONTROL = 0x08;
constexpr uint32_t EEPROM_RESET = Bit(13);

constexpr uint32_t STATUS = 0x10;
constexpr uint32_t FAST_WIDE_PCIX = 0xB000;
constexpr uint32_t LINK_UP = Bit(1);

constexpr uint32_t CAUSES = 0x80;
constexpr uint32_t LINK_CHANGE = Bit(2);
constexpr uint32_t SET_CAUSES = 0x88;
constexpr uint32_t ENABLED_CAUSES = 0x90;
constexpr uint32_t DISABLE_CAUSES = 0x98;

constexpr uint32_t PCS_STATUS = 0x720;
constexpr uint32_t ALIGNED = Bit(12);

constexpr uint32_t MDIO_COMMAND = 0x758;
constexpr uint32_t MDIO_BUSY = Bit(30);
constexpr BITS MDIO_CYCLE = {27, 26};
constexpr BITS MDIO_PHY = {25, 21};
constexpr BITS MDIO_DEVICE = {20, 16};
constexpr BITS MDIO_REGISTER = {15, 0};
constexpr uint32_t CYCLE_READ = 2;
constexpr uint32_t MDIO_DATA = 0x760;
constexpr BITS DATA_READ = {31, 16};
constexpr BITS DATA_TO_WRITE = {15, 0};
constexpr uint64_t MDIO_TIME = 25;

constexpr uint32_t LOOPBACK_CONTROL = 0x4050;
constexpr uint32_t LOOPBACK_PATH = Bit(10);

constexpr uint32_t RECEIVE_PAGE = 0x4058;
constexpr uint32_t TRANSMIT_PAGE = 0x4060;
constexpr uint32_t RECEIVE_WINDOW = 0x5000;
constexpr uint32_t TRANSMIT_WINDOW = 0x6000;
constexpr uint32_t WINDOW_BYTES = 0x1000;
constexpr uint32_t RECEIVE_AREA_BYTES = 0x4'0000;
constexpr uint32_t TRANSMIT_AREA_BYTES = 0x8000;

constexpr uint32_t VENDOR_NAME = MachinePhyPlace(1, 0x803A);
constexpr uint32_t VENDOR_NAME_LENGTH = 5;
constexpr MACHINE_PHY_RULE kOpticsRules[] = {
    {.Place = MachinePhyPlace(1, 0), .SelfClearing = 0x8000}};

struct MAC {
    bool Plugged = true;
    MACHINE_MDIO_PHY Optics = {.Clause45 = true, .Rules = kOpticsRules};
    std::vector<uint32_t> PacketBuffer =
        std::vector<uint32_t>((RECEIVE_AREA_BYTES + TRANSMIT_AREA_BYTES) / 4);
};

MAC& MacOf(FUNCTION& function) { return function.State.Of<MAC>(); }

void Interrupt(FUNCTION& function, uint32_t causes, uint32_t enabled) {
    if (causes & enabled) MachineRaiseInterrupt(function.Device);
}

void SetCauses(FUNCTION& function, uint32_t offset, uint32_t causes) {
    Cell(function, CAUSES) |= causes;
    Interrupt(function, causes, Cell(function, ENABLED_CAUSES));
}

void EnableCauses(FUNCTION& function, uint32_t offset, uint32_t causes) {
    Cell(function, ENABLED_CAUSES) |= causes;
    Interrupt(function, Cell(function, CAUSES), causes);
}

void DisableCauses(FUNCTION& function, uint32_t offset, uint32_t causes) {
    Cell(function, ENABLED_CAUSES) &= ~causes;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & GLOBAL_RESET)) return Store(function, offset, value & ~LINK_RESET);
    ResetFunction(function, RESET::FUNCTION);
    RestoreRegisters(function);
    Cell(function, CONTROL) = value;
    After(function, RESET_TIME, [&function] { Cell(function, CONTROL) &= ~GLOBAL_RESET; });
}

void WriteSecondControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value & ~EEPROM_RESET);
    if (value & EEPROM_RESET) LoadStationAddress(function);
}

uint32_t ReadStatus(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | (HasLink(function) ? LINK_UP : 0);
}

uint32_t ReadPcsStatus(FUNCTION& function, uint32_t offset) {
    return HasLink(function) ? ALIGNED : 0;
}

void RunMdioCycle(FUNCTION& function) {
    const uint32_t command = Cell(function, MDIO_COMMAND) &= ~MDIO_BUSY;
    const uint32_t cycle = MDIO_CYCLE.Of(command);
    const uint32_t to_write = DATA_TO_WRITE.Of(Cell(function, MDIO_DATA));
    const uint16_t read = MachineMdioTransfer(
        &MacOf(function).Optics,
        {MACHINE_MDIO_CLAUSE_45, cycle == CYCLE_READ ? MACHINE_MDIO_READ_45 : cycle,
         MDIO_PHY.Of(command), MDIO_DEVICE.Of(command),
         static_cast<uint16_t>(cycle == MACHINE_MDIO_SET_ADDRESS ? MDIO_REGISTER.Of(command)
                                                                 : to_write)});
    if (cycle == CYCLE_READ) Cell(function, MDIO_DATA) = DATA_READ.With(read) | to_write;
}

void WriteMdioCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (Cell(function, offset) & MDIO_BUSY) return;
    Store(function, offset, value);
    if (value & MDIO_BUSY) After(function, MDIO_TIME, [&function] { RunMdioCycle(function); });
}

uint32_t ReadWindow(FUNCTION& function, uint32_t offset) {
    const bool transmit = offset >= TRANSMIT_WINDOW;
    const uint32_t page = Cell(function, transmit ? TRANSMIT_PAGE : RECEIVE_PAGE);
    const uint32_t at = page / WINDOW_BYTES * WINDOW_BYTES + offset % WINDOW_BYTES;
    if (at >= (transmit ? TRANSMIT_AREA_BYTES : RECEIVE_AREA_BYTES)) return ALL_BITS;
    return MacOf(function).PacketBuffer[(at + (transmit ? RECEIVE_AREA_BYTES : 0)) / 4];
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .PowerOnValue = LED_OFF, .Write = WriteControl},
    {.Offset = SECOND_CONTROL, .Write = WriteSecondControl},
    {.Offset = STATUS, .PowerOnValue = FAST_WIDE_PCIX, .ReadOnly = ALL_BITS, .Read = ReadStatus},
    {.Offset = CAUSES, .ReadOnly = ALL_BITS, .ClearOnRead = ALL_BITS},
    {.Offset = SET_CAUSES, .Write = SetCauses},
    {.Offset = ENABLED_CAUSES, .Write = EnableCauses},
    {.Offset = DISABLE_CAUSES, .Write = DisableCauses},
    {.Offset = PCS_STATUS, .Read = ReadPcsStatus},
    {.Offset = MDIO_COMMAND, .Write = WriteMdioCommand},
    {.Offset = MDIO_DATA, .ReadOnly = DATA_READ.Mask()},
    {.Offset = RECEIVE_WINDOW, .Count = 2 * WINDOW_BYTES / 4, .Read = ReadWindow},
};

bool Create(FUNCTION& function) {
    const char* name = MachineTextSetting(function.Device, "optics", "TAVRO");
    if (strlen(name) != VENDOR_NAME_LENGTH) return MachineRefuse("optics= has five characters");
    for (uint32_t i = 0; i < VENDOR_NAME_LENGTH; i++) {
        MacOf(function).Optics.Registers[VENDOR_NAME + i] = static_cast<uint8_t>(name[i]);
    }
    return true;
}

}  // namespace

constinit const TOPIC kMacTopic = {.Registers = kRegisters, .Create = Create};

bool HasLink(FUNCTION& function) { return MacOf(function).Plugged; }

bool IsLoopedBack(FUNCTION& function) {
    return (Cell(function, CONTROL) & MAC_LOOPBACK) &&
           (Cell(function, LOOPBACK_CONTROL) & LOOPBACK_PATH);
}

}  // namespace v12x_model

using namespace v12x_model;

MACHINE_MDIO_PHY& V12xModelOptics(MACHINE_DEVICE* device) {
    return MacOf(ENTRY(device).Function).Optics;
}

void V12xModelPlugCable(MACHINE_DEVICE* device, bool plugged) {
    const ENTRY entry(device);
    if (HasLink(entry.Function) == plugged) return;
    MacOf(entry.Function).Plugged = plugged;
    SetCauses(entry.Function, SET_CAUSES, LINK_CHANGE);
}

std::span<uint32_t> V12xModelPacketBuffer(MACHINE_DEVICE* device) {
    return MacOf(ENTRY(device).Function).PacketBuffer;
}
