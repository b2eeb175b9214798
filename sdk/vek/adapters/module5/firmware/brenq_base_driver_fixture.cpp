#include "module5/firmware/brenq_base_driver_fixture.h"

#include <cstdarg>
#include <utility>

#include "machine/models/brenq/command_model.h"
#include "module5/brenq_function_table.h"
#include "vek/os.h"

namespace {

enum : uint32_t { FIRST, FURTHER, LAST, SINGLE, CHECKSUM };
enum : uint8_t { IDLE = 0, WRITING = 2, BUSY = 3, BUSY_WRITING = 4 };

constexpr uint16_t kLock = 0x0008;
constexpr uint16_t kUnlock = 0x0009;
constexpr uint16_t kRead = 0x0701;
constexpr uint16_t kErase = 0x0702;
constexpr uint16_t kWrite = 0x0703;

constexpr uint32_t kPage = 4096;
constexpr uint32_t kChecksumOffset = 2 * 0x3F;

__attribute__((format(printf, 1, 2))) std::string Text(const char* format, ...) {
    char text[48];
    va_list arguments;
    va_start(arguments, format);
    FormatTextList(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

BRENQ_MODEL_DESCRIPTOR LockCommand(uint16_t opcode) {
    BRENQ_MODEL_DESCRIPTOR request;
    request.Put(2, 2, opcode);
    request.Put(16, 2, 1);  // the NVM
    request.Put(18, 2, 2);  // for writing
    return request;
}

}  // namespace

VEK_STATUS TEST_BASE_DRIVER::Admit(const std::string& request) {
    if (Device == nullptr) return VEK_NOT_IMPLEMENTED;
    if (request != "word") requests_ += request + " ";
    const VEK_STATUS refusal = Refuse ? Refuse(request) : VEK_SUCCESS;
    if (refusal != VEK_SUCCESS || !IsBusy()) return refusal;
    ++Premature;
    return VEK_FLASH_BUSY;
}

VEK_STATUS TEST_BASE_DRIVER::BusyAfter(VEK_STATUS status) {
    if (status == VEK_SUCCESS) busy_until_ = MachineTime() + BusyUs;
    return status;
}

VEK_STATUS TEST_BASE_DRIVER::Transfer(uint16_t opcode, bool last, uint8_t pointer_word,
                                      uint32_t offset, std::span<uint8_t> data) {
    if (BrenqModelRunCommand(Device, LockCommand(kLock)).ReturnValue() != 0) return VEK_FLASH_BUSY;
    BRENQ_MODEL_DESCRIPTOR request;
    request.Put(0, 2, opcode == kWrite ? 0x1400 : 0x1000);
    request.Put(2, 2, opcode);
    request.Put(4, 2, data.size());
    request.Put(16, 1, last);
    request.Put(17, 1, pointer_word);
    request.Put(18, 2, data.size());
    request.Put(20, 4, offset);
    const uint16_t result = BrenqModelRunCommand(Device, request, data).ReturnValue();
    BrenqModelRunCommand(Device, LockCommand(kUnlock));
    if (result == BRENQ_MODEL_DONE) return VEK_SUCCESS;
    return result == BRENQ_MODEL_READ_ONLY ? VEK_FLASH_REGION_PROTECTED : VEK_IO_FAILURE;
}

VEK_STATUS TEST_BASE_DRIVER::Read(uint8_t pointer_word, uint32_t offset, void* buffer,
                                  uint32_t bytes) {
    VEK_STATUS status = Admit(Text("read:%X:%X+%X", pointer_word, offset, bytes));
    if (status != VEK_SUCCESS) return status;
    if (bytes > kPage) return VEK_INVALID_PARAMETER;
    const std::span data(static_cast<uint8_t*>(buffer), bytes);
    const uint32_t in_page = std::min(bytes, kPage - offset % kPage);
    status = Transfer(kRead, true, pointer_word, offset, data.first(in_page));
    if (status != VEK_SUCCESS || in_page == bytes) return status;
    return Transfer(kRead, true, pointer_word, offset + in_page, data.subspan(in_page));
}

VEK_STATUS TEST_BASE_DRIVER::ReadWord(uint32_t word, uint16_t* value) {
    const VEK_STATUS status = Admit("word");
    if (status != VEK_SUCCESS) return status;
    return Transfer(kRead, true, 0, 2 * word, {reinterpret_cast<uint8_t*>(value), sizeof *value});
}

VEK_STATUS TEST_BASE_DRIVER::Write(uint32_t command, uint8_t pointer_word, uint32_t offset,
                                   const void* data, uint32_t bytes) {
    VEK_STATUS status = Admit(Text("write%X:%X:%X+%X", command, pointer_word, offset, bytes));
    if (status != VEK_SUCCESS) return status;
    if (command == LAST && bytes == 1) {  // the write is given up
        InWrite = false;
        return VEK_SUCCESS;
    }
    // Only in the shadow RAM may a write begin with a further command.
    if (InWrite ? command == FIRST || command == SINGLE : command == FURTHER && pointer_word != 0) {
        return VEK_INVALID_PARAMETER;
    }
    const auto* first = static_cast<const uint8_t*>(data);
    std::vector<uint8_t> copy(first, first + bytes);
    if (command == CHECKSUM) {
        const uint16_t checksum = BrenqModelChecksum(Device);
        copy = {static_cast<uint8_t>(checksum), static_cast<uint8_t>(checksum >> 8)};
        offset = kChecksumOffset;
    }
    status = Transfer(kWrite, command >= LAST, pointer_word, offset, copy);
    if (status == VEK_SUCCESS) InWrite = command < LAST;
    return BusyAfter(status);
}

VEK_STATUS TEST_BASE_DRIVER::Erase(uint8_t pointer_word, uint32_t pages) {
    const VEK_STATUS status = Admit(Text("erase:%X*%X", pointer_word, pages));
    return status != VEK_SUCCESS ? status : BusyAfter(Transfer(kErase, true, pointer_word, 0, {}));
}

VEK_STATUS TEST_BASE_DRIVER::GetStatus(uint8_t* answer) {
    const VEK_STATUS refusal = Refuse ? Refuse("status") : VEK_SUCCESS;
    if (refusal != VEK_SUCCESS) return refusal;
    const uint8_t ready = InWrite ? WRITING : IDLE;
    const uint8_t busy = InWrite ? BUSY_WRITING : BUSY;
    *answer = StatusByte.value_or(IsBusy() ? busy : ready);
    return VEK_SUCCESS;
}

VEK_STATUS TEST_BASE_DRIVER::SendAdminCommand(const void* block, uint32_t bytes) {
    BRENQ_MODEL_DESCRIPTOR request;
    std::memcpy(&request, block, sizeof request);
    const VEK_STATUS status = Admit(Text("admin:%X", request.Opcode()));
    if (status != VEK_SUCCESS) return status;
    if (bytes != sizeof request + request.Length()) return VEK_INVALID_PARAMETER;
    const auto* first = static_cast<const uint8_t*>(block);
    write_back_.assign(first, first + bytes);
    const BRENQ_MODEL_DESCRIPTOR answer =
        BrenqModelRunCommand(Device, request, std::span(write_back_).subspan(sizeof request));
    std::memcpy(write_back_.data(), &answer, sizeof answer);
    return BusyAfter(VEK_SUCCESS);
}

VEK_STATUS TEST_BASE_DRIVER::GetAdminWriteBack(void* block, uint32_t bytes) {
    const VEK_STATUS status = Admit(Text("fetch:%X", bytes));
    if (status != VEK_SUCCESS) return status;
    if (bytes > write_back_.size()) return VEK_INVALID_PARAMETER;
    std::memcpy(block, write_back_.data(), bytes);
    return VEK_SUCCESS;
}

std::string TEST_BASE_DRIVER::Requests() { return std::exchange(requests_, ""); }

// The operating-system layer never finds a base driver, so it is entered afterwards.
BRENQ_DRIVERLESS_BENCH::BRENQ_DRIVERLESS_BENCH(const std::string& settings) : Adapter(settings) {
    Driver.Device = Adapter.Device;
    Handle->BaseDriverIndex = 0;
    _VekBrenqFillFunctionTable(Handle, Handle->InitFlags);
}

void BRENQ_DRIVERLESS_BENCH::ExpectAtRest() const {
    EXPECT_FALSE(Driver.IsBusy());
    EXPECT_FALSE(Driver.InWrite);
    EXPECT_EQ(Driver.Premature, 0u);
    Adapter.ExpectAllGivenBack();
}
