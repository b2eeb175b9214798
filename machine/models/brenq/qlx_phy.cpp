// The Qlx PHY's registers with behaviour: its KAXO processor with RAM and EEPROM, the way to the
// SerDes bus, the temperature sensor and the counters. An engine takes its operands when it is
// done, and no order while it is busy. No frames are counted.
#include "machine/models/brenq/external_phy.h"

namespace brenq_model {
namespace {

constexpr uint32_t KAXO_VERSION = At(31, 0x0000);

constexpr uint32_t RESETS = At(31, 0xF404);
constexpr uint16_t RESETS_SOFT = Bit(15) | Bit(14);  // clear themselves
constexpr uint16_t RESETS_HOLD = Bit(13);
constexpr uint16_t RESETS_EEPROM_ENGINE = Bit(12);

constexpr uint32_t BOOT_STATE = At(31, 0xF428);
constexpr uint16_t BOOT_FOUND_EEPROM = Bit(1);

constexpr uint32_t BUS_OPERATION = At(31, 0xF441);
constexpr uint16_t BUS_WRITE = 0x21;
constexpr uint16_t BUS_READ = 0x22;
constexpr uint32_t BUS_TARGET = At(31, 0xF442);
constexpr uint32_t BUS_GO = At(31, 0xF443);
constexpr uint32_t BUS_OUT = At(31, 0xF444);  // low half, then high half
constexpr uint32_t BUS_IN = At(31, 0xF448);
constexpr uint16_t BUS_BUSY = Bit(1) | Bit(0);

constexpr uint32_t RAM_POINTER = At(31, 0xF840);
constexpr uint32_t RAM_WORD = At(31, 0xF841);
constexpr uint32_t RAM_WORD_READ = At(31, 0xF842);
constexpr uint32_t RAM_ORDER = At(31, 0xF843);
constexpr uint16_t RAM_READ = 1;
constexpr uint16_t RAM_WRITE = 2;
constexpr uint16_t RAM_BUSY = Bit(1);
constexpr uint32_t RAM_STEPPING = At(31, 0xF844);  // the bit of each order that moves the pointer

constexpr uint32_t EEPROM_ORDER = At(31, 0xF848);
constexpr uint16_t EEPROM_WRITE = 0xA800;
constexpr uint16_t EEPROM_READ = 0xA900;
constexpr uint32_t EEPROM_POINTER = At(31, 0xF849);
constexpr uint32_t EEPROM_RESULT = At(31, 0xF84A);
constexpr uint16_t RESULT_GOOD = 0x100;
constexpr uint16_t RESULT_BUSY = 0x200;
constexpr uint16_t RESULT_BAD = 0x300;
constexpr uint32_t EEPROM_BYTE = At(31, 0xF84B);
constexpr uint32_t EEPROM_ROUTE = At(31, 0xF856);
constexpr BITS ROUTE = {1, 0};
constexpr uint16_t ROUTE_TO_HOST = 1;

constexpr uint32_t CHUNK_DONE = At(31, 0xF851);
constexpr uint32_t CHUNK_WORDS = At(31, 0xF860);  // high byte, then low byte
constexpr uint32_t CHUNK_IN_EEPROM = At(31, 0xF862);
constexpr uint32_t CHUNK_IN_RAM = At(31, 0xF864);
constexpr uint32_t CHUNK_BEYOND_64_KB = At(31, 0xF866);

constexpr uint32_t SENSOR_SUPPLY = At(31, 0xF006);
constexpr uint16_t SUPPLY_ON = Bit(15);
constexpr uint32_t SENSOR_PULSE = At(31, 0xF705);
constexpr uint16_t ALARM = Bit(6);  // a limit below the temperature sets it, a read clears it
constexpr uint16_t PULSE = Bit(5);
constexpr uint32_t SENSOR_MODE = At(31, 0xF706);
constexpr BITS MODE = {15, 14};
constexpr uint16_t MODE_BY_PULSE = 2;
constexpr uint32_t SENSOR_READING = At(31, 0xF707);
constexpr BITS READING_LIMIT = {15, 8};
constexpr BITS READING_NOW = {7, 0};
constexpr int READING_AT_0_DEGREES = 75;
constexpr int FACTORY_LIMIT = 110;

constexpr uint32_t FEC_LANES = 5;
constexpr uint32_t FEC_ABILITY = At(1, 170);

constexpr uint16_t COUNTERS_CLEAR = Bit(6);
constexpr uint32_t FIRST_COUNTER = 17;
constexpr uint32_t COUNTER_REGISTERS = 9;

// Longer than the two MDIO frames of a poll, so that a host that does not wait is found out.
constexpr uint64_t ENGINE_TIME = 60;
constexpr uint64_t EEPROM_READ_TIME = 400;
constexpr uint64_t EEPROM_WRITE_TIME = 1'500;
constexpr uint64_t CHUNK_TIME = 250 * MILLISECOND;
constexpr uint64_t MEASURING_TIME = 50 * MILLISECOND;

struct ENGINES {
    JOB Bus;
    JOB Ram;
    uint16_t RamOrder = 0;
    JOB Eeprom;
    JOB Program;
    JOB Sensor;
};

BRENQ_MODEL_QLX& PartsOf(PHY& phy) { return phy.State.Of<BRENQ_MODEL_QLX>(); }
ENGINES& EnginesOf(PHY& phy) { return phy.State.Of<ENGINES>(); }
bool IsHeld(PHY& phy) { return phy.Mdio.Registers[RESETS] & RESETS_HOLD; }

void FinishBusOperation(PHY& phy) {
    auto& registers = phy.Mdio.Registers;
    const uint32_t receiver = registers[BUS_TARGET] >> 8;
    const uint32_t reg = registers[BUS_TARGET] & 0xFF;
    if (registers[BUS_OPERATION] == BUS_WRITE) {
        WriteSbus(phy, receiver, reg, uint32_t{registers[BUS_OUT + 1]} << 16 | registers[BUS_OUT]);
    } else if (registers[BUS_OPERATION] == BUS_READ) {
        const uint32_t value = ReadSbus(phy, receiver, reg);
        registers[BUS_IN] = static_cast<uint16_t>(value);
        registers[BUS_IN + 1] = value >> 16;
    }
    registers[BUS_GO] = 0;
}

void FinishRamOrder(PHY& phy) {
    auto& registers = phy.Mdio.Registers;
    std::vector<uint16_t>& ram = PartsOf(phy).Ram;
    uint16_t& word = ram[registers[RAM_POINTER] % ram.size()];
    const uint16_t order = EnginesOf(phy).RamOrder;
    if (order == RAM_READ) registers[RAM_WORD] = registers[RAM_WORD_READ] = word;
    if (order == RAM_WRITE && IsHeld(phy)) word = registers[RAM_WORD];
    if (registers[RAM_STEPPING] & order) registers[RAM_POINTER]++;
    registers[RAM_ORDER] = 0;
}

void FinishEepromOrder(PHY& phy) {
    auto& registers = phy.Mdio.Registers;
    const uint16_t order = registers[EEPROM_ORDER];
    const bool reachable = IsHeld(phy) && (registers[BOOT_STATE] & BOOT_FOUND_EEPROM) &&
                           ROUTE.Of(registers[EEPROM_ROUTE]) == ROUTE_TO_HOST;
    if (!reachable || (order != EEPROM_READ && order != EEPROM_WRITE)) {
        registers[EEPROM_RESULT] = RESULT_BAD;
        return;
    }
    BRENQ_MODEL_QLX& parts = PartsOf(phy);
    uint8_t& byte = parts.Eeprom[registers[EEPROM_POINTER]];
    if (order == EEPROM_WRITE && !parts.EepromProtected) byte = registers[EEPROM_BYTE];
    registers[EEPROM_RESULT] = RESULT_GOOD | byte;
}

uint32_t ChunkParameter(PHY& phy, uint32_t place) {
    return (phy.Mdio.Registers[place] & 0xFF) << 8 | (phy.Mdio.Registers[place + 1] & 0xFF);
}

// Any other program runs for ever.
void FinishProgram(PHY& phy) {
    BRENQ_MODEL_QLX& parts = PartsOf(phy);
    const uint16_t program = parts.Ram[0];
    if (program != BRENQ_MODEL_EEPROM_WRITER && program != BRENQ_MODEL_EEPROM_READER) return;
    const uint32_t words =
        phy.Mdio.Registers[CHUNK_BEYOND_64_KB] ? 0 : ChunkParameter(phy, CHUNK_WORDS);
    const uint32_t in_ram = ChunkParameter(phy, CHUNK_IN_RAM);
    const uint32_t in_eeprom = ChunkParameter(phy, CHUNK_IN_EEPROM);
    for (uint32_t i = 0; i < words; i++) {
        uint16_t& word = parts.Ram[(in_ram + i) % parts.Ram.size()];
        uint8_t& low = parts.Eeprom[(in_eeprom + 2 * i) % parts.Eeprom.size()];
        uint8_t& high = parts.Eeprom[(in_eeprom + 2 * i + 1) % parts.Eeprom.size()];
        if (program == BRENQ_MODEL_EEPROM_READER) {
            word = high << 8 | low;
        } else if (!parts.EepromProtected) {
            low = static_cast<uint8_t>(word);
            high = word >> 8;
        }
    }
    phy.Mdio.Registers[CHUNK_DONE] = 1;
}

void WriteResets(PHY& phy, uint16_t value) {
    const bool was_held = IsHeld(phy);
    phy.Mdio.Registers[RESETS] = value & ~RESETS_SOFT;
    ENGINES& engines = EnginesOf(phy);
    if (value & RESETS_EEPROM_ENGINE) {
        engines.Eeprom = {};
        phy.Mdio.Registers[EEPROM_RESULT] = RESULT_GOOD;
    }
    if (IsHeld(phy)) {
        engines.Program = {};
        phy.Mdio.Registers[CHUNK_DONE] = 0;
    } else if (was_held) {
        engines.Program.Start(CHUNK_TIME);
    }
}

// The reading is taken at the end of a pulse that was long enough.
void WritePulse(PHY& phy, uint16_t value) {
    auto& registers = phy.Mdio.Registers;
    registers[SENSOR_PULSE] = (value & ~ALARM) | (registers[SENSOR_PULSE] & ALARM);
    JOB& sensor = EnginesOf(phy).Sensor;
    if (value & PULSE) return sensor.Start(MEASURING_TIME);
    const bool ready =
        (registers[SENSOR_SUPPLY] & SUPPLY_ON) && MODE.Of(registers[SENSOR_MODE]) == MODE_BY_PULSE;
    if (sensor.Ends() && ready) {
        registers[SENSOR_READING] =
            (registers[SENSOR_READING] & READING_LIMIT.Mask()) |
            READING_NOW.With(PartsOf(phy).Temperature + READING_AT_0_DEGREES);
    }
    sensor = {};
}

bool IsCounterBlock(uint32_t place) {
    const uint32_t device = place >> 16;
    const uint32_t reg = place & 0xFFFF;
    const uint32_t of_first_lane = reg & ~0x600;
    return (device == 3 || device == 4) &&
           (reg == 0x8100 || reg == 0x9010 || of_first_lane == 0xA010 || of_first_lane == 0xB010);
}

void WriteCounterBlock(PHY& phy, uint32_t place, uint16_t value) {
    phy.Mdio.Registers[place] = value & ~COUNTERS_CLEAR;
    if (!(value & COUNTERS_CLEAR)) return;
    for (uint32_t i = 0; i < COUNTER_REGISTERS; i++)
        phy.Mdio.Registers[place + FIRST_COUNTER + i] = 0;
}

void AdvanceQlx(PHY& phy) {
    ENGINES& engines = EnginesOf(phy);
    if (engines.Bus.Ends()) FinishBusOperation(phy);
    if (engines.Ram.Ends()) FinishRamOrder(phy);
    if (engines.Eeprom.Ends()) FinishEepromOrder(phy);
    if (engines.Program.Ends()) FinishProgram(phy);
}

}  // namespace

void ResetQlx(PHY& phy, bool by_pin) {
    EnginesOf(phy) = {};
    if (by_pin) PartsOf(phy).ResetsByPin++;
    auto& registers = phy.Mdio.Registers;
    registers[KAXO_VERSION] = 0x0203;
    registers[BOOT_STATE] = BOOT_FOUND_EEPROM;
    registers[SENSOR_READING] = READING_LIMIT.With(FACTORY_LIMIT + READING_AT_0_DEGREES);
    for (uint32_t side = 0; side < 2 * FEC_LANES; side++) {
        registers[FEC_ABILITY + side * 0x1000] = Bit(1) | Bit(0);
    }
}

uint16_t ReadQlx(MACHINE_MDIO_PHY* mdio, uint32_t place) {
    AdvanceQlx(*static_cast<PHY*>(mdio->Owner));
    const uint16_t value = MachinePhyLoad(mdio, place);
    if (place == SENSOR_PULSE) mdio->Registers[place] &= ~ALARM;
    return value;
}

void WriteQlx(MACHINE_MDIO_PHY* mdio, uint32_t place, uint16_t value) {
    PHY& phy = *static_cast<PHY*>(mdio->Owner);
    AdvanceQlx(phy);
    ENGINES& engines = EnginesOf(phy);
    auto& registers = phy.Mdio.Registers;
    switch (place) {
        case RESETS:
            return WriteResets(phy, value);
        case SENSOR_PULSE:
            return WritePulse(phy, value);
        case SENSOR_READING:
            registers[place] = (value & READING_LIMIT.Mask()) | READING_NOW.Of(registers[place]);
            if (int(READING_LIMIT.Of(value)) < PartsOf(phy).Temperature + READING_AT_0_DEGREES) {
                registers[SENSOR_PULSE] |= ALARM;
            }
            return;
        case BUS_GO:
            if (engines.Bus.Busy() || value != 1) return;
            registers[place] = BUS_BUSY;
            return engines.Bus.Start(ENGINE_TIME);
        case RAM_ORDER:
            if (engines.Ram.Busy()) return;
            engines.RamOrder = value;
            registers[place] = value | RAM_BUSY;
            return engines.Ram.Start(ENGINE_TIME);
        case EEPROM_ORDER:
            if (engines.Eeprom.Busy()) return;
            registers[place] = value;
            registers[EEPROM_RESULT] = RESULT_BUSY;
            return engines.Eeprom.Start(value == EEPROM_WRITE ? EEPROM_WRITE_TIME
                                                              : EEPROM_READ_TIME);
    }
    if (IsCounterBlock(place)) return WriteCounterBlock(phy, place, value);
    MachinePhyStore(mdio, place, value);
}

}  // namespace brenq_model

using namespace brenq_model;

BRENQ_MODEL_QLX& BrenqModelQlx(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    PHY& phy = PhyOf(entry.Function);
    AdvanceQlx(phy);
    return PartsOf(phy);
}
