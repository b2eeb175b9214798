#include "rof/adapter_picker.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "rof/message_box.h"
#include "rof/text.h"
#include "tulm/adapter_list.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"
#include "windows/drawing.h"

namespace {

constexpr uint32_t kMostDevices = ROF_MAX_LIST_CHOICES;
constexpr uint32_t kMostVirtualFunctions = 256;
constexpr uint8_t kVisibleRows = 17;
constexpr uint32_t kNameWidth = 49;
constexpr uint32_t kItemWidth = 75;
constexpr uint8_t kAnswerLength = 5;

constexpr BIT_FIELD SLOT_BUS = Bits(7, 0);
constexpr BIT_FIELD SLOT_DEVICE = Bits(12, 8);
constexpr BIT_FIELD SLOT_FUNCTION = Bits(15, 13);
constexpr BIT_FIELD SLOT_WITHOUT_SEGMENT = Bits(15, 0);

// 1 GbE controllers that blink by port, the second only on a SerDes link.
constexpr VEK_MAC_TYPE kBlinksByPort = VekMakeMacType(VEK_MODULE_K30X, 0x43);
constexpr VEK_MAC_TYPE kBlinksByPortOnSerdes = VekMakeMacType(VEK_MODULE_K30X, 0x44);
constexpr uint32_t kBlinkRounds = 10;  // of a second each
constexpr uint32_t kBlinkIntervalMs = 250;

constexpr char kUnknownDevice[] = "Unknown Device";
constexpr const char* kClassNames[] = {
    "Legacy Device",      "Mass storage controller",
    "Network Controller", "Display Adapter",
    "Multimedia Device",  "Memory Controller",
    "Bridge Device",      "Simple Communication Controller",
    "System Device",      "USB Device",
};

bool g_prompt_for_single_adapter = true;
bool g_impersonation;
bool g_list_changed;

struct ITEM_LINE {
    char Text[ROF_TEXT_SIZE];
};

enum NAMING { OWN_NAME, CLASS_IF_UNKNOWN, IN_USE };

ITEM_LINE ItemLine(uint32_t index, const VEK_DEVICE_LOCATION* location, NAMING naming) {
    char name[kNameWidth + 1] = "";
    uint32_t length = sizeof name;
    (void)VekGetDeviceBrandingString(location, name, &length);
    VEK_DEVICE device = {};
    (void)VekGetDeviceInformation(location, &device);
    if (naming == IN_USE) {
        FormatText(name, "*** Currently in-use adapter - do not select! ***");
    } else if (naming == CLASS_IF_UNKNOWN && strstr(name, kUnknownDevice) != nullptr) {
        char class_name[ROF_TEXT_SIZE];
        length = sizeof class_name;
        RofGetPciClassName(device.Class, class_name, &length);
        FormatText(name, "Unsupported %s", class_name);
    }
    RofPadString(name, kNameWidth, ' ');

    ITEM_LINE line;
    FormatText(line.Text, " %-2.2d) %s %04X-%04X  %3d:%02d.%01d ", index + 1, name, device.VendorId,
               device.DeviceId, GetBits(location->Slot, SLOT_BUS),
               GetBits(location->Slot, SLOT_DEVICE), GetBits(location->Slot, SLOT_FUNCTION));
    return line;
}

ITEM_LINE AdapterLine(TULM_ADAPTER_LIST* adapters, uint32_t index,
                      const VEK_DEVICE_LOCATION* in_use) {
    const VEK_DEVICE_LOCATION* location =
        TulmGetDeviceLocationStruct(TulmGetNthAdapter(adapters, index));
    const bool is_in_use =
        in_use != nullptr && GetBits(in_use->Slot ^ location->Slot, SLOT_WITHOUT_SEGMENT) == 0;
    return ItemLine(index, location, is_in_use ? IN_USE : CLASS_IF_UNKNOWN);
}

void DrawHelpLine(const char* keys) {
    const ROF_KEPT_COLORS colors;
    RofUseColors(RofGetHotKeyForeground(), RofGetWindowBackground());
    RofPutText(RofGetBottomRow(), 1, keys);
}

// Without `adapters` there are no B and I keys.
template <typename LineOf>
uint8_t RunPicker(const char* what, uint32_t count, TULM_ADAPTER_LIST* adapters, LineOf line_of) {
    const uint8_t exit_index = std::min(count, kMostDevices);
    const ROF_KEPT_CURSOR cursor;
    (void)RofPaintBackground();
    ROF_CONTROL_LIST list;
    if (RofInitControlList(&list) != VEK_SUCCESS) return exit_index;
    list.Centered = list.Frame = false;
    list.Top = 3;
    list.Left = 1;
    list.ItemHotKeys = true;
    list.VisibleRows = kVisibleRows;
    if (count <= kVisibleRows) {
        FormatText(list.Title, "[Select a %s]", what);
    } else {
        FormatText(list.Title, "[Select a %s (%d found)]", what, count);
    }
    RofDrawPickerFrame(&list, count, list.Title);
    if (adapters == nullptr) {
        DrawHelpLine(
            "    Select = Up/Down   Action = [Enter]    Exit = X                          ");
    } else {
        (void)RofAddListHotKey(&list, RofBlinkAdapter, 'b', adapters);
        if (g_impersonation) (void)RofAddListHotKey(&list, RofSubstituteDeviceId, 'i', adapters);
    }

    for (uint32_t i = 0; i < exit_index; ++i) {
        (void)RofAddListItem(&list, line_of(i).Text, false, 0, nullptr);
    }
    char exit_text[ROF_TEXT_SIZE] = "     Exit";
    RofPadString(exit_text, kItemWidth, ' ');
    (void)RofAddListItem(&list, exit_text, false, 'X', nullptr);

    // With an item missing, an index would name another adapter.
    uint8_t result = exit_index;
    if (RofGetListCount(&list) == exit_index + 1u) (void)RofRunList(&list, &result);
    (void)RofDestroyControlList(&list);
    return result;
}

// An index, or the number of ROF_USER_EXIT.
template <typename LineOf>
uint32_t RunPlainPicker(uint32_t count, LineOf line_of) {
    for (uint32_t i = 0; i < count; ++i) std::printf("%s\n", line_of(i).Text);
    for (;;) {
        std::printf("\n%s", VekIsDriverlessMode()
                                ? "Enter Device Number or 'exit' to quit (Driverless Mode): "
                                : "Enter Device Number or 'exit' to quit: ");
        std::fflush(stdout);
        char answer[kAnswerLength + 1] = "";
        if (RofEditLine(answer, kAnswerLength, ROF_CLASS_ANY, 0, false) == ROF_EDIT_ESC) continue;
        const uint32_t number = RofIsDecimalString(answer) ? std::atoi(answer) : 0;
        const bool chosen = number >= 1 && number <= count;
        if (!chosen && strcmp(answer, "exit") != 0 && strcmp(answer, "quit") != 0) continue;
        std::printf("\n");  // the line editor does not echo Enter
        return chosen ? number - 1 : RofReport(ROF_USER_EXIT);
    }
}

// In the longest list, Exit has the index that else asks for a repaint.
bool AsksAgain(uint32_t answer, uint32_t count) {
    return answer == ROF_LIST_CANCEL || (answer == ROF_LIST_REPAINT && answer != count);
}

// Null on the Exit item, even when the list has more adapters than are offered.
TULM_ADAPTER_NODE* OfferedAdapter(void* adapters, uint32_t index) {
    if (index >= kMostDevices) return nullptr;
    return TulmGetNthAdapter(static_cast<TULM_ADAPTER_LIST*>(adapters), index);
}

void Blink(VEK_ADAPTER_HANDLE handle) {
    const VEK_MAC_TYPE type = VekGetMacType(handle);
    if ((type == kBlinksByPortOnSerdes && VekGetMediaType(handle) == VEK_MEDIA_SERDES) ||
        type == kBlinksByPort) {
        (void)VekBlinkPortLeds(handle, 1, kBlinkIntervalMs);
        return;
    }
    for (uint32_t round = 0; round < kBlinkRounds; ++round) {
        (void)VekBlinkAdapterLeds(handle, 1, kBlinkIntervalMs);
        ROF_KEY key;
        if (RofPollKey(&key) == VEK_SUCCESS && key.Code == ROF_KEY_ESC) return;
    }
}

// The number of adapters; 0 after a failure.
uint32_t Generate(uint32_t filter_mode, TULM_ADAPTER_LIST** adapters) {
    if (TulmGenerateAdapterList(filter_mode, false, adapters) != VEK_SUCCESS) return 0;
    return TulmGetAdapterCount(*adapters);
}

// An index into *adapters, or a number that is not below *count. The list is built anew only to be
// shown again: an answer belongs to the list that the user saw.
uint32_t Ask(uint32_t filter_mode, const VEK_DEVICE_LOCATION* in_use, TULM_ADAPTER_LIST** adapters,
             uint32_t* count) {
    for (;;) {
        g_list_changed = false;
        const uint32_t answer = RofIsWindowMode() ? RofRunAdapterPicker(*adapters, *count, in_use)
                                                  : RofRunPlainAdapterPicker(*adapters, *count);
        if (!AsksAgain(answer, *count)) return answer;
        if (g_list_changed) *count = std::min(Generate(filter_mode, adapters), kMostDevices);
    }
}

ROF_STATUS Select(uint32_t filter_mode, const VEK_DEVICE_LOCATION* in_use,
                  TULM_ADAPTER_LIST** adapters, VEK_DEVICE_LOCATION* chosen) {
    uint32_t count = Generate(filter_mode, adapters);
    if (count == 0) {
        if (RofIsWindowMode()) {
            RofMessageBox("No devices located", ROF_BOX_KIND_OK, ROF_BOX_COLOR_NORMAL);
        } else {
            std::printf("\nNo device located\n");
        }
        return RofReport(ROF_USER_EXIT);
    }
    if (count > kMostDevices) {
        RofShowError(
            "Your system has %d PCI devices.\nThis tool is limited to work with maximum %d "
            "devices.",
            count, kMostDevices);
        count = kMostDevices;
    }

    const bool asks = count > 1 || g_prompt_for_single_adapter;
    const uint32_t index = asks ? Ask(filter_mode, in_use, adapters, &count) : 0;
    if (index >= count) return RofReport(ROF_USER_EXIT);
    const VEK_DEVICE_LOCATION* location =
        TulmGetDeviceLocationStruct(TulmGetNthAdapter(*adapters, index));
    if (location == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    *chosen = *location;
    return VEK_SUCCESS;
}

ROF_STATUS SelectVirtual(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* locations,
                         VEK_DEVICE_LOCATION* chosen) {
    uint32_t count = kMostVirtualFunctions;
    if (VekGetVirtualDeviceInfo(handle, locations, &count) != VEK_SUCCESS || count == 0) {
        return VEK_INVALID_PARAMETER;
    }
    count = std::min(count, kMostDevices);
    const auto line_of = [&](uint32_t i) { return ItemLine(i, &locations[i], OWN_NAME); };
    uint32_t answer = 0;
    do {
        answer = RofIsWindowMode() ? RofRunVirtualFunctionPicker(locations, count)
                                   : RunPlainPicker(count, line_of);
    } while (AsksAgain(answer, count));
    if (answer >= count) return RofReport(ROF_USER_EXIT);
    *chosen = locations[answer];
    return VEK_SUCCESS;
}

}  // namespace

ROF_STATUS RofSelectAdapterEx(uint32_t filter_mode, const VEK_DEVICE_LOCATION* in_use,
                              VEK_DEVICE_LOCATION* chosen) {
    if (chosen == nullptr) return VEK_INVALID_PARAMETER;
    const VEK_DEVICE_LOCATION marked = in_use != nullptr ? *in_use : VEK_DEVICE_LOCATION{};
    *chosen = {};  // it may be the record of the adapter in use
    TULM_ADAPTER_LIST* adapters = nullptr;
    const ROF_STATUS status =
        Select(filter_mode, in_use != nullptr ? &marked : nullptr, &adapters, chosen);
    TulmFreeAdapterList(&adapters);
    return status;
}

ROF_STATUS RofSelectAdapter(uint32_t filter_mode, VEK_DEVICE_LOCATION* chosen) {
    return RofSelectAdapterEx(filter_mode, nullptr, chosen);
}

ROF_STATUS RofSelectVirtualFunction(VEK_ADAPTER_HANDLE handle, VEK_DEVICE_LOCATION* chosen) {
    if (chosen == nullptr) return VEK_INVALID_PARAMETER;
    *chosen = {};
    VEK_DEVICE_LOCATION* locations = VekAllocate<VEK_DEVICE_LOCATION>(kMostVirtualFunctions);
    if (locations == nullptr) return VEK_INVALID_PARAMETER;
    const ROF_STATUS status = SelectVirtual(handle, locations, chosen);
    VekFreeMemory(locations);
    return status;
}

uint32_t RofCountAdapters(uint32_t filter_mode) {
    TULM_ADAPTER_LIST* adapters = nullptr;
    const uint32_t count = Generate(filter_mode, &adapters);
    TulmFreeAdapterList(&adapters);
    return count;
}

void RofSetPromptForSingleAdapter(bool on) { g_prompt_for_single_adapter = on; }

void RofSetImpersonation(bool on) { g_impersonation = on; }

void RofDrawFooterWindow(const char* title) {
    const int shadow = RofGetScreenStyle()->Shadow != 0 ? 1 : 0;
    const int last_row = RofGetBottomRow() - 1 - shadow;
    RofDrawStyledWindow(last_row - 2, 2, last_row, 78 - shadow, title);
}

void RofPrintToolVersion(const char* version) { std::printf("\nTool version: %s\n", version); }

uint8_t RofRunAdapterPicker(TULM_ADAPTER_LIST* adapters, uint32_t count,
                            const VEK_DEVICE_LOCATION* in_use) {
    return RunPicker("Device", std::min(count, TulmGetAdapterCount(adapters)), adapters,
                     [&](uint32_t i) { return AdapterLine(adapters, i, in_use); });
}

uint8_t RofRunVirtualFunctionPicker(const VEK_DEVICE_LOCATION* locations, uint32_t count) {
    return RunPicker("Virtual Function", count, nullptr,
                     [&](uint32_t i) { return ItemLine(i, &locations[i], OWN_NAME); });
}

uint32_t RofRunPlainAdapterPicker(TULM_ADAPTER_LIST* adapters, uint32_t count) {
    return RunPlainPicker(std::min(count, TulmGetAdapterCount(adapters)),
                          [&](uint32_t i) { return AdapterLine(adapters, i, nullptr); });
}

void RofDrawPickerFrame(const ROF_CONTROL_LIST* list, uint32_t count, const char* title) {
    const int item_rows = std::min<uint32_t>(count, kVisibleRows) + 1;
    RofDrawStyledWindow(list->Top - 1, list->Left, item_rows + 4,
                        ROF_SCREEN_COLUMNS - 2 * list->Left - 1, title);
    RofUseColors(RofGetHotKeyForeground(), RofGetWindowBackground());
    RofPutText(list->Top, list->Left + 2,
               "Num Description                                       Device-Id  Location");
    DrawHelpLine(
        g_impersonation
            ? " Select = Up/Down/[Enter]   Exit = X    Blink Adapter = B   Impersonate = I  "
            : "    Select = Up/Down   Action = [Enter]    Exit = X    Blink Adapter = B     ");
    RofUseColors(RofGetWindowForeground(), RofGetWindowBackground());
}

void RofBlinkAdapter(void* adapters, uint32_t index) {
    TULM_ADAPTER_NODE* adapter = OfferedAdapter(adapters, index);
    if (adapter == nullptr) return;
    const VEK_DEVICE_LOCATION* location = TulmGetDeviceLocationStruct(adapter);
    if (!VekIsDeviceSupported(location)) {
        return RofShowMessage("This device is not a supported network adapter");
    }
    if (TulmGetAdapterHandle(adapter) != nullptr) return;
    if (_TulmInitializeAdapterEx(*location, nullptr, true, 0, adapter) != VEK_SUCCESS) {
        return RofShowError("Adapter could not be initialized for blinking");
    }
    (void)RofShowNotice("Blinking Adapter, press [ESC] to stop..", 0, 0, ROF_STYLE_COLOR,
                        ROF_STYLE_COLOR);
    Blink(TulmGetAdapterHandle(adapter));
    RofHideNotice();
    (void)TulmReleaseAdapter(adapter);
}

void RofSubstituteDeviceId(void* adapters, uint32_t index) {
    TULM_ADAPTER_NODE* adapter = OfferedAdapter(adapters, index);
    const PCI_DEVICE* header = TulmGetPciDeviceStruct(adapter);
    if (header == nullptr) return;
    char prompt[400];
    FormatText(prompt,
               "Enter the device ID to substitute. The vendor ID will be set to %04X "
               "automatically. Common device IDs:\n\n"
               "%04X  K366, 1 GbE\n%04X  K330, 1 GbE\n%04X  K461, 1 GbE\n%04X  V129, 10 GbE\n"
               "%04X  R862, 40 GbE",
               VEK_VENDOR_ID, VEK_DEVICE_K366_T1, VEK_DEVICE_K330_T1, VEK_DEVICE_K461_T1,
               VEK_DEVICE_V129_P1, VEK_DEVICE_R862_Q1);
    char present[sizeof "FFFF"];
    FormatText(present, "%04X", header->DeviceId);
    const char* answer = RofInputBox(prompt, present, ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);
    if (*answer == '\0') return;

    const uint16_t id = static_cast<uint16_t>(RofHexToUint64(answer));
    VEK_DEVICE* device = &adapter->VekDevice;
    g_list_changed = true;
    if (id == device->DeviceId && device->VendorId == VEK_VENDOR_ID) return;
    const VEK_STATUS status =
        VekSetSubstituteDeviceId(TulmGetDeviceLocationStruct(adapter), id, device);
    if (status != VEK_SUCCESS) return RofShowError("%s", VekDescribeStatus(status));
    RofShowMessage(
        "The device has been set to device id 0x%04x. Press [ESC] at the device selection screen "
        "if you wish to refresh the device listing",
        id);
}

void RofGetPciClassName(uint32_t base_class, char* name, uint32_t* length) {
    if (name == nullptr || length == nullptr || *length < ROF_TEXT_SIZE) return;
    *length =
        FormatText(name, *length, "%s",
                   base_class < std::size(kClassNames) ? kClassNames[base_class] : kUnknownDevice);
}

uint32_t RofPadString(char* text, uint32_t length, char character) {
    uint32_t end = strlen(text);
    while (end < length) text[end++] = character;
    text[end] = '\0';
    return end;
}
