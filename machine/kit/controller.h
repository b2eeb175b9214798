// What all topics of the 40 GbE model share: a controller, its functions, their registers and the
// tables by which a topic joins in. One lock guards every adapter of the family, so that frames can
// pass between them; handlers, timers and all that is declared here run under it.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "machine/model.h"
#include "machine/models/brenq/brenq_model.h"

namespace brenq_model {

constexpr uint32_t REGISTER_SPACE = 0x40'0000;
constexpr uint32_t PORT_COUNT = 4;
constexpr uint64_t MILLISECOND = 1'000;
constexpr uint64_t NEVER = UINT64_MAX;

constexpr uint32_t Bit(uint32_t n) { return 1u << n; }

// A field of a register.
struct BITS {
    uint32_t High;
    uint32_t Low;
    constexpr uint32_t Mask() const { return UINT32_MAX >> (31 - High + Low) << Low; }
    constexpr uint32_t Of(uint32_t value) const { return (value & Mask()) >> Low; }
    constexpr uint32_t With(uint32_t bits) const { return bits << Low & Mask(); }
};

// A little-endian field of a descriptor or of a record in a buffer.
struct BYTES {
    uint32_t At;
    uint32_t Size;
};
uint64_t Get(const uint8_t* record, BYTES field);
void Put(uint8_t* record, BYTES field, uint64_t value);

// One object of every type that is asked for, made at its first use. So a topic's state needs no
// line in this file.
class STATES {
public:
    template <typename STATE>
    STATE& Of() {
        static const size_t slot = NewSlot();
        if (slot >= slots_.size()) slots_.resize(slot + 1);
        if (!slots_[slot]) slots_[slot] = std::make_shared<STATE>();
        return *static_cast<STATE*>(slots_[slot].get());
    }

private:
    static size_t NewSlot();
    std::vector<std::shared_ptr<void>> slots_;
};

struct FUNCTION;

struct TIMER {
    FUNCTION* Owner;
    std::function<void()> Action;
};

struct CONTROLLER {
    bool SecondGeneration = false;
    bool Blank = false;  // it runs without an NVM
    bool InReset = false;
    std::vector<FUNCTION*> Functions;
    MACHINE_REGISTERS* Registers = nullptr;  // the shared ones
    BRENQ_MODEL_SWITCHES Switches;
    std::multimap<uint64_t, TIMER> Timers;
    std::atomic<uint64_t> NextDue = NEVER;
    STATES State;
};

struct FORCED_BITS {
    uint32_t Mask;
    uint32_t Bits;
};

struct FUNCTION {
    MACHINE_DEVICE* Device = nullptr;
    CONTROLLER* Controller = nullptr;
    uint32_t Number = 0;
    uint32_t Port = 0;
    uint32_t FirstQueue = 0;  // among the controller's
    uint32_t QueueCount = 0;
    MACHINE_REGISTERS* Registers = nullptr;
    MACHINE_REGISTERS* InterruptTable = nullptr;
    std::map<uint32_t, FORCED_BITS> Forced;
    std::atomic<bool> HasForcedBits = false;
    STATES State;
};

// What belongs to the controller is set up and reset through its first function.
inline bool IsFirst(const FUNCTION& function) {
    return function.Controller->Functions.front() == &function;
}

// ---- Topics

// A register, or `Count` of them. One that no topic lists keeps what is written, per function.
struct REGISTER {
    uint32_t Offset = 0;
    uint32_t Count = 1;
    uint32_t Stride = 4;
    uint32_t PowerOnValue = 0;
    bool Shared = false;                                              // one for all functions
    uint32_t (*Read)(FUNCTION& function, uint32_t offset) = nullptr;  // null: its cell
    // Null: into its cell. A handler stores what it wants stored.
    void (*Write)(FUNCTION& function, uint32_t offset, uint32_t value) = nullptr;
};
void ReadOnly(FUNCTION& function, uint32_t offset, uint32_t value);  // a Write that does nothing

struct COMMAND;

struct FIRMWARE_COMMAND {
    uint16_t Opcode;
    uint16_t (*Run)(FUNCTION& function, COMMAND& command);  // gives the return value
};

// From the narrowest to the widest. All but the first reach every function of the controller.
enum class RESET { FUNCTION, CORE, GLOBAL, FIRMWARE, POWER };

struct TOPIC {
    std::span<const REGISTER> Registers = {};
    std::span<const FIRMWARE_COMMAND> Commands = {};
    // Once for a new function, before its first reset. False: the settings were refused.
    bool (*Create)(FUNCTION& function) = nullptr;
    // A new function gets POWER. Only that one puts the registers back to their power-on values.
    void (*Reset)(FUNCTION& function, RESET kind) = nullptr;
    void (*Free)(FUNCTION& function) = nullptr;
};
std::span<const TOPIC* const> Topics();

// ---- Services

// Where a register's value is kept; `offset` lies in the register space.
std::atomic<uint32_t>& Cell(FUNCTION& function, uint32_t offset);
// With their behaviour, as the firmware reaches them.
uint32_t ReadRegister(FUNCTION& function, uint32_t offset);
void WriteRegister(FUNCTION& function, uint32_t offset, uint32_t value);
const FIRMWARE_COMMAND* FindCommand(uint16_t opcode);  // null: no topic has it

// Runs `action` before the first access to the controller that comes `microseconds` later, or at
// once for 0. A reset of the function cancels it.
void After(FUNCTION& function, uint64_t microseconds, std::function<void()> action);
void ResetFunction(FUNCTION& function, RESET kind);
void ResetController(CONTROLLER& controller, RESET kind);

// ---- The ways in

// For a function that tests call: takes the lock and runs the timers that are due.
struct ENTRY {
    explicit ENTRY(MACHINE_DEVICE* device);
    std::lock_guard<std::recursive_mutex> Lock;
    FUNCTION& Function;
    CONTROLLER& Controller;
};

// The host's accesses to an aligned register. They take the lock only if they need it.
uint32_t HostRead(FUNCTION& function, uint32_t offset);
void HostWrite(FUNCTION& function, uint32_t offset, uint32_t value);

}  // namespace brenq_model
