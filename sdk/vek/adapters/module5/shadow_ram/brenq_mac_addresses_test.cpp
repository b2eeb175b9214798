#include "module5/shadow_ram/brenq_mac_addresses.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "module5/brenq_fixture.h"
#include "module5/brenq_log_fixture.h"
#include "module5/shadow_ram/brenq_mac_preservation.h"
#include "vek/operations.h"

namespace {

using WORDS = std::vector<uint16_t>;

constexpr const char* kSecondGeneration = "device=0x37CC";
constexpr BRENQ_MAC_ADDRESS kNew = {0x10, 0x21, 0x32, 0x43, 0x54, 0x65};

// Places in the model's image.
constexpr uint32_t kPortBeginnings = 0x146;
constexpr uint32_t kPortEnds = 0x14F;
constexpr uint32_t kFunctionPorts = 0x158;
constexpr uint32_t kFirst40GbSection = 0x179;
constexpr uint32_t kFirst40GbEnds = 0x17E;
constexpr uint32_t kLanAddresses = 0x281;
constexpr uint32_t kFields = 0x540;

// The model marks its addresses with their kind, in an order of its own, and their index.
BRENQ_MAC_ADDRESS FactoryAddress(uint32_t kind, uint8_t index) {
    constexpr uint8_t kMarks[] = {0, 1, 2, 3, 0, 4};
    return {0x02, 0x54, 0, 3, kMarks[kind], index};
}

// It differs from that of the bench in the last two words of every address.
WORDS ImageOfAdapterOnBus5(const char* settings) {
    BRENQ_BENCH bench("", std::string("adapter 0:5:1.0 brenq ") + settings);
    return BrenqModelShadowRam(MachineDevice("0:5:1.0"));
}

uint16_t FieldValue(const WORDS& image, uint16_t id) {
    for (uint32_t word = kFields + 1; word < kFields + image[kFields]; word += 2) {
        if (image[word] == id) return image[word + 1];
    }
    return 0xDEAD;
}

TEST(BrenqMacAddresses, PlacesFollowKindAndVersions) {
    struct {
        const char* settings;
        uint16_t map, structure;
        uint32_t kind, index;
        VEK_STATUS status;
        uint32_t first = 0, third = 0;
    } const cases[] = {
        {"", 0x2011, 0x2001, 0, 2, VEK_SUCCESS, 0x318 + 0x40 + 9, 0x363},
        {"", 0x1016, 0x2000, 4, 0, VEK_SUCCESS, 0x310 + 0x60 + 1, 0x373},
        {"", 0x2011, 0xFFFF, 2, 15, VEK_SUCCESS, 0x30F + 0x70 + 46, 0x3AF},
        {kSecondGeneration, 0x1000, 0, 2, 1, VEK_SUCCESS, 0x317 + 0x50 + 4, 0x36D},
        {"", 0xFFFF, 0, 1, 3, VEK_SUCCESS, 0x20A, 0x20C},
        {"", 0xFFFF, 0, 5, 0, VEK_SUCCESS, 0x407, 0x409},
        {"", 0x1090, 0, 3, 1, VEK_SUCCESS, 0x145, 0x150},
        {"", 0x1095, 0, 3, 0, VEK_SUCCESS, 0x158, 0x163},
        {"", 0x1099, 0, 3, 2, VEK_SUCCESS, 0x15C, 0x167},
        {"", 0x2003, 0, 3, 3, VEK_SUCCESS, 0x15E, 0x169},
        {"", 0x1016, 0, 3, 1, VEK_SUCCESS, 0x50D, 0x60F},
        {"", 0x1091, 0, 3, 0, VEK_SUCCESS, 0x50B, 0x60D},
        {kSecondGeneration, 0x1099, 0, 3, 0, VEK_SUCCESS, 0x50B, 0x60D},
        {"", 0x2010, 0x3000, 4, 0, VEK_EEPROM_IMAGE_BAD},
        {"", 0xFFFF, 0x3000, 3, 0, VEK_FLASH_INDEX_BAD},
        {"", 0x2050, 0x3000, 6, 0, VEK_INVALID_PARAMETER},
        {"", 0x2050, 0x3000, 5, 1, VEK_INVALID_PARAMETER},
        {"", 0x2050, 0x3000, 3, 4, VEK_INVALID_PARAMETER},
        {"", 0x2050, 0x3000, 1, 16, VEK_INVALID_PARAMETER},
    };
    WORDS image(0x400);
    const std::pair<uint32_t, uint16_t> pointers[] = {
        {0x07, 0x80},  {0x28, 0x200}, {0x3B, 0x100}, {0x48, 0x300}, {0x87, 0x400},
        {0x88, 7},     {0x8B, 0x500}, {0x8C, 11},    {0x8D, 0x600}, {0x8E, 13},
        {0x30F, 0x70}, {0x310, 0x60}, {0x317, 0x50}, {0x318, 0x40},
    };
    for (const auto& [word, value] : pointers) image[word] = value;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        BRENQ_OPEN_BENCH bench(c.settings);
        image[0x29] = c.map;
        image[0x2B] = c.structure;
        uint32_t first = 0;
        uint32_t third = 0;
        EXPECT_EQ(_VekBrenqGetMacAddressLocation(bench.Handle, c.kind, c.index, &first, &third,
                                                 image.data(), image.size()),
                  c.status);
        EXPECT_EQ(first, c.first);
        EXPECT_EQ(third, c.third);
    }
}

TEST(BrenqMacAddresses, AWriteChangesThreeWordsAndReadsBack) {
    const std::pair<uint32_t, uint8_t> cases[] = {{0, 1}, {1, 15}, {2, 7}, {3, 3}, {4, 15}, {5, 0}};
    for (const char* settings : {"", kSecondGeneration}) {
        for (const auto& [kind, index] : cases) {
            SCOPED_TRACE(testing::Message() << settings << " kind " << kind);
            BRENQ_OPEN_BENCH bench(settings);
            const WORDS before = BrenqModelShadowRam(bench.Device);
            BRENQ_MAC_ADDRESS read = {};
            ASSERT_EQ(VekReadMacAddressByIndex(bench.Handle, kind, read.data(), index),
                      VEK_SUCCESS);
            EXPECT_EQ(read, FactoryAddress(kind, index));
            ASSERT_EQ(VekWriteMacAddressByIndex(bench.Handle, kind, kNew.data(), index),
                      VEK_SUCCESS);
            ASSERT_EQ(VekReadMacAddressByIndex(bench.Handle, kind, read.data(), index),
                      VEK_SUCCESS);
            EXPECT_EQ(read, kNew);

            WORDS changed;
            const WORDS after = BrenqModelShadowRam(bench.Device);
            for (size_t i = 0; i < after.size(); ++i) {
                if (after[i] != before[i]) changed.push_back(after[i]);
            }
            EXPECT_EQ(changed, (WORDS{0x2110, 0x4332, 0x6554}));
            EXPECT_EQ(BrenqModelNvmAccess(bench.Device), 0u);
            EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
        }
    }
}

TEST(BrenqMacAddresses, AnUnsetPointerLeadsToNoWrite) {
    struct {
        const char* what;
        uint16_t map;
        uint32_t pointer, kind;
    } const cases[] = {
        {"storage addresses", 0x2050, 0x28, 1},
        {"function table", 0x2050, 0x48, 4},
        {"link to the management addresses", 0x2050, 0x217, 2},
        {"link to the LAN addresses", 0x2050, 0x218, 0},
        {"address table", 0x2050, 0x07, 5},
        {"serial address", 0x2050, 0x107, 5},
        {"beginnings of the ports' addresses", 0x2050, 0x10B, 3},
        {"their ends", 0x2050, 0x10D, 3},
        {"the ports' old section", 0x1090, 0x3B, 3},
    };
    constexpr std::pair<const char*, uint16_t> kUnset[] = {
        {"", 0}, {"", 0xFFFF}, {"", 0x7FFF}, {"blank=1", 0}, {"blank=1", 0xFFFF}};
    for (const auto& [settings, unset] : kUnset) {
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << settings << " " << unset << " " << c.what);
            BRENQ_OPEN_BENCH bench(settings);
            BrenqModelSetWord(bench.Device, 0x29, c.map);
            BrenqModelSetWord(bench.Device, c.pointer, unset);
            // Of the two words whose sum is a place. The second may be left.
            if (unset != 0 && c.pointer > 0x100 && c.pointer < 0x200) {
                BrenqModelSetWord(bench.Device, c.pointer + 1, unset);
            }
            const WORDS before = BrenqModelShadowRam(bench.Device);
            EXPECT_EQ(VekWriteMacAddressByIndex(bench.Handle, c.kind, kNew.data(), 0),
                      VEK_NOT_SUPPORTED_IN_MODE);
            EXPECT_TRUE(BrenqModelShadowRam(bench.Device) == before);
        }
    }
}

TEST(BrenqMacAddresses, AFunctionReachesItsOwn) {
    BRENQ_BENCH bench;
    ASSERT_EQ(OpenFunction(MachineDevice("0:3:0.1"), kBrenqToolsFlags, &bench.Handle), VEK_SUCCESS);
    constexpr uint8_t kOwnIndex[] = {1, 1, 0, 1, 1, 0};
    BRENQ_MAC_ADDRESS read = {};
    for (uint32_t kind = 0; kind < 6; ++kind) {
        EXPECT_EQ(VekReadMacAddressFromNvm(bench.Handle, kind, read.data()), VEK_SUCCESS);
        EXPECT_EQ(read, FactoryAddress(kind, kOwnIndex[kind])) << kind;
    }
    for (uint32_t kind = 0; kind < 6; ++kind) {
        EXPECT_EQ(VekWriteMacAddressToEeprom(bench.Handle, kind, kNew.data()), VEK_SUCCESS);
        EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, kind, read.data(), kOwnIndex[kind]),
                  VEK_SUCCESS);
        EXPECT_EQ(read, kNew) << kind;
    }
    EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, 4, read.data(), 0), VEK_SUCCESS);
    EXPECT_EQ(read, FactoryAddress(4, 0));
    uint32_t ports = 0;
    EXPECT_EQ(_VekBrenqGetPortMacAddressCount(bench.Handle, &ports), VEK_SUCCESS);
    EXPECT_EQ(ports, 4u);
}

TEST(BrenqMacAddresses, OnAFlatNvmTheFirmwareServesPortAndSerialAddress) {
    for (const auto& [kind, field] : {std::pair{3u, 0x3C}, {5u, 0x3D}}) {
        BRENQ_OPEN_BENCH bench("nvm=flat");
        ASSERT_EQ(VekWriteMacAddressByIndex(bench.Handle, kind, kNew.data(), 0), VEK_SUCCESS);
        const WORDS words = BrenqModelShadowRam(bench.Device);
        EXPECT_EQ(FieldValue(words, field), 0x2110);
        EXPECT_EQ(FieldValue(words, field + 0x10), 0x4332);
        EXPECT_EQ(FieldValue(words, field + 0x20), 0x6554);
        BRENQ_MAC_ADDRESS read = {};
        const uint32_t other = kind == 3 ? 5 : 3;
        EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, other, read.data(), 0), VEK_SUCCESS);
        EXPECT_EQ(read, FactoryAddress(other, 0));
        EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, kind, read.data(), 0), VEK_SUCCESS);
        EXPECT_EQ(read, kNew);

        BrenqModelAnswer(bench.Device, 0x0704, BRENQ_MODEL_BROKEN, 1);
        EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, kind, read.data(), 0),
                  VEK_ADMINQ_COMMAND_FAILED);
        EXPECT_EQ(read, kNew);
        EXPECT_TRUE(IsBrenqToolsQueueFree(bench.Device));
    }
}

TEST(BrenqImmediateFields, OnlyTheValueOfAFieldThatExistsChanges) {
    struct {
        const char* what;
        uint16_t structure, pointer, field;
        VEK_STATUS status;
        uint32_t changed_word = 0;
    } const cases[] = {
        {"third pair", 0x4000, 0x800, 3, VEK_SUCCESS, 0x806},
        {"pointer in sectors", 0x4000, 0x8001, 1, VEK_SUCCESS, 0x802},
        {"not flat", 0x3FFF, 0x800, 3, VEK_SUCCESS},
        {"a value is no ID", 0x4000, 0x800, 9, VEK_NOT_SUPPORTED_IN_MODE},
        {"half a pair", 0x4000, 0x800, 4, VEK_NOT_SUPPORTED_IN_MODE},
        {"no module", 0x4000, 0x7FFF, 1, VEK_NOT_SUPPORTED_IN_MODE},
        {"beyond the image", 0x4000, 0x8002, 1, VEK_EEPROM_INDEX_BAD},
        {"erased module", 0x4000, 0x7FE, 1, VEK_NOT_SUPPORTED_IN_MODE},
    };
    BRENQ_OPEN_BENCH bench;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        WORDS image(0x800);
        image.insert(image.end(), {7, 1, 9, 2, 3, 3, 9, 4, 9});
        image[0x2B] = c.structure;
        image[0x4E] = c.pointer;
        image[0x7FE] = 0xFFFF;
        WORDS expected = image;
        if (c.changed_word != 0) expected[c.changed_word] = 0xABCD;
        EXPECT_EQ(
            _VekBrenqWriteImmediateField(bench.Handle, c.field, 0xABCD, image.data(), image.size()),
            c.status);
        EXPECT_TRUE(image == expected);
    }
}

TEST(BrenqMacPreservation, AnotherAdaptersImageGetsEveryAddress) {
    struct {
        const char* settings;
        uint32_t end;  // of the sections that the address table names
    } const cases[] = {
        {"", 0x200},
        {"blank=1", 0x200},
        {"nvm=flat", 0x200},
        {"nvm=flat blank=1", 0x200},
        {kSecondGeneration, kFirst40GbSection},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.settings);
        WORDS image = ImageOfAdapterOnBus5(c.settings);
        WORDS expected = image;
        BRENQ_OPEN_BENCH bench(c.settings);
        BrenqModelSetWord(bench.Device, kFields + 2, 0x1234);  // other than in the port's section
        const WORDS own = BrenqModelShadowRam(bench.Device);
        std::copy(&own[0x140], &own[c.end], &expected[0x140]);
        std::copy(&own[0x240], &own[0x320], &expected[0x240]);
        if (own[0x2B] == 0x4000) std::copy(&own[kFields], &own[0x600], &expected[kFields]);
        ASSERT_TRUE(image != expected);
        EXPECT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
                  VEK_SUCCESS);
        EXPECT_TRUE(image == expected);
    }
}

TEST(BrenqMacPreservation, AnAdapterWithoutSomeKindOfAddressKeepsTheOthers) {
    constexpr VEK_STATUS kRefused = VEK_NOT_SUPPORTED_IN_MODE;
    struct {
        const char* what;
        WORDS pointers;
        uint32_t start, end;  // of the addresses
        VEK_STATUS adapter_lacks, image_lacks, both_lack;
    } const cases[] = {
        {"storage", {0x28}, 0x2E1, 0x311, VEK_SUCCESS, kRefused, VEK_SUCCESS},
        {"management", {0x217}, 0x241, 0x271, VEK_SUCCESS, kRefused, VEK_SUCCESS},
        {"serial", {0x107, 0x108}, 0x141, 0x145, VEK_SUCCESS, kRefused, VEK_SUCCESS},
        {"ports", {0x10B, 0x10C, 0x10D, 0x10E}, 0x146, 0x157, kRefused, kRefused, VEK_SUCCESS},
        {"40 Gb/s", {0x12F, 0x130, 0x131, 0x132}, 0x179, 0x182, VEK_SUCCESS, kRefused, VEK_SUCCESS},
        {"LAN", {0x218}, 0x281, 0x2C1, kRefused, kRefused, kRefused},
    };
    const WORDS foreign = ImageOfAdapterOnBus5("");
    uint16_t unset = 0;
    const auto check = [&](const auto& c, bool adapter_lacks, bool image_lacks, VEK_STATUS status) {
        SCOPED_TRACE(testing::Message() << c.what << " " << adapter_lacks << image_lacks << unset);
        BRENQ_OPEN_BENCH bench;
        WORDS image = foreign;
        for (const uint16_t pointer : c.pointers) {
            if (adapter_lacks) BrenqModelSetWord(bench.Device, pointer, unset);
            if (image_lacks) image[pointer] = unset;
        }
        const WORDS before = image;
        WORDS expected = image;
        const WORDS own = BrenqModelShadowRam(bench.Device);
        std::copy(&own[0x140], &own[0x200], &expected[0x140]);
        std::copy(&own[0x240], &own[0x320], &expected[0x240]);
        std::copy(&before[c.start], &before[c.end], &expected[c.start]);
        EXPECT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
                  status);
        EXPECT_TRUE(std::equal(&image[0], &image[0x140], &before[0]));
        EXPECT_EQ(image == expected, status == VEK_SUCCESS);
    };
    for (const auto& c : cases) {
        for (const uint16_t value : {0, 0xFFFF, 0x7FFF}) {
            unset = value;
            check(c, true, false, c.adapter_lacks);
            check(c, false, true, c.image_lacks);
            check(c, true, true, c.both_lack);
        }
    }
}

TEST(BrenqMacPreservation, AnImageKeepsItsOwnAddressWhereTheAdapterHasNone) {
    struct {
        const char* what;
        BRENQ_ADDRESS_PLACE place;
    } const addresses[] = {
        {"serial", {0x141, 0x142, 0x143}},        {"port 1", {0x148, 0x149, 0x151}},
        {"a 40 Gb/s MAC", {0x17B, 0x17C, 0x180}}, {"management", {0x244, 0x245, 0x246}},
        {"LAN", {0x289, 0x28A, 0x28B}},           {"storage", {0x2E1, 0x2E2, 0x2E3}},
    };
    struct {
        const char* what;
        std::array<uint16_t, 3> words;
        bool kept;  // the adapter's
    } const values[] = {
        {"erased", {0xFFFF, 0xFFFF, 0xFFFF}, false},
        {"half erased", {0x5402, 0xFFFF, 0xFFFF}, false},
        {"good, and ending in ones", {0x5402, 0x0300, 0xFFFF}, true},
    };
    const WORDS foreign = ImageOfAdapterOnBus5("");
    for (const auto& address : addresses) {
        for (const auto& value : values) {
            SCOPED_TRACE(testing::Message() << address.what << " " << value.what);
            BRENQ_OPEN_BENCH bench;
            for (uint32_t i = 0; i < 3; ++i) {
                BrenqModelSetWord(bench.Device, address.place[i], value.words[i]);
            }
            WORDS image = foreign;
            ASSERT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
                      VEK_SUCCESS);
            for (uint32_t i = 0; i < 3; ++i) {
                const uint32_t word = address.place[i];
                EXPECT_EQ(image[word], value.kept ? value.words[i] : foreign[word]) << i;
            }
        }
    }
}

TEST(BrenqMacPreservation, AFlatImageGetsThemInItsFieldsToo) {
    WORDS image = ImageOfAdapterOnBus5("nvm=flat");
    BRENQ_OPEN_BENCH bench;
    BrenqModelSetWord(bench.Device, kFirst40GbSection + 2, 0x7702);
    ASSERT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
              VEK_SUCCESS);
    const std::pair<uint16_t, uint16_t> fields[] = {
        {0x5C, 0x0003},   {0x4D, 0x0300},   {0x5D, 0x0004},   {0xC83F, 0x0300}, {0xD83E, 0x7702},
        {0xD83F, 0x0300}, {0xCA3E, 0x0005}, {0xDA3E, 0x0105}, {0x743F, 0x0300}, {0x763E, 0x0305},
    };
    for (const auto& [id, value] : fields) EXPECT_EQ(FieldValue(image, id), value) << id;
}

TEST(BrenqMacPreservation, AFlatNvmMayHaveTheSerialAddressInItsFieldsAlone) {
    struct {
        const char* settings;
        bool adapter_has_section, image_has_fields;
        VEK_STATUS status;
    } const cases[] = {
        {"", true, true, VEK_SUCCESS},
        {"", true, false, VEK_NOT_SUPPORTED_IN_MODE},
        {"nvm=flat", true, true, VEK_SUCCESS},
        {"nvm=flat", false, true, VEK_SUCCESS},
        {"nvm=flat blank=1", true, true, VEK_SUCCESS},
        {"nvm=flat blank=1", false, true, VEK_SUCCESS},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        WORDS image = ImageOfAdapterOnBus5("nvm=flat");
        image[0x107] = image[0x108] = 0xFFFF;
        if (!c.image_has_fields) image[0x4E] = 0xFFFF;
        BRENQ_OPEN_BENCH bench(c.settings);
        if (!c.adapter_has_section) BrenqModelSetWord(bench.Device, 0x107, 0xFFFF);
        EXPECT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
                  c.status);
        EXPECT_EQ(FieldValue(image, 0x4D), c.status == VEK_SUCCESS ? 0x0300 : 0x0500);
    }
}

TEST(BrenqMacPreservation, TheFieldsGetTheFirstTwoEntriesOfALongerSection) {
    WORDS image = ImageOfAdapterOnBus5("nvm=flat");
    BRENQ_OPEN_BENCH bench;
    image[kFirst40GbSection - 1] = 3 << 5;
    BrenqModelSetWord(bench.Device, kFirst40GbSection - 1, 3 << 5);
    BrenqModelSetWord(bench.Device, kFirst40GbSection + 2, 0x7702);
    ASSERT_EQ(_VekBrenqPreserve40GbMacAddresses(bench.Handle, image.data(), image.size()),
              VEK_SUCCESS);
    const std::pair<uint16_t, uint16_t> fields[] = {
        {0xC83E, 0x5402}, {0xC83F, 0x0300}, {0xD83E, 0x7702}, {0xD83F, 0x0300}};
    for (const auto& [id, value] : fields) EXPECT_EQ(FieldValue(image, id), value) << id;
}

TEST(BrenqMacPreservation, WhatTheFirmwareServesOutlivesAnotherAdaptersImage) {
    WORDS image = ImageOfAdapterOnBus5("nvm=flat");
    BRENQ_OPEN_BENCH bench("nvm=flat");
    const WORDS before = BrenqModelShadowRam(bench.Device);
    ASSERT_EQ(VekWriteEepromImage(bench.Handle, image.data(), image.size(), 0, before.data()),
              VEK_SUCCESS);
    BRENQ_MAC_ADDRESS read = {};
    EXPECT_EQ(VekReadMacAddressByIndex(bench.Handle, BRENQ_ADDRESS_PORT, read.data(), 0),
              VEK_SUCCESS);
    EXPECT_EQ(read, FactoryAddress(BRENQ_ADDRESS_PORT, 0));
    const WORDS after = BrenqModelShadowRam(bench.Device);
    for (const uint16_t id : {0x3C, 0x4C, 0x5C, 0x3D, 0x4D, 0x5D}) {
        EXPECT_EQ(FieldValue(after, id), FieldValue(before, id)) << id;
    }
}

TEST(BrenqMacPreservation, APortsAddressFollowsItsFirstFunction) {
    struct {
        const char* what;
        uint32_t image_ports[4];  // of functions 0 to 3
        uint16_t end_of_port_1;   // 0x0200 makes its address that of function 2
        WORDS ends;               // of the image's ports
    } const cases[] = {
        {"swapped", {1, 0, 2, 3}, 0x0103, {0x0103, 0x0003, 0x0203, 0x0303}},
        {"two on one port", {2, 2, 0, 3}, 0x0103, {0x0203, 0x0103, 0x0003, 0x0303}},
        {"on no port", {0x1'0000, 0, 4, 1}, 0x0103, {0x0103, 0x0303, 0x0003, 0x0203}},
        {"another function's address", {0, 1, 2, 3}, 0x0200, {0x0003, 0x0100, 0x0203, 0x0303}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        BRENQ_OPEN_BENCH bench;
        WORDS image = BrenqModelShadowRam(bench.Device);
        ASSERT_EQ(image[kLanAddresses + 4 * 2 + 2], 0x0200);
        BrenqModelSetWord(bench.Device, kPortEnds + 2, c.end_of_port_1);
        std::memcpy(&image[kFunctionPorts], c.image_ports, sizeof c.image_ports);
        std::fill_n(&image[kPortBeginnings], 8, 0);
        ASSERT_EQ(_VekBrenqWriteMacAddressToImage(bench.Handle, image.data(), image.size()),
                  VEK_SUCCESS);
        for (uint32_t port = 0; port < 4; ++port) {
            EXPECT_EQ(image[kPortBeginnings + 2 * port], 0x5402);
            EXPECT_EQ(image[kPortEnds + 2 * port], c.ends[port]) << port;
        }
    }
}

TEST(BrenqMacPreservation, The40GbAddressesAreCopiedAsFarAsBothHaveThem) {
    const WORDS foreign = ImageOfAdapterOnBus5("");
    BRENQ_OPEN_BENCH bench;
    const WORDS own = BrenqModelShadowRam(bench.Device);
    for (const auto copy :
         {_VekBrenqPreserve40GbMacField, _VekBrenqBlankFlashCopyMacAddressField}) {
        WORDS image = foreign;
        image[kFirst40GbSection - 1] = 1 << 5;
        EXPECT_EQ(copy(bench.Handle, image.data(), kFirst40GbSection + 1, 47),
                  VEK_EEPROM_INDEX_BAD);
        WORDS expected = image;
        std::copy_n(&own[kFirst40GbSection], 2, &expected[kFirst40GbSection]);
        expected[kFirst40GbEnds] = own[kFirst40GbEnds];
        EXPECT_EQ(copy(bench.Handle, image.data(), image.size(), 47), VEK_SUCCESS);
        EXPECT_TRUE(image == expected);

        image[0x100 + 47] = image[0x100 + 48] = 0;
        EXPECT_EQ(copy(bench.Handle, image.data(), image.size(), 47), VEK_NOT_SUPPORTED_IN_MODE);
    }
    WORDS old_map = foreign;
    old_map[0x29] = 0x2047;
    EXPECT_EQ(_VekBrenqPreserve40GbMacAddresses(bench.Handle, old_map.data(), old_map.size()),
              VEK_SUCCESS);
    EXPECT_EQ(old_map[kFirst40GbSection + 1], 0x0500);
}

}  // namespace
