// Where the topics that move frames meet each other, and where other topics join in.
// Frames have no check sequence here.
#pragma once
#include <cstdint>

#include "machine/models/dovra/controller.h"
#include "machine/parts/wire.h"

namespace dovra_model {

constexpr uint32_t RECEIVE_CONTROL = 0x100;
constexpr uint32_t CONTROL_VLAN_MODE = Bit(30);
constexpr uint32_t QUEUE_ENABLE = Bit(25);  // from the K365 on
constexpr uint32_t POOLS = 8;
constexpr uint32_t SHORTEST_FRAME = 60;

// K361 to ZWBR have extended descriptors, the later ones advanced descriptors.
inline bool HasExtendedDescriptors(const FUNCTION& function) {
    return IsType(function, K361, ZWBR);
}
inline bool HasAdvancedDescriptors(const FUNCTION& function) { return TypeOf(function) >= K365; }
inline bool IsVirtual(const FUNCTION& function) { return TypeOf(function) >= K366_VF; }

// What the IPsec engine says about a frame that it received.
struct IPSEC_VERDICT {
    bool Processed = false;
    bool Esp = false;
    bool CheckIsWrong = false;
};

// Other topics enter their routines in their Create; one that stays null does nothing.
struct TRAFFIC {
    // Of a port: a frame leaves. `stamp`: its descriptor asks for a time stamp.
    void (*FrameLeaves)(FUNCTION& port, MACHINE_FRAME frame, bool stamp) = nullptr;
    // Of a port: a frame has passed the address and VLAN filters.
    void (*FrameArrives)(FUNCTION& port, MACHINE_FRAME frame) = nullptr;
    // Of a port: a frame leaves that asks for IPsec. False: the engine has lost it.
    bool (*ProtectFrame)(FUNCTION& port, uint32_t association, std::span<uint8_t> frame) = nullptr;
    IPSEC_VERDICT (*CheckProtection)(FUNCTION& port, MACHINE_FRAME frame) = nullptr;
    bool ProtectedFrame = false;    // of a port: the frame that is leaving asks for LinkSec
    uint64_t LastSentAt = 0;        // of a port
    FUNCTION* Virtual[POOLS] = {};  // of a port: who has each pool

    FUNCTION* Port = nullptr;  // of a virtual function, which has the pool of its number
    uint32_t Number = 0;
};

inline TRAFFIC& TrafficOf(FUNCTION& function) { return function.State.Of<TRAFFIC>(); }

inline void JoinPort(FUNCTION& function, FUNCTION& port, uint32_t number) {
    if (number >= POOLS) return;
    TrafficOf(function).Port = &port;
    TrafficOf(function).Number = number;
    TrafficOf(port).Virtual[number] = &function;
}

// ---- Rings

// From a queue's first register.
constexpr uint32_t RING_BASE = 0x0;
constexpr uint32_t RING_LENGTH = 0x8;
constexpr uint32_t RING_HEAD = 0x10;
constexpr uint32_t RING_TAIL = 0x18;
constexpr uint32_t RING_CONTROL = 0x28;

constexpr uint32_t MOST_QUEUES = 16;

// The first four queues of a direction lie in one place, the others in a second.
struct QUEUE_BANKS {
    uint32_t First;
    uint32_t Further;

    constexpr uint32_t At(uint32_t queue) const {
        return queue < 4 ? First + 0x100 * queue : Further + 0x40 * queue;
    }
    constexpr uint32_t QueueOf(uint32_t offset) const {
        return offset < Further ? (offset - First) / 0x100 : (offset - Further) / 0x40;
    }
};

inline uint64_t AddressIn(FUNCTION& function, uint32_t low) {
    return uint64_t{Cell(function, low + 4)} << 32 | Cell(function, low);
}

// ---- From ring to ring

// Counts the frame and puts it on the wire or into the loopback that is on.
void SendFrame(FUNCTION& port, MACHINE_FRAME frame, bool damaged);
// Counts the frame, and hands it to the queues that the filters choose.
void ReceiveFrame(FUNCTION& port, MACHINE_FRAME frame, bool damaged);

// What the filters have to say in the descriptor.
struct VERDICT {
    bool Damaged = false;
    bool ByEtherType = false;
    uint32_t EtherTypeFilter = 0;
    uint32_t RssType = 0;
    uint32_t RssHash = 0;
};

// False: the queue is off, or has too few descriptors. `function` is the port or one of its
// virtual functions.
bool StoreFrame(FUNCTION& port, FUNCTION& function, uint32_t queue, MACHINE_FRAME frame,
                const VERDICT& verdict);

// ---- Counters

struct FRAME_COUNTERS {
    uint32_t Good;
    uint32_t GoodBytes;  // the two of bytes have 64 bits
    uint32_t Multicasts;
    uint32_t Broadcasts;
    uint32_t BySize;  // six of them
};

void CountBytes(FUNCTION& port, uint32_t counter, MACHINE_FRAME frame);
void CountGoodFrame(FUNCTION& port, const FRAME_COUNTERS& counters, MACHINE_FRAME frame);

}  // namespace dovra_model
