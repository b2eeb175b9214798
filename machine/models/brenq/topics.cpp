// The topics of the model, in the order in which they are created and reset.
#include "machine/models/brenq/controller.h"

namespace brenq_model {

extern const TOPIC kFunctionTopic;
extern const TOPIC kResetTopic;
extern const TOPIC kFlashTopic;
extern const TOPIC kIntegratedFlashTopic;
extern const TOPIC kShadowRamTopic;
extern const TOPIC kAdminQueueTopic;
extern const TOPIC kFirmwareTopic;
extern const TOPIC kCapabilitiesTopic;
extern const TOPIC kNvmLockTopic;
extern const TOPIC kNvmCommandsTopic;
extern const TOPIC kFlashModulesTopic;
extern const TOPIC kAlternateRamTopic;
extern const TOPIC kHostMemoryCacheTopic;
extern const TOPIC kQueuesTopic;
extern const TOPIC kTransmitQueuesTopic;
extern const TOPIC kPortTopic;
extern const TOPIC kExternalPhyTopic;
extern const TOPIC kI2cCommandsTopic;
extern const TOPIC kI2cPinsTopic;
extern const TOPIC kSidebandTopic;
extern const TOPIC kSwitchTopic;
extern const TOPIC kLinkTopic;
extern const TOPIC kReceiveScalingTopic;
extern const TOPIC kTimeSyncTopic;
extern const TOPIC kWakeUpTopic;
extern const TOPIC kVirtualFunctionsTopic;

std::span<const TOPIC* const> Topics() {
    static constexpr const TOPIC* kTopics[] = {
        // clang-format off
        &kFunctionTopic,
        &kResetTopic,
        &kFlashTopic,
        &kIntegratedFlashTopic,
        &kShadowRamTopic,
        &kAdminQueueTopic,
        &kFirmwareTopic,
        &kCapabilitiesTopic,
        &kNvmLockTopic,
        &kNvmCommandsTopic,
        &kFlashModulesTopic,
        &kAlternateRamTopic,
        &kHostMemoryCacheTopic,
        &kQueuesTopic,
        &kTransmitQueuesTopic,
        &kPortTopic,
        &kExternalPhyTopic,
        &kI2cCommandsTopic,
        &kI2cPinsTopic,
        &kSidebandTopic,
        &kSwitchTopic,
        &kLinkTopic,
        &kReceiveScalingTopic,
        &kTimeSyncTopic,
        &kWakeUpTopic,
        &kVirtualFunctionsTopic,
        // clang-format on
    };
    return kTopics;
}

}  // namespace brenq_model
