// The full-screen dialog that chooses a file. It offers the first 254 entries of a directory.
#pragma once
#include <cstdint>

#include "rof/control_list.h"
#include "rof/directory.h"

// Returns the full path, cut to ROF_PATH_SIZE characters, in a buffer that lasts until the next
// call; or after F8 the name as typed, in the buffer of RofInputBox; or null. `title` and
// `patterns` may be null; indexes and patterns are those of RofListDirectory. Without
// `enter_directories` a directory is chosen like a file. The current directory stays.
char* RofBrowseForFile(const char* title, uint32_t filter_index, uint32_t order_index,
                       const char* const* patterns, bool enter_directories, bool restore_screen,
                       bool no_manual_entry);

// One page: builds, runs and destroys `list`. *selection is the item highlighted first, and then
// the result, ROF_LIST_CANCEL also without memory. Returns the browser's buffer as it is.
char* RofRunFileList(ROF_CONTROL_LIST* list, const ROF_DIRECTORY_ENTRY* entries, const char* title,
                     uint32_t count, uint8_t* selection, bool full_names, bool no_manual_entry);
// Without `full_names` the names of files end before their first dot. Stops at the first item that
// cannot be added.
ROF_STATUS RofAddFileItems(ROF_CONTROL_LIST* list, const ROF_DIRECTORY_ENTRY* entries,
                           uint32_t count, bool full_names, bool no_manual_entry);
// The handler of F8; its context is the ROF_CONTROL_LIST.
void RofRequestManualEntry(void* list, uint32_t index);
