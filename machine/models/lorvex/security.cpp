// The security block in the receive path: it can be stopped, and then runs empty.
#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint32_t RECEIVE_PATH_CONTROL = 0x8D00;
constexpr uint32_t STOP = Bit(1);
constexpr uint32_t RECEIVE_PATH_STATUS = 0x8D04;
constexpr uint32_t EMPTY = Bit(0);

constexpr uint64_t kDrainUs = 5;

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    if (!(value & STOP)) Cell(function, RECEIVE_PATH_STATUS) &= ~EMPTY;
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

extern const TOPIC kSecurityTopic = {.Registers = kRegisters};

}  // namespace lorvex_model
