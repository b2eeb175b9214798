#include "machine/system/registry.h"

#include <gtest/gtest.h>

#include "machine/machine.h"
#include "platform/handles.h"

namespace {

TEST(Registry, TellsSizesInTheCallersForm) {
    MachineStart("");
    MachineSetRegistryText("Top\\Second", "Text", "h\xC3\xA9");
    MachineCreateRegistryKey("Top\\First");
    const size_t handles = PlatformHandleCount();
    HKEY top = nullptr, key = nullptr;
    EXPECT_EQ(RegOpenKeyExA(HKEY_LOCAL_MACHINE, "To", 0, KEY_READ, &top), ERROR_FILE_NOT_FOUND);
    ASSERT_EQ(RegOpenKeyExA(HKEY_LOCAL_MACHINE, "top\\", 0, KEY_READ, &top), ERROR_SUCCESS);
    ASSERT_EQ(RegOpenKeyExW(top, u"SECOND", 0, KEY_READ, &key), ERROR_SUCCESS);

    WCHAR wide[3] = {};
    auto* data = reinterpret_cast<BYTE*>(wide);
    DWORD size = 5;
    EXPECT_EQ(RegQueryValueExW(key, u"text", nullptr, nullptr, data, &size), ERROR_MORE_DATA);
    EXPECT_EQ(RegQueryValueExW(key, u"text", nullptr, nullptr, data, &size), ERROR_SUCCESS);
    EXPECT_EQ(std::u16string(wide), u"h\u00E9");
    EXPECT_EQ(RegQueryValueExA(key, "text", nullptr, nullptr, nullptr, &size), ERROR_SUCCESS);
    EXPECT_EQ(size, 4u);

    char name[6];
    const auto subkey = [&](DWORD index) {
        size = sizeof name;
        return RegEnumKeyExA(top, index, name, &size, nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(subkey(0), ERROR_MORE_DATA);
    EXPECT_EQ(subkey(1), ERROR_SUCCESS);
    EXPECT_STREQ(name, "First");
    EXPECT_EQ(subkey(2), ERROR_NO_MORE_ITEMS);

    EXPECT_FALSE(CloseHandle(key));
    EXPECT_EQ(RegCloseKey(key), ERROR_SUCCESS);
    EXPECT_EQ(RegCloseKey(key), ERROR_INVALID_HANDLE);
    RegCloseKey(top);
    EXPECT_EQ(PlatformHandleCount(), handles);
}

}  // namespace
