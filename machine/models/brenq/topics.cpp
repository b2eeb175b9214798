// The two kinds of chip, and their topics in the order in which they are created and reset.
#include "machine/models/brenq/controller.h"

namespace brenq_model {

// The extern is needed here as well as at each definition: a const object at namespace scope is
// otherwise private to its own source file, and the arrays below could not point at it.
extern const TOPIC kFunctionTopic;
extern const TOPIC kFlashTopic;
extern const TOPIC kShadowRamTopic;
extern const TOPIC kToolsQueueTopic;
extern const TOPIC kFirmwareTopic;
extern const TOPIC kCapabilitiesTopic;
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
extern const TOPIC kIndirectWindowTopic;
extern const TOPIC kSwitchTopic;
extern const TOPIC kLinkTopic;
extern const TOPIC kReceiveScalingTopic;
extern const TOPIC kTimeSyncTopic;
extern const TOPIC kWakeUpTopic;
extern const TOPIC kInterruptTopic;
extern const TOPIC kAutoLoadTopic;
extern const TOPIC kVirtualFunctionsTopic;
extern const TOPIC kNoIntegratedFlashTopic;
extern const TOPIC kProtocolEngineTopic;
extern const TOPIC kQueuePairsTopic;

namespace {

// Both chips below are given this same size.
constexpr uint32_t INTERRUPT_TABLE_SIZE = 0x8000;

// Makes one array for each set of arguments, so the two chips share the common order and differ in
// two places. FLASH_CONTROLLER takes the fourth place, directly behind kFlashTopic, and MORE goes
// to the end, behind kVirtualFunctionsTopic; an empty MORE adds nothing. Moving a line changes the
// order of creation and reset for both chips.
template <const TOPIC& FLASH_CONTROLLER, const TOPIC&... MORE>
constexpr const TOPIC* kTopics[] = {
    // clang-format off
    &kFunctionTopic,
    &kResetTopic,
    &kFlashTopic,
    &FLASH_CONTROLLER,
    &kShadowRamTopic,
    &kAdminQueueTopic,
    &kToolsQueueTopic,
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
    &kIndirectWindowTopic,
    &kSwitchTopic,
    &kLinkTopic,
    &kReceiveScalingTopic,
    &kTimeSyncTopic,
    &kWakeUpTopic,
    &kInterruptTopic,
    &kAutoLoadTopic,
    &kVirtualFunctionsTopic,
    &MORE...,
    // clang-format on
};

}  // namespace

// With no further topics the list has 30 entries, and kNoIntegratedFlashTopic is the fourth.
constinit const CHIP kFirstGeneration = {"brenq", REGISTER_SPACE, kTopics<kNoIntegratedFlashTopic>,
                                         INTERRUPT_TABLE_SIZE};
// The same 30 places with kIntegratedFlashTopic as the fourth, then two topics more, 32 in all.
// The name is the same as the first generation's, so it cannot tell the two apart.
constinit const CHIP kSecondGeneration = {
    "brenq", REGISTER_SPACE, kTopics<kIntegratedFlashTopic, kProtocolEngineTopic, kQueuePairsTopic>,
    INTERRUPT_TABLE_SIZE};

}  // namespace brenq_model
