// The link as the MAC reports it, and the pause abilities of a fiber or backplane partner.
#include <optional>

#include "machine/models/lorvex/controller.h"
#include "machine/models/lorvex/lorvex_model.h"

namespace lorvex_model {
namespace {

// Status registers are computed when they are read, from the link's speed and a description of the
// partner, so they cannot disagree with each other for long. LinkSpeed is the common source: a
// speed set by a test comes first, then the port's own Link function, then a loopback. The
// partner's abilities show only while it negotiates and the link is up. Two of the registers also
// keep stored bits in their cells, to which the computed ones are added.
constexpr uint32_t PCS_STATUS = 0x420C;
constexpr uint32_t PCS_TIMED_OUT = Bit(18);
constexpr uint32_t PCS_COMPLETE = Bit(16);

constexpr uint32_t PCS_PARTNER = 0x421C;
constexpr BITS PCS_PARTNER_PAUSE = {8, 7};
constexpr uint32_t PCS_PARTNER_FULL_DUPLEX = Bit(5);

constexpr uint32_t LINKS = 0x42A4;
constexpr uint32_t LINKS_NEGOTIATED = Bit(31);
constexpr uint32_t LINKS_UP = Bit(30);
constexpr BITS LINKS_SPEED = {29, 28};
constexpr uint32_t LINKS_10G_OF_V128 = Bit(29);
constexpr uint32_t LINKS_NON_STANDARD = Bit(27);

constexpr uint32_t BACKPLANE_PARTNER = 0x42B0;  // its cell holds the state of the negotiation
constexpr BITS BACKPLANE_PARTNER_PAUSE = {11, 10};

constexpr uint32_t BACKPLANE_STATUS = 0x4324;
constexpr uint32_t BACKPLANE_PARTNER_NEGOTIATES = Bit(6);

// Without a value in Speed the port decides for itself; a stored 0 is a value too and holds the
// link down.
struct CABLE {
    std::optional<uint32_t> Speed;
    LORVEX_MODEL_PARTNER Partner;
};

bool HasNegotiated(FUNCTION& function) {
    return function.State.Of<CABLE>().Partner.Negotiates && LinkSpeed(function) != 0;
}

// Asymmetric pause is the upper bit. With both abilities the result is 3, which becomes 0x180 in
// the PCS register and 0xC00 in the backplane one.
uint32_t PartnerPause(FUNCTION& function) {
    const LORVEX_MODEL_PARTNER& partner = function.State.Of<CABLE>().Partner;
    return HasNegotiated(function) ? partner.AsymmetricPause << 1 | partner.SymmetricPause : 0;
}

// Bit 29 alone means 10 Gb/s on a V128 but 1 Gb/s on the other types, so the type must be tested
// first. A speed not listed, such as 10, gives no bits, though ReadLinks still reports the link as
// up.
uint32_t SpeedBits(uint32_t type, uint32_t speed) {
    if (type == V128) return speed == 10'000 ? LINKS_10G_OF_V128 : 0;
    if (speed == 100) return LINKS_SPEED.With(1);
    if (speed == 1'000) return LINKS_SPEED.With(2);
    if (speed == 2'500) return LINKS_SPEED.With(3) | LINKS_NON_STANDARD;
    if (speed == 5'000) return LINKS_SPEED.With(1) | LINKS_NON_STANDARD;
    return speed == 10'000 ? LINKS_SPEED.With(3) : 0;
}

uint32_t ReadLinks(FUNCTION& function, uint32_t offset) {
    const uint32_t speed = LinkSpeed(function);
    if (speed == 0) return 0;
    return LINKS_UP | SpeedBits(TypeOf(function), speed) |
           (HasNegotiated(function) ? LINKS_NEGOTIATED : 0);
}

// With a partner that does not negotiate, the link still completes, but the time-out bit is set as
// well.
uint32_t ReadPcsStatus(FUNCTION& function, uint32_t offset) {
    if (LinkSpeed(function) == 0) return 0;
    return PCS_COMPLETE | (HasNegotiated(function) ? 0 : PCS_TIMED_OUT);
}

uint32_t ReadPcsPartner(FUNCTION& function, uint32_t offset) {
    if (!HasNegotiated(function)) return 0;
    return PCS_PARTNER_FULL_DUPLEX | PCS_PARTNER_PAUSE.With(PartnerPause(function));
}

// The pause bits are added to the answer and not stored, so the cell keeps only the negotiation
// state that WriteModeControl changes.
uint32_t ReadBackplanePartner(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | BACKPLANE_PARTNER_PAUSE.With(PartnerPause(function));
}

uint32_t ReadBackplaneStatus(FUNCTION& function, uint32_t offset) {
    return Cell(function, offset) | (HasNegotiated(function) ? BACKPLANE_PARTNER_NEGOTIATES : 0);
}

constexpr REGISTER kRegisters[] = {
    {.Offset = PCS_STATUS, .ReadOnly = ALL_BITS, .Read = ReadPcsStatus},
    {.Offset = PCS_PARTNER, .ReadOnly = ALL_BITS, .Read = ReadPcsPartner},
    {.Offset = LINKS, .ReadOnly = ALL_BITS, .Read = ReadLinks},
    {.Offset = BACKPLANE_PARTNER, .ReadOnly = ALL_BITS, .Read = ReadBackplanePartner},
    {.Offset = BACKPLANE_STATUS, .ReadOnly = ALL_BITS, .Read = ReadBackplaneStatus},
};

}  // namespace

uint32_t LinkSpeed(FUNCTION& function) {
    // This tests whether a speed was set, not whether it is nonzero, so a test's 0 wins even over
    // a loopback.
    if (const auto speed = function.State.Of<CABLE>().Speed) return *speed;
    const uint32_t speed = PortOf(function).Link ? PortOf(function).Link(function) : 10'000;
    // A looped port needs no partner: without a link of its own it counts as up at 10 Gb/s.
    return speed == 0 && IsLooped(function) ? 10'000 : speed;
}

extern const TOPIC kLinkStatusTopic = {.Registers = kRegisters};

}  // namespace lorvex_model

using namespace lorvex_model;

void LorvexModelSetLink(MACHINE_DEVICE* device, uint32_t speed) {
    const ENTRY entry(device);
    entry.Function.State.Of<CABLE>().Speed = speed;
}

void LorvexModelSetPartner(MACHINE_DEVICE* device, LORVEX_MODEL_PARTNER partner) {
    const ENTRY entry(device);
    entry.Function.State.Of<CABLE>().Partner = partner;
}
