#include <gtest/gtest.h>

#include <vector>

#include "machine/model.h"
#include "machine/system/firmware.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/pci_express.h"

namespace {

const std::string kFunction = "adapter 0:3:2.1 plain vendor=0x1234 device=0x5678\n";
constexpr VEK_DEVICE_LOCATION kLocation = BareLocation(3, 2, 1);
constexpr uint32_t kIds = 0x5678'1234;
constexpr uint32_t kOld = 0xAAAA'AAAA;

MACHINE_DEVICE* Function() { return MachineDevice("0:3:2.1"); }
void DefineScratch(uint32_t offset) { MachineDefineConfig(Function(), offset, 4, kOld, ~0u); }
uint32_t Peek(uint32_t offset) { return MachinePeekConfig(Function(), offset, 4); }

std::vector<uint64_t> Requests() { return LOG_VIEW().Only(MACHINE_REQUEST).Places(); }

TEST(PciConfig, MasksSelectTheSameBytesOnEveryRoute) {
    struct {
        uint8_t mask;
        uint32_t written, read;
        std::vector<uint64_t> port_requests;  // 7, 8, 9: writes of 8, 16, 32 bits
    } const cases[] = {
        {15, 0x4433'2211, 0x4433'2211, {9, 9}},      {3, 0xAAAA'2211, 0x0000'2211, {9, 8}},
        {12, 0x4433'AAAA, 0x4433'0000, {9, 8}},      {6, 0xAA33'22AA, 0x0033'2200, {9, 7, 9, 7}},
        {9, 0x44AA'AA11, 0x4400'0011, {9, 7, 9, 7}}, {0, kOld, 0, {}},
    };
    for (const char* mode : {"", kDriverMode}) {
        COMPUTER computer(kFunction + mode);
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << mode << int{c.mask});
            DefineScratch(0xFC);
            DefineScratch(0xFFC);
            MachineClearLog();
            EXPECT_EQ(VekWritePciConfig32Masked(kLocation, 63, c.mask, 0x4433'2211), VEK_SUCCESS);
            EXPECT_EQ(Requests(), c.port_requests);
            EXPECT_EQ(VekWritePciExpressConfig32Masked(kLocation, 1023, c.mask, 0x4433'2211),
                      VEK_SUCCESS);
            EXPECT_EQ(Peek(0xFC), c.written);
            EXPECT_EQ(Peek(0xFFC), c.written);
            uint32_t low = 1, high = 1;
            EXPECT_EQ(VekReadPciConfig32Masked(kLocation, 63, c.mask, &low), VEK_SUCCESS);
            EXPECT_EQ(VekReadPciExpressConfig32Masked(kLocation, 1023, c.mask, &high), VEK_SUCCESS);
            EXPECT_EQ(low, c.read);
            EXPECT_EQ(high, c.read);
        }
        EXPECT_EQ(MachineMappings(), 0u);
    }
}

TEST(PciConfig, WordsAndBytesLandInTheirPlace) {
    COMPUTER computer(kFunction);
    for (const uint32_t offset : {0xFC, 0xFD, 0xFE}) {
        DefineScratch(0xFC);
        EXPECT_EQ(VekWritePciConfig16(kLocation, offset, 0x1234), VEK_SUCCESS);
        EXPECT_EQ(Peek(0xFC), offset == 0xFC ? 0xAAAA'1234 : 0x1234'AAAA);
    }
    DefineScratch(0xFFC);
    EXPECT_EQ(VekWritePciExpressConfig16(kLocation, 4094, 0x1234), VEK_SUCCESS);
    EXPECT_EQ(VekWritePciExpressConfig8(kLocation, 4092, 0x56), VEK_SUCCESS);
    uint32_t bytes = 0;
    EXPECT_EQ(VekReadPciExpressConfigBytes(kLocation, 4093, 3, &bytes), VEK_SUCCESS);
    EXPECT_EQ(bytes, 0x12'34AAu);
    EXPECT_EQ(Peek(0xFFC), 0x1234'AA56u);
}

TEST(PciConfig, RefusesPlacesOutOfRangeWithoutAnAccess) {
    COMPUTER computer(kFunction);
    uint32_t data[2];
    MachineClearLog();
    const VEK_STATUS answers[] = {
        VekReadPciConfig32(kLocation, 64, data),
        VekReadPciConfig32(kLocation, 0, nullptr),
        VekWritePciConfig32(kLocation, 64, 0),
        VekWritePciConfig16(kLocation, 256, 0),
        VekReadPciConfigSpace(kLocation, data, 0),
        VekReadPciConfigSpace(kLocation, data, 65),
        VekReadPciExpressConfig32(kLocation, 1024, data),
        VekWritePciExpressConfig32(kLocation, 1024, 0),
        VekWritePciExpressConfig32Masked(kLocation, 1u << 30, 1, 0),
        VekReadPciExpressConfigSpace(kLocation, data, 1025),
        VekWritePciExpressConfig16(kLocation, 4095, 0),
        VekWritePciExpressConfig8(kLocation, 4096, 0),
        VekReadPciExConfigspace(kLocation, 4090, 8, data),
        VekWritePCiExConfigSpace(kLocation, 8, UINT32_MAX - 3, data),
    };
    for (const VEK_STATUS& answer : answers) {
        EXPECT_EQ(answer, VEK_INVALID_PARAMETER) << &answer - answers;
    }
    EXPECT_TRUE(Requests().empty());
}

TEST(PciConfig, ALostAddressKeepsTheDataFromThePreviousRegister) {
    COMPUTER computer(kFunction);
    DefineScratch(0xFC);
    uint32_t value = 0;
    ASSERT_EQ(VekReadPciConfig32(BareLocation(3, 2, 1, 1), 63, &value), VEK_SUCCESS);
    EXPECT_EQ(value, kOld) << "the segment plays no part";
    MachineFail(MACHINE_REQUEST, 1);
    EXPECT_EQ(VekWritePciConfig32(kLocation, 62, 0), VEK_IO_FAILURE);
    EXPECT_EQ(Peek(0xFC), kOld);
    MachineFail(MACHINE_REQUEST, 1);
    EXPECT_EQ(VekReadPciConfig32(kLocation, 62, &value), VEK_IO_FAILURE);
    EXPECT_EQ(value, PCI_ABSENT);
}

TEST(PciConfig, CapabilityWalksEnd) {
    COMPUTER computer(kFunction);
    uint32_t by_ports = 0, by_driver = 0;
    EXPECT_TRUE(VekFindPciCapability(kLocation, PCI_CAPABILITY_MSI_X, &by_ports));
    EXPECT_EQ(VekFindPciCapabilityOffset(kLocation, PCI_CAPABILITY_PCI_EXPRESS, &by_driver),
              VEK_SUCCESS);
    EXPECT_EQ(by_ports, 0x70u);
    EXPECT_EQ(by_driver, 0xA0u);
    EXPECT_EQ(VekCheckPciExpressCapability(BareLocation(9)), VEK_PCI_CAPABILITY_NOT_FOUND);

    MachinePokeConfig(Function(), 0xA1, 1, 0x40);  // a circle
    EXPECT_FALSE(VekIsPciXCapable(kLocation));
    EXPECT_EQ(VekFindPciCapabilityOffset(kLocation, PCI_CAPABILITY_PCI_X, nullptr),
              VEK_PCI_CAPABILITY_NOT_FOUND);

    MachinePokeConfig(Function(), 0x06, 2, 0);  // only the first walk asks the status register
    EXPECT_FALSE(VekFindPciCapability(kLocation, PCI_CAPABILITY_PCI_EXPRESS, nullptr));
    EXPECT_EQ(VekCheckPciExpressCapability(kLocation), VEK_SUCCESS);
}

TEST(PciExpressConfig, OnlyOneRefusalGivesTheDriverUpForGood) {
    for (const VEK_STATUS refusal : {VEK_DRIVER_CALL_FAILED, VEK_IO_FAILURE}) {
        COMPUTER computer(kFunction);
        DefineScratch(0x100);
        MachineSystem().ConfigRequestStatus = refusal;
        EXPECT_EQ(VekWritePciExpressConfig32(kLocation, 64, 7), VEK_SUCCESS);
        MachineClearLog();
        uint32_t value = 0;
        EXPECT_EQ(VekReadPciExpressConfig32(kLocation, 64, &value), VEK_SUCCESS);
        EXPECT_EQ(value, 7u);
        EXPECT_EQ(Requests().front() == MACHINE_PCI_REQUEST + 4, refusal == VEK_IO_FAILURE);
    }
}

TEST(PciExpressConfig, TheWindowNeedsAWholeMcfgTableOnce) {
    COMPUTER computer(kFunction);
    MachineSystem().ConfigRequestStatus = VEK_DRIVER_CALL_FAILED;
    const std::string table = MachineMcfgTable();
    for (const size_t length : {0, 47}) {
        MachineMcfgTable() = table.substr(0, length);
        uint32_t copy[2] = {1, 1};
        EXPECT_EQ(VekReadPciExpressConfigSpace(kLocation, copy, 2), VEK_ACPI_TABLE_NOT_FOUND);
        EXPECT_EQ(copy[0], PCI_ABSENT);
        EXPECT_EQ(copy[1], 0u);
    }
    MachineMcfgTable() = table;
    uint32_t value = 0;
    EXPECT_EQ(_VekGetPciExpressConfigAddress(&kLocation, &value), VEK_SUCCESS);
    EXPECT_EQ(value, 0xE031'1000);

    MachineMcfgTable().clear();
    EXPECT_EQ(VekReadPciExConfig32(BareLocation(3, 2, 1, 1), 0, &value), VEK_SUCCESS);
    EXPECT_EQ(value, kIds);
    MachineFail(MACHINE_REQUEST, 1);
    EXPECT_NE(VekWritePciExConfig32(kLocation, 1, 0), VEK_SUCCESS);
    EXPECT_EQ(MachineAllocations(), 0u);
}

}  // namespace
