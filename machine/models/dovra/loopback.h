// Whether a port's frames come back to it without reaching the wire.
#pragma once
#include "machine/models/dovra/controller.h"

namespace dovra_model {

// In the MAC, the interconnect, the SerDes or the PHY. A plug is a wire from the port to itself.
bool LoopsBack(FUNCTION& function);
// A SerDes that loops back has a link, whatever is on the wire.
LINK LinkOfPort(FUNCTION& function);

}  // namespace dovra_model
