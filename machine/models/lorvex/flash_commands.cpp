// The flash commands of the third generation's firmware, and its update of a module. Those that
// touch the part are refused unless software owns both the flash and the host interface.
#include <algorithm>
#include <vector>

#include "machine/models/lorvex/embedded.h"
#include "machine/models/lorvex/flash.h"
#include "machine/models/lorvex/flash_model.h"

namespace lorvex_model {
namespace {

// Carries out flash commands directly on the part's cells, and takes updates from a free area that
// two shadow RAM words locate. Software erases and programs that area, then Authenticate either
// copies a shadow RAM image out of it or swaps its pointer with a module's. Both ways end in
// SealShadowRam, which makes the change lasting. Commands that touch the part need both resources,
// while those for identity, restart and behavior don't.
constexpr BYTES LONG_LENGTH = {1, 2};
constexpr BYTES ADDRESS = {4, 4};
constexpr BYTES BYTE_COUNT = {8, 2};
constexpr BYTES SECTOR_COUNT = {8, 1};
constexpr BYTES MODULE_CODE = {4, 1};
constexpr uint32_t REPLY = 4;
constexpr uint32_t DATA = 12;
constexpr uint32_t MOST_BYTES = 1024;
constexpr uint8_t ID_VALID = 0x80;

constexpr uint8_t SHADOW_RAM_CODE = 0xFF;
constexpr uint8_t EMBEDDED_CODE = 0x04;
constexpr uint32_t CHECKSUM_WORD = 0x3F;

constexpr uint32_t RESOURCE_HOST_INTERFACE = Bit(10);
constexpr uint32_t FIRMWARE_STARTS = 0x15F40;

constexpr uint64_t kProgramUs = 400;
constexpr uint64_t kSectorEraseUs = 5 * MILLISECOND;
constexpr uint64_t kAuthenticationUs = 600 * MILLISECOND;
constexpr uint64_t kRestartUs = 150 * MILLISECOND;

struct UPDATE {
    // TellBehavior reports this byte as it was set; Authenticate doesn't consult it.
    uint8_t Behavior = 0;
};

UPDATE& UpdateOf(FUNCTION& function) { return function.Controller->State.Of<UPDATE>(); }

bool IsInOrder(FUNCTION& function, const COMMAND& command, uint32_t length) {
    return GetBigEndian(command, LONG_LENGTH) == length &&
           SoftwareHolds(function, RESOURCE_FLASH | RESOURCE_HOST_INTERFACE);
}

// Empty unless all of it lies in the part.
std::span<uint8_t> Cells(FUNCTION& function, uint64_t address, uint32_t count) {
    const MACHINE_SERIAL_FLASH& part = FlashPartOf(function);
    // The 64-bit address keeps the sum from wrapping. A count of 0 also yields an empty span, so
    // callers that test for empty refuse it too.
    if (address + count > part.Size) return {};
    return {part.Bytes + address, count};
}

uint16_t Read(FUNCTION& function, COMMAND& command) {
    const uint32_t count = GetBigEndian(command, BYTE_COUNT);
    const std::span<uint8_t> cells = Cells(function, GetBigEndian(command, ADDRESS), count);
    if (!IsInOrder(function, command, 6) || cells.empty() || count > MOST_BYTES || count % 4 != 0) {
        return REPLY_REFUSED;
    }
    std::ranges::copy(cells, command.Bytes + DATA);
    return REPLY_GOOD;
}

// One byte or two stand at the top of the first dword.
uint16_t Write(FUNCTION& function, COMMAND& command) {
    const uint32_t count = GetBigEndian(command, BYTE_COUNT);
    const std::span<uint8_t> cells = Cells(function, GetBigEndian(command, ADDRESS), count);
    // The length counts from byte 4: 8 bytes up to the data, then the data itself. Counts of 1, 2
    // and multiples of 4 pass, and 3 is refused.
    if (!IsInOrder(function, command, count + 8) || cells.empty() || count > MOST_BYTES ||
        (count > 2 && count % 4 != 0)) {
        return REPLY_REFUSED;
    }
    // One byte is taken from byte 15 of the command, two from bytes 14 and 15. From 4 bytes on,
    // data starts at byte 12.
    const uint8_t* data = command.Bytes + DATA + (count < 4 ? 4 - count : 0);
    // Bits can only be cleared here, so cells must be erased to 0xFF first if they are to take any
    // value.
    for (uint32_t i = 0; i < count; i++) cells[i] &= data[i];
    command.Latency = kProgramUs;
    return REPLY_GOOD;
}

uint16_t Erase(FUNCTION& function, COMMAND& command) {
    const uint32_t address = GetBigEndian(command, ADDRESS);
    const uint32_t sectors = GetBigEndian(command, SECTOR_COUNT);
    // A sector count of 0 gives an empty span and is refused below. The largest, 255, still fits
    // in 32 bits as bytes.
    const std::span<uint8_t> cells = Cells(function, address, sectors * SECTOR_BYTES);
    if (!IsInOrder(function, command, 5) || cells.empty() || address % SECTOR_BYTES != 0 ||
        (sectors != 1 && sectors != 3)) {
        return REPLY_REFUSED;
    }
    std::ranges::fill(cells, 0xFF);
    // Three sectors take 15 ms and one takes 5 ms, but the cells are already erased when the
    // handler returns.
    command.Latency = sectors * kSectorEraseUs;
    return REPLY_GOOD;
}

void SealShadowRam(FUNCTION& function) {
    std::vector<uint16_t> words(NvmWords(function));
    for (uint32_t i = 0; i < words.size(); i++) words[i] = ReadNvm(function, i);
    // The checksum has to be in place before the commit, or the committed copy would carry the old
    // one.
    WriteNvm(function, CHECKSUM_WORD, ChecksumOf(TypeOf(function), words));
    CommitShadowRam(function);
}

// All but the places of the modules, so also the MAC addresses.
bool TakeShadowRam(FUNCTION& function, std::span<const uint8_t> area) {
    // The top two bits of the first byte must be 01, so 0x40 to 0x7F pass. An erased area starts
    // with 0xFF and is refused before any word is changed.
    if (area.size() < 2 * NvmWords(function) || area[0] >> 6 != 1) return false;
    for (uint32_t word = 0; word < NvmWords(function); word++) {
        // These words tell where things lie in this part. Taking them from the image could point
        // modules at areas that don't hold them.
        const bool is_place = word == FREE_AREA_POINTER || word == FREE_AREA_SECTORS ||
                              std::ranges::count(kSignedModules, word, &SIGNED_MODULE::PointerWord);
        if (!is_place) WriteNvm(function, word, Get(area.data(), {2 * word, 2}));
    }
    SealShadowRam(function);
    return true;
}

// The code in its trailer stands for a module's signature.
bool SwitchOver(FUNCTION& function, uint8_t code, std::span<const uint8_t> area) {
    const auto module = std::ranges::find(kSignedModules, code, &SIGNED_MODULE::Code);
    // The code must be known before the trailer is looked for. In an area of one sector, a PHY
    // trailer starts at 0x1000 - 0x294 = 0xD6C, and its code stands at 0xDA8. A firmware trailer
    // starts at 0 instead.
    if (module == std::end(kSignedModules) ||
        Get(area.data() + TrailerAt(code, area.size()), TRAILER_CODE) != code) {
        return false;
    }
    // The old pointer is saved first because the next write replaces it. After the swap, the
    // former module's place is the free area and its contents are still there. No module data is
    // copied.
    const uint16_t old = ReadNvm(function, module->PointerWord);
    WriteNvm(function, module->PointerWord, ReadNvm(function, FREE_AREA_POINTER));
    WriteNvm(function, FREE_AREA_POINTER, old);
    SealShadowRam(function);
    return true;
}

uint16_t Authenticate(FUNCTION& function, COMMAND& command) {
    const uint16_t pointer = ReadNvm(function, FREE_AREA_POINTER);
    // A pointer of 0x8123 has the sector flag set and names sector 0x123, which is byte 0x123000.
    // A pointer without the flag is refused below.
    const std::span<uint8_t> area = Cells(function, (pointer & ~IN_SECTORS) * SECTOR_BYTES,
                                          ReadNvm(function, FREE_AREA_SECTORS) * SECTOR_BYTES);
    if (!IsInOrder(function, command, 1) || !(pointer & IN_SECTORS) || area.empty()) {
        return REPLY_REFUSED;
    }
    // From here on even a refused module costs the full authentication time. The refusals above
    // don't set it.
    command.Latency = kAuthenticationUs;
    const uint8_t code = GetBigEndian(command, MODULE_CODE);
    // The embedded code moves nothing and changes no pointer: it is accepted from the V345X on if
    // the area's first byte isn't erased.
    const bool accepted = code == SHADOW_RAM_CODE ? TakeShadowRam(function, area)
                          : code == EMBEDDED_CODE ? TypeOf(function) >= V345X && area[0] != 0xFF
                                                  : SwitchOver(function, code, area);
    return accepted ? REPLY_GOOD : REPLY_REFUSED;
}

uint16_t TellPart(FUNCTION& function, COMMAND& command) {
    if (GetBigEndian(command, LONG_LENGTH) != 0) return REPLY_REFUSED;
    const MACHINE_SERIAL_FLASH& part = FlashPartOf(function);
    uint8_t* reply = command.Bytes + REPLY;
    // The size goes out with its highest byte first, so 4 MB reads 00 40 00 00. With the marker
    // that makes 5 of the 8 reply bytes, and the part's identity fills the rest.
    for (const uint32_t shift : {24, 16, 8, 0}) *reply++ = part.Size >> shift;
    *reply++ = ID_VALID;
    std::ranges::copy(part.Id, reply);
    command.ReplyLength = 8;
    return REPLY_GOOD;
}

uint16_t Restart(FUNCTION& function, COMMAND& command) {
    if (GetBigEndian(command, LONG_LENGTH) != 0) return REPLY_REFUSED;
    command.Latency = 0;  // nobody waits for this answer
    // The count goes up after the delay, not with the reply, so software can notice a restart by
    // comparing it with an earlier reading. The callback keeps a reference, so the function must
    // outlive the wait.
    After(function, kRestartUs, [&function] { Cell(function, FIRMWARE_STARTS)++; });
    return REPLY_GOOD;
}

uint16_t TellBehavior(FUNCTION& function, COMMAND& command) {
    if (GetBigEndian(command, LONG_LENGTH) != 0) return REPLY_REFUSED;
    command.Bytes[REPLY] = UpdateOf(function).Behavior;
    command.ReplyLength = 1;
    return REPLY_GOOD;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = FIRMWARE_STARTS, .PowerOnValue = 1, .Shared = true, .ReadOnly = ALL_BITS},
};

// clang-format off
constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<Read>(0x30),
    Command<Write>(0x32),
    Command<Authenticate>(0x34),
    Command<Erase>(0x35),
    Command<TellPart>(0x37),
    Command<Restart>(0x38),
    Command<TellBehavior>(0x39),
};
// clang-format on

}  // namespace

extern const TOPIC kFlashCommandTopic = {.Registers = kRegisters, .Commands = kCommands};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelSetUpdateBehavior(MACHINE_DEVICE* device, uint8_t behavior) {
    const ENTRY entry(device);
    // The behavior is kept for the whole controller, so setting it through one device changes what
    // its other functions report.
    UpdateOf(entry.Function).Behavior = behavior;
}
