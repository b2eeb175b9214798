// Tunnels, and the feature that a test has broken.
#include <algorithm>

#include "machine/models/brenq/frames.h"
#include "machine/models/brenq/switch.h"

namespace brenq_model {
namespace {

constexpr uint8_t TUNNEL_TYPE_VXLAN = 0;

struct FEATURES {
    BRENQ_MODEL_FEATURE Broken = BRENQ_MODEL_FEATURE::NONE;
};

}  // namespace

// The port alone is not enough: one that is registered for another type of tunnel does not count,
// and the frame is then taken as having none.
std::optional<MACHINE_TUNNEL> TunnelOf(FUNCTION& function, const FRAME& frame,
                                       const MACHINE_HEADERS& headers) {
    return MachineFindTunnel(frame.Bytes, headers, [&](uint16_t port) {
        return std::ranges::any_of(SwitchOf(function).Tunnels, [&](const auto& tunnel) {
            return tunnel.Port == port && tunnel.Type == TUNNEL_TYPE_VXLAN;
        });
    });
}

// With nothing broken this holds for every feature but NONE.
bool Works(FUNCTION& function, BRENQ_MODEL_FEATURE feature) {
    return function.State.Of<FEATURES>().Broken != feature;
}

}  // namespace brenq_model

using namespace brenq_model;

// Replaces the feature broken before; NONE mends it. Other functions keep their own.
void BrenqModelBreakFeature(MACHINE_DEVICE* device, BRENQ_MODEL_FEATURE feature) {
    ENTRY(device).Function.State.Of<FEATURES>().Broken = feature;
}
