// The negotiation of a fiber or SerDes port with its partner.
#include "machine/models/dovra/fiber.h"

namespace dovra_model {
namespace {

constexpr uint32_t CONTROL_SIGNAL = Bit(19);
constexpr uint32_t CONTROL_SET_LINK_UP = Bit(6);
constexpr uint32_t CONTROL_LINK_RESET = Bit(3);

constexpr uint32_t WORD_SENT = 0x178;
constexpr uint32_t NEGOTIATE = Bit(31);

constexpr uint32_t WORD_RECEIVED = 0x180;
constexpr uint32_t IN_SYNC = Bit(30);
constexpr uint32_t CONFIGURATION_SETS = Bit(29);
constexpr uint32_t BAD_SYMBOL = Bit(27);
constexpr uint32_t FULL_DUPLEX_AND_PAUSE = 0x1A0;

uint32_t ReadWordReceived(FUNCTION& function, uint32_t offset) {
    if (PortOf(function).Media == MEDIA::COPPER) return 0;
    switch (FiberOf(function).Partner) {
        case DOVRA_MODEL_PARTNER::NEGOTIATING:
            return IN_SYNC | CONFIGURATION_SETS | FULL_DUPLEX_AND_PAUSE;
        case DOVRA_MODEL_PARTNER::FORCED:
            return IN_SYNC;
        case DOVRA_MODEL_PARTNER::GARBLED:
            return IN_SYNC | BAD_SYMBOL;
        case DOVRA_MODEL_PARTNER::OUT_OF_SYNC:
        case DOVRA_MODEL_PARTNER::DARK:
            break;
    }
    return 0;
}

void WriteWordSent(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value;
    // A write of the word starts the negotiation over, even if the link was up.
    FiberOf(function).NegotiatedAt = MachineTime() + kNegotiationUs;
}

// Without sync there is no link. With it, a port that does not negotiate gets the link its driver
// forces, and one that does has to wait for the partner's sets and the time.
LINK Link(FUNCTION& function) {
    const uint32_t control = Cell(function, CONTROL);
    const uint32_t received = ReadWordReceived(function, WORD_RECEIVED);
    if ((control & CONTROL_LINK_RESET) || !(received & IN_SYNC)) return {};
    if (!(Cell(function, WORD_SENT) & NEGOTIATE))
        return {.Up = (control & CONTROL_SET_LINK_UP) != 0};
    // A FORCED or GARBLED partner sends no sets, so the link stays down until the driver stops
    // negotiating and sets CONTROL_SET_LINK_UP.
    return {.Up =
                (received & CONFIGURATION_SETS) && MachineTime() >= FiberOf(function).NegotiatedAt};
}

// On the K303 and K304 the pin tells the loss of the signal.
uint32_t ReadPins(FUNCTION& function, uint32_t control) {
    const bool signal = FiberOf(function).Partner != DOVRA_MODEL_PARTNER::DARK;
    // The comparison works as an exclusive or: a signal sets the bit on most types but clears it
    // on the K303 and K304, where DARK sets it.
    return signal != IsType(function, K303, K304) ? control | CONTROL_SIGNAL
                                                  : control & ~CONTROL_SIGNAL;
}

bool Create(FUNCTION& function) {
    PORT& port = PortOf(function);
    // A copper port keeps the Link it has. The signal pin is modelled for FIBER alone, not for
    // other media.
    if (port.Media != MEDIA::COPPER) port.Link = Link;
    if (port.Media == MEDIA::FIBER) port.ReadPins = ReadPins;
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // The link is held down after a reset until the driver clears this bit.
    if (PortOf(function).Media != MEDIA::COPPER) Cell(function, CONTROL) |= CONTROL_LINK_RESET;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = WORD_SENT, .Write = WriteWordSent},
    {.Offset = WORD_RECEIVED, .Read = ReadWordReceived},
};

}  // namespace

extern const TOPIC kFiberTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

void DovraModelSetPartner(MACHINE_DEVICE* device, DOVRA_MODEL_PARTNER partner) {
    const ENTRY entry(device);
    // A new partner starts the negotiation time over too, so NEGOTIATING brings no link before 15
    // ms have passed.
    FiberOf(entry.Function) = {partner, MachineTime() + kNegotiationUs};
}
