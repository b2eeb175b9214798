// The SR-IOV capability of the K366, and the virtual functions that it brings about.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"

namespace dovra_model {

void ConnectVirtualFunctions(FUNCTION& port);  // adds the capability
// After a write to the port's configuration space.
void FollowVirtualCapability(FUNCTION& port);

// Gives a virtual function the mailbox and the pool of its number.
void AttachToPort(FUNCTION& function, FUNCTION& port, uint32_t number);

}  // namespace dovra_model
