/*
 * Checks that a device belongs to exactly one module, whether it is asked for by location or by
 * IDs, and that its MAC type is stored properly. One check goes through a simulated computer up to
 * opening and release; the others work on IDs alone, without a device.
 */
#include "testing/family_fixture.h"

#include <gtest/gtest.h>

#include "adapter.h"
#include "machine/machine.h"
#include "module_registry.h"
#include "testing/computer_fixture.h"
#include "vek/device.h"
#include "vek/operations.h"
#include "vek/pci.h"

void ExpectRecognised(const char* settings, uint32_t module, VEK_MAC_TYPE type, const char* name,
                      VEK_STATUS opening) {
    SCOPED_TRACE(settings);
    COMPUTER computer(std::string("adapter 0:3:0.0 ") + settings);
    const VEK_DEVICE_LOCATION bare = BareLocation(3);
    VEK_DEVICE_LOCATION full = {};
    ASSERT_EQ(VekFindFullDeviceLocation(&bare, &full), VEK_SUCCESS);
    for (uint32_t other = 0; other < VEK_MODULE_COUNT; ++other) {
        // The bare location has empty IDs and the full one those that the lookup found; both must
        // lead to the same module.
        EXPECT_EQ(_VekIsDeviceSupportedByModule(bare, other), other == module);
        EXPECT_EQ(_VekIsDeviceSupportedByModule(full, other), other == module);
    }
    EXPECT_EQ(_VekGetMacTypeByModule(full), type);
    char text[100] = {};
    uint32_t length = sizeof text;
    EXPECT_EQ(VekGetDeviceBrandingString(&full, text, &length), VEK_SUCCESS);
    EXPECT_STREQ(text, name);

    VEK_ADAPTER_HANDLE handle = nullptr;
    EXPECT_EQ(VekInitializeAdapter(&full, nullptr, &handle, 0), opening);
    // The release must succeed whatever the opening answered, so a failed opening has to leave a
    // handle that can be released.
    EXPECT_EQ(VekReleaseAdapter(handle), VEK_SUCCESS);
    EXPECT_EQ(MachineAllocations(), 0u);
    EXPECT_EQ(MachineMappings(), 0u);
}

uint32_t CountAcceptedIds(uint32_t module, uint16_t vendor) {
    uint32_t count = 0;
    // The counter is wider than an ID; a 16-bit one would wrap from 0xFFFF to 0 and the loop would
    // not end.
    for (uint32_t id = 0; id <= UINT16_MAX; ++id) {
        const VEK_DEVICE_IDS ids = {vendor, static_cast<uint16_t>(id), 0, 0, 0};
        if (!_VekIsDeviceSupportedByIdsInModule(&ids, module)) continue;
        ++count;
        // Includes the module itself, which must give the same answer when asked again.
        for (uint32_t other = 0; other < VEK_MODULE_COUNT; ++other) {
            EXPECT_EQ(_VekIsDeviceSupportedByIdsInModule(&ids, other), other == module) << id;
        }
    }
    return count;
}

VEK_MAC_TYPE StoredMacType(bool (*set)(VEK_ADAPTER_STRUCTURE*), uint16_t vendor, uint16_t device,
                           void* private_area) {
    const uint32_t allocations = MachineAllocations();
    VEK_ADAPTER_STRUCTURE adapter = {};
    adapter.Ids = {vendor, device, 0, 0, 0};
    adapter.PrivateData = private_area;
    // A start value other than zero shows whether `set` writes the field. If it finds nothing and
    // leaves 0xDEAD there, the next check fails.
    adapter.MacType = 0xDEAD;
    const bool found = set(&adapter);
    // Zero stands for a type that was not found, and the result has to agree with it.
    EXPECT_EQ(found, adapter.MacType != 0);
    EXPECT_EQ(MachineAllocations(), allocations);
    return adapter.MacType;
}
