#include "module0/eeprom/k30x_manageability_checksums.h"

#include <initializer_list>

#include "module0/eeprom/k30x_storage.h"
#include "storage/eeprom_generic.h"

namespace {

constexpr BIT_FIELD LAYOUT = Bits(10, 8);  // of a control word
constexpr uint16_t LAYOUT_WITH_MODULES = 2;

constexpr uint32_t ASF_USUAL_START = 0x40;  // a word
constexpr uint32_t ASF_CHECK_WORD = 0xB7;   // from the area's start

constexpr uint32_t K361_CONTROL_WORD = 0x13;  // the K390's too
constexpr uint32_t K365_CONTROL_WORD = 0x54;  // up to the K330
constexpr uint32_t K363_ASF_WORD = 0x10;
constexpr uint16_t K363_ASF_MOVED = 0x1;
constexpr uint32_t K363_MOVED_ASF_START = 0x80;

// From the K475 on one word leads to a table of pointers.
constexpr uint32_t TABLE_POINTER_WORD = 0x51;
constexpr uint32_t TABLE_PARAMETERS = 3;  // a module whose second word is the control word
constexpr uint32_t TABLE_LIST = 12;       // of further pointers
constexpr uint32_t LIST_ENTRIES = 3;

using WORDS = std::initializer_list<uint32_t>;

struct CHECK {
    VEK_ADAPTER_HANDLE Handle;
    uint16_t* Image;
    uint32_t WordCount;
    uint8_t Update;
};

VEK_STATUS ReadWord(const CHECK& check, uint32_t word, uint16_t* value) {
    return _VekReadEepromWord(check.Handle, word, check.Image, check.WordCount, value);
}

VEK_STATUS ReadLayout(const CHECK& check, uint32_t control_word, bool* has_modules) {
    uint16_t control = 0;
    const VEK_STATUS status = ReadWord(check, control_word, &control);
    *has_modules = status == VEK_SUCCESS && GetBits(control, LAYOUT) == LAYOUT_WITH_MODULES;
    return status;
}

VEK_STATUS Asf1(const CHECK& check, uint32_t start_word) {
    return _VekVerifyOrUpdateAsf1Crc(check.Handle, check.Image, check.WordCount,
                                     start_word + ASF_CHECK_WORD, 2 * start_word, check.Update);
}

VEK_STATUS Crc(const CHECK& check, uint32_t pointer_word) {
    return _VekVerifyOrUpdateManageabilityCrc(check.Handle, check.Image, check.WordCount,
                                              pointer_word, check.Update);
}

VEK_STATUS Crc2(const CHECK& check, uint32_t pointer_word) {
    return _VekVerifyOrUpdateManageabilityCrc2(check.Handle, check.Image, check.WordCount,
                                               pointer_word, check.Update);
}

VEK_STATUS Each(const CHECK& check, VEK_STATUS (*step)(const CHECK&, uint32_t), WORDS pointers) {
    for (const uint32_t pointer_word : pointers) {
        const VEK_STATUS status = step(check, pointer_word);
        if (status != VEK_SUCCESS) return status;
    }
    return VEK_SUCCESS;
}

VEK_STATUS CheckK301(const CHECK& check) {
    const VEK_STATUS status = Asf1(check, ASF_USUAL_START);
    if (status != VEK_SUCCESS) return status;
    return _VekVerifyOrUpdateAsf2Checksum(check.Handle, check.Image, check.WordCount, 0, 0,
                                          check.Update);
}

VEK_STATUS CheckK361(const CHECK& check) {
    bool has_modules = false;
    VEK_STATUS status = ReadLayout(check, K361_CONTROL_WORD, &has_modules);
    if (status == VEK_SUCCESS) status = Asf1(check, ASF_USUAL_START);
    if (status == VEK_SUCCESS) status = Each(check, Crc, {0xFA, 0xFB});
    return status == VEK_SUCCESS && has_modules ? Each(check, Crc, {0xFC, 0xFD}) : status;
}

VEK_STATUS CheckK363(const CHECK& check) {
    uint16_t word = 0;
    const VEK_STATUS status = ReadWord(check, K363_ASF_WORD, &word);
    if (status != VEK_SUCCESS) return status;
    return Asf1(check, word & K363_ASF_MOVED ? K363_MOVED_ASF_START : ASF_USUAL_START);
}

// One word points to an ASF area or to a module, as the layout says.
VEK_STATUS CheckAsfOrModules(const CHECK& check, uint32_t control_word, uint32_t asf_pointer_word,
                             WORDS always, WORDS modules) {
    bool has_modules = false;
    VEK_STATUS status = ReadLayout(check, control_word, &has_modules);
    if (status == VEK_SUCCESS && !has_modules) {
        uint16_t start = 0;
        status = ReadWord(check, asf_pointer_word, &start);
        if (status == VEK_SUCCESS && start != 0) status = Asf1(check, start);
    }
    if (status == VEK_SUCCESS) status = Each(check, Crc, always);
    return status == VEK_SUCCESS && has_modules ? Each(check, Crc, modules) : status;
}

VEK_STATUS CheckK330(const CHECK& check) {
    bool has_modules = false;
    const VEK_STATUS status = ReadLayout(check, K365_CONTROL_WORD, &has_modules);
    return has_modules ? Each(check, Crc2, {0x57, 0x11, 0x91, 0xD1, 0x111}) : status;
}

VEK_STATUS CheckList(const CHECK& check, uint32_t table) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t i = 0; i < LIST_ENTRIES && status == VEK_SUCCESS; ++i) {
        uint16_t list = 0;
        status = ReadWord(check, table + TABLE_LIST, &list);
        if (status != VEK_SUCCESS || dovra_is_nvm_word_unset(list)) break;
        status = Crc(check, list + i);
    }
    return status;
}

// An erased pointer shows as a failed read.
VEK_STATUS Optional(VEK_STATUS status) {
    return status == VEK_EEPROM_READ_FAILED ? VEK_SUCCESS : status;
}

// Goes on after a failure and returns the last. A table at word 0 is none: the station address and
// the IDs would be taken for pointers, and check values be stored wherever they lead.
VEK_STATUS CheckK475(const CHECK& check) {
    uint16_t table = 0;
    if (ReadWord(check, TABLE_POINTER_WORD, &table) != VEK_SUCCESS ||
        dovra_is_nvm_word_unset(table)) {
        return VEK_SUCCESS;
    }
    VEK_STATUS last = VEK_SUCCESS;
    const auto passes = [&](VEK_STATUS status) {
        if (status != VEK_SUCCESS) last = status;
        return status == VEK_SUCCESS;
    };
    passes(Crc(check, table + TABLE_PARAMETERS));
    passes(Optional(Crc(check, table + 7)));
    passes(Crc(check, table + 11));
    passes(CheckList(check, table));
    passes(Optional(Crc2(check, table + 15)));

    uint16_t parameters = 0;
    bool has_modules = false;
    if (passes(ReadWord(check, table + TABLE_PARAMETERS, &parameters)) &&
        passes(ReadLayout(check, parameters + 1, &has_modules)) && has_modules) {
        for (const uint32_t entry : {6, 5, 8, 13, 14}) passes(Crc(check, table + entry));
    }
    return last;
}

}  // namespace

VEK_STATUS _VekK30xVerifyOrUpdateManageabilityChecksums(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                                        uint32_t word_count, uint8_t update) {
    const CHECK check = {handle, image, word_count, update};
    switch (handle->MacType) {
        case K30X_K300:
        case K30X_K305:
            return Asf1(check, ASF_USUAL_START);
        case K30X_K301:
        case K30X_K307:
            return CheckK301(check);
        case K30X_K361:
            return CheckK361(check);
        case K30X_K363:
            return CheckK363(check);
        case K30X_K390:
            return CheckAsfOrModules(check, K361_CONTROL_WORD, 0x44, {0x45},
                                     {0x48, 0x44, 0x40, 0x46, 0x47});
        case K30X_K365:
        case K30X_K366:
        case K30X_K366_VF:
            return CheckAsfOrModules(check, K365_CONTROL_WORD, 0x56, {0x50, 0x57},
                                     {0x56, 0x58, 0x59, 0x5B});
        case K30X_K330:
            return CheckK330(check);
        case K30X_K475:
        case K30X_K476:
        case K30X_K461:
            return CheckK475(check);
    }
    return VEK_SUCCESS;
}

uint32_t _VekK30xGetManageabilityChecksumType(VEK_ADAPTER_HANDLE handle, const uint16_t* image,
                                              uint32_t word_count) {
    switch (handle->MacType) {
        case K30X_K300:
        case K30X_K305:
        case K30X_K363:
        case K30X_K364:
            return 1;
        case K30X_K301:
        case K30X_K307:
        case K30X_K361:
        case K30X_K390:
        case K30X_K365:
        case K30X_K366:
            return 2;
    }
    return 0;
}
