/*
 * Runs ZmuParseAnvm on a simulated adapter whose NVM holds a small layout with a few words
 * changed. ADAPTER starts the computer, and Parse writes the layout, then the changes, parses, and
 * returns the status along with the names found. One test goes through single faults and variants,
 * one moves the metadata to the end of the flash to reach its bounds, and one damages words at
 * random.
 */
#include "metadata.h"

#include <gtest/gtest.h>

#include <random>

#include "machine/models/brenq/brenq_model.h"
#include "program.h"
#include "testing/computer_fixture.h"

namespace {

// A small layout of our own, so that every word that the walk reads has a known place.
constexpr uint32_t kFeatures = 0x6000;
// Must be a multiple of 2048, because word 0x4D holds it as a sector: 0x6800 / 2048 = 13, stored
// as 0x800D.
constexpr uint32_t kBase = 0x6800;
constexpr uint32_t kRecords = kBase + 0x10;
// The second record, behind the count and one record of six words, so the search has to step over
// a foreign one.
constexpr uint32_t kRecord = kRecords + 7;
constexpr uint32_t kOptions = kBase + 0x30;
constexpr uint32_t kNames = kBase + 0x40;

using WORDS = std::vector<std::pair<uint32_t, uint16_t>>;

// The first feature entry has 0xFFF1 as its value. A search that went word by word instead of by
// pairs would stop there and take the next word, 0xFFF1, for the code.
const WORDS kLayout = {
    {0x2B, 0x3000},
    {0x49, kFeatures},
    {0x4D, 0x8000 + kBase / 2048},
    {0x4E, 0x7000},
    {kFeatures, 2},
    {kFeatures + 1, 0x0001},
    {kFeatures + 2, 0xFFF1},
    {kFeatures + 3, 0xFFF1},
    {kFeatures + 4, 0x0103},
    {kBase + 1, 0x10},
    {kBase + 2, 0x20},
    {kBase + 4, 0x50},
    {kBase + 0x20, 0},
    {kRecords, 2},
    {kRecords + 1, 0x0001},
    {kRecord, 0xFFF1},
    {kRecord + 3, 2},
    {kRecord + 5, 0x30},
    {kOptions, 0x0501},
    {kOptions + 1, 0x40},
    {kOptions + 3, 0x0103},
    {kOptions + 4, 0x44},
    {kNames, 2},
    {kNames + 1, '2' | 'x' << 8},
    {kNames + 2, '4' | '0' << 8},
    {kNames + 4, 2},
    {kNames + 5, 'o' | 'd' << 8},
    {kNames + 6, 'd' | 0xFF << 8},
};

struct ADAPTER {
    // Must stay the first member: the next one looks up a device of this computer.
    COMPUTER Computer{"adapter 0:3:0.0 brenq flash=1\n"};
    MACHINE_DEVICE* Device = MachineDevice("0:3:0.0");
    TULM_ADAPTER_LIST* List = nullptr;

    ADAPTER() {
        EXPECT_EQ(TulmGenerateAdapterList(TULM_FILTER_SUPPORTED_DEVICES, false, &List),
                  VEK_SUCCESS);
        EXPECT_EQ(TulmInitializeAdapter(ZMU_SHARED_USE, &List->Adapter), VEK_SUCCESS);
    }

    ~ADAPTER() {
        TulmFreeAdapterList(&List);
        EXPECT_EQ(MachineAllocations(), 0u);
    }

    // *found: the current mode's name, then every option's.
    ZMU_STATUS Parse(const WORDS& changes, std::string* found) {
        // The layout goes in again before each parse, so one case's changes do not reach the next;
        // changes come second to win over it.
        for (const WORDS& words : {kLayout, changes}) {
            for (const auto& [word, value] : words) BrenqModelSetWord(Device, word, value);
        }
        ZMU_ADAPTER_STRUCTURE record = {};
        const ZMU_STATUS status = ZmuParseAnvm(&List->Adapter, &record);
        *found = ZmuGetCurrentLinkModeString(&record);
        for (uint32_t i = 0; i < record.OptionCount; ++i)
            *found += std::string("|") + record.Options[i].Name;
        ZmuFreeAdapterStructure(&record);
        return status;
    }
};

TEST(Metadata, GivesTheModesOrSaysWhatIsWrong) {
    // 1 MiB / 4096 gives 256 sectors, numbered 0 to 255. 0x80FF therefore points to the last one
    // and 0x8100 just behind the flash.
    constexpr uint16_t kSectorBehindTheFlash = 0x8000 + (1 << 20) / 4096;
    // Offsets of 0x7FFF - kBase add up to 0x7FFF, which is refused as a marker although the flash
    // reaches that far.
    const struct {
        const char* what;
        WORDS changes;
        ZMU_STATUS status;
        const char* found = nullptr;
    } cases[] = {
        {"as it is", {}, ZMU_SUCCESS, "odd|2x40|odd"},
        {"the last version", {{0x2B, 0x30FF}}, ZMU_SUCCESS},
        {"an empty name", {{kNames, 0}}, ZMU_SUCCESS, "odd||odd"},
        {"no options", {{kRecord + 3, 0}}, ZMU_SUCCESS, "Invalid"},
        {"an alternate code", {{kFeatures + 4, 0xF401}}, ZMU_SUCCESS, "2x40|2x40|odd"},
        {"an alternate option", {{kOptions + 3, 0x6403}}, ZMU_SUCCESS, "odd|2x40|odd"},
        {"an unknown code", {{kFeatures + 4, 0x0999}}, ZMU_SUCCESS, "Invalid|2x40|odd"},
        {"an old version", {{0x2B, 0x2FFF}}, ZMU_STRUCTURE_TOO_OLD},
        {"a version too low", {{0x2B, 0x0FFF}}, ZMU_INVALID_IMAGE},
        {"a version too high", {{0x2B, 0x3100}}, ZMU_INVALID_IMAGE},
        {"a null pointer", {{0x49, 0}}, ZMU_INVALID_IMAGE},
        {"an absent pointer", {{0x4D, 0x7FFF}}, ZMU_INVALID_IMAGE},
        {"an erased pointer", {{0x4E, 0xFFFF}}, ZMU_INVALID_IMAGE},
        {"a pointer to the last sector", {{0x4E, kSectorBehindTheFlash - 1}}, ZMU_SUCCESS},
        {"a pointer behind the flash", {{0x4E, kSectorBehindTheFlash}}, ZMU_INVALID_IMAGE},
        {"records at an absent place", {{kBase + 1, 0x7FFF - kBase}}, ZMU_INVALID_IMAGE},
        {"a second section there", {{kBase + 2, 0x7FFF - kBase}}, ZMU_INVALID_IMAGE},
        {"options there", {{kRecord + 5, 0x7FFF - kBase}}, ZMU_INVALID_IMAGE},
        {"a name there", {{kOptions + 4, 0x7FFF - kBase}}, ZMU_INVALID_IMAGE, "Invalid|2x40"},
        {"no record of link modes", {{kRecords, 1}}, ZMU_INVALID_IMAGE},
        {"no feature entry", {{kFeatures, 1}}, ZMU_CANNOT_ACCESS_DEVICE},
    };
    ADAPTER adapter;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string found;
        EXPECT_EQ(adapter.Parse(c.changes, &found), c.status);
        if (c.found != nullptr) {
            EXPECT_EQ(found, c.found);
        }
    }
}

TEST(Metadata, ANameMustEndInsideTheFlashAndAllTogetherMustFitIntoIt) {
    ADAPTER adapter;
    const std::span<uint8_t> flash = BrenqModelFlash(adapter.Device);
    const uint32_t base = flash.size() / 2 - 2048;
    const auto put = [&](uint32_t word, uint16_t value) {
        memcpy(&flash[2 * (base + word)], &value, 2);
    };
    const WORDS in_last_sector = {{0x4D, 0x8000 + base / 2048}};
    std::fill(flash.end() - 4096, flash.end(), 0);
    for (const auto& [word, value] : kLayout) {
        // Offsets count from the base, so the metadata can move as a block; outside it, just the
        // pointer at 0x4D changes.
        if (word >= kBase) put(word - kBase, value);
    }
    std::string found;
    // The length word is at 0x44, so the last text word is 0x44 + 2047 - 0x44 = 2047, the sector's
    // last. One more word leaves the flash.
    put(kNames + 4 - kBase, 2047 - 0x44);
    EXPECT_EQ(adapter.Parse(in_last_sector, &found), ZMU_SUCCESS);
    put(kNames + 4 - kBase, 2048 - 0x44);
    EXPECT_EQ(adapter.Parse(in_last_sector, &found), ZMU_INVALID_IMAGE);

    // 600 options that share one name of 2,000 bytes.
    put(kRecord + 3 - kBase, 600);
    put(kRecord + 5 - kBase, 0x80);
    put(kNames - kBase, 1000);
    for (uint32_t option = 0; option < 600; ++option) put(0x80 + 3 * option + 1, 0x40);
    // 524 names make 1,048,000 bytes and still fit into 1,048,576; the 525th makes 1,050,000 and
    // ends the parse.
    EXPECT_EQ(adapter.Parse(in_last_sector, &found), ZMU_INVALID_IMAGE);
}

TEST(Metadata, RandomDamageEndsInAStatedStatus) {
    ADAPTER adapter;
    std::mt19937 random(1);
    uint32_t seen[ZMU_STRUCTURE_TOO_OLD + 1] = {};
    for (int round = 0; round < 150; ++round) {
        WORDS changes(1 + random() % 3);
        for (auto& [word, value] : changes) {
            word = kLayout[random() % kLayout.size()].first;
            // The shift by 0 to 15 bits often brings up small values, which plain 16-bit random
            // numbers seldom are.
            value = static_cast<uint16_t>(random()) >> random() % 16;
        }
        std::string found;
        const ZMU_STATUS status = adapter.Parse(changes, &found);
        // Must stop the test before an unexpected status is used as an index.
        ASSERT_TRUE(status <= ZMU_INVALID_IMAGE || status == ZMU_STRUCTURE_TOO_OLD) << round;
        ++seen[status];
    }
    // Damage that led to one outcome alone would prove little, so these three must all occur.
    EXPECT_TRUE(seen[ZMU_SUCCESS] && seen[ZMU_CANNOT_ACCESS_DEVICE] && seen[ZMU_INVALID_IMAGE]);
}

}  // namespace
