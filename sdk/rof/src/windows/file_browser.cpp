#include "rof/file_browser.h"

#include <algorithm>
#include <cstring>

#include "rof/conversions.h"
#include "rof/message_box.h"
#include "rof/text.h"
#include "vek/os.h"
#include "windows/drawing.h"

namespace {

constexpr const char* kAllButCurrent[] = {"!.", nullptr};
constexpr uint8_t kVisibleRows = 16;
constexpr uint8_t kMinimumWidth = 30;

struct BROWSER {
    const char* Title;
    uint32_t FilterIndex;
    uint32_t OrderIndex;
    const char* const* Patterns;
    bool EnterDirectories;
    bool NoManualEntry;
    ROF_CONTROL_LIST List = {};
    uint8_t Selection = 0;
};

enum PAGE_END { AGAIN, CHOSEN, LEFT };

char g_result[ROF_PATH_SIZE + 1];

PAGE_END RunPage(BROWSER* browser, const ROF_DIRECTORY_ENTRY* entries, uint32_t count) {
    uint8_t answer = browser->Selection;
    RofRunFileList(&browser->List, entries, browser->Title, count, &answer, true,
                   browser->NoManualEntry);
    if (answer == ROF_LIST_CANCEL) return LEFT;
    if (answer == ROF_LIST_REPAINT) return AGAIN;
    browser->Selection = answer;

    const ROF_DIRECTORY_ENTRY& entry = entries[answer];
    const char* directory = RofGetCurrentDirectory();
    if (*directory == '\0') return LEFT;
    char path[ROF_PATH_SIZE + MAX_PATH];
    FormatText(path, "%s%s%s", directory, directory[strlen(directory) - 1] == '\\' ? "" : "\\",
               entry.Name);
    if (entry.Kind == ROF_ENTRY_DIRECTORY && browser->EnterDirectories) {
        (void)RofChangeDirectory(path);
        (void)RofShowNotice("Scanning Directory...", 0, 0, ROF_STYLE_COLOR, ROF_STYLE_COLOR);
        return AGAIN;
    }
    FormatText(g_result, "%s", path);
    RofToBackslashes(g_result);
    return CHOSEN;
}

// True: g_result holds the choice.
bool Browse(BROWSER* browser) {
    char start[ROF_PATH_SIZE];
    FormatText(start, "%s", RofGetCurrentDirectory());
    if (start[0] == '\0') return false;  // there would be no way back

    PAGE_END end = AGAIN;
    while (end == AGAIN) {
        ROF_DIRECTORY_ENTRY* entries = nullptr;
        const uint32_t count = RofListDirectory(".", &entries, browser->FilterIndex,
                                                browser->OrderIndex, browser->Patterns);
        end = count > 0 ? RunPage(browser, entries, count) : LEFT;
        RofFreeDirectoryList(entries, count);
    }
    (void)RofChangeDirectory(start);
    return end == CHOSEN;
}

}  // namespace

char* RofBrowseForFile(const char* title, uint32_t filter_index, uint32_t order_index,
                       const char* const* patterns, bool enter_directories, bool restore_screen,
                       bool no_manual_entry) {
    const ROF_KEPT_COLORS colors;
    const ROF_KEPT_CURSOR cursor;
    ROF_SCREEN_CELL* screen = VekAllocate<ROF_SCREEN_CELL>(ROF_SCREEN_CELLS);
    (void)RofSaveScreen(screen);
    BROWSER browser = {.Title = title != nullptr ? title : "[ Open File... ]",
                       .FilterIndex = filter_index,
                       .OrderIndex = order_index,
                       .Patterns = patterns != nullptr ? patterns : kAllButCurrent,
                       .EnterDirectories = enter_directories,
                       .NoManualEntry = no_manual_entry};
    char* result = Browse(&browser) ? g_result : nullptr;
    if (browser.List.EscapeThrough) {
        result = RofInputBox(browser.Title, nullptr, ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);
        if (*result == '\0') result = nullptr;
    }
    if (restore_screen) (void)RofRestoreScreen(screen);
    VekFreeMemory(screen);
    return result;
}

char* RofRunFileList(ROF_CONTROL_LIST* list, const ROF_DIRECTORY_ENTRY* entries, const char* title,
                     uint32_t count, uint8_t* selection, bool full_names, bool no_manual_entry) {
    const uint8_t first = *selection;
    *selection = ROF_LIST_CANCEL;
    (void)RofPaintBackground();
    if (RofInitControlList(list) != VEK_SUCCESS) return g_result;
    (void)RofSetListLayout(list, kVisibleRows, kMinimumWidth);
    if (!no_manual_entry) {
        (void)RofAddListExtendedHotKey(list, RofRequestManualEntry, ROF_KEY_F8, list);
    }
    RofDrawDescriptionWindow(
        list, no_manual_entry ? "[Current Directory]" : "[Current Directory and Controls]");
    (void)RofSetListTitle(list, title);
    if (RofAddFileItems(list, entries, count, full_names, no_manual_entry) == VEK_SUCCESS) {
        list->Selected = first;
        (void)RofRunList(list, selection);
    }
    (void)RofDestroyControlList(list);
    return g_result;
}

ROF_STATUS RofAddFileItems(ROF_CONTROL_LIST* list, const ROF_DIRECTORY_ENTRY* entries,
                           uint32_t count, bool full_names, bool no_manual_entry) {
    if (list == nullptr) return VEK_INVALID_PARAMETER;
    const char* const keys = no_manual_entry ? "" : "[F8] Manual Entry  ";
    const size_t width = list->DescriptionWidth != 0 ? list->DescriptionWidth : ROF_TEXT_SIZE - 1;
    const char* directory = RofGetCurrentDirectory();
    const size_t length = strlen(keys) + strlen(directory);
    if (length > width) directory += std::min(length - width, strlen(directory));  // keeps its end
    char description[ROF_TEXT_SIZE];
    FormatText(description, "%s%s", keys, directory);
    for (uint32_t i = 0; i < std::min(count, ROF_MAX_LIST_CHOICES); ++i) {
        char name[ROF_TEXT_SIZE];
        char stem[ROF_TEXT_SIZE];
        FormatText(name, "%s", entries[i].Name);
        (void)RofGetNameBeforeDot(name, stem);
        const bool whole = full_names || entries[i].Kind != ROF_ENTRY_FILE;
        uint8_t index = 0;
        const ROF_STATUS status = RofAddListItem(list, whole ? name : stem, i == 0, 0, &index);
        if (status != VEK_SUCCESS) return status;
        (void)RofSetItemDescription(list, index, description);
    }
    return VEK_SUCCESS;
}

void RofRequestManualEntry(void* list, uint32_t index) {
    static_cast<ROF_CONTROL_LIST*>(list)->EscapeThrough = true;
}
