// The Toeplitz hash of received packets, and the table that turns it into a queue. Key and table
// lie in registers, which the firmware's commands reach too.
#include <algorithm>

#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/brenq/forwarding.h"
#include "machine/parts/rss_hash.h"

namespace brenq_model {
namespace {

struct BYTE_ARRAY {
    uint32_t First;  // four bytes to a register, the first one lowest
    uint32_t Size;
};
constexpr uint32_t ARRAY_STRIDE = 128;
constexpr BYTE_ARRAY KEY = {0x24'4800, 52};
constexpr BYTE_ARRAY TABLE = {0x24'0000, 512};

constexpr uint32_t FILTER_CONTROL = 0x1C'0AC0;
constexpr uint32_t WHOLE_TABLE = Bit(16);
constexpr uint32_t SMALL_TABLE_SIZE = 128;

constexpr uint32_t HASHED_KINDS = 0x24'5900;
constexpr uint32_t HASHED_KINDS_HIGH = 0x24'5980;

uint8_t ByteOf(FUNCTION& function, BYTE_ARRAY array, uint32_t index) {
    return Cell(function, array.First + ARRAY_STRIDE * (index / 4)) >> 8 * (index % 4);
}

template <BYTE_ARRAY array>
uint16_t WriteArray(FUNCTION& function, COMMAND& command) {
    if (command.Data.empty()) return BRENQ_MODEL_BAD_BUFFER;
    const uint32_t size = std::min<uint32_t>(command.Data.size(), array.Size);
    for (uint32_t i = 0; i < size / 4; i++) {
        Cell(function, array.First + ARRAY_STRIDE * i) = Get(command.Data.data(), {4 * i, 4});
    }
    return BRENQ_MODEL_DONE;
}

template <BYTE_ARRAY array>
uint16_t ReadArray(FUNCTION& function, COMMAND& command) {
    const uint32_t size = std::min(command.Room(), array.Size);
    uint8_t* reply = command.NewReply(size);
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    for (uint32_t i = 0; i < size; i++) reply[i] = ByteOf(function, array, i);
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<WriteArray<KEY>>(0x0B02),
    Command<WriteArray<TABLE>>(0x0B03),
    Command<ReadArray<KEY>>(0x0B04),
    Command<ReadArray<TABLE>>(0x0B05),
};

}  // namespace

extern const TOPIC kReceiveScalingTopic = {.Commands = kCommands};

// The kinds of packet are not told apart: all IP is hashed, TCP with its ports.
std::optional<uint32_t> HashOf(FUNCTION& function, const FRAME& frame,
                               const MACHINE_HEADERS& headers) {
    if (headers.Network == MACHINE_NETWORK::OTHER) return std::nullopt;
    if (Cell(function, HASHED_KINDS) == 0 || Cell(function, HASHED_KINDS_HIGH) == 0) {
        return std::nullopt;
    }
    uint8_t key[KEY.Size];
    for (uint32_t i = 0; i < KEY.Size / 4; i++) {
        Put(key, {4 * i, 4}, Cell(function, KEY.First + ARRAY_STRIDE * i));
    }
    return MachineRssHash(key, frame.Bytes, headers, headers.Transport == MACHINE_TRANSPORT::TCP);
}

uint32_t TableEntry(FUNCTION& function, uint32_t hash) {
    const uint32_t size =
        Cell(function, FILTER_CONTROL) & WHOLE_TABLE ? TABLE.Size : SMALL_TABLE_SIZE;
    return ByteOf(function, TABLE, hash % size);
}

}  // namespace brenq_model
