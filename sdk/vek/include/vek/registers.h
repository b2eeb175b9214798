// Fields of registers and descriptors, the bounded poll and scripts of register accesses, for all
// families.
// Times are in microseconds.
#pragma once
#include <cstddef>
#include <cstdint>

#include "vek/os.h"
#include "vek/records.h"
#include "vek/status.h"

// Lies within 64 bits. The operations below work in the width of the value that they are given.
struct BIT_FIELD {
    uint8_t High;
    uint8_t Low;
};

void BitRangeIsReversedOrTooWide();  // never defined: naming it stops the compiler

consteval BIT_FIELD Bits(uint32_t high, uint32_t low) {
    if (high < low || high > 63) BitRangeIsReversedOrTooWide();
    return {static_cast<uint8_t>(high), static_cast<uint8_t>(low)};
}

// The largest number that the field holds.
constexpr uint64_t MaxBits(BIT_FIELD field) {
    return ~uint64_t{0} >> (63 - field.High + field.Low);
}

template <typename T>
constexpr T GetBits(T value, BIT_FIELD field) {
    return static_cast<T>(static_cast<uint64_t>(value) >> field.Low & MaxBits(field));
}

// `value` with the field replaced; what does not fit into the field is cut off.
template <typename T>
[[nodiscard]] constexpr T PutBits(T value, BIT_FIELD field, uint64_t bits) {
    const uint64_t others = static_cast<uint64_t>(value) & ~(MaxBits(field) << field.Low);
    return static_cast<T>(others | (bits & MaxBits(field)) << field.Low);
}

// Where the pauses (P) of a poll stand among its reads (R), shown for three reads in vain.
enum class POLL_ORDER : uint8_t {
    READ_THEN_PAUSE,      // R P R P R P
    PAUSE_THEN_READ,      // P R P R P R
    PAUSE_BETWEEN_READS,  // R P R P R
};

// Calls `is_over`, which reads in whatever way it likes, up to `reads` times. True as soon as it
// answers true, without a further pause; false when it never did. A read that can fail ends the
// poll by answering true, and keeps its status for the caller.
template <typename Read>
[[nodiscard]] bool VekPoll(POLL_ORDER order, uint64_t reads, uint32_t pause, Read is_over) {
    for (uint64_t made = 0; made < reads; ++made) {
        if (order == POLL_ORDER::PAUSE_THEN_READ ||
            (order == POLL_ORDER::PAUSE_BETWEEN_READS && made > 0)) {
            VekDelayMicroseconds(pause);
        }
        if (is_over()) return true;
        if (order == POLL_ORDER::READ_THEN_PAUSE) VekDelayMicroseconds(pause);
    }
    return false;
}

enum class REGISTER_ACTION : uint8_t { WRITE, UPDATE, WAIT_FOR, READ, DELAY };

struct REGISTER_STEP {
    REGISTER_ACTION Action;
    uint32_t Register;
    BIT_FIELD Field;
    uint32_t Value;
    uint32_t Time;
    uint32_t Pause;
};

constexpr REGISTER_STEP Write(uint32_t reg, uint32_t value) {
    return {REGISTER_ACTION::WRITE, reg, Bits(31, 0), value, 0, 0};
}

// Reads the register and writes it back with the field replaced.
constexpr REGISTER_STEP Update(uint32_t reg, BIT_FIELD field, uint32_t bits) {
    return {REGISTER_ACTION::UPDATE, reg, field, bits, 0, 0};
}

// Reads at once and after every pause, until the field holds `bits` or the limit has passed.
constexpr REGISTER_STEP WaitFor(uint32_t reg, BIT_FIELD field, uint32_t bits, uint32_t limit,
                                uint32_t pause = 10) {
    return {REGISTER_ACTION::WAIT_FOR, reg, field, bits, limit, pause};
}

// Reads and drops the value: pushes posted writes out, or clears a register by reading it.
constexpr REGISTER_STEP Read(uint32_t reg) {
    return {REGISTER_ACTION::READ, reg, Bits(31, 0), 0, 0, 0};
}

constexpr REGISTER_STEP Delay(uint32_t time) {
    return {REGISTER_ACTION::DELAY, 0, Bits(31, 0), 0, time, 0};
}

// Plays the steps on the adapter's 32-bit MAC registers, each at `base` + its register. Stops at
// the first failure, traces its row and returns it; a wait that runs out gives VEK_TIMEOUT.
VEK_STATUS VekPlayRegisterSteps(VEK_ADAPTER_HANDLE handle, const REGISTER_STEP* steps, size_t count,
                                uint32_t base);

template <size_t N>
VEK_STATUS VekPlayRegisterSteps(VEK_ADAPTER_HANDLE handle, const REGISTER_STEP (&steps)[N],
                                uint32_t base = 0) {
    return VekPlayRegisterSteps(handle, steps, N, base);
}

inline VEK_STATUS VekPlayRegisterStep(VEK_ADAPTER_HANDLE handle, const REGISTER_STEP& step) {
    return VekPlayRegisterSteps(handle, &step, 1, 0);
}
