/*
 * Keeps the driver's service as a small text file and its users and the in-use state of devices as
 * named marks. MachineService parses the file, and MachineChangeService parses it, lets the caller
 * edit the result and writes it back as text. Opening the driver needs a running service and takes
 * a user mark with the process's first handle; closing the last handle drops it. One mutex in
 * DRIVER_USE guards the handle count and the taking and dropping of in-use marks within the
 * process.
 */
#include "machine/system/driver_service.h"

#include <strings.h>

#include <algorithm>
#include <mutex>
#include <string>

#include "machine/bus/pci_bus.h"
#include "machine/folder.h"

namespace {

constexpr const char* kDriverFiles[] = {"zrkw64e.sys", "zrkw64.sys", "zrkw32.sys", "zrknt4.sys"};

// The service's file has three lines: the state, the display name, the driver's path. Empty: there
// is no service.
constexpr char kStopped[] = "stopped";
constexpr char kRunning[] = "running";
constexpr char kRunningMarked[] = "running, marked for deletion";

// Every user holds one of the marks driver-user-0, driver-user-1 and so on.
constexpr char kUserMark[] = "driver-user-";
constexpr uint32_t kMostUsers = 1024;

// Mark names the user mark held while Handles is above zero. After the last close the old text
// stays, and the next first open overwrites it.
struct DRIVER_USE {
    std::mutex Mutex;
    uint32_t Handles = 0;
    std::string Mark;
};

std::string DriverPath(const char* file) {
    // Appended in place: optimising g++ 12 sees an overflow in the sum of temporaries.
    std::string path = MACHINE_SYSTEM_DIRECTORY;
    path.append("\\Drivers\\").append(file);
    return path;
}

// Cuts the first line off `text`: "a\nb" gives "a" and leaves "b". Without a line break the whole
// text is the line, and the minimum keeps the cut from passing the end.
std::string_view TakeLine(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

MACHINE_SERVICE ParseService(std::string_view text) {
    MACHINE_SERVICE service = {};
    const std::string_view state = TakeLine(text);
    service.MarkedForDeletion = state == kRunningMarked;
    // The marked state implies running, because a service that is marked and stopped is not stored
    // at all.
    service.Running = service.MarkedForDeletion || state == kRunning;
    service.Exists = service.Running || state == kStopped;
    if (!service.Exists) return service;
    // The structure starts as zeros and the last byte is left alone, so a text that is too long is
    // cut but still terminated.
    TakeLine(text).copy(service.DisplayName, sizeof service.DisplayName - 1);
    TakeLine(text).copy(service.Path, sizeof service.Path - 1);
    return service;
}

std::string FormatService(const MACHINE_SERVICE& service) {
    // A service marked for deletion disappears once it stops. The empty text reads back as no
    // service.
    if (!service.Exists || (service.MarkedForDeletion && !service.Running)) return {};
    const std::string state = service.MarkedForDeletion ? kRunningMarked
                              : service.Running         ? kRunning
                                                        : kStopped;
    return state + "\n" + service.DisplayName + "\n" + service.Path + "\n";
}

std::string TakeUserMark() {
    // Takes the lowest number whose mark can be had. The empty result means that none of them
    // could.
    for (uint32_t number = 0; number < kMostUsers; ++number) {
        const std::string mark = kUserMark + std::to_string(number);
        if (MachineTakeMark(mark.c_str())) return mark;
    }
    return {};
}

std::string InUseMark(MACHINE_PLACE place) { return "in-use-" + MachinePlaceText(place); }

}  // namespace

bool MachineIsDriverFile(const char* path) {
    return MachineSystem().DriverInstalled &&
           std::ranges::any_of(kDriverFiles, [&](const char* file) {
               return strcasecmp(path, DriverPath(file).c_str()) == 0;
           });
}

MACHINE_SERVICE MachineService() {
    return ParseService(MachineReadFile(MACHINE_SERVICE_FILE).value_or(""));
}

bool MachineChangeService(const std::function<void(MACHINE_SERVICE& service)>& change) {
    return MachineChangeFile(MACHINE_SERVICE_FILE, [&](std::optional<std::string>& content) {
        // A missing file and an empty one both parse as no service, so `change` can create the
        // service by setting Exists.
        const std::string before = content.value_or("");
        MACHINE_SERVICE service = ParseService(before);
        change(service);
        content = FormatService(service);
        return content != before;
    });
}

bool MachineOpenDriver() {
    DRIVER_USE& use = MachinePart<DRIVER_USE>();
    const std::lock_guard lock(use.Mutex);
    // Checked at each open, so further handles are refused after the service stops, even to a
    // process that already has some.
    if (!MachineService().Running) return false;
    if (use.Handles == 0) use.Mark = TakeUserMark();
    // Without a mark the handle isn't counted, so the next open tries again.
    if (use.Mark.empty()) return false;
    ++use.Handles;
    return true;
}

void MachineCloseDriver() {
    DRIVER_USE& use = MachinePart<DRIVER_USE>();
    const std::lock_guard lock(use.Mutex);
    // The first test keeps a close without an open from wrapping the count below zero.
    if (use.Handles != 0 && --use.Handles == 0) MachineDropMark(use.Mark.c_str());
}

uint32_t MachineDriverUseCount() { return MachineCountMarks(kUserMark); }

bool MachineMarkInUse(MACHINE_PLACE place, bool in_use) {
    const std::string mark = InUseMark(place);
    const std::lock_guard lock(MachinePart<DRIVER_USE>().Mutex);
    // Marking fails if this process already holds the mark. Clearing, in contrast, fails just for
    // another process's mark and succeeds if there is none.
    if (in_use) return !MachineHoldsMark(mark.c_str()) && MachineTakeMark(mark.c_str());
    if (MachineMarkHeldElsewhere(mark.c_str())) return false;
    MachineDropMark(mark.c_str());
    return true;
}

bool MachineIsMarkedInUse(MACHINE_PLACE place) {
    const std::string mark = InUseMark(place);
    return MachineHoldsMark(mark.c_str()) || MachineMarkHeldElsewhere(mark.c_str());
}

bool MachineIsInUse(const MACHINE_DEVICE* device) { return MachineIsMarkedInUse(device->Place); }

void MachineOtherProcessUsesDriver(bool uses) {
    // "other" is no number, so this mark can't collide with one that TakeUserMark picks.
    MachineOtherProcessHoldsMark(std::string(kUserMark).append("other").c_str(), uses);
    if (!uses) return;
    MachineChangeService([](MACHINE_SERVICE& service) {
        // An existing service keeps its path, and a new one gets the first driver file. Ending the
        // use leaves the service as it is.
        if (!service.Exists)
            DriverPath(kDriverFiles[0]).copy(service.Path, sizeof service.Path - 1);
        service.Exists = service.Running = true;
    });
}

void MachineOtherProcessMarksInUse(const MACHINE_DEVICE* device, bool in_use) {
    MachineOtherProcessHoldsMark(InUseMark(device->Place).c_str(), in_use);
}
