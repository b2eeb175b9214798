// The security block in the receive path: it can be stopped, and then runs empty. LinkSec
// encrypts nothing; a protected frame that turns round in the port is reported as checked.
#include <utility>

#include "machine/models/lorvex/data_path.h"

namespace lorvex_model {
namespace {

// Carries one mark from a looped frame's departure to its arrival, and plays the stopping of the
// receive path. Protect sets the mark when a frame leaves and Check takes it when the port
// receives, so the departure must come directly before its arrival. Apart from that, STOP in the
// control register drives EMPTY in the status register, which is read-only to software.
constexpr uint32_t RECEIVE_PATH_CONTROL = 0x8D00;
constexpr uint32_t STOP = Bit(1);
constexpr uint32_t RECEIVE_PATH_STATUS = 0x8D04;
constexpr uint32_t EMPTY = Bit(0);

constexpr uint32_t LINKSEC_TRANSMIT_CONTROL = 0x8A04;
constexpr BITS TRANSMIT_MODE = {1, 0};
constexpr uint32_t LINKSEC_RECEIVE_CONTROL = 0x8F04;
constexpr BITS RECEIVE_MODE = {3, 2};
constexpr uint32_t STATUS_SECURITY_PROCESSED = Bit(17);

constexpr uint64_t kDrainUs = 5;

struct LINKSEC {
    bool FrameIsProtected = false;
};

void Protect(FUNCTION& function, const DEPARTURE& departure) {
    // Written for each departure, false included, so a frame that was lost on its way leaves no
    // mark for the next one.
    function.State.Of<LINKSEC>().FrameIsProtected =
        departure.WantsLinkSec && IsLooped(function) &&
        TRANSMIT_MODE.Of(Cell(function, LINKSEC_TRANSMIT_CONTROL).load()) != 0;
}

void Check(FUNCTION& function, ARRIVAL& arrival) {
    // The exchange stands first so that the mark is used up even when the receive mode is 0.
    if (std::exchange(function.State.Of<LINKSEC>().FrameIsProtected, false) &&
        RECEIVE_MODE.Of(Cell(function, LINKSEC_RECEIVE_CONTROL).load()) != 0) {
        arrival.Status |= STATUS_SECURITY_PROCESSED;
    }
}

bool Create(FUNCTION& function) {
    WatchersOf(function).Departing.push_back(Protect);
    WatchersOf(function).Arriving.push_back(Check);
    return true;
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    if (!(value & STOP)) Cell(function, RECEIVE_PATH_STATUS) &= ~EMPTY;
    // The callback reads the register again instead of using value: STOP set and cleared within 5
    // us leaves EMPTY clear.
    After(function, kDrainUs, [&function] {
        if (Cell(function, RECEIVE_PATH_CONTROL) & STOP)
            Cell(function, RECEIVE_PATH_STATUS) |= EMPTY;
    });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = RECEIVE_PATH_CONTROL, .Write = WriteControl},
    {.Offset = RECEIVE_PATH_STATUS, .ReadOnly = ALL_BITS},
};

}  // namespace

extern const TOPIC kSecurityTopic = {.Registers = kRegisters, .Create = Create};

}  // namespace lorvex_model
