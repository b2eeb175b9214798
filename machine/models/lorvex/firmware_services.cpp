// What the firmware of the third generation does for a driver: shadow RAM, stopping the receiver,
// and on the V345A the PHY token. Also the queues that the MAC has blocked for misbehaving.
#include "machine/models/lorvex/embedded.h"
#include "machine/models/lorvex/embedded_model.h"

namespace lorvex_model {
namespace {

// Answers firmware commands that read, write and commit the shadow RAM, stop a port's receiver,
// and pass a token between ports. The handlers check length and operands before they change
// anything, and refuse with a reply code. A shadow RAM write and its commit are separate commands.
// The token lives in the controller's state, so its functions compete for one holder.
constexpr BYTES LONG_LENGTH = {1, 2};
constexpr BYTES BYTE_ADDRESS = {4, 4};
constexpr BYTES BYTE_COUNT = {8, 2};
constexpr uint32_t DATA = 12;
constexpr uint32_t MOST_BYTES = 1024;

constexpr BYTES TOKEN_ACTION = {5, 1};
constexpr uint32_t TOKEN_GET = 0;
constexpr uint32_t TOKEN_PUT = 1;
constexpr uint16_t REPLY_BUSY = 0x80;

constexpr uint32_t RECEIVE_ENABLE = Bit(0);

constexpr uint64_t kCommitUs = 120 * MILLISECOND;

struct TOKEN {
    // Null while the token is free. It is the port that the command names, which need not be the
    // function that issued the command.
    FUNCTION* Holder = nullptr;
    uint32_t BusyRequests = 0;
};

TOKEN& TokenOf(FUNCTION& function) { return function.Controller->State.Of<TOKEN>(); }

bool NamesWholeWordsInside(FUNCTION& function, const COMMAND& command) {
    const uint64_t address = GetBigEndian(command, BYTE_ADDRESS);
    const uint32_t count = GetBigEndian(command, BYTE_COUNT);
    // The address is held in 64 bits so that the sum can't wrap: 0xFFFFFFFE plus 2 would be 0 in
    // 32 bits and pass.
    return address % 2 == 0 && count % 2 == 0 && count != 0 && count <= MOST_BYTES &&
           address + count <= 2 * NvmWords(function);
}

uint16_t ReadShadowRam(FUNCTION& function, COMMAND& command) {
    if (GetBigEndian(command, LONG_LENGTH) != 6 || !NamesWholeWordsInside(function, command)) {
        return REPLY_REFUSED;
    }
    // The command counts bytes and the shadow RAM words. Address 0x10 with count 4 reads words 8
    // and 9 into bytes 12 to 15 of the command.
    const uint32_t first = GetBigEndian(command, BYTE_ADDRESS) / 2;
    const uint32_t count = GetBigEndian(command, BYTE_COUNT) / 2;
    for (uint32_t i = 0; i < count; i++) {
        Put(command.Bytes, {DATA + 2 * i, 2}, ReadNvm(function, first + i));
    }
    return REPLY_GOOD;
}

uint16_t WriteShadowRam(FUNCTION& function, COMMAND& command) {
    // Lengths count from byte 4: a read's 6 end with the byte count, a write's 10 with the one
    // data word at bytes 12 and 13.
    if (GetBigEndian(command, LONG_LENGTH) != 10 || GetBigEndian(command, BYTE_COUNT) != 2 ||
        !NamesWholeWordsInside(function, command)) {
        return REPLY_REFUSED;
    }
    WriteNvm(function, GetBigEndian(command, BYTE_ADDRESS) / 2, Get(command.Bytes, {DATA, 2}));
    return REPLY_GOOD;
}

uint16_t Commit(FUNCTION& function, COMMAND& command) {
    if (GetBigEndian(command, LONG_LENGTH) != 0) return REPLY_REFUSED;
    CommitShadowRam(function);
    command.Latency = kCommitUs;
    return REPLY_GOOD;
}

uint16_t DisableReceive(FUNCTION& function, COMMAND& command) {
    FUNCTION* port = PortNamedBy(function, command);
    if (GetBigEndian(command, COMMAND_LENGTH) != 1 || port == nullptr) return REPLY_REFUSED;
    // The port comes from the command, so one function can stop another's receiver. The other
    // control bits keep their values.
    WriteRegister(*port, RECEIVE_CONTROL, Cell(*port, RECEIVE_CONTROL) & ~RECEIVE_ENABLE);
    return REPLY_GOOD;
}

uint16_t PassToken(FUNCTION& function, COMMAND& command) {
    FUNCTION* port = PortNamedBy(function, command);
    if (GetBigEndian(command, COMMAND_LENGTH) != 2 || port == nullptr) return REPLY_REFUSED;
    TOKEN& token = TokenOf(function);
    const uint32_t action = GetBigEndian(command, TOKEN_ACTION);
    // A put by a port that isn't the holder falls through to the refusal below and leaves the
    // token where it is.
    if (action == TOKEN_PUT && token.Holder == port) {
        token.Holder = nullptr;
        return REPLY_GOOD;
    }
    if (action != TOKEN_GET) return REPLY_REFUSED;
    // Each get uses up one busy answer, even the holder's own. With a count of 2, two gets are
    // told busy and the third is decided by the holder.
    if (token.BusyRequests != 0) {
        token.BusyRequests--;
        return REPLY_BUSY;
    }
    // A get by the present holder succeeds again. There is no nesting: one put frees the token.
    if (token.Holder != nullptr && token.Holder != port) return REPLY_BUSY;
    token.Holder = port;
    return REPLY_GOOD;
}

void ResetToken(FUNCTION& function, RESET kind) {
    // Resetting a function that isn't the holder must not take the token from the one that is.
    // Resets other than power leave it held.
    if (kind == RESET::POWER && HoldsToken(function)) TokenOf(function).Holder = nullptr;
}

constexpr REGISTER kBlockedQueues[] = {
    {.Offset = 0x2FB0, .Count = 4, .ClearOnOne = ALL_BITS},
    {.Offset = 0x8130, .Count = 4, .ClearOnOne = ALL_BITS},
};

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<ReadShadowRam>(0x31),
    Command<WriteShadowRam>(0x33),
    Command<Commit>(0x36),
    Command<DisableReceive>(0xDE),
};

constexpr FIRMWARE_COMMAND kTokenCommands[] = {
    Command<PassToken>(0x0A),
};

}  // namespace

// Gives null when no function has the number, so callers must check before they use the port.
FUNCTION* PortNamedBy(FUNCTION& function, const COMMAND& command) {
    for (FUNCTION* port : function.Controller->Functions) {
        if (port->Number == GetBigEndian(command, COMMAND_PORT)) return port;
    }
    return nullptr;
}

bool HoldsToken(FUNCTION& function) { return TokenOf(function).Holder == &function; }

extern const TOPIC kFirmwareServicesTopic = {.Registers = kBlockedQueues, .Commands = kCommands};
extern const TOPIC kTokenTopic = {.Commands = kTokenCommands, .Reset = ResetToken};

}  // namespace lorvex_model

using namespace lorvex_model;

bool LorvexModelHoldsToken(MACHINE_DEVICE* device) { return HoldsToken(ENTRY(device).Function); }

void LorvexModelKeepToken(MACHINE_DEVICE* device, uint32_t requests) {
    const ENTRY entry(device);
    // The count belongs to the controller, so it applies to gets from its other functions too.
    TokenOf(entry.Function).BusyRequests = requests;
}
