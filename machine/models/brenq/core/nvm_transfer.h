// The fields of the commands that read, erase and write the NVM, and their completion events.
#pragma once
#include "machine/models/brenq/core/admin_queue.h"

namespace brenq_model {

struct NVM_TRANSFER {
    bool Last;
    uint8_t Module;  // the number of its pointer word; 0: shadow RAM, and flash behind it
    uint32_t Length;
    uint32_t Offset;
};
NVM_TRANSFER TransferOf(const COMMAND& command);

// Does `work` and later posts the command's completion event, which names `transfer`. When a test
// makes the event report an error, the work stays undone.
void CompleteWithEvent(FUNCTION& function, const COMMAND& command, NVM_TRANSFER transfer,
                       const std::function<void()>& work);

}  // namespace brenq_model
