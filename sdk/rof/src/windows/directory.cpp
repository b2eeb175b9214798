#include "rof/directory.h"

#include <direct.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "rof/text.h"
#include "vek/os.h"

namespace {

using ENTRY = ROF_DIRECTORY_ENTRY;

constexpr ROF_DIRECTORY_FILTER* kFilters[] = {
    RofFilterByPattern,      RofFilterDirectories,     RofFilterFiles,
    RofFilterFilesAndParent, RofFilterFilesAndCurrent, RofFilterFilesAndDots,
};

constexpr ROF_DIRECTORY_ORDER* kOrders[] = {
    RofSortDirectoriesFirst,     RofSortFilesFirst, RofSortDirectoriesFirstParentLast,
    RofSortFilesFirstParentLast, RofSortByName,     nullptr,
};

char* Join(const char* text, const char* suffix = "") {
    const size_t size = strlen(text) + strlen(suffix) + 1;
    char* joined = VekAllocate<char>(size);
    if (joined != nullptr) FormatText(joined, size, "%s%s", text, suffix);
    return joined;
}

char LastOf(const char* text) { return *text != '\0' ? text[strlen(text) - 1] : '\0'; }

void StartFind(ROF_DIRECTORY* directory) {
    directory->Find = FindFirstFileA(directory->Pattern, &directory->FindData);
}

// Fewer than `room` when the directory has shrunk; 0 without memory.
uint32_t CopyEntries(ROF_DIRECTORY* directory, ROF_DIRECTORY_FILTER* filter, const void* context,
                     ENTRY* entries, uint32_t room) {
    uint32_t count = 0;
    while (count < room && RofReadDirectory(directory) != nullptr) {
        if (filter(context, &directory->Entry) != 1) continue;
        entries[count] = {Join(directory->Entry.Name), directory->Entry.Kind};
        if (entries[count++].Name == nullptr) return 0;
    }
    return count;
}

uint32_t ReadList(ROF_DIRECTORY* directory, ROF_DIRECTORY_FILTER* filter, const void* context,
                  ENTRY** list) {
    uint32_t room = 0;
    while (RofReadDirectory(directory) != nullptr) room += filter(context, &directory->Entry) == 1;
    (void)RofRewindDirectory(directory);
    ENTRY* entries = room > 0 ? VekAllocate<ENTRY>(room) : nullptr;
    if (entries == nullptr) return 0;
    const uint32_t count = CopyEntries(directory, filter, context, entries, room);
    if (count == 0) {
        RofFreeDirectoryList(entries, room);
    } else {
        *list = entries;
    }
    return count;
}

bool IsDirectory(const ENTRY* entry) { return entry->Kind == ROF_ENTRY_DIRECTORY; }
bool IsParent(const ENTRY* entry) { return IsDirectory(entry) && strcmp(entry->Name, "..") == 0; }
bool IsCurrent(const ENTRY* entry) { return IsDirectory(entry) && strcmp(entry->Name, ".") == 0; }

}  // namespace

ROF_DIRECTORY* RofOpenDirectory(const char* path) {
    ROF_DIRECTORY* directory = path != nullptr ? VekAllocate<ROF_DIRECTORY>() : nullptr;
    if (directory == nullptr) return nullptr;
    directory->Find = INVALID_HANDLE_VALUE;
    directory->Path = Join(path);
    directory->Pattern = Join(path, LastOf(path) == '/' || LastOf(path) == '\\' ? "*" : "\\*");
    if (directory->Path != nullptr && directory->Pattern != nullptr) StartFind(directory);
    if (directory->Find != INVALID_HANDLE_VALUE) return directory;
    (void)RofCloseDirectory(directory);
    return nullptr;
}

ROF_DIRECTORY* RofReadDirectory(ROF_DIRECTORY* directory) {
    if (directory == nullptr || directory->Find == INVALID_HANDLE_VALUE) return nullptr;
    // The first entry came with the start of the search.
    if (directory->Entry.Name != nullptr && !FindNextFileA(directory->Find, &directory->FindData)) {
        return nullptr;
    }
    RofFillDirectoryEntry(&directory->FindData, &directory->Entry);
    return directory;
}

ROF_STATUS RofRewindDirectory(ROF_DIRECTORY* directory) {
    if (directory == nullptr) return VEK_SUCCESS;
    if (directory->Find != INVALID_HANDLE_VALUE) {
        FindClose(directory->Find);
        StartFind(directory);
    }
    directory->Entry = {};
    return VEK_SUCCESS;
}

ROF_STATUS RofCloseDirectory(ROF_DIRECTORY* directory) {
    if (directory == nullptr) return VEK_SUCCESS;
    if (directory->Find != INVALID_HANDLE_VALUE) FindClose(directory->Find);
    VekFreeMemory(directory->Pattern);
    VekFreeMemory(directory->Path);
    VekFreeMemory(directory);
    return VEK_SUCCESS;
}

void RofFillDirectoryEntry(WIN32_FIND_DATAA* source, ENTRY* destination) {
    const bool is_directory = (source->dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
    *destination = {source->cFileName, is_directory ? ROF_ENTRY_DIRECTORY : ROF_ENTRY_FILE};
}

uint32_t RofGetDirectoryList(const char* path, ENTRY** list, ROF_DIRECTORY_FILTER* filter,
                             ROF_DIRECTORY_ORDER* compare, const void* context) {
    if (filter == nullptr || list == nullptr) return 0;
    *list = nullptr;
    ROF_DIRECTORY* directory = RofOpenDirectory(path);
    if (directory == nullptr) return 0;
    const uint32_t count = ReadList(directory, filter, context, list);
    (void)RofCloseDirectory(directory);
    if (compare != nullptr) {
        std::sort(*list, *list + count,
                  [compare](const ENTRY& a, const ENTRY& b) { return compare(&a, &b) < 0; });
    }
    return count;
}

void RofFreeDirectoryList(ENTRY* list, uint32_t count) {
    for (uint32_t i = 0; list != nullptr && i < count; ++i) VekFreeMemory(list[i].Name);
    VekFreeMemory(list);
}

uint32_t RofListDirectory(const char* path, ENTRY** list, uint32_t filter_index,
                          uint32_t order_index, const char* const* patterns) {
    if (list != nullptr) *list = nullptr;
    if (filter_index >= std::size(kFilters) || order_index >= std::size(kOrders)) return 0;
    return RofGetDirectoryList(path, list, kFilters[filter_index], kOrders[order_index], patterns);
}

int32_t RofFilterByPattern(const void* context, const ENTRY* entry) {
    auto pattern = static_cast<const char* const*>(context);
    if (pattern == nullptr || *pattern == nullptr) return 1;
    while (*pattern != nullptr && !RofWildcardMatchNoCase(entry->Name, *pattern)) ++pattern;
    return *pattern != nullptr;
}

int32_t RofFilterDirectories(const void* context, const ENTRY* entry) {
    return IsDirectory(entry) && RofFilterByPattern(context, entry);
}

int32_t RofFilterFiles(const void* context, const ENTRY* entry) {
    return !IsDirectory(entry) && RofFilterByPattern(context, entry);
}

int32_t RofFilterFilesAndParent(const void* context, const ENTRY* entry) {
    return IsParent(entry) || RofFilterFiles(context, entry);
}

int32_t RofFilterFilesAndCurrent(const void* context, const ENTRY* entry) {
    return IsCurrent(entry) || RofFilterFiles(context, entry);
}

int32_t RofFilterFilesAndDots(const void* context, const ENTRY* entry) {
    return IsCurrent(entry) || RofFilterFilesAndParent(context, entry);
}

int32_t RofSortByName(const ENTRY* a, const ENTRY* b) { return RofStrCmpNoCase(a->Name, b->Name); }

int32_t RofSortDirectoriesFirst(const ENTRY* a, const ENTRY* b) {
    return a->Kind != b->Kind ? IsDirectory(b) - IsDirectory(a) : RofSortByName(a, b);
}

int32_t RofSortFilesFirst(const ENTRY* a, const ENTRY* b) {
    return a->Kind != b->Kind ? IsDirectory(a) - IsDirectory(b) : RofSortByName(a, b);
}

int32_t RofSortDirectoriesFirstParentLast(const ENTRY* a, const ENTRY* b) {
    return IsParent(a) != IsParent(b) ? IsParent(a) - IsParent(b) : RofSortDirectoriesFirst(a, b);
}

int32_t RofSortFilesFirstParentLast(const ENTRY* a, const ENTRY* b) {
    return IsParent(a) != IsParent(b) ? IsParent(a) - IsParent(b) : RofSortFilesFirst(a, b);
}

char* RofGetCurrentDirectory() {
    static char path[ROF_PATH_SIZE];
    if (_getcwd(path, sizeof path) == nullptr) path[0] = '\0';
    RofToBackslashes(path);
    const size_t length = strlen(path);
    if (length > 0 && LastOf(path) != '\\') FormatText(path + length, sizeof path - length, "\\");
    return path;
}

ROF_STATUS RofChangeDirectory(char* path) {
    if (path == nullptr) return VEK_INVALID_PARAMETER;
    // "C:" would be the drive's current directory, not its root.
    const size_t length = strlen(path);
    if (length > 1 && path[length - 1] == '\\' && path[length - 2] != ':') path[length - 1] = '\0';
    return _chdir(path) == 0 ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}

ROF_STATUS RofCreateDirectory(const char* path) {
    return path != nullptr && _mkdir(path) == 0 ? VEK_SUCCESS : VEK_INVALID_PARAMETER;
}
