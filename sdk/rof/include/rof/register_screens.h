// Screens that list registers of one adapter. Enter edits a value and writes it at once, unless it
// is the one shown: a bit that clears itself can be set again after F5, which reads all values. F3
// writes the rows to a file, Esc leaves. PHY screens add F7, F8 and F9 for page, address and offset
// base.
#pragma once
#include <cstdint>

#include "rof/register_fields.h"
#include "rof/screen_events.h"
#include "vek/records.h"

constexpr ROF_STATUS ROF_SCREEN_TOO_WIDE{0xC86C1007};

struct ROF_REGISTER_ENTRY {
    uint32_t Offset;
    uint32_t Page;  // PHY or analog page on mixed screens; sideband port
    uint8_t FirstBit;
    uint8_t BitCount;  // 0: the whole register
    ROF_REGISTER_KIND Kind;
    char Name[ROF_TEXT_SIZE];  // its first %d, %i, %u, %x or %X shows the row's index
};

struct ROF_REGISTER_SCREEN {
    VEK_ADAPTER_HANDLE Adapter;
    ROF_REGISTER_ROW* FirstRow;
    ROF_REGISTER_KIND Kind;
    char Title[ROF_TEXT_SIZE];
    uint32_t Columns;  // 1 or 2; 0: the layout chooses
    uint32_t RowCount;
    bool ReadOnly;
    ROF_SCREEN_KEY* ScreenKey;  // may be null
};

// ---- Whole screens. 1 without rows; else as RofRunRegisterScreen.

// Mixed: every row has its own kind and page. `key` may be null.
ROF_STATUS RofShowRegisterTable(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ENTRY* rows,
                                uint32_t count, ROF_SCREEN_KEY* key, const char* title);

// These five overwrite the kind and page of `rows`; the first two answer 1 without a title.
ROF_STATUS RofShowMacRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows, uint32_t count,
                               const char* title);
ROF_STATUS RofShowMacRegistersShort(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title);
ROF_STATUS RofShowIndirectRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title);
// The View screens are read-only.
ROF_STATUS RofViewMacRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows, uint32_t count,
                               const char* title);
ROF_STATUS RofViewIndirectRegisters(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_ENTRY* rows,
                                    uint32_t count, const char* title);

// Both begin on the page that suits the adapter's PHY type.
ROF_STATUS RofShowPhyRegisters(VEK_ADAPTER_HANDLE adapter, const uint32_t* registers,
                               uint32_t count, const char* title);
ROF_STATUS RofViewPhyRegisters(VEK_ADAPTER_HANDLE adapter, const uint32_t* registers,
                               uint32_t count, const char* title);
// The six MAC register fields through which the mPHY is reached; `rows` and `count` are not used.
ROF_STATUS RofShowMphyAccessRegisters(VEK_ADAPTER_HANDLE adapter, const void* rows, uint32_t count,
                                      const char* title);

// ---- What they are made of

// 0 after Esc or a closing key; ROF_NO_WORK_MEMORY; or what adding, layout or refresh have given.
ROF_STATUS RofRunRegisterScreen(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ENTRY* rows,
                                uint32_t count, const char* title, ROF_REGISTER_KIND kind,
                                ROF_SCREEN_KEY* key, bool read_only);

// Null without memory.
ROF_REGISTER_SCREEN* RofCreateRegisterScreen(VEK_ADAPTER_HANDLE adapter, ROF_REGISTER_KIND kind,
                                             uint32_t columns, const char* title,
                                             ROF_SCREEN_KEY* key, bool read_only);
ROF_REGISTER_SCREEN* RofCreateRegisterScreenPlain(VEK_ADAPTER_HANDLE adapter,
                                                  ROF_REGISTER_KIND kind, uint32_t columns,
                                                  const char* title, bool read_only);
ROF_STATUS RofFreeRegisterScreen(ROF_REGISTER_SCREEN* screen);

// `name` may be null.
ROF_STATUS RofAddRegisterRow(ROF_REGISTER_SCREEN* screen, uint32_t offset, uint32_t page,
                             uint8_t first_bit, uint8_t bit_count, ROF_REGISTER_KIND kind,
                             const char* name, bool show_offset, bool show_name);
ROF_STATUS RofAddMacRegisterRow(ROF_REGISTER_SCREEN* screen, uint32_t offset, const char* name,
                                bool show_offset, bool show_name);

// The longest name of the rows from `start` to before `end`; of all rows when the two are equal.
uint32_t RofGetRowNameWidth(const ROF_REGISTER_SCREEN* screen, uint32_t start, uint32_t end);
// ROF_SCREEN_TOO_WIDE, or ROF_OUT_OF_RANGE for too many rows, after an error box.
ROF_STATUS RofLayoutRegisterScreen(ROF_REGISTER_SCREEN* screen);
// Reads and draws all rows; an editable screen then runs until a key sets the pending event.
// 1 for a kind that cannot be read, ROF_ALLOCATION_FAILED without rows.
ROF_STATUS RofRefreshRegisterScreen(ROF_REGISTER_SCREEN* screen);
// A part of the PHY screens; draws nothing but for a 40 GbE adapter with external PHYs.
ROF_STATUS RofShowExternalPhyAddresses(const ROF_REGISTER_SCREEN* screen);
// Asks for a file name and writes the rows as they are shown, without reading them again.
void RofDumpRegisterScreen(const ROF_REGISTER_SCREEN* screen);

// A cancelled box answers 0.
uint16_t RofPromptPhyPage(uint16_t current);
uint16_t RofPromptPhyAddress(uint16_t current);
uint16_t RofPromptRegisterOffset(uint16_t current);
