// What a PHY screen shows beside its registers.
#include "vek/device.h"
#include "vek/external_phy.h"
#include "vek/operations.h"
#include "vek/pci_ids.h"
#include "vek/registers.h"
#include "windows/viewers/register_screen_parts.h"
#include "windows/viewers/viewer_support.h"

namespace {

constexpr uint32_t PHY_ID_HIGH = 2;
constexpr uint32_t PHY_ID_LOW = 3;
constexpr BIT_FIELD PHY_ID_LOW_OUI = Bits(15, 10);
constexpr BIT_FIELD PHY_ID_LOW_MODEL = Bits(9, 4);
constexpr BIT_FIELD PHY_ID_LOW_REVISION = Bits(3, 0);
constexpr uint32_t OVQ_PAGE_SELECT = 31;

constexpr int32_t kColumn = 33;
constexpr int32_t kHelpRow = 21;

enum class FIRMWARE_VERSION { NONE, READ, SHOWN };

struct PHY_VENDOR {
    uint16_t Word;
    FIRMWARE_VERSION Version;
    const char* Name;
};

constexpr PHY_VENDOR kVendors[] = {
    {VEK_PHY_VENDOR_OWN_FIRST, FIRMWARE_VERSION::NONE, "Tavro"},
    {VEK_PHY_VENDOR_OWN_SECOND, FIRMWARE_VERSION::NONE, "Tavro"},
    {VEK_PHY_VENDOR_M88, FIRMWARE_VERSION::NONE, "Tavro-M"},
    {VEK_PHY_VENDOR_0013, FIRMWARE_VERSION::NONE, "Tavro-L1"},
    {VEK_PHY_VENDOR_TNX, FIRMWARE_VERSION::SHOWN, "Tavro-Tn"},
    {VEK_PHY_VENDOR_03A1, FIRMWARE_VERSION::SHOWN, "Tavro-AQ"},
    {VEK_PHY_VENDOR_NL, FIRMWARE_VERSION::SHOWN, "Tavro-Al"},
    {VEK_PHY_VENDOR_K368, FIRMWARE_VERSION::READ, "Tavro-Ath"},
};

void DrawVendor(VEK_ADAPTER_HANDLE adapter, uint16_t word) {
    for (const PHY_VENDOR& vendor : kVendors) {
        if (vendor.Word != word) continue;
        RofPutFormatted(8, kColumn, "PHY Vendor:   %s", vendor.Name);
        if (vendor.Version == FIRMWARE_VERSION::NONE) return;
        uint16_t version = 0;
        (void)VekGetExternalPhyFirmwareVersion(adapter, &version);
        if (vendor.Version == FIRMWARE_VERSION::SHOWN) {
            RofPutFormatted(9, kColumn, "PHY Rev:      %04x", version);
        }
        return;
    }
    RofPutFormatted(8, kColumn, "PHY Vendor:   Other %04x", word);
}

void DrawIdentity(VEK_ADAPTER_HANDLE adapter, uint32_t address) {
    uint16_t high = 0;
    uint16_t low = 0;
    uint16_t vendor = 0;
    (void)VekReadPhyRegister16(adapter, PHY_ID_HIGH, &high);
    (void)VekReadPhyRegister16(adapter, PHY_ID_LOW, &low);
    (void)VekGetPhyIdHighWord(adapter, &vendor);
    RofPutFormatted(4, kColumn, "PHY Address:  0x%08X", address);
    RofPutFormatted(5, kColumn, "PHY OUI:      0x%06X", high * 64 + GetBits(low, PHY_ID_LOW_OUI));
    RofPutFormatted(6, kColumn, "PHY Model:    0x%02X", GetBits(low, PHY_ID_LOW_MODEL));
    RofPutFormatted(7, kColumn, "PHY Revision: 0x%01X", GetBits(low, PHY_ID_LOW_REVISION));
    DrawVendor(adapter, vendor);
}

}  // namespace

void RofDrawPhyPanel(const ROF_REGISTER_SCREEN* screen, uint16_t page) {
    const uint32_t address = VekGetPhyAddress(screen->Adapter);
    uint32_t id = 0;
    (void)VekGetPhyId(screen->Adapter, &id);
    if (id == VEK_PHY_ID_OVQ) (void)VekWritePhyRegister16(screen->Adapter, OVQ_PAGE_SELECT, 0);

    RofPutText(2, 3, "[PHY Registers]");
    RofPutText(2, kColumn, "[PHY Details]");
    if (address == VEK_NO_PHY) {
        RofPutText(4, kColumn, "No PHY Found");
        return;
    }
    DrawIdentity(screen->Adapter, address);
    (void)RofShowExternalPhyAddresses(screen);
    RofPutFormatted(10, kColumn, "PHY Page:     0x%X", page);
    if (RofLastRegisterRow(screen) >= kHelpRow) return;
    RofPutText(kHelpRow, 2, "[F7] Set PHY Page  [F8] Set Phy Address [F9] Set Offset");
}

ROF_STATUS RofShowExternalPhyAddresses(const ROF_REGISTER_SCREEN* screen) {
    VEK_DEVICE_LOCATION location;
    uint32_t addresses[VEK_EXTERNAL_PHY_PORTS];
    if (VekGetDeviceLocation(screen->Adapter, &location) != VEK_SUCCESS ||
        !_VekIsDeviceSupportedByModule(location, VEK_MODULE_BRENQ) ||
        !VekGetExternalPhyAddresses(screen->Adapter, addresses)) {
        return VEK_SUCCESS;
    }
    RofPutText(12, kColumn, "Available PHY Addresses:");
    for (uint32_t port = 0; port < VEK_EXTERNAL_PHY_PORTS; ++port) {
        RofPutFormatted(13 + port, kColumn, "Port%u:        0x%08X", port, addresses[port]);
    }
    return VEK_SUCCESS;
}
