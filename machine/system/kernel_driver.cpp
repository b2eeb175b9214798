/*
 * Answers the requests that a program sends to the simulated kernel driver. MachineDriverRequest
 * reads the envelope, FindRequest looks up the control code and number in kRequests, and the
 * handler found there reads its input from the block and writes the answer into the same bytes.
 * Handlers rely on the size check made before they run, so a row's BlockSize must cover the fixed
 * fields its handler touches. Ports, mappings, devices and marks belong to other parts of the
 * machine; the adapter contexts are kept here, behind a mutex.
 */
#include "machine/system/kernel_driver.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "machine/bus/mappings.h"
#include "machine/bus/memory.h"
#include "machine/bus/pci_bus.h"
#include "machine/computer.h"
#include "machine/events.h"
#include "machine/system/driver_service.h"

namespace {

constexpr uint32_t kDone = 0;
constexpr uint32_t kFailed = 1;
constexpr uint32_t kTooLittleSpace = 0xC86A'0002;
constexpr uint32_t kNoSuchSlot = 0xC86A'4006;

// The request's number is at byte 0, the block's size at byte 8, and the block follows at byte 16.
constexpr uint32_t kEnvelopeBytes = 16;
constexpr uint32_t kLocationBytes = 264;
constexpr uint32_t kConfigHeaderBytes = 256;

// A field of a block, which may lie at any address.
template <typename VALUE>
struct FIELD {
    uint32_t Offset;
};

// A view of the caller's memory that owns nothing. Set is const because it changes the bytes
// pointed to, not the view. Neither Get nor Set checks the offset against Size.
struct BLOCK {
    template <typename VALUE>
    VALUE Get(FIELD<VALUE> field) const {
        VALUE value;
        // A copy instead of a cast pointer, since the field may be unaligned for its type.
        std::memcpy(&value, Bytes + field.Offset, sizeof value);
        return value;
    }

    template <typename VALUE>
    void Set(FIELD<VALUE> field, std::type_identity_t<VALUE> value) const {
        // The field alone decides the width. type_identity_t keeps `value` out of the deduction,
        // so a plain 1 can be stored into a one-byte field.
        std::memcpy(Bytes + field.Offset, &value, sizeof value);
    }

    uint8_t* Bytes;
    uint32_t Size;
};

constexpr FIELD<uint64_t> ENVELOPE_NUMBER{0};
constexpr FIELD<uint32_t> ENVELOPE_BLOCK_SIZE{8};

constexpr FIELD<uint32_t> STATUS{0};  // of every block that has one

// ---- Ports and registers

constexpr FIELD<uint64_t> ACCESS_VALUE_READ{0};
// Shares byte 0 with the value read: a read answers with eight bytes there, a write with this one
// byte.
constexpr FIELD<uint8_t> ACCESS_DONE{0};
constexpr FIELD<uint64_t> ACCESS_PORT{8};
// The same bytes as ACCESS_PORT, which is why the register requests can log their address through
// that field.
constexpr FIELD<void*> ACCESS_ADDRESS{8};

template <typename VALUE>
constexpr FIELD<VALUE> ACCESS_VALUE_WRITTEN{16};

template <typename VALUE>
void ReadPort(BLOCK block) {
    // VALUE sets the width of the access. The answer always fills eight bytes, so nothing of the
    // old content remains beside a narrow value.
    block.Set(ACCESS_VALUE_READ, MachineReadPort(block.Get(ACCESS_PORT), sizeof(VALUE)));
}

template <typename VALUE>
void WritePort(BLOCK block) {
    MachineWritePort(block.Get(ACCESS_PORT), sizeof(VALUE), block.Get(ACCESS_VALUE_WRITTEN<VALUE>));
    block.Set(ACCESS_DONE, 1);
}

template <typename VALUE>
void ReadRegister(BLOCK block) {
    const void* address = block.Get(ACCESS_ADDRESS);
    // The request still counts as served, but the block stays as it was sent.
    if (address == nullptr) return;
    block.Set(ACCESS_VALUE_READ, MachineReadMapped(address, sizeof(VALUE)));
}

template <typename VALUE>
void WriteRegister(BLOCK block) {
    void* address = block.Get(ACCESS_ADDRESS);
    // Nothing is written and ACCESS_DONE isn't set, so that byte keeps what the caller put there.
    if (address == nullptr) return;
    MachineWriteMapped(address, sizeof(VALUE), block.Get(ACCESS_VALUE_WRITTEN<VALUE>));
    block.Set(ACCESS_DONE, 1);
}

// ---- Mappings and DMA memory

constexpr FIELD<void*> MAP_ADDRESS{8};
constexpr FIELD<uint64_t> MAP_PHYSICAL{16};
constexpr FIELD<uint32_t> MAP_LENGTH{24};

void Map(BLOCK block) {
    void* address = MachineMap(block.Get(MAP_PHYSICAL), block.Get(MAP_LENGTH));
    block.Set(MAP_ADDRESS, address);
    // On failure the caller gets both a null address and kFailed.
    block.Set(STATUS, address != nullptr ? kDone : kFailed);
}

void Unmap(BLOCK block) {
    // The address lies where Map put it, so a block that Map answered can be sent back unchanged.
    block.Set(STATUS, MachineUnmap(block.Get(MAP_ADDRESS)) ? kDone : kFailed);
}

constexpr FIELD<void*> DMA_ADDRESS{0};
constexpr FIELD<uint32_t> DMA_SIZE{8};
constexpr FIELD<uint32_t> DMA_ALIGNMENT{12};
constexpr FIELD<uint64_t> DMA_PHYSICAL{16};

constexpr uint32_t kLargestDmaBlock = 0x2'0000;

void AllocateDma(BLOCK block) {
    uint64_t physical = 0;
    const uint32_t size = block.Get(DMA_SIZE);
    // A block of exactly 0x20000 bytes is still allowed. A larger one gets a null address and the
    // physical address 0; there is no status field to tell of it.
    block.Set(DMA_ADDRESS, size <= kLargestDmaBlock
                               ? MachineAllocateDma(size, block.Get(DMA_ALIGNMENT), &physical)
                               : nullptr);
    block.Set(DMA_PHYSICAL, physical);
}

// Reads the address from byte 0, where AllocateDma leaves it.
void FreeDma(BLOCK block) { MachineFreeDma(block.Get(DMA_ADDRESS)); }

constexpr FIELD<uint64_t> TRANSLATE_PHYSICAL{0};
constexpr FIELD<void*> TRANSLATE_ADDRESS{8};

void Translate(BLOCK block) {
    block.Set(TRANSLATE_PHYSICAL, MachineBusAddress(block.Get(TRANSLATE_ADDRESS)));
}

// Fill takes one byte from where Copy has its source address; destination and length are the same
// fields for both.
constexpr FIELD<uint8_t> FILL_VALUE{0};
constexpr FIELD<void*> COPY_SOURCE{0};
constexpr FIELD<void*> COPY_DESTINATION{8};
constexpr FIELD<uint64_t> COPY_LENGTH{16};

void Fill(BLOCK block) {
    MachineFillMapped(block.Get(COPY_DESTINATION), block.Get(FILL_VALUE), block.Get(COPY_LENGTH));
}

void Copy(BLOCK block) {
    MachineCopyMapped(block.Get(COPY_DESTINATION), block.Get(COPY_SOURCE), block.Get(COPY_LENGTH));
}

// ---- Other calls

constexpr FIELD<uint32_t> DELAY_MICROSECONDS{0};
constexpr FIELD<uint8_t> DEBUG_OUTPUT_ON{0};
constexpr uint32_t kDebugTextOffset = 4;
constexpr uint32_t kDebugTextLength = 199;

void Delay(BLOCK block) { MachineDelay(block.Get(DELAY_MICROSECONDS)); }

// For the calls that nobody has given a meaning.
template <typename RESULT>
void AnswerZero(BLOCK block) {
    // RESULT sets how many bytes are cleared; the rest of the block stays as sent.
    block.Set(FIELD<RESULT>{0}, 0);
}

void PrintDebugText(BLOCK block) {
    // One byte longer than the text and zeroed, so a text that fills all 199 bytes is still
    // terminated. The block needs 4 + 199 = 203 bytes, within the 204 that its row demands.
    char text[kDebugTextLength + 1] = {};
    std::memcpy(text, block.Bytes + kDebugTextOffset, kDebugTextLength);
    MachineTellDebugger(text);
    block.Set(STATUS, kDone);
}

void SwitchDebugOutput(BLOCK block) {
    MachineSystem().DriverDebugOutput = block.Get(DEBUG_OUTPUT_ON) != 0;
}

// ---- PCI

// The first word of a location record; the driver looks at no other.
MACHINE_PLACE PlaceOfSlot(uint32_t slot) {
    // Bus in bits 0 to 7, device in 8 to 12, function in 13 to 15, segment in 24 to 31; the bits
    // between are ignored. 0x01004302 is segment 1, bus 2, device 3, function 2.
    return {.Segment = static_cast<uint8_t>(slot >> 24),
            .Bus = static_cast<uint8_t>(slot),
            .Device = static_cast<uint8_t>(slot >> 8 & 0x1F),
            .Function = static_cast<uint8_t>(slot >> 13 & 0x7)};
}

uint32_t SlotOfPlace(MACHINE_PLACE place) {
    // The inverse of PlaceOfSlot. The segment is widened first, because shifting one of 128 or
    // more by 24 would not fit a signed int.
    return uint32_t{place.Segment} << 24 | place.Function << 13 | place.Device << 8 | place.Bus;
}

std::vector<uint32_t> PresentSlots() {
    std::vector<uint32_t> slots;
    for (const MACHINE_DEVICE* device : MachineDevices()) {
        // A device without power is left out of both the count and the list.
        if (MachineHasPower(device)) slots.push_back(SlotOfPlace(device->Place));
    }
    return slots;
}

constexpr FIELD<uint16_t> FUNCTION_COUNT{0};
constexpr FIELD<uint16_t> LIST_COUNT{4};
constexpr uint32_t kListOffset = 8;

// The list is gathered anew by ListFunctions, so the two can differ if devices or their power
// change in between.
void CountFunctions(BLOCK block) { block.Set(FUNCTION_COUNT, PresentSlots().size()); }

// Records beyond the last function are zeros.
void ListFunctions(BLOCK block) {
    const uint32_t wanted = block.Get(LIST_COUNT);
    // One record needs 8 + 264 = 272 bytes, the least size in the request's row; more records need
    // a larger block. The count comes from a 16-bit field, so the product can't overflow 32 bits.
    if (kListOffset + wanted * kLocationBytes > block.Size) {
        return block.Set(STATUS, kTooLittleSpace);
    }
    std::memset(block.Bytes + kListOffset, 0, wanted * kLocationBytes);
    const std::vector<uint32_t> slots = PresentSlots();
    // Stops at the shorter of the two: surplus functions are dropped without an error. Of each
    // record just the first word is filled.
    for (uint32_t i = 0; i < wanted && i < slots.size(); ++i) {
        block.Set(FIELD<uint32_t>{kListOffset + i * kLocationBytes}, slots[i]);
    }
    block.Set(STATUS, kDone);
}

constexpr FIELD<uint32_t> CONFIG_SLOT{8};
// Follows the location record: 8 + 264 = 272.
constexpr FIELD<uint32_t> CONFIG_DWORD{272};  // an index, not a byte offset
constexpr FIELD<uint32_t> CONFIG_VALUE{276};
constexpr FIELD<uint8_t> MASKED_CONFIG_BYTES{276};
constexpr FIELD<uint32_t> MASKED_CONFIG_VALUE{280};

MACHINE_DEVICE* AddressedFunction(BLOCK block) {
    return MachineDeviceAt(PlaceOfSlot(block.Get(CONFIG_SLOT)));
}

// Sets the status. An absent function is no failure: it reads all ones.
std::optional<uint32_t> AdmitConfigAccess(BLOCK block) {
    const uint32_t dword = block.Get(CONFIG_DWORD);
    // The machine can be set to refuse these requests with a status of its own, which takes
    // precedence over the range check.
    uint32_t status = MachineSystem().ConfigRequestStatus;
    if (status == kDone && dword >= MACHINE_CONFIG_BYTES / 4) status = kFailed;
    block.Set(STATUS, status);
    if (status != kDone) return std::nullopt;
    // The index 4 becomes the byte offset 16. The callers go on only if they get an offset, so a
    // refused request touches no register.
    return dword * 4;
}

void ReadConfigHeader(BLOCK block) {
    MACHINE_DEVICE* device = AddressedFunction(block);
    // Unlike the single accesses, reading the header treats an absent or unpowered function as an
    // error. It also takes no notice of ConfigRequestStatus.
    if (device == nullptr || !MachineHasPower(device)) return block.Set(STATUS, kNoSuchSlot);
    // Makes 64 reads of four bytes each. They fill the block from byte 276 to 531, within the 536
    // that the row demands.
    for (uint32_t offset = 0; offset < kConfigHeaderBytes; offset += 4) {
        block.Set(FIELD<uint32_t>{CONFIG_VALUE.Offset + offset},
                  MachineReadConfig(device, offset, 4));
    }
    block.Set(STATUS, kDone);
}

void ReadConfig(BLOCK block) {
    const auto offset = AdmitConfigAccess(block);
    if (offset) block.Set(CONFIG_VALUE, MachineReadConfig(AddressedFunction(block), *offset, 4));
}

void WriteConfig(BLOCK block) {
    const auto offset = AdmitConfigAccess(block);
    if (offset) MachineWriteConfig(AddressedFunction(block), *offset, 4, block.Get(CONFIG_VALUE));
}

void WriteConfigMasked(BLOCK block) {
    const auto offset = AdmitConfigAccess(block);
    if (!offset) return;
    MACHINE_DEVICE* device = AddressedFunction(block);
    // Each of the low four bits selects one byte. With 0b0101 and the value 0x44332211, 0x11 goes
    // to the offset and 0x33 to the offset + 2. With no bit set nothing is written, yet the status
    // is kDone.
    const uint32_t selected = block.Get(MASKED_CONFIG_BYTES) & 0xF;
    const uint32_t value = block.Get(MASKED_CONFIG_VALUE);
    // A full mask makes one access of four bytes, not four of one byte.
    if (selected == 0xF) return MachineWriteConfig(device, *offset, 4, value);
    for (uint32_t byte = 0; byte < 4; ++byte) {
        if (selected >> byte & 1) MachineWriteConfig(device, *offset + byte, 1, value >> 8 * byte);
    }
}

// ---- Adapter contexts and their interrupts

struct CONTEXT {
    // Null until the driver is told a location. Then any function's interrupt counts.
    MACHINE_DEVICE* Device = nullptr;
    std::optional<uint64_t> InterruptsSeen;  // nothing: not set up
};

// Next only rises, so the number of a released context isn't given out again and later requests
// with it find nothing. Mutex guards both Next and Open.
struct CONTEXTS {
    std::mutex Mutex;
    uint64_t Next = 0xC0'0001;
    std::map<uint64_t, CONTEXT> Open;
};

// Calls `use` if the context exists, and answers whether it does.
template <typename USE>
bool WithContext(uint64_t number, USE use) {
    CONTEXTS& contexts = MachinePart<CONTEXTS>();
    const std::lock_guard lock(contexts.Mutex);
    const auto found = contexts.Open.find(number);
    if (found == contexts.Open.end()) return false;
    // Runs with the mutex held, so that the context can't be released meanwhile. `use` must
    // therefore not call WithContext or take this mutex itself.
    use(found->second);
    return true;
}

constexpr FIELD<uint64_t> CONTEXT_NUMBER{0};
constexpr FIELD<uint32_t> CONTEXT_SLOT{8};
constexpr uint32_t kContextPathOffset = 8;

void CreateContext(BLOCK block) {
    CONTEXTS& contexts = MachinePart<CONTEXTS>();
    const std::lock_guard lock(contexts.Mutex);
    contexts.Open[contexts.Next] = {};
    block.Set(CONTEXT_NUMBER, contexts.Next++);
}

void ReleaseContext(BLOCK block) {
    CONTEXTS& contexts = MachinePart<CONTEXTS>();
    const std::lock_guard lock(contexts.Mutex);
    // Erasing a number that isn't open does nothing, so a second release is harmless.
    contexts.Open.erase(block.Get(CONTEXT_NUMBER));
}

void LocateContext(BLOCK block) {
    MACHINE_DEVICE* device = MachineDeviceAt(PlaceOfSlot(block.Get(CONTEXT_SLOT)));
    // A slot without a device stores null, which puts the context back to having no location. An
    // unknown context number is passed over, as this request has no status.
    WithContext(block.Get(CONTEXT_NUMBER), [&](CONTEXT& context) { context.Device = device; });
}

void ReportPath(BLOCK block) {
    WithContext(block.Get(CONTEXT_NUMBER), [&](const CONTEXT& context) {
        const std::string path = context.Device ? MachineKernelPath(context.Device) : "";
        char* text = reinterpret_cast<char*>(block.Bytes + kContextPathOffset);
        // Cuts the path to leave room for the terminator: a block of 272 bytes takes 263
        // characters. The row's least size keeps the subtraction from going below zero.
        text[path.copy(text, block.Size - kContextPathOffset - 1)] = '\0';
    });
}

constexpr FIELD<uint8_t> INTERRUPT_OCCURRED{4};
constexpr FIELD<uint64_t> INTERRUPT_CONTEXT{8};

template <typename USE>
void InterruptRequest(BLOCK block, USE use) {
    // The status tells only whether the context exists, not whether its interrupt is set up.
    block.Set(STATUS, WithContext(block.Get(INTERRUPT_CONTEXT), use) ? kDone : kFailed);
}

void SetUpInterrupt(BLOCK block) {
    InterruptRequest(block, [](CONTEXT& context) {
        // The present count is the starting point, so interrupts from before the setup aren't
        // reported.
        context.InterruptsSeen = MachineInterruptCount(context.Device);
    });
}

// Since the last time that it was asked.
void AskForInterrupt(BLOCK block) {
    InterruptRequest(block, [&](CONTEXT& context) {
        // Before the setup and after the teardown the answer byte stays as it was sent.
        if (!context.InterruptsSeen) return;
        const uint64_t count = MachineInterruptCount(context.Device);
        // Several interrupts between two questions are reported once: if the count went from 5 to
        // 7, the first question gets 1 and the next gets 0.
        block.Set(INTERRUPT_OCCURRED, count != context.InterruptsSeen);
        context.InterruptsSeen = count;
    });
}

void TearDownInterrupt(BLOCK block) {
    // The context stays open and keeps its device, so the interrupt can be set up again.
    InterruptRequest(block, [](CONTEXT& context) { context.InterruptsSeen.reset(); });
}

// ---- Users

constexpr FIELD<uint32_t> USE_COUNT{0};
constexpr FIELD<uint32_t> MARK_SLOT{0};
// The location record lies at byte 0 here, not at byte 8 as in the configuration requests, so the
// answer follows at byte 264 and the wish at 265.
constexpr FIELD<uint8_t> MARK_ANSWER{kLocationBytes};
constexpr FIELD<uint8_t> MARK_IN_USE{kLocationBytes + 1};

void CountUsers(BLOCK block) { block.Set(USE_COUNT, MachineDriverUseCount()); }

void Mark(BLOCK block) {
    block.Set(MARK_ANSWER,
              MachineMarkInUse(PlaceOfSlot(block.Get(MARK_SLOT)), block.Get(MARK_IN_USE) != 0));
}

void AskForMark(BLOCK block) {
    block.Set(MARK_ANSWER, MachineIsMarkedInUse(PlaceOfSlot(block.Get(MARK_SLOT))));
}

// ---- The requests

template <auto FIELD_TO_LOG>
uint64_t Logs(BLOCK block) {
    // Makes a plain function of a field, so that a row of the table can name what to log. It reads
    // the block before the request is served and so sees the input, not the answer.
    return block.Get(FIELD_TO_LOG);
}

// BlockSize is the least size accepted; larger blocks are served too. Without LoggedValue the log
// gets 0.
struct REQUEST {
    uint64_t Number;  // with its group, as in the log
    uint32_t BlockSize;
    void (*Serve)(BLOCK block);
    uint64_t (*LoggedValue)(BLOCK block) = nullptr;
};

// By number. An access logs its port or, from the same field, its address.
constexpr REQUEST kRequests[] = {
    {MACHINE_OS_CALL + 1, 16, ReadPort<uint8_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 2, 16, ReadPort<uint16_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 3, 16, ReadPort<uint32_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 7, 24, WritePort<uint8_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 8, 24, WritePort<uint16_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 9, 24, WritePort<uint32_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 13, 16, ReadRegister<uint8_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 14, 16, ReadRegister<uint16_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 15, 16, ReadRegister<uint32_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 19, 24, WriteRegister<uint8_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 20, 24, WriteRegister<uint16_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 21, 24, WriteRegister<uint32_t>, Logs<ACCESS_PORT>},
    {MACHINE_OS_CALL + 25, 40, Map, Logs<MAP_LENGTH>},
    {MACHINE_OS_CALL + 26, 40, Unmap, Logs<MAP_LENGTH>},
    {MACHINE_OS_CALL + 27, 8, AnswerZero<uint64_t>},
    {MACHINE_DELAY_REQUEST, 4, Delay, Logs<DELAY_MICROSECONDS>},
    {MACHINE_OS_CALL + 37, 24, Translate},
    {MACHINE_OS_CALL + 38, 32, AllocateDma, Logs<DMA_SIZE>},
    {MACHINE_OS_CALL + 39, 16, FreeDma},
    {MACHINE_OS_CALL + 40, 16, AnswerZero<uint32_t>},
    {MACHINE_OS_CALL + 41, 16, AnswerZero<uint32_t>},
    {MACHINE_OS_CALL + 42, 24, AnswerZero<uint32_t>},
    {MACHINE_OS_CALL + 47, 204, PrintDebugText},
    {MACHINE_OS_CALL + 48, 24, Fill, Logs<COPY_LENGTH>},
    {MACHINE_OS_CALL + 49, 24, Copy, Logs<COPY_LENGTH>},
    {MACHINE_OS_CALL + 50, 24, Copy, Logs<COPY_LENGTH>},
    {MACHINE_OS_CALL + 51, 24, Copy, Logs<COPY_LENGTH>},
    {MACHINE_OS_CALL + 54, 1, SwitchDebugOutput, Logs<DEBUG_OUTPUT_ON>},
    {MACHINE_OS_CALL + 55, 32, AllocateDma, Logs<DMA_SIZE>},
    {MACHINE_OS_CALL + 56, 16, FreeDma},
    {MACHINE_OS_CALL + 57, 40, Map, Logs<MAP_LENGTH>},
    {MACHINE_OS_CALL + 58, 40, Unmap, Logs<MAP_LENGTH>},
    {MACHINE_OS_CALL + 59, 24, Translate},
    {MACHINE_PCI_REQUEST + 1, 2, CountFunctions},
    {MACHINE_PCI_REQUEST + 2, 272, ListFunctions},
    {MACHINE_PCI_REQUEST + 3, 536, ReadConfigHeader},
    {MACHINE_PCI_REQUEST + 4, 280, ReadConfig, Logs<CONFIG_DWORD>},
    {MACHINE_PCI_REQUEST + 5, 280, WriteConfig, Logs<CONFIG_DWORD>},
    {MACHINE_PCI_REQUEST + 6, 288, WriteConfigMasked, Logs<CONFIG_DWORD>},
    {MACHINE_INTERRUPT_REQUEST + 1, 16, SetUpInterrupt},
    {MACHINE_INTERRUPT_REQUEST + 2, 16, AskForInterrupt},
    {MACHINE_INTERRUPT_REQUEST + 3, 16, TearDownInterrupt},
    {MACHINE_ADAPTER_REQUEST + 1, 272, LocateContext},
    {MACHINE_ADAPTER_REQUEST + 2, 272, ReportPath},
    {MACHINE_ADAPTER_REQUEST + 3, 8, CreateContext},
    {MACHINE_ADAPTER_REQUEST + 4, 8, ReleaseContext},
    {MACHINE_ADAPTER_REQUEST + 6, 4, CountUsers},
    {MACHINE_ADAPTER_REQUEST + 7, 272, Mark, Logs<MARK_IN_USE>},
    {MACHINE_ADAPTER_REQUEST + 8, 272, AskForMark},
};
// FindRequest searches by halves, so a row out of order could make requests unfindable. The check
// stops the build instead.
static_assert(std::ranges::is_sorted(kRequests, {}, &REQUEST::Number));

constexpr uint32_t ControlCode(uint32_t function) {
    constexpr uint32_t kUnbuffered = 3;
    // Laid out like a Windows control code: device type from bit 16, function from bit 2, transfer
    // method in the lowest two bits. The function 0x801 gives 0x2007 in the low half.
    return MACHINE_MAKER_VENDOR_ID << 16 | function << 2 | kUnbuffered;
}

constexpr struct {
    uint32_t ControlCode;
    uint64_t Group;
} kGroups[] = {
    {ControlCode(0x801), MACHINE_OS_CALL},
    {ControlCode(0x802), MACHINE_PCI_REQUEST},
    {ControlCode(0x803), MACHINE_INTERRUPT_REQUEST},
    {ControlCode(0x804), MACHINE_ADAPTER_REQUEST},
};
// Relies on the groups being spaced evenly. A larger number would reach into the next group's
// requests under the wrong control code.
constexpr uint64_t kNumbersPerGroup = MACHINE_PCI_REQUEST - MACHINE_OS_CALL;

const REQUEST* FindRequest(uint32_t control_code, uint64_t number) {
    for (const auto& group : kGroups) {
        if (group.ControlCode != control_code || number >= kNumbersPerGroup) continue;
        const uint64_t wanted = group.Group + number;
        const REQUEST* found = std::ranges::lower_bound(kRequests, wanted, {}, &REQUEST::Number);
        // lower_bound gives the first row that isn't smaller, which for an unassigned number is a
        // later request or the end.
        if (found != std::end(kRequests) && found->Number == wanted) return found;
    }
    return nullptr;
}

}  // namespace

bool MachineDriverRequest(uint32_t control_code, void* envelope, uint32_t length_sent) {
    if (envelope == nullptr) return false;
    const BLOCK header = {static_cast<uint8_t*>(envelope), kEnvelopeBytes};
    const uint64_t number = header.Get(ENVELOPE_NUMBER);
    // The block's size is the one that the envelope states; `length_sent` is recorded but plays no
    // part in the checks.
    const BLOCK block = {header.Bytes + kEnvelopeBytes, header.Get(ENVELOPE_BLOCK_SIZE)};
    const REQUEST* request = FindRequest(control_code, number);
    // Has to precede the recording and the serving, as both read the block up to
    // request->BlockSize.
    if (request == nullptr || block.Size < request->BlockSize) return false;

    if (MachineIsWatched()) {
        MACHINE_SENT_REQUEST sent = {control_code, number, block.Size, length_sent, {}};
        // Kept before serving, because the handlers write their answers over the input. Just the
        // row's BlockSize is copied, even if the block is larger.
        std::memcpy(sent.Block, block.Bytes, request->BlockSize);
        MachineKeepRequest(sent);
        const uint64_t value = request->LoggedValue ? request->LoggedValue(block) : 0;
        // An event made to fail ends the request here: the handler doesn't run and the block stays
        // unchanged, but the request has already been kept.
        if (MachineEventFails(MACHINE_REQUEST, nullptr, request->Number, value)) return false;
    }
    request->Serve(block);
    return true;
}

std::string MachineKernelPath(const MACHINE_DEVICE* device) {
    return "\\??\\Adapter-" + MachinePlaceText(device->Place);
}
