/*
 * Holds the one computer of the process as a list of parts, each made on first use and found again
 * by its key. A start, from a text or from a folder, first dismantles the old computer and then
 * builds the new one from its description. If the build complains, what it had made so far is
 * dismantled too, and the caller gets the complaint. The debugger's text is a part like the
 * others, unless a folder is in use.
 */
#include "machine/computer.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

#include "machine/bus/pci_bus.h"
#include "machine/clock.h"
#include "machine/description.h"
#include "machine/folder.h"
#include "machine/model.h"

namespace {

constexpr char kFirstDescription[] =
    R"(# The simulated computer. One statement a line:
#   adapter SEGMENT:BUS:DEVICE.FUNCTION FAMILY NAME=VALUE...
#   administrator yes|no
#   driver VERSION|none
#   registry KEY NAME NUMBER
adapter 0:3:0.0 brenq image=qsfp-a.nvm revision=2
adapter 0:3:0.1 brenq image=qsfp-a.nvm revision=2
adapter 0:5:0.0 brenq image=qsfp-b.nvm revision=2 device=0x1581
adapter 0:5:0.1 brenq image=qsfp-b.nvm revision=2 device=0x1581
administrator yes
driver 1.3.2.7
)";

// Key is compared as an address only. The record owns Object, and Destroy is its one way out.
struct PART {
    const void* Key;
    void* Object;
    void (*Destroy)(void*);
};

struct COMPUTER {
    std::recursive_mutex Mutex;  // a part may use others while it is made
    std::vector<PART> Parts;
    // Atomic because MachineGeneration reads it without the mutex.
    std::atomic<uint64_t> Generation = 0;
    // Backs the pointer that Conclude hands out, so it is kept outside Parts and survives
    // Dismantle.
    std::string Complaint;
};

struct DEBUGGER {
    std::mutex Mutex;
    std::string Text;
};

COMPUTER& Computer() {
    static COMPUTER& computer = *new COMPUTER;  // threads may outlive main
    return computer;
}

void Dismantle() {
    MachineFreeModels();
    COMPUTER& computer = Computer();
    const std::lock_guard lock(computer.Mutex);
    // A part is listed only after its create has returned, so the parts that create asked for
    // stand before it. Going from the back destroys the user before what it used.
    while (!computer.Parts.empty()) {
        const PART part = computer.Parts.back();
        computer.Parts.pop_back();
        part.Destroy(part.Object);
    }
    ++computer.Generation;
    MachineResetClock();
}

const char* Conclude(std::string complaint) {
    if (complaint.empty()) return nullptr;
    Dismantle();
    Computer().Complaint = std::move(complaint);
    return Computer().Complaint.c_str();
}

std::string BuildFromFolder(const char* folder) {
    if (std::string wrong = MachineUseFolder(folder); !wrong.empty()) return wrong;
    std::string text;
    const bool usable =
        MachineChangeFile(MACHINE_DESCRIPTION_FILE, [&](std::optional<std::string>& file) {
            const bool is_new = !file;
            if (is_new) file = kFirstDescription;
            // Copied out here so that a new file and an existing one take the same way into
            // MachineBuild.
            text = *file;
            return is_new;
        });
    if (usable) return MachineBuild(text);
    return std::string(folder) + "/" + MACHINE_DESCRIPTION_FILE + ": cannot be read or created";
}

}  // namespace

void* MachineFindPart(const void* key, void* (*create)(), void (*destroy)(void*)) {
    COMPUTER& computer = Computer();
    const std::lock_guard lock(computer.Mutex);
    for (const PART& part : computer.Parts) {
        if (part.Key == key) return part.Object;
    }
    // Runs under the mutex, so two threads cannot both make the part. A create that asks for its
    // own key would recurse without end, as it is not listed yet.
    void* object = create();
    computer.Parts.push_back({key, object, destroy});
    return object;
}

uint64_t MachineGeneration() { return Computer().Generation; }

const char* MachineTryStart(const char* text) {
    Dismantle();
    return Conclude(MachineBuild(text));
}

void MachineStart(const char* text) {
    const char* complaint = MachineTryStart(text);
    if (complaint == nullptr) return;
    std::fprintf(stderr, "%s\n", complaint);
    std::abort();
}

const char* MachineOpenFolder(const char* folder) {
    Dismantle();
    return Conclude(BuildFromFolder(folder));
}

MACHINE_SYSTEM& MachineSystem() { return MachinePart<MACHINE_SYSTEM>(); }

void MachineTellDebugger(const char* text) {
    if (MachineHasFolder()) return MachineAppendToFile(MACHINE_DEBUGGER_FILE, text);
    DEBUGGER& debugger = MachinePart<DEBUGGER>();
    const std::lock_guard lock(debugger.Mutex);
    debugger.Text += text;
}

const char* MachineDebuggerText() {
    DEBUGGER& debugger = MachinePart<DEBUGGER>();
    const std::lock_guard lock(debugger.Mutex);
    return debugger.Text.c_str();
}

void MachineClearDebuggerText() {
    DEBUGGER& debugger = MachinePart<DEBUGGER>();
    const std::lock_guard lock(debugger.Mutex);
    debugger.Text.clear();
}
