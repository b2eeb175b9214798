// What every device model is built from: a controller, its functions, their registers, and the
// tables by which a topic joins in. One lock guards all models, so that frames can pass between
// them; handlers, timers and all that is declared here run under it, but for "The ways in".
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "machine/kit/fields.h"
#include "machine/model.h"

namespace kit {

constexpr uint64_t MILLISECOND = 1'000;
constexpr uint64_t NEVER = UINT64_MAX;
constexpr uint32_t ALL_BITS = UINT32_MAX;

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

struct CHIP;
struct DIRECTORY;
struct FUNCTION;

struct TIMER {
    FUNCTION* Owner;  // null: no reset cancels it
    std::function<void()> Action;
};

struct CONTROLLER {
    std::vector<FUNCTION*> Functions;
    MACHINE_REGISTERS* Registers = nullptr;  // the shared ones
    bool InReset = false;                    // the family's to keep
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
    const CHIP* Chip = nullptr;
    const DIRECTORY* Directory = nullptr;
    uint32_t Number = 0;  // both start as the number of the PCI function
    uint32_t Port = 0;
    MACHINE_REGISTERS* Registers = nullptr;
    MACHINE_REGISTERS* InterruptTable = nullptr;  // plain storage; null if the chip has none
    // Inside a register's handler: the bits of those bytes that the access covers. In the value
    // that a Write gets, the other bytes are those of the cell.
    uint32_t Lanes = ALL_BITS;
    uint32_t AddressPort = 0;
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
    bool Shared = false;  // one for all functions

    uint32_t ReadOnly = 0;
    uint32_t ClearOnRead = 0;  // of the cell, also behind a Read
    uint32_t ClearOnOne = 0;
    uint32_t SelfClearing = 0;  // a written 1 falls Latency microseconds later, a 0 does nothing
    uint32_t Latency = 0;

    uint32_t (*Read)(FUNCTION& function, uint32_t offset) = nullptr;  // null: its cell
    // Null: Store. A handler stores what it wants stored.
    void (*Write)(FUNCTION& function, uint32_t offset, uint32_t value) = nullptr;
};

// A row of a firmware's table of commands, made by Command. What a command is, is the family's own.
struct FIRMWARE_COMMAND {
    uint16_t Opcode;
    uint16_t (*Run)(FUNCTION& function, void* command);  // gives the return value
};

template <typename COMMAND>
COMMAND* CommandTypeOf(uint16_t (*)(FUNCTION&, COMMAND&));

// RUN is a `uint16_t (FUNCTION&, COMMAND&)`, with the same COMMAND in all topics of a chip.
template <auto RUN>
constexpr FIRMWARE_COMMAND Command(uint16_t opcode) {
    return {opcode, [](FUNCTION& function, void* command) {
                return RUN(function, *static_cast<decltype(CommandTypeOf(RUN))>(command));
            }};
}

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

// A kind of chip; it lives as long as the program. Its topics are created and reset in their order,
// and no two of them list the same register or command.
struct CHIP {
    const char* Name;
    uint32_t RegisterSpace;  // bytes; untouched pages cost nothing
    std::span<const TOPIC* const> Topics;
    uint32_t InterruptTableSize = 0;
};

// From a table with a row for each group of types that follow each other, in their order.
template <typename ROW, size_t COUNT>
constexpr const ROW& RowOfType(const ROW (&rows)[COUNT], uint32_t type) {
    const ROW* row = rows;
    while (row->LastType < type) ++row;
    return *row;
}

// ---- Services

// Where a register's value is kept; `offset` lies in the register space.
std::atomic<uint32_t>& Cell(FUNCTION& function, uint32_t offset);
// Into the cell, as far as the register's masks and the access's lanes let it.
void Store(FUNCTION& function, uint32_t offset, uint32_t value);
// With their behaviour, as the firmware or a window reaches them.
uint32_t ReadRegister(FUNCTION& function, uint32_t offset, uint32_t lanes = ALL_BITS);
void WriteRegister(FUNCTION& function, uint32_t offset, uint32_t value, uint32_t lanes = ALL_BITS);
const FIRMWARE_COMMAND* FindCommand(FUNCTION& function, uint16_t opcode);  // null: no topic has it

// Runs `action` before the first access to the controller that comes `microseconds` later, or at
// once for 0. A reset of the function cancels it.
void After(FUNCTION& function, uint64_t microseconds, std::function<void()> action);
void ResetFunction(FUNCTION& function, RESET kind);
void ResetController(CONTROLLER& controller, RESET kind);
// Puts the function's own registers back to their power-on values, and leaves the shared ones.
void RestoreRegisters(FUNCTION& function);

// Whether the hold= of the function's line names this.
bool IsHeldByAnotherAgent(const FUNCTION& function, const char* what);

// ---- The ways in

// For a function that tests or a wire call: takes the lock and runs the timers that are due.
struct ENTRY {
    explicit ENTRY(MACHINE_DEVICE* device);
    std::lock_guard<std::recursive_mutex> Lock;
    FUNCTION& Function;
    CONTROLLER& Controller;
};

inline FUNCTION& FunctionOf(MACHINE_DEVICE* device) {
    return *static_cast<FUNCTION*>(device->Data);
}

// For MACHINE_MODEL::Create: makes `device` a function of `chip`, in the controller of `relative`,
// else of its sibling, else in a new one. `connect` adds its resources and configuration space when
// the topics have been created; then it gets its first reset. Null: a topic refused the settings.
MACHINE_DEVICE* CreateFunction(MACHINE_DEVICE* device, const CHIP& chip,
                               void (*connect)(FUNCTION& function),
                               MACHINE_DEVICE* relative = nullptr);
void PowerOnFunction(MACHINE_DEVICE* device);  // MACHINE_MODEL::Reset
void FreeFunction(MACHINE_DEVICE* device);     // MACHINE_MODEL::Free

// The host's accesses, of any width and alignment; each register that one overlaps is touched once.
// Outside the register space they read all ones and write nothing. They take the lock only if they
// need it.
uint64_t HostRead(FUNCTION& function, uint64_t offset, uint32_t bytes);
void HostWrite(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value);
// The same through an I/O resource that has an address port and, 4 bytes higher, a data port.
uint64_t HostReadPorts(FUNCTION& function, uint64_t port, uint32_t bytes);
void HostWritePorts(FUNCTION& function, uint64_t port, uint32_t bytes, uint64_t value);

}  // namespace kit
