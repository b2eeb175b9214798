// A port's link. The other end agrees to everything at once, as long as the cable is plugged in.
#include <algorithm>
#include <bit>

#include "machine/models/brenq/core/admin_queue.h"
#include "machine/models/brenq/external_phy.h"
#include "machine/models/brenq/forwarding.h"

namespace brenq_model {
namespace {

constexpr uint32_t LINK_STATE = 0x1E'2420;
constexpr uint32_t LINK_STATE_UP = Bit(30);
constexpr BITS LINK_STATE_SPEED = {29, 27};

constexpr uint16_t GET_LINK = 0x0607;

// In the buffer of the PHY's abilities, and from byte 16 of the descriptor that sets them.
constexpr BYTES PHY_TYPES = {0, 4};
constexpr BYTES PHY_SPEEDS = {4, 1};
constexpr BYTES PHY_ABILITIES = {5, 1};
constexpr BITS ABILITY_PAUSE = {1, 0};
constexpr uint8_t ABILITY_NEGOTIATE = Bit(4);
constexpr uint8_t ABILITY_APPLY_NOW = Bit(5);
constexpr BYTES PHY_ENERGY_SAVING = {6, 2};
constexpr BYTES PHY_ENERGY_SAVING_TIMES = {8, 4};
constexpr BYTES PHY_LOW_POWER = {12, 1};
constexpr BYTES PHY_TYPES_25G = {13, 1};
constexpr uint32_t PHY_MODULE_TYPE = 20;
constexpr uint32_t PHY_ABILITIES_BYTES = 536;
constexpr uint32_t PARAMETERS = 16;

constexpr BYTES ABILITIES_WANTED = {16, 4};
constexpr uint32_t WANT_SUPPORTED = Bit(1);

constexpr BYTES MAC_FRAME_SIZE = {16, 2};
constexpr BYTES MAC_OPTIONS = {18, 1};
constexpr BITS OPTION_PACING = {6, 3};
constexpr uint32_t OPTION_CRC = Bit(2);

constexpr BYTES LINK_EVENTS = {16, 2};
constexpr uint32_t EVENTS_CHANGE = Bit(1);
constexpr uint32_t EVENTS_ON = Bit(0);
constexpr BYTES LINK_PHY_TYPE = {18, 1};
constexpr BYTES LINK_SPEED = {19, 1};
constexpr BYTES LINK_FLAGS = {20, 1};
constexpr uint32_t LINK_HAS_MODULE = Bit(6);
constexpr uint32_t LINK_UP = Bit(0);
constexpr BYTES LINK_NEGOTIATION = {21, 1};
constexpr BITS NEGOTIATED_PAUSE = {6, 5};
constexpr uint32_t NEGOTIATED = Bit(0);
constexpr BYTES LINK_LOOPBACK = {23, 1};
constexpr BYTES LINK_FRAME_SIZE = {24, 2};
constexpr BYTES LINK_OPTIONS = {26, 1};

constexpr BYTES EVENT_MASK = {24, 2};
constexpr BYTES DEBUG_FLAGS = {16, 1};

constexpr uint32_t FIRST_25G_TYPE = 31;

struct SPEED {
    uint8_t Flag;
    uint32_t InRegister;
    uint32_t InRegisterOfSecondGeneration;
    uint64_t Types;  // by their numbers in the link information
};

constexpr uint32_t NO_SPEED = 7;
constexpr uint32_t NO_PHY_TYPE = 0xFF;  // 0 is one

constexpr uint64_t Types(std::initializer_list<uint32_t> numbers) {
    uint64_t types = 0;
    for (const uint32_t number : numbers) types |= uint64_t{1} << number;
    return types;
}

// The fastest first.
constexpr SPEED kSpeeds[] = {
    {0x10, 3, NO_SPEED, Types({4, 8, 9, 10, 24, 25, 26})},         // 40 Gb/s
    {0x40, 3, NO_SPEED, Types({31, 32, 33, 34})},                  // 25
    {0x20, 4, NO_SPEED, Types({30})},                              // 20
    {0x08, 2, 4, Types({2, 3, 5, 6, 7, 11, 19, 20, 21, 22, 23})},  // 10
    {0x04, 1, 1, Types({0, 1, 18, 27, 28})},                       // 1
    {0x02, 0, 0, Types({17})},                                     // 0.1
};

// A direct-attach cable at 40 or 10 Gb/s.
constexpr BRENQ_MODEL_PHY_SETTINGS kFactorySettings = {
    Types({10, 11, 23, 24}), 0x18, ABILITY_NEGOTIATE, 0, 0, 0, 0,
};
// The second generation ends at 10 Gb/s.
constexpr BRENQ_MODEL_PHY_SETTINGS kFactorySettingsOfSecondGeneration = {
    Types({11, 23}), 0x08, ABILITY_NEGOTIATE, 0, 0, 0, 0,
};

struct LINK {
    BRENQ_MODEL_LINK State = {.Supported = kFactorySettings, .ModuleType = {0x08, 0x00, 0x00}};
    ADMIN_QUEUE EventQueue = kOwnQueue;
};

BRENQ_MODEL_LINK& LinkOf(FUNCTION& function) { return function.State.Of<LINK>().State; }

uint64_t AllTypes(const BRENQ_MODEL_PHY_SETTINGS& settings) {
    return settings.Types | uint64_t{settings.Types25G} << FIRST_25G_TYPE;
}

uint64_t CommonTypes(const BRENQ_MODEL_LINK& link, const SPEED& speed) {
    return AllTypes(link.Supported) & AllTypes(link.Configured) & speed.Types;
}

// Null: the link is down. A PHY in loopback is its own other end.
const SPEED* CurrentSpeed(FUNCTION& function) {
    const BRENQ_MODEL_LINK& link = LinkOf(function);
    if (!link.Plugged && !IsPhyLoopedBack(function)) return nullptr;
    for (const SPEED& speed : kSpeeds) {
        const bool allowed = link.Supported.Speeds & link.Configured.Speeds & speed.Flag;
        if (allowed && CommonTypes(link, speed) != 0) return &speed;
    }
    return nullptr;
}

uint32_t ReadLinkState(FUNCTION& function, uint32_t offset) {
    const SPEED* speed = CurrentSpeed(function);
    if (!speed) return 0;
    const bool second = IsSecondGeneration(*function.Controller);
    return LINK_STATE_UP |
           LINK_STATE_SPEED.With(second ? speed->InRegisterOfSecondGeneration : speed->InRegister);
}

void Describe(FUNCTION& function, uint8_t* descriptor) {
    const BRENQ_MODEL_LINK& link = LinkOf(function);
    const SPEED* speed = CurrentSpeed(function);
    const uint8_t abilities = link.Configured.Abilities;
    Put(descriptor, LINK_EVENTS, link.EventsEnabled ? EVENTS_ON : 0);
    Put(descriptor, LINK_FLAGS, (link.Plugged ? LINK_HAS_MODULE : 0) | (speed ? LINK_UP : 0));
    Put(descriptor, LINK_LOOPBACK, link.Loopback);
    Put(descriptor, LINK_FRAME_SIZE, link.MaxFrameSize);
    Put(descriptor, LINK_OPTIONS,
        OPTION_PACING.With(link.Pacing) | (link.AppendsCrc ? OPTION_CRC : 0));
    Put(descriptor, LINK_PHY_TYPE,
        speed ? std::countr_zero(CommonTypes(link, *speed)) : NO_PHY_TYPE);
    if (!speed) return;
    Put(descriptor, LINK_SPEED, speed->Flag);
    Put(descriptor, LINK_NEGOTIATION,
        NEGOTIATED_PAUSE.With(ABILITY_PAUSE.Of(abilities)) |
            (abilities & ABILITY_NEGOTIATE ? NEGOTIATED : 0));
}

void AnnounceChange(FUNCTION& function) {
    const LINK& link = function.State.Of<LINK>();
    if (!link.State.EventsEnabled) return;
    BRENQ_MODEL_DESCRIPTOR event = NewEvent(GET_LINK);
    Describe(function, event.Bytes);
    PostEvent(function, link.EventQueue, event);
}

uint16_t GetAbilities(FUNCTION& function, COMMAND& command) {
    uint8_t* reply = command.NewReply(PHY_ABILITIES_BYTES);
    if (!reply) return BRENQ_MODEL_BAD_BUFFER;
    const BRENQ_MODEL_LINK& link = LinkOf(function);
    const BRENQ_MODEL_PHY_SETTINGS& settings =
        command.Get(ABILITIES_WANTED) & WANT_SUPPORTED ? link.Supported : link.Configured;
    Put(reply, PHY_TYPES, settings.Types);
    Put(reply, PHY_SPEEDS, settings.Speeds);
    Put(reply, PHY_ABILITIES, settings.Abilities);
    Put(reply, PHY_ENERGY_SAVING, settings.EnergySaving);
    Put(reply, PHY_ENERGY_SAVING_TIMES, settings.EnergySavingTimes);
    Put(reply, PHY_LOW_POWER, settings.LowPower);
    Put(reply, PHY_TYPES_25G, settings.Types25G);
    std::ranges::copy(link.ModuleType, reply + PHY_MODULE_TYPE);
    return BRENQ_MODEL_DONE;
}

uint16_t Configure(FUNCTION& function, COMMAND& command) {
    const uint8_t* record = command.Request.Bytes + PARAMETERS;
    BRENQ_MODEL_PHY_SETTINGS& settings = LinkOf(function).Configured;
    settings.Types = Get(record, PHY_TYPES);
    settings.Speeds = Get(record, PHY_SPEEDS);
    settings.Abilities = Get(record, PHY_ABILITIES) & ~ABILITY_APPLY_NOW;
    settings.EnergySaving = Get(record, PHY_ENERGY_SAVING);
    settings.EnergySavingTimes = Get(record, PHY_ENERGY_SAVING_TIMES);
    settings.LowPower = Get(record, PHY_LOW_POWER);
    settings.Types25G = Get(record, PHY_TYPES_25G);
    if (Get(record, PHY_ABILITIES) & ABILITY_APPLY_NOW) AnnounceChange(function);
    return BRENQ_MODEL_DONE;
}

uint16_t ConfigureMac(FUNCTION& function, COMMAND& command) {
    if (command.Get(MAC_FRAME_SIZE) == 0) return BRENQ_MODEL_BAD_PARAMETER;
    BRENQ_MODEL_LINK& link = LinkOf(function);
    link.MaxFrameSize = command.Get(MAC_FRAME_SIZE);
    link.AppendsCrc = command.Get(MAC_OPTIONS) & OPTION_CRC;
    link.Pacing = OPTION_PACING.Of(command.Get(MAC_OPTIONS));
    return BRENQ_MODEL_DONE;
}

uint16_t Renegotiate(FUNCTION& function, COMMAND& command) {
    AnnounceChange(function);
    return BRENQ_MODEL_DONE;
}

uint16_t GetLink(FUNCTION& function, COMMAND& command) {
    LINK& link = function.State.Of<LINK>();
    if (command.Get(LINK_EVENTS) & EVENTS_CHANGE) {
        link.State.EventsEnabled = command.Get(LINK_EVENTS) & EVENTS_ON;
        link.EventQueue = command.Queue;
    }
    Describe(function, command.Answer.Bytes);
    return BRENQ_MODEL_DONE;
}

uint16_t SetEventMask(FUNCTION& function, COMMAND& command) {
    LinkOf(function).EventMask = command.Get(EVENT_MASK);
    return BRENQ_MODEL_DONE;
}

uint16_t SetPhyDebug(FUNCTION& function, COMMAND& command) {
    LinkOf(function).PhyDebugFlags = command.Get(DEBUG_FLAGS);
    return BRENQ_MODEL_DONE;
}

constexpr REGISTER kRegisters[] = {
    {.Offset = LINK_STATE, .Read = ReadLinkState},
};

constexpr FIRMWARE_COMMAND kCommands[] = {
    Command<GetAbilities>(0x0600), Command<Configure>(0x0601), Command<ConfigureMac>(0x0603),
    Command<Renegotiate>(0x0605),  Command<GetLink>(GET_LINK), Command<SetEventMask>(0x0613),
    Command<SetPhyDebug>(0x0622),
};

bool Create(FUNCTION& function) {
    if (function.Chip == &kSecondGeneration) {
        LinkOf(function).Supported = kFactorySettingsOfSecondGeneration;
    }
    return true;
}

// The cable and what the PHY can do outlast every reset; its settings those below a global one.
void Reset(FUNCTION& function, RESET kind) {
    BRENQ_MODEL_LINK& link = LinkOf(function);
    link.EventsEnabled = false;
    if (kind < RESET::GLOBAL) return;
    BRENQ_MODEL_LINK fresh = {.Plugged = link.Plugged,
                              .Supported = link.Supported,
                              .Configured = link.Supported,
                              .MaxFrameSize = 1518};
    std::ranges::copy(link.ModuleType, fresh.ModuleType);
    link = fresh;
}

}  // namespace

extern const TOPIC kLinkTopic = {
    .Registers = kRegisters, .Commands = kCommands, .Create = Create, .Reset = Reset};

}  // namespace brenq_model

using namespace brenq_model;

BRENQ_MODEL_LINK& BrenqModelLink(MACHINE_DEVICE* device) { return LinkOf(ENTRY(device).Function); }

void BrenqModelPlugCable(MACHINE_DEVICE* device, bool plugged) {
    const ENTRY entry(device);
    LinkOf(entry.Function).Plugged = plugged;
    AnnounceChange(entry.Function);
    WakeOnLinkChange(entry.Function);
}
