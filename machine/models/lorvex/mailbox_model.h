// What tests may do to the mailboxes of a 10 GbE port; all but the V128 have 64.
// A virtual function names its port and its number: "device=0x10ED port=0:3:0.0 vf=2". Its control
// registers can also be reached through the port's own space, at 0x300 + 4v and 0x4C00 + 4v.
// It finds the sign of a reset after power-on, after its own reset and after its port's.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/machine.h"

// The model also plays the port's driver, which reads, acknowledges and answers each message.
// The address of a virtual function is its port's, with 0x80 + its number in the third byte.
enum class LORVEX_MODEL_PORT_DRIVER {
    ACCEPTS,  // at first
    REFUSES,
    ONLY_ACKNOWLEDGES,
    ABSENT,  // for a test that drives the port's side itself
};
constexpr uint32_t LORVEX_MODEL_FILTER_TYPE = 2;  // in the answer to a reset
void LorvexModelSetPortDriver(MACHINE_DEVICE* port, LORVEX_MODEL_PORT_DRIVER driver);
// The whole mailbox at each message that the driver has read since the last call.
std::vector<std::vector<uint32_t>> LorvexModelTakeMessages(MACHINE_DEVICE* port);
// The driver's next answer, whatever the message.
void LorvexModelSetNextAnswer(MACHINE_DEVICE* port, const std::vector<uint32_t>& words);
// Whether the port or its virtual function has kept the lock of that function's mailbox.
bool LorvexModelIsMailboxLocked(MACHINE_DEVICE* port, uint32_t number);
