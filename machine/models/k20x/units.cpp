// The command unit and the receive unit, their counters, interrupts, and the port's resets.
#include <algorithm>
#include <utility>

#include "machine/models/k20x/topics.h"
#include "machine/parts/frame.h"
#include "machine/parts/wire.h"

namespace k20x_model {
namespace {

// Runs the command and receive units on blocks in the driver's memory. WriteControl acknowledges
// causes and starts commands through RunCommand; RunBlocks follows a list of command blocks,
// taking set-up data or transmitting, while Receive fills one block for each frame from the wire
// or from loopback. ReadControl composes its answer from UNITS, which a software reset clears, and
// KEPT, which it does not. The pointer register must be written before a command that uses it.
constexpr uint32_t CONTROL = 0x00;  // four registers of a byte each
constexpr uint32_t RAISE_INTERRUPT = Bit(25);
constexpr uint32_t INTERRUPTS_MASKED = Bit(24);
constexpr BITS UNIT_COMMAND = {23, 16};
constexpr BITS CAUSES = {15, 8};
constexpr uint32_t RAISED_CAUSE = 0x04;
constexpr BITS COMMAND_UNIT = {7, 6};
constexpr BITS RECEIVE_UNIT = {5, 2};
constexpr uint32_t IDLE = 0;
constexpr uint32_t SUSPENDED = 1;
constexpr uint32_t NO_RESOURCES = 2;
constexpr uint32_t READY = 4;

constexpr uint32_t POINTER = 0x04;

constexpr uint32_t PORT = 0x08;
constexpr BITS PORT_ORDER = {1, 0};
constexpr uint32_t SOFTWARE_RESET = 0;
constexpr uint32_t SELF_TEST = 1;
constexpr uint32_t SELF_TEST_UNALIGNED = 0xF;
constexpr uint32_t SELF_TEST_FAILED = Bit(12);
constexpr uint32_t FIRST_REVISION_WITH_SELF_TEST = 8;

constexpr uint32_t GENERAL = 0x1C;  // a byte of controls, then one that tells what the chip has
constexpr BITS GENERAL_MEDIA = {13, 12};
constexpr uint32_t GENERAL_SECURITY_ENGINE = Bit(11);

constexpr uint32_t HEADER_BYTES = 16;
constexpr BYTES BLOCK_STATUS = {0, 2};
constexpr uint16_t COMPLETE_AND_GOOD = 0xA000;
constexpr BYTES BLOCK_COMMAND = {2, 2};
constexpr uint32_t END_OF_LIST = Bit(15);
constexpr uint32_t SUSPEND = Bit(14);
constexpr BITS OPCODE = {2, 0};
constexpr BYTES BLOCK_LINK = {4, 4};
constexpr uint32_t OWN_BYTES = 8;
constexpr BYTES BLOCK_BUFFERS = {8, 4};  // all ones: the frame follows the header
constexpr BYTES BLOCK_COUNT = {12, 2};
constexpr uint32_t COUNT_ENDS_FRAME = Bit(15);
constexpr uint32_t COUNT_VALID = Bit(14);
constexpr BITS COUNT_BYTES = {13, 0};
constexpr BYTES BLOCK_SIZE = {14, 2};
constexpr uint32_t MOST_BLOCKS_IN_A_RUN = 0x1'0000;  // a ring that never suspends would not end

constexpr uint32_t LOOPBACK_BYTE = 10;
constexpr BITS LOOPBACK = {7, 6};
constexpr uint32_t LOOP_IN_MAC = 1;
constexpr uint32_t LOOP_IN_PHY = 3;

constexpr uint32_t SENT = 0;
constexpr uint32_t RECEIVED = 9;
constexpr uint32_t DAMAGED = 10;
constexpr uint32_t MISSED = 12;
constexpr uint32_t DUMP_DONE = 0xA007;

struct UNITS {
    uint32_t CommandState = IDLE;
    // Where Resume looks again for the suspend bit and the link.
    uint32_t LastBlock = 0;
    uint32_t ReceiveState = IDLE;
    uint32_t ReceiveBlock = 0;
    uint32_t Causes = 0;
    bool Masked = false;
    std::array<uint32_t, 16> Counters = {};
    K20X_MODEL_SET_UP SetUp;
};

// What a software reset leaves alone.
struct KEPT {
    uint32_t DumpAddress = 0;
    uint32_t CommandsUntilStuck = 0;
    bool Stuck = false;
    uint32_t StuckCommand = 0;
};

UNITS& UnitsOf(FUNCTION& function) { return function.State.Of<UNITS>(); }

// The value is two bytes long, so the field must not be larger.
void WriteField(FUNCTION& function, uint32_t block, BYTES field, uint16_t value) {
    MachineDmaWrite(function.Device, block + field.At, &value, field.Size);
}

void Receive(FUNCTION& function, MACHINE_FRAME frame) {
    UNITS& units = UnitsOf(function);
    // A frame counts as missed when the blocks have run out, but not while the unit is idle.
    if (units.ReceiveState == NO_RESOURCES) units.Counters[MISSED]++;
    const uint32_t block = units.ReceiveBlock;
    uint8_t header[HEADER_BYTES];
    if (units.ReceiveState != READY ||
        !MachineDmaRead(function.Device, block, header, sizeof header))
        return;
    // A frame longer than the block's buffer is cut to fit, and the count below is that of the
    // bytes stored.
    const uint32_t size = std::min<uint64_t>(frame.size(), Get(header, BLOCK_SIZE));
    MachineDmaWrite(function.Device, block + HEADER_BYTES, frame.data(), size);
    WriteField(function, block, BLOCK_COUNT, size | COUNT_ENDS_FRAME | COUNT_VALID);
    // The status comes after data and count, so a driver that sees the block complete finds both
    // in place.
    WriteField(function, block, BLOCK_STATUS, COMPLETE_AND_GOOD);
    units.Counters[RECEIVED]++;
    units.ReceiveBlock = Get(header, BLOCK_LINK);
    // The block marked as the end is still filled. After it, frames are missed until a new start
    // command.
    if (Get(header, BLOCK_COMMAND) & END_OF_LIST) units.ReceiveState = NO_RESOURCES;
}

uint32_t LoopbackOf(FUNCTION& function) {
    return LOOPBACK.Of(UnitsOf(function).SetUp.Configuration[LOOPBACK_BYTE]);
}

// Takes a cable and no loopback, neither in the MAC nor in the PHY. Both directions depend on it.
bool IsOnWire(FUNCTION& function) {
    return IsPlugged(function) && LoopbackOf(function) != LOOP_IN_MAC && !IsPhyLooped(function);
}

void ArriveFromWire(MACHINE_DEVICE* device, MACHINE_FRAME bytes) {
    const ENTRY entry(device);
    if (!IsOnWire(entry.Function)) return;
    const MACHINE_CHECKED_FRAME frame = MachineTakeCheckSequence(bytes);
    if (!frame.Damaged) return Receive(entry.Function, frame.Bytes);
    UnitsOf(entry.Function).Counters[DAMAGED]++;
}

void Transmit(FUNCTION& function, uint32_t block, const uint8_t* header) {
    std::vector<uint8_t> frame(COUNT_BYTES.Of(Get(header, BLOCK_COUNT)));
    // Sends only a frame that follows the header whole. Other forms send nothing, though RunBlocks
    // still completes the block.
    if (frame.empty() || Get(header, BLOCK_BUFFERS) != ALL_BITS ||
        !(Get(header, BLOCK_COUNT) & COUNT_ENDS_FRAME))
        return;
    if (!MachineDmaRead(function.Device, block + HEADER_BYTES, frame.data(), frame.size())) return;
    UnitsOf(function).Counters[SENT]++;
    const uint32_t loopback = LoopbackOf(function);
    // Loopback through the PHY needs both the configuration and the PHY's own loop bit. With the
    // PHY bit alone the frame counts as sent but goes nowhere; with that configuration alone it
    // goes to the wire if a cable is in.
    if (loopback == LOOP_IN_MAC || (loopback == LOOP_IN_PHY && IsPhyLooped(function))) {
        if (MachinePassLoopback(function.Device, frame)) Receive(function, frame);
        return;
    }
    if (IsOnWire(function)) MachineSendFrame(function.Device, MachineWithCheckSequence(frame));
}

void RunBlocks(FUNCTION& function, uint32_t block) {
    UNITS& units = UnitsOf(function);
    // Set first, so that each way out is idle except the one that suspends.
    units.CommandState = IDLE;
    const auto take = [&](auto& bytes) {
        // The size of the target sets the length: 6 bytes for the address, 32 for the
        // configuration.
        MachineDmaRead(function.Device, block + OWN_BYTES, bytes.data(), bytes.size());
    };
    uint8_t header[HEADER_BYTES];
    // A failed read of a header also ends the run and leaves the unit idle.
    for (uint32_t run = 0; run < MOST_BLOCKS_IN_A_RUN &&
                           MachineDmaRead(function.Device, block, header, sizeof header);
         run++) {
        const uint32_t command = Get(header, BLOCK_COMMAND);
        if (OPCODE.Of(command) == 1) take(units.SetUp.Address);
        if (OPCODE.Of(command) == 2) take(units.SetUp.Configuration);
        if (OPCODE.Of(command) == 4) Transmit(function, block, header);
        WriteField(function, block, BLOCK_STATUS, COMPLETE_AND_GOOD);
        units.LastBlock = block;
        // The end of the list is checked before the suspend bit, so a block with both leaves the
        // unit idle and Resume does nothing.
        if (command & END_OF_LIST) return;
        if (command & SUSPEND) {
            units.CommandState = SUSPENDED;
            return;
        }
        block = Get(header, BLOCK_LINK);
    }
}

// The last block is read again, since the driver continues a list by linking new blocks to it and
// clearing its suspend bit. With the bit still set the unit stays suspended.
void Resume(FUNCTION& function) {
    const UNITS& units = UnitsOf(function);
    uint8_t header[HEADER_BYTES];
    if (units.CommandState != SUSPENDED ||
        !MachineDmaRead(function.Device, units.LastBlock, header, sizeof header))
        return;
    if (!(Get(header, BLOCK_COMMAND) & SUSPEND)) RunBlocks(function, Get(header, BLOCK_LINK));
}

void DumpCounters(FUNCTION& function) {
    const uint32_t address = function.State.Of<KEPT>().DumpAddress;
    // Counters restart from zero with each dump.
    const auto counters = std::exchange(UnitsOf(function).Counters, {});
    MachineDmaWrite(function.Device, address, counters.data(), sizeof counters);
    // The mark follows the 16 counters, at address + 64, and is written last, so a driver that
    // waits for it finds them complete.
    MachineDmaWrite(function.Device, address + sizeof counters, &DUMP_DONE, sizeof DUMP_DONE);
}

void RunCommand(FUNCTION& function, uint32_t command) {
    UNITS& units = UnitsOf(function);
    KEPT& kept = function.State.Of<KEPT>();
    // With a count of 2 the first command runs, and the second brings the count to 0 and sticks.
    if (kept.CommandsUntilStuck != 0 && --kept.CommandsUntilStuck == 0) kept.Stuck = true;
    if (kept.Stuck) {
        // A command given while one is stuck takes its place, so only the newest runs on release.
        kept.StuckCommand = command;
        return;
    }
    const uint32_t pointer = Cell(function, POINTER);
    switch (command) {
        case 0x01:
            units.ReceiveState = READY;
            units.ReceiveBlock = pointer;
            break;
        case 0x04:
            units.ReceiveState = IDLE;
            break;
        case 0x10:
            return RunBlocks(function, pointer);
        case 0x20:
            return Resume(function);
        case 0x40:
            kept.DumpAddress = pointer;
            break;
        case 0x70:
            return DumpCounters(function);
    }
}

uint32_t ReadControl(FUNCTION& function, uint32_t offset) {
    const UNITS& units = UnitsOf(function);
    // Nothing is read from the cell. A stuck command shows as all ones in the command byte, which
    // otherwise reads as zero: the command has been taken.
    return (units.Masked ? INTERRUPTS_MASKED : 0) |
           (function.State.Of<KEPT>().Stuck ? UNIT_COMMAND.Mask() : 0) | CAUSES.With(units.Causes) |
           COMMAND_UNIT.With(units.CommandState) | RECEIVE_UNIT.With(units.ReceiveState);
}

void WriteControl(FUNCTION& function, uint32_t offset, uint32_t value) {
    UNITS& units = UnitsOf(function);
    // Bytes outside the write must count as zero, or a write to one byte could acknowledge causes
    // in another.
    value &= function.Lanes;
    units.Causes &= ~CAUSES.Of(value);
    // The mask and the request for an interrupt share a byte, so a write elsewhere leaves the mask
    // as it is. Unmasking with causes pending raises the interrupt at once.
    if (function.Lanes & INTERRUPTS_MASKED) {
        units.Masked = value & INTERRUPTS_MASKED;
        if (value & RAISE_INTERRUPT) units.Causes |= RAISED_CAUSE;
        if (!units.Masked && units.Causes != 0) MachineRaiseInterrupt(function.Device);
    }
    // Runs only if the write covers the command byte, so acknowledging causes by a byte write
    // starts nothing.
    if (function.Lanes & UNIT_COMMAND.Mask()) RunCommand(function, UNIT_COMMAND.Of(value));
}

void WritePort(FUNCTION& function, uint32_t offset, uint32_t value) {
    UNITS& units = UnitsOf(function);
    // Any write to the port stops both units, whatever its order.
    units.CommandState = units.ReceiveState = IDLE;
    // Zero is no command, so releasing a stuck one after this does nothing. The command register
    // itself stays busy until that release.
    function.State.Of<KEPT>().StuckCommand = 0;
    // Drops the address, configuration, counters and causes too, but not the dump address, which
    // is in KEPT.
    if (value == SOFTWARE_RESET) units = {};
    if (PORT_ORDER.Of(value) != SELF_TEST) return;
    if (function.Device->Identity.Revision < FIRST_REVISION_WITH_SELF_TEST) return;
    K20X_MODEL_SELF_TEST& test = function.State.Of<K20X_MODEL_SELF_TEST>();
    const uint32_t answer[] = {test.RomSignature, test.FailuresLeft != 0 ? SELF_TEST_FAILED : 0};
    // Each test uses up one failure, so a count of 2 fails two tests and passes the third.
    if (test.FailuresLeft != 0) test.FailuresLeft--;
    // The order sits in the low bits of the address: 0x12341 asks for a self test with its answer
    // at 0x12340.
    MachineDmaWrite(function.Device, value & ~SELF_TEST_UNALIGNED, answer, sizeof answer);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = CONTROL, .Read = ReadControl, .Write = WriteControl},
    {.Offset = PORT, .Write = WritePort},
    {.Offset = GENERAL, .ReadOnly = GENERAL_MEDIA.Mask() | GENERAL_SECURITY_ENGINE},
};

bool Create(FUNCTION& function) {
    MachineAddPort(function.Device, ArriveFromWire);
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    UnitsOf(function) = {};
    // Unlike the software reset, this one also clears the dump address and any stuck command. The
    // answers of the self test remain.
    function.State.Of<KEPT>() = {};
    const uint32_t revision = function.Device->Identity.Revision;
    const bool has_engine = revision == 9 || revision >= 12;
    Cell(function, GENERAL) =
        has_engine ? GENERAL_MEDIA.With(3) | GENERAL_SECURITY_ENGINE : GENERAL_MEDIA.With(2);
}

}  // namespace

constinit const TOPIC kUnitsTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

}  // namespace k20x_model

using namespace k20x_model;

const K20X_MODEL_SET_UP& K20xModelSetUp(MACHINE_DEVICE* device) {
    return UnitsOf(ENTRY(device).Function).SetUp;
}

K20X_MODEL_SELF_TEST& K20xModelSelfTest(MACHINE_DEVICE* device) {
    return ENTRY(device).Function.State.Of<K20X_MODEL_SELF_TEST>();
}

bool K20xModelStickAtCommand(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    KEPT& kept = entry.Function.State.Of<KEPT>();
    const bool was_stuck = std::exchange(kept.Stuck, false);
    // The flag is cleared before this, or RunCommand would hold the command again. It uses the
    // pointer register as it is now.
    if (was_stuck) RunCommand(entry.Function, kept.StuckCommand);
    // Set last, so that the released command does not use up the new count.
    kept.CommandsUntilStuck = n;
    return was_stuck;
}
