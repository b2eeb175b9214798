#include "machine/models/brenq/nvm_commands.h"

#include <algorithm>

#include "machine/models/brenq/flash.h"
#include "machine/models/brenq/flash_modules.h"
#include "machine/models/brenq/shadow_ram.h"

namespace brenq_model {
namespace {

constexpr BYTES SETTING_FLAGS = {16, 2};
constexpr uint32_t READ_IMMEDIATE_FIELDS = Bit(1);
constexpr uint32_t READ_ALL = Bit(0);
constexpr uint32_t WRITE_IMMEDIATE_FIELDS = Bit(0);
constexpr BYTES SETTING_COUNT = {18, 2};
constexpr BYTES SETTING_WANTED = {20, 4};

constexpr BYTES RECORD_ID = {0, 2};
constexpr BYTES RECORD_VALUE = {4, 2};
constexpr uint32_t FEATURE_RECORD_BYTES = 6;
constexpr uint32_t IMMEDIATE_RECORD_BYTES = 10;

bool LiesInOneSector(const NVM_TRANSFER& transfer) {
    return transfer.Length != 0 && transfer.Offset % SECTOR_BYTES + transfer.Length <= SECTOR_BYTES;
}

// The first 64 KB are the shadow RAM, whichever bank holds it.
uint8_t NvmByte(const uint8_t* shadow_ram, std::span<const uint8_t> flash, uint64_t address) {
    return address < BANK_BYTES ? shadow_ram[address] : flash[address];
}

uint16_t Read(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    if (const uint16_t refusal = CheckNvmAccess(function, NVM_ACCESS::READ)) return refusal;
    const NVM_TRANSFER transfer = TransferOf(command);
    const uint16_t pointer = transfer.Module == 0 ? 0 : ShadowWord(controller, transfer.Module);
    if (PointsNowhere(pointer)) return BRENQ_MODEL_NOT_FOUND;
    const uint64_t start = uint64_t{PointedWord(pointer)} * 2 + transfer.Offset;
    const std::span<const uint8_t> flash = FlashBytes(controller);
    if (!LiesInOneSector(transfer) || start + transfer.Length > flash.size()) {
        return BRENQ_MODEL_BAD_PARAMETER;
    }
    uint8_t* reply = command.NewReply(transfer.Length);
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    const uint8_t* shadow_ram = ShadowRam(controller);
    for (uint32_t i = 0; i < transfer.Length; i++) reply[i] = NvmByte(shadow_ram, flash, start + i);
    return BRENQ_MODEL_DONE;
}

bool TouchesReadOnlyWord(CONTROLLER& controller, const NVM_TRANSFER& transfer) {
    const auto touched = [&](uint32_t word) {
        return 2 * word - transfer.Offset < transfer.Length;
    };
    return std::ranges::any_of(kModulePointers, touched) ||
           std::ranges::any_of(SwitchesOf(controller).ReadOnlyWords, touched);
}

uint16_t WriteShadowRam(FUNCTION& function, COMMAND& command, const NVM_TRANSFER& transfer) {
    CONTROLLER& controller = *function.Controller;
    if (transfer.Offset >= BANK_BYTES || transfer.Offset % 2 != 0 || transfer.Length % 2 != 0) {
        return BRENQ_MODEL_BAD_PARAMETER;
    }
    if (TouchesReadOnlyWord(controller, transfer)) return BRENQ_MODEL_READ_ONLY;
    CompleteWithEvent(function, command, transfer, [&] {
        std::copy_n(command.Data.begin(), transfer.Length,
                    DetachShadowRam(controller) + transfer.Offset);
        if (transfer.Last) SaveShadowRam(controller);
    });
    return BRENQ_MODEL_DONE;
}

uint16_t Write(FUNCTION& function, COMMAND& command) {
    if (const uint16_t refusal = CheckNvmAccess(function, NVM_ACCESS::WRITE)) return refusal;
    const NVM_TRANSFER transfer = TransferOf(command);
    if (!LiesInOneSector(transfer)) return BRENQ_MODEL_BAD_PARAMETER;
    if (command.Data.size() < transfer.Length) return BRENQ_MODEL_BAD_BUFFER;
    if (transfer.Module != 0) return WriteModule(function, command, transfer);
    return WriteShadowRam(function, command, transfer);
}

// Features and immediate fields are both a length word, then pairs of ID and value.
struct SETTINGS {
    std::vector<uint32_t> Pairs;  // the words that hold the IDs
    uint32_t RecordBytes;         // of one setting in the host's buffer
};

SETTINGS FindSettings(CONTROLLER& controller, bool immediate) {
    const uint32_t start =
        PointedWord(ShadowWord(controller, immediate ? IMMEDIATE_FIELD_POINTER : FEATURE_POINTER));
    SETTINGS settings = {{}, immediate ? IMMEDIATE_RECORD_BYTES : FEATURE_RECORD_BYTES};
    const uint32_t end = std::min(start + 1 + ShadowWord(controller, start), BANK_WORDS);
    for (uint32_t word = start + 1; word + 1 < end; word += 2) settings.Pairs.push_back(word);
    return settings;
}

// The first that has the ID; 0: none.
uint32_t FindPair(CONTROLLER& controller, const SETTINGS& settings, uint32_t id) {
    for (const uint32_t word : settings.Pairs) {
        if (ShadowWord(controller, word) == id) return word;
    }
    return 0;
}

uint16_t ReadSettings(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    if (const uint16_t refusal = CheckNvmAccess(function, NVM_ACCESS::NONE)) return refusal;
    const uint32_t flags = command.Get(SETTING_FLAGS);
    SETTINGS settings = FindSettings(controller, flags & READ_IMMEDIATE_FIELDS);
    const bool all = flags & READ_ALL;
    const uint32_t wanted = command.Get(SETTING_WANTED);
    if (!all) settings.Pairs = {FindPair(controller, settings, wanted)};
    if (settings.Pairs.empty() || settings.Pairs[0] == 0) return BRENQ_MODEL_NOT_FOUND;

    const size_t count =
        std::min<size_t>(settings.Pairs.size(), command.Room() / settings.RecordBytes);
    uint8_t* record = command.NewReply(count * settings.RecordBytes);
    if (!record) return BRENQ_MODEL_BAD_BUFFER;
    for (size_t i = 0; i < count; i++, record += settings.RecordBytes) {
        Put(record, RECORD_ID, ShadowWord(controller, settings.Pairs[i]));
        Put(record, RECORD_VALUE, ShadowWord(controller, settings.Pairs[i] + 1));
    }
    command.Put(SETTING_COUNT, count);
    return BRENQ_MODEL_DONE;
}

// All records or none. They reach the flash with the next write that has the last-command flag.
uint16_t WriteSettings(FUNCTION& function, COMMAND& command) {
    CONTROLLER& controller = *function.Controller;
    if (const uint16_t refusal = CheckNvmAccess(function, NVM_ACCESS::NONE)) return refusal;
    const SETTINGS settings =
        FindSettings(controller, command.Get(SETTING_FLAGS) & WRITE_IMMEDIATE_FIELDS);
    const uint32_t count = command.Get(SETTING_COUNT);
    if (command.Data.size() < count * settings.RecordBytes) return BRENQ_MODEL_BAD_BUFFER;

    std::map<uint32_t, uint16_t> changes;
    for (uint32_t i = 0; i < count; i++) {
        const uint8_t* record = &command.Data[i * settings.RecordBytes];
        const uint32_t pair = FindPair(controller, settings, Get(record, RECORD_ID));
        if (pair == 0) return BRENQ_MODEL_NOT_FOUND;
        changes[pair + 1] = Get(record, RECORD_VALUE);
    }
    for (const auto& [word, value] : changes) PutWord(DetachShadowRam(controller), word, value);
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<Read>(0x0701),
    Command<Write>(0x0703),
    Command<ReadSettings>(0x0704),
    Command<WriteSettings>(0x0705),
};

}  // namespace

extern const TOPIC kNvmCommandsTopic = {.Commands = kCommands};

uint16_t CheckNvmAccess(FUNCTION& function, NVM_ACCESS needed) {
    if (NvmModeOf(*function.Controller).Blank) return BRENQ_MODEL_NO_NVM;
    if (NvmLockedByOthers(function) != 0) return BRENQ_MODEL_BUSY;
    return NvmAccess(function) >= needed ? BRENQ_MODEL_DONE : BRENQ_MODEL_NOT_OWNER;
}

}  // namespace brenq_model
