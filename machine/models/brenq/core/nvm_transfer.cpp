/*
 * Reads the transfer fields of an NVM command and reports its outcome in a later event. The result
 * is settled before the work, which runs at once and only if the result is BRENQ_MODEL_DONE. The
 * event uses the command's own field layout and goes to the queue that the command came from.
 */
#include "machine/models/brenq/core/nvm_transfer.h"

namespace brenq_model {
namespace {

constexpr BYTES TRANSFER_FLAGS = {16, 1};
constexpr uint32_t TRANSFER_LAST = Bit(0);
constexpr BYTES TRANSFER_MODULE = {17, 1};
constexpr BYTES TRANSFER_LENGTH = {18, 2};
constexpr BYTES TRANSFER_OFFSET = {20, 4};
constexpr BYTES TRANSFER_FIELDS = {16, 8};

}  // namespace

NVM_TRANSFER TransferOf(const COMMAND& command) {
    return {(command.Get(TRANSFER_FLAGS) & TRANSFER_LAST) != 0,
            static_cast<uint8_t>(command.Get(TRANSFER_MODULE)), command.Get(TRANSFER_LENGTH),
            command.Get(TRANSFER_OFFSET)};
}

void CompleteWithEvent(FUNCTION& function, const COMMAND& command, NVM_TRANSFER transfer,
                       const std::function<void()>& work) {
    const BRENQ_MODEL_SWITCHES& switches = SwitchesOf(*function.Controller);
    const uint16_t opcode = command.Request.Opcode();
    const bool fails = MachineCommandFails(function.Device, BRENQ_MODEL_EVENT + opcode,
                                           Get(command.Request.Bytes, TRANSFER_FIELDS));
    const bool silent = switches.Failure == BRENQ_MODEL_FAILURE::SILENCE;
    // A silent failure does not change the result, so the work may well be done although its event
    // is then withheld.
    const uint16_t result = fails && !silent ? BRENQ_MODEL_BROKEN : switches.CompletionReturnValue;
    if (result == BRENQ_MODEL_DONE) work();
    if (switches.LoseCompletionEvents || (fails && silent)) return;

    BRENQ_MODEL_DESCRIPTOR event = NewEvent(opcode, result);
    Put(event.Bytes, TRANSFER_FLAGS, transfer.Last ? TRANSFER_LAST : 0);
    Put(event.Bytes, TRANSFER_MODULE, transfer.Module);
    Put(event.Bytes, TRANSFER_LENGTH, transfer.Length);
    Put(event.Bytes, TRANSFER_OFFSET, transfer.Offset);
    // The queue and the event are copied, for the command may be gone when the event is due; the
    // function is held by reference and has to outlive the wait.
    After(function, switches.EventLatency,
          [&function, queue = command.Queue, event] { PostEvent(function, queue, event); });
}

}  // namespace brenq_model
