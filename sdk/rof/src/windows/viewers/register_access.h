// Reading and writing a register of any kind through the hardware library.
#pragma once
#include <cstdint>

#include "rof/register_fields.h"
#include "vek/records.h"

// Answers of VekGetPhyType.
constexpr uint32_t ROF_PHY_TYPE_BY_MEDIA_TYPE = 2;  // VekSetMediaType takes the page
constexpr uint32_t ROF_PHY_TYPE_PAGED = 3;          // its registers begin on page 1
constexpr uint32_t ROF_PHY_TYPE_ALSO_PAGED = 4;

// Runs the fields of a register screen. They are written to the page that the selectors name.
void RofRunRegisterFields(ROF_CONTROL* first);
// Every register screen holds one. If a hot key has opened it over the fields of another, it gives
// the selectors back, since those fields still show what stood on their own page.
struct ROF_KEPT_SELECTORS {
    ROF_KEPT_SELECTORS();
    ROF_KEPT_SELECTORS(const ROF_KEPT_SELECTORS&) = delete;
    ~ROF_KEPT_SELECTORS();

    const bool OpensOverFields;
    const ROF_REGISTER_SELECTORS Selectors;
};

struct ROF_REGISTER_TARGET {
    VEK_ADAPTER_HANDLE Adapter;
    ROF_REGISTER_KIND Kind;
    uint32_t Offset;
    uint32_t Page;                // PHY page, analog page or sideband port
    bool KeepsDeviceOn0 = false;  // page 0 stands for the PHY device selected before
};

// The register of a row that is taken as `kind`, at the offset base.
ROF_REGISTER_TARGET RofTargetOfRow(VEK_ADAPTER_HANDLE adapter, const ROF_REGISTER_ROW& row,
                                   ROF_REGISTER_KIND kind);

// The width of a register in bits; 0 for a kind that cannot be read and written.
uint32_t RofRegisterBits(ROF_REGISTER_KIND kind);
// After a failure *value is what the library has left there, else 0.
VEK_STATUS RofReadRegister(const ROF_REGISTER_TARGET& target, uint32_t* value);
// The first failure. An EEPROM's checksums are updated after one too.
// *page_selected: it was the page register of a PHY, whose other registers may be another page's
// now. The PHY page of the selectors has followed.
VEK_STATUS RofWriteRegister(const ROF_REGISTER_TARGET& target, uint32_t value, bool* page_selected);
