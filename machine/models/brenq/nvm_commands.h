// What the firmware's commands that read and change the NVM have in common.
#pragma once
#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/brenq/core/nvm_lock.h"

namespace brenq_model {

struct NVM_TRANSFER {
    bool Last;
    uint8_t Module;  // the number of its pointer word; 0: shadow RAM, and flash behind it
    uint32_t Length;
    uint32_t Offset;
};
NVM_TRANSFER TransferOf(const COMMAND& command);

// The return value for a function that may not do this now, else 0.
uint16_t CheckNvmAccess(FUNCTION& function, NVM_ACCESS needed);

// Does `work` and later posts the command's completion event, which names `transfer`. When a test
// makes the event report an error, the work stays undone.
void CompleteWithEvent(FUNCTION& function, const COMMAND& command, NVM_TRANSFER transfer,
                       const std::function<void()>& work);

}  // namespace brenq_model
