#include "rof/register_fields.h"

#include <algorithm>
#include <cstring>

#include "rof/message_box.h"
#include "rof/text.h"
#include "rof/value_popups.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "windows/viewers/register_access.h"

namespace {

constexpr uint32_t kValueBits = 32;

// The bits of a field that lie inside a value; `first_bit` is below kValueBits.
uint32_t MaskOf(uint8_t first_bit, uint8_t count) {
    return (count >= kValueBits ? UINT32_MAX : (1u << count) - 1) << first_bit;
}

bool HasValidText(const ROF_CONTROL& field) {
    const size_t length = strlen(field.Text);
    return length == field.Width && std::all_of(field.Text, field.Text + length, RofIsHexDigit);
}

ROF_REGISTER_TARGET TargetOf(const ROF_CONTROL& field, ROF_REGISTER_KIND kind) {
    const auto adapter = static_cast<VEK_ADAPTER_HANDLE>(field.SecondUserPointer);
    const auto* row = static_cast<const ROF_REGISTER_ROW*>(field.UserPointer);
    if (row != nullptr) return RofTargetOfRow(adapter, *row, kind);
    const ROF_REGISTER_SELECTORS& selectors = RofRegisterSelectors();
    return {adapter, kind, field.UserNumber,
            kind == ROF_REGISTER_MVRX ? selectors.SidebandPort : selectors.PhyPage};
}

// Not readable: nobody knows whether the register has the value that the field shows.
enum class OUTCOME { DONE, NOT_READABLE, PAGE_SELECTED };

void ShowValue(ROF_CONTROL* field, uint32_t value) {
    FormatText(field->Text, "%0*X", field->Width, value);
}

OUTCOME MergeAndWrite(ROF_CONTROL* field, const ROF_REGISTER_TARGET& target) {
    const uint32_t register_bits = RofRegisterBits(target.Kind);
    if (register_bits == 0) return OUTCOME::DONE;
    const auto* row = static_cast<const ROF_REGISTER_ROW*>(field->UserPointer);
    const uint8_t first_bit = row != nullptr ? row->FirstBit : 0;
    const uint8_t count = row != nullptr ? row->BitCount : 0;
    const bool whole_register = count == 0 || (first_bit == 0 && count >= register_bits);

    uint32_t current = 0;
    VEK_STATUS status = RofReadRegister(target, &current);
    if (status != VEK_SUCCESS && !whole_register) {  // the other bits are not known
        RofShowError("%s", VekDescribeStatus(status));
        return OUTCOME::NOT_READABLE;
    }
    const auto bits = static_cast<uint32_t>(RofHexToUint64(field->Text));
    const uint32_t value = RofSetBitField(current, bits, first_bit, count);
    bool page_selected = false;
    status = RofWriteRegister(target, value, &page_selected);
    if (status == VEK_SUCCESS) {
        ShowValue(field, RofGetBitField(value, first_bit, count));  // a bit field may be narrower
        return page_selected ? OUTCOME::PAGE_SELECTED : OUTCOME::DONE;
    }

    RofShowError("%s", VekDescribeStatus(status));
    if (RofReadRegister(target, &current) != VEK_SUCCESS) return OUTCOME::NOT_READABLE;
    ShowValue(field, RofGetBitField(current, first_bit, count));
    return OUTCOME::DONE;
}

OUTCOME WriteField(ROF_CONTROL* field, ROF_REGISTER_KIND kind) {
    OUTCOME outcome = OUTCOME::DONE;
    if (!HasValidText(*field)) {
        RofShowError(
            "The value '%s' is invalid.\n You must enter characters with values 0-9, A-F\n"
            "Please correct this now.",
            field->Text);
    } else if (field->Modified) {
        outcome = MergeAndWrite(field, TargetOf(*field, kind));
    }
    if (field->Kind == ROF_CONTROL_BUTTON) {
        RofButtonLeave(field);
    } else {
        RofEditFieldLeave(field);
    }
    field->Modified = false;
    return outcome;
}

OUTCOME EditValue(ROF_CONTROL* field, ROF_REGISTER_KIND kind) {
    char before[ROF_TEXT_SIZE];
    strcpy(before, field->Text);
    RofEditHexBinaryValue(field->Text, field->Width);
    if (strcmp(before, field->Text) != 0) field->Modified = true;
    RofRedrawControl(field);
    const OUTCOME outcome = WriteField(field, kind);
    if (outcome == OUTCOME::NOT_READABLE) {
        // Left in the field, the value would pass for written, and entering it again would be no
        // change.
        strcpy(field->Text, before);
        RofRedrawControl(field);
    }
    return outcome;
}

// Whatever ends the inner run also ends the one that has called the handler.
void EditAndGoOn(ROF_CONTROL* field, ROF_REGISTER_KIND kind) {
    // A write that has selected a page ends the run: the screen still shows the old page's values,
    // and the next edit would carry their bits over to the new one. The selector tells nothing of
    // that, since F7 moves it without the page of a PHY that knows only its own register.
    if (EditValue(field, kind) != OUTCOME::PAGE_SELECTED) RofRunControls(field);
}

}  // namespace

uint32_t RofGetBitField(uint32_t value, uint8_t first_bit, uint8_t count) {
    if (count == 0) return value;
    return first_bit < kValueBits ? (value & MaskOf(first_bit, count)) >> first_bit : 0;
}

uint32_t RofSetBitField(uint32_t old_value, uint32_t bits, uint8_t first_bit, uint8_t count) {
    if (count == 0) return bits;
    if (first_bit >= kValueBits) return old_value;
    const uint32_t mask = MaskOf(first_bit, count);
    return (old_value & ~mask) | (bits << first_bit & mask);
}

uint8_t RofBitCountToDigits(uint8_t count) { return static_cast<uint8_t>((count + 3) / 4); }

ROF_CONTROL* RofWriteRegisterValue(ROF_CONTROL* field, ROF_REGISTER_KIND kind) {
    WriteField(field, kind);
    return field;
}

void RofEditRowMac(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_MAC); }
void RofEditRowIndirect(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_INDIRECT); }
void RofEditRowPhy(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_PHY); }
void RofEditRowMphy(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_MPHY); }
void RofEditRowI2C(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_I2C); }
void RofEditRowMvrx(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_MVRX); }
void RofEditRowMixed(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_MIXED); }
void RofEditRowEeprom(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_EEPROM); }
void RofEditRowPci(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_PCI); }
void RofEditRowPciExpress(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_PCI_EXPRESS); }
void RofEditRowAnalog(ROF_CONTROL* field) { EditAndGoOn(field, ROF_REGISTER_ANALOG); }

void RofLeaveRowMac(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_MAC); }
void RofLeaveRowIndirect(ROF_CONTROL* field) {
    RofWriteRegisterValue(field, ROF_REGISTER_INDIRECT);
}
void RofLeaveRowPhy(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_PHY); }
void RofLeaveRowMphy(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_MPHY); }
void RofLeaveRowI2C(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_I2C); }
void RofLeaveRowMvrx(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_MVRX); }
void RofLeaveRowMixed(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_MIXED); }
void RofLeaveRowEeprom(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_EEPROM); }
void RofLeaveRowPci(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_PCI); }
void RofLeaveRowPciExpress(ROF_CONTROL* field) {
    RofWriteRegisterValue(field, ROF_REGISTER_PCI_EXPRESS);
}
void RofLeaveRowAnalog(ROF_CONTROL* field) { RofWriteRegisterValue(field, ROF_REGISTER_ANALOG); }
void RofLeaveRowMacShort(ROF_CONTROL* field) {
    RofWriteRegisterValue(field, ROF_REGISTER_MAC_SHORT);
}
