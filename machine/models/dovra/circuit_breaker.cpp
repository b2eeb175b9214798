/*
 * Decides whether a frame is dropped because its IPv4 source or destination is the address set in
 * a filter. The two public functions pass Drops the place of that address in the frame and two
 * sets of register numbers, one for the chipset types and one for K365. Drops picks the set by the
 * port's type and reads the chipset's through HiddenRegister, K365's from its cells; other types
 * drop nothing. The topic at the end declares the mapped registers and which of their bits can be
 * written.
 */
#include "machine/models/dovra/circuit_breaker.h"

namespace dovra_model {
namespace {

constexpr uint32_t ON = 3;
constexpr uint32_t FILTER_DROPS = 0x205;
constexpr BITS FILTER_ACTION = {15, 0};
constexpr uint32_t SOURCE_BYTE = 26;
constexpr uint32_t DESTINATION_BYTE = 30;

struct FILTER {
    uint32_t Control;  // of the whole breaker
    uint32_t Action;
    uint32_t Address;
};

bool Drops(FUNCTION& port, MACHINE_FRAME frame, uint32_t byte, FILTER of_chipset, FILTER of_k365) {
    if (!IsType(port, QXV8, K365)) return false;
    const bool chipset = TypeOf(port) != K365;
    const auto read = [&](uint32_t place) {
        return chipset ? HiddenRegister(port, place) : Cell(port, place).load();
    };
    const FILTER& filter = chipset ? of_chipset : of_k365;
    if ((read(filter.Control) & ON) != ON || FILTER_ACTION.Of(read(filter.Action)) != FILTER_DROPS)
        return false;
    // The length is tested first, so the bytes used here exist. A VLAN tag puts 0x8100 in bytes 12
    // and 13, so a tagged frame passes.
    if (frame.size() < byte + 4 || frame[12] != 0x08 || frame[13] != 0x00) return false;
    uint32_t address = 0;
    // The first byte ends up highest: 1, 2, 3, 4 gives 0x01020304.
    for (const uint8_t part : frame.subspan(byte, 4)) address = address << 8 | part;
    return address == read(filter.Address);
}

constexpr REGISTER Filters(uint32_t base, uint32_t bits) {
    return {.Offset = base, .Count = 31, .ReadOnly = ~bits};
}

constexpr REGISTER kRegisters[] = {
    {.Offset = 0xA040, .Count = 32, .ReadOnly = ~0x1003u},
    {.Offset = 0xA87C, .Count = 2, .Stride = 0x400, .PowerOnValue = 1, .ReadOnly = ~0xEu},
    Filters(0xA800, 0x0303'037F),
    Filters(0xA940, 0x8000'003F),
    Filters(0xAA40, 0xFF),
    Filters(0xAAC0, 0x3F),
    Filters(0xAB40, 0xFFF),
    Filters(0xAC00, 0x0303'037F),
    Filters(0xAD40, 0x8000'003F),
    Filters(0xAE40, 0xFF),
    Filters(0xAEC0, 0x3F),
    Filters(0xAF40, 0xFFF),
};

}  // namespace

bool BreakerStopsSending(FUNCTION& port, MACHINE_FRAME frame) {
    return Drops(port, frame, DESTINATION_BYTE, {0x1000, 0x2000, 0x2200}, {0xA000, 0xA800, 0xA8C0});
}

bool BreakerStopsReceiving(FUNCTION& port, MACHINE_FRAME frame) {
    return Drops(port, frame, SOURCE_BYTE, {0x1000, 0x3000, 0x3200}, {0xA000, 0xAC00, 0xACC0});
}

extern const TOPIC kCircuitBreakerTopic = {.Registers = kRegisters};

}  // namespace dovra_model
