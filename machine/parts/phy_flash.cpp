/*
 * Models a PHY's registers for flash access together with the flash that answers. A store to the
 * control register starts a command in WriteControl; the first load or store after its end lets
 * CatchUp run Transfer, which turns the registers into bytes for the flash and puts the answer
 * back. Received gathers the bytes while the flash stays selected, and its length tells NextAnswer
 * what to send. Programming, erasing and write enabling take effect in Deselect, once the whole
 * command is known.
 */
#include "machine/parts/phy_flash.h"

#include <algorithm>
#include <utility>

#include "machine/kit/fields.h"
#include "machine/machine.h"

namespace {
using namespace kit;
using BYTE_LIST = std::vector<uint8_t>;

constexpr uint32_t CONTROL = MachinePhyPlace(30, 0x0100);
constexpr uint16_t EXECUTE = Bit(15);
constexpr uint16_t TO_FLASH = Bit(14);
constexpr uint16_t FOR_HOST = Bit(13);
constexpr uint16_t KEEP_SELECTED = Bit(10);
constexpr uint16_t BUSY = Bit(8);
constexpr BITS OPCODE = {7, 0};
constexpr uint32_t ADDRESS_HIGH = MachinePhyPlace(30, 0x0102);
constexpr uint32_t ADDRESS_LOW = MachinePhyPlace(30, 0x0103);
constexpr uint32_t DATA_HIGH = MachinePhyPlace(30, 0x0104);
constexpr uint32_t DATA_LOW = MachinePhyPlace(30, 0x0105);
constexpr uint32_t PROCESSOR = MachinePhyPlace(30, 0xC001);
constexpr uint16_t PROCESSOR_STALLED = Bit(0);
constexpr uint32_t COUNTS = MachinePhyPlace(30, 0xC450);
constexpr BITS DATA_COUNT = {10, 8};
constexpr BITS DUMMY_COUNT = {6, 4};
constexpr BITS ADDRESS_COUNT = {1, 0};
constexpr uint32_t HOLDER = MachinePhyPlace(30, 0xC452);
constexpr uint16_t HELD_BY_HOST = 3;

constexpr uint8_t PROGRAM = 0x02;
constexpr uint8_t WRITE_DISABLE = 0x04;
constexpr uint8_t READ_STATUS = 0x05;
constexpr uint8_t WRITE_ENABLE = 0x06;
constexpr uint8_t FAST_READ = 0x0B;
constexpr uint8_t CONFIGURE = 0x3D;
constexpr uint8_t BUFFERED_PROGRAM = 0x82;
constexpr uint8_t IDENTIFY = 0x9F;
constexpr uint8_t ERASE = 0xC7;
constexpr uint8_t BUFFERED_READ_STATUS = 0xD7;

constexpr size_t PROGRAM_HEADER = 4;    // opcode and address
constexpr size_t FAST_READ_HEADER = 5;  // and a dummy byte
constexpr uint32_t PAGE_SIZE = 256;
constexpr uint8_t SILENCE = 0xFF;

// ---- The flash

bool IsBuffered(const MACHINE_PHY_FLASH* flash) { return flash->Id == MACHINE_BUFFERED_PHY_FLASH; }

// The flash sees a command at the time of its end, however much later the host looks.
bool IsBusy(const MACHINE_PHY_FLASH* flash) {
    return flash->State.CommandEnds < flash->State.BusyUntil;
}

// The time counts from the command's end, not from the host's look. With the default times 4
// programmed bytes take 60 microseconds, so a status command started after that end, which itself
// takes 200, finds the flash idle.
void BeBusy(MACHINE_PHY_FLASH* flash, uint64_t time) {
    flash->State.BusyUntil = flash->State.CommandEnds + time;
}

uint32_t AddressIn(const BYTE_LIST& received) {
    return received[1] << 16 | received[2] << 8 | received[3];
}

// An idle buffered part with pages of 256 bytes shows 0x81, an idle common one without write
// enable 0x00; after a failed erase bit 5 makes these 0xA1 and 0x20.
uint8_t Status(const MACHINE_PHY_FLASH* flash) {
    const uint8_t failed = flash->State.EraseFailed << 5;
    if (IsBuffered(flash)) return !IsBusy(flash) << 7 | failed | flash->PagesOf256;
    return failed | flash->State.WriteEnabled << 1 | IsBusy(flash);
}

// What the flash sends while the next byte comes in.
uint8_t NextAnswer(const MACHINE_PHY_FLASH* flash) {
    const BYTE_LIST& received = flash->State.Received;
    const size_t count = received.size();
    if (flash->Bytes.empty()) return SILENCE;
    // The status has to come before the busy check, or the host could not poll for the end of a
    // program or erase.
    if (received[0] == (IsBuffered(flash) ? BUFFERED_READ_STATUS : READ_STATUS))
        return Status(flash);
    if (IsBusy(flash)) return SILENCE;
    if (received[0] == IDENTIFY && count <= flash->Id.size()) return flash->Id[count - 1];
    if (received[0] != FAST_READ || count < FAST_READ_HEADER) return SILENCE;
    // Five bytes precede the data, so a count of 5 gives the addressed byte and 6 the next.
    return flash->Bytes[(AddressIn(received) + count - FAST_READ_HEADER) % flash->Bytes.size()];
}

void Program(MACHINE_PHY_FLASH* flash, const BYTE_LIST& received) {
    if (received.size() <= PROGRAM_HEADER) return;
    const uint32_t address = AddressIn(received);
    // Data that passes the end of a page goes on at its start: four bytes for 0x1FE land at 0x1FE,
    // 0x1FF, 0x100 and 0x101. The size of Bytes must be a multiple of 256 for the last page to
    // fit.
    uint8_t* page = &flash->Bytes[address / PAGE_SIZE * PAGE_SIZE % flash->Bytes.size()];
    const size_t count = received.size() - PROGRAM_HEADER;
    if (IsBuffered(flash)) std::fill_n(page, PAGE_SIZE, 0xFF);
    for (size_t i = 0; i < count; i++) {
        // Programming clears bits but cannot set them. The buffered part's page has just been
        // filled with ones, so there the byte arrives as sent.
        page[(address + i) % PAGE_SIZE] &= received[PROGRAM_HEADER + i];
    }
    BeBusy(flash, count * flash->ByteTime);
}

void Erase(MACHINE_PHY_FLASH* flash) {
    flash->State.EraseFailed = flash->Worn;
    if (!flash->Worn) std::ranges::fill(flash->Bytes, 0xFF);
    BeBusy(flash, flash->EraseTime);
}

void Deselect(MACHINE_PHY_FLASH* flash) {
    // Received ends up empty even if a busy flash drops the command, so the next transfer begins
    // with a new header.
    const BYTE_LIST received = std::exchange(flash->State.Received, {});
    if (received.empty() || flash->Bytes.empty() || IsBusy(flash)) return;
    if (IsBuffered(flash)) {
        if (received[0] == BUFFERED_PROGRAM) Program(flash, received);
        if (received == BYTE_LIST{ERASE, 0x94, 0x80, 0x9A}) Erase(flash);
        if (received == BYTE_LIST{CONFIGURE, 0x2A, 0x80, 0xA6}) flash->PagesOf256AtPowerOn = true;
        return;
    }
    bool& enabled = flash->State.WriteEnabled;
    if (received == BYTE_LIST{WRITE_ENABLE}) enabled = !flash->Protected;
    if (received == BYTE_LIST{WRITE_DISABLE}) enabled = false;
    // The exchange runs only once the opcode has matched, so a program or an erase uses up the
    // write enable and a status read in between does not.
    if (received[0] == PROGRAM && std::exchange(enabled, false)) Program(flash, received);
    if (received == BYTE_LIST{ERASE} && std::exchange(enabled, false)) Erase(flash);
}

// ---- The interface

void Transfer(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint16_t command) {
    auto& registers = phy->Registers;
    BYTE_LIST& received = flash->State.Received;
    const uint32_t counts = registers[COUNTS];
    uint32_t address = uint32_t{registers[ADDRESS_HIGH]} << 16 | registers[ADDRESS_LOW];

    // A flash that was kept selected goes on with the same opcode, without a new header; another
    // opcode ends the earlier command first.
    if (!received.empty() && received[0] != OPCODE.Of(command)) Deselect(flash);
    if (received.empty()) {
        received.push_back(OPCODE.Of(command));
        for (uint32_t i = ADDRESS_COUNT.Of(counts); i > 0; i--)
            received.push_back(address >> 8 * (i - 1));
        received.insert(received.end(), DUMMY_COUNT.Of(counts), 0);
    }

    uint8_t data[4];
    Put(data, {0, 2}, registers[DATA_LOW]);
    Put(data, {2, 2}, registers[DATA_HIGH]);
    for (uint32_t i = 0; i < DATA_COUNT.Of(counts) && i < sizeof data; i++, address++) {
        // The answer depends on the bytes before it, so it is fetched ahead of the push. A read
        // pushes a byte too, which moves the position on.
        if (!(command & TO_FLASH)) data[i] = NextAnswer(flash);
        received.push_back(command & TO_FLASH ? data[i] : SILENCE);
    }
    registers[DATA_LOW] = Get(data, {0, 2});
    registers[DATA_HIGH] = Get(data, {2, 2});
    // Four bytes from 0x1000 leave 0x1004 here, so the next command can go on without a new
    // address.
    registers[ADDRESS_HIGH] = address >> 16;
    registers[ADDRESS_LOW] = address;
    if (!(command & KEEP_SELECTED)) Deselect(flash);
}

void CatchUp(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy) {
    if (flash->State.Command == 0 || MachineTime() < flash->State.CommandEnds) return;
    Transfer(flash, phy, std::exchange(flash->State.Command, 0));
    phy->Registers[CONTROL] &= ~(EXECUTE | BUSY);
}

void WriteControl(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint16_t value) {
    auto& registers = phy->Registers;
    registers[CONTROL] = value & ~(EXECUTE | BUSY);
    if (!(value & EXECUTE)) return;
    if (registers[HOLDER] != HELD_BY_HOST || !(registers[PROCESSOR] & PROCESSOR_STALLED)) {
        flash->Violations++;
        return;
    }
    flash->State.Command = value;
    flash->State.CommandEnds = MachineTime() + flash->CommandTime;
    // These two have left at once; only the busy bit says that their answer is still on its way.
    const bool fetches = OPCODE.Of(value) == FAST_READ || OPCODE.Of(value) == IDENTIFY;
    registers[CONTROL] |= fetches ? BUSY : BUSY | EXECUTE;
}

}  // namespace

uint16_t MachinePhyFlashLoad(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint32_t place) {
    CatchUp(flash, phy);
    return MachinePhyLoad(phy, place);
}

void MachinePhyFlashStore(MACHINE_PHY_FLASH* flash, MACHINE_MDIO_PHY* phy, uint32_t place,
                          uint16_t value) {
    CatchUp(flash, phy);
    // Transfer looks at these registers when the command ends, so a change before that would alter
    // the running command.
    if (flash->State.Command != 0 && (place == COUNTS || (place >= CONTROL && place <= DATA_LOW))) {
        flash->Violations++;
    } else if (place == CONTROL) {
        WriteControl(flash, phy, value);
    } else {
        MachinePhyStore(phy, place, value);
    }
}

void MachinePhyFlashPowerOn(MACHINE_PHY_FLASH* flash) {
    flash->State = {};
    // This can turn the setting on but not off, so it holds through later power cycles.
    flash->PagesOf256 |= flash->PagesOf256AtPowerOn;
}

bool MachinePhyHasItsFlash(MACHINE_MDIO_PHY* phy) {
    auto& registers = phy->Registers;
    return registers[HOLDER] == 0 && !(registers[CONTROL] & FOR_HOST) &&
           !(registers[PROCESSOR] & PROCESSOR_STALLED);
}
