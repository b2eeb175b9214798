// The bypass controller behind three pins. A frame of 32 bits stands between a fall and a rise of
// the data under a high clock; the controller takes a bit when the clock rises and shows its own
// when it falls.
#include "machine/models/lorvex/bypass_model.h"
#include "machine/models/lorvex/controller.h"

namespace lorvex_model {
namespace {

constexpr uint16_t BYPASS_BOARD_OF_V129 = 0x155C;
constexpr uint16_t BYPASS_BOARD_OF_V344 = 0x155D;

struct WIRING {
    uint32_t Clock;
    uint32_t Data;
    uint32_t Reply;
};
constexpr WIRING kWiringOfV129 = {Bit(7), Bit(0), Bit(6)};
constexpr WIRING kWiringOfV344 = {Bit(2), Bit(0), Bit(1)};

constexpr uint32_t FRAME_BITS = 32;
constexpr BITS PAGE = {31, 30};
constexpr uint32_t PAGE_EEPROM = 2;
constexpr uint32_t WRITE = Bit(29);
constexpr BITS CONTENT = {28, 0};
constexpr uint32_t STATE_OF_PAGE_0 = BITS{3, 2}.Mask();
constexpr BITS EEPROM_ADDRESS = {15, 8};
constexpr BITS EEPROM_BYTE = {7, 0};
constexpr uint32_t EEPROM_STORE = Bit(16);
constexpr BITS NEWEST_ENTRY = {27, 20};

constexpr uint64_t kWriteUs = 90 * MILLISECOND;

struct CHIP_STATE {
    LORVEX_MODEL_BYPASS Visible;
    uint32_t EepromPage = 0;  // the address, and the byte that was fetched from it
};

struct FRAME {
    bool Started = false;
    uint32_t Clocks = 0;
    uint32_t Command = 0;  // filled from the top
    bool ReplyLevel = false;
};

CHIP_STATE& ChipOf(FUNCTION& function) { return function.Controller->State.Of<CHIP_STATE>(); }

const WIRING& WiringOf(const FUNCTION& function) {
    return TypeOf(function) == V129 ? kWiringOfV129 : kWiringOfV344;
}

bool IsOutput(uint32_t pins, uint32_t pin) { return pins & pin << 8; }
bool Level(uint32_t pins, uint32_t pin) {
    return !IsOutput(pins, pin) || (pins & pin);
}  // pulled up

uint32_t ContentOf(const CHIP_STATE& chip, uint32_t page) {
    if (page == PAGE_EEPROM) return chip.EepromPage | NEWEST_ENTRY.With(chip.Visible.NewestEntry);
    return page < PAGE_EEPROM ? chip.Visible.Pages[page] : 0;
}

void Write(CHIP_STATE& chip, uint32_t command) {
    const uint32_t page = PAGE.Of(command);
    if (page == PAGE_EEPROM) {
        uint8_t& byte = chip.Visible.Eeprom[EEPROM_ADDRESS.Of(command)];
        if (command & EEPROM_STORE) byte = EEPROM_BYTE.Of(command);
        chip.EepromPage = (command & EEPROM_ADDRESS.Mask()) | byte;
    } else if (page < PAGE_EEPROM) {
        const uint32_t kept = page == 0 ? STATE_OF_PAGE_0 : 0;
        chip.Visible.Pages[page] =
            (chip.Visible.Pages[page] & kept) | (CONTENT.Of(command) & ~kept);
    }
}

void Execute(FUNCTION& function, uint32_t command) {
    CHIP_STATE& chip = ChipOf(function);
    chip.Visible.Commands.push_back(command);
    if ((command & WRITE) && !chip.Visible.IgnoresWrites)
        After(function, kWriteUs, [&chip, command] { Write(chip, command); });
}

void WritePins(FUNCTION& function, uint32_t before, uint32_t pins) {
    const WIRING& wiring = WiringOf(function);
    FRAME& frame = function.State.Of<FRAME>();
    const bool clock = Level(pins, wiring.Clock);
    const bool data = Level(pins, wiring.Data);
    if (clock == Level(before, wiring.Clock)) {
        if (!clock || data == Level(before, wiring.Data)) return;
        if (data && frame.Started && frame.Clocks == FRAME_BITS + 1)
            Execute(function, frame.Command);
        frame = {.Started = !data};
    } else if (clock) {
        if (++frame.Clocks <= FRAME_BITS && data) frame.Command |= Bit(FRAME_BITS - frame.Clocks);
    } else if (frame.Started && frame.Clocks >= 1 && frame.Clocks <= FRAME_BITS) {
        frame.ReplyLevel =
            ContentOf(ChipOf(function), PAGE.Of(frame.Command)) & Bit(FRAME_BITS - frame.Clocks);
    }
}

uint32_t ReadPins(FUNCTION& function, uint32_t pins) {
    const uint32_t reply = WiringOf(function).Reply;
    if (IsOutput(pins, reply)) return pins;
    return function.State.Of<FRAME>().ReplyLevel ? pins | reply : pins & ~reply;
}

bool Create(FUNCTION& function) {
    if (DeviceIdOf(function) == BYPASS_BOARD_OF_V129 ||
        DeviceIdOf(function) == BYPASS_BOARD_OF_V344) {
        PortOf(function).PinReaders.push_back(ReadPins);
        PortOf(function).PinWriters.push_back(WritePins);
    }
    return true;
}

}  // namespace

extern const TOPIC kBypassTopic = {.Create = Create};

}  // namespace lorvex_model

LORVEX_MODEL_BYPASS& LorvexModelBypass(MACHINE_DEVICE* device) {
    const kit::ENTRY entry(device);
    return lorvex_model::ChipOf(entry.Function).Visible;
}
