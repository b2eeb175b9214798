// The MDIO masters, the PHYs that all of them reach, and the pins that reset a Qlx PHY.
#include "machine/models/brenq/external_phy.h"

#include <algorithm>
#include <utility>

namespace brenq_model {
namespace {

// One frame register for each master, 4 bytes apart, with its data register at the same index:
// master 2 uses 0x8'8194 and 0x8'81A4.
constexpr uint32_t MDIO_FRAME = 0x8'818C;
constexpr uint32_t FRAME_CLAUSE_45 = Bit(31);
constexpr uint32_t FRAME_RUNNING = Bit(30);
constexpr BITS FRAME_START = {29, 28};  // 1 in clause 22, 0 in clause 45
constexpr BITS FRAME_OPERATION = {27, 26};
constexpr BITS FRAME_PHY = {25, 21};
constexpr BITS FRAME_REGISTER_OR_DEVICE = {20, 16};
constexpr BITS FRAME_ADDRESS = {15, 0};

constexpr uint32_t MDIO_DATA = 0x8'819C;
// The answer of the PHYs goes into the upper half, and the host's data for a write stays in the
// lower one.
constexpr BITS DATA_IN = {31, 16};
constexpr BITS DATA_OUT = {15, 0};

constexpr uint32_t PHY_ADDRESSES = 0x8'81C0;

constexpr uint32_t PIN_CONTROL = 0x8'8100;
constexpr uint32_t PIN_IS_OUTPUT = Bit(4);
constexpr uint32_t PIN_LEVELS = 0x8'817C;
constexpr uint32_t PIN_ORDER = 0x8'8184;
constexpr uint32_t ORDER_DRIVE = Bit(6);
constexpr uint32_t ORDER_HIGH = Bit(5);
constexpr BITS ORDER_PIN = {4, 0};
constexpr uint32_t FIRST_RESET_PIN = 16;  // for ports 0 and 1, the next for 2 and 3; active low

constexpr uint64_t FRAME_TIME = 5;
constexpr uint64_t STALL_TIME = 20 * MILLISECOND;

constexpr uint64_t COPPER_RESET_TIME = 150 * MILLISECOND;

constexpr uint32_t PHY_CONTROL = At(1, 0);
constexpr uint16_t PHY_RESET = Bit(15);
constexpr uint32_t ID_HIGH = At(1, 2);
constexpr uint32_t ID_LOW = At(1, 3);
constexpr MACHINE_PHY_RULE kRules[] = {
    {.Place = ID_HIGH, .ReadOnly = 0xFFFF},
    {.Place = ID_LOW, .ReadOnly = 0xFFFF},
};

struct PLACE_AND_BITS {
    uint32_t Place;
    uint16_t Bits;
};

constexpr PLACE_AND_BITS kCopperDefaults[] = {
    {At(4, 0xE812), 0x3310},   // the mark of this PHY
    {At(7, 0x0001), 0x0024},   // negotiation complete, link up
    {At(30, 0x0020), 0x0402},  // the version of its firmware
    {At(30, 0xC430), 0x000C},  // an LED that is not in use
    {At(30, 0xC431), 0x00E3},  // the link LED
};

constexpr PLACE_AND_BITS kCopperLoopbacks[] = {{At(1, 0xE400), Bit(15)}, {At(4, 0xC444), Bit(11)}};
constexpr PLACE_AND_BITS kQlxLoopbacks[] = {{At(3, 0x2000), Bit(14)}, {At(1, 0x0000), Bit(0)}};

struct COPPER {
    // Starts without bytes; Create gives the PHY of port 0 the flash type's own defaults instead.
    MACHINE_PHY_FLASH Flash = {.Bytes = {}};
    JOB Reset;
};

struct MASTER {
    JOB Frame;
    bool Stalled = false;
};

// One board for each controller. Any master reaches any PHY, so an index into Masters says nothing
// about the PHY that a frame addresses.
struct BOARD {
    PHY Phys[PORT_COUNT];
    MASTER Masters[PORT_COUNT];
    // Counts the frames of all masters together; 0 means that no stall is due.
    uint32_t FramesUntilStall = 0;
    bool HasStalled = false;
};

BOARD& BoardOf(FUNCTION& function) { return function.Controller->State.Of<BOARD>(); }

PHY_KIND KindFor(uint16_t device_id) {
    if (device_id == 0x158A || device_id == 0x158B) return PHY_KIND::QLX;
    if (device_id == 0x37D1) return PHY_KIND::COPPER_WITH_CLAUSE_22;
    // A device that is not listed gets no PHY, and Reset then leaves the board untouched.
    const bool copper = device_id == 0x1586 || device_id == 0x1589 || device_id == 0x37D2;
    return copper ? PHY_KIND::COPPER : PHY_KIND::NONE;
}

COPPER& CopperOf(MACHINE_MDIO_PHY* mdio) {
    // Relies on Fit, which points Owner at the PHY that contains this MDIO side.
    return static_cast<PHY*>(mdio->Owner)->State.Of<COPPER>();
}

uint16_t ReadCopper(MACHINE_MDIO_PHY* mdio, uint32_t place) {
    COPPER& copper = CopperOf(mdio);
    // The reset bit clears itself, but only when somebody reads: the first read of any register
    // after the 150 ms takes it away, so a poll of the control register sees it go.
    if (copper.Reset.Ends()) mdio->Registers[PHY_CONTROL] &= ~PHY_RESET;
    AdvanceCableTester(mdio);
    return MachinePhyFlashLoad(&copper.Flash, mdio, place);
}

void WriteCopper(MACHINE_MDIO_PHY* mdio, uint32_t place, uint16_t value) {
    COPPER& copper = CopperOf(mdio);
    // Only the timer starts here. The registers keep their values, and ReadCopper ends the reset.
    if (place == PHY_CONTROL && (value & PHY_RESET)) copper.Reset.Start(COPPER_RESET_TIME);
    ShowWriteToCableTester(mdio, place, value);
    MachinePhyFlashStore(&copper.Flash, mdio, place, value);
}

// PHY_KIND::NONE would get the clause 22 ID, so PowerOn returns before it asks.
uint32_t IdOf(PHY_KIND kind) {
    if (kind == PHY_KIND::QLX) return BRENQ_MODEL_QLX_PHY_ID;
    return kind == PHY_KIND::COPPER ? BRENQ_MODEL_COPPER_PHY_ID : BRENQ_MODEL_CLAUSE_22_PHY_ID;
}

void PowerOn(PHY& phy, bool by_pin) {
    // Everything written since the last power-on goes, the IDs included, so they are put back
    // below. The forced bits and the log of writes are not cleared here.
    phy.Mdio.Registers.clear();
    if (phy.Kind == PHY_KIND::NONE) return;
    const bool qlx = phy.Kind == PHY_KIND::QLX;
    const uint32_t id = IdOf(phy.Kind);
    phy.Mdio.Registers[ID_HIGH] = id >> 16;
    phy.Mdio.Registers[ID_LOW] = static_cast<uint16_t>(id);
    if (qlx) return ResetQlx(phy, by_pin);
    for (const auto& [place, bits] : kCopperDefaults) phy.Mdio.Registers[place] = bits;
    // CopperOf needs the owner, so Fit has to come before the first PowerOn.
    MachinePhyFlashPowerOn(&CopperOf(&phy.Mdio).Flash);
}

void Fit(PHY& phy, PHY_KIND kind, uint32_t address) {
    phy.Kind = kind;
    MACHINE_MDIO_PHY& mdio = phy.Mdio;
    mdio.Address = address;
    mdio.Clause22 = kind == PHY_KIND::COPPER_WITH_CLAUSE_22;
    mdio.Clause45 = true;
    mdio.Clause22Device = 1;
    mdio.Rules = kRules;
    // The PHY must not move after this, for the pointer would then lead to its old place. The
    // fixed array in BOARD sees to that.
    mdio.Owner = &phy;
    // Both copper kinds share the same handlers; they differ in the ID and in whether they answer
    // clause 22.
    mdio.Read = kind == PHY_KIND::QLX ? ReadQlx : ReadCopper;
    mdio.Write = kind == PHY_KIND::QLX ? WriteQlx : WriteCopper;
}

// Gives what the data line carried. The master sends nothing when its clause bit and the start code
// disagree.
uint16_t Deliver(BOARD& board, uint32_t order, uint16_t data) {
    uint16_t line = MACHINE_MDIO_NOBODY_ANSWERS;
    const uint32_t start =
        order & FRAME_CLAUSE_45 ? MACHINE_MDIO_CLAUSE_45 : MACHINE_MDIO_CLAUSE_22;
    if (FRAME_START.Of(order) != start) return line;
    MACHINE_MDIO_FRAME frame = {
        .Start = start,
        .Operation = FRAME_OPERATION.Of(order),
        .Phy = FRAME_PHY.Of(order),
        .Target = FRAME_REGISTER_OR_DEVICE.Of(order),
        .Data = data,
    };
    // A frame that sets an address carries it in the low 16 bits of the order; the data register
    // is not used for it.
    if (frame.Operation == MACHINE_MDIO_SET_ADDRESS) frame.Data = FRAME_ADDRESS.Of(order);
    // Each PHY sees the frame, and the answers are joined with AND as on a shared line. A PHY that
    // is not addressed must therefore give all ones, or it would spoil the answer of another.
    for (PHY& phy : board.Phys) line &= MachineMdioTransfer(&phy.Mdio, frame);
    return line;
}

void Advance(FUNCTION& function, uint32_t number) {
    BOARD& board = BoardOf(function);
    MASTER& master = board.Masters[number];
    // Frames have no timer of their own: one that is due reaches the PHYs at the next access to a
    // register of its master, so each handler calls this first.
    if (!master.Frame.Ends()) return;
    const uint32_t frame = Cell(function, MDIO_FRAME + 4 * number).fetch_and(~FRAME_RUNNING);
    auto& data = Cell(function, MDIO_DATA + 4 * number);
    const uint16_t out = DATA_OUT.Of(data);
    // A stalled frame never reaches the PHYs; once its longer time is over it reads as if nobody
    // had answered. The host's half of the register is put back unchanged.
    data = DATA_IN.With(master.Stalled ? MACHINE_MDIO_NOBODY_ANSWERS : Deliver(board, frame, out)) |
           out;
}

uint32_t ReadFrame(FUNCTION& function, uint32_t offset) {
    Advance(function, (offset - MDIO_FRAME) / 4);
    return Cell(function, offset);
}

// A new frame breaks off one that still runs.
void WriteFrame(FUNCTION& function, uint32_t offset, uint32_t value) {
    const uint32_t number = (offset - MDIO_FRAME) / 4;
    // A frame whose time is already over still has to reach its PHY before the new one takes its
    // place.
    Advance(function, number);
    Cell(function, offset) = value;
    BOARD& board = BoardOf(function);
    MASTER& master = board.Masters[number];
    master = {};
    if (!(value & FRAME_RUNNING)) return;
    // With 3 set, the third frame started from then on stalls. The count then rests at 0, and the
    // first half of the condition keeps it from wrapping.
    master.Stalled = board.FramesUntilStall != 0 && --board.FramesUntilStall == 0;
    board.HasStalled |= master.Stalled;
    master.Frame.Start(master.Stalled ? STALL_TIME : FRAME_TIME);
}

uint32_t ReadData(FUNCTION& function, uint32_t offset) {
    Advance(function, (offset - MDIO_DATA) / 4);
    return Cell(function, offset);
}

void WriteData(FUNCTION& function, uint32_t offset, uint32_t value) {
    // ReadData finishes a frame that is due, so its answer is in the upper half before that half
    // is kept. The host can change only the lower one.
    Cell(function, offset) = (ReadData(function, offset) & DATA_IN.Mask()) | DATA_OUT.Of(value);
}

void WritePinOrder(FUNCTION& function, uint32_t offset, uint32_t value) {
    if (!(value & ORDER_DRIVE)) return;
    const uint32_t pin = ORDER_PIN.Of(value);
    auto& levels = Cell(function, PIN_LEVELS);
    // Only a change from low to high ends a reset. Driving a pin high that is high already does
    // nothing, so the old level has to be read before it is replaced.
    const bool rises = (value & ORDER_HIGH) && !(levels & Bit(pin));
    levels = value & ORDER_HIGH ? levels | Bit(pin) : levels & ~Bit(pin);
    // The pins belong to the board, so all ports are looked at and not just the one of the
    // function that wrote. Pin 17 restarts the PHYs of ports 2 and 3.
    for (uint32_t port = 0; port < PORT_COUNT; port++) {
        PHY& phy = BoardOf(function).Phys[port];
        if (rises && pin == FIRST_RESET_PIN + port / 2 && phy.Kind == PHY_KIND::QLX) {
            PowerOn(phy, true);
        }
    }
}

constexpr REGISTER kRegisters[] = {
    {.Offset = MDIO_FRAME,
     .Count = PORT_COUNT,
     .Shared = true,
     .Read = ReadFrame,
     .Write = WriteFrame},
    {.Offset = MDIO_DATA,
     .Count = PORT_COUNT,
     .Shared = true,
     .Read = ReadData,
     .Write = WriteData},
    {.Offset = PHY_ADDRESSES, .Count = PORT_COUNT, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = PIN_LEVELS, .Shared = true, .ReadOnly = ALL_BITS},
    {.Offset = PIN_ORDER, .Write = WritePinOrder},
};

bool Create(FUNCTION& function) {
    if (IsFirst(function) && KindFor(function.Device->Identity.DeviceId) == PHY_KIND::COPPER) {
        BoardOf(function).Phys[0].State.Of<COPPER>().Flash = {};
    }
    return true;
}

void Reset(FUNCTION& function, RESET kind) {
    // Lesser resets leave the PHYs as they are, and one function sets up the board for all.
    if (kind != RESET::POWER || !IsFirst(function)) return;
    const PHY_KIND phy_kind = KindFor(function.Device->Identity.DeviceId);
    if (phy_kind == PHY_KIND::NONE) return;
    BOARD& board = BoardOf(function);
    uint32_t addresses = 0;
    for (uint32_t port = 0; port < PORT_COUNT; port++) {
        // Each address takes five bits, and the lowest five stay 0: port 0 starts at bit 5, port 1
        // at bit 10.
        addresses |= (BRENQ_MODEL_FIRST_PHY_ADDRESS + port) << (5 * port + 5);
        board.Masters[port] = {};
        // Fit sets the kind and the owner that PowerOn works from.
        Fit(board.Phys[port], phy_kind, BRENQ_MODEL_FIRST_PHY_ADDRESS + port);
        PowerOn(board.Phys[port], false);
    }
    // Each port's register holds the addresses of all ports, not only its own.
    for (uint32_t i = 0; i < PORT_COUNT; i++) Cell(function, PHY_ADDRESSES + 4 * i) = addresses;
    if (phy_kind != PHY_KIND::QLX) return;
    for (const uint32_t pin : {FIRST_RESET_PIN, FIRST_RESET_PIN + 1}) {
        Cell(function, PIN_CONTROL + 4 * pin) = PIN_IS_OUTPUT;
        // The pins start high, out of reset. An order to drive one high right after power-on is
        // therefore no rise and restarts nothing; it has to go low first.
        Cell(function, PIN_LEVELS) |= Bit(pin);
    }
}

}  // namespace

extern const TOPIC kExternalPhyTopic = {.Registers = kRegisters, .Create = Create, .Reset = Reset};

PHY& PhyOf(FUNCTION& function) { return BoardOf(function).Phys[function.Port]; }

bool IsPhyLoopedBack(FUNCTION& function) {
    PHY& phy = PhyOf(function);
    if (phy.Kind == PHY_KIND::NONE) return false;
    // One set bit is enough. Both tables need the same number of entries, for the choice gives an
    // array to loop over only if their types are equal.
    for (const auto& [place, bits] : phy.Kind == PHY_KIND::QLX ? kQlxLoopbacks : kCopperLoopbacks) {
        if (phy.Mdio.Registers[place] & bits) return true;
    }
    return false;
}

}  // namespace brenq_model

using namespace brenq_model;

uint16_t& BrenqModelPhyRegister(MACHINE_DEVICE* device, uint32_t phy_device, uint32_t reg) {
    // This goes past the read and write handlers, so a finished reset does not show until the host
    // reads. PowerOn clears the registers, so the reference should not be kept across it.
    return PhyOf(ENTRY(device).Function).Mdio.Registers[At(phy_device, reg)];
}

std::vector<MACHINE_PHY_WRITE> BrenqModelTakePhyWrites(MACHINE_DEVICE* device) {
    // The list is emptied as it is handed over, so the next call brings only newer writes.
    return std::exchange(PhyOf(ENTRY(device).Function).Mdio.Writes, {});
}

void BrenqModelForcePhyBits(MACHINE_DEVICE* device, uint32_t phy_device, uint32_t reg,
                            uint16_t mask, uint16_t bits) {
    PhyOf(ENTRY(device).Function).Mdio.Forced[At(phy_device, reg)] = {mask, bits};
}

MACHINE_PHY_FLASH& BrenqModelPhyFlash(MACHINE_DEVICE* device) {
    // Meant for the copper kinds: State.Of is asked for a COPPER whatever kind the PHY has.
    return PhyOf(ENTRY(device).Function).State.Of<COPPER>().Flash;
}

bool BrenqModelPhysHaveTheirFlash(MACHINE_DEVICE* device) {
    const ENTRY entry(device);
    return std::ranges::all_of(BoardOf(entry.Function).Phys,
                               [](PHY& phy) { return MachinePhyHasItsFlash(&phy.Mdio); });
}

bool BrenqModelStallMdioFrame(MACHINE_DEVICE* device, uint32_t n) {
    const ENTRY entry(device);
    BOARD& board = BoardOf(entry.Function);
    // 1 stalls the next frame to start, and 0 calls off a stall that is still to come.
    board.FramesUntilStall = n;
    // Tells whether a frame has stalled since the last call, and forgets it.
    return std::exchange(board.HasStalled, false);
}
