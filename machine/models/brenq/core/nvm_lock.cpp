/*
 * Grants the NVM to one function for a limited time and tells the others how long they have to
 * wait. The state is one LOCK for each controller, and a mark named after the device's place
 * extends it to other processes. Nothing runs when the time is over: LockOf frees a lapsed lock
 * whenever somebody looks, so code that needs the current owner goes through it. A hold by another
 * agent is kept apart from the owner, in OtherAgentUntil.
 */
#include "machine/models/brenq/core/nvm_lock.h"

#include <cstdio>

#include "machine/models/brenq/core/admin_queue.h"

namespace brenq_model {
namespace {

constexpr BYTES RESOURCE = {16, 2};
constexpr uint32_t RESOURCE_NVM = 1;
constexpr BYTES ACCESS = {18, 2};
constexpr BYTES MILLISECONDS = {20, 4};

struct LOCK {
    FUNCTION* Owner = nullptr;  // it holds the mark too
    NVM_ACCESS Access = NVM_ACCESS::NONE;
    uint64_t Until = 0;
    uint64_t OtherAgentUntil = 0;
    char Mark[32] = {};
};

void Free(LOCK& lock) {
    if (lock.Owner) MachineDropMark(lock.Mark);
    lock.Owner = nullptr;
}

LOCK& LockOf(FUNCTION& function) {
    LOCK& lock = function.Controller->State.Of<LOCK>();
    if (MachineTime() >= lock.Until) Free(lock);
    return lock;
}

uint32_t MillisecondsUntil(uint64_t time) {
    // Rounds up, for 0 would mean that nobody holds the lock: even the last microsecond counts as
    // 1.
    return (time - MachineTime() + MILLISECOND - 1) / MILLISECOND;
}

// The owner may ask again, for more time or another access.
uint16_t Request(FUNCTION& function, COMMAND& command) {
    const auto access = static_cast<NVM_ACCESS>(command.Get(ACCESS));
    if (command.Get(RESOURCE) != RESOURCE_NVM ||
        (access != NVM_ACCESS::READ && access != NVM_ACCESS::WRITE)) {
        return BRENQ_MODEL_BAD_PARAMETER;
    }
    if (const uint32_t left = NvmLockedByOthers(function)) {
        command.Put(MILLISECONDS, left);
        return BRENQ_MODEL_BUSY;
    }
    LOCK& lock = LockOf(function);
    const uint32_t granted = SwitchesOf(*function.Controller).LockMilliseconds;
    command.Put(MILLISECONDS, granted);
    // Another process can take the mark after the check above. The answer is then busy too, with
    // the full grant as the time to wait.
    if (!MachineTakeMark(lock.Mark)) return BRENQ_MODEL_BUSY;
    lock.Owner = &function;
    lock.Access = access;
    lock.Until = MachineTime() + granted * MILLISECOND;
    return BRENQ_MODEL_DONE;
}

void GiveUp(FUNCTION& function) {
    LOCK& lock = function.Controller->State.Of<LOCK>();
    // A function that does not own the lock changes nothing, so a stray release cannot end
    // somebody else's hold.
    if (lock.Owner == &function) Free(lock);
}

// Every start of an admin queue sends one, whoever owns the lock.
uint16_t Release(FUNCTION& function, COMMAND& command) {
    if (command.Get(RESOURCE) != RESOURCE_NVM) return BRENQ_MODEL_BAD_PARAMETER;
    GiveUp(function);
    return BRENQ_MODEL_DONE;
}

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<Request>(0x0008),
    Command<Release>(0x0009),
};

bool Create(FUNCTION& function) {
    LOCK& lock = LockOf(function);
    const MACHINE_PLACE& place = function.Device->Place;
    // The function's number is left out, so that all functions of one device arrive at the same
    // mark.
    std::snprintf(lock.Mark, sizeof lock.Mark, "nvm-%u-%u-%u", place.Segment, place.Bus,
                  place.Device);
    if (IsHeldByAnotherAgent(function, "nvm")) lock.OtherAgentUntil = NEVER;
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // This counts on the order of the RESET values: kinds below FIRMWARE leave the lock with its
    // owner.
    if (kind >= RESET::FIRMWARE) GiveUp(function);
}

}  // namespace

extern const TOPIC kNvmLockTopic = {
    .Commands = kCommands,
    .Create = Create,
    .Reset = Reset,
    .Free = GiveUp,
};

NVM_ACCESS NvmAccess(FUNCTION& function) {
    const LOCK& lock = LockOf(function);
    return lock.Owner == &function ? lock.Access : NVM_ACCESS::NONE;
}

uint32_t NvmLockedByOthers(FUNCTION& function) {
    const LOCK& lock = LockOf(function);
    const uint32_t longest = SwitchesOf(*function.Controller).LockMilliseconds;
    if (lock.OtherAgentUntil == NEVER) return longest;
    if (lock.OtherAgentUntil > MachineTime()) return MillisecondsUntil(lock.OtherAgentUntil);
    // The owner is looked at before the mark, because an owner in this process holds the mark as
    // well.
    if (lock.Owner) return lock.Owner == &function ? 0 : MillisecondsUntil(lock.Until);
    if (!MachineMarkHeldElsewhere(lock.Mark)) return 0;
    MachineWaitForOtherProcess();
    // How long the other process will keep the mark is not known here, so the answer is the
    // longest grant.
    return longest;
}

}  // namespace brenq_model

using namespace brenq_model;

void BrenqModelOtherAgentHoldsNvm(MACHINE_DEVICE* device, uint32_t milliseconds) {
    const ENTRY entry(device);
    LOCK& lock = LockOf(entry.Function);
    // Another agent's hold takes the lock away from its owner. With 0 milliseconds the owner
    // stays, and the agent's hold is over at once.
    if (milliseconds != 0) Free(lock);
    lock.OtherAgentUntil =
        milliseconds == UINT32_MAX ? NEVER : MachineTime() + milliseconds * MILLISECOND;
}

uint32_t BrenqModelNvmAccess(MACHINE_DEVICE* device) {
    return static_cast<uint32_t>(NvmAccess(ENTRY(device).Function));
}

const char* BrenqModelNvmMark(MACHINE_DEVICE* device) {
    return LockOf(ENTRY(device).Function).Mark;
}
