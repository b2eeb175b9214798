// The cable tester of a copper PHY.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t TESTER_CONTROL = At(30, 0xC470);
constexpr uint16_t TESTER_RUNNING = Bit(4);
constexpr uint32_t TESTER_CODES = At(30, 0xC800);
constexpr uint32_t DISTANCE_OF_PAIR_D = At(30, 0xC807);  // C, B and A lie below, two apart
constexpr uint64_t TESTER_TIME = 1'500 * MILLISECOND;

struct TESTER {
    JOB Run;
};

}  // namespace

// Does nothing until the run's time is over. The cable is read at that moment, so a change made
// during the run still counts.
void AdvanceCableTester(MACHINE_MDIO_PHY* mdio) {
    PHY& phy = *static_cast<PHY*>(mdio->Owner);
    if (!phy.State.Of<TESTER>().Run.Ends()) return;
    const BRENQ_MODEL_CABLE& cable = phy.State.Of<BRENQ_MODEL_CABLE>();
    mdio->Registers[TESTER_CODES] = cable.Codes;
    for (uint32_t k = 0; k < std::size(cable.Metres); k++) {
        // The distance goes into the upper byte: 50 metres read as 0x3200. Metres[0] is pair D at
        // 0xC807, and Metres[3] would be pair A at 0xC801.
        mdio->Registers[DISTANCE_OF_PAIR_D - 2 * k] = cable.Metres[k] << 8;
    }
    mdio->Registers[TESTER_CONTROL] &= ~TESTER_RUNNING;
}

// The running bit stays set until AdvanceCableTester has stored the results, so a host can poll
// it.
void ShowWriteToCableTester(MACHINE_MDIO_PHY* mdio, uint32_t place, uint16_t value) {
    if (place != TESTER_CONTROL || !(value & TESTER_RUNNING)) return;
    static_cast<PHY*>(mdio->Owner)->State.Of<TESTER>().Run.Start(TESTER_TIME);
}

}  // namespace brenq_model

using namespace brenq_model;

BRENQ_MODEL_CABLE& BrenqModelCable(MACHINE_DEVICE* device) {
    return PhyOf(ENTRY(device).Function).State.Of<BRENQ_MODEL_CABLE>();
}
