#include <gtest/gtest.h>
#include <windows.h>

#include "machine/machine.h"

namespace {

constexpr char kDriverFile[] = "C:\\Windows\\system32\\Drivers\\zrkw64e.sys";

SC_HANDLE Create(SC_HANDLE manager, const char* path) {
    return CreateServiceA(manager, "VEK", "Name ", SERVICE_ALL_ACCESS, SERVICE_KERNEL_DRIVER,
                          SERVICE_DEMAND_START, SERVICE_ERROR_NORMAL, path, nullptr, nullptr,
                          nullptr, nullptr, nullptr);
}

HANDLE OpenDevice() {
    return CreateFileA("\\\\.\\VEK", 0, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr);
}

LONG ErrorOf(bool succeeded) { return succeeded ? ERROR_SUCCESS : GetLastError(); }

TEST(Services, AMarkedServiceKeepsItsDeviceUntilItIsStopped) {
    MachineStart("");
    const SC_HANDLE manager = OpenSCManagerA(nullptr, nullptr, SC_MANAGER_ALL_ACCESS);
    EXPECT_EQ(ErrorOf(OpenServiceA(manager, "VEK", SERVICE_ALL_ACCESS)),
              ERROR_SERVICE_DOES_NOT_EXIST);
    SC_HANDLE service = Create(manager, "C:\\elsewhere.sys");
    EXPECT_EQ(ErrorOf(StartServiceA(service, 0, nullptr)), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(OpenDevice(), INVALID_HANDLE_VALUE);
    EXPECT_EQ(ErrorOf(Create(manager, kDriverFile)), ERROR_SERVICE_EXISTS);
    EXPECT_TRUE(DeleteService(service) && CloseServiceHandle(service));

    service = Create(manager, kDriverFile);
    EXPECT_TRUE(StartServiceA(service, 0, nullptr));
    EXPECT_EQ(ErrorOf(StartServiceA(service, 0, nullptr)), ERROR_SERVICE_ALREADY_RUNNING);
    EXPECT_TRUE(DeleteService(service));
    EXPECT_EQ(ErrorOf(Create(manager, kDriverFile)), ERROR_SERVICE_MARKED_FOR_DELETE);
    EXPECT_STREQ(MachineService().DisplayName, "Name ");

    const HANDLE device = OpenDevice();
    EXPECT_EQ(MachineDriverUseCount(), 1u);
    EXPECT_TRUE(CloseHandle(device));
    EXPECT_EQ(MachineDriverUseCount(), 0u);

    SERVICE_STATUS status;
    EXPECT_TRUE(ControlService(service, SERVICE_CONTROL_STOP, &status));
    EXPECT_FALSE(MachineService().Exists);
    EXPECT_TRUE(CloseServiceHandle(service) && CloseServiceHandle(manager));
}

TEST(Services, AHandleOfAnEarlierComputerDoesNotCountOnTheNext) {
    HANDLE devices[2];
    for (HANDLE& device : devices) {
        MachineStart("");
        MachineOtherProcessUsesDriver(true);
        device = OpenDevice();
    }
    EXPECT_TRUE(CloseHandle(devices[0]));
    EXPECT_EQ(MachineDriverUseCount(), 2u);
    CloseHandle(devices[1]);
}

}  // namespace
