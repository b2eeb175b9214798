#include "module3/eeprom/lorvex_eeprom_image.h"

#include <algorithm>
#include <array>

#include "adapter.h"
#include "module3/eeprom/lorvex_eeprom_access.h"
#include "module3/eeprom/lorvex_eeprom_records.h"
#include "module3/flash/lorvex_flash.h"
#include "module3/flash/lorvex_flash_layout.h"
#include "module3/hardware/common/lorvex_protected_blocks.h"
#include "module3/hardware/common/lorvex_words.h"
#include "module3/lorvex_adapter.h"
#include "storage/keeping.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t PER_PORT_BLOCK_POINTER = 40;
constexpr uint32_t WORDS_FOR_BOTH_PORTS = 2 * LORVEX_ADDRESS_WORDS;

// The adapter's addresses: a pointer word, and where behind it one or two of them lie.
struct ADDRESS_PLACE {
    uint32_t PointerWord;
    uint32_t Distance;
    uint32_t WordCount;
    VEK_MAC_TYPE FirstType;
    VEK_MAC_TYPE LastType;
};

constexpr ADDRESS_PLACE kAddressPlaces[] = {
    {LORVEX_PORT0_POINTER, 1, LORVEX_ADDRESS_WORDS, VEK_MAC_V128, VEK_MAC_V345EM_A},
    {LORVEX_PORT1_POINTER, 1, LORVEX_ADDRESS_WORDS, VEK_MAC_V128, VEK_MAC_V345EM_A},
    {LORVEX_WORD6_POINTER, LORVEX_WORD6_ADDRESS, LORVEX_ADDRESS_WORDS, VEK_MAC_V129, VEK_MAC_V344},
    {LORVEX_WORD6_POINTER, LORVEX_WORD6_ADDRESS_V345, LORVEX_ADDRESS_WORDS, VEK_MAC_V345,
     VEK_MAC_V345},
    {LORVEX_STORAGE_COPY_POINTER, LORVEX_STORAGE_COPY, WORDS_FOR_BOTH_PORTS, VEK_MAC_V129,
     VEK_MAC_V345EM_A},
    {PER_PORT_BLOCK_POINTER, 0, WORDS_FOR_BOTH_PORTS, VEK_MAC_V129, VEK_MAC_V345EM_A},
};

constexpr uint16_t BLANK_WORD = 0xFFFF;
constexpr uint32_t kMostMoves = 8;  // of an address that is being read

struct IMAGE {
    uint16_t* Words;
    uint32_t Count;
};

struct WORDS_TO_WRITE {
    const uint16_t* Words;
    uint32_t Count;
};

// ---- Kept words

VEK_STATUS KeepPointer(VEK_ADAPTER_HANDLE handle, IMAGE image, uint32_t word) {
    if (word >= image.Count) return VEK_SUCCESS;
    uint16_t value = 0;
    const VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, word, &value);
    if (!lorvex_is_pointer_unset(value)) image.Words[word] = value;
    return status;
}

// Without an option ROM of the adapter none is written, so the image's must not be pointed to.
VEK_STATUS KeepOptionRomPointer(VEK_ADAPTER_HANDLE handle, IMAGE image) {
    if (LORVEX_OPTION_ROM_POINTER >= image.Count) return VEK_SUCCESS;
    return _VekLorvexReadEepromIfPresent(handle, LORVEX_OPTION_ROM_POINTER,
                                         &image.Words[LORVEX_OPTION_ROM_POINTER]);
}

// The addresses of a place in an image, and where the adapter has them.
struct ADDRESS_MOVE {
    uint32_t PointerWord;
    uint32_t To;
    uint32_t WordCount;  // 0: the image has no place for them
    uint32_t From;       // 0: nor has the adapter
    bool Done;
};

using ADDRESS_MOVES = std::array<ADDRESS_MOVE, std::size(kAddressPlaces)>;

ADDRESS_MOVE FindInImage(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image,
                         const ADDRESS_PLACE& place) {
    if (handle->MacType < place.FirstType || handle->MacType > place.LastType) return {};
    if (place.PointerWord >= image.Count) return {};
    const uint16_t pointer = image.Words[place.PointerWord];
    const uint32_t first = pointer + place.Distance;
    if (lorvex_is_pointer_unset(pointer) || first >= image.Count) return {};
    return {place.PointerWord, first, std::min(place.WordCount, image.Count - first), 0, false};
}

VEK_STATUS FindMove(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image, const ADDRESS_PLACE& place,
                    ADDRESS_MOVE* move) {
    *move = FindInImage(handle, image, place);
    if (move->WordCount == 0) return VEK_SUCCESS;
    uint16_t pointer = 0;
    const VEK_STATUS status = _VekLorvexReadEepromIfPresent(handle, place.PointerWord, &pointer);
    if (!lorvex_is_pointer_unset(pointer)) move->From = pointer + place.Distance;
    return status;
}

// An image's own addresses while the adapter's protected blocks are merged into it.
struct OWN_ADDRESSES {
    ADDRESS_MOVES Places;
    uint16_t Words[std::size(kAddressPlaces)][WORDS_FOR_BOTH_PORTS];
};

void SaveOwnAddresses(VEK_ADAPTER_HANDLE handle, IMAGE image, OWN_ADDRESSES* own) {
    for (uint32_t i = 0; i < own->Places.size(); i++) {
        const ADDRESS_MOVE place = own->Places[i] =
            FindInImage(handle, {image.Words, image.Count}, kAddressPlaces[i]);
        std::copy_n(image.Words + place.To, place.WordCount, own->Words[i]);
    }
}

// Where the adapter has no address, its blocks have brought erased words.
void TakeOwnAddressesBack(IMAGE image, const OWN_ADDRESSES& own) {
    for (uint32_t i = 0; i < own.Places.size(); i++) {
        const ADDRESS_MOVE& place = own.Places[i];
        for (uint32_t word = 0; word < place.WordCount; word += LORVEX_ADDRESS_WORDS) {
            uint16_t* merged = image.Words + place.To + word;
            const uint16_t* saved = own.Words[i] + word;
            const uint32_t count = std::min(LORVEX_ADDRESS_WORDS, place.WordCount - word);
            if (!IsOwnValue(merged, saved, count)) std::copy_n(saved, count, merged);
        }
    }
}

// Another port's image may move the addresses while they are read. It changes their pointer before
// it writes over their old place, so they are good if the pointer still leads there.
VEK_STATUS ReadAddresses(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image,
                         const ADDRESS_PLACE& place, ADDRESS_MOVE* move, uint16_t* addresses) {
    VEK_STATUS status = FindMove(handle, image, place, move);
    for (uint32_t tries = 0; tries < kMostMoves && status == VEK_SUCCESS; tries++) {
        if (move->From == 0) return VEK_SUCCESS;
        std::copy_n(image.Words + move->To, move->WordCount, addresses);
        for (uint32_t i = 0; i < move->WordCount && status == VEK_SUCCESS; i++) {
            status = _VekLorvexReadEepromIfPresent(handle, move->From + i, &addresses[i]);
        }
        const uint32_t from = move->From;
        if (status == VEK_SUCCESS) status = FindMove(handle, image, place, move);
        if (status == VEK_SUCCESS && move->From == from) return VEK_SUCCESS;
    }
    return VekFirstFailure(status, VEK_EEPROM_READ_FAILED);
}

VEK_STATUS KeepAddresses(VEK_ADAPTER_HANDLE handle, IMAGE image, const ADDRESS_PLACE& place) {
    ADDRESS_MOVE move;
    uint16_t addresses[WORDS_FOR_BOTH_PORTS];
    const VEK_STATUS status =
        ReadAddresses(handle, {image.Words, image.Count}, place, &move, addresses);
    if (status != VEK_SUCCESS || move.From == 0) return status;
    for (uint32_t i = 0; i < move.WordCount; i += LORVEX_ADDRESS_WORDS) {
        const uint32_t count = std::min(LORVEX_ADDRESS_WORDS, move.WordCount - i);
        uint16_t* own = image.Words + move.To + i;
        if (IsOwnValue(addresses + i, own, count)) std::copy_n(addresses + i, count, own);
    }
    return VEK_SUCCESS;
}

void BlankAddressTable(IMAGE image) {
    if (LORVEX_ADDRESS_TABLE_POINTER >= image.Count) return;
    const uint32_t table = image.Words[LORVEX_ADDRESS_TABLE_POINTER];
    if (lorvex_is_pointer_unset(table)) return;
    for (uint32_t word = table; word < std::min(table + WORDS_FOR_BOTH_PORTS, image.Count);
         word++) {
        image.Words[word] = BLANK_WORD;
    }
}

// ---- Writing

VEK_STATUS WriteUnlessStored(VEK_ADAPTER_HANDLE handle, uint32_t word, uint16_t value) {
    uint16_t stored = 0;
    const VEK_STATUS status = VekReadEeprom16(handle, word, &stored);
    return status != VEK_SUCCESS || stored == value ? status
                                                    : VekWriteEeprom16(handle, word, value);
}

// A failed run on a serial part may have left its test pattern in words that were as `current`
// says, so there the part is asked.
VEK_STATUS WriteByWords(VEK_ADAPTER_HANDLE handle, const uint16_t* words, uint32_t first,
                        uint32_t end, const uint16_t* current) {
    VekDebugPrint(VEK_TRACE_EEPROM, "Writing EEPOM buffer did ont succeed, trying write by word");
    const bool is_serial = handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL;
    for (uint32_t word = first; word < end; word++) {
        const uint16_t value = words[word];
        const bool is_stored = current != nullptr && current[word] == value;
        if (is_stored && !is_serial) continue;
        const VEK_STATUS status = is_stored ? WriteUnlessStored(handle, word, value)
                                            : VekWriteEeprom16(handle, word, value);
        if (status != VEK_SUCCESS) {
            return VekTraceFailure(status, VEK_TRACE_EEPROM | VEK_TRACE_ERROR,
                                   "Writing EEPOM word failed, terminating the loop.");
        }
    }
    return VEK_SUCCESS;
}

// Whether this move would write over an address that has yet to move.
bool MustWait(const ADDRESS_MOVE& move, const ADDRESS_MOVES& moves) {
    return std::any_of(moves.begin(), moves.end(), [&](const ADDRESS_MOVE& other) {
        return &other != &move && other.From != 0 && !other.Done &&
               move.To < other.From + other.WordCount && other.From < move.To + move.WordCount;
    });
}

VEK_STATUS MoveAddress(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image, const ADDRESS_MOVE& move) {
    VEK_STATUS status = VEK_SUCCESS;
    for (uint32_t word = move.To; word < move.To + move.WordCount; word++) {
        if (status == VEK_SUCCESS) status = WriteUnlessStored(handle, word, image.Words[word]);
    }
    if (status != VEK_SUCCESS) return status;
    return WriteUnlessStored(handle, move.PointerWord, image.Words[move.PointerWord]);
}

// The addresses go to their new places before anything else, each followed by its pointer: whatever
// fails then or later, the next update finds them.
VEK_STATUS MoveAddresses(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image, ADDRESS_MOVES* moves) {
    for (uint32_t i = 0; i < moves->size(); i++) {
        const VEK_STATUS status = FindMove(handle, image, kAddressPlaces[i], &(*moves)[i]);
        if (status != VEK_SUCCESS) return status;
    }
    for (uint32_t i = 0; i < moves->size(); i++) {
        const auto is_open = [](const ADDRESS_MOVE& move) { return !move.Done; };
        const auto is_free = [&](const ADDRESS_MOVE& move) {
            return !move.Done && !MustWait(move, *moves);
        };
        auto next = std::find_if(moves->begin(), moves->end(), is_free);
        if (next == moves->end()) next = std::find_if(moves->begin(), moves->end(), is_open);
        const VEK_STATUS status =
            next->WordCount != 0 ? MoveAddress(handle, image, *next) : VEK_SUCCESS;
        if (status != VEK_SUCCESS) return status;
        next->Done = true;
    }
    return VEK_SUCCESS;
}

VEK_STATUS WriteSerialPart(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image,
                           const uint16_t* current) {
    ADDRESS_MOVES moves = {};
    VEK_STATUS status = MoveAddresses(handle, image, &moves);
    const auto is_moved = [&](uint32_t word) {
        return std::any_of(moves.begin(), moves.end(), [&](const ADDRESS_MOVE& move) {
            return move.WordCount != 0 &&
                   (word == move.PointerWord || word - move.To < move.WordCount);
        });
    };
    // The long run at the end comes first: with it the hardware code learns the part's page size,
    // without which it writes word by word.
    for (uint32_t first = image.Count, end = 0; first != 0 && status == VEK_SUCCESS;) {
        while (first != 0 && is_moved(first - 1)) first--;
        for (end = first; first != 0 && !is_moved(first - 1);) first--;
        if (first == end) break;
        status = VekWriteEepromBuffer16(handle, first, end - first, image.Words + first);
        if (status != VEK_SUCCESS) status = WriteByWords(handle, image.Words, first, end, current);
    }
    // Half an image gets no valid checksum.
    return status != VEK_SUCCESS ? status : VekUpdateAllEepromChecksums(handle);
}

VEK_STATUS WriteShadowRam(VEK_ADAPTER_HANDLE handle, WORDS_TO_WRITE image, bool takes_buffers) {
    const auto write = [&](const uint16_t* words, const uint16_t* current) {
        ADDRESS_MOVES moves = {};
        VEK_STATUS status = MoveAddresses(handle, {words, image.Count}, &moves);
        if (status != VEK_SUCCESS) return status;
        status =
            takes_buffers ? VekWriteEepromBuffer16(handle, 0, image.Count, words) : VEK_NOT_ENABLED;
        if (status == VEK_SUCCESS) return status;
        return WriteByWords(handle, words, 0, image.Count, current);
    };
    return WriteShadowRamWords(handle, image.Words, image.Count, write,
                               [&] { return VekUpdateAllEepromChecksums(handle); });
}

}  // namespace

VEK_STATUS _VekLorvexKeepPortEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                         uint32_t word_count) {
    const IMAGE words = {image, word_count};
    VEK_STATUS status = VEK_SUCCESS;
    for (const ADDRESS_PLACE& place : kAddressPlaces) {
        status = VekFirstFailure(status, KeepAddresses(handle, words, place));
    }
    if (handle->MacType >= VEK_MAC_V129) BlankAddressTable(words);
    return status;
}

VEK_STATUS _VekLorvexKeepSharedEepromWords(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                           uint32_t word_count) {
    const VEK_EEPROM_INFO* info = VekGetEepromInfoStructure(handle);
    if (info == nullptr || info->Kind != VEK_EEPROM_KIND_SHADOW_RAM) return VEK_SUCCESS;
    VEK_STATUS status = VEK_SUCCESS;
    const auto keep = [&](uint32_t word) {
        status = VekFirstFailure(status, KeepPointer(handle, {image, word_count}, word));
    };
    if (handle->MacType == VEK_MAC_V344) {
        keep(LORVEX_FREE_AREA_POINTER_V344);
        keep(LORVEX_FIRMWARE_POINTER_V344);
    } else {
        keep(LORVEX_FREE_AREA_POINTER_V345);
        keep(LORVEX_FIRMWARE_POINTER_V345);
        keep(LORVEX_FREE_AREA_SIZE_V345);
    }
    if (handle->MacType < VEK_MAC_V345EM_X) keep(LORVEX_PHY_POINTER);
    status = VekFirstFailure(status, KeepOptionRomPointer(handle, {image, word_count}));
    if (word_count == 0) return status;

    uint16_t first = image[0];
    status = VekFirstFailure(status, _VekLorvexReadEepromIfPresent(handle, 0, &first));
    image[0] = PutBits(image[0], LORVEX_FLASH_SIZE_CODE, GetBits(first, LORVEX_FLASH_SIZE_CODE));
    return status;
}

VEK_STATUS _VekLorvexWriteEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                      uint32_t word_count, uint8_t overwrite_port,
                                      const uint16_t* current) {
    return _VekLorvexWriteSharedEepromImage(handle, image, word_count, overwrite_port, 0, current);
}

VEK_STATUS _VekLorvexWriteSharedEepromImage(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                            uint32_t word_count, uint8_t overwrite_port,
                                            uint8_t overwrite_shared, const uint16_t* current) {
    const uint32_t mode = VekGetFlashAccessMode(handle);
    if (!_VekIsAdapterHandleValid(handle)) return VEK_INVALID_HANDLE;
    if (image == nullptr) return VEK_EEPROM_IMAGE_BAD;
    uint32_t size = 0;
    (void)VekGetEepromSize(handle, &size);
    if (size == 0) return VEK_EEPROM_INDEX_BAD;

    const bool takes_buffers = handle->MacType <= VEK_MAC_V345 || mode != LORVEX_FLASH_BY_FIRMWARE;
    const WORDS_TO_WRITE words = {image, std::min(word_count, size)};
    const auto write = [&] {
        VEK_STATUS status = VEK_SUCCESS;
        if (overwrite_port == 0) status = _VekLorvexKeepPortEepromWords(handle, image, word_count);
        if (status == VEK_SUCCESS && overwrite_shared == 0) {
            status = _VekLorvexKeepSharedEepromWords(handle, image, word_count);
        }
        if (status != VEK_SUCCESS) return status;
        if (takes_buffers) (void)VekUpdateEepromSizeWord(handle, image, words.Count, nullptr);
        return handle->Eeprom.Kind == VEK_EEPROM_KIND_SERIAL
                   ? WriteSerialPart(handle, words, current)
                   : WriteShadowRam(handle, words, takes_buffers);
    };
    // A module of the other port would meanwhile exchange pointers that are kept here.
    return WithShadowRam(handle, write);
}

VEK_STATUS VekLorvexWriteEepromImageKeepConfig(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                               uint32_t word_count, uint8_t write,
                                               const uint16_t* current, uint32_t block_kinds,
                                               void* blocks, uint32_t block_count) {
    VekTraceEntry();
    const IMAGE words = {image, word_count};
    OWN_ADDRESSES own;
    SaveOwnAddresses(handle, words, &own);
    const auto merge = [&] {
        const VEK_STATUS status =
            _VekMergeProtectedBlocks(LORVEX_PROTECTED_BLOCKS, _VekLorvexHw(handle), image, current,
                                     word_count, block_kinds, blocks, block_count);
        if (status == VEK_SUCCESS) TakeOwnAddressesBack(words, own);
        if (status != VEK_SUCCESS || write != 1) return status;
        return VekWriteEepromImage(handle, image, word_count, 1, current);
    };
    return write == 1 ? WithShadowRam(handle, merge) : merge();
}

VEK_STATUS _VekLorvexWriteEepromImageToBuffer(VEK_ADAPTER_HANDLE handle, uint16_t* image,
                                              uint32_t word_count, uint8_t overwrite_port,
                                              uint16_t* buffer, uint32_t buffer_word_count) {
    if (handle == nullptr) return VEK_INVALID_PARAMETER;
    if (image == nullptr || buffer == nullptr) return VEK_EEPROM_IMAGE_BAD;
    if (overwrite_port == 0) {
        const VEK_STATUS status = _VekLorvexKeepPortEepromWords(handle, image, word_count);
        if (status != VEK_SUCCESS) return status;
    }
    const uint32_t count = std::min(word_count, buffer_word_count);
    if (count == 0) return VEK_SUCCESS;  // without words the size would go into the adapter
    (void)VekUpdateEepromSizeWord(handle, image, count, nullptr);
    std::copy_n(image, count, buffer);
    return VEK_SUCCESS;
}
