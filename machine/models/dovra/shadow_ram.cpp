// The NVM of K461 and K462: a shadow RAM before two banks of a flash, or one-time words. And the
// load request, by which a part without a flash brings its PHY's PLL up.
#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "machine/models/dovra/flash.h"
#include "machine/models/dovra/phy.h"
#include "machine/models/dovra/server_model.h"
#include "machine/parts/otp.h"

namespace dovra_model {
namespace {

constexpr uint32_t NVM_CONTROL = 0x10;
constexpr uint32_t UPDATE_DONE = Bit(26);
constexpr BITS ACTIVE_BANK = {25, 25};
constexpr uint32_t UPDATE = Bit(23);
constexpr uint32_t FLASH_DETECTED = Bit(19);
constexpr BITS SIZE_CODE = {14, 11};
constexpr uint32_t LOAD_DONE = Bit(9);
constexpr uint32_t PRESENT = Bit(8);

constexpr uint32_t FLASH_STATE = 0x1'2010;  // has ACTIVE_BANK too
constexpr uint32_t STATE_BUSY = Bit(22);
constexpr uint32_t STATE_FOUND = Bit(6);

constexpr uint32_t WORD_WRITE = 0x1'2018;
constexpr BITS WORD_DATA = {31, 16};
constexpr BITS WORD_ADDRESS = {15, 2};
constexpr uint32_t WORD_DONE = Bit(1);
constexpr uint32_t WORD_START = Bit(0);

constexpr uint32_t LOAD_REQUEST = 0x1'2024;
constexpr uint32_t LOAD_PLL = Bit(20);
constexpr BITS LOAD_WORD = {15, 4};
constexpr uint32_t AUTOLOAD_CONTROL_WORD = 0x0A;

constexpr uint32_t ONE_TIME_LOCKS = 0x1'2220;
constexpr uint32_t ONE_TIME_CONTROL = 0x1'2324;
constexpr uint32_t PROGRAM_ENABLE = 0x5456'0A10;
constexpr uint32_t ONE_TIME_BUSY = Bit(2);
constexpr uint32_t ONE_TIME_READY = Bit(0);
constexpr uint32_t ONE_TIME_DATA = 0x1'2120;
constexpr uint32_t ONE_TIME_DWORDS = 64;
constexpr BITS RECORD_VALUE = {31, 16};
constexpr BITS RECORD_ADDRESS = {15, 9};
constexpr BITS RECORD_TYPE = {2, 0};
constexpr uint32_t WORD_RECORD = 1;
constexpr uint32_t FURTHER_DWORDS[] = {0, 0, 1, 0, 8, 0, 0, 0};  // by type
constexpr uint32_t VERSION_DWORD = 61;

constexpr uint32_t WAKE_UP_CONTROL = 0x5800;
constexpr uint32_t RESOURCES = 0x5B5C;
constexpr uint32_t FIRMWARE_HAS_NVM = Bit(16);

constexpr uint32_t CONFIG_POWER = 0x44;
constexpr BITS POWER_STATE = {1, 0};
constexpr uint32_t D3 = 3;

constexpr uint32_t PLL_FREQUENCY = MachinePhyPlace(0xFC, 14);
constexpr uint16_t PLL_UNCONFIGURED = 0xFF;

constexpr uint32_t WORD_READ = 0x14;
constexpr uint32_t SIGNATURE_BYTE = 0x25;  // valid with 01 in its two highest bits

constexpr uint32_t BANK_BYTES = 4096;
constexpr uint32_t SHADOW_WORDS = BANK_BYTES / 2;

// What the chip itself keeps: its one-time dwords, their locks, and the number of the active bank.
constexpr uint32_t KEPT_LOCKS = 4 * ONE_TIME_DWORDS;
constexpr uint32_t KEPT_BANK = KEPT_LOCKS + ONE_TIME_DWORDS / 2;
constexpr uint32_t KEPT_BYTES = KEPT_BANK + 1;

constexpr uint32_t kUsualVersion = 1 << 23 | 0x12 << 3;  // 1.2 of image type 1
constexpr uint64_t kLoadUs = 1'500;
constexpr uint64_t kWordWriteUs = 8;
constexpr uint64_t kUpdateUs = 40 * MILLISECOND;

struct NVM {
    std::span<uint8_t> Flash;  // empty: none
    std::array<uint8_t, BANK_BYTES> Shadow = {};
    MACHINE_OTP OneTime;
    uint8_t* Bank = nullptr;
    bool Updating = false;
    bool InD3 = false;
    uint32_t LoadsForPll = 0;
};

NVM& NvmOf(FUNCTION& function) { return function.Controller->State.Of<NVM>(); }

BYTES Word(uint32_t word) { return {2 * (word % SHADOW_WORDS), 2}; }
BYTES Dword(uint32_t index) { return {4 * index, 4}; }

uint32_t ActiveBank(const NVM& nvm) { return *nvm.Bank & 1; }
std::span<uint8_t> Bank(const NVM& nvm, uint32_t bank) {
    return nvm.Flash.subspan(bank * BANK_BYTES, BANK_BYTES);
}

bool IsValid(const NVM& nvm, uint32_t bank) { return Bank(nvm, bank)[SIGNATURE_BYTE] >> 6 == 1; }

uint16_t ReadNvm(FUNCTION& function, uint32_t word) {
    const NVM& nvm = NvmOf(function);
    if (!nvm.Flash.empty()) return Get(nvm.Shadow.data(), Word(word));
    for (uint32_t index = 0; index < ONE_TIME_DWORDS; index++) {
        const uint32_t record = MachineOtpRead(&nvm.OneTime, index);
        const uint32_t type = RECORD_TYPE.Of(record);
        if (type == 0) break;
        if (type == WORD_RECORD && RECORD_ADDRESS.Of(record) == word)
            return RECORD_VALUE.Of(record);
        index += FURTHER_DWORDS[type];
    }
    return 0xFFFF;
}

// ---- Shadow RAM and flash

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    const NVM& nvm = NvmOf(function);
    return Cell(function, offset) | SIZE_CODE.With(std::countr_zero(SHADOW_WORDS) - 6) |
           (nvm.Flash.empty() ? 0 : FLASH_DETECTED | PRESENT) | ACTIVE_BANK.With(ActiveBank(nvm)) |
           (nvm.Updating ? 0 : UPDATE_DONE);
}

uint32_t ReadFlashState(FUNCTION& function, uint32_t offset) {
    const NVM& nvm = NvmOf(function);
    return (nvm.Flash.empty() ? 0 : STATE_FOUND) | ACTIVE_BANK.With(ActiveBank(nvm)) |
           (nvm.Updating ? STATE_BUSY : 0);
}

// The other bank is erased at once, and becomes the active one when it is complete. The old one
// then loses its signature.
void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    Store(function, offset, value);
    NVM& nvm = NvmOf(function);
    if (!(value & UPDATE) || nvm.Flash.empty() || std::exchange(nvm.Updating, true)) return;
    const uint32_t other = ActiveBank(nvm) ^ 1;
    std::ranges::fill(Bank(nvm, other), 0xFF);
    if (NvmStepFails(function)) return;
    After(function, kUpdateUs, [&nvm, other] {
        std::ranges::copy(nvm.Shadow, Bank(nvm, other).begin());
        *nvm.Bank = other;
        Bank(nvm, other ^ 1)[SIGNATURE_BYTE] &= 0x3F;
        nvm.Updating = false;
    });
}

void WriteWord(FUNCTION& function, uint32_t offset, uint32_t value) {
    Cell(function, offset) = value & ~(WORD_DONE | WORD_START);
    if (!(value & WORD_START) || NvmStepFails(function)) return;
    After(function, kWordWriteUs, [&function, offset, value] {
        Put(NvmOf(function).Shadow.data(), Word(WORD_ADDRESS.Of(value)), WORD_DATA.Of(value));
        Cell(function, offset) |= WORD_DONE;
    });
}

uint32_t ReadOneTime(FUNCTION& function, uint32_t offset) {
    return MachineOtpRead(&NvmOf(function).OneTime, (offset - ONE_TIME_DATA) / 4);
}

bool MayProgram(FUNCTION& function) { return Cell(function, ONE_TIME_CONTROL) == PROGRAM_ENABLE; }

void WriteOneTime(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (MayProgram(function))
        MachineOtpProgram(&NvmOf(function).OneTime, (offset - ONE_TIME_DATA) / 4, value);
}

uint32_t ReadLock(FUNCTION& function, uint32_t offset) {
    return MachineOtpLocked(&NvmOf(function).OneTime, (offset - ONE_TIME_LOCKS) / 4);
}

void WriteLock(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (MayProgram(function) && (value & 1))
        MachineOtpLock(&NvmOf(function).OneTime, (offset - ONE_TIME_LOCKS) / 4);
}

uint32_t ReadOneTimeControl(FUNCTION& function, uint32_t offset) {
    if (MachineOtpBusy(&NvmOf(function).OneTime)) return ONE_TIME_BUSY;
    return MayProgram(function) ? ONE_TIME_READY : 0;
}

// ---- The PLL

void ShowPll(FUNCTION& function) {
    const uint16_t mask = NvmOf(function).LoadsForPll != 0 ? PLL_UNCONFIGURED : 0;
    ForcePhyBits(function, PLL_FREQUENCY, {.Mask = mask, .Bits = mask});
}

// A PHY that may wake the host stays up in D3, and loads nothing.
void FollowPowerState(FUNCTION& function) {
    NVM& nvm = NvmOf(function);
    const bool in_d3 = POWER_STATE.Of(MachinePeekConfig(function.Device, CONFIG_POWER, 2)) == D3;
    if (!std::exchange(nvm.InD3, in_d3) || in_d3 || Cell(function, WAKE_UP_CONTROL) != 0) return;
    const uint32_t request = Cell(function, LOAD_REQUEST);
    if (LOAD_WORD.Of(request) != AUTOLOAD_CONTROL_WORD || !(request & LOAD_PLL)) return;
    if (nvm.LoadsForPll != 0) nvm.LoadsForPll--;
    ShowPll(function);
}

// ---- A new part

void FillOneTime(MACHINE_DEVICE* device, uint8_t* bytes, size_t size) {
    if (FlashBytes(FunctionOf(device)) != 0) return;
    uint8_t section[BANK_BYTES];
    FillNvmSection(section, device->Place, 0);
    for (uint32_t word = 0; word < 3; word++) {
        Put(bytes, Dword(word),
            RECORD_VALUE.With(Get(section, Word(word))) | RECORD_ADDRESS.With(word) | WORD_RECORD);
    }
    Put(bytes, Dword(VERSION_DWORD), kUsualVersion);
}

bool Create(FUNCTION& function) {
    PortOf(function).ReadNvm = ReadNvm;
    PortOf(function).ConfigWritten = FollowPowerState;
    if (!IsFirst(function)) return true;

    NVM& nvm = NvmOf(function);
    uint8_t* kept = MachineMapImage(function.Device, "eeprom", KEPT_BYTES, FillOneTime);
    if (kept == nullptr) return false;
    nvm.OneTime = {.Bytes = {kept, KEPT_LOCKS}, .Locks = {kept + KEPT_LOCKS, kept + KEPT_BANK}};
    nvm.Bank = kept + KEPT_BANK;
    nvm.Flash = FlashPartOf(function).Bytes;
    return true;
}

// A reset ends an update that is under way. Only the return of power fills the shadow RAM anew.
void Reset(FUNCTION& function, RESET kind) {
    NVM& nvm = NvmOf(function);
    nvm.Updating = false;
    After(function, kind == RESET::POWER ? 0 : kLoadUs,
          [&function] { Cell(function, NVM_CONTROL) |= LOAD_DONE; });
    if (!nvm.Flash.empty()) Cell(function, WORD_READ) = WORD_DONE | WORD_START;
    if (kind != RESET::POWER) return;
    nvm.InD3 = false;
    if (!nvm.Flash.empty()) {
        if (!IsValid(nvm, ActiveBank(nvm)) && IsValid(nvm, ActiveBank(nvm) ^ 1)) *nvm.Bank ^= 1;
        std::ranges::copy(Bank(nvm, ActiveBank(nvm)), nvm.Shadow.begin());
    }
    if (IsHeldByAnotherAgent(function, "nvm")) Cell(function, RESOURCES) |= FIRMWARE_HAS_NVM;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = NVM_CONTROL,
     .ReadOnly = BITS{26, 7}.Mask(),
     .Read = ReadControl,
     .Write = WriteControl},
    {.Offset = FLASH_STATE, .Read = ReadFlashState},
    {.Offset = WORD_WRITE, .Write = WriteWord},
    {.Offset = ONE_TIME_DATA, .Count = ONE_TIME_DWORDS, .Read = ReadOneTime, .Write = WriteOneTime},
    {.Offset = ONE_TIME_LOCKS, .Count = ONE_TIME_DWORDS / 2, .Read = ReadLock, .Write = WriteLock},
    {.Offset = ONE_TIME_CONTROL, .Read = ReadOneTimeControl},
};

}  // namespace

uint16_t ShadowWord(FUNCTION& function, uint32_t word) {
    return Get(NvmOf(function).Shadow.data(), Word(word));
}

void StoreInShadowAndBank(FUNCTION& function, uint32_t word, uint16_t value) {
    NVM& nvm = NvmOf(function);
    Put(nvm.Shadow.data(), Word(word), value);
    if (!nvm.Flash.empty()) Put(Bank(nvm, ActiveBank(nvm)).data(), Word(word), value);
}

extern const TOPIC kShadowRamTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace dovra_model

using namespace dovra_model;

std::span<uint8_t> DovraModelServerFlash(MACHINE_DEVICE* device) {
    return NvmOf(ENTRY(device).Function).Flash;
}

uint16_t DovraModelShadowWord(MACHINE_DEVICE* device, uint32_t word) {
    return ReadNvm(ENTRY(device).Function, word);
}

void DovraModelSetShadowWord(MACHINE_DEVICE* device, uint32_t word, uint16_t value) {
    const ENTRY entry(device);
    StoreInShadowAndBank(entry.Function, word, value);
}

void DovraModelSetOneTimeDword(MACHINE_DEVICE* device, uint32_t index, uint32_t value) {
    const ENTRY entry(device);
    Put(NvmOf(entry.Function).OneTime.Bytes.data(), Dword(index % ONE_TIME_DWORDS), value);
}

void DovraModelStopPll(MACHINE_DEVICE* device, uint32_t loads) {
    const ENTRY entry(device);
    NvmOf(entry.Function).LoadsForPll = loads;
    ShowPll(entry.Function);
}
