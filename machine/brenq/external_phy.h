// The external PHY of a function's port, as the other topics of the model see it.
#pragma once
#include "machine/brenq/controller.h"

namespace brenq_model {

// What the register holds; nothing is set off. 0 on an adapter without such a PHY.
uint16_t PhyRegister(FUNCTION& function, uint32_t device, uint32_t reg);

// Whether the PHY sends the port's frames back to it: the PCS or PMA loopback of the Qlx PHY, the
// internal or external one of a copper PHY.
bool IsPhyLoopedBack(FUNCTION& function);

}  // namespace brenq_model
