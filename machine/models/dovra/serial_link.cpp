// K365 to K462: how a port is wired (link mode, cage, SGMII PHY), and the PCS of its MAC.
#include <algorithm>
#include <string_view>

#include "machine/models/dovra/fiber.h"
#include "machine/models/dovra/loopback.h"
#include "machine/models/dovra/phy.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_SET_LINK_UP = Bit(6);
constexpr uint32_t STATUS_2500 = Bit(12);

constexpr uint32_t EXTENDED_CONTROL = 0x18;
constexpr uint32_t I2C_ON = Bit(25);
constexpr BITS LINK_MODE = {23, 22};
constexpr uint32_t MODULE_OFF = Bit(7);
enum MODE : uint32_t { INTERNAL, KX, SGMII, SERDES };

constexpr uint32_t MDIO = 0x20;  // up to the K366; then the next one has these fields
constexpr uint32_t MDIO_CONFIGURATION = 0xE04;
constexpr uint32_t EXTERNAL_PHY = Bit(31);
constexpr BITS PHY_ADDRESS = {25, 21};

constexpr uint32_t PCS_CONFIGURATION = 0x4200;
constexpr uint32_t PCS_ON = Bit(3);

constexpr uint32_t PCS_CONTROL = 0x4208;
constexpr uint32_t RESTART = Bit(17);
constexpr uint32_t NEGOTIATE = Bit(16);
constexpr uint32_t FORCED_1000_FULL = Bit(4) | Bit(3) | Bit(2);

constexpr uint32_t PCS_STATUS = 0x420C;
constexpr uint32_t NEGOTIATED = Bit(16);
constexpr uint32_t IN_SYNC = Bit(4);
constexpr uint32_t FULL_DUPLEX = Bit(3);
constexpr uint32_t AT_1000 = Bit(2);
constexpr uint32_t AT_100 = Bit(1);
constexpr uint32_t LINK_OK = Bit(0);

constexpr uint32_t PCS_ADVERTISEMENT = 0x4218;
constexpr uint32_t PCS_PARTNER = 0x421C;
constexpr uint32_t ABILITY_PAUSES = Bit(8) | Bit(7);
constexpr uint32_t ABILITY_FULL_DUPLEX = Bit(5);

constexpr uint32_t BYTE_READY = Bit(31);  // of the byte-wide windows of the K365

constexpr uint32_t MODULE_COMPLIANCE = 6;
constexpr uint8_t MODULE_1000BASE_SX = Bit(0);
constexpr uint8_t MODULE_1000BASE_T = Bit(3);

constexpr uint64_t kByteWriteUs = 8;

constexpr std::string_view kModeNames[] = {"internal", "kx", "sgmii", "serdes"};
constexpr uint16_t kBackplaneDevices[] = {0x4709, 0x470A, 0x4780, 0x4781};
constexpr uint16_t kDeviceWith2500 = 0x4781;

struct WIRING {
    MODE Mode = INTERNAL;
};

MODE WiredMode(FUNCTION& function) { return function.State.Of<WIRING>().Mode; }

MODE UsualMode(FUNCTION& function) {
    const uint16_t id = function.Device->Identity.DeviceId;
    if (PortOf(function).Media == MEDIA::COPPER) return FindSgmiiPhy(id) ? SGMII : INTERNAL;
    return std::ranges::count(kBackplaneDevices, id) != 0 ? KX : SERDES;
}

bool IsCageReachable(FUNCTION& function) {
    return (Cell(function, EXTENDED_CONTROL) & (I2C_ON | MODULE_OFF)) == I2C_ON;
}

bool IsPowered(FUNCTION& function) {
    return (Cell(function, PCS_CONFIGURATION) & PCS_ON) &&
           !(Cell(function, EXTENDED_CONTROL) & MODULE_OFF);
}

bool HasNegotiated(FUNCTION& function) {
    const FIBER& fiber = FiberOf(function);
    return (Cell(function, PCS_CONTROL) & NEGOTIATE) &&
           fiber.Partner == DOVRA_MODEL_PARTNER::NEGOTIATING && MachineTime() >= fiber.NegotiatedAt;
}

// A partner that negotiates also detects a forced link.
LINK SerialLink(FUNCTION& function) {
    if (!IsPowered(function) || !(Cell(function, CONTROL) & CONTROL_SET_LINK_UP)) return {};
    const uint32_t control = Cell(function, PCS_CONTROL);
    if (control & NEGOTIATE) return {.Up = HasNegotiated(function)};
    const DOVRA_MODEL_PARTNER partner = FiberOf(function).Partner;
    return {.Up = (control & FORCED_1000_FULL) == FORCED_1000_FULL &&
                  (partner == DOVRA_MODEL_PARTNER::NEGOTIATING ||
                   partner == DOVRA_MODEL_PARTNER::FORCED)};
}

// The MAC learns of the PHY's link by negotiating with it.
LINK SgmiiLink(FUNCTION& function) {
    const bool listens = IsPowered(function) && (Cell(function, PCS_CONTROL) & NEGOTIATE) &&
                         LINK_MODE.Of(Cell(function, EXTENDED_CONTROL)) == SGMII;
    return listens ? CopperLink(function) : LINK{};
}

uint32_t ReadPcsStatus(FUNCTION& function, uint32_t offset) {
    if (WiredMode(function) == INTERNAL) return 0;
    const LINK link = LinkOfPort(function);
    if (!link.Up) return 0;
    return LINK_OK | IN_SYNC | (link.Speed == 1000 ? AT_1000 : 0) |
           (link.Speed == 100 ? AT_100 : 0) | (link.FullDuplex ? FULL_DUPLEX : 0) |
           (Cell(function, PCS_CONTROL) & NEGOTIATE ? NEGOTIATED : 0);
}

uint32_t ReadPartner(FUNCTION& function, uint32_t offset) {
    return HasNegotiated(function) ? ABILITY_PAUSES | ABILITY_FULL_DUPLEX : 0;
}

void WritePcsControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value & ~RESTART);
    if (value & RESTART) FiberOf(function).NegotiatedAt = MachineTime() + kNegotiationUs;
}

void PlugModule(FUNCTION& function, uint8_t compliance) {
    MACHINE_I2C_MEMORIES& memories = I2cBusOf(function).Memories;
    memories.merge(MachineI2cModule(MACHINE_MODULE_SFP));
    memories[MACHINE_I2C_MODULE][MODULE_COMPLIANCE] = compliance;
}

bool Create(FUNCTION& function) {
    const std::string_view name =
        MachineTextSetting(function.Device, "link", kModeNames[UsualMode(function)].data());
    const auto found = std::ranges::find(kModeNames, name);
    if (found == std::end(kModeNames))
        return MachineRefuse("link is internal, kx, sgmii or serdes") != nullptr;
    const auto mode = static_cast<MODE>(found - kModeNames);
    function.State.Of<WIRING>().Mode = mode;

    PORT& port = PortOf(function);
    port.LastingExtendedControl = I2C_ON | LINK_MODE.Mask() | MODULE_OFF;
    if (port.Media != MEDIA::COPPER) port.Link = SerialLink;
    if (mode == INTERNAL) return true;
    port.IsCageReachable = IsCageReachable;
    if (port.Media == MEDIA::COPPER) port.Link = SgmiiLink;
    if (port.Media == MEDIA::FIBER) PlugModule(function, MODULE_1000BASE_SX);
    if (port.Media == MEDIA::COPPER && !MdioAddressOfPhy(function))
        PlugModule(function, MODULE_1000BASE_T);
    return true;
}

// The K330 knows that its PHY is external only until the first reset.
void Reset(FUNCTION& function, RESET kind) {
    const MODE mode = WiredMode(function);
    if (kind == RESET::POWER) Cell(function, EXTENDED_CONTROL) = LINK_MODE.With(mode);
    if (function.Device->Identity.DeviceId == kDeviceWith2500)
        Cell(function, STATUS) |= STATUS_2500;
    const std::optional<uint32_t> address = MdioAddressOfPhy(function);
    if (mode != SGMII || !address) return;
    const bool remembers = TypeOf(function) != K330 || kind == RESET::POWER;
    Cell(function, TypeOf(function) <= K366 ? MDIO : MDIO_CONFIGURATION) =
        PHY_ADDRESS.With(*address) | (remembers ? EXTERNAL_PHY : 0);
}

void WriteByte(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~BYTE_READY;
    After(function, kByteWriteUs, [&function, offset] { Cell(function, offset) |= BYTE_READY; });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PCS_CONFIGURATION, .PowerOnValue = PCS_ON},
    {.Offset = PCS_CONTROL, .Write = WritePcsControl},
    {.Offset = PCS_STATUS, .Read = ReadPcsStatus},
    {.Offset = PCS_ADVERTISEMENT, .PowerOnValue = ABILITY_FULL_DUPLEX},
    {.Offset = PCS_PARTNER, .Read = ReadPartner},
};

constexpr REGISTER kByteWindows[] = {
    {.Offset = 0x24, .Write = WriteByte},
    {.Offset = 0x5B44, .Count = 3, .Write = WriteByte},
};

}  // namespace

bool HasSparePhy(FUNCTION& function) {
    return IsType(function, K461, K462) && WiredMode(function) != INTERNAL;
}

extern const TOPIC kSerialLinkTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};
extern const TOPIC kByteWindowTopic = {.Registers = kByteWindows};

}  // namespace dovra_model
