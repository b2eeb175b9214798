// The test modes of the ovq PHYs and of the others with their vendor word.
#include "ieee/twisted_pair.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t PORT_FORCE_LINK = 0x4000;
constexpr uint32_t PORT_SELECTED_BY_2 = 0x1000;
constexpr uint32_t PORT_SELECTED_BY_3 = 0x0800;
constexpr IEEE_REGISTER PORT_MODE = Phy(18);
constexpr uint32_t MODE_CROSSED = 0x2000;
constexpr uint32_t MODE_AUTOMATIC_CROSSOVER = 0x1000;
constexpr uint32_t MODE_CROSSOVER = MODE_CROSSED | MODE_AUTOMATIC_CROSSOVER;
constexpr uint32_t MODE_AFTER_TESTS = 0x0800;
constexpr uint32_t MODE_TEST_SIGNAL = 0x000F;

}  // namespace

void IeeeSetupOvq(IEEE_PHY* phy) {
    if (phy->Test == 10 || phy->Test == 12) {
        phy->Done = true;
        phy->Play(
            {Change(PORT_MODE, MODE_CROSSOVER | MODE_TEST_SIGNAL, phy->Test == 10 ? 0x9 : 0x8),
             Set(PHY_PORT_CONTROL, PORT_FORCE_LINK)});
    }
    if (!IeeeIs1000BaseT(phy->Test)) return;
    phy->Play({Clear(PORT_MODE, MODE_CROSSOVER)});
    if (phy->Id != VEK_PHY_ID_OVQ) return;
    phy->Play({Clear(PHY_CONTROL, PHY_CONTROL_NEGOTIATE, 100), Pause(100)});
    IeeeWriteGigabitTestMode(phy);
}

void IeeeStopOvq(IEEE_PHY* phy) {
    phy->Play({Clear(PHY_PORT_CONTROL, PORT_SELECTED_BY_2 | PORT_SELECTED_BY_3),
               Change(PORT_MODE, MODE_TEST_SIGNAL, MODE_AFTER_TESTS)});
}

IEEE_STEP IeeeSelectOvqPortControl(const TULM_IEEE_TEST_RECORD& record) {
    IEEE_STEP step = Change(PHY_PORT_CONTROL, 0, 0);
    IeeeSelect(&step, record.PhyControl1, PORT_FORCE_LINK);
    IeeeSelect(&step, record.PhyControl2, PORT_SELECTED_BY_2);
    IeeeSelect(&step, record.PhyControl3, PORT_SELECTED_BY_3);
    return step;
}

IEEE_STEP IeeeSelectOvqPortMode(const TULM_IEEE_TEST_RECORD& record) {
    if (record.PhyControl5 == 1) return Change(PORT_MODE, MODE_CROSSOVER, MODE_CROSSED);
    if (record.PhyControl5 == 2) return Set(PORT_MODE, MODE_AUTOMATIC_CROSSOVER);
    return Clear(PORT_MODE, record.PhyControl5 == 3 ? MODE_CROSSOVER : 0);
}
