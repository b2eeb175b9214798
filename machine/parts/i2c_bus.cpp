/*
 * Plays the devices on an I2C bus, seen only as the levels of a clock and a data line. Each call
 * to drive the bus compares the new levels with the last ones and turns the changes into starts,
 * stops and clock edges; eight clocks carry a byte and a ninth its acknowledge. Bytes then go to a
 * plain memory with a moving offset, or to the combined device, which takes whole requests with a
 * checksum. The phase, the byte at hand and the collected request stay in the bus's state between
 * calls.
 */
#include "machine/parts/i2c_bus.h"

#include "machine/machine.h"
#include "machine/parts/phy_eeprom.h"

namespace {

using PHASE = MACHINE_I2C_PHASE;

constexpr uint32_t ACKNOWLEDGE_CLOCK = 9;
constexpr uint8_t READING = 0x01;  // in an address, and in the first byte of a combined request
constexpr uint8_t FIRST_BIT = 0x80;
constexpr uint8_t NOTHING_TO_SAY = 0xFF;
constexpr size_t READ_REQUEST_BYTES = 3;
constexpr size_t WRITE_REQUEST_BYTES = 5;
constexpr size_t kReceivedKept = 4096;

// With end-around carry.
uint8_t Sum(std::span<const uint8_t> bytes) {
    uint32_t sum = 0;
    for (const uint8_t byte : bytes) sum += byte;
    while (sum > 0xFF) sum = (sum & 0xFF) + (sum >> 8);
    return sum;
}

uint16_t Load(MACHINE_I2C_COMBINED_DEVICE& device, uint16_t reg) {
    // The EEPROM is asked first; a register that it does not answer for comes from the plain
    // array.
    const auto value = device.Eeprom ? MachinePhyEepromLoad(device.Eeprom, reg) : std::nullopt;
    return value ? *value : device.Registers[reg];
}

void Store(MACHINE_I2C_COMBINED_DEVICE& device, uint16_t reg, uint16_t value) {
    if (device.Eeprom && MachinePhyEepromStore(device.Eeprom, reg, value)) return;
    device.Registers[reg] = value;
}

std::vector<uint8_t> Serve(MACHINE_I2C_COMBINED_DEVICE& device, std::span<const uint8_t> request) {
    if (request.empty()) return {};
    const bool reading = request[0] & READING;
    // A read request is two register bytes and a checksum; a write has two value bytes in between.
    // The checksum is the complement of the sum of the bytes before it.
    bool good = request.size() == (reading ? READ_REQUEST_BYTES : WRITE_REQUEST_BYTES) &&
                request.back() == static_cast<uint8_t>(~Sum(request.first(request.size() - 1)));
    // Only a request that is otherwise good uses up a refusal.
    if (good && device.Refusals != 0) {
        device.Refusals--;
        good = false;
    }
    if (!good) return reading ? std::vector<uint8_t>{0xBA, 0xDA, 0xBD} : std::vector<uint8_t>{0xFE};

    // The shift drops the read bit: 0x15 and 0x02 give register 0x0A02.
    const uint16_t reg = request[0] >> 1 << 8 | request[1];
    if (!reading) {
        Store(device, reg, request[2] << 8 | request[3]);
        return {0xFF};
    }
    const uint16_t value = Load(device, reg);
    std::vector<uint8_t> reply = {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
    reply.push_back(~Sum(reply));
    return reply;
}

bool IsCombinedAddressed(const MACHINE_I2C_BUS* bus) {
    return bus->Combined && bus->Combined->Address == bus->State.Address;
}

PHASE TakeAddress(MACHINE_I2C_BUS* bus) {
    MACHINE_I2C_STATE& state = bus->State;
    const uint8_t address = state.Byte & ~READING;
    const bool reading = state.Byte & READING;
    // Only a read from the address just written to keeps the request, as the combined device needs
    // it to form its reply. For a write request, this read carries it out and fetches the status.
    if (address != state.Address || !reading) state.Request.clear();
    state.Address = address;
    if (IsCombinedAddressed(bus)) {
        if (reading) state.Reply = Serve(*bus->Combined, state.Request);
    } else if (!bus->Memories.contains(address)) {
        return PHASE::IDLE;
    }
    state.Request.clear();
    return reading ? PHASE::REPLY : PHASE::REQUEST;
}

// Gives the phase that follows; IDLE leaves the byte without acknowledge.
PHASE TakeByte(MACHINE_I2C_BUS* bus) {
    MACHINE_I2C_STATE& state = bus->State;
    // Address bytes are recorded too, and recording stops once the limit is reached.
    if (bus->Received.size() < kReceivedKept) bus->Received.push_back(state.Byte);
    if (state.Phase == PHASE::ADDRESS) return TakeAddress(bus);
    state.Request.push_back(state.Byte);
    if (IsCombinedAddressed(bus)) return PHASE::REQUEST;
    const auto memory = bus->Memories.find(state.Address);
    if (memory == bus->Memories.end()) return PHASE::IDLE;
    uint8_t& offset = state.Offsets[state.Address];
    // The first byte after the address sets the offset and later ones are stored there. The offset
    // is kept for each address, so a later read goes on from it, and it wraps from 255 to 0.
    if (state.Request.size() == 1) {
        offset = state.Byte;
    } else {
        memory->second[offset++] = state.Byte;
    }
    return PHASE::REQUEST;
}

// Without a memory or a remaining reply the byte stays all ones, which leaves the data line
// released.
uint8_t NextReplyByte(MACHINE_I2C_BUS* bus) {
    MACHINE_I2C_STATE& state = bus->State;
    uint8_t byte = NOTHING_TO_SAY;
    if (!IsCombinedAddressed(bus)) {
        MachineI2cRead(bus->Memories, state.Address, state.Offsets[state.Address]++, {&byte, 1});
    } else if (!state.Reply.empty()) {
        byte = state.Reply.front();
        state.Reply.erase(state.Reply.begin());
    }
    return byte;
}

void BeginByte(MACHINE_I2C_BUS* bus) {
    MACHINE_I2C_STATE& state = bus->State;
    state.Phase = state.NextPhase;
    state.Clocks = 0;
    state.Byte = state.Phase == PHASE::REPLY ? NextReplyByte(bus) : NOTHING_TO_SAY;
    // The device may hold the clock low after a byte; FollowLines shows no rise until that time is
    // over.
    if (state.Phase != PHASE::IDLE) state.HoldsClockUntil = MachineTime() + bus->ClockStretch;
}

void OnClockRise(MACHINE_I2C_STATE& state) {
    state.Clocks++;
    if (state.Clocks < ACKNOWLEDGE_CLOCK) {
        // In a reply this samples the bit that the device itself put out and brings the next one
        // to the top.
        state.Byte = state.Byte << 1 | state.Lines.Data;
    } else if (state.Phase == PHASE::REPLY) {
        // On the ninth clock the master answers: low asks for another byte, high ends the reply.
        state.NextPhase = state.Lines.Data ? PHASE::IDLE : PHASE::REPLY;
    }
}

void OnClockFall(MACHINE_I2C_BUS* bus) {
    MACHINE_I2C_STATE& state = bus->State;
    // This must come first: the fall after the acknowledge is also where the first bit of a reply
    // byte goes out.
    if (state.Clocks == ACKNOWLEDGE_CLOCK) BeginByte(bus);
    const bool acknowledge_is_next = state.Clocks == ACKNOWLEDGE_CLOCK - 1;
    if (state.Phase == PHASE::REPLY) {
        // The device pulls the line only for a 0 bit, and lets go before the ninth clock so that
        // the master can acknowledge.
        state.PullsData = !acknowledge_is_next && !(state.Byte & FIRST_BIT);
        return;
    }
    // The byte is complete after eight clocks and acted on before its acknowledge, since the
    // outcome decides whether the line is pulled.
    if (acknowledge_is_next) state.NextPhase = TakeByte(bus);
    state.PullsData = acknowledge_is_next && state.NextPhase != PHASE::IDLE;
}

// The data line has changed under a high clock: falling is a start, rising a stop.
void OnCondition(MACHINE_I2C_BUS* bus, bool may_start) {
    MACHINE_I2C_STATE& state = bus->State;
    const bool stop = state.Lines.Data;
    if (stop && state.Phase == PHASE::REQUEST && IsCombinedAddressed(bus) &&
        bus->Combined->WritesAtStop) {
        Serve(*bus->Combined, state.Request);
    }
    const bool start = !stop && may_start;
    bus->InTransfer = start;
    bus->Starts += start;
    state.Phase = start ? PHASE::ADDRESS : PHASE::IDLE;
    state.Clocks = 0;
    // A repeated start keeps the request for the read that follows; a stop drops it.
    if (!start) state.Request.clear();
}

// The order matters when both lines change in one call: a clock fall is handled before the data
// and a rise after it, so the data changes under a low clock and is not taken for a start or stop.
// The fall also updates PullsData, which the data level depends on.
void FollowLines(MACHINE_I2C_BUS* bus, bool may_start) {
    MACHINE_I2C_STATE& state = bus->State;
    MACHINE_I2C_LINES& lines = state.Lines;
    const bool clock = state.Master.Clock && MachineTime() >= state.HoldsClockUntil;
    if (lines.Clock && !clock) {
        lines.Clock = false;
        if (state.Phase != PHASE::IDLE) OnClockFall(bus);
    }
    const bool data = state.Master.Data && !state.PullsData && !bus->HoldsDataLow;
    if (data != lines.Data) {
        lines.Data = data;
        if (lines.Clock) OnCondition(bus, may_start);
    }
    if (!lines.Clock && clock) {
        lines.Clock = true;
        if (state.Phase != PHASE::IDLE) OnClockRise(state);
    }
}

}  // namespace

MACHINE_I2C_MEMORIES MachineI2cModule(uint8_t identifier) {
    return {{MACHINE_I2C_MODULE, {identifier}}, {MACHINE_I2C_MODULE_MONITOR, {}}};
}

bool MachineI2cRead(const MACHINE_I2C_MEMORIES& memories, uint8_t address, uint8_t offset,
                    std::span<uint8_t> bytes) {
    const auto memory = memories.find(address);
    if (memory == memories.end()) return false;
    // The 8-bit offset wraps: four bytes from 0xFE come from 0xFE, 0xFF, 0x00 and 0x01.
    for (uint8_t& byte : bytes) byte = memory->second[offset++];
    return true;
}

bool MachineI2cWrite(MACHINE_I2C_MEMORIES& memories, uint8_t address, uint8_t offset,
                     std::span<const uint8_t> bytes) {
    const auto memory = memories.find(address);
    if (memory == memories.end()) return false;
    for (const uint8_t byte : bytes) memory->second[offset++] = byte;
    return true;
}

MACHINE_I2C_LINES MachineI2cDrive(MACHINE_I2C_BUS* bus, MACHINE_I2C_LINES master, bool may_start) {
    // Without this step, a rise followed by the master's next fall would show no edge, and a bit
    // would be lost.
    FollowLines(bus, may_start);  // a held clock may have risen since the last call
    bus->State.Master = master;
    FollowLines(bus, may_start);
    return bus->State.Lines;
}
