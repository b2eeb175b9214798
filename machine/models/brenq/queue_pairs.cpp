// The queue pairs of the protocol engine. Their only peers are those of the same function.
#include <algorithm>

#include "machine/models/brenq/protocol_engine.h"

namespace brenq_model {
namespace {

constexpr uint32_t SEND_DOORBELL = 0x13'8C00;

constexpr BITS CONTEXT_SLOT_SIZE = Field(0, 9, 8);
constexpr BITS CONTEXT_DESTINATION_PORT = Field(3, 63, 48);
constexpr BITS CONTEXT_SOURCE_PORT = Field(3, 47, 32);
constexpr BITS CONTEXT_SEND_UNITS = Field(3, 15, 12);
constexpr BITS CONTEXT_RECEIVE_UNITS = Field(3, 11, 8);
constexpr BITS CONTEXT_RECEIVE_COMPLETIONS = Field(17, 48, 32);
constexpr BITS CONTEXT_SEND_COMPLETIONS = Field(17, 16, 0);
constexpr uint32_t CONTEXT_VALUE = 21;

constexpr uint32_t UNIT_BYTES = 32, LINE_BYTES = 128;
constexpr BITS SIGNALLED = Field(3, 62, 62);
constexpr BITS INLINE = Field(3, 57, 57);
constexpr BITS INLINE_LENGTH = Field(3, 54, 48);
constexpr BITS MORE_FRAGMENTS = Field(3, 40, 38);
constexpr BITS REMOTE_TAG = Field(3, 31, 0);
constexpr uint64_t WRITE = 0, READ = 1, FIRST_SEND = 3, LAST_SEND = 6, READ_AND_INVALIDATE = 11;

constexpr BITS COMPLETION_OF_SEND = Field(3, 62, 62);
constexpr BITS COMPLETION_OPCODE = Field(3, 61, 56);

using ELEMENT =
    std::array<uint64_t, LINE_BYTES / 8 + 2>;  // with room for whatever its header claims
using BYTE_RUN = std::vector<uint8_t>;

struct FRAGMENT {
    // The first word of a fragment is its address; the second has the length in its lower half and
    // the tag in its upper.
    uint64_t Address;
    uint32_t Length;
    uint32_t Tag;
};

std::vector<FRAGMENT> FragmentsOf(const ELEMENT& q) {
    std::vector<FRAGMENT> fragments;
    for (uint32_t i = 0; i <= MORE_FRAGMENTS.Of(q.data()); ++i) {
        // Words 2 and 3 hold the remote address and the header, so fragment 0 is at word 0,
        // fragment 1 at word 4 and fragment 2 at word 6. The three-bit count allows seven more,
        // the last at words 16 and 17, which are the extra room in ELEMENT.
        const uint64_t* words = &q[i == 0 ? 0 : 2 * i + 2];
        fragments.push_back(
            {words[0], static_cast<uint32_t>(words[1]), static_cast<uint32_t>(words[1] >> 32)});
    }
    return fragments;
}

// 0: not all of it lies in the region of its tag.
uint64_t Locate(FUNCTION& function, const FRAGMENT& fragment) {
    const auto found = EngineObjectsOf(function).Regions.find(fragment.Tag);
    if (found == EngineObjectsOf(function).Regions.end()) return 0;
    const REGION& region = found->second;
    // An address below the base wraps to a huge offset and fails the first test. The length is
    // compared with what is left, not added to the offset, so it cannot overflow: in a region of
    // 0x1000 bytes, offset 0xFF0 leaves 0x10, and a fragment of 0x20 is refused.
    const uint64_t offset = fragment.Address - region.Base;
    return offset <= region.Length && fragment.Length <= region.Length - offset
               ? region.Physical + offset
               : 0;
}

bool Gather(FUNCTION& function, const std::vector<FRAGMENT>& fragments, BYTE_RUN* bytes) {
    return std::ranges::all_of(fragments, [&](const FRAGMENT& fragment) {
        // An empty fragment needs no valid tag, and skipping it keeps the pointer below from being
        // taken at the end of the vector.
        if (fragment.Length == 0) return true;
        const uint64_t address = Locate(function, fragment);
        if (address == 0) return false;
        // On failure the bytes gathered so far stay, and they count towards the length in the
        // completion.
        bytes->resize(bytes->size() + fragment.Length);
        return MachineDmaRead(function.Device, address, &*(bytes->end() - fragment.Length),
                              fragment.Length);
    });
}

// Fills the fragments in order and fails if bytes are left over. 100 bytes into fragments of 64
// and 64 are split 64 and 36; into a single one of 64 they fail, with the first 64 already
// written. Fragments that get nothing need no valid tag.
bool Scatter(FUNCTION& function, const std::vector<FRAGMENT>& fragments,
             std::span<const uint8_t> bytes) {
    for (const FRAGMENT& fragment : fragments) {
        const size_t length = std::min<size_t>(fragment.Length, bytes.size());
        const uint64_t address = Locate(function, fragment);
        if (length != 0 &&
            (address == 0 || !MachineDmaWrite(function.Device, address, bytes.data(), length)))
            return false;
        bytes = bytes.subspan(length);
    }
    return bytes.empty();
}

// False: the host has put nothing new there.
bool Fetch(FUNCTION& function, const ENGINE_RING& ring, ELEMENT* q) {
    const uint64_t address = ring.NextAddress();
    // Reads no further than the end of the 128-byte line: an element at offset 96 gets 32 bytes.
    return MachineDmaRead(function.Device, address, q->data(), LINE_BYTES - address % LINE_BYTES) &&
           ELEMENT_VALID.Of(q->data()) == ring.Polarity;
}

std::array<uint64_t, 4> CompletionOf(uint32_t id, const QUEUE_PAIR& pair, const ENGINE_RING& ring,
                                     uint64_t length, bool done) {
    std::array<uint64_t, 4> entry = {length, pair.Context[CONTEXT_VALUE], uint64_t{id} << 32, 0};
    // The index counts units of 32 bytes, whatever the slot size: slot 3 of a ring with 128-byte
    // slots gives 12. It names the ring's current element, so this must be called before Advance.
    COMPLETION_INDEX.Add(entry.data(), ring.Next * ring.UnitBytes / UNIT_BYTES);
    COMPLETION_ERROR.Add(entry.data(), !done);
    return entry;
}

bool Deliver(FUNCTION& function, const QUEUE_PAIR& sender, const BYTE_RUN& bytes) {
    for (auto& [id, pair] : EngineObjectsOf(function).QueuePairs) {
        // The sender is told apart by its address, so callers must pass the pair in the map, not a
        // copy.
        if (&pair == &sender || CONTEXT_SOURCE_PORT.Of(pair.Context.data()) !=
                                    CONTEXT_DESTINATION_PORT.Of(sender.Context.data()))
            continue;
        ELEMENT q{};
        // Only the first pair with the right port is tried. With no receive posted there, the send
        // fails and the receiver gets no completion.
        if (!Fetch(function, pair.Receives, &q)) return false;
        const bool done = Scatter(function, FragmentsOf(q), bytes);
        WriteCompletion(function, CONTEXT_RECEIVE_COMPLETIONS.Of(pair.Context.data()),
                        CompletionOf(id, pair, pair.Receives, bytes.size(), done));
        // The receive is used up even when its fragments were too small; both sides then see an
        // error.
        pair.Receives.Advance();
        return done;
    }
    return false;
}

bool CarryOut(FUNCTION& function, const QUEUE_PAIR& pair, const ELEMENT& q, BYTE_RUN* bytes) {
    const uint64_t opcode = ELEMENT_OPCODE.Of(q.data());
    const auto remote = [&](size_t length) {
        return std::vector<FRAGMENT>{
            {q[2], static_cast<uint32_t>(length), static_cast<uint32_t>(REMOTE_TAG.Of(q.data()))}};
    };
    // A read runs backwards, from the remote region into the local fragments. The remote length is
    // that of the first fragment alone.
    if (opcode == READ || opcode == READ_AND_INVALIDATE)
        return Gather(function, remote(FragmentsOf(q)[0].Length), bytes) &&
               Scatter(function, FragmentsOf(q), *bytes);
    // Other opcodes complete as done without moving data.
    if (opcode != WRITE && (opcode < FIRST_SEND || opcode > LAST_SEND)) return true;
    if (INLINE.Of(q.data())) {
        // Inline payload steps over bytes 16 to 31, the remote address and header: payload byte 16
        // is element byte 32. The longest length, 127, ends at byte 142 of the 144 in ELEMENT.
        const auto* element = reinterpret_cast<const uint8_t*>(q.data());
        for (uint32_t i = 0; i < INLINE_LENGTH.Of(q.data()); ++i)
            bytes->push_back(element[i < 16 ? i : i + 16]);
    } else if (!Gather(function, FragmentsOf(q), bytes)) {
        return false;
    }
    return opcode == WRITE ? Scatter(function, remote(bytes->size()), *bytes)
                           : Deliver(function, pair, *bytes);
}

uint32_t UnitsOf(const ELEMENT& q) {
    const uint32_t payload =
        INLINE.Of(q.data()) ? INLINE_LENGTH.Of(q.data()) : 16 * (MORE_FRAGMENTS.Of(q.data()) + 1);
    // 16 bytes of header and remote address plus the payload, rounded up. Three fragments make 64
    // bytes, 2 units; 20 inline bytes make 36, also 2.
    return (16 + payload + UNIT_BYTES - 1) / UNIT_BYTES;
}

void ShowTail(FUNCTION& function, const QUEUE_PAIR& pair) {
    const uint64_t tail = pair.Sends.Next;
    MachineDmaWrite(function.Device, pair.Shadow, &tail, sizeof tail);
}

// The value written is the number of the pair; an unknown one is ignored. One doorbell works off
// everything posted, and a failed element does not stop those after it.
void WriteDoorbell(FUNCTION& function, uint32_t offset, uint32_t id) {
    const auto found = EngineObjectsOf(function).QueuePairs.find(id);
    if (found == EngineObjectsOf(function).QueuePairs.end()) return;
    QUEUE_PAIR& pair = found->second;
    for (ELEMENT q{}; Fetch(function, pair.Sends, &q);) {
        BYTE_RUN bytes;
        const bool done = CarryOut(function, pair, q, &bytes);
        std::array<uint64_t, 4> entry = CompletionOf(id, pair, pair.Sends, bytes.size(), done);
        COMPLETION_OF_SEND.Add(entry.data(), 1);
        COMPLETION_OPCODE.Add(entry.data(), ELEMENT_OPCODE.Of(q.data()));
        // Failures are reported even if the host asked for no completion.
        if (!done || SIGNALLED.Of(q.data()))
            WriteCompletion(function, CONTEXT_SEND_COMPLETIONS.Of(pair.Context.data()), entry);
        pair.Sends.Advance(UnitsOf(q));
    }
    ShowTail(function, pair);
}

constexpr REGISTER kRegisters[] = {{.Offset = SEND_DOORBELL, .Write = WriteDoorbell}};

}  // namespace

extern const TOPIC kQueuePairsTopic = {.Registers = kRegisters};

bool CreateQueuePair(FUNCTION& function, uint32_t id, uint64_t context, uint64_t shadow) {
    QUEUE_PAIR pair = {context, shadow, {}, {}, {}};
    const uint64_t* q = pair.Context.data();
    // A context that cannot be read leaves no pair behind, and an existing one of that number
    // untouched.
    if (!MachineDmaRead(function.Device, context, pair.Context.data(), sizeof pair.Context))
        return false;
    const uint32_t slot_shift = CONTEXT_SLOT_SIZE.Of(q);
    pair.Sends = {q[1], 4u << CONTEXT_SEND_UNITS.Of(q), UNIT_BYTES, 1};
    // The context gives the size in units, so larger slots mean fewer of them: 32 units with a
    // shift of 2 become 8 slots of 128 bytes.
    pair.Receives = {q[2], 4u << CONTEXT_RECEIVE_UNITS.Of(q) >> slot_shift,
                     UNIT_BYTES << slot_shift};
    // Gives the host a valid tail before the first doorbell.
    ShowTail(function, pair);
    EngineObjectsOf(function).QueuePairs[id] = pair;
    return true;
}

}  // namespace brenq_model
