/*
 * Checks the name look-ups from the bare table search up to an open adapter, and also flash names,
 * physical layer names and upper-casing. COMPUTER is given the installed devices as lines of text,
 * and EMPTY_ADAPTER gives a handle and a function table in which a test fills the slots it needs.
 * The slots are plain function pointers, so the lambdas put there cannot capture anything; they
 * take their values from static variables or from the handle.
 */
#include "device_names.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "module4/module4.h"
#include "testing/empty_adapter_fixture.h"
#include "vek/pci.h"

namespace {

// The three devices take three ways to a name: bus 3 is served by a family module, bus 4 is found
// in the library's own table, and bus 5 has a foreign vendor and gets the default.
constexpr char kDevices[] =
    "adapter 0:3:0.0 plain vendor=0x5456 device=0x1581 subsystem=7\n"
    "adapter 0:4:0.0 plain vendor=0x5456 device=0x108A\n"
    "adapter 0:5:0.0 plain device=0x1581 vendor=0x1234\n";

TEST(DeviceNames, TheFirstRowThatMatchesWinsAndTheLastIsTheDefault) {
    constexpr VEK_DEVICE_NAME_ENTRY kTable[] = {
        {{1, 2, 3, 4, 0xFF}, "board"},
        {{1, 2, 0xFFFF, 0xFFFF, 9}, "revision"},
        AnyBoard(2, nullptr, 1),
        AnyBoard(2, "any", 1),
        kUnknownDevice,
    };
    // The key {1, 2, 4, 4, 8} misses the first row by its subsystem vendor and the second by its
    // revision. The third row fits but has no name, so the fourth answers.
    const struct {
        VEK_DEVICE_NAME_KEY key;
        const char* name;
    } cases[] = {
        {{1, 2, 3, 4, 9}, "board"},
        {{1, 2, 3, 5, 9}, "revision"},
        {{1, 2, 4, 4, 8}, "any"},
        {{1, 3, 3, 4, 9}, "Unknown Device"},
        {{2, 2, 3, 4, 9}, "Unknown Device"},
    };
    uint32_t length = 0;
    for (const auto& c : cases)
        EXPECT_STREQ(_VekFindDeviceNameEntry(c.key, &length, kTable), c.name);
    EXPECT_STREQ(_VekFindDeviceNameEntry({}, &length, VEK_MOXEL_NAME_TABLE),
                 "Tavro(R) Ethernet Cluster Adapter MOX10-P1");
}

TEST(DeviceNames, AreCutToTheRoomAndTellTheirLength) {
    const std::string name = "Tavro(R) Ethernet Adapter R862-Q1";
    const struct {
        uint32_t room;
        VEK_STATUS status;
    } cases[] = {
        {34, VEK_SUCCESS},
        {33, VEK_SUCCESS},
        {32, VEK_NOT_ENOUGH_SPACE},
        {0, VEK_NOT_ENOUGH_SPACE},
    };
    const COMPUTER computer;
    const VEK_DEVICE_IDS ids = {VEK_VENDOR_ID, VEK_DEVICE_R862_Q1, 0, 0, 0};
    for (const auto& c : cases) {
        // The name is written from index 1 on, so the '#' on each side shows up any byte stored
        // outside the room.
        std::string text(40, '#');
        uint32_t length = c.room;
        EXPECT_EQ(VekGetDeviceNameByIds(&ids, &text[1], &length), c.status);
        EXPECT_EQ(length, 33u);
        const std::string stored = c.room != 0 ? name.substr(0, c.room - 1) + '\0' : "";
        // For a room of 32 this is 1 byte in front, 31 characters with their terminator, and 39 -
        // 32 = 7 bytes behind, 40 in all.
        EXPECT_EQ(text, "#" + stored + std::string(39 - c.room, '#'));
    }
}

TEST(DeviceNames, ComeFromTheModuleOrTheLibraryForEitherKindOfLocation) {
    const struct {
        uint32_t bus;
        const char* name;
    } cases[] = {
        {3, "Tavro(R) Ethernet Adapter R862-Q2"},
        {4, "Tavro(R) Management Function MF-2"},
        {5, "Unknown Device"},
    };
    const COMPUTER computer(kDevices);
    for (const auto& c : cases) {
        VEK_DEVICE_LOCATION locations[2] = {BareLocation(c.bus, 0)};
        // The second location is filled from the first, so each name is asked for with a bare
        // location and with a complete one.
        ASSERT_EQ(VekFindFullDeviceLocation(&locations[0], &locations[1]), VEK_SUCCESS);
        for (const VEK_DEVICE_LOCATION& location : locations) {
            char text[64];
            uint32_t length = sizeof text;
            EXPECT_EQ(VekGetDeviceBrandingString(&location, text, &length), VEK_SUCCESS);
            EXPECT_STREQ(text, c.name);
        }
    }
}

TEST(DeviceNames, ByIdsNeedAnInstalledDevice) {
    const COMPUTER computer(kDevices);
    PCI_DEVICE header = _VekReadDeviceHeader(BareLocation(3, 0));
    char text[64] = "";
    uint32_t length = sizeof text;
    EXPECT_TRUE(VekIsDeviceSupportedByIds(&header));
    EXPECT_EQ(VekGetDeviceBrandingStringByIds(&header, text, &length), VEK_SUCCESS);
    EXPECT_STREQ(text, "Tavro(R) Ethernet Adapter R862-Q2");
    // The installed device has subsystem 7, so with 8 the search finds nothing and the name is not
    // reached.
    header.SubsystemId = 8;
    EXPECT_FALSE(VekIsDeviceSupportedByIds(&header));
    EXPECT_EQ(VekGetDeviceBrandingStringByIds(&header, text, &length), VEK_NOT_A_PCI_SLOT);
}

TEST(DeviceNames, OneBoardIsToldFromItsTwinByTheEeprom) {
    static uint16_t word3;
    // The first row alone meets all three conditions. The second has bit 11 set, the third lacks
    // the flag, and the fourth has another subsystem ID.
    const struct {
        uint16_t subsystem, word;
        VEK_INIT_FLAGS flags;
        bool dual_port;
    } cases[] = {
        {0x018A, 0xF7FF, VEK_INIT_SHADOW_RAM, true},
        {0x018A, 0x0800, VEK_INIT_SHADOW_RAM, false},
        {0x018A, 0xF7FF, 0, false},
        {0x018B, 0xF7FF, VEK_INIT_SHADOW_RAM, false},
    };
    for (const auto& c : cases) {
        EMPTY_ADAPTER adapter("adapter 0:3:0.0 plain vendor=0x5456 device=0x107B\n");
        adapter.Handle->Ids = {VEK_VENDOR_ID, 0x107B, 0x1028, c.subsystem, 1};
        adapter.Handle->InitFlags = c.flags;
        word3 = c.word;
        adapter.Table.ReadEeprom16 = [](VEK_ADAPTER_HANDLE, uint32_t word, uint16_t* value) {
            *value = word == 3 ? word3 : 0xFFFF;
            return VEK_SUCCESS;
        };
        char text[64];
        uint32_t length = sizeof text;
        EXPECT_EQ(VekGetAdapterBrandingString(adapter.Handle, text, &length), VEK_SUCCESS);
        EXPECT_EQ(strcmp(text, "Tavro(R) Ethernet Adapter K306B-T1D") == 0, c.dual_port);
    }
}

TEST(FlashName, TellsAKnownPartFromAnUnknownAndFromNone) {
    // On success the length is that of the uncut name, 22 where the buffer of 16 holds 15
    // characters. With the other statuses it stays at the 16 passed in, although a text is stored.
    const struct {
        uint16_t id;
        bool family_accepts_id;
        const char* applied_name;
        VEK_STATUS status;
        const char* text;
        uint32_t length;
    } cases[] = {
        {0x1F65, false, nullptr, VEK_SUCCESS, "Atmel 25F512", 12},
        {0x1F65, false, "A name too long for it", VEK_SUCCESS, "A name too long", 22},
        {0x0ABC, false, nullptr, VEK_FLASH_ID_UNKNOWN, "Unknown [0ABC]", 16},
        {0x0ABC, true, nullptr, VEK_SUCCESS, "Generic JEDEC F", 19},
        {0x9090, false, nullptr, VEK_NO_FLASH, "No FLASH", 16},
        {0x9090, true, nullptr, VEK_NO_FLASH, "No FLASH", 16},
    };
    for (const auto& c : cases) {
        EMPTY_ADAPTER adapter;
        if (c.family_accepts_id) {
            adapter.Table.GetFlashId = [](VEK_ADAPTER_HANDLE handle, uint16_t* id) {
                *id = handle->Flash.FlashId;
                return VEK_SUCCESS;
            };
        }
        adapter.Handle->Flash.FlashId = c.id;
        adapter.Handle->Flash.PartName = c.applied_name;
        adapter.Handle->Flash.PartApplied = c.applied_name != nullptr;
        char text[16];
        uint32_t length = sizeof text;
        EXPECT_EQ(VekGetFlashName(adapter.Handle, text, &length), c.status);
        EXPECT_STREQ(text, c.text);
        EXPECT_EQ(length, c.length);
    }
}

TEST(PhysicalLayerName, IsThatOfTheWholeValue) {
    static uint32_t layer;
    EMPTY_ADAPTER adapter;
    const auto name = [&] {
        char text[40];
        uint32_t length = sizeof text;
        EXPECT_EQ(VekGetSfpModuleTypeString(adapter.Handle, text, &length), VEK_SUCCESS);
        return std::string(text);
    };
    EXPECT_EQ(name(), "Unknown");
    adapter.Table.GetSfpModuleType = [](VEK_ADAPTER_HANDLE, uint32_t* type) {
        *type = layer;
        return VEK_SUCCESS;
    };
    layer = 0x880;
    EXPECT_EQ(name(), "10GBase-KR / 10GBase-KX4");
    // This is 0x880 with one more bit, and it loses the name instead of keeping that of the bits
    // already known.
    layer = 0x881;
    EXPECT_EQ(name(), "None");
}

TEST(StringToUpper, ChangesOnlyTheSmallLetters) {
    // The backquote and the brace are the direct neighbours of 'a' and 'z' in ASCII, so they catch
    // a range that is one too wide.
    char text[] = "`az{AZ 9\xE4";
    _VekStringToUpper(text);
    EXPECT_STREQ(text, "`AZ{AZ 9\xE4");
    _VekStringToUpper(nullptr);
}

}  // namespace
