// Linked into the utility only: opens the computer on disk before main. This may come before any
// other initialiser, so the machine and its models keep to constant or first-use initialisation.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "machine/machine.h"

namespace {

constexpr int kNoComputer = 125;  // not among the utility's own exit codes

std::string Variable(const char* name) {
    const char* value = std::getenv(name);
    return value != nullptr ? value : "";
}

std::string Folder() {
    if (const std::string named = Variable("ZMU_MACHINE"); !named.empty()) return named;
    const std::string state = Variable("XDG_STATE_HOME");
    if (state.starts_with('/')) return state + "/zmu/machine";
    const std::string home = Variable("HOME");
    return home.empty() ? home : home + "/.local/state/zmu/machine";
}

bool OpenComputer() {
    const std::string folder = Folder();
    const char* complaint = folder.empty() ? "No folder for the computer: set ZMU_MACHINE."
                                           : MachineOpenFolder(folder.c_str());
    if (complaint == nullptr) return true;
    std::fprintf(stderr, "%s\n", complaint);
    std::exit(kNoComputer);
}

[[maybe_unused]] const bool g_computer_is_open = OpenComputer();

}  // namespace
