#include "winnt_wdm/library/adapter_os.h"

#include <gtest/gtest.h>
#include <wbemidl.h>

#include "adapter.h"
#include "machine/system/network_driver.h"
#include "machine/system/plug_and_play.h"
#include "machine/system/registry.h"
#include "platform/handles.h"
#include "testing/computer_fixture.h"
#include "testing/log_fixture.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "winnt_wdm/library/base_driver_control.h"
#include "winnt_wdm/library/base_driver_wmi.h"
#include "winnt_wdm/library/network_instance.h"

namespace {

using ROUTE = MACHINE_NETWORK_ROUTE;
using DRIVER = MACHINE_NETWORK_DRIVER;

// The second of two functions, so that taking the first one that comes would show.
struct AdapterOs : testing::Test {
    AdapterOs() {
        EXPECT_EQ(VekGetDeviceLocationFromPciExpressSlot(3, &adapter->Location), VEK_SUCCESS);
    }

    void TearDown() override {
        Release();
        EXPECT_FALSE(MachineIsInUse(function));
        EXPECT_EQ(MachineNetworkDriver(MachineDevices()[0]).LastRoute, ROUTE::NONE);
        EXPECT_EQ(MachineAllocations(), 0u);
        EXPECT_EQ(PlatformHandleCount(), handles);
    }

    VEK_STATUS Open(uint32_t flags = VEK_INIT_EXCLUSIVE) {
        VEK_DEVICE record = {};
        const bool listed = VekIsOsDeviceLocation(&adapter->Location);
        EXPECT_EQ(VekGetDeviceInformation(&adapter->Location, &record), VEK_SUCCESS);
        return _VekInitializeAdapterOs(adapter->Location, listed ? &record : nullptr, adapter,
                                       flags);
    }

    void Release() { EXPECT_EQ(_VekReleaseAdapterOs(adapter), VEK_SUCCESS); }

    void ExpectStopAndStartBy(ROUTE route) {
        driver.LastRoute = ROUTE::NONE;
        EXPECT_EQ(Open(), VEK_SUCCESS);
        EXPECT_TRUE(MachineIsInUse(function));
        EXPECT_EQ(driver.Running, route == ROUTE::NONE);
        EXPECT_EQ(driver.LastRoute, route);
        Release();
        EXPECT_TRUE(driver.Running);
        EXPECT_EQ(driver.LastRoute, route);
    }

    COMPUTER computer{"adapter 0:2:0.0 plain\nadapter 0:3:0.0 plain"};
    const size_t handles = PlatformHandleCount();
    MACHINE_DEVICE* function = MachineDevices()[1];
    DRIVER& driver = MachineNetworkDriver(function);
    VEK_ADAPTER_STRUCTURE structure = {};
    VEK_ADAPTER_HANDLE adapter = &structure;
};

TEST_F(AdapterOs, AnotherProcessesMarkRefusesOnlyWhoAsksForIt) {
    MachineOtherProcessMarksInUse(function, true);
    EXPECT_EQ(Open(VEK_INIT_EXCLUSIVE), VEK_ADAPTER_IN_USE);
    EXPECT_EQ(Open(VEK_INIT_TRANSMIT_RECEIVE), VEK_ADAPTER_IN_USE);
    EXPECT_EQ(MachineAllocations(), 0u);
    ASSERT_EQ(Open(0x6000'0800), VEK_SUCCESS);
    EXPECT_EQ(adapter->BaseDriverIndex, -1);
    EXPECT_EQ(adapter->OsDetails->DevicePath, MachineInterfacePath(function));
    Release();
    EXPECT_TRUE(MachineIsInUse(function));
    EXPECT_EQ(driver.LastRoute, ROUTE::NONE);
    MachineOtherProcessMarksInUse(function, false);
}

TEST_F(AdapterOs, EachRouteIsTakenWhenThoseBeforeItFail) {
    ExpectStopAndStartBy(ROUTE::QUERY_BY_GUID);
    driver.OpensByGuid = false;
    ExpectStopAndStartBy(ROUTE::QUERY_BY_PATH);
    driver.AcceptsQueries = false;
    ExpectStopAndStartBy(ROUTE::MANAGEMENT);
    driver.ControlDeviceName = std::string(252, 'c');
    ExpectStopAndStartBy(ROUTE::CONTROL_DEVICE);
    driver.ControlDeviceAccepts = false;
    MachineSetRegistryText(MachineDeviceKey(function), "FriendlyName", "Port \"A\\B\" für uns");
    ExpectStopAndStartBy(ROUTE::MANAGEMENT);
    driver.ControlDeviceOpens = false;
    MachineDeleteRegistryValue(MachineDeviceKey(function), "FriendlyName");
    ExpectStopAndStartBy(ROUTE::MANAGEMENT);
    driver.OpensByPath = false;
    ExpectStopAndStartBy(ROUTE::NONE);
}

TEST_F(AdapterOs, ABareLocationGetsItsPathFromTheKernelDriver) {
    adapter->Location = BareLocation(3);
    ExpectStopAndStartBy(ROUTE::QUERY_BY_PATH);
}

TEST_F(AdapterOs, WithoutAllocatedResourcesThereIsNoDriverToStop) {
    MachineDeleteRegistryKey(MachineDeviceKey(function) + "\\Control");
    ExpectStopAndStartBy(ROUTE::NONE);
    ASSERT_EQ(Open(0), VEK_SUCCESS);
    EXPECT_EQ(_VekStopBaseDriverIfLoaded(adapter), VEK_SUCCESS);
    EXPECT_TRUE(adapter->OsDetails->InUse);
    EXPECT_TRUE(_VekStartBaseDriverIfLoaded(adapter));
    EXPECT_FALSE(adapter->OsDetails->InUse);
    EXPECT_EQ(driver.LastRoute, ROUTE::NONE);
}

TEST_F(AdapterOs, AFailedStopGivesTheMarkBackOnce) {
    driver.AcceptsQueries = driver.AcceptsManagement = false;
    EXPECT_EQ(Open(), VEK_IOCTL_FAILED);
    EXPECT_FALSE(MachineIsInUse(function));
    MachineClearLog();
    Release();
    EXPECT_EQ(LOG_VIEW().Places(), std::vector<uint64_t>{MACHINE_ADAPTER_REQUEST + 4});
}

TEST_F(AdapterOs, EveryStepOfTheManagementRouteMayFail) {
    struct {
        const char* service;
        uint32_t call;
        VEK_STATUS status;
        const char* trace;
    } const cases[] = {
        {"SetupDiGetClassDevsA", 1, VEK_INVALID_PARAMETER, "error - 0x1\n"},
        {"SetupDiOpenDevRegKey", 2, VEK_ADAPTER_INITIALIZATION_FAILED, "returning c86a2002\n"},
        {"CoInitializeEx", 1, VEK_INITIALIZATION_FAILED, ": CoInitializeEx error, last error"},
        {"CoInitializeSecurity", 1, VEK_INITIALIZATION_FAILED, "CoInitializeSecurity error"},
        {"CoCreateInstance", 1, VEK_INITIALIZATION_FAILED, "CoCreateInstance error"},
        {"ConnectServer", 1, VEK_INITIALIZATION_FAILED, "ConnectServer error"},
        {"CoSetProxyBlanket", 1, VEK_INITIALIZATION_FAILED, "CoSetProxyBlanket error"},
        {"GetObject", 1, VEK_IOCTL_FAILED, "failed. Cannot get instance\n"},
        {"GetMethod", 1, VEK_IOCTL_FAILED, "Unable to get STOP/START method\n"},
        {"SpawnInstance", 1, VEK_IOCTL_FAILED, "InParams SpawnInstance failed\n"},
        {"VariantChangeType", 3, VEK_IOCTL_FAILED, "Cannot create parameter 2\n"},
        {"Put", 2, VEK_IOCTL_FAILED, "Cannot put parameter 1\n"},
        {"ExecMethod", 1, VEK_IOCTL_FAILED,
         "Failed to STOP device driver via WMI (Istance ID: \"{"},
    };
    VekSetDebugPrintMask(VEK_TRACE_OS);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.service);
        MachineClearDebuggerText();
        MachineFailService(c.service, c.call);
        EXPECT_EQ(_VekWmiStopDriver(adapter), c.status);
        MachineFailService(c.service, 0);
        EXPECT_PRED_FORMAT2(testing::IsSubstring, c.trace, MachineDebuggerText());
        EXPECT_TRUE(driver.Running);
    }
    EXPECT_EQ(_VekWmiStopDriver(adapter), VEK_SUCCESS) << "COM was left initialised";
}

TEST_F(AdapterOs, TheCallersOwnUseOfComIsLeftAsItWas) {
    for (const DWORD model : {COINIT_APARTMENTTHREADED, COINIT_MULTITHREADED}) {
        ASSERT_EQ(CoInitializeEx(nullptr, model), S_OK);
        EXPECT_EQ(_VekWmiStartDriver(adapter),
                  model == COINIT_MULTITHREADED ? VEK_SUCCESS : VEK_INITIALIZATION_FAILED);
        EXPECT_EQ(CoInitializeEx(nullptr, model), S_FALSE);
        CoUninitialize();
        CoUninitialize();
    }
}

TEST_F(AdapterOs, TheLinkIsUpOnlyWhenTheDriverSaysSo) {
    ASSERT_EQ(Open(0), VEK_SUCCESS);
    driver.ControlDeviceName = "control";
    for (const int state : {0, 1, 2, 3}) {
        driver.LinkUp = state & 1;
        driver.AcceptsQueries = state & 2;
        EXPECT_EQ(_VekGetNdisLinkState(adapter, adapter->OsDetails), driver.LinkUp) << state;
    }
    MachineUninstallDriver(function);
    EXPECT_FALSE(_VekGetNdisLinkState(adapter, adapter->OsDetails));
}

TEST_F(AdapterOs, NamesComeFromTheRegistry) {
    char text[VEK_NETWORK_TEXT_SIZE] = "old";
    uint32_t length = 12;
    EXPECT_EQ(_VekGetAdapterConnectionName(&adapter->Location, text, &length),
              VEK_NOT_ENOUGH_SPACE);
    EXPECT_EQ(length, 13u);
    EXPECT_EQ(_VekGetAdapterConnectionName(&adapter->Location, text, &length), VEK_SUCCESS);
    EXPECT_STREQ(text, "Ethernet 768");

    EXPECT_EQ(_VekReadDriverRegistryValueStringByCfgMgr32(2, "NetCfgInstanceId", sizeof text, text),
              VEK_SUCCESS);
    EXPECT_EQ(text, MachineNetworkInstance(function));
    (void)_VekStringToLower(adapter->Location.InstanceId);
    EXPECT_EQ(_VekGetAdapterNetCfgInstanceFromRegistry(adapter->Location.InstanceId, text, nullptr,
                                                       nullptr),
              VEK_SUCCESS);

    MachineSetRegistryText("Key", "Long", std::string(200, 'x') + std::string(55, 'y'));
    EXPECT_EQ(_VekReadLocalMachineRegistryString("Key", "Long", text, 4096), VEK_SUCCESS);
    EXPECT_EQ(_VekReadLocalMachineRegistryString("Key", "Long", text, 256), VEK_INVALID_PARAMETER);
    EXPECT_STREQ(text, "");

    EXPECT_FALSE(VekIsNanoServer());
    MachineSetRegistryNumber(
        "Software\\Microsoft\\Windows NT\\CurrentVersion\\Server\\ServerLevels", "NanoServer", 1);
    EXPECT_TRUE(VekIsNanoServer());
}

TEST_F(AdapterOs, InterruptsArriveBetweenSetUpAndTearDown) {
    ASSERT_EQ(Open(0), VEK_SUCCESS);
    ASSERT_EQ(_VekInitializeInterruptsOs(adapter), VEK_SUCCESS);
    EXPECT_FALSE(_VekHasInterruptOccurredOs(adapter));
    MachineRaiseInterrupt(function);
    EXPECT_TRUE(_VekHasInterruptOccurredOs(adapter));
    EXPECT_EQ(_VekUninitializeInterruptsOs(adapter), VEK_SUCCESS);
    Release();
    EXPECT_NE(_VekInitializeInterruptsOs(adapter), VEK_SUCCESS);
}

}  // namespace
