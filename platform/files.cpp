// Files and directories of the machine's drive.
#include <direct.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "machine/system/drive.h"
#include "platform/handles.h"

namespace {

// A listing taken once by FindFirstFileA. Next is the index of the entry to deliver next and
// equals the size at the end.
struct FIND {
    std::vector<MACHINE_DIRECTORY_ENTRY> Entries;
    size_t Next = 0;
};

// The caller chooses the error for the end, because an empty first search and an exhausted one are
// reported differently.
BOOL Deliver(FIND& find, WIN32_FIND_DATAA* data, DWORD error_at_end) {
    if (find.Next == find.Entries.size()) return PlatformFail(error_at_end);
    const MACHINE_DIRECTORY_ENTRY& entry = find.Entries[find.Next++];
    *data = {entry.IsDirectory ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL, {}};
    // The assignment above has zeroed the whole name, and at most 259 characters are copied, so
    // the text stays terminated. Longer names are cut.
    entry.Name.copy(data->cFileName, MAX_PATH - 1);
    return TRUE;
}

}  // namespace

HANDLE FindFirstFileA(LPCSTR pattern, WIN32_FIND_DATAA* data) {
    if (PlatformRefuses(__func__)) return INVALID_HANDLE_VALUE;
    const std::string_view text = pattern;
    if (!text.ends_with("\\*") && !text.ends_with("/*")) {
        SetLastError(ERROR_NOT_SUPPORTED);
        return INVALID_HANDLE_VALUE;
    }
    // Drops the star and keeps the separator: "C:\logs\*" lists "C:\logs\".
    auto entries = MachineListDirectory(text.substr(0, text.size() - 1));
    if (!entries) {
        SetLastError(ERROR_PATH_NOT_FOUND);
        return INVALID_HANDLE_VALUE;
    }
    auto find = std::make_shared<FIND>();
    find->Entries = std::move(*entries);
    // The first entry is delivered before a handle exists, so an empty listing leaves nothing to
    // close.
    if (!Deliver(*find, data, ERROR_FILE_NOT_FOUND)) return INVALID_HANDLE_VALUE;
    return PlatformNewHandle(std::move(find));
}

BOOL FindNextFileA(HANDLE find, WIN32_FIND_DATAA* data) {
    if (PlatformRefuses(__func__)) return FALSE;
    const auto object = PlatformObject<FIND>(find);
    return object != nullptr ? Deliver(*object, data, ERROR_NO_MORE_FILES) : FALSE;
}

// Finds need their own function, as CloseHandle does not try this kind.
BOOL FindClose(HANDLE find) { return PlatformClose<FIND>(find); }

char* _getcwd(char* buffer, int size) {
    if (PlatformRefuses(__func__)) return nullptr;
    const std::string path = MachineCurrentDirectory();
    // Equality fails too, since the terminating zero needs a place: a path of 3 characters takes a
    // size of 4.
    if (static_cast<int>(path.size()) >= size) return nullptr;
    return std::strcpy(buffer, path.c_str());
}

int _chdir(const char* path) {
    return !PlatformRefuses(__func__) && MachineChangeDirectory(path) ? 0 : -1;
}

int _mkdir(const char* path) {
    return !PlatformRefuses(__func__) && MachineCreateDirectory(path) ? 0 : -1;
}

extern "C" std::FILE* __real_fopen(const char* path, const char* mode);

// The linker sends every call of fopen() here. A computer without a drive has the real files.
extern "C" std::FILE* __wrap_fopen(const char* path, const char* mode) {
    if (!MachineHasDrive()) return __real_fopen(path, mode);
    const std::optional<std::string> real_path = MachineRealPath(path);
    // A path that can be listed is a directory and is not opened. The service name is written out
    // because __func__ would give __wrap_fopen.
    if (!real_path || MachineListDirectory(path) || PlatformRefuses("fopen")) {
        // EINVAL means that the path has no place on the drive; a directory or a refused call
        // gives EACCES.
        errno = real_path ? EACCES : EINVAL;
        return nullptr;
    }
    return __real_fopen(real_path->c_str(), mode);
}
