/*
 * Works out from the registers whether a port hears its own frames and which link it reports.
 * LoopsBack asks the MAC or interconnect, the SerDes and the PHY, and one yes is enough.
 * LinkOfPort asks just the SerDes; for a loop elsewhere the port's own Link function decides.
 */
#include "machine/models/dovra/loopback.h"

#include "machine/models/dovra/phy.h"

namespace dovra_model {
namespace {

constexpr uint32_t SERDES_CONTROL = 0x24;
constexpr BITS SERDES_COMMAND = {15, 0};
constexpr uint32_t SERDES_LOOPBACK = 0x410;

constexpr uint32_t RECEIVE_CONTROL = 0x100;
constexpr BITS LOOPBACK_MODE = {7, 6};
constexpr uint32_t IN_MAC = 1;
constexpr uint32_t IN_TRANSCEIVER = 3;

constexpr uint32_t INTERCONNECT_DIAGNOSTICS = 3;
constexpr uint16_t INTERCONNECT_LOOPBACKS = Bit(13) | Bit(12);

bool LoopsInMac(FUNCTION& function) {
    if (!IsChipset(function)) return LOOPBACK_MODE.Of(Cell(function, RECEIVE_CONTROL)) == IN_MAC;
    // One of the two bits is enough.
    return InterconnectRegister(function, INTERCONNECT_DIAGNOSTICS) & INTERCONNECT_LOOPBACKS;
}

// A SerDes inside the controller has a register of its own; an outside one is told by a pin.
bool LoopsInSerdes(FUNCTION& function) {
    // Asked before the medium, so it counts for a copper port too.
    if (IsMphyInLoopback(function)) return true;
    if (PortOf(function).Media == MEDIA::COPPER) return false;
    if (IsType(function, K361, K362) || IsType(function, K365, K462)) {
        return SERDES_COMMAND.Of(Cell(function, SERDES_CONTROL)) == SERDES_LOOPBACK;
    }
    return LOOPBACK_MODE.Of(Cell(function, RECEIVE_CONTROL)) == IN_TRANSCEIVER;
}

}  // namespace

bool LoopsBack(FUNCTION& function) {
    return LoopsInMac(function) || LoopsInSerdes(function) || IsPhyInLoopback(function);
}

LINK LinkOfPort(FUNCTION& function) {
    if (LoopsInSerdes(function)) return {.Up = true};
    return PortOf(function).Link ? PortOf(function).Link(function) : LINK{};
}

}  // namespace dovra_model
