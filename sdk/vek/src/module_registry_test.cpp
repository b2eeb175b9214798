#include "module_registry.h"

#include <gtest/gtest.h>

#include <string>

#include "testing/computer_fixture.h"
#include "vek/pci.h"

namespace {

TEST(ModuleRegistry, GivesADeviceToItsOwnModuleAlone) {
    const struct {
        const char* ids;
        int32_t module;
        VEK_MAC_TYPE type;
        bool in_own_list;
    } cases[] = {
        {"vendor=0x5456 device=0x1580", 5, 0x50001, true},
        {"vendor=0x5456 device=0x1583", 5, 0x50001, false},
        {"vendor=0x5456 device=0x37D2", 5, 0x50003, true},
        {"vendor=0x5456 device=0x37D3", 5, 0x50003, false},
        {"vendor=0x5456 device=0x1306", 3, 0x30004, true},
        {"vendor=0x5456 device=0x1307", 3, 0x30004, true},
        {"vendor=0x5456 device=0x7180", 3, 0x30004, false},
        {"vendor=0x1234 device=0x1580", VEK_NO_MODULE, 0, false},
        {"vendor=0x5456 device=0x1085", VEK_NO_MODULE, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ids);
        const COMPUTER computer(std::string("adapter 0:3:0.0 plain ") + c.ids);
        const VEK_DEVICE_LOCATION bare = BareLocation(3, 0);
        VEK_DEVICE_LOCATION listed;
        ASSERT_EQ(VekFindFullDeviceLocation(&bare, &listed), VEK_SUCCESS);
        for (const VEK_DEVICE_LOCATION& location : {bare, listed}) {
            for (int32_t module = 0; module <= 10; ++module) {
                EXPECT_EQ(_VekIsDeviceSupportedByModule(location, module), module == c.module);
            }
            EXPECT_EQ(VekGetMacTypeFromLocation(&location), c.module);
            EXPECT_EQ(_VekGetMacTypeByModule(location), c.type);
            EXPECT_EQ(_VekIsModuleSignatureValid(location), c.module != VEK_NO_MODULE);
        }
        EXPECT_EQ(VekIsDeviceInModuleList(&listed), c.in_own_list);
        if (c.module == VEK_MODULE_LORVEX) continue;  // its virtual functions are not served
        VEK_DEVICE record = {};
        EXPECT_EQ(_VekGetVirtualDeviceInformationByModule(listed, &record),
                  c.module != VEK_NO_MODULE ? VEK_SUCCESS : VEK_WRONG_MODULE_FOR_DEVICE);
    }
}

TEST(ModuleRegistry, OpensOnlyThroughASignedModuleThatAcceptsTheDevice) {
    const COMPUTER computer("adapter 0:3:0.0 plain vendor=0x5456 device=0x1085");
    const auto open = [](uint32_t module) {
        return _VekInitializeAdapterByModule(BareLocation(3, 0), nullptr, nullptr, 0, module);
    };
    EXPECT_EQ(open(VEK_MODULE_BRENQ), VEK_WRONG_MODULE_FOR_DEVICE);
    EXPECT_EQ(open(9), VEK_MODULE_SIGNATURE_INVALID);
    EXPECT_EQ(open(10), VEK_WRONG_MODULE_FOR_DEVICE);
    EXPECT_TRUE(_VekIsModuleEnabled(VEK_MODULE_BRENQ));
    EXPECT_FALSE(_VekIsModuleEnabled(8));
    VEK_MAC_TYPE type = 1;
    EXPECT_EQ(_VekEmptyModule.GetMacType(BareLocation(3, 0), &type), VEK_WRONG_MODULE_FOR_DEVICE);
    EXPECT_EQ(type, 0u);
    EXPECT_EQ(_VekCallModuleReservedEntries(nullptr, 0), VEK_SUCCESS);
}

}  // namespace
