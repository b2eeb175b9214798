// The PHY of a K303: management frames on pins of the control register, and its reset pin.
#include "machine/models/dovra/phy.h"
#include "machine/parts/mdio_phy.h"

namespace dovra_model {
namespace {

// Decodes management frames that software clocks out by hand through the control register. Each
// rising clock edge in WritePins passes one bit to TakeBit, which waits for a preamble, gathers
// the header, and then either puts a read's answer on the data line or hands a finished write to
// WritePhy. ReadPins shows the level that the PHY drives. The state between edges is in PINS,
// which a reset of the function or a change of the reset pin clears.
constexpr uint32_t CLOCK_IS_OUTPUT = Bit(25);
constexpr uint32_t DATA_IS_OUTPUT = Bit(24);
constexpr uint32_t CLOCK = Bit(21);
constexpr uint32_t DATA = Bit(20);

constexpr uint32_t RESET_IS_OUTPUT = Bit(8);  // of the extended control
constexpr uint32_t RESET_LEVEL = Bit(4);      // low resets

constexpr uint32_t PREAMBLE_BITS = 32;
constexpr uint32_t HEADER_BITS = 14;
constexpr uint32_t FRAME_BITS = 32;
constexpr BITS START = {13, 12};
constexpr BITS OPERATION = {11, 10};
constexpr BITS ADDRESS = {9, 5};
constexpr BITS TARGET = {4, 0};
constexpr BITS TURNAROUND = {17, 16};

struct FRAME {
    uint32_t Ones = 0;  // before it
    uint32_t Clocks = 0;
    uint32_t Bits = 0;
    uint32_t Header = 0;
    bool Answering = false;
    uint16_t Answer = 0;
};

struct PINS {
    bool Clock = false;
    bool InReset = false;
    bool PhyLevel = true;  // pulled up
    FRAME Frame;
};

PINS& PinsOf(FUNCTION& function) { return function.State.Of<PINS>(); }

bool IsOurs(FUNCTION& function, uint32_t header, uint32_t operation) {
    return START.Of(header) == MACHINE_MDIO_CLAUSE_22 && OPERATION.Of(header) == operation &&
           PhyAnswers(function, PHY_BUS::MDIO, ADDRESS.Of(header));
}

// After the header of a read: one clock of turnaround, sixteen of data, one to let the line go.
void TakeBit(FUNCTION& function, bool bit) {
    PINS& pins = PinsOf(function);
    FRAME& frame = pins.Frame;
    // The 0 that follows at least 32 ones falls through and counts as the first bit of the start;
    // a 0 that comes earlier starts the count again.
    if (frame.Clocks == 0 && (bit || frame.Ones < PREAMBLE_BITS)) {
        frame.Ones = bit ? frame.Ones + 1 : 0;
        return;
    }
    frame.Bits = frame.Bits << 1 | bit;
    if (++frame.Clocks == HEADER_BITS) {
        frame.Header = frame.Bits;
        frame.Answering = IsOurs(function, frame.Header, MACHINE_MDIO_READ_22);
        if (frame.Answering)
            frame.Answer =
                ReadPhy(function, PHY_BUS::MDIO, ADDRESS.Of(frame.Header), TARGET.Of(frame.Header));
    } else if (frame.Clocks == FRAME_BITS) {
        // Bits holds the whole frame by now, so the header comes from its copy. The turnaround of
        // a write must be 10, and the low 16 bits are the data.
        if (IsOurs(function, frame.Header, MACHINE_MDIO_WRITE) && TURNAROUND.Of(frame.Bits) == 2) {
            WritePhy(function, PHY_BUS::MDIO, ADDRESS.Of(frame.Header), TARGET.Of(frame.Header),
                     frame.Bits);
        }
        frame = {};
        pins.PhyLevel = true;
    } else if (frame.Answering) {
        // Clock 15 shifts by 16 and gives the 0 of the turnaround, clock 16 gives bit 15, and
        // clock 31 gives bit 0.
        pins.PhyLevel = frame.Answer >> (FRAME_BITS - 1 - frame.Clocks) & 1;
    }
}

uint32_t ReadPins(FUNCTION& function, uint32_t control) {
    if (control & DATA_IS_OUTPUT) return control;
    return PinsOf(function).PhyLevel ? control | DATA : control & ~DATA;
}

void WritePins(FUNCTION& function, uint32_t control) {
    PINS& pins = PinsOf(function);
    const bool clock = (control & CLOCK_IS_OUTPUT) && (control & CLOCK);
    // The bit is sampled before the level moves on. A clock pin that is no output counts as low.
    if (clock && !pins.Clock && !pins.InReset)
        TakeBit(function, ReadPins(function, control) & DATA);
    pins.Clock = clock;
}

void WriteExtendedPins(FUNCTION& function, uint32_t control) {
    PINS& pins = PinsOf(function);
    const bool in_reset = (control & (RESET_IS_OUTPUT | RESET_LEVEL)) == RESET_IS_OUTPUT;
    if (in_reset == pins.InReset) return;
    // Clock is kept, or a clock that stays high would look like a new edge.
    pins = {.Clock = pins.Clock, .InReset = in_reset, .Frame = {}};
    PortOf(function).ResetPhy(function);
}

bool Create(FUNCTION& function) {
    PORT& port = PortOf(function);
    if (port.Media != MEDIA::COPPER) return true;
    port.ReadPins = ReadPins;
    port.WritePins = WritePins;
    port.WriteExtendedPins = WriteExtendedPins;
    return true;
}

void Reset(FUNCTION& function, RESET kind) { PinsOf(function) = {}; }

}  // namespace

extern const TOPIC kMdioPinsTopic = {.Create = Create, .Reset = Reset};

}  // namespace dovra_model
