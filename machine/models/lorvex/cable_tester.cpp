// The cable testers of the 10GBASE-T PHYs.
#include "machine/models/lorvex/board.h"

namespace lorvex_model {
namespace {

constexpr uint32_t TNX_CONTROL = MachinePhyPlace(30, 0);
constexpr uint16_t TNX_RUNNING = Bit(12);
constexpr uint32_t TNX_CODES = MachinePhyPlace(30, 0x11);
constexpr uint32_t TNX_LENGTHS = MachinePhyPlace(30, 0x12);

constexpr uint32_t RUN_CONTROL = MachinePhyPlace(30, 0xC470);
constexpr uint16_t RUNNING = Bit(4);
constexpr uint32_t CODES = MachinePhyPlace(30, 0xC800);
constexpr uint32_t FIRST_DISTANCE = MachinePhyPlace(30, 0xC807);  // the others below, two apart

constexpr uint64_t kRunUs = 1'500 * MILLISECOND;

struct TESTER {
    uint64_t EndsAt = NEVER;
};

}  // namespace

void StartCableTester(FUNCTION& function, bool tnx, uint32_t place, uint16_t value) {
    if (place != (tnx ? TNX_CONTROL : RUN_CONTROL) || !(value & (tnx ? TNX_RUNNING : RUNNING)))
        return;
    function.State.Of<LORVEX_MODEL_CABLE>().Runs++;
    function.State.Of<TESTER>().EndsAt = MachineTime() + kRunUs;
}

void FinishCableTester(FUNCTION& function, bool tnx) {
    const LORVEX_MODEL_CABLE& cable = function.State.Of<LORVEX_MODEL_CABLE>();
    if (cable.TesterHangs || MachineTime() < function.State.Of<TESTER>().EndsAt) return;
    function.State.Of<TESTER>() = {};
    auto& registers = PhyOf(function).Registers;
    registers[tnx ? TNX_CODES : CODES] = cable.Codes;
    for (uint32_t k = 0; k < std::size(cable.Decimetres); k++) {
        if (tnx) {
            registers[TNX_LENGTHS + k] = cable.Decimetres[k];
        } else {
            registers[FIRST_DISTANCE - 2 * k] = cable.Decimetres[k] / 10 << 8;
        }
    }
    registers[tnx ? TNX_CONTROL : RUN_CONTROL] &= ~(tnx ? TNX_RUNNING : RUNNING);
}

}  // namespace lorvex_model

LORVEX_MODEL_CABLE& LorvexModelCable(MACHINE_DEVICE* device) {
    return kit::ENTRY(device).Function.State.Of<LORVEX_MODEL_CABLE>();
}
