// The firmware's commands beside those for the NVM: version, capabilities, addresses, the switch's
// resources and elements, registers.
#include <algorithm>
#include <set>

#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/qelt/flash.h"

namespace qelt_model {
namespace {

using brenq_model::COMMAND;

// Fields are given as first byte and length. Those for the command's own descriptor start at byte
// 16 or later; those below 16 belong to an entry or request in the data buffer.
constexpr BYTES FIRMWARE_BUILD = {20, 4};
constexpr BYTES FIRMWARE_MAJOR = {25, 1};
constexpr BYTES FIRMWARE_MINOR = {26, 1};
constexpr BYTES API_MAJOR = {29, 1};
constexpr BYTES API_MINOR = {30, 1};

constexpr uint16_t LIST_DEVICE_CAPABILITIES = 0x000B;
constexpr BYTES CAPABILITY_COUNT = {20, 4};
constexpr uint32_t CAPABILITY_BYTES = 32;
constexpr BYTES CAPABILITY_ID = {0, 2};
constexpr BYTES CAPABILITY_NUMBER = {4, 4};
constexpr BYTES CAPABILITY_LOGICAL = {8, 4};
constexpr BYTES CAPABILITY_PHYSICAL = {12, 4};
constexpr uint16_t RECEIVE_QUEUES = 0x41;
constexpr uint16_t TRANSMIT_QUEUES = 0x42;
constexpr uint32_t DEVICE_QUEUES = 2048;
constexpr uint32_t FUNCTION_QUEUES = 256;

constexpr BYTES ADDRESSES_VALID = {16, 2};
constexpr uint16_t FIRST_AND_SECOND_VALID = 0x50;
constexpr uint32_t ADDRESS_LIST_BYTES = 24;
constexpr BYTES FIRST_ADDRESS = {0, 6};
constexpr BYTES SECOND_ADDRESS = {12, 6};
constexpr uint64_t FACTORY_ADDRESS = 0x0000'B056'5402;  // the earliest byte is the lowest
// Both with the address's earliest byte as their most significant.
constexpr BYTES NEW_ADDRESS_START = {18, 2};
constexpr BYTES NEW_ADDRESS_END = {20, 4};

constexpr BYTES RESOURCE_TYPE = {0, 2};
constexpr BYTES RESOURCE_VALUE = {4, 2};
// Up to the end of RESOURCE_VALUE, the last field that is read: 4 + 2.
constexpr uint32_t RESOURCE_REQUEST_BYTES = 6;

constexpr BYTES ELEMENT = {16, 2};
constexpr uint32_t NUMBER_GIVEN = Bit(15);
// Eleven bits could name 2047, but AddElement accepts numbers below ELEMENT_LIMIT.
constexpr BITS ELEMENT_NUMBER = {10, 0};
constexpr BYTES ELEMENTS_USED = {20, 2};
constexpr BYTES ELEMENTS_FREE = {22, 2};
constexpr uint32_t ELEMENT_BYTES = 128;
constexpr uint32_t ELEMENT_LIMIT = 768;

constexpr BYTES TRIPLE_START = {16, 8};
constexpr BYTES TRIPLE_END = {24, 4};

constexpr uint32_t PORT_REPORT_BYTES = 536;
constexpr uint64_t PORT_REPORT_START = 0xA5A5'A5'81'0000'0F0F;

constexpr BYTES REGISTER_OFFSET = {20, 4};
constexpr BYTES REGISTER_HIGH_HALF = {24, 4};
constexpr BYTES REGISTER_VALUE = {28, 4};

// What one function's firmware remembers between commands. Reset puts it back as a whole.
struct FIRMWARE {
    uint64_t Address = 0;
    std::set<std::pair<uint16_t, uint16_t>> Resources;  // type and value
    // By element number; AddElement and UpdateElement see to it that each holds ELEMENT_BYTES.
    std::map<uint32_t, std::vector<uint8_t>> Elements;
    uint64_t TripleStart = 0;
    uint32_t TripleEnd = 0;
};

// Kept with the function, not the controller, so one function can neither see nor free what
// another has allocated.
FIRMWARE& FirmwareOf(FUNCTION& function) { return function.State.Of<FIRMWARE>(); }

// The function's number becomes the sixth and last byte, at bit 40, so that functions differ:
// function 3 gets 0x03 there.
uint64_t FactoryAddress(const FUNCTION& function) {
    return FACTORY_ADDRESS | uint64_t{function.Number} << 40;
}

uint16_t Accept(FUNCTION& function, COMMAND& command) { return BRENQ_MODEL_DONE; }

// For queries whose answer does not matter: the reply is as long as the host's buffer has room
// for.
uint16_t AcceptWithZeros(FUNCTION& function, COMMAND& command) {
    return command.NewReply(command.Room()) ? BRENQ_MODEL_DONE : BRENQ_MODEL_BAD_BUFFER;
}

// The switches belong to the controller and are read anew for each command, so a change shows in
// the next answer, on whichever function.
uint16_t GetVersion(FUNCTION& function, COMMAND& command) {
    const BRENQ_MODEL_SWITCHES& switches = SwitchesOf(*function.Controller);
    command.Put(FIRMWARE_BUILD, switches.FirmwareBuild);
    command.Put(FIRMWARE_MAJOR, switches.FirmwareMajor);
    command.Put(FIRMWARE_MINOR, switches.FirmwareMinor);
    command.Put(API_MAJOR, switches.ApiMajor);
    command.Put(API_MINOR, switches.ApiMinor);
    return BRENQ_MODEL_DONE;
}

// The count is that of the whole list, also when the buffer takes only its beginning.
uint16_t ListCapabilities(FUNCTION& function, COMMAND& command) {
    const bool of_device = command.Request.Opcode() == LIST_DEVICE_CAPABILITIES;
    const uint32_t queues = of_device ? DEVICE_QUEUES : FUNCTION_QUEUES;
    // Functions get adjoining ranges: function 2 has queues 512 to 767. The 2048 of the device are
    // enough for eight functions.
    const uint32_t first = of_device ? 0 : function.Number * FUNCTION_QUEUES;
    std::vector<BRENQ_MODEL_CAPABILITY> list = {{RECEIVE_QUEUES, queues, 0, first},
                                                {TRANSMIT_QUEUES, queues, 0, first}};
    const auto& extra = SwitchesOf(*function.Controller).ExtraCapabilities;
    // The extra ones come last, so they are the first to be cut off when the buffer is short.
    list.insert(list.end(), extra.begin(), extra.end());

    // Whole entries only: room for 40 bytes takes one entry of 32. The length then says 32 and the
    // count still 2, which tells the host to come back with a larger buffer.
    const size_t count = std::min<size_t>(list.size(), command.Room() / CAPABILITY_BYTES);
    uint8_t* element = command.NewReply(count * CAPABILITY_BYTES);
    if (!element) return BRENQ_MODEL_BAD_BUFFER;
    for (size_t i = 0; i < count; i++, element += CAPABILITY_BYTES) {
        Put(element, CAPABILITY_ID, list[i].Id);
        Put(element, CAPABILITY_NUMBER, list[i].Number);
        Put(element, CAPABILITY_LOGICAL, list[i].Logical);
        Put(element, CAPABILITY_PHYSICAL, list[i].Physical);
    }
    command.Put(brenq_model::DESCRIPTOR_LENGTH, command.Reply.size());
    command.Put(CAPABILITY_COUNT, list.size());
    return BRENQ_MODEL_DONE;
}

// The first address is the one in use, which SetAddress changes; the second stays the factory's.
// The bytes between and after them are not set here.
uint16_t GetAddresses(FUNCTION& function, COMMAND& command) {
    uint8_t* list = command.NewReply(ADDRESS_LIST_BYTES);
    if (!list) return BRENQ_MODEL_BAD_BUFFER;
    Put(list, FIRST_ADDRESS, FirmwareOf(function).Address);
    Put(list, SECOND_ADDRESS, FactoryAddress(function));
    command.Put(ADDRESSES_VALID, FIRST_AND_SECOND_VALID);
    return BRENQ_MODEL_DONE;
}

uint16_t SetAddress(FUNCTION& function, COMMAND& command) {
    const uint64_t reversed =
        uint64_t{command.Get(NEW_ADDRESS_START)} << 32 | command.Get(NEW_ADDRESS_END);
    // The swap leaves the six bytes at the top and the shift brings them down, the earliest now
    // lowest as in FACTORY_ADDRESS: 0x0102 and 0x03040506 give 0x060504030201.
    FirmwareOf(function).Address = __builtin_bswap64(reversed) >> 16;
    return BRENQ_MODEL_DONE;
}

// The lowest value of its type that is free, from 1 on.
uint16_t AllocateResource(FUNCTION& function, COMMAND& command) {
    if (command.Data.size() < RESOURCE_REQUEST_BYTES) return BRENQ_MODEL_BAD_BUFFER;
    const uint16_t type = Get(command.Data.data(), RESOURCE_TYPE);
    uint16_t value = 1;
    // The set refuses a pair it already holds, so the loop stops at the first gap: with 1 and 3
    // taken, it gives 2. After 65535 the value wraps to 0, which means that the type is used up; 0
    // itself is not handed out.
    while (!FirmwareOf(function).Resources.emplace(type, value).second) {
        if (++value == 0) return BRENQ_MODEL_NO_ROOM;
    }
    // The answer is the request with the value filled in, so the type and any further bytes come
    // back unchanged.
    command.Reply = command.Data;
    Put(command.Reply.data(), RESOURCE_VALUE, value);
    return BRENQ_MODEL_DONE;
}

// Type and value must both match. Freeing the same pair twice gives BRENQ_MODEL_NOT_FOUND the
// second time.
uint16_t FreeResource(FUNCTION& function, COMMAND& command) {
    if (command.Data.size() < RESOURCE_REQUEST_BYTES) return BRENQ_MODEL_BAD_BUFFER;
    const uint8_t* request = command.Data.data();
    const bool found = FirmwareOf(function).Resources.erase(
        {Get(request, RESOURCE_TYPE), Get(request, RESOURCE_VALUE)});
    return found ? BRENQ_MODEL_DONE : BRENQ_MODEL_NOT_FOUND;
}

// Also the last step of the other element commands, which call it after their change so that the
// host gets the new counts. Numbers stay below ELEMENT_LIMIT, so the subtraction cannot go below
// zero.
uint16_t CountElements(FUNCTION& function, COMMAND& command) {
    const size_t used = FirmwareOf(function).Elements.size();
    command.Put(ELEMENTS_USED, used);
    command.Put(ELEMENTS_FREE, ELEMENT_LIMIT - used);
    return BRENQ_MODEL_DONE;
}

// Null both when the element does not exist and when the host has not set NUMBER_GIVEN; 0x8005
// names element 5, plain 0x0005 names none. The pointer holds until the element is erased.
std::vector<uint8_t>* FindElement(FUNCTION& function, const COMMAND& command) {
    auto& elements = FirmwareOf(function).Elements;
    const auto found = elements.find(ELEMENT_NUMBER.Of(command.Get(ELEMENT)));
    const bool named = command.Get(ELEMENT) & NUMBER_GIVEN;
    return named && found != elements.end() ? &found->second : nullptr;
}

uint16_t AddElement(FUNCTION& function, COMMAND& command) {
    if (command.Data.size() != ELEMENT_BYTES) return BRENQ_MODEL_BAD_BUFFER;
    auto& elements = FirmwareOf(function).Elements;
    uint32_t number = ELEMENT_NUMBER.Of(command.Get(ELEMENT));
    if (!(command.Get(ELEMENT) & NUMBER_GIVEN)) {
        // The lowest free number from 1 on. Element 0 exists only if the host asks for it by
        // number.
        for (number = 1; elements.contains(number);) number++;
    }
    // The limit is checked first, so a number that is too high leaves no entry behind. A given
    // number that is already taken also ends here, and the old element keeps its bytes.
    if (number >= ELEMENT_LIMIT || !elements.emplace(number, command.Data).second) {
        return BRENQ_MODEL_NO_ROOM;
    }
    // In the form that the later commands expect: the first automatic number comes back as 0x8001.
    command.Put(ELEMENT, NUMBER_GIVEN | number);
    return CountElements(function, command);
}

uint16_t UpdateElement(FUNCTION& function, COMMAND& command) {
    std::vector<uint8_t>* element = FindElement(function, command);
    // A missing element is reported before a wrong length.
    if (!element) return BRENQ_MODEL_NOT_FOUND;
    if (command.Data.size() != ELEMENT_BYTES) return BRENQ_MODEL_BAD_BUFFER;
    *element = command.Data;
    return CountElements(function, command);
}

uint16_t QueryElement(FUNCTION& function, COMMAND& command) {
    const std::vector<uint8_t>* element = FindElement(function, command);
    if (!element) return BRENQ_MODEL_NOT_FOUND;
    // Called for its check of the buffer; the line below replaces the reply with a copy of the
    // same length.
    if (!command.NewReply(ELEMENT_BYTES)) return BRENQ_MODEL_BAD_BUFFER;
    command.Reply = *element;
    return CountElements(function, command);
}

uint16_t FreeElement(FUNCTION& function, COMMAND& command) {
    if (!FindElement(function, command)) return BRENQ_MODEL_NOT_FOUND;
    // FindElement has made sure that NUMBER_GIVEN is set and the element is there.
    FirmwareOf(function).Elements.erase(ELEMENT_NUMBER.Of(command.Get(ELEMENT)));
    return CountElements(function, command);
}

// The twelve bytes are kept as they came, split 8 and 4 as in the descriptor, for GetTriple to
// hand back.
uint16_t SetTriple(FUNCTION& function, COMMAND& command) {
    FirmwareOf(function).TripleStart = Get(command.Request.Bytes, TRIPLE_START);
    FirmwareOf(function).TripleEnd = command.Get(TRIPLE_END);
    return BRENQ_MODEL_DONE;
}

uint16_t GetTriple(FUNCTION& function, COMMAND& command) {
    command.Put(TRIPLE_START, FirmwareOf(function).TripleStart);
    command.Put(TRIPLE_END, FirmwareOf(function).TripleEnd);
    return BRENQ_MODEL_DONE;
}

// Only the first eight bytes of the report are given a value here.
uint16_t QueryPort(FUNCTION& function, COMMAND& command) {
    uint8_t* report = command.NewReply(PORT_REPORT_BYTES);
    if (!report) return BRENQ_MODEL_BAD_BUFFER;
    Put(report, {0, 8}, PORT_REPORT_START);
    return BRENQ_MODEL_DONE;
}

// Guards GetRegister and SetRegister alike: the offset must lie in the chip's register space and
// be a multiple of 4, so 0x1002 is refused.
bool NamesRegister(const FUNCTION& function, const COMMAND& command) {
    const uint32_t offset = command.Get(REGISTER_OFFSET);
    return offset < function.Chip->RegisterSpace && offset % 4 == 0;
}

uint16_t GetRegister(FUNCTION& function, COMMAND& command) {
    if (!NamesRegister(function, command)) return BRENQ_MODEL_BAD_PARAMETER;
    // The registers are read as 32 bits, so the upper half is cleared rather than left with what
    // the host sent.
    command.Put(REGISTER_HIGH_HALF, 0);
    command.Put(REGISTER_VALUE, ReadRegister(function, command.Get(REGISTER_OFFSET)));
    return BRENQ_MODEL_DONE;
}

uint16_t SetRegister(FUNCTION& function, COMMAND& command) {
    if (!NamesRegister(function, command)) return BRENQ_MODEL_BAD_PARAMETER;
    WriteRegister(function, command.Get(REGISTER_OFFSET), command.Get(REGISTER_VALUE));
    return BRENQ_MODEL_DONE;
}

// Ties opcodes to handlers. A handler may stand for several opcodes; ListCapabilities looks at the
// opcode to tell its two apart.
constexpr FIRMWARE_COMMAND kCommands[] = {
    // clang-format off
    Command<GetVersion>(0x0001),
    Command<ListCapabilities>(0x000A), Command<ListCapabilities>(LIST_DEVICE_CAPABILITIES),
    Command<GetAddresses>(0x0107), Command<SetAddress>(0x0108),
    Command<AllocateResource>(0x0208), Command<FreeResource>(0x0209),
    Command<AddElement>(0x0210), Command<UpdateElement>(0x0211),
    Command<QueryElement>(0x0212), Command<FreeElement>(0x0213),
    Command<SetTriple>(0x0280), Command<GetTriple>(0x0281),
    Command<QueryPort>(0x0600),
    Command<GetRegister>(0xFF03), Command<SetRegister>(0xFF04),

    // Without any effect that the host could see.
    Command<Accept>(0x0002), Command<Accept>(0x0003), Command<Accept>(0x0203), Command<Accept>(0xFF07),
    Command<AcceptWithZeros>(0x02A0), Command<AcceptWithZeros>(0x02A1), Command<AcceptWithZeros>(0x02A2),
    Command<AcceptWithZeros>(0x0C20),
    // clang-format on
};

bool Create(FUNCTION& function) {
    // This runs for each function that is created and writes to the shared switches, so another
    // ApiMajor has to be set after creation.
    SwitchesOf(*function.Controller).ApiMajor = 0;
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // Relies on RESET being ordered from weak to strong: lesser resets keep addresses, resources
    // and elements.
    if (kind < RESET::FIRMWARE) return;
    FirmwareOf(function) = {};
    // Has to follow the clearing, which leaves the address at zero. An address from SetAddress is
    // lost here.
    FirmwareOf(function).Address = FactoryAddress(function);
}

}  // namespace

extern const TOPIC kFirmwareTopic = {.Commands = kCommands, .Create = Create, .Reset = Reset};

}  // namespace qelt_model
