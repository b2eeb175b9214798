#include "module5/flash/brenq_flash_modules.h"

#include "module5/flash/brenq_flash_image_fixture.h"

namespace {

// "module:pointer word:size in pages>FPA module" of all that the device has.
std::string Layout(VEK_ADAPTER_HANDLE handle) {
    std::string text;
    for (uint32_t module = 0; module <= VEK_FLASH_MODULE_LAST; ++module) {
        uint8_t pointer = 0;
        uint32_t size = 0;
        uint32_t fpa = 99;
        const VEK_STATUS status = VekGetFlashModulePointer(handle, module, &pointer);
        const bool present = VekIsFlashModuleSupported(handle, module);
        EXPECT_EQ(status, present && module != 0 ? VEK_SUCCESS : VEK_INVALID_PARAMETER) << module;
        if (!present) continue;
        EXPECT_EQ(VekGetFlashModuleSize(handle, module, &size), VEK_SUCCESS);
        EXPECT_EQ(_VekBrenqGetFpaModule(handle, module, &fpa), VEK_SUCCESS);
        char row[32];
        FormatText(row, "%d:%X:%X>%d ", module, pointer, size / 4096, fpa);
        text += row;
    }
    return text;
}

TEST(BrenqFlashModules, DependOnControllerAndKindOfNvm) {
    const std::pair<const char*, const char*> cases[] = {
        {"",
         "0:0:10>99 1:3:2>25 2:4:2>25 3:9:2>25 5:E:2>25 6:F:2>25 7:5:122>24 11:3D:2>25 "
         "12:4D:20>26 15:B:122>24 24:40:122>99 25:46:2>99 26:44:20>99 27:42:2>99 "},
        {"device=0x158B",
         "0:0:10>99 1:3:2>25 2:4:2>25 3:9:2>25 5:E:2>25 6:F:2>25 7:5:122>24 9:4F:20>26 11:3D:2>25 "
         "12:4D:20>26 15:B:122>24 24:40:122>99 25:46:2>99 26:44:20>99 27:42:2>99 "},
        {kIntegrated,
         "0:0:10>99 3:9:2>25 5:E:2>25 6:F:2>25 7:5:138>24 8:C:138>24 10:53:2>25 11:3D:2>25 "
         "12:4D:20>26 15:B:138>24 24:40:138>99 25:46:2>99 26:44:20>99 27:42:2>99 "},
        {"nvm=flat", "0:0:10>0 7:44:AF>7 13:42:200>13 "},
    };
    for (const auto& [settings, layout] : cases) {
        BRENQ_OPEN_BENCH bench(settings);
        EXPECT_EQ(Layout(bench.Handle), layout) << settings;
    }
}

TEST(BrenqFlashModules, TheNewMapMovesModule10AndBrings11) {
    struct {
        int revision;
        uint16_t map;
        bool is_new;
    } const cases[] = {
        {0, 0x1034, false}, {0, 0x1035, true}, {1, 0x1024, false}, {1, 0x1025, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.map);
        BRENQ_OPEN_BENCH bench("device=0x37CC revision=" + std::to_string(c.revision));
        BrenqModelSetWord(bench.Device, 0x29, c.map);
        uint8_t pointer = 0;
        EXPECT_EQ(VekGetFlashModulePointer(bench.Handle, 10, &pointer), VEK_SUCCESS);
        EXPECT_EQ(pointer, c.is_new ? 0x53 : 0x3D);
        EXPECT_EQ(VekIsFlashModuleSupported(bench.Handle, 11), c.is_new);

        BrenqModelSetWord(bench.Device, 0x29, 0xFFFF);
        EXPECT_EQ(VekGetFlashModulePointer(bench.Handle, 10, &pointer), VEK_FLASH_INDEX_BAD);
        EXPECT_FALSE(VekIsFlashModuleSupported(bench.Handle, 11));
    }
}

TEST(BrenqFlashModules, MetadataNeedAFirmwareThatKnowsThem) {
    for (const bool integrated : {false, true}) {
        BRENQ_IMAGE_BENCH bench(integrated ? kIntegrated : "");
        uint8_t* version = &bench.Flash[StartOf(bench.Flash, 0x0B) + 0x3C8];
        std::memcpy(version, "\x04\x00\x15\x00", 4);
        EXPECT_EQ(VekIsFlashModuleSupported(bench.Handle, 12), integrated);
        version[2] = 0x16;
        EXPECT_TRUE(VekIsFlashModuleSupported(bench.Handle, 12));

        EXPECT_EQ(_VekBrenqIsFlashModulePointer(bench.Handle, 0x4'0016, 0x4D), integrated);
        EXPECT_EQ(_VekBrenqIsFlashModulePointer(bench.Handle, 0x4'0016, 0x44), integrated);
        EXPECT_TRUE(_VekBrenqIsFlashModulePointer(bench.Handle, 0x4'0017, 0x4D));
        EXPECT_EQ(_VekBrenqIsFlashModulePointer(bench.Handle, 0, 0x03), !integrated);
        EXPECT_FALSE(_VekBrenqIsFlashModulePointer(bench.Handle, 0, 0x41));
    }
}

TEST(BrenqFlashModules, OffsetsInTheFlashFollowBankAndPointer) {
    BRENQ_IMAGE_BENCH bench;
    uint32_t offset = 7;
    const std::pair<uint16_t, uint32_t> pointers[] = {{0x8123, 0x12'3000}, {0x0123, 0x246}};
    for (const auto& [pointer, expected] : pointers) {
        BrenqModelSetWord(bench.Device, 0x09, pointer);
        EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 3, &offset), VEK_SUCCESS);
        EXPECT_EQ(offset, expected);
    }
    BrenqModelSetWord(bench.Device, 0x09, 0x7FFF);
    EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 3, &offset), VEK_FLASH_INDEX_BAD);

    bench.Flash[0x1'0000] = 0x40;
    EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 0, &offset), VEK_SUCCESS);
    EXPECT_EQ(offset, 0u);
    bench.Flash[0] = 0;
    EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 0, &offset), VEK_SUCCESS);
    EXPECT_EQ(offset, 0x1'0000u);
    bench.Flash[0x1'0000] = 0xC0;
    EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 0, &offset), VEK_FLASH_IMAGE_BAD);
}

TEST(BrenqFlashModules, AreFoundInAnImageOnlyWhenTheyLieInsideIt) {
    struct {
        const char* what;
        uint8_t first_control;
        uint8_t second_control;
        uint32_t module;
        uint16_t pointer;  // in the second bank; the first has 0x8020
        uint32_t length;
        VEK_STATUS status;
        uint32_t start;
    } const cases[] = {
        {"the first bank wins", 0x40, 0x40, 3, 0x8021, 0x2'2000, VEK_SUCCESS, 0x2'0000},
        {"second bank", 0xC0, 0x7F, 3, 0x8021, 0x2'3000, VEK_SUCCESS, 0x2'1000},
        {"a byte short", 0, 0x40, 3, 0x8021, 0x2'2FFF, VEK_INVALID_PARAMETER, 0},
        {"words count from the image", 0, 0x40, 3, 0x0100, 0x2'0000, VEK_SUCCESS, 0x200},
        {"no pointer", 0, 0x40, 3, 0x7FFF, 0x2'0000, VEK_FLASH_INDEX_BAD, 0},
        {"pointer word cut off", 0, 0x40, 3, 0, 0x1'0013, VEK_INVALID_PARAMETER, 0},
        {"no bank", 0x80, 0xFF, 0, 0, 0x2'0000, VEK_FLASH_IMAGE_BAD, 0},
        {"shadow RAM", 0, 0x40, 0, 0, 0x2'0000, VEK_SUCCESS, 0x1'0000},
        {"shortest image", 0x40, 0, 0, 0, 0x1'0002, VEK_SUCCESS, 0},
        {"one control word", 0x40, 0, 0, 0, 0x1'0001, VEK_INVALID_PARAMETER, 0},
        {"absent module", 0x40, 0, 8, 0, 0x2'0000, VEK_INVALID_PARAMETER, 0},
    };
    BRENQ_OPEN_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FLASH_BYTES whole(0x2'3000);
        whole[0] = c.first_control;
        whole[0x1'0000] = c.second_control;
        std::memcpy(&whole[0x12], "\x20\x80", 2);
        std::memcpy(&whole[0x1'0012], &c.pointer, 2);
        FLASH_BYTES image(whole.begin(), whole.begin() + c.length);
        uint8_t* data = nullptr;
        uint32_t size = 0;
        EXPECT_EQ(VekGetModuleFromComboImage(bench.Handle, c.module, image.data(), c.length, &data,
                                             &size),
                  c.status);
        EXPECT_EQ(data, c.status == VEK_SUCCESS ? &image[c.start] : nullptr);
    }
}

TEST(BrenqFlashModules, AnFpaSizeIsTakenFromAnImageThatHoldsItsWord) {
    BRENQ_OPEN_BENCH bench;
    FLASH_BYTES words(2 * 0x48);
    words[2 * 0x47] = 5;
    uint32_t size = 0;
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 25, words.data(), 0x90, &size),
              VEK_SUCCESS);
    EXPECT_EQ(size, 0x5000u);
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 25, words.data(), 0x8F, &size),
              VEK_INVALID_PARAMETER);
    EXPECT_EQ(VekReadFlashModuleSizeField(bench.Handle, 7, words.data(), 0, &size), VEK_SUCCESS);
    EXPECT_EQ(size, 0x12'2000u);
}

}  // namespace
