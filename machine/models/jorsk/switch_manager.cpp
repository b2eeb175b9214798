// The switch manager at the far end of a physical function's second mailbox. It looks at the
// function's header only when it was signalled, and takes whole messages only.
#include <deque>

#include "machine/models/jorsk/controller.h"

namespace jorsk_model {
namespace {

constexpr uint32_t MANAGER_HALF = Word(0x1'8400);
constexpr uint32_t FUNCTION_HALF = Word(0x1'8600);
constexpr uint32_t CONTROL = Word(0x1'8842);
constexpr uint32_t DATA_WORDS = 511;  // behind the header; an index is a word's number

constexpr BITS HEADER_ERROR = {31, 28};
constexpr BITS HEADER_HEAD = {27, 16};
constexpr BITS HEADER_VERSION = {15, 12};
constexpr BITS HEADER_TAIL = {11, 0};

constexpr BITS ITEM_LENGTH = {31, 20};
constexpr uint32_t ITEM_IS_MESSAGE = Bit(16);
constexpr BITS ITEM_ID = {15, 0};

constexpr uint32_t XCAST_MODE = 1;
constexpr uint32_t ADDRESS = 2;
constexpr uint32_t PORT_MAP = 0x100;
constexpr uint32_t PORTS_ON = 0x200;
constexpr uint32_t PORTS_OFF = 0x201;

constexpr uint64_t kAnswerUs = 40;

// Head is the next word to read from the function's half, Tail the next to write in the manager's,
// and FunctionHead how far the function says it has read. Equal indices mean that nothing is
// unread. Waiting keeps messages in order until there is room.
struct CONNECTION {
    bool IsOpen = false;
    uint32_t Head = 1;
    uint32_t Tail = 1;
    uint32_t FunctionHead = 1;
    std::deque<JORSK_MODEL_MESSAGE> Waiting;
};

// Indices run from 1 to 511 and wrap past the header at word 0: three words on from 510 is 2.
uint32_t Ahead(uint32_t index, uint32_t words) { return (index - 1 + words) % DATA_WORDS + 1; }
// DATA_WORDS is added first so that the unsigned difference cannot go below zero: from 510 to 2 is
// (2 + 511 - 510) % 511 = 3.
uint32_t Distance(uint32_t from, uint32_t to) { return (to + DATA_WORDS - from) % DATA_WORDS; }
bool IsIndex(uint32_t index) { return index >= 1 && index <= DATA_WORDS; }

// Builds a reply of a message header and an item with the error record; a port map request gets a
// second item with the map. Other ids are recorded by Receive but not answered.
void Answer(FUNCTION& function, uint32_t id) {
    if (id != XCAST_MODE && id != ADDRESS && id != PORT_MAP && id != PORTS_ON && id != PORTS_OFF) {
        return;
    }
    const JORSK_MODEL_MANAGER& manager = function.State.Of<JORSK_MODEL_MANAGER>();
    JORSK_MODEL_MESSAGE reply = {id | ITEM_IS_MESSAGE,
                                 ITEM_LENGTH.With(sizeof manager.ErrorRecord)};
    for (const uint32_t word : manager.ErrorRecord) reply.push_back(word);
    if (id == PORT_MAP) reply.insert(reply.end(), {ITEM_LENGTH.With(4) | 1, manager.Map});
    // The length is filled in last because it depends on the items: a port map reply has 11 words,
    // hence 4 * 10 = 40 bytes behind its header.
    reply[0] |= ITEM_LENGTH.With(4 * (static_cast<uint32_t>(reply.size()) - 1));
    function.State.Of<CONNECTION>().Waiting.push_back(reply);
}

// False: the chunk ends within a message.
bool Receive(FUNCTION& function, CONNECTION& connection, uint32_t function_tail) {
    while (connection.Head != function_tail) {
        const uint32_t header = Cell(function, FUNCTION_HALF + Word(connection.Head));
        // The length is in bytes and is rounded up to words: 5 bytes make 1 + 2 = 3 words with the
        // header. The test below compares this with what was sent before a word is copied.
        const uint32_t words = 1 + (ITEM_LENGTH.Of(header) + 3) / 4;
        if (words > Distance(connection.Head, function_tail)) return false;
        JORSK_MODEL_MESSAGE message;
        for (uint32_t n = 0; n < words; ++n) {
            message.push_back(Cell(function, FUNCTION_HALF + Word(Ahead(connection.Head, n))));
        }
        // Head moves by whole messages, so it always stands on a message header.
        connection.Head = Ahead(connection.Head, words);
        function.State.Of<JORSK_MODEL_MANAGER>().Received.push_back(message);
        Answer(function, ITEM_ID.Of(header));
    }
    return true;
}

void Publish(FUNCTION& function, const CONNECTION& connection, uint32_t signals,
             bool error = false) {
    // The indices are in place before the signal, so a function that is interrupted finds the new
    // ones. A closed connection shows version 0, with both indices back at 1.
    Cell(function, MANAGER_HALF) = HEADER_ERROR.With(error) | HEADER_HEAD.With(connection.Head) |
                                   HEADER_VERSION.With(connection.IsOpen) |
                                   HEADER_TAIL.With(connection.Tail);
    SignalMailbox(function, CONTROL, signals);
}

// The function acknowledges only what is requested, so the request stands while words are unread.
void Transmit(FUNCTION& function, CONNECTION& connection) {
    const auto unread = [&] { return Distance(connection.FunctionHead, connection.Tail); };
    auto& waiting = connection.Waiting;
    // At most 510 of the 511 words may be unread, since a full ring would have equal indices and
    // look empty. A message that does not fit yet holds back those behind it.
    for (; !waiting.empty() && unread() + waiting.front().size() < DATA_WORDS;
         waiting.pop_front()) {
        for (const uint32_t word : waiting.front()) {
            Cell(function, MANAGER_HALF + Word(connection.Tail)) = word;
            connection.Tail = Ahead(connection.Tail, 1);
        }
    }
    Publish(function, connection, MAILBOX_ACKNOWLEDGE | (unread() != 0 ? MAILBOX_REQUEST : 0));
}

void Serve(FUNCTION& function) {
    // The signal is lost, not put off: nothing calls Serve again until the function signals anew.
    if (!function.State.Of<JORSK_MODEL_MANAGER>().Listens) return;
    CONNECTION& connection = function.State.Of<CONNECTION>();
    const uint32_t header = Cell(function, FUNCTION_HALF);
    if (HEADER_ERROR.Of(header) != 0 || HEADER_VERSION.Of(header) == 0) {
        // An error or version 0 from the function starts the connection afresh, which also drops
        // the messages still waiting.
        connection = {};
        return Publish(function, connection, MAILBOX_REQUEST);
    }

    const uint32_t head = HEADER_HEAD.Of(header);
    const uint32_t tail = HEADER_TAIL.Of(header);
    // The function's head may advance toward Tail but not go back or pass it. With FunctionHead 5
    // and Tail 9, a head of 7 leaves 2 unread and is accepted; a head of 3 would make 6, more than
    // the 4 there were.
    const bool is_sound =
        HEADER_VERSION.Of(header) == 1 && IsIndex(head) && IsIndex(tail) &&
        Distance(head, connection.Tail) <= Distance(connection.FunctionHead, connection.Tail);
    if (!is_sound || !Receive(function, connection, tail)) {
        connection = {};
        return Publish(function, connection, MAILBOX_REQUEST, true);
    }
    connection.IsOpen = true;
    // Must come before Transmit, which works out its room from it.
    connection.FunctionHead = head;
    Transmit(function, connection);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    ControlMailbox(function, offset, value);
    if (EndpointOf(function).IsTestPlatform) return;
    // Switching the interrupt on or off is no signal and calls for no answer. Serve reads the
    // header when the delay is over, so it sees what stands there then.
    if ((value & (MAILBOX_REQUEST | MAILBOX_ACKNOWLEDGE)) == 0) return;
    After(function, kAnswerUs, [&function] { Serve(function); });
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .Write = WriteControl},
};

void Reset(FUNCTION& function, RESET kind) {
    // The connection outlasts a function reset; the next header the function sends decides whether
    // it goes on.
    if (kind == RESET::POWER) function.State.Of<CONNECTION>() = {};
}

}  // namespace

extern const TOPIC kSwitchManagerTopic = {.Registers = kRegisters, .Reset = Reset};

}  // namespace jorsk_model

using namespace jorsk_model;

JORSK_MODEL_MANAGER& JorskModelManager(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<JORSK_MODEL_MANAGER>();
}

// While the connection is closed the message waits for Serve to open it. A header with version 0
// or an error in the meantime discards it.
void JorskModelManagerSends(MACHINE_DEVICE* device, const JORSK_MODEL_MESSAGE& words) {
    const ENTRY entry(device);
    CONNECTION& connection = entry.Function.State.Of<CONNECTION>();
    connection.Waiting.push_back(words);
    if (connection.IsOpen) Transmit(entry.Function, connection);
}
