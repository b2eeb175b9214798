/*
 * Logs what happens on the machine and makes chosen events and services fail on demand. The state
 * is a part of the computer; only the flag g_machine_watched lies outside, so that callers can see
 * without a lock whether there is anything to do. UpdateWatch must run whenever logging starts or
 * a failure is armed or used up. A failure armed with n strikes at the nth time: an event then
 * fails once, a service from there on.
 */
#include "machine/events.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "machine/model.h"

std::atomic<bool> g_machine_watched = false;

namespace {

// A poll through the kernel driver's configuration requests has the longest turn.
constexpr size_t kLongestPollTurn = 6;  // reads and requests
// Each request may bring a port access and a configuration access with it.
constexpr size_t kMostRowsOfPollTurn = 3 * kLongestPollTurn;

struct EVENTS {
    // The flag outlives this part; left set, it would make the next computer look watched.
    ~EVENTS() { g_machine_watched = false; }

    std::mutex Mutex;
    bool Logging = false;
    std::vector<MACHINE_LOG_ROW> Log;
    MACHINE_SENT_REQUEST LastRequest = {};
    // 0 means that no failure is armed.
    uint32_t UntilFailure[MACHINE_EVENT_COUNT] = {};
    bool Failed = false;
    // A name that is absent does not fail; one that stands at 1 fails at each call.
    std::map<std::string, uint32_t, std::less<>> UntilServiceFailure;
};

// The caller holds the mutex.
void UpdateWatch(const EVENTS& events) {
    g_machine_watched = events.Logging || !events.UntilServiceFailure.empty() ||
                        std::ranges::any_of(events.UntilFailure, [](uint32_t n) { return n != 0; });
}

// The time is left out, as it differs between turns that are otherwise alike.
bool IsRepeat(const MACHINE_LOG_ROW& a, const MACHINE_LOG_ROW& b) {
    return a.Event == b.Event && a.Device == b.Device && a.Place == b.Place && a.Value == b.Value &&
           a.Resource == b.Resource;
}

// One turn of a poll reads, and does nothing else but ask the driver.
bool IsPollTurn(std::span<const MACHINE_LOG_ROW> rows) {
    const auto reads = std::ranges::count(rows, MACHINE_READ, &MACHINE_LOG_ROW::Event);
    const auto requests = std::ranges::count(rows, MACHINE_REQUEST, &MACHINE_LOG_ROW::Event);
    // Relies on the order of the event values: reads and requests must come before
    // MACHINE_CONFIG_READ, or they would be counted twice.
    const auto carried = std::ranges::count_if(
        rows, [](const MACHINE_LOG_ROW& row) { return row.Event >= MACHINE_CONFIG_READ; });
    return reads > 0 && reads + requests <= std::ptrdiff_t{kLongestPollTurn} &&
           reads + requests + carried == std::ssize(rows);
}

void DropRepeatedPollTurn(std::vector<MACHINE_LOG_ROW>& log) {
    // Runs after each new row and tries the shortest turn first. With A B A B, length 1 compares B
    // with A and fails; length 2 finds A B twice and drops the newer pair. The older one stays,
    // with its times.
    for (size_t length = 1; length <= kMostRowsOfPollTurn && 2 * length <= log.size(); ++length) {
        const auto both = std::span(log).last(2 * length);
        if (std::ranges::equal(both.first(length), both.last(length), IsRepeat) &&
            IsPollTurn(both.last(length))) {
            log.resize(log.size() - length);
            return;
        }
    }
}

}  // namespace

bool MachineCountEvent(MACHINE_EVENT event) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    uint32_t& left = events.UntilFailure[event];
    // Armed with 3, the calls leave 2, 1 and 0, and the third answers true. At 0 nothing is armed,
    // so the fourth passes.
    if (left == 0 || --left != 0) return false;
    events.Failed = true;
    UpdateWatch(events);
    return true;
}

void MachineLogEvent(MACHINE_EVENT event, MACHINE_DEVICE* device, uint64_t place, uint64_t value,
                     uint32_t resource) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    // Asked again here, because the machine may be watched just for an armed failure.
    if (!events.Logging) return;
    events.Log.push_back({event, device, place, value, MachineTime(), resource});
    DropRepeatedPollTurn(events.Log);
}

void MachineKeepRequest(const MACHINE_SENT_REQUEST& request) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    if (events.Logging) events.LastRequest = request;
}

const MACHINE_SENT_REQUEST& MachineLastRequest() { return MachinePart<EVENTS>().LastRequest; }

uint32_t MachineLog(const MACHINE_LOG_ROW** rows) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    if (rows != nullptr) *rows = events.Log.data();
    return static_cast<uint32_t>(events.Log.size());
}

void MachineClearLog() {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    // The only place that turns logging on, so the log stays empty until the first call.
    events.Logging = true;
    events.Log.clear();
    events.LastRequest = {};
    UpdateWatch(events);
}

void MachineFail(MACHINE_EVENT event, uint32_t n) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    events.UntilFailure[event] = n;
    // Disarming with 0 keeps the answer, so one can still ask afterwards whether the failure
    // struck.
    if (n != 0) events.Failed = false;
    UpdateWatch(events);
}

bool MachineFailed() {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    return events.Failed;
}

uint32_t MachineEventsUntilFailure(MACHINE_EVENT event) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    // 0 stands both for a failure that struck and for none armed; MachineFailed tells them apart.
    return events.UntilFailure[event];
}

bool MachineCommandFails(MACHINE_DEVICE* device, uint64_t opcode, uint64_t value) {
    return MachineEventFails(MACHINE_COMMAND, device, opcode, value);
}

void MachineFailService(const char* name, uint32_t n) {
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    // Erased first so that 0 leaves no entry behind, as each entry keeps the machine watched.
    events.UntilServiceFailure.erase(name);
    if (n != 0) events.UntilServiceFailure[name] = n;
    UpdateWatch(events);
}

bool MachineServiceFails(const char* name) {
    if (!MachineIsWatched()) return false;
    EVENTS& events = MachinePart<EVENTS>();
    const std::lock_guard lock(events.Mutex);
    const auto found = events.UntilServiceFailure.find(name);
    if (found == events.UntilServiceFailure.end()) return false;
    // The count stays at 1. Armed with 3, the first two calls pass and the third and later ones
    // fail, until MachineFailService changes it.
    if (found->second == 1) return true;
    --found->second;
    return false;
}
