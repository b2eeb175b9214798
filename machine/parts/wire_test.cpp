/*
 * Sends numbered frames from one device to another and checks which of them arrive, in what order
 * and with what damage.
 */
#include "machine/parts/wire.h"

#include <gtest/gtest.h>

#include <vector>

#include "machine/model.h"

namespace {

struct ARRIVALS {
    std::vector<uint8_t> LastBytes;
};

TEST(Wire, CarriesFramesExceptThoseATestSpoils) {
    MachineStart("adapter 0:3:0.0 plain\nadapter 0:4:0.0 plain");
    MACHINE_DEVICE* sender = MachineDevice("0:3:0.0");
    MACHINE_DEVICE* receiver = MachineDevice("0:4:0.0");
    MachineAddPort(receiver, [](MACHINE_DEVICE*, MACHINE_FRAME frame) {
        MachinePart<ARRIVALS>().LastBytes.push_back(frame.back());
    });
    const auto send = [&](uint8_t number) {
        MachineSendFrame(sender, std::vector<uint8_t>{0, number});
    };

    send(1);
    MachineConnect(receiver, sender);
    MachineDropFrame(sender, 2);
    MachineCorruptFrame(sender, 3, 1);
    for (const uint8_t number : {2, 3, 4, 5}) send(number);
    MachineConnect(receiver, receiver);
    send(6);
    // 1 had no wire, 3 was dropped as the second frame counted, 4 had its byte inverted to 0xFB,
    // and 6 came after the receiver was plugged into itself.
    EXPECT_EQ(MachinePart<ARRIVALS>().LastBytes, (std::vector<uint8_t>{2, 0xFB, 5}));
}

}  // namespace
