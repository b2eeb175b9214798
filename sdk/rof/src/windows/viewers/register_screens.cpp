#include "rof/register_screens.h"

#include <iterator>

#include "rof/message_box.h"
#include "rof/text.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "windows/viewers/register_access.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr ROF_EDIT_RESULT kKeysOfReadOnlyScreen[] = {ROF_EDIT_F3, ROF_EDIT_F5, ROF_EDIT_F7,
                                                     ROF_EDIT_F8, ROF_EDIT_F9};

constexpr ROF_REGISTER_ENTRY kMphyAccessRows[] = {
    {0x24, 0, 28, 1, ROF_REGISTER_MAC, "GBE_MPHY_ADDR_CTRL.set_pll_enable"},
    {0xE0C, 0, 0, 1, ROF_REGISTER_MAC, "GBE_MPHY_STAT.pll_locked"},
    {0x24, 0, 18, 2, ROF_REGISTER_MAC, "GBE_MPHY_ADDR_CTLR.resp_stat"},
    {0x24, 0, 16, 1, ROF_REGISTER_MAC, "GBE_MPHY_ADDR_CTLR.busy"},
    {0x24, 0, 0, 16, ROF_REGISTER_MAC, "GBE_MPHY_ADDR_CTLR.addr"},
    {0xE10, 0, 0, 32, ROF_REGISTER_MAC, "GBE_MPHY_DATA"},
};

constexpr char kAddressPrompt[] = "Enter PHY Address in Hexadecimal";

// Empty when the box was cancelled.
const char* Ask(const char* title, uint16_t current) {
    char preset[8];
    FormatText(preset, "%X", current);
    return RofInputBox(title, preset, ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);
}

uint16_t Prompt(const char* title, uint16_t current) {
    return static_cast<uint16_t>(RofHexToUint64(Ask(title, current)));
}

// A cancelled box must not select address 0: that may be another port's PHY, and the adapter keeps
// the address after the screen has ended.
void ChangePhyAddress(VEK_ADAPTER_HANDLE adapter) {
    uint16_t& address = RofRegisterSelectors().PhyAddress;
    const char* answer = Ask(kAddressPrompt, address);
    if (answer[0] == '\0') return;
    address = static_cast<uint16_t>(RofHexToUint64(answer));
    (void)VekSetPhyAddress(adapter, address);
}

// The event that the key would give on an editable screen.
uint16_t WaitForEvent(const ROF_SCREEN_KEY* screen_key) {
    for (;;) {
        ROF_KEY key = {};
        if (RofGetKey(&key) != VEK_SUCCESS || key.Ordinary != 0) continue;
        for (const ROF_EDIT_RESULT known : kKeysOfReadOnlyScreen) {
            if (key.Code == ROF_KEY_F1 + (known - ROF_EDIT_F1)) return RofRowKeyEvent(known);
        }
        if (key.Code == ROF_KEY_ESC) return ROF_EVENT_EXIT;
        if (screen_key != nullptr && key.Code == screen_key->Key) {
            return static_cast<uint16_t>(screen_key->EventCode);
        }
    }
}

void ActOnPhyEvent(VEK_ADAPTER_HANDLE adapter, uint32_t module, uint16_t event) {
    ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    const bool set_address = event == RofRowKeyEvent(ROF_EDIT_F8);
    const bool set_offset = event == RofRowKeyEvent(ROF_EDIT_F9);
    const bool has_addresses =
        module == VEK_MODULE_K30X || module == VEK_MODULE_LORVEX || module == VEK_MODULE_BRENQ;
    if (event == RofRowKeyEvent(ROF_EDIT_F7)) {
        selectors.PhyPage = RofPromptPhyPage(selectors.PhyPage);
    } else if (set_address && has_addresses) {
        ChangePhyAddress(adapter);
    } else if (set_offset && module == VEK_MODULE_BRENQ) {
        selectors.OffsetBase = RofPromptRegisterOffset(selectors.OffsetBase);
    } else if (set_address || set_offset) {
        RofTell("Not Supported by this adapter");
    }
}

ROF_STATUS RunUntilExit(ROF_REGISTER_SCREEN* screen, uint32_t module) {
    ROF_SCREEN_KEY* key = screen->ScreenKey;
    for (;;) {  // a key's handler may leave the event with which a screen of its own has ended
        const ROF_STATUS status = RofRefreshRegisterScreen(screen);
        if (status != VEK_SUCCESS) return status;
        if (screen->ReadOnly) RofSetPendingEvent(WaitForEvent(key));

        const uint16_t event = RofGetPendingEvent();
        if (event == ROF_EVENT_EXIT) break;
        if (event == RofRowKeyEvent(ROF_EDIT_F3)) {
            RofDumpRegisterScreen(screen);
        } else if (key != nullptr && event == key->EventCode) {
            if (RofRunScreenKey(key)) break;
        } else if (screen->Kind == ROF_REGISTER_PHY) {
            ActOnPhyEvent(screen->Adapter, module, event);
        }
    }
    return VEK_SUCCESS;
}

ROF_STATUS AddRows(ROF_REGISTER_SCREEN* screen, const ROF_REGISTER_ENTRY* rows, uint32_t count) {
    for (const ROF_REGISTER_ENTRY* row = rows; row != rows + count; ++row) {
        const ROF_STATUS status =
            RofAddRegisterRow(screen, row->Offset, row->Page, row->FirstBit, row->BitCount,
                              row->Kind, row->Name, true, true);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

ROF_STATUS RunAsKind(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows, uint32_t count,
                     const char* title, ROF_REGISTER_KIND kind, bool read_only) {
    if (rows == nullptr) return VEK_INVALID_PARAMETER;
    for (uint32_t i = 0; i < count; ++i) {
        rows[i].Kind = kind;
        rows[i].Page = 0;
    }
    return RofRunRegisterScreen(adapter, rows, count, title, kind, nullptr, read_only);
}

ROF_STATUS RunPhyScreen(VEK_ADAPTER_HANDLE adapter, const uint32_t* registers, uint32_t count,
                        const char* title, bool read_only) {
    if (registers == nullptr) return VEK_INVALID_PARAMETER;
    auto* rows = VekAllocate<ROF_REGISTER_ENTRY>(count);
    if (rows == nullptr) return RofReport(ROF_ALLOCATION_FAILED);
    for (uint32_t i = 0; i < count; ++i) rows[i].Offset = registers[i];
    const ROF_KEPT_SELECTORS selectors;
    const uint32_t type = VekGetPhyType(adapter);
    const bool paged = type == ROF_PHY_TYPE_PAGED || type == ROF_PHY_TYPE_ALSO_PAGED;
    RofRegisterSelectors().PhyPage = paged ? 1 : 0;
    const ROF_STATUS status = RunAsKind(adapter, rows, count, title, ROF_REGISTER_PHY, read_only);
    VekFreeMemory(rows);
    return status;
}

}  // namespace

ROF_STATUS RofRunRegisterScreen(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ENTRY* rows,
                                uint32_t count, const char* title, ROF_REGISTER_KIND kind,
                                ROF_SCREEN_KEY* key, bool read_only) {
    if (rows == nullptr) return VEK_INVALID_PARAMETER;
    const ROF_KEPT_CURSOR cursor;
    const ROF_KEPT_SELECTORS selectors;
    RofSetPendingEvent(ROF_EVENT_NONE);
    VEK_DEVICE_LOCATION location;
    const int32_t module = VekGetDeviceLocation(adapter, &location) == VEK_SUCCESS
                               ? VekGetMacTypeFromLocation(&location)
                               : VEK_NO_MODULE;

    ROF_REGISTER_SCREEN* screen = RofCreateRegisterScreen(adapter, kind, 0, title, key, read_only);
    if (screen == nullptr) return ROF_NO_WORK_MEMORY;
    ROF_STATUS status = AddRows(screen, rows, count);
    if (status == VEK_SUCCESS) status = RofLayoutRegisterScreen(screen);
    if (status == VEK_SUCCESS) status = RunUntilExit(screen, static_cast<uint32_t>(module));
    (void)RofFreeRegisterScreen(screen);
    return status;
}

ROF_STATUS RofShowRegisterTable(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ENTRY* rows,
                                uint32_t count, ROF_SCREEN_KEY* key, const char* title) {
    return RofRunRegisterScreen(adapter, rows, count, title, ROF_REGISTER_MIXED, key, false);
}

ROF_STATUS RofShowMacRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows, uint32_t count,
                               const char* title) {
    if (title == nullptr) return VEK_INVALID_PARAMETER;
    return RunAsKind(adapter, rows, count, title, ROF_REGISTER_MAC, false);
}

ROF_STATUS RofShowMacRegistersShort(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title) {
    if (title == nullptr) return VEK_INVALID_PARAMETER;
    return RunAsKind(adapter, rows, count, title, ROF_REGISTER_MAC_SHORT, false);
}

ROF_STATUS RofShowIndirectRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title) {
    return RunAsKind(adapter, rows, count, title, ROF_REGISTER_INDIRECT, false);
}

ROF_STATUS RofViewMacRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows, uint32_t count,
                               const char* title) {
    return RunAsKind(adapter, rows, count, title, ROF_REGISTER_MAC, true);
}

ROF_STATUS RofViewIndirectRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title) {
    return RunAsKind(adapter, rows, count, title, ROF_REGISTER_INDIRECT, true);
}

ROF_STATUS RofShowPhyRegisters(VEK_ADAPTER_HANDLE adapter, const uint32_t* registers,
                               uint32_t count, const char* title) {
    return RunPhyScreen(adapter, registers, count, title, false);
}

ROF_STATUS RofViewPhyRegisters(VEK_ADAPTER_HANDLE adapter, const uint32_t* registers,
                               uint32_t count, const char* title) {
    return RunPhyScreen(adapter, registers, count, title, true);
}

ROF_STATUS RofShowMphyAccessRegisters(VEK_ADAPTER_HANDLE adapter, const void* rows, uint32_t count,
                                      const char* title) {
    return RofRunRegisterScreen(adapter, kMphyAccessRows, std::size(kMphyAccessRows), title,
                                ROF_REGISTER_MAC, nullptr, false);
}

uint16_t RofPromptPhyPage(uint16_t current) {
    return Prompt("Enter PHY Page in Hexadecimal", current);
}

uint16_t RofPromptPhyAddress(uint16_t current) { return Prompt(kAddressPrompt, current); }

uint16_t RofPromptRegisterOffset(uint16_t current) {
    return Prompt("Enter PHY Register Offset in Hexadecimal", current);
}
