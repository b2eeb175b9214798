// The pins of the I2C buses, and on bus 0 a device that follows them edge by edge. Both lines are
// open-drain: high unless master or device pulls them low.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t PINS = 0x8'81AC;
constexpr uint32_t PINS_CLOCK_LEVEL = Bit(14);
constexpr uint32_t PINS_CLOCK_HIGH = Bit(13) | Bit(9);
constexpr uint32_t PINS_DATA_LEVEL = Bit(12);
constexpr uint32_t PINS_DATA_HIGH = Bit(11) | Bit(10);  // either
constexpr uint32_t PINS_BY_SOFTWARE = Bit(8);

constexpr uint32_t ACKNOWLEDGE_CLOCK = 9;
constexpr uint8_t READING = Bit(0);  // in an address, and in the first byte of a request
constexpr size_t READ_REQUEST_BYTES = 3;
constexpr size_t WRITE_REQUEST_BYTES = 5;

enum class PHASE { IDLE, ADDRESS, REQUEST, REPLY };

struct SLAVE {
    BRENQ_MODEL_COMBINED_DEVICE Device;
    bool Clock = false;  // the lines as last seen
    bool Data = false;
    bool PullsData = false;
    uint64_t HoldsClockUntil = 0;

    PHASE Phase = PHASE::IDLE;
    PHASE NextPhase = PHASE::IDLE;  // after the acknowledge
    uint32_t Clocks = 0;            // rising edges in this byte
    uint8_t Byte = 0;
    std::vector<uint8_t> Request;
    std::vector<uint8_t> Reply;  // what is still to be sent
};

SLAVE& SlaveOf(FUNCTION& function) { return function.Controller->State.Of<SLAVE>(); }

// With end-around carry.
uint8_t Sum(std::span<const uint8_t> bytes) {
    uint32_t sum = 0;
    for (const uint8_t byte : bytes) sum += byte;
    while (sum > 0xFF) sum = (sum & 0xFF) + (sum >> 8);
    return sum;
}

std::vector<uint8_t> Serve(BRENQ_MODEL_COMBINED_DEVICE& device, std::span<const uint8_t> request) {
    if (request.empty()) return {};
    const bool reading = request[0] & READING;
    bool good = request.size() == (reading ? READ_REQUEST_BYTES : WRITE_REQUEST_BYTES) &&
                request.back() == static_cast<uint8_t>(~Sum(request.first(request.size() - 1)));
    if (good && device.Refusals != 0) {
        device.Refusals--;
        good = false;
    }
    if (!good) return reading ? std::vector<uint8_t>{0xBA, 0xDA, 0xBD} : std::vector<uint8_t>{0xFE};

    uint16_t& value = device.Registers[request[0] >> 1 << 8 | request[1]];
    if (!reading) {
        value = request[2] << 8 | request[3];
        return {0xFF};
    }
    std::vector<uint8_t> reply = {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
    reply.push_back(~Sum(reply));
    return reply;
}

// Gives the phase that follows; IDLE leaves the byte without acknowledge.
PHASE TakeByte(SLAVE& slave) {
    slave.Device.Received.push_back(slave.Byte);
    if (slave.Phase == PHASE::REQUEST) {
        slave.Request.push_back(slave.Byte);
        return PHASE::REQUEST;
    }
    if ((slave.Byte & ~READING) != slave.Device.Address) return PHASE::IDLE;
    const bool reading = slave.Byte & READING;
    if (reading) slave.Reply = Serve(slave.Device, slave.Request);
    slave.Request.clear();
    return reading ? PHASE::REPLY : PHASE::REQUEST;
}

void BeginByte(SLAVE& slave) {
    slave.Phase = slave.NextPhase;
    slave.Clocks = 0;
    slave.Byte = 0xFF;
    if (slave.Phase == PHASE::IDLE) return;
    slave.HoldsClockUntil = MachineTime() + slave.Device.ClockStretch;
    if (slave.Phase != PHASE::REPLY || slave.Reply.empty()) return;
    slave.Byte = slave.Reply.front();
    slave.Reply.erase(slave.Reply.begin());
}

void OnClockRise(SLAVE& slave) {
    slave.Clocks++;
    if (slave.Clocks < ACKNOWLEDGE_CLOCK) {
        slave.Byte = slave.Byte << 1 | slave.Data;
    } else if (slave.Phase == PHASE::REPLY) {
        slave.NextPhase = slave.Data ? PHASE::IDLE : PHASE::REPLY;
    }
}

void OnClockFall(SLAVE& slave) {
    if (slave.Clocks == ACKNOWLEDGE_CLOCK) BeginByte(slave);
    const bool acknowledge_is_next = slave.Clocks == ACKNOWLEDGE_CLOCK - 1;
    if (slave.Phase == PHASE::REPLY) {
        slave.PullsData = !acknowledge_is_next && !(slave.Byte & Bit(7));
        return;
    }
    if (acknowledge_is_next) slave.NextPhase = TakeByte(slave);
    slave.PullsData = acknowledge_is_next && slave.NextPhase != PHASE::IDLE;
}

// The data line has changed under a high clock: falling is a start, rising a stop. Only software
// that has taken the pins can start a transfer.
void OnCondition(FUNCTION& function, SLAVE& slave) {
    const bool start = !slave.Data && AreI2cPinsDrivenBySoftware(function, 0);
    slave.Device.InTransfer = start;
    slave.Phase = start ? PHASE::ADDRESS : PHASE::IDLE;
    slave.Clocks = 0;
    if (start) return NoteI2cTransfer(function);
    slave.Request.clear();
}

// Where both lines change in one write, the data change while the clock is low.
void FollowLines(FUNCTION& function, SLAVE& slave) {
    const uint32_t pins = Cell(function, PINS);
    const bool clock =
        (pins & PINS_CLOCK_HIGH) == PINS_CLOCK_HIGH && MachineTime() >= slave.HoldsClockUntil;
    if (slave.Clock && !clock) {
        slave.Clock = false;
        if (slave.Phase != PHASE::IDLE) OnClockFall(slave);
    }
    const bool data = (pins & PINS_DATA_HIGH) && !slave.PullsData && !slave.Device.HoldsDataLow;
    if (data != slave.Data) {
        slave.Data = data;
        if (slave.Clock) OnCondition(function, slave);
    }
    if (!slave.Clock && clock) {
        slave.Clock = true;
        if (slave.Phase != PHASE::IDLE) OnClockRise(slave);
    }
}

uint32_t ReadPins(FUNCTION& function, uint32_t offset) {
    SLAVE& slave = SlaveOf(function);
    FollowLines(function, slave);
    return Cell(function, PINS) | (slave.Clock ? PINS_CLOCK_LEVEL : 0) |
           (slave.Data ? PINS_DATA_LEVEL : 0);
}

void WritePins(FUNCTION& function, uint32_t offset, uint32_t value) {
    SLAVE& slave = SlaveOf(function);
    FollowLines(function, slave);
    Cell(function, PINS) = value & ~(PINS_CLOCK_LEVEL | PINS_DATA_LEVEL);
    FollowLines(function, slave);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PINS, .Shared = true, .Read = ReadPins, .Write = WritePins},
    {.Offset = PINS + 4, .Count = PORT_COUNT - 1, .Shared = true},
};

}  // namespace

extern const TOPIC kI2cPinsTopic = {.Registers = kRegisters};

bool AreI2cPinsDrivenBySoftware(FUNCTION& function, uint32_t bus) {
    return Cell(function, PINS + 4 * bus) & PINS_BY_SOFTWARE;
}

}  // namespace brenq_model

using namespace brenq_model;

BRENQ_MODEL_COMBINED_DEVICE& BrenqModelCombinedDevice(MACHINE_DEVICE* device) {
    return SlaveOf(ENTRY(device).Function).Device;
}
