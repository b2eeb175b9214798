// How the machine's own code feeds the log and the failure switches of machine.h.
#pragma once
#include <atomic>
#include <cstdint>

#include "machine/machine.h"

// Set while the log runs or a failure is pending. Otherwise an event costs this one look.
extern std::atomic<bool> g_machine_watched;

inline bool MachineIsWatched() { return g_machine_watched.load(std::memory_order_relaxed); }

// Counts an event. True: it is the one to fail.
bool MachineCountEvent(MACHINE_EVENT event);
void MachineLogEvent(MACHINE_EVENT event, MACHINE_DEVICE* device, uint64_t place, uint64_t value,
                     uint32_t resource = 0);
void MachineKeepRequest(const MACHINE_SENT_REQUEST& request);

// Logs and counts an event whose value is known beforehand.
inline bool MachineEventFails(MACHINE_EVENT event, MACHINE_DEVICE* device, uint64_t place,
                              uint64_t value, uint32_t resource = 0) {
    if (!MachineIsWatched()) return false;
    MachineLogEvent(event, device, place, value, resource);
    return MachineCountEvent(event);
}

// Counts a call of one of the platform's services. True: it is to fail.
bool MachineServiceFails(const char* name);

// What is left of the n of MachineFail. With an n that is never reached, a test can count events.
uint32_t MachineEventsUntilFailure(MACHINE_EVENT event);
