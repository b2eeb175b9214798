// The firmware's general commands: version, registers, MAC addresses, and those that it only
// accepts.
#include <optional>

#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/brenq/forwarding.h"
#include "machine/models/brenq/shadow_ram.h"

namespace brenq_model {
namespace {

constexpr BYTES FIRMWARE_BUILD = {20, 4};
constexpr BYTES FIRMWARE_MAJOR = {24, 2};
constexpr BYTES FIRMWARE_MINOR = {26, 2};
constexpr BYTES API_MAJOR = {28, 2};
constexpr BYTES API_MINOR = {30, 2};

constexpr BYTES REGISTER_OFFSET = {20, 4};
constexpr BYTES REGISTER_HIGH_HALF = {24, 4};
constexpr BYTES REGISTER_VALUE = {28, 4};

// The window shows a function the register of its own port. The firmware's commands see those of
// all ports in a row.
constexpr uint32_t kPortRegisters[] = {0x8'C260, 0x1E'2000, 0x1E'2420, 0x1E'3050};

// For these the commands' address counts from the asking function: port p adds 4p to it.
constexpr REGISTER kFunctionRegisters[] = {
    {0x3'0000, 0x600},  // three rows for each vector
    {0x3'5000},        {0x3'8000, 3, 0x80}, {0x3'8400, 2, 0x100}, {0x3'8800},
    {0x3'A000, 0x200}, {0x3'C000, 0x200},   {0x10'4000, 0x800},
};

// The eight bytes of the request that Echo hands back unchanged.
constexpr BYTES COOKIES = {8, 8};
constexpr uint64_t ECHO_TIME = 200;

constexpr BYTES ADDRESSES_VALID = {16, 2};
constexpr uint16_t LAN_ADDRESS_VALID = 0x10;
constexpr uint16_t PORT_ADDRESS_VALID = 0x40;
constexpr uint32_t ADDRESS_LIST_BYTES = 24;
constexpr BYTES LAN_ADDRESS = {0, 6};
constexpr BYTES PORT_ADDRESS = {12, 6};
// Both with the address's earliest byte as their most significant.
constexpr BYTES NEW_ADDRESS_START = {18, 2};
constexpr BYTES NEW_ADDRESS_END = {20, 4};

// What SetAddress has stored, kept for each function. While it is empty, LanAddress reads the
// shadow RAM.
struct ADDRESSES {
    std::optional<uint64_t> Lan;  // in place of the NVM's
};

uint16_t Accept(FUNCTION& function, COMMAND& command) { return BRENQ_MODEL_DONE; }

// The reply is as large as the host's buffer allows. Without a buffer for it, the command fails.
uint16_t AcceptWithZeros(FUNCTION& function, COMMAND& command) {
    return command.NewReply(command.Room()) ? BRENQ_MODEL_DONE : BRENQ_MODEL_BAD_BUFFER;
}

uint16_t GetVersion(FUNCTION& function, COMMAND& command) {
    const BRENQ_MODEL_SWITCHES& switches = SwitchesOf(*function.Controller);
    command.Put(FIRMWARE_BUILD, switches.FirmwareBuild);
    command.Put(FIRMWARE_MAJOR, switches.FirmwareMajor);
    command.Put(FIRMWARE_MINOR, switches.FirmwareMinor);
    command.Put(API_MAJOR, switches.ApiMajor);
    command.Put(API_MINOR, switches.ApiMinor);
    return BRENQ_MODEL_DONE;
}

uint16_t Echo(FUNCTION& function, COMMAND& command) {
    BRENQ_MODEL_DESCRIPTOR event = NewEvent(command.Request.Opcode());
    Put(event.Bytes, COOKIES, Get(command.Request.Bytes, COOKIES));
    // The command is finished before its event arrives. The queue and the event are captured by
    // value, because `command` is only a reference and may be gone by then; the function has to
    // outlive the delay.
    After(function, ECHO_TIME,
          [&function, queue = command.Queue, event] { PostEvent(function, queue, event); });
    return BRENQ_MODEL_DONE;
}

// The offset has to be that of a whole 32-bit register inside the register space. Both register
// commands check this before TargetOf.
bool NamesRegister(const COMMAND& command) {
    return command.Get(REGISTER_OFFSET) < REGISTER_SPACE && command.Get(REGISTER_OFFSET) % 4 == 0;
}

struct TARGET {
    FUNCTION& Function;
    uint32_t Offset;
};

// Turns the address in a command into a function and the offset in that function's window. An
// address that neither table knows goes unchanged to the asking function.
TARGET TargetOf(FUNCTION& function, const COMMAND& command) {
    const uint32_t offset = command.Get(REGISTER_OFFSET);
    for (const REGISTER& row : kFunctionRegisters) {
        // For port 2, address 0x3'0008 gives 0 and so the register at 0x3'0000. An address below
        // the row wraps around to a huge number, which fails the comparison with Count.
        const uint32_t within = offset - 4 * function.Port - row.Offset;
        if (within % row.Stride == 0 && within / row.Stride < row.Count) {
            return {function, row.Offset + within};
        }
    }
    for (const uint32_t first : kPortRegisters) {
        // The asking function comes first, because several functions can share a port and the loop
        // below would take the first of them.
        if (offset == first + 4 * function.Port) return {function, first};
        for (FUNCTION* other : function.Controller->Functions) {
            // From port 0, the address 0x8'C264 leads to a function on port 1 and its register
            // 0x8'C260.
            if (offset == first + 4 * other->Port) return {*other, first};
        }
    }
    // Also reached for the register of a port that has no function.
    return {function, offset};
}

uint16_t GetRegister(FUNCTION& function, COMMAND& command) {
    if (!NamesRegister(command)) return BRENQ_MODEL_BAD_PARAMETER;
    // Registers have 32 bits, so the upper half of the value is zero. SetRegister ignores that
    // half.
    command.Put(REGISTER_HIGH_HALF, 0);
    const TARGET target = TargetOf(function, command);
    command.Put(REGISTER_VALUE, ReadRegister(target.Function, target.Offset));
    return BRENQ_MODEL_DONE;
}

uint16_t SetRegister(FUNCTION& function, COMMAND& command) {
    if (!NamesRegister(command)) return BRENQ_MODEL_BAD_PARAMETER;
    const TARGET target = TargetOf(function, command);
    WriteRegister(target.Function, target.Offset, command.Get(REGISTER_VALUE));
    return BRENQ_MODEL_DONE;
}

// The address's first byte becomes the lowest: the words 0x5402, 0x3B00 and 0x0300 give
// 0x0300'3B00'5402. The third word has its own place because port addresses are stored in two
// parts.
uint64_t AddressFromWords(CONTROLLER& controller, uint32_t first, uint32_t third) {
    return ShadowWord(controller, first) | uint64_t{ShadowWord(controller, first + 1)} << 16 |
           uint64_t{ShadowWord(controller, third)} << 32;
}

uint64_t StoredLanAddress(FUNCTION& function) {
    CONTROLLER& controller = *function.Controller;
    const uint32_t link = ShadowWord(controller, FUNCTION_TABLE_POINTER) + LAN_ADDRESS_LINK;
    // The link counts from its own word; the 1 skips the list's length, and each function has four
    // words. In the factory image, function 2 finds its address at 0x0289.
    const uint32_t first = link + ShadowWord(controller, link) + 1 + 4 * function.Number;
    return AddressFromWords(controller, first, first + 2);
}

uint64_t StoredPortAddress(FUNCTION& function) {
    CONTROLLER& controller = *function.Controller;
    const auto word_of_port = [&](uint32_t table_entry) {
        const uint32_t entry = ShadowWord(controller, ADDRESS_TABLE_POINTER) + table_entry;
        // The two words of the table entry add up to the section's first entry, and each port has
        // two words there.
        return ShadowWord(controller, entry) + ShadowWord(controller, entry + 1) +
               2 * function.Port;
    };
    return AddressFromWords(controller, word_of_port(PORT_ADDRESS_ENTRY),
                            word_of_port(PORT_ADDRESS_END_ENTRY));
}

// The LAN address may be one that the host has set, while the port's always comes from the shadow
// RAM. Only these two are marked valid; the rest of the list is not filled in here.
uint16_t GetAddresses(FUNCTION& function, COMMAND& command) {
    uint8_t* list = command.NewReply(ADDRESS_LIST_BYTES);
    if (!list) return BRENQ_MODEL_BAD_BUFFER;
    Put(list, LAN_ADDRESS, LanAddress(function));
    Put(list, PORT_ADDRESS, StoredPortAddress(function));
    command.Put(ADDRESSES_VALID, LAN_ADDRESS_VALID | PORT_ADDRESS_VALID);
    return BRENQ_MODEL_DONE;
}

uint16_t SetAddress(FUNCTION& function, COMMAND& command) {
    // Brings the address into the order that AddressFromWords gives. For 02:54:00:3B:00:07 the
    // halves are 0x0254 and 0x003B'0007, and the swap and shift make 0x0700'3B00'5402 of them.
    const uint64_t reversed =
        uint64_t{command.Get(NEW_ADDRESS_START)} << 32 | command.Get(NEW_ADDRESS_END);
    // Changes only the model's state, not the shadow RAM, so the stored address is back after a
    // firmware reset.
    function.State.Of<ADDRESSES>().Lan = __builtin_bswap64(reversed) >> 16;
    return BRENQ_MODEL_DONE;
}

// Reading and writing registers each have two opcodes with the same handler, so a change to one
// handler affects both.
constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<GetVersion>(0x0001), Command<GetAddresses>(0x0107), Command<SetAddress>(0x0108),
    Command<GetRegister>(0x0206), Command<SetRegister>(0x0207), Command<GetRegister>(0xFF03),
    Command<SetRegister>(0xFF04), Command<Echo>(0x0803),

    // Without any effect that the host could see.
    // clang-format off
    Command<Accept>(0x0002), Command<Accept>(0x0003), Command<Accept>(0x0004),
    Command<Accept>(0x0104), Command<Accept>(0x0105), Command<Accept>(0x0110), Command<Accept>(0x0120), Command<Accept>(0x0121),
    Command<Accept>(0x0201), Command<Accept>(0x0202), Command<Accept>(0x0203), Command<Accept>(0x0205), Command<Accept>(0x0220),
    Command<Accept>(0x0252), Command<Accept>(0x0253), Command<Accept>(0x0255), Command<Accept>(0x0256), Command<Accept>(0x0257),
    Command<Accept>(0x0258), Command<Accept>(0x0259), Command<Accept>(0x0260), Command<Accept>(0x0261),
    Command<Accept>(0x0301), Command<Accept>(0x0302),
    Command<Accept>(0x0400), Command<Accept>(0x0406), Command<Accept>(0x0407), Command<Accept>(0x0410), Command<Accept>(0x0413),
    Command<Accept>(0x0414), Command<Accept>(0x0415), Command<Accept>(0x0416), Command<Accept>(0x0417), Command<Accept>(0x041C),
    Command<Accept>(0x041D),
    Command<Accept>(0x0614), Command<Accept>(0x0616), Command<Accept>(0x0618),
    Command<Accept>(0x0905), Command<Accept>(0x0906),
    Command<Accept>(0x0A01), Command<Accept>(0x0A02), Command<Accept>(0x0A03), Command<Accept>(0x0A04), Command<Accept>(0x0A05),
    Command<Accept>(0x0A06), Command<Accept>(0x0A08), Command<Accept>(0x0A09),
    Command<Accept>(0xFF07),
    Command<AcceptWithZeros>(0x0204), Command<AcceptWithZeros>(0x0408), Command<AcceptWithZeros>(0x040A),
    Command<AcceptWithZeros>(0x0418), Command<AcceptWithZeros>(0x0419), Command<AcceptWithZeros>(0x041A),
    Command<AcceptWithZeros>(0x0A00), Command<AcceptWithZeros>(0x0A07),
    Command<AcceptWithZeros>(0xFF08),
    // clang-format on
};

void Reset(FUNCTION& function, RESET kind) {
    // Relies on the order of RESET: kinds below FIRMWARE keep the address that the host has set.
    if (kind >= RESET::FIRMWARE) function.State.Of<ADDRESSES>() = {};
}

}  // namespace

// Without extern, a const at namespace scope would be visible in this source file alone.
extern const TOPIC kFirmwareTopic = {.Commands = kCommands, .Reset = Reset};

uint64_t LanAddress(FUNCTION& function) {
    // The stored address is read even when the host has set one, since the argument of value_or is
    // always evaluated.
    return function.State.Of<ADDRESSES>().Lan.value_or(StoredLanAddress(function));
}

}  // namespace brenq_model
