#include "rof/register_editors.h"

#include <iterator>

#include "rof/control_layout.h"
#include "rof/text.h"
#include "rof/value_popups.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "windows/viewers/register_access.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr uint32_t kMostFields = 3;
constexpr int32_t kBottomRow = 9;
constexpr int32_t kLabelColumn = 3;
constexpr int32_t kFieldColumn = 18;

constexpr char kOffsetLabel[] = "        Offset";
constexpr char kValueLabel[] = "Register Value";

enum class CONTENT { PAGE, PORT, I2C_ADDRESS, OFFSET, VALUE };

struct FIELD {
    CONTENT Content;
    uint8_t Digits;
    const char* Label;
};

// The fields stand on every second row, beginning two below the top.
struct EDITOR {
    ROF_REGISTER_KIND Kind;
    const char* Title;
    int32_t Top;
    int32_t Right;
    ROF_CONTROL_HANDLER* Accept;
    ROF_CONTROL_HANDLER* Leave;
    uint32_t FieldCount;
    FIELD Fields[kMostFields];
};

constexpr EDITOR kPhyEditor = {
    .Kind = ROF_REGISTER_PHY,
    .Title = "[PHY Register]",
    .Top = 0,
    .Right = 23,
    .Accept = RofEditRowPhy,
    .Leave = RofLeaveRowPhy,
    .FieldCount = 3,
    .Fields = {{CONTENT::PAGE, 4, "      PHY Page"},
               {CONTENT::OFFSET, 4, kOffsetLabel},
               {CONTENT::VALUE, 4, kValueLabel}},
};
constexpr EDITOR kMvrxEditor = {
    .Kind = ROF_REGISTER_MVRX,
    .Title = "[MVRX SB Register]",
    .Top = 0,
    .Right = 27,
    .Accept = RofEditRowMvrx,
    .Leave = RofLeaveRowMvrx,
    .FieldCount = 3,
    .Fields = {{CONTENT::PORT, 8, "  MVRX Address"},
               {CONTENT::OFFSET, 8, kOffsetLabel},
               {CONTENT::VALUE, 8, kValueLabel}},
};
constexpr EDITOR kMphyEditor = {
    .Kind = ROF_REGISTER_MPHY,
    .Title = "[mPHY Register]",
    .Top = 2,
    .Right = 28,
    .Accept = RofEditRowMphy,
    .Leave = RofLeaveRowMphy,
    .FieldCount = 2,
    .Fields = {{CONTENT::OFFSET, 4, kOffsetLabel}, {CONTENT::VALUE, 8, kValueLabel}},
};
constexpr EDITOR kAnalogEditor = {
    .Kind = ROF_REGISTER_ANALOG,
    .Title = "[Analog Register]",
    .Top = 0,
    .Right = 23,
    .Accept = RofEditRowAnalog,
    .Leave = RofLeaveRowAnalog,
    .FieldCount = 3,
    .Fields = {{CONTENT::PAGE, 2, "          Page"},
               {CONTENT::OFFSET, 2, kOffsetLabel},
               {CONTENT::VALUE, 2, kValueLabel}},
};
constexpr EDITOR kI2CEditor = {
    .Kind = ROF_REGISTER_I2C,
    .Title = "[I2C Combined Register]",
    .Top = 0,
    .Right = 27,
    .Accept = RofEditRowI2C,
    .Leave = RofLeaveRowI2C,
    .FieldCount = 3,
    .Fields = {{CONTENT::OFFSET, 4, kOffsetLabel},
               {CONTENT::VALUE, 4, kValueLabel},
               {CONTENT::I2C_ADDRESS, 2, "   I2C Address"}},
};

struct RUN {
    EDITOR Editor;
    VEK_ADAPTER_HANDLE Adapter;
    ROF_CONTROL* Fields;
    uint32_t Offset = 0;
    uint32_t Value = 0;
};

void SetUpSelectors(RUN* run) {
    ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    switch (run->Editor.Kind) {
        case ROF_REGISTER_PHY: {
            const uint32_t type = VekGetPhyType(run->Adapter);
            const bool by_media_type = type == ROF_PHY_TYPE_BY_MEDIA_TYPE;
            selectors.PhyPage = by_media_type || type == ROF_PHY_TYPE_PAGED ? 1 : 0;
            if (!by_media_type) break;
            run->Editor.Fields[0].Label = "     Device ID";
            (void)VekSetMediaType(run->Adapter, selectors.PhyPage);
            break;
        }
        case ROF_REGISTER_MVRX:
            selectors.SidebandPort = 0;
            break;
        case ROF_REGISTER_ANALOG:
            selectors.PhyPage = 0;
            break;
        case ROF_REGISTER_I2C: {
            VEK_PHY_EEPROM_INFO eeprom = {};
            (void)VekDetectPhyEeprom(run->Adapter, &eeprom);
            selectors.I2CAddress = eeprom.PhyAddress;
            break;
        }
    }
}

// Where a field's number is kept, and the number.
struct VARIABLE {
    void* Address;
    uint32_t Value;
};

VARIABLE VariableOf(RUN* run, CONTENT content) {
    ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    switch (content) {
        case CONTENT::PAGE:
            return {&selectors.PhyPage, selectors.PhyPage};
        case CONTENT::PORT:
            return {&selectors.SidebandPort, selectors.SidebandPort};
        case CONTENT::I2C_ADDRESS:
            return {&selectors.I2CAddress, selectors.I2CAddress};
        case CONTENT::OFFSET:
            return {&run->Offset, run->Offset};
        case CONTENT::VALUE:
            break;
    }
    return {nullptr, run->Value};  // a value field's pointer would be taken for a row
}

void InitFields(RUN* run) {
    const EDITOR& editor = run->Editor;
    for (uint32_t i = 0; i < editor.FieldCount; ++i) {
        ROF_CONTROL& field = run->Fields[i];
        RofInitValueButton(&field, editor.Top + 2 + 2 * i, kFieldColumn, editor.Fields[i].Digits,
                           "");
        field.Escape = RofOnExitEvent;
        field.UserPointer = VariableOf(run, editor.Fields[i].Content).Address;
        field.Accept = RofEditBoundValue;
        if (editor.Fields[i].Content != CONTENT::VALUE) continue;
        field.SecondUserPointer = run->Adapter;
        field.Accept = editor.Accept;
        field.Leave = editor.Leave;
    }
    for (uint32_t i = 0; i < editor.FieldCount; ++i) {
        (void)RofLinkControls(&run->Fields[i], &run->Fields[(i + 1) % editor.FieldCount], true);
    }
}

void Read(RUN* run) {
    const ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    const ROF_REGISTER_KIND kind = run->Editor.Kind;
    const uint32_t page = kind == ROF_REGISTER_MVRX ? selectors.SidebandPort : selectors.PhyPage;
    (void)RofReadRegister({run->Adapter, kind, run->Offset, page}, &run->Value);
}

void DrawFrame(const RUN& run) {
    RofDrawStyledWindow(run.Editor.Top, 0, kBottomRow, run.Editor.Right, run.Editor.Title);
    RofUseWindowColors();
    for (uint32_t i = 0; i < run.Editor.FieldCount; ++i) {
        RofPutText(run.Fields[i].Row, kLabelColumn, run.Editor.Fields[i].Label);
    }
    RofPutText(kBottomRow - 1, kLabelColumn, "[ESC] to Exit");
}

void DrawFields(RUN* run) {
    for (uint32_t i = 0; i < run->Editor.FieldCount; ++i) {
        ROF_CONTROL& field = run->Fields[i];
        const CONTENT content = run->Editor.Fields[i].Content;
        FormatText(field.Text, "%0*X", field.Width, VariableOf(run, content).Value);
        if (content == CONTENT::VALUE) field.UserNumber = run->Offset;
        RofRedrawControl(&field);
    }
}

void TakeSelectorsBack(RUN* run) {
    ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    for (uint32_t i = 0; i < run->Editor.FieldCount; ++i) {
        const auto number = static_cast<uint32_t>(RofHexToUint64(run->Fields[i].Text));
        const auto word = static_cast<uint16_t>(number);
        const CONTENT content = run->Editor.Fields[i].Content;
        if (content == CONTENT::PAGE) selectors.PhyPage = word;
        if (content == CONTENT::PORT) selectors.SidebandPort = word;
        if (content == CONTENT::I2C_ADDRESS) selectors.I2CAddress = word;
        if (content == CONTENT::OFFSET) run->Offset = number;
    }
}

ROF_STATUS RunEditor(VEK_ADAPTER_HANDLE adapter, const EDITOR& editor) {
    RUN run = {editor, adapter, VekAllocate<ROF_CONTROL>(editor.FieldCount)};
    if (run.Fields == nullptr) {
        RofTell("Memory Allocation Failed!");
        return RofReport(ROF_ALLOCATION_FAILED);
    }
    const ROF_KEPT_CURSOR cursor;
    const ROF_KEPT_SELECTORS selectors;
    // Of a memory editor over which a hot key has opened this one; RofEditBoundValue moves it here.
    ROF_CONTROL* const focus_below = RofMemoryEditorFocus();
    SetUpSelectors(&run);
    (void)RofPaintBackground();
    InitFields(&run);
    Read(&run);
    DrawFrame(run);
    RofSetPendingEvent(ROF_EVENT_NONE);
    for (;;) {
        DrawFields(&run);
        RofRunRegisterFields(&run.Fields[0]);
        TakeSelectorsBack(&run);
        if (RofGetPendingEvent() == ROF_EVENT_EXIT) break;
        Read(&run);
    }
    RofMemoryEditorFocus() = focus_below;
    VekFreeMemory(run.Fields);
    return VEK_SUCCESS;
}

constexpr ROF_MENU_ITEM kMphyModes[] = {
    {'G', " GbE Mode                             ", " Configure mPHY in GbE Mode"},
    {'S', " QUELT Mode                           ", " Configure mPHY in QUELT Mode"},
    {'L', " Loopback in QUELT Mode               ", " Configure mPHY loopback in QUELT Mode"},
    {' ', "End", ""},
};
constexpr VEK_STATUS (*kSetMphyMode[])(VEK_ADAPTER_HANDLE) = {
    VekSetMphyGbeMode,
    VekSetMphyQueltMode,
    VekSetMphyQueltLoopback,
};

}  // namespace

ROF_STATUS RofEditPhyRegister(VEK_ADAPTER_HANDLE adapter, const void* unused) {
    return RunEditor(adapter, kPhyEditor);
}

ROF_STATUS RofEditMvrxRegister(VEK_ADAPTER_HANDLE adapter, const void* unused) {
    return RunEditor(adapter, kMvrxEditor);
}

ROF_STATUS RofEditMphyRegister(VEK_ADAPTER_HANDLE adapter) {
    return RunEditor(adapter, kMphyEditor);
}

ROF_STATUS RofEditAnalogRegister(VEK_ADAPTER_HANDLE adapter, const void* unused) {
    return RunEditor(adapter, kAnalogEditor);
}

ROF_STATUS RofEditI2CCombinedRegister(VEK_ADAPTER_HANDLE adapter, const void* unused) {
    return RunEditor(adapter, kI2CEditor);
}

ROF_STATUS RofMphyModeMenu(VEK_ADAPTER_HANDLE adapter) {
    const ROF_KEPT_CURSOR cursor;
    uint8_t selection = 0;
    for (;;) {
        ROF_CONTROL_LIST list;
        const uint8_t result =
            RofRunMenu(&list, "[mPHY Configuration Menu]", kMphyModes, &selection, true);
        if (result == ROF_LIST_CANCEL) return VEK_SUCCESS;
        if (result >= std::size(kSetMphyMode)) continue;
        RofTell(kSetMphyMode[result](adapter) == VEK_SUCCESS ? "Mode configured successfully"
                                                             : "Mode configuration failed!");
    }
}
