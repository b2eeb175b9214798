// The alternate RAM: dwords that override the NVM's settings until the power goes.
#include <array>
#include <cstring>

#include "machine/models/brenq/core/admin_queue.h"

namespace brenq_model {
namespace {

constexpr uint32_t RAM_DWORDS = 2048;
constexpr uint32_t NO_ADDRESS = 0xFFFF'FFFF;

struct DWORD_FIELDS {
    BYTES Address;
    BYTES Value;
};
constexpr DWORD_FIELDS kDwordFields[] = {{{16, 4}, {20, 4}}, {{24, 4}, {28, 4}}};

constexpr BYTES BLOCK_ADDRESS = {16, 4};
constexpr BYTES BLOCK_DWORDS = {20, 4};

constexpr BYTES FINISH_FLAGS = {16, 2};
constexpr uint32_t RESET_NEEDED = Bit(1);

struct ALTERNATE_RAM {
    std::array<uint32_t, RAM_DWORDS> Dwords = {};
};

auto& RamOf(FUNCTION& function) { return function.Controller->State.Of<ALTERNATE_RAM>().Dwords; }

// The second of the two dwords may be left out.
bool HasGoodAddresses(const COMMAND& command) {
    const uint32_t second = command.Get(kDwordFields[1].Address);
    return command.Get(kDwordFields[0].Address) < RAM_DWORDS &&
           (second < RAM_DWORDS || second == NO_ADDRESS);
}

uint16_t WriteDwords(FUNCTION& function, COMMAND& command) {
    if (!HasGoodAddresses(command)) return BRENQ_MODEL_BAD_PARAMETER;
    for (const DWORD_FIELDS& fields : kDwordFields) {
        const uint32_t address = command.Get(fields.Address);
        if (address != NO_ADDRESS) RamOf(function)[address] = command.Get(fields.Value);
    }
    return BRENQ_MODEL_DONE;
}

uint16_t ReadDwords(FUNCTION& function, COMMAND& command) {
    if (!HasGoodAddresses(command)) return BRENQ_MODEL_BAD_PARAMETER;
    for (const DWORD_FIELDS& fields : kDwordFields) {
        const uint32_t address = command.Get(fields.Address);
        if (address != NO_ADDRESS) command.Put(fields.Value, RamOf(function)[address]);
    }
    return BRENQ_MODEL_DONE;
}

// Empty: it does not lie inside.
std::span<uint32_t> BlockOf(FUNCTION& function, const COMMAND& command) {
    const uint64_t address = command.Get(BLOCK_ADDRESS);
    if (address + command.Get(BLOCK_DWORDS) > RAM_DWORDS) return {};
    return std::span(RamOf(function)).subspan(address, command.Get(BLOCK_DWORDS));
}

uint16_t WriteBlock(FUNCTION& function, COMMAND& command) {
    const std::span<uint32_t> block = BlockOf(function, command);
    if (block.empty()) return BRENQ_MODEL_BAD_PARAMETER;
    if (command.Data.size() < block.size_bytes()) return BRENQ_MODEL_BAD_BUFFER;
    std::memcpy(block.data(), command.Data.data(), block.size_bytes());
    return BRENQ_MODEL_DONE;
}

uint16_t ReadBlock(FUNCTION& function, COMMAND& command) {
    const std::span<uint32_t> block = BlockOf(function, command);
    if (block.empty()) return BRENQ_MODEL_BAD_PARAMETER;
    uint8_t* reply = command.NewReply(block.size_bytes());
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    std::memcpy(reply, block.data(), block.size_bytes());
    return BRENQ_MODEL_DONE;
}

uint16_t FinishConfiguration(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_SWITCHES& switches = SwitchesOf(*function.Controller);
    switches.AlternateConfigurationOpen = false;
    command.Put(FINISH_FLAGS, switches.AlternateConfigurationNeedsReset ? RESET_NEEDED : 0);
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<WriteDwords>(0x0900), Command<WriteBlock>(0x0901),          Command<ReadDwords>(0x0902),
    Command<ReadBlock>(0x0903),   Command<FinishConfiguration>(0x0904),
};

void Reset(FUNCTION& function, RESET kind) {
    if (kind == RESET::POWER && IsFirst(function)) RamOf(function) = {};
}

}  // namespace

extern const TOPIC kAlternateRamTopic = {.Commands = kCommands, .Reset = Reset};

}  // namespace brenq_model

using namespace brenq_model;

std::span<uint32_t> BrenqModelAlternateRam(MACHINE_DEVICE* device) {
    return RamOf(ENTRY(device).Function);
}
