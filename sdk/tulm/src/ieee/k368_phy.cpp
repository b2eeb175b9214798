// The test modes of the K368 PHY and of its 10/100 relative.
#include "ieee/twisted_pair.h"
#include "vek/operations.h"
#include "vek/os.h"

namespace {

constexpr IEEE_REGISTER MAC_MDI_CONTROL = Mac(0x0020);
constexpr uint32_t kMdiCommands[] = {0x043F'6100, 0x0432'0001};
// A fixed wait after each command; completion is not read back.
constexpr uint32_t kMdiCommandUs = 64;

constexpr uint32_t PORT_CROSSOVER = 0x0060;
constexpr IEEE_REGISTER DEBUG_ADDRESS = Phy(29);
// Reaches the register that DEBUG_ADDRESS last named, so the address has to be written first.
constexpr IEEE_REGISTER DEBUG_DATA = Phy(30);
constexpr uint32_t DEBUG_100_TEST = 0x10;
constexpr uint32_t SIGNAL_100 = 0x00E0;
constexpr uint32_t DEBUG_10_TEST = 0x12;
constexpr uint32_t SIGNAL_10 = 0x0023;

// Differs from the table below in test 4 alone. The 0 of tests 6 and 7 clears the field.
constexpr uint32_t kSignals10[] = {0x20, 0x2, 0x1, 0, 0x2, 0, 0, 0x3, 0x20};  // tests 1 to 9
constexpr uint32_t kFastEthernetSignals10[] = {0x20, 0x2, 0x1, 0x3, 0x2, 0, 0, 0x3, 0x20};
// Each value lies within SIGNAL_100. Tests 11 and 14 choose no signal here; SetUp100Mbps turns on
// the MAC's units for them instead.
constexpr uint32_t kSignals100[] = {0x40, 0, 0x20, 0x80, 0};  // tests 10 to 14

constexpr uint32_t kFastEthernetPauseMs = 10;

constexpr IEEE_STEP kPrepare[] = {
    Clear(PHY_PORT_CONTROL, PORT_CROSSOVER),
    Set(PHY_CONTROL, PHY_CONTROL_RESET),
    Put(DEBUG_ADDRESS, 0x000B),
    Put(DEBUG_DATA, 0x3C09),
    Put(DEBUG_ADDRESS, 0x0029),
    Clear(DEBUG_DATA, 0x8001),
};

// Clears both fields, so the stop need not know which test ran.
constexpr IEEE_STEP kStop[] = {
    Put(DEBUG_ADDRESS, DEBUG_10_TEST),
    Clear(DEBUG_DATA, SIGNAL_10),
    Put(DEBUG_ADDRESS, DEBUG_100_TEST),
    Clear(DEBUG_DATA, SIGNAL_100),
};

void SetUp10Mbps(IEEE_PHY* phy, uint32_t signal) {
    phy->Done = true;
    phy->Write(DEBUG_ADDRESS, DEBUG_10_TEST);
    // Read before the extra write of test 6. The new value is built from it: in test 2, 0x0021
    // becomes 0x0002.
    const std::optional<uint32_t> old = phy->Read(DEBUG_DATA);
    if (phy->Test == 6) phy->Write(Phy(0, 0), 0);
    phy->WriteChanged(Change(DEBUG_DATA, SIGNAL_10, signal), old);
    if (phy->Test == 7) phy->Status = VEK_NOT_IMPLEMENTED;
}

void SetUp100Mbps(IEEE_PHY* phy) {
    phy->Done = true;
    phy->Play({Put(PHY_CONTROL, PHY_CONTROL_100), Put(DEBUG_ADDRESS, DEBUG_100_TEST)});
    const std::optional<uint32_t> old = phy->Read(DEBUG_DATA);
    if (phy->Test == 11 || phy->Test == 14) {
        phy->Write(Phy(0, 0), PHY_CONTROL_100);
        // Test 11 gives {true, false}, transmit before receive; test 14 gives {false, true}, the
        // reverse.
        for (const bool transmit : {phy->Test == 11, phy->Test != 11}) {
            (void)(transmit ? VekSetTransmitUnit : VekSetReceiveUnit)(phy->Handle, 1);
            phy->Play({Pause(phy->PauseAfterAccess)});
        }
    }
    phy->WriteChanged(Change(DEBUG_DATA, SIGNAL_100, kSignals100[phy->Test - 10]), old);
}

}  // namespace

// A test outside 1 to 14 gets the preparation and nothing more, and Done is not set.
void IeeeSetupK368(IEEE_PHY* phy) {
    for (const uint32_t command : kMdiCommands) {
        phy->Write(MAC_MDI_CONTROL, command);
        VekDelayMicroseconds(kMdiCommandUs);
    }
    phy->Play(kPrepare);
    if (IeeeIs10Mbps(phy->Test)) SetUp10Mbps(phy, kSignals10[phy->Test - 1]);
    if (IeeeIs100Mbps(phy->Test)) SetUp100Mbps(phy);
}

void IeeeSetupK368FastEthernet(IEEE_PHY* phy) {
    // Holds for this set-up and goes back to 0 at its end, so that later steps on the same object
    // run without it. Unlike IeeeSetupK368, there is no reset or other preparation here.
    phy->PauseAfterAccess = kFastEthernetPauseMs;
    if (IeeeIs10Mbps(phy->Test)) SetUp10Mbps(phy, kFastEthernetSignals10[phy->Test - 1]);
    if (IeeeIs100Mbps(phy->Test)) SetUp100Mbps(phy);
    phy->PauseAfterAccess = 0;
}

void IeeeStopK368(IEEE_PHY* phy) { phy->Play(kStop); }
