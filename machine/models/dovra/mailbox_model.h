// What tests may do to the mailboxes of a 1 GbE port (K366, K475 and K476).
// A virtual function names its port and its number: "device=0x4840 port=0:3:0.0 vf=2".
#pragma once
#include <cstdint>
#include <vector>

#include "machine/machine.h"

// The model also plays the port's driver, which reads, acknowledges and answers each message.
enum class DOVRA_MODEL_PORT_DRIVER {
    ACCEPTS,  // at first
    REFUSES,
    ABSENT,  // for a test that drives the port's side itself
};
void DovraModelSetPortDriver(MACHINE_DEVICE* port, DOVRA_MODEL_PORT_DRIVER driver);
// The whole buffer at each message that the driver has read since the last call.
std::vector<std::vector<uint32_t>> DovraModelTakeMessages(MACHINE_DEVICE* port);
// The driver's next answer, whatever the message.
void DovraModelSetNextAnswer(MACHINE_DEVICE* port, const std::vector<uint32_t>& words);

// Makes the n-th step from now on fail. The steps: a side asks for a buffer, and gets none from
// then on; the driver's acknowledgement and its answer, which do not come. With 0 all is well
// again, and the answer is whether the failure came to pass.
bool DovraModelFailMailboxStep(MACHINE_DEVICE* port, uint32_t n);
// Whether the port or its virtual function has kept that function's buffer.
bool DovraModelIsMailboxOwned(MACHINE_DEVICE* port, uint32_t number);
