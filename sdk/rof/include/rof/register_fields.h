// The kinds of registers that the viewers know, and the fields that show a value and write it back.
#pragma once
#include <cstdint>

#include "rof/controls.h"

using ROF_REGISTER_KIND = int32_t;
constexpr ROF_REGISTER_KIND ROF_REGISTER_MAC = 0;
constexpr ROF_REGISTER_KIND ROF_REGISTER_PHY = 1;
constexpr ROF_REGISTER_KIND ROF_REGISTER_MPHY = 2;
constexpr ROF_REGISTER_KIND ROF_REGISTER_PCI = 3;  // offsets count dwords
constexpr ROF_REGISTER_KIND ROF_REGISTER_ANALOG = 4;
constexpr ROF_REGISTER_KIND ROF_REGISTER_INDIRECT = 6;
constexpr ROF_REGISTER_KIND ROF_REGISTER_EEPROM = 7;       // a write also updates the checksums
constexpr ROF_REGISTER_KIND ROF_REGISTER_PCI_EXPRESS = 8;  // offsets count dwords
constexpr ROF_REGISTER_KIND ROF_REGISTER_MIXED = 9;        // of a screen: each row has its own
constexpr ROF_REGISTER_KIND ROF_REGISTER_MAC_SHORT = 10;   // offsets are shown with four digits
constexpr ROF_REGISTER_KIND ROF_REGISTER_MVRX = 11;        // sideband
constexpr ROF_REGISTER_KIND ROF_REGISTER_I2C = 13;         // combined format

// Shared by all screens, and kept from one to the next.
struct ROF_REGISTER_SELECTORS {
    uint16_t PhyPage;  // also of analog registers
    uint16_t PhyAddress;
    uint16_t OffsetBase;  // added to the offset of every row, of any kind
    uint32_t SidebandPort;
    uint32_t I2CAddress;  // its low byte is used
};
ROF_REGISTER_SELECTORS& RofRegisterSelectors();

struct ROF_REGISTER_ROW {
    char Name[ROF_TEXT_SIZE];
    bool ShowName;
    uint8_t NameRow;
    uint8_t NameColumn;
    uint32_t Offset;
    bool ShowOffset;
    uint8_t OffsetRow;
    uint8_t OffsetColumn;
    uint32_t Page;
    uint8_t FirstBit;
    uint8_t BitCount;  // 0: the whole register
    ROF_CONTROL Field;
    ROF_REGISTER_KIND Kind;
    ROF_REGISTER_ROW* Next;
    ROF_REGISTER_ROW* Previous;
};

// A `count` of 0 means all bits.
uint32_t RofGetBitField(uint32_t value, uint8_t first_bit, uint8_t count);
uint32_t RofSetBitField(uint32_t old_value, uint32_t bits, uint8_t first_bit, uint8_t count);
uint8_t RofBitCountToDigits(uint8_t count);

// A value field is a button with the value in hexadecimal. Its SecondUserPointer is the adapter and
// its UserPointer the row; without a row its UserNumber is the register.
// Writes a Modified field whose text has Width digits, and clears the flag. Any other text gives an
// error box; so does a bit field whose register cannot be read, and so does a failed write, after
// which the field shows what has been read again.
ROF_CONTROL* RofWriteRegisterValue(ROF_CONTROL* field, ROF_REGISTER_KIND kind);

// Accept: edits the value, writes it, and goes on running the form from this field. A write to
// the page register of a PHY ends the form, since its values have to be read again.
void RofEditRowMac(ROF_CONTROL* field);
void RofEditRowIndirect(ROF_CONTROL* field);
void RofEditRowPhy(ROF_CONTROL* field);
void RofEditRowMphy(ROF_CONTROL* field);
void RofEditRowI2C(ROF_CONTROL* field);
void RofEditRowMvrx(ROF_CONTROL* field);
void RofEditRowMixed(ROF_CONTROL* field);
void RofEditRowEeprom(ROF_CONTROL* field);
void RofEditRowPci(ROF_CONTROL* field);
void RofEditRowPciExpress(ROF_CONTROL* field);
void RofEditRowAnalog(ROF_CONTROL* field);

// Leave: RofWriteRegisterValue.
void RofLeaveRowMac(ROF_CONTROL* field);
void RofLeaveRowMacShort(ROF_CONTROL* field);
void RofLeaveRowIndirect(ROF_CONTROL* field);
void RofLeaveRowPhy(ROF_CONTROL* field);
void RofLeaveRowMphy(ROF_CONTROL* field);
void RofLeaveRowMvrx(ROF_CONTROL* field);
void RofLeaveRowI2C(ROF_CONTROL* field);
void RofLeaveRowPci(ROF_CONTROL* field);
void RofLeaveRowPciExpress(ROF_CONTROL* field);
void RofLeaveRowAnalog(ROF_CONTROL* field);
void RofLeaveRowEeprom(ROF_CONTROL* field);
void RofLeaveRowMixed(ROF_CONTROL* field);
