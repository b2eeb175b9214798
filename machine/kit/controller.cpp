#include "machine/models/brenq/controller.h"

#include <cstdio>
#include <cstdlib>

namespace brenq_model {
namespace {

std::recursive_mutex family_lock;

// The topics' tables, arranged for looking up.
struct DIRECTORY {
    std::vector<const REGISTER*> Registers;
    std::map<uint16_t, const FIRMWARE_COMMAND*> Commands;
};
uint16_t row_of_register[REGISTER_SPACE / 4];  // an index into DIRECTORY::Registers

[[noreturn]] void ListedTwice(const char* what, uint32_t number) {
    std::fprintf(stderr, "brenq model: %s 0x%X is listed twice\n", what, number);
    std::abort();
}

void List(DIRECTORY& directory, const REGISTER& row) {
    for (uint32_t i = 0; i < row.Count; i++) {
        const uint32_t offset = row.Offset + i * row.Stride;
        if (row_of_register[offset / 4] != 0) ListedTwice("register", offset);
        row_of_register[offset / 4] = static_cast<uint16_t>(directory.Registers.size());
    }
    directory.Registers.push_back(&row);
}

const DIRECTORY* NewDirectory() {
    static constexpr REGISTER kUnlisted;
    auto* directory = new DIRECTORY{{&kUnlisted}, {}};
    for (const TOPIC* topic : Topics()) {
        for (const REGISTER& row : topic->Registers) List(*directory, row);
        for (const FIRMWARE_COMMAND& row : topic->Commands) {
            const bool is_new = directory->Commands.emplace(row.Opcode, &row).second;
            if (!is_new) ListedTwice("command", row.Opcode);
        }
    }
    return directory;
}

const DIRECTORY& Directory() {
    static const DIRECTORY* const directory = NewDirectory();
    return *directory;
}

const REGISTER& RowOf(uint32_t offset) {
    const DIRECTORY& directory = Directory();
    return *directory.Registers[row_of_register[offset / 4]];
}

std::atomic<uint32_t>& CellOf(FUNCTION& function, const REGISTER& row, uint32_t offset) {
    return MachineCell(row.Shared ? function.Controller->Registers : function.Registers, offset);
}

void NoteNextDue(CONTROLLER& controller) {
    controller.NextDue = controller.Timers.empty() ? NEVER : controller.Timers.begin()->first;
}

bool IsTimerDue(const CONTROLLER& controller) {
    const uint64_t due = controller.NextDue.load(std::memory_order_relaxed);
    return due != NEVER && due <= MachineTime();
}

void RunDueTimers(CONTROLLER& controller) {
    while (IsTimerDue(controller)) {
        const auto timer = controller.Timers.extract(controller.Timers.begin());
        NoteNextDue(controller);
        timer.mapped().Action();
    }
}

void SetPowerOnValues(FUNCTION& function) {
    for (const REGISTER* row : Directory().Registers) {
        if (row->PowerOnValue == 0 || (row->Shared && !IsFirst(function))) continue;
        for (uint32_t i = 0; i < row->Count; i++) {
            CellOf(function, *row, row->Offset + i * row->Stride) = row->PowerOnValue;
        }
    }
}

}  // namespace

uint64_t Get(const uint8_t* record, BYTES field) {
    uint64_t value = 0;
    for (uint32_t i = 0; i < field.Size; i++) value |= uint64_t{record[field.At + i]} << 8 * i;
    return value;
}

void Put(uint8_t* record, BYTES field, uint64_t value) {
    for (uint32_t i = 0; i < field.Size; i++) {
        record[field.At + i] = static_cast<uint8_t>(value >> 8 * i);
    }
}

size_t STATES::NewSlot() {
    static size_t count;
    return count++;
}

void ReadOnly(FUNCTION& function, uint32_t offset, uint32_t value) {}

std::atomic<uint32_t>& Cell(FUNCTION& function, uint32_t offset) {
    return CellOf(function, RowOf(offset), offset);
}

uint32_t ReadRegister(FUNCTION& function, uint32_t offset) {
    const REGISTER& row = RowOf(offset);
    const uint32_t value =
        row.Read ? row.Read(function, offset) : CellOf(function, row, offset).load();
    const auto forced = function.Forced.find(offset);
    if (forced == function.Forced.end()) return value;
    return (value & ~forced->second.Mask) | (forced->second.Bits & forced->second.Mask);
}

void WriteRegister(FUNCTION& function, uint32_t offset, uint32_t value) {
    const REGISTER& row = RowOf(offset);
    if (row.Write) return row.Write(function, offset, value);
    CellOf(function, row, offset) = value;
}

const FIRMWARE_COMMAND* FindCommand(uint16_t opcode) {
    const auto& commands = Directory().Commands;
    const auto found = commands.find(opcode);
    return found == commands.end() ? nullptr : found->second;
}

void After(FUNCTION& function, uint64_t microseconds, std::function<void()> action) {
    if (microseconds == 0) return action();
    CONTROLLER& controller = *function.Controller;
    controller.Timers.emplace(MachineTime() + microseconds, TIMER{&function, std::move(action)});
    NoteNextDue(controller);
}

void ResetFunction(FUNCTION& function, RESET kind) {
    CONTROLLER& controller = *function.Controller;
    std::erase_if(controller.Timers,
                  [&](const auto& timer) { return timer.second.Owner == &function; });
    NoteNextDue(controller);
    if (kind == RESET::POWER) SetPowerOnValues(function);
    for (const TOPIC* topic : Topics()) {
        if (topic->Reset) topic->Reset(function, kind);
    }
}

void ResetController(CONTROLLER& controller, RESET kind) {
    for (FUNCTION* function : controller.Functions) ResetFunction(*function, kind);
}

ENTRY::ENTRY(MACHINE_DEVICE* device)
    : Lock(family_lock),
      Function(*static_cast<FUNCTION*>(device->Data)),
      Controller(*Function.Controller) {
    RunDueTimers(Controller);
}

// Acquire and release, for a head register tells that descriptors were written back.
uint32_t HostRead(FUNCTION& function, uint32_t offset) {
    const REGISTER& row = RowOf(offset);
    if (!row.Read && !function.HasForcedBits && !IsTimerDue(*function.Controller)) {
        return CellOf(function, row, offset).load(std::memory_order_acquire);
    }
    const ENTRY entry(function.Device);
    return ReadRegister(function, offset);
}

void HostWrite(FUNCTION& function, uint32_t offset, uint32_t value) {
    const REGISTER& row = RowOf(offset);
    if (!row.Write && !IsTimerDue(*function.Controller)) {
        return CellOf(function, row, offset).store(value, std::memory_order_release);
    }
    const ENTRY entry(function.Device);
    WriteRegister(function, offset, value);
}

}  // namespace brenq_model
