// The link modes of the V128 and V129, their negotiation, and the analog core behind them.
#include <array>

#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

// The speed of a port's link is worked out from its mode register, its media and the far end, for
// all media but copper. Reset loads the mode that suits the board, software changes it through
// WriteModeControl, and Link, hooked into the port by Create, derives the speed afresh at each
// call. Beside this stands an analog core of byte registers on 16 buses behind a single command
// register, which AnalogRegister opens to the loopback code.
constexpr uint32_t MODE_CONTROL = 0x42A0;
constexpr uint32_t OFFERS_KX4 = Bit(31);
constexpr uint32_t OFFERS_KX = Bit(30);
constexpr uint32_t OFFERS_KR = Bit(16);
constexpr BITS MODE = {15, 13};
constexpr uint32_t MODE_10G_PARALLEL = 1;
constexpr uint32_t MODE_10G_SERIAL = 3;
constexpr uint32_t MODE_BACKPLANE = 4;
constexpr uint32_t MODE_SGMII = 5;
// Set in modes 4 to 7, so going from mode 1 to 4 flips it and going from 4 to 5 does not.
constexpr uint32_t MODE_TOP_BIT = Bit(15);
constexpr uint32_t RESTART = Bit(12);
constexpr uint32_t PARALLEL_CX4 = Bit(8);
constexpr uint32_t FORCE_LINK = Bit(0);

constexpr uint32_t MODE_CONTROL_2 = 0x42A8;
constexpr uint32_t LINK_DISABLED = BITS{30, 28}.Mask();
constexpr uint32_t SERIAL_SFI = Bit(17);

constexpr uint32_t NEGOTIATION = 0x42B0;
constexpr uint32_t NEGOTIATION_RUNS = Bit(16);

constexpr uint32_t PIN_LASER_OFF = Bit(3);

constexpr uint32_t ANALOG_OF_V128 = 0x4800;
constexpr uint32_t ANALOG_OF_V129 = 0x14F00;
constexpr uint32_t ANALOG_READ = Bit(16);
constexpr BITS ANALOG_NUMBER = {15, 8};
constexpr BITS ANALOG_DATA = {7, 0};
constexpr uint32_t ANALOG_BUS_SELECT = 1;  // the same register on every bus

constexpr uint64_t kRestartUs = 6 * MILLISECOND;
constexpr uint64_t kAnalogUs = 5;

// True for modes 4, 6 and 7.
bool NegotiatesOnBackplane(uint32_t mode) { return mode >= MODE_BACKPLANE && mode != MODE_SGMII; }

// A far end that fails on KR spoils the link as soon as KR is offered, even if KX4 or KX would
// have matched. Otherwise 10 Gb/s goes before 1 Gb/s, and 0 means no common speed.
uint32_t BackplaneSpeed(uint32_t control, const LORVEX_MODEL_FAR_END& far_end) {
    if ((control & OFFERS_KR) && far_end.FailsOnKr) return 0;
    if ((control & (OFFERS_KR | OFFERS_KX4)) && far_end.Speeds.contains(10'000)) return 10'000;
    return (control & OFFERS_KX) && far_end.Speeds.contains(1'000) ? 1'000 : 0;
}

bool SendsSignal(FUNCTION& function, uint32_t speed) {
    // One set bit of the field is enough to silence the port.
    if (Cell(function, MODE_CONTROL_2) & LINK_DISABLED) return false;
    const MEDIA media = MediaOf(function);
    if (media != MEDIA::SFP && media != MEDIA::QSFP) return true;
    return ModuleCarries(function, speed) &&
           !(TypeOf(function) == V129 && (Cell(function, PINS) & PIN_LASER_OFF));
}

uint32_t Link(FUNCTION& function) {
    const uint32_t control = Cell(function, MODE_CONTROL);
    const uint32_t mode = MODE.Of(control);
    const bool fast =
        mode == MODE_10G_PARALLEL || mode == MODE_10G_SERIAL || NegotiatesOnBackplane(mode);
    const uint32_t speed = fast ? 10'000 : 1'000;
    // A forced link is up whatever the module, the laser pin or the far end says, so this must
    // stand ahead of those tests.
    if (control & FORCE_LINK) return speed;
    if (!SendsSignal(function, speed)) return 0;
    if (NegotiatesOnBackplane(mode)) return BackplaneSpeed(control, FarEndOf(function));
    return FarEndOf(function).Speeds.contains(speed) ? speed : 0;
}

void WriteModeControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    // The exchange stores the new value and returns the old one, so the XOR leaves just the bits
    // that changed.
    const uint32_t changed = Cell(function, offset).exchange(value) ^ value;
    if (!(value & RESTART) || !(changed & MODE_TOP_BIT)) return;
    // Only a restart that also flips the top mode bit gets here. Software polling the register
    // sees the negotiation stop and come back 6 ms later.
    Cell(function, NEGOTIATION) &= ~NEGOTIATION_RUNS;
    After(function, kRestartUs, [&function] { Cell(function, NEGOTIATION) |= NEGOTIATION_RUNS; });
}

struct ANALOG_CORE {
    uint8_t Bus = 0;
    std::array<std::array<uint8_t, 256>, 16> Buses = {};
};

// Bits 15 to 8 name a register and bits 7 to 0 carry the data. On a V129, 0x0104 selects bus 4,
// and 0x8602 then puts 2 into register 0x86 of that bus, which is one of the two loopback
// switches.
void WriteAnalog(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    ANALOG_CORE& core = function.State.Of<ANALOG_CORE>();
    const uint32_t number = ANALOG_NUMBER.Of(value);
    uint8_t& reg =
        number == ANALOG_BUS_SELECT ? core.Bus : core.Buses[core.Bus % core.Buses.size()][number];
    if (!(value & ANALOG_READ)) {
        reg = ANALOG_DATA.Of(value);
        return;
    }
    // The register is chosen when the command is given, so a change of bus within the 5 us does
    // not redirect the read. The byte returned is the one that stands there at the end.
    After(function, kAnalogUs, [&function, &reg, offset, value] {
        Cell(function, offset) = (value & ~ANALOG_DATA.Mask()) | reg;
    });
}

bool Create(FUNCTION& function) {
    // A copper port's Link is left as it is; if it has none, LinkSpeed assumes 10 Gb/s.
    if (MediaOf(function) != MEDIA::COPPER) PortOf(function).Link = Link;
    return true;
}

// The mode that the board's NVM loads. Only the loss of power clears the analog core.
void Reset(FUNCTION& function, RESET kind) {
    // Loopback switches in the analog core therefore stay on through every other kind of reset.
    if (kind == RESET::POWER) function.State.Of<ANALOG_CORE>() = {};
    const MEDIA media = MediaOf(function);
    const bool second_generation = TypeOf(function) == V129;
    // This stays the mode of copper ports, and of a V128 with a module.
    uint32_t control = MODE.With(MODE_10G_PARALLEL);
    if (media == MEDIA::BACKPLANE) {
        control = MODE.With(MODE_BACKPLANE) | OFFERS_KX4 | OFFERS_KX;
        if (second_generation) control |= OFFERS_KR;
    } else if (media == MEDIA::CX4) {
        control |= PARALLEL_CX4;
    } else if (media != MEDIA::COPPER && second_generation) {
        control = MODE.With(MODE_10G_SERIAL);
        Cell(function, MODE_CONTROL_2) = SERIAL_SFI;
    }
    Cell(function, MODE_CONTROL) = control;
}

constexpr REGISTER kRegistersOfV128[] = {
    {.Offset = MODE_CONTROL, .Write = WriteModeControl},
    {.Offset = ANALOG_OF_V128, .Write = WriteAnalog},
};

constexpr REGISTER kRegistersOfV129[] = {
    {.Offset = MODE_CONTROL, .Write = WriteModeControl},
    {.Offset = ANALOG_OF_V129, .Write = WriteAnalog},
};

}  // namespace

// A bus of 16 or more throws. Number 1 reads 0 on every bus, because WriteAnalog keeps the bus
// select in its own field.
uint8_t AnalogRegister(FUNCTION& function, uint32_t bus, uint8_t number) {
    return function.State.Of<ANALOG_CORE>().Buses.at(bus)[number];
}

extern const TOPIC kLinkModesOfV128Topic = {
    .Registers = kRegistersOfV128, .Create = Create, .Reset = Reset};
extern const TOPIC kLinkModesOfV129Topic = {
    .Registers = kRegistersOfV129, .Create = Create, .Reset = Reset};

}  // namespace lorvex_model
