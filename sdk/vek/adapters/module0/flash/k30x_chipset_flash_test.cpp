// A chipset's flash: the LAN's region, and the whole part by software-sequenced cycles.
#include <gtest/gtest.h>

#include "machine/models/dovra/chipset_model.h"
#include "module0/eeprom/k30x_storage_fixture.h"
#include "module0/flash/k30x_spi_cycles.h"

namespace {

TEST(K30xChipsetFlash, IsReachedByByteOffsets) {
    for (const VEK_MAC_TYPE index : {K30X_QXV8, K30X_ZWBD, K30X_ZWBR}) {
        SCOPED_TRACE(index);
        K30X_STORAGE_BENCH bench(index);
        const std::span<uint8_t> region = DovraModelChipsetFlash(bench.Device);
        EXPECT_EQ(bench.Handle->Flash.FlashId, 0xA086);
        EXPECT_EQ(bench.Handle->Flash.FlashSize, 8192u);
        uint32_t dword = 0;
        uint8_t byte = 0;
        EXPECT_EQ(VekReadFlash32(bench.Handle, 0x10, &dword), VEK_SUCCESS);
        EXPECT_EQ(dword, 0x4506'A123u);
        EXPECT_EQ(VekReadFlash8(bench.Handle, 0x11, &byte), VEK_SUCCESS);
        EXPECT_EQ(byte, 0xA1);
        const bool rqk = index == K30X_ZWBR;
        const VEK_STATUS written = rqk ? VEK_FLASH_WRITE_FAILED : VEK_SUCCESS;
        EXPECT_EQ(VekWriteFlash32(bench.Handle, 0x1004, 0x4433'2211), written);
        EXPECT_EQ(VekWriteFlash8(bench.Handle, 0x1003, 0x00), written);
        EXPECT_EQ(FLASH_BYTES(&region[0x1003], &region[0x1008]),
                  (rqk ? FLASH_BYTES(5, 0xFF) : FLASH_BYTES{0, 0x11, 0x22, 0x33, 0x44}));

        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x1000, 0x1001), VEK_INVALID_PARAMETER);
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0xFFFF'F000, 0x1000), VEK_INVALID_PARAMETER);
        DovraModelFailChipsetCycle(bench.Device, 1);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED);
        EXPECT_EQ(region[0], 0x02);
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x1FFF, 1), VEK_SUCCESS);
        EXPECT_EQ(region[0] & region[0x1004], 0xFF);
    }
}

TEST(K30xChipsetFlash, IsNotTouchedBeforeItsRegionIsKnown) {
    K30X_OPEN_BENCH bench(K30xDeviceOf(K30X_QXV9), "first_sector=0", VEK_INIT_FLASH);
    EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(DovraModelChipsetFlash(bench.Device)[0], 0x02);
}

TEST(K30xChipsetFlash, AnRqkWithoutMappedRegistersHasNone) {
    K30X_STORAGE_BENCH bench(K30X_ZWBR, "", false);
    EXPECT_EQ(bench.Open(kStorageFlags | VEK_INIT_REGISTERS_BY_CONFIG_SPACE), VEK_NO_FLASH);
}

TEST(K30xSpiCycles, IdentifyReadWriteAndEraseTheWholePart) {
    for (const VEK_MAC_TYPE index : {K30X_QXV9, K30X_ZWBR}) {
        K30X_STORAGE_BENCH bench(index, "flash=524288 flash_id=0xBF8D00");
        MACHINE_SERIAL_FLASH& part = DovraModelSerialFlash(bench.Device);
        part.EraseTime = 50;
        part.Protected = true;
        const VEK_FLASH_INFO& flash = bench.Handle->Flash;
        ASSERT_EQ(_VekK30xIdentifySpiFlashByCycles(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(flash.FlashId, 0xBF8D);
        EXPECT_EQ(flash.PartSize, 0x1'0000u);
        EXPECT_EQ(_VekK30xReadSpiFlashDescriptor(bench.Handle), VEK_FLASH_IMAGE_BAD);
        DovraModelInvalidateFlashDescriptor(bench.Device);
        ASSERT_EQ(_VekK30xReadSpiFlashDescriptor(bench.Handle), VEK_SUCCESS);
        ASSERT_EQ(flash.FlashSize, 0x8'0000u);

        EXPECT_EQ(VekFlashWriteEnable(bench.Handle), VEK_SUCCESS);
        for (const uint32_t offset : {0x2FFF, 0x3000, 0x4FFF, 0x5000, 0x7'FFFF}) {
            EXPECT_EQ(VekWriteFlash8(bench.Handle, offset, 0x5A), VEK_SUCCESS);
        }
        EXPECT_EQ(VekFlashWriteDisable(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(VekEraseFlashRegion(bench.Handle, 0x3000, 0x1001), VEK_SUCCESS);
        EXPECT_EQ(bench.Flash(0x2FFF, 2), (FLASH_BYTES{0x5A, 0xFF}));
        EXPECT_EQ(bench.Flash(0x4FFF, 2), (FLASH_BYTES{0xFF, 0x5A}));

        DovraModelFailEepromStep(bench.Device, 2);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_HARDWARE_FAILURE);
        EXPECT_EQ(bench.Flash(0x7'FFFF, 1)[0], 0x5A);
        EXPECT_EQ(VekEraseFlashImage(bench.Handle), VEK_SUCCESS);
        EXPECT_EQ(bench.Flash(0x7'FFFF, 1)[0], 0xFF);
    }
}

TEST(K30xSpiCycles, ADoubledDeviceByteGetsItsMakerAndNoFailedReadErases) {
    K30X_STORAGE_BENCH bench(K30X_QXV10, "flash=524288 flash_id=0x404000");
    EXPECT_EQ(_VekK30xSpiEraseFlashImage(bench.Handle), VEK_FLASH_INDEX_BAD);
    DovraModelSerialFlash(bench.Device).Identification = MACHINE_IDENTIFIED_BY_SIGNATURE;
    ASSERT_EQ(_VekK30xIdentifySpiFlashByCycles(bench.Handle), VEK_SUCCESS);
    uint16_t id = 0;
    EXPECT_EQ(_VekK30xReadFlashIdViaCycle(bench.Handle, &id), VEK_SUCCESS);
    EXPECT_EQ(id, 0xEF40);
    FailEachStep({MACHINE_READ}, [&](FAILING_STEP& step) {
        uint8_t byte = 0;
        step.Arm();
        (void)_VekK30xSpiReadFlash8(bench.Handle, 0, &byte);
        step.Disarm();
        MachineDelay(100);
        EXPECT_EQ(bench.Flash(0, 1)[0], 0x5A);
    });
}

}  // namespace
