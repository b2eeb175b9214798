// How a function tells the host of an interrupt: by its pin, by its MSI message, or by a vector of
// its MSI-X table. The configuration space says which. The table is FUNCTION::InterruptTable; a
// chip that keeps its table elsewhere uses SendMessage.
#pragma once
#include <cstdint>

#include "machine/kit/controller.h"

namespace kit {

bool UsesMsi(const FUNCTION& function);
bool UsesVectors(const FUNCTION& function);  // MSI-X is on, and the chip has a table

// Every message goes through here, and is lost to the defect of message_defects.h.
void SendMessage(FUNCTION& function, uint64_t address, uint32_t data);
// The MSI message when that mode is on, else the pin.
void SignalWithoutVector(FUNCTION& function);

// What the mask bit of a vector's control dword comes to, with the defect that ignores it.
bool IsVectorMasked(FUNCTION& function, uint32_t control);
// False, and nothing is sent, while MSI-X is off or the vector is masked or beyond the table.
bool SendVector(FUNCTION& function, uint32_t vector);
// The register at `pending` has a bit for each vector whose message waits. Sends those that can
// go, clears their bits and returns them. To be called after a bit was set or the table written.
uint32_t SendPendingVectors(FUNCTION& function, uint32_t pending);

}  // namespace kit
