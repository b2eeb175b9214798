/*
 * Builds the content of a new adapter's flash in memory. WriteFactoryImage erases the buffer,
 * writes the sections of the first bank with their pointers, then the module areas behind the two
 * banks, and last the checksum. The helpers share the buffer through an IMAGE, and some write over
 * what others wrote, so their order matters: registers go before the port addresses that lie among
 * them, and areas before the near metadata's pointer. Places in the bank count in 16-bit words,
 * but areas and BYTES fields count in bytes.
 */
#include "machine/models/brenq/factory_image.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <string_view>

#include "machine/models/brenq/flash.h"
#include "machine/models/brenq/nvm_layout.h"

namespace brenq_model {
namespace {

// The sections of the shadow RAM, by their first word.
constexpr uint16_t ADDRESS_TABLE = 0x0100;
// WriteAddressTable packs its sections from here on. They have to end below FUNCTION_TABLE, which
// is written after them.
constexpr uint16_t ADDRESS_SECTIONS = 0x0140;  // those that the address table names
constexpr uint16_t FUNCTION_TABLE = 0x0200;
constexpr uint16_t FUNCTION_ALLOCATIONS = 0x0220;
constexpr uint16_t MANAGEMENT_ADDRESSES = 0x0240;
constexpr uint16_t LAN_ADDRESSES = 0x0280;
constexpr uint16_t STORAGE_ADDRESSES = 0x02E0;
constexpr uint16_t GLOBAL_LOAD = 0x0320;
constexpr uint16_t PART_NUMBER = 0x03A0;
constexpr uint16_t BOOT_BLOCK = 0x0400;
constexpr uint16_t SETTING_BLOCKS = 0x04A0;
constexpr uint16_t FEATURES = 0x0500;
constexpr uint16_t IMMEDIATE_FIELDS = 0x0540;
constexpr uint16_t NEAR_METADATA = 0x0600;
constexpr uint16_t CORE_LOAD = 0x0780;
constexpr uint16_t PRODUCT_DATA = 0x0800;
constexpr uint16_t AUTOLOAD = 0x0C00;
constexpr uint16_t FILLING = 0x1000;  // to the end: words that differ, so that a wrong one shows

// Each per-function list has this many entries, however many functions the adapter shows.
constexpr uint32_t FUNCTIONS = 16;
constexpr uint16_t LINK_MODE_FEATURE = 0xFFF1;

struct LINK_MODE {
    uint16_t Code;
    std::string_view Name;
};
// WriteFeatures selects the first entry. WriteMetadata has room for five: three words each from
// 0x20 on, while the names begin at 0x30.
constexpr LINK_MODE kLinkModes[] = {
    {0x0501, "2x40 GbE"},  // the current one
    {0x0103, "4x10 GbE"},
    {0x0201, "1x40 GbE"},
};

enum class AREA_KIND {
    PLAIN,
    SIGNED,    // with its signature at the end
    FIRMWARE,  // with its signature at the start
    METADATA,  // a copy that only nvm=far-metadata points to
    SPARE,     // erased; the word behind its pointer holds its size in sectors
};

// PointerWord is the word of the first bank that receives the area's start. Size is in bytes and
// has to be a whole number of sectors, because pointers and spare sizes are divided by
// SECTOR_BYTES.
struct AREA {
    uint8_t PointerWord;
    uint32_t Size;
    AREA_KIND Kind;
};

// They follow the banks in this order.
constexpr AREA kFirstGenerationAreas[] = {
    {0x4D, 0x2'0000, AREA_KIND::METADATA},   // module 12
    {0x03, 0x2000, AREA_KIND::SIGNED},       // 1
    {0x04, 0x2000, AREA_KIND::SIGNED},       // 2
    {0x09, 0x2000, AREA_KIND::PLAIN},        // 3
    {0x0E, 0x2000, AREA_KIND::PLAIN},        // 5
    {0x0F, 0x2000, AREA_KIND::PLAIN},        // 6
    {0x3D, 0x2000, AREA_KIND::PLAIN},        // 11
    {0x46, 0x2000, AREA_KIND::SPARE},        // 25
    {0x42, 0x2000, AREA_KIND::SPARE},        // 27
    {0x4F, 0x2'0000, AREA_KIND::PLAIN},      // 9
    {0x44, 0x2'0000, AREA_KIND::SPARE},      // 26
    {0x0B, 0x12'2000, AREA_KIND::FIRMWARE},  // 15
    {0x05, 0x12'2000, AREA_KIND::SIGNED},    // 7
    {0x40, 0x12'2000, AREA_KIND::SPARE},     // 24
};
// Behind the banks these take 0x52'E000 bytes, those of the first generation 0x3D'6000. A new row
// moves all areas after it.
constexpr AREA kSecondGenerationAreas[] = {
    {0x4D, 0x2'0000, AREA_KIND::METADATA},   // module 12
    {0x09, 0x2000, AREA_KIND::PLAIN},        // 3
    {0x0E, 0x2000, AREA_KIND::PLAIN},        // 5
    {0x0F, 0x2000, AREA_KIND::PLAIN},        // 6
    {0x53, 0x2000, AREA_KIND::PLAIN},        // 10
    {0x3D, 0x2000, AREA_KIND::PLAIN},        // 11
    {0x46, 0x2000, AREA_KIND::SPARE},        // 25
    {0x42, 0x2000, AREA_KIND::SPARE},        // 27
    {0x44, 0x2'0000, AREA_KIND::SPARE},      // 26
    {0x0B, 0x13'8000, AREA_KIND::FIRMWARE},  // 15
    {0x05, 0x13'8000, AREA_KIND::SIGNED},    // 7
    {0x0C, 0x13'8000, AREA_KIND::SIGNED},    // 8
    {0x40, 0x13'8000, AREA_KIND::SPARE},     // 24
};
constexpr AREA kFlatAreas[] = {
    {0x44, 0xA'F000, AREA_KIND::SIGNED},   // module 7
    {0x42, 0x20'0000, AREA_KIND::SIGNED},  // 13
};

// In bytes this is 0x800, so the firmware's version at 0x3C8 lies within the filled part.
constexpr uint32_t MODULE_CODE_WORDS = 0x400;  // the rest of a module is left erased
constexpr uint32_t SIGNATURE_BYTES = 0x294;
constexpr BYTES SIGNED_SIZE = {0x18, 4};
constexpr BYTES SECURITY_REVISION = {0x28, 4};
constexpr BYTES MODULE_ID = {0x3C, 4};
constexpr BYTES SIGNED_FOR_DEVICE = {0x284, 2};
constexpr BYTES FIRMWARE_MAJOR = {0x3C8, 2};
constexpr BYTES FIRMWARE_MINOR = {0x3CA, 2};

// The value takes the low three bits of an address's fifth byte, below the device number, so no
// kind may exceed 7.
enum ADDRESS_KIND : uint8_t { LAN, STORAGE, MANAGEMENT, PORT, SERIAL, FAST_MAC };
using ADDRESS = std::array<uint16_t, ADDRESS_WORDS>;

struct IMAGE {
    const MACHINE_DEVICE* Device;
    uint8_t* Bytes;
    size_t Size;

    // Each value is cut to 16 bits. WriteLoadedRegisters relies on this when it passes a whole
    // header for its low half.
    void Set(uint32_t word, std::initializer_list<uint32_t> values) const {
        for (const uint32_t value : values) PutWord(Bytes, word++, static_cast<uint16_t>(value));
    }

    // With words that depend on their place.
    void Fill(uint32_t first, uint32_t count) const {
        for (uint32_t word = first; word < first + count; word++) {
            // The factor is odd, so words near each other differ. The shifted part also tells
            // apart words 0x1'0000 places from each other, which the product alone would make
            // equal. Word 1 becomes 0x9E37, word 2 becomes 0x3C6E.
            PutWord(Bytes, word, static_cast<uint16_t>(word * 0x9E37 + (word >> 11)));
        }
    }

    // 02:54:segment:bus, then the device and the kind, then the index.
    ADDRESS Address(ADDRESS_KIND kind, uint32_t index) const {
        const MACHINE_PLACE& place = Device->Place;
        // The low byte of a word is the earlier one of the address. Port 2 of device 0 on bus
        // 0x3B, segment 0, has the words 0x5402, 0x3B00 and 0x0203, which is 02:54:00:3B:03:02.
        // The 02 in front marks the address as locally administered.
        return {0x5402, static_cast<uint16_t>(place.Segment | place.Bus << 8),
                static_cast<uint16_t>(place.Device << 3 | kind | index << 8)};
    }
};

std::string_view KindOf(const MACHINE_DEVICE* device) {
    return MachineTextSetting(device, "nvm", "");
}

// A length word, then `stride` words for each function.
void WriteAddressList(const IMAGE& image, uint32_t start, ADDRESS_KIND kind, uint32_t stride) {
    // The length leaves itself out: 48 for a stride of 3, 64 for a stride of 4. With 4, the last
    // word of each entry stays erased.
    image.Set(start, {FUNCTIONS * stride});
    for (uint32_t i = 0; i < FUNCTIONS; i++) {
        const ADDRESS address = image.Address(kind, i);
        image.Set(start + 1 + stride * i, {address[0], address[1], address[2]});
    }
}

// Splits each address: its first two words go to one list, the third and a zero to the other, so
// that both have entries of two words.
void WritePortAddresses(const IMAGE& image, uint32_t beginnings, uint32_t ends) {
    for (uint32_t port = 0; port < PORT_COUNT; port++) {
        const ADDRESS address = image.Address(PORT, port);
        image.Set(beginnings + 2 * port, {address[0], address[1]});
        image.Set(ends + 2 * port, {address[2], 0});
    }
}

// The 40 Gb/s MACs have four sections: beginnings and ends of one address each, then of another.
std::array<uint32_t, 2> FastMacWords(const IMAGE& image, uint32_t section, uint32_t mac) {
    // Sections 0 and 1 use the indexes 0 and 1, sections 2 and 3 the indexes 2 and 3. A beginning
    // and its end therefore come from the same address.
    const ADDRESS address = image.Address(FAST_MAC, section / 2 * 2 + mac);
    if (section % 2 == 0) return {address[0], address[1]};
    return {address[2], 0};
}

void WriteAddressTable(const IMAGE& image) {
    image.Set(ADDRESS_TABLE_POINTER, {ADDRESS_TABLE});
    uint32_t next = ADDRESS_SECTIONS;
    // A section has entries of two words, and their number in bits 15:5 of the word before it.
    const auto add_section = [&](uint32_t table_entry, uint32_t entries) {
        // The first section has its header at 0x0140 and its entries from 0x0141. Two entries make
        // the header 0x40, and the next header follows at 0x0145.
        const uint32_t start = next + 1;
        image.Set(next, {entries << 5});
        // A reader adds the two words to find the first entry, as StoredPortAddress does. The sum
        // is already past the header.
        image.Set(ADDRESS_TABLE + table_entry, {ADDRESS_SECTIONS, start - ADDRESS_SECTIONS});
        next = start + 2 * entries;
        return start;
    };

    const ADDRESS serial = image.Address(SERIAL, 0);
    image.Set(add_section(SERIAL_ADDRESS_ENTRY, 2), {serial[0], serial[1], serial[2], 0});
    const uint32_t beginnings = add_section(PORT_ADDRESS_ENTRY, PORT_COUNT);
    WritePortAddresses(image, beginnings, add_section(PORT_ADDRESS_END_ENTRY, PORT_COUNT));
    const uint32_t ports = add_section(FUNCTION_PORT_ENTRY, FUNCTIONS);
    // Functions take the ports in turn, so function PORT_COUNT is on port 0 again.
    for (uint32_t i = 0; i < FUNCTIONS; i++) image.Set(ports + 2 * i, {i % PORT_COUNT, 0});
    for (uint32_t section = 0; section < 4; section++) {
        const uint32_t start = add_section(FAST_MAC_ADDRESS_ENTRY + 2 * section, 2);
        for (uint32_t mac = 0; mac < 2; mac++) {
            const auto words = FastMacWords(image, section, mac);
            image.Set(start + 2 * mac, {words[0], words[1]});
        }
    }
}

void WriteFunctionTable(const IMAGE& image) {
    const auto link = [&](uint32_t place, uint32_t section) {
        // A link counts from its own word, not from the table's start, so moving either end
        // changes the value. StoredLanAddress adds it to the link's place.
        image.Set(FUNCTION_TABLE + place, {section - (FUNCTION_TABLE + place)});
    };
    image.Set(FUNCTION_TABLE_POINTER, {FUNCTION_TABLE});
    // Fills just the words in front of the first link, and leaves the links themselves to the
    // calls below.
    image.Fill(FUNCTION_TABLE, FUNCTION_ALLOCATION_LINK);
    link(FUNCTION_ALLOCATION_LINK, FUNCTION_ALLOCATIONS);
    link(MANAGEMENT_ADDRESS_LINK, MANAGEMENT_ADDRESSES);
    link(LAN_ADDRESS_LINK, LAN_ADDRESSES);
    image.Set(FUNCTION_ALLOCATIONS, {FUNCTIONS});
    image.Fill(FUNCTION_ALLOCATIONS + 1, FUNCTIONS);
    WriteAddressList(image, MANAGEMENT_ADDRESSES, MANAGEMENT, 3);
    // The stride has to agree with the factor 4 in StoredLanAddress.
    WriteAddressList(image, LAN_ADDRESSES, LAN, 4);
}

// Has to run after WriteLoadedRegisters, whose filling would wipe out the port addresses. The
// block's data begin at GLOBAL_LOAD + 0x43: one length word, 63 words of the first record and
// three in front of the second one's data.
void WriteAddresses(const IMAGE& image) {
    WriteAddressTable(image);
    WriteFunctionTable(image);
    image.Set(STORAGE_ADDRESS_POINTER, {STORAGE_ADDRESSES});
    WriteAddressList(image, STORAGE_ADDRESSES, STORAGE, 3);
    // Where the two older maps have the ports' addresses.
    WritePortAddresses(image, GLOBAL_LOAD + 0x43, GLOBAL_LOAD + 0x4E);
    WritePortAddresses(image, GLOBAL_LOAD + 0x58, GLOBAL_LOAD + 0x63);
}

// Thirty registers each. The global one ends in a block, which holds the older maps' addresses.
void WriteLoadedRegisters(const IMAGE& image) {
    uint32_t next = 0;
    const auto add = [&](uint32_t type, uint32_t offset, uint32_t argument, uint32_t words) {
        // A record is its header, low half first, then the argument and the data. The argument is
        // not checked against `words`, so the two have to be changed together.
        const uint32_t header = RECORD_REGISTER.With(LOADED_REGISTERS + offset) | type;
        image.Set(next, {header, header >> 16, argument});
        image.Fill(next + 3, words);
        next += 3 + words;
    };
    next = GLOBAL_LOAD + 1;
    add(RECORD_RUN, 0, RECORD_COUNT.With(30), 60);
    add(RECORD_BLOCK, 0, RECORD_COUNT.With(5), 40);
    // This length counts itself: 1 + 63 + 43 = 107 words. It is known only once the records are in
    // place.
    image.Set(GLOBAL_LOAD, {next - GLOBAL_LOAD});
    image.Set(GLOBAL_LOAD_POINTER, {GLOBAL_LOAD});

    next = CORE_LOAD + 1;
    add(RECORD_INDEXED_BLOCK, 0, RECORD_COUNT.With(1) | RECORD_BLOCK_STRIDE.With(4), 8);
    add(RECORD_ONE, 0x400, 0x1234, 1);
    add(RECORD_BLOCK, 0, RECORD_COUNT.With(1) | RECORD_BLOCK_STRIDE.With(6), 16);
    add(RECORD_RUN, 0x800, RECORD_COUNT.With(29) | RECORD_RUN_STRIDE.With(1), 58);
    image.Set(CORE_LOAD, {next - CORE_LOAD});
    image.Set(CORE_LOAD_POINTER, {CORE_LOAD});
}

// A length word, then pairs of ID and value.
void WriteImmediateFields(const IMAGE& image) {
    constexpr uint32_t kFastMacFields[] = {0xC83E, 0xCA3E, 0x643E, 0x663E};
    uint32_t length = 0;
    const auto add = [&](uint32_t id, uint32_t value) {
        // The length word is skipped here and, unlike that of the loaded registers, not counted in
        // the length.
        image.Set(IMMEDIATE_FIELDS + 1 + length, {id, value});
        length += 2;
    };

    for (uint32_t i = 0; i < ADDRESS_WORDS; i++) {
        add(PORT_ADDRESS_FIELD + ADDRESS_FIELD_STEP * i, image.Address(PORT, 0)[i]);
        add(SERIAL_ADDRESS_FIELD + ADDRESS_FIELD_STEP * i, image.Address(SERIAL, 0)[i]);
    }
    for (uint32_t section = 0; section < 4; section++) {
        for (uint32_t mac = 0; mac < 2; mac++) {
            const auto words = FastMacWords(image, section, mac);
            add(kFastMacFields[section] + 0x1000 * mac, words[0]);
            // Sections with ends have only one word of the address; the zero behind it is padding
            // of the address table and gets no field.
            if (section % 2 == 0) add(kFastMacFields[section] + 0x1000 * mac + 1, words[1]);
        }
    }
    image.Set(IMMEDIATE_FIELDS, {length});
    image.Set(IMMEDIATE_FIELD_POINTER, {IMMEDIATE_FIELDS});
}

void WriteVersions(const IMAGE& image, bool flat) {
    // Only this bank gets the mark. Nothing is written to the second one, which stays erased.
    image.Set(CONTROL_WORD, {BANK_MARK.With(MARK_VALID)});
    image.Set(VERSION_WORD, {0x5002});
    image.Set(MAP_VERSION_WORD, {0x2050});
    image.Set(STRUCTURE_VERSION_WORD, {flat ? 0x4000u : 0x3000u});
    image.Set(TRACKING_WORDS, {0x1A2B, 0x8000});

    // "TR8620-003", the first character of a pair in the high byte.
    image.Set(PART_NUMBER_FLAG, {0xFAFA, PART_NUMBER});
    // The length counts itself and the five words of text.
    image.Set(PART_NUMBER, {6, 0x5452, 0x3836, 0x3230, 0x2D30, 0x3033});
}

// What an update has to carry over, and what the checksum leaves out.
void WriteBlocks(const IMAGE& image) {
    constexpr uint32_t BOOT_BLOCK_WORDS = 0x86;
    constexpr uint32_t OEM_VERSION = 0x83;
    image.Set(BOOT_BLOCK_POINTER, {BOOT_BLOCK});
    image.Fill(BOOT_BLOCK, BOOT_BLOCK_WORDS);
    // This size is in bytes, 0x10C, and has to be written after the filling, which covers its
    // place.
    image.Set(BOOT_BLOCK + 1, {2 * BOOT_BLOCK_WORDS});
    image.Set(BOOT_BLOCK + OEM_VERSION, {0x0104, 0x0207});

    constexpr uint32_t SETTING_WORD = 0x33;
    constexpr uint32_t kSettingBlockPointers[] = {0x30, 0x31, 0x37};
    image.Fill(SETTING_WORD, 1);
    uint32_t start = SETTING_BLOCKS;
    // The blocks start at 0x04A0, 0x04C0 and 0x04E0 with 8, 12 and 16 words behind their length
    // word. The last one ends at 0x04F0, below FEATURES.
    uint32_t length = 8;
    for (const uint32_t pointer_word : kSettingBlockPointers) {
        image.Set(pointer_word, {start});
        image.Set(start, {length});
        image.Fill(start + 1, length);
        start += 0x20;
        length += 4;
    }

    image.Set(PRODUCT_DATA_POINTER, {PRODUCT_DATA});
    // The product data have 0x400 words of room before AUTOLOAD, and the latter as many before
    // FILLING. A larger UNSUMMED_BLOCK_WORDS would make them overlap.
    image.Fill(PRODUCT_DATA, UNSUMMED_BLOCK_WORDS);
    image.Set(AUTOLOAD_POINTER, {AUTOLOAD});
    image.Fill(AUTOLOAD, UNSUMMED_BLOCK_WORDS);
}

// The length in words, then pairs of feature and selection.
void WriteFeatures(const IMAGE& image) {
    image.Set(FEATURE_POINTER, {FEATURES});
    // The 6 counts the words of the three pairs but not itself.
    image.Set(FEATURES, {6, 0x0001, 0x0010, LINK_MODE_FEATURE, kLinkModes[0].Code, 0x0002, 0x0020});
}

// All offsets in the metadata count from `base`.
void WriteMetadata(const IMAGE& image, uint32_t base) {
    constexpr uint32_t RECORDS = 0x08;
    constexpr uint32_t SECOND_SECTION = 0x18;
    constexpr uint32_t OPTIONS = 0x20;
    constexpr uint32_t NAMES = 0x30;
    uint32_t option = OPTIONS;
    uint32_t name = NAMES;
    for (const LINK_MODE& mode : kLinkModes) {
        // Rounded up to whole words: "2x40 GbE" has eight characters and takes four words, so its
        // entry at 0x30 is followed by the next at 0x35.
        const uint32_t words = (mode.Name.size() + 1) / 2;
        image.Set(base + option, {mode.Code, name, 0});
        image.Set(base + name, {words});
        // The bytes go in as they are, so the first character of a pair is in the low byte, the
        // reverse of the part number.
        std::ranges::copy(mode.Name, image.Bytes + 2 * (base + name + 1));
        option += 3;
        name += 1 + words;
    }
    // Written after the loop because the last word is the end of the names, 0x3F for the three
    // modes.
    image.Set(base, {0, RECORDS, SECOND_SECTION, 0, name});
    image.Set(base + RECORDS, {2});
    image.Set(base + RECORDS + 1, {0x0001, 0, 0, 0, 0, OPTIONS});
    // The two records have six words each. This one gives the number of its options and where they
    // start; the one before it has none.
    image.Set(base + RECORDS + 7, {LINK_MODE_FEATURE, 0, 0, std::size(kLinkModes), 0, OPTIONS});
    image.Set(base + SECOND_SECTION, {0});
}

// The key is the filling between the fields.
void WriteSignature(const IMAGE& image, const AREA& area, uint32_t start) {
    // The filling comes first, since the fields lie within it. `start` is in bytes and has to be
    // even.
    image.Fill(start / 2, SIGNATURE_BYTES / 2);
    uint8_t* signature = image.Bytes + start;
    Put(signature, SIGNED_SIZE, area.Size);
    Put(signature, SECURITY_REVISION, 2);
    // The module's ID is the number of its pointer word, not the module number beside the area
    // tables.
    Put(signature, MODULE_ID, area.PointerWord);
    Put(signature, SIGNED_FOR_DEVICE, image.Device->Identity.DeviceId);
}

void WriteArea(const IMAGE& image, const AREA& area, uint32_t start) {
    // These are the default switches, not the controller's, so the version in the image stays the
    // same when a test changes what GetVersion reports.
    const BRENQ_MODEL_SWITCHES firmware;
    image.Set(area.PointerWord, {POINTER_COUNTS_SECTORS | start / SECTOR_BYTES});
    switch (area.Kind) {
        case AREA_KIND::PLAIN:
            return image.Fill(start / 2, MODULE_CODE_WORDS);
        case AREA_KIND::SIGNED:
            image.Fill(start / 2, MODULE_CODE_WORDS);
            // In an area of 0x2000 bytes the signature starts at 0x1D6C, and what lies between the
            // code and it stays erased.
            return WriteSignature(image, area, start + area.Size - SIGNATURE_BYTES);
        case AREA_KIND::FIRMWARE:
            image.Fill(start / 2, MODULE_CODE_WORDS);
            // The version lies behind the signature's 0x294 bytes, so WriteSignature leaves it
            // alone.
            Put(image.Bytes + start, FIRMWARE_MAJOR, firmware.FirmwareMajor);
            Put(image.Bytes + start, FIRMWARE_MINOR, firmware.FirmwareMinor);
            return WriteSignature(image, area, start);
        case AREA_KIND::METADATA:
            return WriteMetadata(image, start / 2);
        case AREA_KIND::SPARE:
            return image.Set(area.PointerWord + 1, {area.Size / SECTOR_BYTES});
    }
}

void WriteAreas(const IMAGE& image, std::span<const AREA> areas) {
    uint32_t start = 2 * BANK_BYTES;
    for (const AREA& area : areas) {
        // An area that does not fit gets no pointer either. As `start` still moves on, it is then
        // past the end and all later areas are left out too.
        if (start + area.Size <= image.Size) WriteArea(image, area, start);
        start += area.Size;
    }
}

std::span<const AREA> AreasOf(const MACHINE_DEVICE* device) {
    // Comes first, so a flat image does not depend on the generation. For the others, the device's
    // Data must already be a FUNCTION with its Controller set.
    if (KindOf(device) == "flat") return kFlatAreas;
    const CONTROLLER& controller = *static_cast<const FUNCTION*>(device->Data)->Controller;
    if (IsSecondGeneration(controller)) return kSecondGenerationAreas;
    return kFirstGenerationAreas;
}

}  // namespace

// An empty setting is the usual image, with the metadata in the bank. WriteFactoryImage treats an
// unknown kind like it.
bool IsKnownImageKind(const MACHINE_DEVICE* device) {
    const std::string_view kind = KindOf(device);
    return kind.empty() || kind == "far-metadata" || kind == "flat" || kind == "erased";
}

// The buffer has to hold at least the first bank: `size` is compared only when areas are placed.
void WriteFactoryImage(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    std::memset(bytes, 0xFF, size);
    if (KindOf(device) == "erased") return;
    const IMAGE image = {device, bytes, size};
    WriteVersions(image, KindOf(device) == "flat");
    WriteLoadedRegisters(image);
    WriteAddresses(image);
    WriteImmediateFields(image);
    WriteBlocks(image);
    WriteFeatures(image);
    image.Fill(FILLING, BANK_WORDS - FILLING);
    WriteAreas(image, AreasOf(device));
    if (KindOf(device) != "far-metadata") {
        // Has to follow WriteAreas, which writes the pointer of the far copy.
        image.Set(METADATA_POINTER, {NEAR_METADATA});
        WriteMetadata(image, NEAR_METADATA);
    }
    // Has to stay last, as the pointers and sections written above are part of what is summed.
    image.Set(CHECKSUM_WORD, {BankChecksum(bytes)});
}

}  // namespace brenq_model
