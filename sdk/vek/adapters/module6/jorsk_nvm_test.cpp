#include "module6/jorsk_nvm.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>
#include <utility>

#include "module6/jorsk_flash.h"
#include "module6/jorsk_flash_fixture.h"
#include "module6/jorsk_image.h"
#include "module6/jorsk_spi.h"
#include "testing/fail_each_step_fixture.h"
#include "testing/progress_fixture.h"

namespace {

// Where modules 18, 19, 21 and 20 lie; the first has 4 KB, the others 8.
struct LAYOUT {
    uint32_t Data, Opaque, BankA, BankB;
};
constexpr LAYOUT kFactory = {0x1000, 0x2000, 0x4000, 0x6000};
constexpr LAYOUT kShuffled = {0x7000, 0x5000, 0x1000, 0x3000};
constexpr uint32_t kUsed = 0x8000;
constexpr uint32_t kBankBytes = 0x2000;

JORSK_BYTES Part(const JORSK_BYTES& image, uint32_t offset, uint32_t size) {
    return {image.begin() + offset, image.begin() + offset + size};
}

void Seal(JORSK_BYTES& image, uint32_t place, uint32_t offset, uint32_t size, uint32_t more = 0) {
    image[place] = image[place + 1] = 0;
    const uint32_t sum = std::accumulate(&image[offset], &image[offset] + size, 0xBABA + more);
    image[place] = sum;
    image[place + 1] = sum >> 8;
}

JORSK_BYTES NewImage(const LAYOUT& layout = kFactory) {
    JORSK_BYTES image = JorskPattern(kUsed, 9);
    const auto put = [&](uint32_t at, uint32_t first, uint32_t offset) {
        std::ranges::copy(JORSK_BYTES{uint8_t(first), 0, uint8_t(offset >> 8), 0}, &image[at]);
    };
    put(0, 0, layout.BankA);
    image[11] = 0x80;
    put(12, 1, layout.Data);
    put(16, 2, layout.Opaque);
    put(20, 2, layout.BankA);
    put(24, 2, layout.BankB);
    Seal(image, layout.Opaque + 4, layout.Opaque, 0x2000);
    Seal(image, 126, layout.BankA, kBankBytes, std::accumulate(&image[0], &image[126], 0));
    return image;
}

JORSK_BYTES AddressOf(VEK_ADAPTER_HANDLE handle) {
    JORSK_BYTES address(6);
    EXPECT_EQ(VekReadAdapterMacAddress(handle, address.data()), VEK_SUCCESS);
    return address;
}

// Without the log, which these long runs would fill.
struct NVM_BENCH : JORSK_BENCH {
    explicit NVM_BENCH(const std::string& settings = "") : JORSK_BENCH(settings) {
        RequireSuccess(Open(VEK_INIT_FLASH), "opening the host interface");
    }
    JORSK_BYTES Content() const { return {Bytes.begin(), Bytes.begin() + kUsed}; }
    VEK_STATUS Update(JORSK_BYTES& image, uint32_t options = 0) const {
        return VekWriteSharedFlashImageEx(Handle, image.data(), image.size(), options,
                                          RecordProgress);
    }
    std::span<uint8_t> Bytes = JorskModelFlash(Device).Bytes;
};

// ---- Modules

TEST(JorskNvm, ModulesAreFoundThroughTheBaseModule) {
    NVM_BENCH bench;
    uint32_t size = 0, offset = 0;
    EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, 20, &size), VEK_SUCCESS);
    EXPECT_EQ(VekGetFlashModuleOffset(bench.Handle, 20, &offset), VEK_SUCCESS);
    EXPECT_EQ(std::pair(offset, size), std::pair(kFactory.BankB, kBankBytes));

    JORSK_BYTES buffer(0x1000), expected = Part(bench.Content(), 0x1800, 0x800);
    expected.resize(0x1000, 0xFF);
    const auto read = [&](uint32_t module, uint32_t from) {
        return VekReadFlashModule(bench.Handle, module, from, buffer.data(), buffer.size());
    };
    EXPECT_EQ(read(18, 0x800), VEK_SUCCESS);
    EXPECT_EQ(buffer, expected);
    EXPECT_EQ(read(18, 0x1000), VEK_INVALID_PARAMETER);
    EXPECT_EQ(read(23, 0), VEK_INVALID_PARAMETER);
    bench.Bytes[13] = 0x10;
    EXPECT_EQ(read(18, 0), VEK_INVALID_PARAMETER);
    bench.Bytes[18] = 0;
    EXPECT_EQ(read(19, 0), VEK_FLASH_REGION_EMPTY);
    bench.Bytes[20] = 0xFF;
    EXPECT_EQ(VekGetFlashModuleSize(bench.Handle, 21, &size), VEK_SHADOW_RAM_POINTERS_CORRUPT);
}

TEST(JorskNvm, ChecksumsCoverWhatTheyShould) {
    struct {
        uint32_t flipped;
        bool noticed;
    } const cases[] = {{125, true},    {128, false},   {0x1FFD, true}, {0x2006, true},
                       {0x3FFF, true}, {0x407E, true}, {0x6000, false}};
    NVM_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.flipped);
        bench.Bytes[c.flipped] ^= 1;
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle),
                  c.noticed ? VEK_FLASH_IMAGE_BAD : VEK_SUCCESS);
        bench.Bytes[c.flipped] ^= 1;
    }
    const JORSK_BYTES factory = bench.Content();
    for (const uint32_t place : {127, 0x1FFE, 0x2005}) bench.Bytes[place] ^= 0x55;
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    EXPECT_EQ(bench.Content(), factory);
    bench.Bytes[0x6000] ^= 1;  // the idle bank
    for (const uint32_t bank : {20, 21}) {
        EXPECT_EQ(VekWriteFlashModuleWithChecksum(bench.Handle, bank), VEK_SUCCESS);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }
    bench.Bytes[0x6000] ^= 1;

    // Right checksums are not written again, and an erased module gets none.
    JorskModelFlash(bench.Device).StaysBusy = true;
    EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_SUCCESS);
    JorskModelFlash(bench.Device).StaysBusy = false;
    for (const uint32_t module : {0x1000, 0x2000, 0x4000}) {
        SCOPED_TRACE(module);
        std::fill_n(&bench.Bytes[module], module != 0x1000 ? 0x2000 : 0x1000, 0xFF);
        const JORSK_BYTES erased = bench.Content();
        EXPECT_EQ(VekUpdateEepromChecksum(bench.Handle), VEK_FLASH_IMAGE_BAD);
        EXPECT_EQ(bench.Content(), erased);
        std::ranges::copy(factory, bench.Bytes.begin());
    }
}

TEST(JorskNvm, OnlyTheIdleBankIsWrittenAndThenRuns) {
    NVM_BENCH bench("flash=0x1F2701");
    const JORSK_BYTES factory = bench.Content();
    JORSK_BYTES data = JorskPattern(kBankBytes + 1, 4);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 21, data.data(), kBankBytes),
              VEK_FLASH_WRITE_FAILED);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 20, data.data(), kBankBytes + 1),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 17, data.data(), 27), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(VekUpdateFlashModule(bench.Handle, 22, data.data(), 27), VEK_INVALID_PARAMETER);
    EXPECT_EQ(bench.Content(), factory);

    ASSERT_EQ(VekUpdateFlashModule(bench.Handle, 20, data.data(), kBankBytes), VEK_SUCCESS);
    JORSK_BYTES expected = factory;
    std::copy_n(data.begin(), kBankBytes, &expected[kFactory.BankB]);
    expected[2] = 0x60;
    expected[11] = 1;
    Seal(expected, 126, kFactory.BankB, kBankBytes,
         std::accumulate(&expected[0], &expected[126], 0));
    EXPECT_EQ(bench.Content(), expected);

    uint32_t module = 0, at = 0;
    EXPECT_EQ(VekVerifyNvmModule(bench.Handle, expected.data(), kUsed, 23, &at, nullptr),
              VEK_SUCCESS);
    EXPECT_EQ(VekVerifyNvm(bench.Handle, expected.data(), kUsed, &module, &at, nullptr),
              VEK_FLASH_IMAGE_BAD);

    // The whole update leaves the running bank B alone.
    JORSK_BYTES image = NewImage();
    ASSERT_EQ(bench.Update(image), VEK_SUCCESS);
    EXPECT_EQ(Part(bench.Content(), kFactory.BankB, kBankBytes), Part(data, 0, kBankBytes));
    EXPECT_EQ(VekVerifyNvm(bench.Handle, image.data(), kUsed, &module, &at, nullptr), VEK_SUCCESS);
}

TEST(JorskNvm, HasAVersionAndAnETrackId) {
    NVM_BENCH bench;
    char text[64] = "";
    bench.Bytes[5] = 0xA4;
    EXPECT_EQ(VekGetNvmVersionString(bench.Handle, text), VEK_SUCCESS);
    EXPECT_STREQ(text, "01.23.4");
    uint32_t id = 0;
    EXPECT_EQ(VekWriteETrackId(bench.Handle, 0x7FFF'F5E8), VEK_SUCCESS);
    EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_SUCCESS);
    EXPECT_EQ(id, 0x7FFF'F5E8u);
    EXPECT_EQ(bench.Bytes[84], 0xE8);
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    MachineFail(MACHINE_COMMAND, 1);
    EXPECT_EQ(VekReadETrackId(bench.Handle, &id), VEK_TIMEOUT);
    EXPECT_EQ(id, 0xDEAD'BEAFu);
}

TEST(JorskNvm, TheMacAddressComesFromFlashOrRegistersOrNowhere) {
    struct {
        const char* settings;
        JORSK_BYTES address;
    } const cases[] = {
        {"pep=8", {0x02, 0x54, 0x56, 3, 0, 8}},
        {"pep=9", {0x02, 0x54, 0x56, 3, 0, 0}},
        {"pep=2 bar4=0", {0x02, 0x54, 0x56, 3, 0, 0}},
        {"device=0xA003", {0x00, 0x11, 0x22, 0x33, 0x44, 0x55}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        JORSK_OPEN_BENCH bench(c.settings);
        EXPECT_EQ(AddressOf(bench.Handle), c.address);
        EXPECT_EQ(AddressOf(bench.Handle), c.address);
    }
}

// ---- Images

TEST(JorskImage, ModulesMustLieInside) {
    struct {
        uint32_t module, length, place, value;
        VEK_STATUS status;
        uint32_t size;
    } const cases[] = {
        {17, 4096, 0, 0, VEK_SUCCESS, 4096},
        {17, 4095, 0, 0, VEK_FLASH_IMAGE_BAD, 0},
        {20, 0x6001, 0, 0, VEK_SUCCESS, 1},
        {20, 0x6000, 0, 0, VEK_FLASH_IMAGE_BAD, 0},
        {20, kUsed, 25, 1, VEK_FLASH_IMAGE_BAD, 0},
        {19, 0x3FFF, 0, 0, VEK_FLASH_IMAGE_BAD, 0},
        {19, kUsed, 18, 0, VEK_FLASH_REGION_EMPTY, 0},
        {21, kUsed, 20, 0, VEK_SHADOW_RAM_POINTERS_CORRUPT, 0},
        {23, kUsed, 0, 0, VEK_INVALID_PARAMETER, 0},
    };
    NVM_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        JORSK_BYTES image = Part(NewImage(), 0, c.length);
        image[c.place] = c.value;
        uint8_t* data = nullptr;
        uint32_t size = 0;
        EXPECT_EQ(VekGetModuleFromComboImage(bench.Handle, c.module, image.data(), c.length, &data,
                                             &size),
                  c.status);
        EXPECT_EQ(size, c.size);
    }
    for (const uint32_t length : {15, 0x1000 + 123, 0x1FFF}) {
        JORSK_BYTES image = Part(NewImage(), 0, length);
        EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), length, nullptr),
                  VEK_FLASH_IMAGE_BAD);
    }
    EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
}

TEST(JorskImage, ADamagedOneIsNotWritten) {
    NVM_BENCH bench;
    const JORSK_BYTES factory = bench.Content();
    for (const uint32_t flipped : {11, 100, 0x3FFF, 0x5FFF}) {
        JORSK_BYTES image = NewImage();
        image[flipped] ^= 1;
        EXPECT_EQ(bench.Update(image), VEK_FLASH_IMAGE_BAD) << flipped;
    }
    JORSK_BYTES stump(5);
    EXPECT_EQ(bench.Update(stump), VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(bench.Content(), factory);
}

TEST(JorskImage, WithoutOneOfItsModulesNothingIsWritten) {
    NVM_BENCH bench;
    const JORSK_BYTES factory = bench.Content();
    for (const uint32_t pointer : {13, 25}) {
        JORSK_BYTES image = NewImage();
        image[pointer + 1] = 0;
        Seal(image, 126, kFactory.BankA, kBankBytes, std::accumulate(&image[0], &image[126], 0));
        EXPECT_EQ(bench.Update(image), VEK_FLASH_REGION_EMPTY) << pointer;
        EXPECT_EQ(bench.Content(), factory);
    }
}

TEST(JorskImage, AShortOrEmptyLastBankLeavesNoOldFirmware) {
    for (const uint32_t length : {0x6101, 0x6000}) {
        NVM_BENCH bench;
        JORSK_BYTES image = NewImage();
        image.resize(length);
        if (length == kFactory.BankB) image.resize(kUsed, 0xFF);
        ASSERT_EQ(bench.Update(image), VEK_SUCCESS);
        image.resize(kUsed, 0xFF);
        EXPECT_EQ(Part(bench.Content(), kFactory.BankB, kBankBytes),
                  Part(image, kFactory.BankB, kBankBytes));
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }
}

// Both tries to write a sector end between its erase and its programming. What the first update
// leaves of the addresses is in the caller's image only.
TEST(JorskImage, TheRepeatAfterAFailureFindsTheAddresses) {
    static uint32_t failing_sector;
    using WRITE = VEK_STATUS (*)(const NVM_BENCH&, JORSK_BYTES&);
    const WRITE update = [](const NVM_BENCH& b, JORSK_BYTES& image) { return b.Update(image); };
    const WRITE raw = [](const NVM_BENCH& b, JORSK_BYTES& image) {
        return VekWriteFlashImage(b.Handle, image.data(), kUsed, nullptr);
    };
    // Then so much of the sector, or else of the flash, was programmed all the same.
    const struct {
        uint32_t sector, programmed;
        WRITE write;
        LAYOUT layout;
    } cases[] = {
        {0x1000, 0, update, kFactory},  {0x1000, 28, update, kFactory},
        {0x1000, 0, update, kShuffled}, {UINT32_MAX, 0, raw, kFactory},
        {UINT32_MAX, 8, raw, kFactory}, {UINT32_MAX, 0, raw, kShuffled},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        NVM_BENCH bench("pep=1");
        const JORSK_BYTES address = AddressOf(bench.Handle);
        JORSK_BYTES image = NewImage(c.layout);
        failing_sector = c.sector;
        VEK_ADAPTER_FUNCTION_TABLE& table = bench.Handle->Table;
        const auto erase_region = table.EraseFlashRegion;
        const auto erase_image = table.EraseFlashImage;
        table.EraseFlashRegion = [](VEK_ADAPTER_HANDLE handle, uint32_t offset, uint32_t size) {
            const VEK_STATUS status = _VekJorskEraseFlashRegion(handle, offset, size);
            return offset == failing_sector ? VEK_TIMEOUT : status;
        };
        table.EraseFlashImage = [](VEK_ADAPTER_HANDLE handle) {
            const VEK_STATUS status = _VekJorskEraseFlashImage(handle);
            return failing_sector == UINT32_MAX ? VEK_TIMEOUT : status;
        };
        EXPECT_EQ(c.write(bench, image), VEK_TIMEOUT);
        EXPECT_EQ(bench.Bytes[0x1008 + 5], 0xFF);
        table.EraseFlashRegion = erase_region;
        table.EraseFlashImage = erase_image;
        const uint32_t start = c.sector != UINT32_MAX ? c.sector : 0;
        std::copy_n(&image[start], c.programmed, &bench.Bytes[start]);

        EXPECT_EQ(c.write(bench, image), VEK_SUCCESS);
        EXPECT_EQ(AddressOf(bench.Handle), address);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }

    // Here they are still in the flash, but only the image's layout can say where: the base module
    // is erased, or half erased and points at something else.
    const struct {
        LAYOUT layout;
        uint8_t base;
        VEK_STATUS status;
    } cuts[] = {
        {kShuffled, 0xFF, VEK_FLASH_REGION_EMPTY},
        {kFactory, 0xFF, VEK_SUCCESS},
        {kFactory, 0x01, VEK_SUCCESS},
    };
    for (const auto& c : cuts) {
        SCOPED_TRACE(&c - cuts);
        NVM_BENCH bench("pep=1");
        const JORSK_BYTES address = AddressOf(bench.Handle);
        std::fill_n(bench.Bytes.begin(), 0x1000, c.base);
        const JORSK_BYTES before = bench.Content();
        JORSK_BYTES image = NewImage(c.layout);
        EXPECT_EQ(raw(bench, image), c.status);
        if (c.status == VEK_SUCCESS) {
            EXPECT_EQ(AddressOf(bench.Handle), address);
            EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        } else {
            EXPECT_EQ(bench.Content(), before);
        }
    }
}

TEST(JorskImage, AModuleThatHasGrownNeedsRoomInTheDevicesLayout) {
    constexpr LAYOUT kSpacious = {0x1000, 0x3000, 0x5000, 0x7000};
    struct {
        LAYOUT layout;
        uint32_t size_byte, units;
        VEK_STATUS status;
    } const cases[] = {
        {kSpacious, 12, 2, VEK_FLASH_IMAGE_BAD},  // the device has module 19 there
        {kSpacious, 24, 3, VEK_SUCCESS},          // and nothing behind bank B
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size_byte);
        NVM_BENCH bench;
        const JORSK_BYTES factory = bench.Content();
        JORSK_BYTES image = NewImage(c.layout);
        image[c.size_byte] = c.units;
        Seal(image, 126, c.layout.BankA, kBankBytes, std::accumulate(&image[0], &image[126], 0));
        EXPECT_EQ(bench.Update(image), c.status);
        EXPECT_EQ(bench.Content() == factory, c.status != VEK_SUCCESS);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    }
}

TEST(JorskImage, TheUpdateKeepsTheDevicesLayoutAndEntries) {
    struct {
        LAYOUT layout;
        uint32_t options;
        std::vector<uint64_t> progress;
    } const cases[] = {
        {kFactory, 0, {0, 20, 40, 60, 80, 100, 100, 100}},
        {kShuffled, 0, {0, 20, 40, 60, 80, 100, 100, 100}},
        {kFactory, 0x32, {0, 20, 40, 80, 100, 100, 100}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        NVM_BENCH bench;
        const JORSK_BYTES factory = bench.Content();
        JORSK_BYTES image = NewImage(c.layout);
        if (c.options != 0) image[126] ^= 1;

        JORSK_BYTES expected = factory;
        const auto take = [&](const JORSK_BYTES& from, uint32_t offset, uint32_t size,
                              uint32_t to) { std::copy_n(&from[offset], size, &expected[to]); };
        take(image, 0, 0x1000, 0);
        take(factory, 1, 3, 1);
        take(factory, 12, 16, 12);
        take(image, c.layout.Data, 0x1000, kFactory.Data);
        take(image, c.layout.BankA, kBankBytes, kFactory.BankA);
        take(image, c.layout.BankB, kBankBytes, kFactory.BankB);
        if (c.options == 0) {
            take(image, c.layout.Opaque, 0x2000, kFactory.Opaque);
            take(factory, 0x1008, 72, 0x1008);
            take(factory, 0x105C, 32, 0x105C);
        }
        Seal(expected, 0x1FFE, 0x1000, 0x1000);
        Seal(expected, 126, kFactory.BankA, kBankBytes,
             std::accumulate(&expected[0], &expected[126], 0));

        ASSERT_EQ(bench.Update(image, c.options), VEK_SUCCESS);
        EXPECT_EQ(bench.Content(), expected);
        EXPECT_EQ(RecordedProgress(), c.progress);
    }
}

TEST(JorskImage, TheRawWriteKeepsTheAddressesInAnotherLayout) {
    NVM_BENCH bench("pep=5");
    bench.Bytes[0xF'0000] = 0;
    JORSK_BYTES image = NewImage(kShuffled);
    ASSERT_EQ(VekWriteFlashImage(bench.Handle, image.data(), kUsed, nullptr), VEK_SUCCESS);
    EXPECT_EQ(bench.Content(), image);
    EXPECT_EQ(bench.Bytes[0xF'0000], 0xFF);
    EXPECT_EQ(AddressOf(bench.Handle), (JORSK_BYTES{0x02, 0x54, 0x56, 3, 0, 5}));
    uint32_t at = 0;
    image[0x7F00] ^= 1;
    EXPECT_EQ(VekVerifyFlash(bench.Handle, 0x7000, image.data(), kUsed, &at, nullptr),
              VEK_FLASH_IMAGE_BAD);
    EXPECT_EQ(at, 0x7F00u);
}

TEST(JorskImage, VerificationSkipsWhatIsTheDevices) {
    struct {
        std::vector<uint32_t> flipped;
        uint32_t module, offset;
    } const cases[] = {
        {{1, 3, 11, 126, 127, 0x1008, 0x104F, 0x105C, 0x107B, 0x1FFF, 0x2004, 0x6000}, 0, 0},
        {{4}, 17, 4},
        {{0x1050}, 18, 80},
        {{0x107C}, 18, 124},
        {{0x2006}, 19, 6},
        {{0x407E}, 21, 126},
    };
    NVM_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offset);
        JORSK_BYTES image = bench.Content();
        for (const uint32_t at : c.flipped) image[at] ^= 1;
        uint32_t module = 0, offset = 0;
        EXPECT_EQ(VekVerifyNvm(bench.Handle, image.data(), kUsed, &module, &offset, nullptr),
                  c.module != 0 ? VEK_FLASH_IMAGE_BAD : VEK_SUCCESS);
        EXPECT_EQ(std::pair(module, offset), std::pair(c.module, c.offset));
    }
    JORSK_BYTES longer = bench.Content();
    longer[12] = 3;
    uint32_t offset = 0;
    EXPECT_EQ(VekVerifyNvmModule(bench.Handle, longer.data(), kUsed, 18, &offset, nullptr),
              VEK_SUCCESS);
}

// ---- Failures

// The addresses are there, and whichever bank the base module points at holds one of these, whole.
void ExpectSafeAfterFailure(const NVM_BENCH& bench, const JORSK_BYTES& before,
                            const JORSK_BYTES& image) {
    const JORSK_BYTES now = bench.Content();
    const uint32_t active = now[1] << 16 | now[2] << 8 | now[3];
    ASSERT_EQ(active, now[11] & 1 ? kFactory.BankB : kFactory.BankA);
    const JORSK_BYTES bank = Part(now, active, kBankBytes);
    EXPECT_TRUE(bank == Part(image, active, kBankBytes) ||
                (now[2] == before[2] && bank == Part(before, active, kBankBytes)));
    EXPECT_EQ(Part(now, 0x1008, 72), Part(before, 0x1008, 72));
    const JORSK_MODEL_FLASH& flash = JorskModelFlash(bench.Device);
    EXPECT_FALSE(flash.Selected || flash.UnownedCommands != 0);
    MachineDelay(60'000'000);
    EXPECT_EQ(ModelRegister(bench.Device, JorskModelSwitchRegister(0x800)), 0u);
}

TEST(JorskUpdate, EveryFailingStepOfABankIsReportedAndSafe) {
    NVM_BENCH bench;
    // Bank B runs, so that a failed read of the bank bit must not be taken for a 0.
    bench.Bytes[2] = 0x60;
    bench.Bytes[11] = bench.Bytes[20] = 1;
    const JORSK_BYTES before = bench.Content();
    JORSK_BYTES image = before;
    std::ranges::copy(JorskPattern(0x1000, 5), &image[kFactory.BankA]);
    for (const uint32_t module : {21, 20}) {
        FailEachStep({MACHINE_COMMAND, 3}, [&](FAILING_STEP& step) {
            std::ranges::copy(before, bench.Bytes.begin());
            step.Arm();
            const VEK_STATUS status =
                VekUpdateFlashModule(bench.Handle, module, &image[kFactory.BankA], 0x1000);
            const VEK_STATUS undisturbed = module == 21 ? VEK_SUCCESS : VEK_FLASH_WRITE_FAILED;
            EXPECT_TRUE(step.Disarm() || status == undisturbed);
            ExpectSafeAfterFailure(bench, before, image);
            if (status != VEK_SUCCESS) return;
            EXPECT_EQ(module, 21u);
            EXPECT_EQ(Part(bench.Content(), kFactory.BankA, 0x1000),
                      Part(image, kFactory.BankA, 0x1000));
            EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        });
    }
}

// What one endpoint reads, changes and writes back does not undo another's change.
TEST(JorskUpdate, EndpointsTakeTurnsAtTheBaseModule) {
    using CHANGE = VEK_STATUS (*)(VEK_ADAPTER_HANDLE);
    const CHANGE set_id = [](VEK_ADAPTER_HANDLE h) { return VekWriteETrackId(h, 0x1234'5678); };
    const CHANGE set_bank = [](VEK_ADAPTER_HANDLE h) {
        return VekUpdateFlashModule(h, 20, JorskPattern(kBankBytes, 4).data(), kBankBytes);
    };
    static CHANGE others_change;
    static VEK_ADAPTER_HANDLE other;
    static VEK_STATUS others_status;
    static uint32_t until_turn;
    for (const auto& [own, others] : {std::pair(set_id, set_bank), {set_bank, set_id}}) {
        until_turn = 0;
        for (uint32_t step = 1; until_turn == 0; ++step) {
            SCOPED_TRACE(step);
            JORSK_BENCH bench("", "adapter 0:3:0.1 jorsk\n");
            ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
            other = bench.OpenAnother("0:3:0.1", VEK_INIT_FLASH);
            others_change = others;
            bench.Handle->Table.GetFlashSize = [](VEK_ADAPTER_HANDLE handle, uint32_t* size) {
                if (until_turn != 0 && --until_turn == 0) others_status = others_change(other);
                return _VekJorskGetFlashSize(handle, size);
            };
            until_turn = step;
            EXPECT_EQ(own(bench.Handle), VEK_SUCCESS);
            const std::span<const uint8_t> base = JorskModelFlash(bench.Device).Bytes;
            const bool both = until_turn != 0 || others_status != VEK_SUCCESS ||
                              (base[84] == 0x78 && base[11] == 1);
            EXPECT_TRUE(both);
            EXPECT_EQ(VekVerifyEepromChecksum(other), VEK_SUCCESS);
        }
    }
}

// Half-way through the first endpoint's update, the second tries to write the old contents back.
TEST(JorskUpdate, EndpointsDoNotMixTheirImages) {
    static VEK_ADAPTER_HANDLE second;
    static JORSK_BYTES old;
    JORSK_BENCH bench("", "adapter 0:3:0.1 jorsk\n");
    ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
    second = bench.OpenAnother("0:3:0.1", VEK_INIT_FLASH);
    const std::span<const uint8_t> part = JorskModelFlash(bench.Device).Bytes;
    old.assign(part.begin(), part.begin() + kUsed);
    bench.Handle->Table.UpdateFlashModule = [](VEK_ADAPTER_HANDLE handle, uint32_t module,
                                               uint32_t offset, uint8_t* data, uint32_t length) {
        if (module == JORSK_MODULE_BANK_B) {
            EXPECT_NE(VekWriteSharedFlashImage(second, old.data(), kUsed, nullptr), VEK_SUCCESS);
        }
        return _VekJorskUpdateFlashModule(handle, module, offset, data, length);
    };
    JORSK_BYTES image = NewImage();
    EXPECT_EQ(VekWriteSharedFlashImage(bench.Handle, image.data(), kUsed, nullptr), VEK_SUCCESS);
    uint32_t module = 0, at = 0;
    EXPECT_EQ(VekVerifyNvm(second, image.data(), kUsed, &module, &at, nullptr), VEK_SUCCESS);
}

// The second endpoint's image has the addresses elsewhere, and comes just when the first one has
// looked where they are.
TEST(JorskUpdate, EndpointsKeepTheAddressesInBothLayouts) {
    static VEK_ADAPTER_HANDLE second;
    JORSK_BENCH bench("pep=1", "adapter 0:3:0.1 jorsk\n");
    ASSERT_EQ(bench.Open(VEK_INIT_FLASH), VEK_SUCCESS);
    second = bench.OpenAnother("0:3:0.1", VEK_INIT_FLASH);
    const JORSK_BYTES address = AddressOf(bench.Handle);
    bench.Handle->Table.GetFlashModuleOffset = [](VEK_ADAPTER_HANDLE handle, uint32_t module,
                                                  uint32_t* offset) {
        const VEK_STATUS status = _VekJorskGetFlashModuleOffset(handle, module, offset);
        if (const VEK_ADAPTER_HANDLE other = std::exchange(second, nullptr)) {
            (void)VekWriteFlashImage(other, NewImage(kShuffled).data(), kUsed, nullptr);
        }
        return status;
    };
    JORSK_BYTES image = NewImage();
    EXPECT_EQ(VekWriteFlashImage(bench.Handle, image.data(), kUsed, nullptr), VEK_SUCCESS);
    EXPECT_EQ(AddressOf(bench.Handle), address);
}

TEST(JorskUpdate, AnETrackIdLeavesTheRestOfItsModule) {
    NVM_BENCH bench;
    const JORSK_BYTES before = bench.Content();
    const auto run = [&](FAILING_STEP& step) {
        std::ranges::copy(before, bench.Bytes.begin());
        step.Arm();
        const VEK_STATUS status = VekWriteETrackId(bench.Handle, 0x1234'5678);
        EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
        JORSK_BYTES expected = before;
        std::copy_n(&bench.Bytes[84], 4, &expected[84]);
        std::copy_n(&bench.Bytes[126], 2, &expected[126]);
        EXPECT_EQ(bench.Content(), expected);
        MachineDelay(60'000'000);
        if (status != VEK_SUCCESS) return;
        EXPECT_EQ(bench.Bytes[87], 0x12);
        EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
    };
    FailEachStep({}, run);
    FailEachStep({.Event = MACHINE_WRITE, .Stride = 1999}, run);
}

TEST(JorskUpdate, FailingStepsOfAnImageAreReportedAndSafe) {
    NVM_BENCH bench;
    const JORSK_BYTES before = bench.Content();
    for (const FAILURE_PLAN& plan :
         {FAILURE_PLAN{MACHINE_COMMAND, 53}, FAILURE_PLAN{MACHINE_ALLOCATION}}) {
        FailEachStep(plan, [&](FAILING_STEP& step) {
            std::ranges::copy(before, bench.Bytes.begin());
            JORSK_BYTES image = NewImage();
            step.Arm();
            const VEK_STATUS status = bench.Update(image);
            EXPECT_TRUE(step.Disarm() || status == VEK_SUCCESS);
            ExpectSafeAfterFailure(bench, before, image);
            if (status != VEK_SUCCESS) return;
            uint32_t module = 0, at = 0;
            EXPECT_EQ(VekVerifyNvm(bench.Handle, image.data(), kUsed, &module, &at, nullptr),
                      VEK_SUCCESS);
            EXPECT_EQ(VekVerifyEepromChecksum(bench.Handle), VEK_SUCCESS);
        });
    }
}

}  // namespace
