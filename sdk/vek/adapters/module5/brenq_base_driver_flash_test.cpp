// This system's base driver offers none of the services, so requests get as far as being made.
#include "module5/brenq_base_driver_flash.h"

#include <utility>

#include "module5/brenq_flash_image_fixture.h"

namespace {

TEST(BrenqBaseDriverFlash, ReadsAreCheckedAgainstTheFlashAndTheModule) {
    BRENQ_IMAGE_BENCH bench;
    const VEK_ADAPTER_HANDLE handle = bench.Handle;
    uint16_t word = 0;
    uint32_t dword = 0;
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash16(handle, 0xFFF, &word), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash16(handle, 0x3F'FFFF, &word), VEK_FLASH_INDEX_BAD);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash32(handle, 0x3F'FFFC, &dword), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlash32(handle, 0xFFFF'FFFE, &dword), VEK_FLASH_INDEX_BAD);

    uint8_t* buffer = bench.Image.data();
    uint32_t length = 1;
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashImage(handle, buffer, &length, nullptr),
              VEK_NOT_ENOUGH_SPACE);
    ASSERT_EQ(length, bench.Length());
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashImage(handle, buffer, &length, nullptr),
              VEK_NOT_IMPLEMENTED);

    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 3, 0x1FFF, buffer, 2),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 0, 0, buffer, 2), VEK_NOT_IMPLEMENTED);
    BrenqModelSetWord(bench.Device, 0, 0);
    EXPECT_EQ(_VekBrenqBaseDriverReadFlashModule(handle, 0, 0, buffer, 2), VEK_NO_EEPROM);
}

TEST(BrenqBaseDriverFlash, TheSizeIsProbedOnlyWhenTheAdapterLacksIt) {
    BRENQ_OPEN_BENCH bench;
    const uint32_t known = std::exchange(bench.Handle->Flash.FlashSize, 0);
    uint32_t size = 1;
    EXPECT_EQ(_VekBrenqBaseDriverGetFlashSize(bench.Handle, &size), VEK_NO_FLASH);
    EXPECT_EQ(size, 0u);
    bench.Handle->Flash.FlashSize = known;
    EXPECT_EQ(_VekBrenqBaseDriverGetFlashSize(bench.Handle, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 4u << 20);
}

TEST(BrenqBaseDriverFlash, OnlyWholeModulesAreWrittenAndNoRefusalIsASuccess) {
    struct {
        uint32_t module;
        uint32_t offset;
        uint32_t length;
        VEK_STATUS status;
    } const cases[] = {
        {8, 0, 0x2000, VEK_WRONG_MODULE_FOR_DEVICE}, {0, 0, 0x1'0000, VEK_INVALID_PARAMETER},
        {3, 0, 0x1000, VEK_INVALID_PARAMETER},       {3, 2, 0x2000, VEK_INVALID_PARAMETER},
        {3, 0, 0x2000, VEK_NOT_IMPLEMENTED},
    };
    BRENQ_IMAGE_BENCH bench;
    uint8_t* data = bench.Image.data();
    for (const auto& c : cases) {
        EXPECT_EQ(
            _VekBrenqBaseDriverWriteFlashModule(bench.Handle, c.module, c.offset, data, c.length),
            c.status);
    }
    EXPECT_EQ(_VekBrenqBaseDriverEraseFlashModule(bench.Handle, 24), VEK_INVALID_PARAMETER);
    EXPECT_EQ(_VekBrenqBaseDriverEraseFlashModule(bench.Handle, 3), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(_VekBrenqBaseDriverUpdateFlashModule(bench.Handle, 3, 0, data, 0x2000),
              VEK_IO_FAILURE);
    EXPECT_EQ(_VekBrenqBaseDriverWaitForStatus(bench.Handle, 1, 1000), VEK_IO_FAILURE);
    EXPECT_EQ(_VekBrenqBaseDriverWaitForStatus(bench.Handle, 1, 1001), VEK_SUCCESS);
}

}  // namespace
