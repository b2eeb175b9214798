// Enumeration of directories, filtered and sorted lists of them, wildcards, the current directory.
#pragma once
#include <windows.h>

#include <cstdint>

#include "rof/status.h"

constexpr uint32_t ROF_ENTRY_FILE = 1;
constexpr uint32_t ROF_ENTRY_DIRECTORY = 2;
constexpr uint32_t ROF_PATH_SIZE = 1024;  // with the terminator

struct ROF_DIRECTORY_ENTRY {
    char* Name;
    uint32_t Kind;
};

// ---- One entry after the other

struct ROF_DIRECTORY {
    ROF_DIRECTORY_ENTRY Entry;  // its name lies in FindData; zeros before the first read
    HANDLE Find;
    WIN32_FIND_DATAA FindData;
    char* Pattern;
    char* Path;
};

// Null also for a root without entries.
ROF_DIRECTORY* RofOpenDirectory(const char* path);
// `directory` with its next entry, or null at the end.
ROF_DIRECTORY* RofReadDirectory(ROF_DIRECTORY* directory);
ROF_STATUS RofRewindDirectory(ROF_DIRECTORY* directory);
ROF_STATUS RofCloseDirectory(ROF_DIRECTORY* directory);
void RofFillDirectoryEntry(WIN32_FIND_DATAA* source, ROF_DIRECTORY_ENTRY* destination);

// ---- Lists

using ROF_DIRECTORY_FILTER = int32_t(const void* context, const ROF_DIRECTORY_ENTRY* entry);
using ROF_DIRECTORY_ORDER = int32_t(const ROF_DIRECTORY_ENTRY* a, const ROF_DIRECTORY_ENTRY* b);

// The entries for which `filter` answers 1; `compare` may be null. Returns their number, and with
// 0, which every failure gives too, a null list. Without a filter *list stays as it is.
uint32_t RofGetDirectoryList(const char* path, ROF_DIRECTORY_ENTRY** list,
                             ROF_DIRECTORY_FILTER* filter, ROF_DIRECTORY_ORDER* compare,
                             const void* context);
void RofFreeDirectoryList(ROF_DIRECTORY_ENTRY* list, uint32_t count);

// Their context is an array of patterns that ends with null; a name has to match one, if there is
// any. "..", "." or both are kept whatever the patterns say.
ROF_DIRECTORY_FILTER RofFilterByPattern, RofFilterDirectories, RofFilterFiles,
    RofFilterFilesAndParent, RofFilterFilesAndCurrent, RofFilterFilesAndDots;
// Entries of one kind go by name, in any case.
ROF_DIRECTORY_ORDER RofSortDirectoriesFirst, RofSortFilesFirst, RofSortDirectoriesFirstParentLast,
    RofSortFilesFirstParentLast, RofSortByName;

enum ROF_FILTER_INDEX : uint32_t {
    ROF_FILTER_BY_PATTERN,
    ROF_FILTER_DIRECTORIES,
    ROF_FILTER_FILES,
    ROF_FILTER_FILES_AND_PARENT,
    ROF_FILTER_FILES_AND_CURRENT,
    ROF_FILTER_FILES_AND_DOTS,
};

enum ROF_ORDER_INDEX : uint32_t {
    ROF_ORDER_DIRECTORIES_FIRST,
    ROF_ORDER_FILES_FIRST,
    ROF_ORDER_DIRECTORIES_FIRST_PARENT_LAST,
    ROF_ORDER_FILES_FIRST_PARENT_LAST,
    ROF_ORDER_BY_NAME,
    ROF_ORDER_NONE,
};

// RofGetDirectoryList with the filters and orders above. Any other index lists nothing.
uint32_t RofListDirectory(const char* path, ROF_DIRECTORY_ENTRY** list, uint32_t filter_index,
                          uint32_t order_index, const char* const* patterns);

// ---- Wildcards: '*' is any run, '?' any character or the end of the name; a leading '!' negates

bool RofWildcardMatch(const char* name, const char* pattern);
bool RofWildcardMatchNoCase(const char* name, const char* pattern);
// Here '!' is a character like any other.
bool RofWildcardMatchEx(const char* name, const char* pattern, bool case_sensitive, bool negate);

// ---- The current directory

// In the one buffer of ROF_PATH_SIZE, with a backslash at the end where there is room for it.
// Empty when the system does not say, or the path does not fit.
char* RofGetCurrentDirectory();
// Takes a backslash off the end of `path`, unless that is a root. Both answer 1 after a failure.
ROF_STATUS RofChangeDirectory(char* path);
ROF_STATUS RofCreateDirectory(const char* path);
