// What the topics of the 10 GbE model share.
#pragma once
#include <cstdint>
#include <vector>

#include "machine/kit/controller.h"

namespace lorvex_model {
using namespace kit;

constexpr uint32_t CONTROL = 0x0;
constexpr uint32_t PINS = 0x20;
constexpr uint32_t RECEIVE_CONTROL = 0x3000;

// The MAC types. "From the V344 on" goes by this order.
enum MAC_TYPE : uint32_t {
    // clang-format off
    V128 = 1,
    V129, V129_VF,
    V344, V344_VF,
    V345, V345X, V345A,
    V345_VF, V345X_VF, V345A_VF,
    // clang-format on
};

template <typename... TYPE>
constexpr uint32_t Types(TYPE... type) {
    return (Bit(type) | ...);
}

constexpr uint32_t PORTS = Types(V128, V129, V344, V345, V345X, V345A);

// One for each type.
struct LORVEX_CHIP : CHIP {
    uint32_t Type;
    std::vector<const TOPIC*> TopicList;
};

const LORVEX_CHIP* FindChip(uint16_t device_id);  // null: no controller of this family

inline uint32_t TypeOf(const FUNCTION& function) {
    return static_cast<const LORVEX_CHIP*>(function.Chip)->Type;
}

inline bool IsVirtual(uint32_t type) {
    return type == V129_VF || type == V344_VF || type >= V345_VF;
}

inline uint16_t DeviceIdOf(const FUNCTION& function) { return function.Device->Identity.DeviceId; }

// ---- A port

// How the MAC reaches what other topics model. They enter their routines in their Create.
struct PORT {
    // The speed of the link in Mb/s, 0 without one. Null: 10 Gb/s.
    uint32_t (*Link)(FUNCTION& function) = nullptr;
    // Each gets the pin register as it would read so far, and puts its own inputs in.
    std::vector<uint32_t (*)(FUNCTION& function, uint32_t pins)> PinReaders;
    // Each is called after a write of the pin register.
    std::vector<void (*)(FUNCTION& function, uint32_t before, uint32_t pins)> PinWriters;
};

inline PORT& PortOf(FUNCTION& function) { return function.State.Of<PORT>(); }

// As the link status register tells it: PORT::Link, unless a test has set another.
uint32_t LinkSpeed(FUNCTION& function);

// loopbacks.cpp: what the port sends comes back to it and does not reach the wire.
bool IsLooped(FUNCTION& function);

// mac.cpp: whether the rings reach memory. Those of a port with virtual functions always do, since
// they may be a function's, which masters the bus by itself.
bool MayReachMemory(FUNCTION& function);

// interrupts.cpp: bits of the cause register; the host is interrupted for those that are unmasked.
void RaiseCauses(FUNCTION& function, uint32_t causes);
// After a write to the MSI-X table, which may have unmasked a vector.
void SendWaitingMessages(FUNCTION& function);

// counters.cpp. Frames are without their check sequence.
void CountSent(FUNCTION& function, std::span<const uint8_t> frame, uint32_t queue);
void CountReceived(FUNCTION& function, std::span<const uint8_t> frame, uint32_t queue);
enum class LOSS { FILTERED, NO_DESCRIPTOR, BAD_CHECK_SEQUENCE, TOO_LONG };
void CountLost(FUNCTION& function, std::span<const uint8_t> frame, LOSS reason);

// ---- The NVM: the serial EEPROM of V128 and V129, else the shadow RAM. Word numbers wrap.

uint32_t NvmWords(FUNCTION& function);
uint16_t ReadNvm(FUNCTION& function, uint32_t word);
void WriteNvm(FUNCTION& function, uint32_t word, uint16_t value);
// Copies the shadow RAM to the flash, at once, and changes the active bank.
void CommitShadowRam(FUNCTION& function);

// factory_image.cpp; `words` has at least 128.
void FillNvmAtFactory(const FUNCTION& function, std::span<uint16_t> words);
uint16_t ChecksumOf(uint32_t type, std::span<const uint16_t> words);

// ---- The firmware

constexpr uint16_t REPLY_GOOD = 1;
constexpr uint16_t REPLY_REFUSED = 2;

// What a handler in TOPIC::Commands gets: Command<Handler>(opcode). It turns the bytes behind the
// header into the reply and returns the status; the header is written for it.
struct COMMAND {
    uint8_t Bytes[1792];      // the whole buffer
    uint8_t ReplyLength = 0;  // behind the header
    uint64_t Latency = 3;     // microseconds until the reply stands
};

}  // namespace lorvex_model
