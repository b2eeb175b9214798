#include "machine/kit/controller.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "machine/bus/pci_bus.h"
#include "machine/kit/inspect.h"

namespace kit {

// A chip's tables, arranged for looking up.
struct DIRECTORY {
    uint16_t* RowOfRegister;  // indexes into Registers
    std::vector<const REGISTER*> Registers;
    std::map<uint16_t, const FIRMWARE_COMMAND*> Commands;
};

namespace {

constexpr uint64_t DATA_PORT = 4;

std::recursive_mutex models_lock;

[[noreturn]] void Mislisted(const CHIP& chip, const char* what, uint32_t number, const char* how) {
    std::fprintf(stderr, "%s model: %s 0x%X %s\n", chip.Name, what, number, how);
    std::abort();
}

void List(const CHIP& chip, DIRECTORY& directory, const REGISTER& row) {
    for (uint32_t i = 0; i < row.Count; i++) {
        const uint32_t offset = row.Offset + i * row.Stride;
        if (offset >= chip.RegisterSpace) Mislisted(chip, "register", offset, "lies outside");
        uint16_t& index = directory.RowOfRegister[offset / 4];
        if (index != 0) Mislisted(chip, "register", offset, "is listed twice");
        index = static_cast<uint16_t>(directory.Registers.size());
    }
    directory.Registers.push_back(&row);
}

const DIRECTORY& DirectoryOf(const CHIP& chip) {
    static constexpr REGISTER kUnlisted;
    static auto* const directories = new std::map<const CHIP*, DIRECTORY>;
    DIRECTORY& directory = (*directories)[&chip];
    if (directory.RowOfRegister != nullptr) return directory;

    // calloc leaves the pages of a large register space untouched.
    directory.RowOfRegister =
        static_cast<uint16_t*>(std::calloc(chip.RegisterSpace / 4, sizeof(uint16_t)));
    directory.Registers = {&kUnlisted};
    for (const TOPIC* topic : chip.Topics) {
        for (const REGISTER& row : topic->Registers) List(chip, directory, row);
        for (const FIRMWARE_COMMAND& row : topic->Commands) {
            const bool is_new = directory.Commands.emplace(row.Opcode, &row).second;
            if (!is_new) Mislisted(chip, "command", row.Opcode, "is listed twice");
        }
    }
    return directory;
}

const REGISTER& RowOf(const FUNCTION& function, uint32_t offset) {
    if (offset >= function.Chip->RegisterSpace) {
        Mislisted(*function.Chip, "register", offset, "lies outside");
    }
    return *function.Directory->Registers[function.Directory->RowOfRegister[offset / 4]];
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

void StartTimer(CONTROLLER& controller, uint64_t microseconds, TIMER timer) {
    if (microseconds == 0) return timer.Action();
    controller.Timers.emplace(MachineTime() + microseconds, std::move(timer));
    NoteNextDue(controller);
}

void RunDueTimers(CONTROLLER& controller) {
    while (IsTimerDue(controller)) {
        const auto timer = controller.Timers.extract(controller.Timers.begin());
        NoteNextDue(controller);
        timer.mapped().Action();
    }
}

void SetPowerOnValues(FUNCTION& function, bool shared_too) {
    for (const REGISTER* row : function.Directory->Registers) {
        if (row->PowerOnValue == 0 || (row->Shared && !shared_too)) continue;
        for (uint32_t i = 0; i < row->Count; i++) {
            CellOf(function, *row, row->Offset + i * row->Stride) = row->PowerOnValue;
        }
    }
}

CONTROLLER* NewController(const CHIP& chip) {
    auto* controller = new CONTROLLER;
    controller->Registers = MachineNewRegisters(chip.RegisterSpace);
    return controller;
}

// `visit` gets a register's offset, the bytes within it, and their place within the access.
template <typename VISIT>
void ForEachRegister(uint64_t offset, uint32_t bytes, VISIT visit) {
    for (uint32_t done = 0; done < bytes;) {
        const uint32_t within = (offset + done) % 4;
        const uint32_t size = std::min(4 - within, bytes - done);
        visit(offset + done - within, BITS{8 * (within + size) - 1, 8 * within}, 8 * done);
        done += size;
    }
}

// Acquire and release, for a head register tells that descriptors were written back.
uint32_t HostReadOne(FUNCTION& function, uint64_t offset, uint32_t lanes) {
    if (offset >= function.Chip->RegisterSpace) return ALL_BITS;
    const REGISTER& row = RowOf(function, offset);
    if (!row.Read && !row.ClearOnRead && !function.HasForcedBits &&
        !IsTimerDue(*function.Controller)) {
        return CellOf(function, row, offset).load(std::memory_order_acquire);
    }
    const ENTRY entry(function.Device);
    return ReadRegister(function, offset, lanes);
}

void HostWriteOne(FUNCTION& function, uint64_t offset, uint32_t value, uint32_t lanes) {
    if (offset >= function.Chip->RegisterSpace) return;
    const REGISTER& row = RowOf(function, offset);
    const bool plain = !row.Write && (row.ReadOnly | row.ClearOnOne | row.SelfClearing) == 0;
    if (plain && lanes == ALL_BITS && !IsTimerDue(*function.Controller)) {
        return CellOf(function, row, offset).store(value, std::memory_order_release);
    }
    const ENTRY entry(function.Device);
    WriteRegister(function, offset, value, lanes);
}

}  // namespace

size_t STATES::NewSlot() {
    static size_t count;
    return count++;
}

std::atomic<uint32_t>& Cell(FUNCTION& function, uint32_t offset) {
    return CellOf(function, RowOf(function, offset), offset);
}

void Store(FUNCTION& function, uint32_t offset, uint32_t value) {
    const REGISTER& row = RowOf(function, offset);
    std::atomic<uint32_t>& cell = CellOf(function, row, offset);
    const uint32_t stored = function.Lanes & ~(row.ReadOnly | row.ClearOnOne | row.SelfClearing);
    const uint32_t started = value & function.Lanes & row.SelfClearing;
    const uint32_t cleared = value & function.Lanes & row.ClearOnOne;
    cell = (cell & ~stored & ~cleared) | (value & stored) | started;
    if (started == 0) return;
    StartTimer(*function.Controller, row.Latency,
               {nullptr, [&cell, started] { cell &= ~started; }});
}

uint32_t ReadRegister(FUNCTION& function, uint32_t offset, uint32_t lanes) {
    const REGISTER& row = RowOf(function, offset);
    std::atomic<uint32_t>& cell = CellOf(function, row, offset);
    const uint32_t outer_lanes = std::exchange(function.Lanes, lanes);
    const uint32_t value = row.Read ? row.Read(function, offset) : cell.load();
    function.Lanes = outer_lanes;
    if (row.ClearOnRead) cell &= ~(row.ClearOnRead & lanes);
    const auto forced = function.Forced.find(offset);
    if (forced == function.Forced.end()) return value;
    return (value & ~forced->second.Mask) | (forced->second.Bits & forced->second.Mask);
}

void WriteRegister(FUNCTION& function, uint32_t offset, uint32_t value, uint32_t lanes) {
    const REGISTER& row = RowOf(function, offset);
    if (lanes != ALL_BITS) value = (CellOf(function, row, offset) & ~lanes) | (value & lanes);
    const uint32_t outer_lanes = std::exchange(function.Lanes, lanes);
    (row.Write ? row.Write : Store)(function, offset, value);
    function.Lanes = outer_lanes;
}

const FIRMWARE_COMMAND* FindCommand(FUNCTION& function, uint16_t opcode) {
    const auto& commands = function.Directory->Commands;
    const auto found = commands.find(opcode);
    return found == commands.end() ? nullptr : found->second;
}

void After(FUNCTION& function, uint64_t microseconds, std::function<void()> action) {
    StartTimer(*function.Controller, microseconds, {&function, std::move(action)});
}

void ResetFunction(FUNCTION& function, RESET kind) {
    CONTROLLER& controller = *function.Controller;
    std::erase_if(controller.Timers,
                  [&](const auto& timer) { return timer.second.Owner == &function; });
    NoteNextDue(controller);
    if (kind == RESET::POWER) SetPowerOnValues(function, IsFirst(function));
    for (const TOPIC* topic : function.Chip->Topics) {
        if (topic->Reset) topic->Reset(function, kind);
    }
}

void ResetController(CONTROLLER& controller, RESET kind) {
    for (FUNCTION* function : controller.Functions) ResetFunction(*function, kind);
}

void RestoreRegisters(FUNCTION& function) {
    MachineResetRegisters(function.Registers);
    SetPowerOnValues(function, false);
}

bool IsHeldByAnotherAgent(const FUNCTION& function, const char* what) {
    return std::string_view(MachineTextSetting(function.Device, "hold", "")) == what;
}

ENTRY::ENTRY(MACHINE_DEVICE* device)
    : Lock(models_lock), Function(FunctionOf(device)), Controller(*Function.Controller) {
    RunDueTimers(Controller);
}

MACHINE_DEVICE* CreateFunction(MACHINE_DEVICE* device, const CHIP& chip,
                               void (*connect)(FUNCTION& function), MACHINE_DEVICE* relative) {
    const std::lock_guard lock(models_lock);
    if (relative == nullptr) relative = MachineSibling(device);
    auto* function = new FUNCTION;
    function->Device = device;
    function->Controller = relative ? FunctionOf(relative).Controller : NewController(chip);
    function->Chip = &chip;
    function->Directory = &DirectoryOf(chip);
    function->Number = function->Port = device->Place.Function;
    function->Registers = MachineNewRegisters(chip.RegisterSpace);
    if (chip.InterruptTableSize != 0) {
        function->InterruptTable = MachineNewRegisters(chip.InterruptTableSize);
    }
    device->Data = function;

    RunDueTimers(*function->Controller);
    function->Controller->Functions.push_back(function);
    for (const TOPIC* topic : chip.Topics) {
        if (topic->Create && !topic->Create(*function)) return nullptr;
    }
    connect(*function);
    ResetFunction(*function, RESET::POWER);
    return device;
}

void PowerOnFunction(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    MachineResetRegisters(entry.Function.Registers);
    if (entry.Function.InterruptTable) MachineResetRegisters(entry.Function.InterruptTable);
    if (IsFirst(entry.Function)) MachineResetRegisters(entry.Controller.Registers);
    entry.Function.AddressPort = 0;
    ResetFunction(entry.Function, RESET::POWER);
}

// Functions go only with their computer, so no timer runs any more.
void FreeFunction(MACHINE_DEVICE* device) {
    FUNCTION* function = &FunctionOf(device);
    CONTROLLER* controller = function->Controller;
    for (const TOPIC* topic : function->Chip->Topics) {
        if (topic->Free) topic->Free(*function);
    }
    std::erase(controller->Functions, function);
    MachineFreeRegisters(function->Registers);
    MachineFreeRegisters(function->InterruptTable);
    delete function;
    if (!controller->Functions.empty()) return;
    MachineFreeRegisters(controller->Registers);
    delete controller;
}

uint64_t HostRead(FUNCTION& function, uint64_t offset, uint32_t bytes) {
    if (bytes == 4 && offset % 4 == 0) return HostReadOne(function, offset, ALL_BITS);
    uint64_t value = 0;
    ForEachRegister(offset, bytes, [&](uint64_t reg, BITS part, uint32_t shift) {
        value |= uint64_t{part.Of(HostReadOne(function, reg, part.Mask()))} << shift;
    });
    return value;
}

void HostWrite(FUNCTION& function, uint64_t offset, uint32_t bytes, uint64_t value) {
    if (bytes == 4 && offset % 4 == 0) return HostWriteOne(function, offset, value, ALL_BITS);
    ForEachRegister(offset, bytes, [&](uint64_t reg, BITS part, uint32_t shift) {
        HostWriteOne(function, reg, part.With(value >> shift), part.Mask());
    });
}

uint64_t HostReadPorts(FUNCTION& function, uint64_t port, uint32_t bytes) {
    const ENTRY entry(function.Device);
    if (port == 0) return function.AddressPort & MachineAllOnes(bytes);
    if (port != DATA_PORT) return MachineAllOnes(bytes);
    return HostRead(function, function.AddressPort, bytes);
}

void HostWritePorts(FUNCTION& function, uint64_t port, uint32_t bytes, uint64_t value) {
    const ENTRY entry(function.Device);
    if (port == 0) function.AddressPort = static_cast<uint32_t>(value);
    if (port == DATA_PORT) HostWrite(function, function.AddressPort, bytes, value);
}

}  // namespace kit

using namespace kit;

uint32_t ModelRegister(MACHINE_DEVICE* device, uint32_t offset) {
    return ReadRegister(ENTRY(device).Function, offset);
}

void ModelSetRegister(MACHINE_DEVICE* device, uint32_t offset, uint32_t value) {
    const ENTRY entry(device);
    Cell(entry.Function, offset) = value;
}

void ModelForceBits(MACHINE_DEVICE* device, uint32_t offset, uint32_t mask, uint32_t bits) {
    const ENTRY entry(device);
    entry.Function.Forced[offset] = {mask, bits};
    entry.Function.HasForcedBits = true;
}
