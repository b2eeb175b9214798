// The firmware's commands that read, erase and write the NVM. They do not ask for the lock.
#include <algorithm>

#include "machine/models/brenq/core/nvm_transfer.h"
#include "machine/models/qelt/flash.h"

namespace qelt_model {
namespace {

using brenq_model::COMMAND;
using brenq_model::NVM_TRANSFER;

constexpr uint16_t READ = 0x0701;
constexpr uint16_t ERASE = 0x0702;
constexpr uint16_t WRITE = 0x0703;

constexpr uint8_t WHOLE_FLASH = 0;         // as a module type
constexpr uint32_t WHOLE_MODULE = 0xFFFF;  // as the length of an erase

constexpr uint64_t CLOSING_TIME =
    500 * MILLISECOND;  // from module 13's last event to the extra one

// Empty: there is no such module.
std::span<uint8_t> ModuleBytes(CONTROLLER& controller, uint8_t type) {
    const std::span<uint8_t> flash = FlashBytes(controller);
    if (type == WHOLE_FLASH) return flash;
    if (type != MODULE_7_POINTER && type != MODULE_13_POINTER) return {};
    const uint64_t pointer = Get(ShadowRam(controller), Word(type));
    const uint64_t start = (pointer & ~POINTER_IN_SECTORS) * SECTOR_BYTES;
    const uint64_t size = Get(ShadowRam(controller), Word(type + 1)) * SECTOR_BYTES;
    if (!(pointer & POINTER_IN_SECTORS) || start + size > flash.size()) return {};
    return flash.subspan(start, size);
}

// Not 0: the return value that refuses the transfer.
uint16_t Check(CONTROLLER& controller, const NVM_TRANSFER& transfer) {
    if (IsBlank(controller)) return BRENQ_MODEL_NO_NVM;
    const size_t size = ModuleBytes(controller, transfer.Module).size();
    if (size == 0) return BRENQ_MODEL_NOT_FOUND;
    const bool in_one_sector = transfer.Offset % SECTOR_BYTES + transfer.Length <= SECTOR_BYTES;
    const bool fits = transfer.Length != 0 && transfer.Offset < size && in_one_sector;
    return fits ? BRENQ_MODEL_DONE : BRENQ_MODEL_BAD_PARAMETER;
}

bool IsInShadowRam(const NVM_TRANSFER& transfer) {
    return transfer.Module == WHOLE_FLASH && transfer.Offset < BANK_BYTES;
}

uint16_t Read(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    const NVM_TRANSFER transfer = TransferOf(command);
    if (const uint16_t refusal = Check(controller, transfer)) return refusal;
    uint8_t* reply = command.NewReply(transfer.Length);
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    const uint8_t* source = IsInShadowRam(transfer)
                                ? ShadowRam(controller)
                                : ModuleBytes(controller, transfer.Module).data();
    std::copy_n(source + transfer.Offset, transfer.Length, reply);
    return BRENQ_MODEL_DONE;
}

uint16_t Erase(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    const NVM_TRANSFER transfer = TransferOf(command);
    if (IsBlank(controller)) return BRENQ_MODEL_NO_NVM;
    if (transfer.Module == WHOLE_FLASH || transfer.Offset != 0 || transfer.Length != WHOLE_MODULE) {
        return BRENQ_MODEL_BAD_PARAMETER;
    }
    const std::span<uint8_t> module = ModuleBytes(controller, transfer.Module);
    if (module.empty()) return BRENQ_MODEL_NOT_FOUND;
    CompleteWithEvent(function, command, transfer, [&] { std::ranges::fill(module, 0xFF); });
    return BRENQ_MODEL_DONE;
}

uint16_t WriteShadowRam(FUNCTION& function, COMMAND& command, const NVM_TRANSFER& transfer) {
    CONTROLLER& controller = *function.Controller;
    if (!IsInShadowRam(transfer) || transfer.Offset % 2 != 0 || transfer.Length % 2 != 0) {
        return BRENQ_MODEL_BAD_PARAMETER;
    }
    for (const uint32_t word : SwitchesOf(controller).ReadOnlyWords) {
        if (2 * word - transfer.Offset < transfer.Length) return BRENQ_MODEL_READ_ONLY;
    }
    CompleteWithEvent(function, command, transfer, [&] {
        std::copy_n(command.Data.begin(), transfer.Length,
                    DetachShadowRam(controller) + transfer.Offset);
        if (transfer.Last) SaveShadowRam(controller);
    });
    return BRENQ_MODEL_DONE;
}

void PostClosingEvent(FUNCTION& function) {
    const BRENQ_MODEL_SWITCHES& switches = SwitchesOf(*function.Controller);
    if (switches.LoseCompletionEvents) return;
    After(function, switches.EventLatency + CLOSING_TIME, [&function] {
        PostEvent(function, brenq_model::kOwnQueue, brenq_model::NewEvent(WRITE));
    });
}

// Programming only clears bits: a module has to be erased first.
uint16_t Write(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    const NVM_TRANSFER transfer = TransferOf(command);
    if (const uint16_t refusal = Check(controller, transfer)) return refusal;
    if (command.Data.size() < transfer.Length) return BRENQ_MODEL_BAD_BUFFER;
    if (transfer.Module == WHOLE_FLASH) return WriteShadowRam(function, command, transfer);
    CompleteWithEvent(function, command, transfer, [&] {
        uint8_t* target = ModuleBytes(controller, transfer.Module).data() + transfer.Offset;
        for (uint32_t i = 0; i < transfer.Length; i++) target[i] &= command.Data[i];
        if (transfer.Last && transfer.Module == MODULE_13_POINTER) PostClosingEvent(function);
    });
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<Read>(READ),
    Command<Erase>(ERASE),
    Command<Write>(WRITE),
};

}  // namespace

extern const TOPIC kNvmCommandsTopic = {.Commands = kCommands};

}  // namespace qelt_model
