// The window of a chipset LAN to its registers, also to those beyond the mapped ones.
#include <map>

#include "machine/models/dovra/circuit_breaker.h"
#include "machine/models/dovra/controller.h"

namespace dovra_model {
namespace {

constexpr uint32_t COMMAND = 0x5B60;
constexpr uint32_t DONE = Bit(2);
constexpr uint32_t WRITE = Bit(1);
constexpr uint32_t START = Bit(0);
constexpr uint32_t ADDRESS = 0x5B64;
constexpr uint32_t READ_DATA = 0x5B68;
constexpr uint32_t WRITE_DATA = 0x5B6C;

constexpr uint64_t kAccessUs = 6;

struct HIDDEN_REGISTERS {
    std::map<uint32_t, uint32_t> Values;
};

void Access(FUNCTION& function, bool write) {
    const uint32_t address = Cell(function, ADDRESS) & ~3u;
    // Breaker registers go to the map even where their address lies in the mapped space;
    // HiddenRegister reads them there.
    const bool mapped = address < REGISTER_SPACE && !IsChipsetBreakerRegister(address);
    auto& hidden = function.State.Of<HIDDEN_REGISTERS>().Values;
    if (!write) {
        // A hidden register that was never written reads as zero, the value with which the map
        // adds it.
        Cell(function, READ_DATA) = mapped ? ReadRegister(function, address) : hidden[address];
    } else if (mapped) {
        WriteRegister(function, address, Cell(function, WRITE_DATA));
    } else {
        hidden[address] = Cell(function, WRITE_DATA);
    }
    // Comes last, when READ_DATA is in place, and clears START as well.
    Cell(function, COMMAND) = DONE;
}

void WriteCommand(FUNCTION& function, uint32_t offset, uint32_t value) {
    // A write takes the old DONE away at once, so software that polls after a start cannot mistake
    // the last access for this one. The direction is fixed here, but address and data are read
    // only after kAccessUs, so they must stay unchanged until DONE.
    Cell(function, COMMAND) = value & ~DONE;
    if (!(value & START)) return;
    After(function, kAccessUs, [&function, value] { Access(function, value & WRITE); });
}

void Reset(FUNCTION& function, RESET kind) { function.State.Of<HIDDEN_REGISTERS>() = {}; }

constexpr REGISTER kRegisters[] = {
    {.Offset = COMMAND, .Write = WriteCommand},
    {.Offset = READ_DATA, .ReadOnly = ALL_BITS},
};

}  // namespace

uint32_t HiddenRegister(FUNCTION& function, uint32_t address) {
    return function.State.Of<HIDDEN_REGISTERS>().Values[address];
}

extern const TOPIC kIndirectWindowTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace dovra_model
