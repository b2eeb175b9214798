#include "vek/firmware_tables.h"

#include <gtest/gtest.h>

#include "machine/system/firmware.h"
#include "testing/computer_fixture.h"

namespace {

// With and without mappings into the process.
struct FirmwareTables : testing::TestWithParam<bool> {
    void TearDown() override {
        EXPECT_EQ(MachineAllocations(), 0u);
        EXPECT_EQ(MachineMappings(), 0u);
    }
    COMPUTER computer{GetParam() ? kDriverMode : ""};
};
INSTANTIATE_TEST_SUITE_P(DriverMode, FirmwareTables, testing::Bool());

TEST_P(FirmwareTables, AcpiTablesAreFoundThroughTheRootTableOnly) {
    EXPECT_EQ(VekCheckAsfTable(), VEK_RSDP_NOT_FOUND);
    EXPECT_EQ(VekCheckMcfgTable(), VEK_RSDP_NOT_FOUND);
    MachinePutRootPointer(0xE'0008, 0);  // not on a boundary
    MachinePutRootPointer(0xE'0100, 0x1000);
    EXPECT_EQ(VekCheckMcfgTable(), VEK_SUCCESS);
    MachineMcfgTable().clear();
    EXPECT_EQ(VekCheckMcfgTable(), VEK_ACPI_TABLE_NOT_FOUND);

    const uint32_t tables[] = {0x2000, 0x7000'0000, 0x3000, 0x4000};
    MachinePutRootTable(0x1000, tables);
    MachinePutAcpiTable(0x2000, "FACP", 40);
    MachinePutAcpiTable(0x4000, "ASF!", 77);
    uint32_t length = 0;
    EXPECT_EQ(_VekFindAsfTable(&length, 0xE'0000), 0x4000u);
    EXPECT_EQ(length, 77u);
    for (const uint32_t root_length : {51, 35, 0x10'0001}) {
        MachinePutAcpiTable(0x1000, "RSDT", root_length);
        EXPECT_EQ(VekCheckAsfTable(), VEK_ACPI_TABLE_NOT_FOUND) << root_length;
    }
}

TEST_P(FirmwareTables, ReadersTellTheSizeTheyNeed) {
    char entry[VEK_SMBIOS_ENTRY_POINT_BYTES] = {};
    char table[64] = {};
    uint32_t size = sizeof table;
    EXPECT_EQ(VekGetSmbiosTable(entry, table, &size), VEK_NOT_IMPLEMENTED);
    MachinePutSmbios(0xF'FFE0, 0x5000, "structures");
    MachinePutRoutingTable(0xE'0000, 32, "");
    MachinePutRoutingTable(0xE'0020, 56, "");
    MachinePutRoutingTable(0xF'FFC0, 80, "");  // ends beyond the area
    EXPECT_EQ(VekGetPirTable(table, &size), VEK_NOT_IMPLEMENTED);
    MachinePutRoutingTable(0xE'0040, 48, "fifteen letters");

    struct {
        char* table;
        uint32_t room;
        VEK_STATUS smbios, routing;
    } const cases[] = {
        {nullptr, 0, VEK_NOT_ENOUGH_SPACE, VEK_NOT_ENOUGH_SPACE},
        {nullptr, 64, VEK_NOT_ENOUGH_SPACE, VEK_INVALID_PARAMETER},
        {table, 9, VEK_NOT_ENOUGH_SPACE, VEK_NOT_ENOUGH_SPACE},
        {table, 10, VEK_SUCCESS, VEK_NOT_ENOUGH_SPACE},
        {table, 48, VEK_SUCCESS, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.room);
        EXPECT_EQ(VekGetPirTable(c.table, &(size = c.room)), c.routing);
        EXPECT_EQ(size, 48u);
        EXPECT_EQ(VekGetSmbiosTable(entry, c.table, &(size = c.room)), c.smbios);
        EXPECT_EQ(size, 10u);
    }
    EXPECT_STREQ(entry, "_SM_");
    EXPECT_STREQ(table, "structures");
    EXPECT_STREQ(table + 32, "fifteen letters");
    EXPECT_EQ(VekGetSmbiosTable(entry, nullptr, nullptr), VEK_SUCCESS);
    EXPECT_EQ(VekGetSmbiosTable(entry, table, nullptr), VEK_INVALID_PARAMETER);
}

TEST_P(FirmwareTables, OnlyOurOwnBootTableNamesBootAdapters) {
    MachinePutIscsiBootTable(0xA'0000, "OTHER", {0, 9, 0, 0}, {});
    EXPECT_EQ(_VekFindIscsiBootTable(), 0u);
    MachinePutIscsiBootTable(0xF'FE20, "TAVRO", {0, 3, 2, 0}, {0, 4, 31, 7});  // the last place
    const auto boots = [](VEK_DEVICE_LOCATION location) {
        return VekIsIscsiBootAdapter(&location);
    };
    EXPECT_TRUE(boots(BareLocation(3, 2, 0, 1)));
    EXPECT_TRUE(boots(BareLocation(4, 31, 7)));
    EXPECT_FALSE(boots(BareLocation(3, 2, 1)));
    EXPECT_FALSE(boots(BareLocation(9)));

    MachinePutIscsiBootTable(0xC'FE30, "TAVRO", {}, {});  // lies across the middle of the area
    MachineFail(MACHINE_REQUEST, 1);                      // which halves the chunks
    EXPECT_EQ(_VekFindIscsiBootTable(), 0xC'FE30u);
    MachineFailService("DeviceIoControl");
    EXPECT_EQ(_VekFindIscsiBootTable(), 0u);
    MachineFailService("DeviceIoControl", 0);
}

}  // namespace
