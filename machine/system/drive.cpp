/*
 * Maps paths of the simulated drive onto a real folder. Resolve turns a path into the list of
 * names from the root, starting at the current directory where the path is relative, and RealPath
 * joins that list to the mounted folder. Listing, creating and changing directories all go through
 * this pair. The folder and the current directory are the shared state, kept in the machine's
 * DRIVE part, so nothing resolves until a folder is mounted.
 */
#include "machine/system/drive.h"

#include <dirent.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>

#include "machine/model.h"

namespace {

using NAMES = std::vector<std::string>;  // from the root down

struct DRIVE {
    std::string Folder;
    NAMES Current;
};

// An empty list gives the folder itself, and {"a", "b"} gives the folder followed by "/a/b".
std::string RealPath(const NAMES& names) {
    std::string path = MachinePart<DRIVE>().Folder;
    for (const std::string& name : names) path.append("/").append(name);
    return path;
}

bool IsDirectory(const std::string& real_path) {
    struct stat status;
    return stat(real_path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

NAMES NamesIn(const std::string& real_path) {
    NAMES names;
    DIR* directory = opendir(real_path.c_str());
    // A directory that can't be opened counts as empty, so AsStored can search below a path that
    // doesn't exist.
    if (directory == nullptr) return names;
    while (const dirent* entry = readdir(directory)) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
    }
    closedir(directory);
    return names;
}

// The real file system may tell upper from lower case, so the directory is searched for a name
// that differs in case at most. A name without a match comes back as typed, which lets the path of
// a new file resolve.
std::string AsStored(const NAMES& directory, const std::string& name) {
    for (const std::string& stored : NamesIn(RealPath(directory))) {
        if (strcasecmp(stored.c_str(), name.c_str()) == 0) return stored;
    }
    return name;
}

bool IsRefused(char c) {
    // Without the cast, bytes above 0x7F would be negative where char is signed, and would be
    // refused as control characters.
    return static_cast<unsigned char>(c) < ' ' ||
           std::string_view("<>:\"|?*").find(c) != std::string_view::npos;
}

bool IsSeparator(char c) { return c == '\\' || c == '/'; }

std::optional<NAMES> Resolve(std::string_view path) {
    if (!MachineHasDrive() || path.empty()) return std::nullopt;
    // This has to come before the check for refused characters, since that refuses a colon. "D:\x"
    // fails there for the same reason.
    if (path.starts_with("C:") || path.starts_with("c:")) path.remove_prefix(2);
    if (std::ranges::any_of(path, IsRefused)) return std::nullopt;

    NAMES names;
    if (path.empty() || !IsSeparator(path.front())) names = MachinePart<DRIVE>().Current;
    while (!path.empty()) {
        const std::string name(path.begin(), std::ranges::find_if(path, IsSeparator));
        // Skips the separator too. The last name has none behind it, and the minimum keeps the cut
        // within the path.
        path.remove_prefix(std::min(name.size() + 1, path.size()));
        if (name == "..") {
            if (!names.empty()) names.pop_back();  // the root is its own parent
        } else if (!name.empty() && name != ".") {
            // Looks in the directory gathered so far, so the case of each parent is settled before
            // its child is searched.
            names.push_back(AsStored(names, name));
        }
    }
    return names;
}

}  // namespace

void MachineMountDrive(const std::string& folder) { MachinePart<DRIVE>() = {folder, {}}; }

bool MachineHasDrive() { return !MachinePart<DRIVE>().Folder.empty(); }

std::optional<std::string> MachineRealPath(std::string_view path) {
    const std::optional<NAMES> names = Resolve(path);
    if (!names) return std::nullopt;
    return RealPath(*names);
}

std::optional<std::vector<MACHINE_DIRECTORY_ENTRY>> MachineListDirectory(std::string_view path) {
    const std::optional<NAMES> names = Resolve(path);
    // Resolve accepts names that don't exist, so the directory itself must be checked here.
    if (!names || !IsDirectory(RealPath(*names))) return std::nullopt;
    std::vector<MACHINE_DIRECTORY_ENTRY> entries;
    if (!names->empty()) entries = {{".", true}, {"..", true}};
    const std::string folder = RealPath(*names).append("/");
    for (const std::string& name : NamesIn(folder)) {
        entries.push_back({name, IsDirectory(folder + name)});
    }
    return entries;
}

bool MachineCreateDirectory(std::string_view path) {
    const std::optional<std::string> real_path = MachineRealPath(path);
    return real_path && mkdir(real_path->c_str(), 0777) == 0;
}

bool MachineChangeDirectory(std::string_view path) {
    const std::optional<NAMES> names = Resolve(path);
    if (!names || !IsDirectory(RealPath(*names))) return false;
    MachinePart<DRIVE>().Current = *names;
    return true;
}

std::string MachineCurrentDirectory() {
    std::string path = "C:\\";
    for (const std::string& name : MachinePart<DRIVE>().Current) {
        // The root already ends in a backslash: "C:\" grows to "C:\work" and then to "C:\work\a".
        if (path.back() != '\\') path += '\\';
        path += name;
    }
    return path;
}
