// Which device is of which MAC type, and which types have which topic.
#include <map>

#include "machine/models/lorvex/controller.h"

namespace lorvex_model {

// clang-format off
extern const TOPIC kMacTopic, kMacOfV128Topic, kMacFromV129Topic;
extern const TOPIC kNvmTopic, kEepromControlTopic, kMovedEepromControlTopic;
extern const TOPIC kSemaphoreTopic, kMovedSemaphoreTopic, kSemaphoreProbeTopic;
extern const TOPIC kFlashTopic, kFlashAccessTopic, kMovedFlashAccessTopic, kFlashCommandTopic;
extern const TOPIC kHostInterfaceTopic;
extern const TOPIC kLinkStatusTopic, kInterruptTopic;
extern const TOPIC kTransmitOfV128Topic, kTransmitFromV129Topic, kReceiveTopic, kReceiveFromV129Topic;
extern const TOPIC kMailboxTopic, kVirtualFunctionTopic, kSecurityTopic, kBypassTopic, kSensorsTopic;
extern const TOPIC kMdioTopic, kCopperPhyTopic, kNlPhyTopic, kI2cTopic, kI2cFromV345Topic;
extern const TOPIC kLinkModesOfV128Topic, kLinkModesOfV129Topic, kFlowFilterTopic;
extern const TOPIC kFirmwareServicesTopic, kTokenTopic, kInternalPhyTopic, kSidebandCommandTopic;
extern const TOPIC kM88PhyTopic, kCagePhyTopic;
extern const TOPIC kPacketBufferTopic, kFifosOfV128Topic, kFifosFromV129Topic;
extern const TOPIC kFilterTopic, kIpSecTopic, kTimeStampTopic, kWakeUpTopic;
extern const TOPIC kCoalescingTopic, kFcoeTopic;
// clang-format on

namespace {

struct TOPIC_OF_TYPES {
    uint32_t Types;
    const TOPIC* Topic;
};

// In the order in which they are created and reset.
// clang-format off
constexpr TOPIC_OF_TYPES kTopics[] = {
    {PORTS, &kNvmTopic},
    {PORTS & ~Types(V345A), &kEepromControlTopic},
    {Types(V345A), &kMovedEepromControlTopic},
    {PORTS, &kFlashTopic},
    {PORTS & ~Types(V345A), &kFlashAccessTopic},
    {Types(V345A), &kMovedFlashAccessTopic},
    {Types(V345, V345X, V345A), &kFlashCommandTopic},
    {PORTS, &kMacTopic},
    {Types(V128), &kMacOfV128Topic},
    {PORTS & ~Types(V128), &kMacFromV129Topic},
    {PORTS & ~Types(V345A), &kSemaphoreTopic},
    {Types(V345A), &kMovedSemaphoreTopic},
    {Types(V344), &kSemaphoreProbeTopic},
    {PORTS, &kHostInterfaceTopic},
    {PORTS, &kInterruptTopic},
    {PORTS, &kLinkStatusTopic},
    {Types(V128), &kTransmitOfV128Topic},
    {PORTS & ~Types(V128), &kTransmitFromV129Topic},
    {PORTS, &kReceiveTopic},
    {PORTS & ~Types(V128), &kReceiveFromV129Topic},
    {PORTS, &kMdioTopic},
    {PORTS, &kCopperPhyTopic},
    {Types(V128), &kNlPhyTopic},
    {Types(V128, V129, V344), &kI2cTopic},
    {Types(V345, V345X, V345A), &kI2cFromV345Topic},
    {Types(V345, V345X, V345A), &kFirmwareServicesTopic},
    {Types(V345A), &kTokenTopic},
    {Types(V345X, V345A), &kInternalPhyTopic},
    {Types(V345A), &kSidebandCommandTopic},
    {Types(V345A), &kM88PhyTopic},
    {Types(V345X, V345A), &kCagePhyTopic},
    {Types(V129), &kSensorsTopic},
    {Types(V129, V344), &kBypassTopic},
    {PORTS & ~Types(V128), &kSecurityTopic},
    {PORTS & ~Types(V128), &kMailboxTopic},
    {Types(V129_VF, V344_VF, V345_VF, V345X_VF, V345A_VF), &kVirtualFunctionTopic},
    {Types(V128), &kLinkModesOfV128Topic},
    {Types(V129), &kLinkModesOfV129Topic},
    {PORTS & ~Types(V128), &kFilterTopic},  // before the flow filters, which take what is left
    {PORTS & ~Types(V128), &kFcoeTopic},
    {PORTS & ~Types(V128), &kFlowFilterTopic},
    {PORTS & ~Types(V128), &kCoalescingTopic},
    {PORTS & ~Types(V128), &kIpSecTopic},
    {PORTS & ~Types(V128), &kTimeStampTopic},
    {PORTS & ~Types(V128), &kWakeUpTopic},
    {PORTS, &kPacketBufferTopic},
    {Types(V128), &kFifosOfV128Topic},
    {PORTS & ~Types(V128), &kFifosFromV129Topic},
};

struct DEVICES_OF_TYPE {
    uint32_t Type;
    uint16_t First;
    uint16_t Last;
};

constexpr DEVICES_OF_TYPE kDevices[] = {
    {V128, 0x10C7, 0x10C8}, {V128, 0x7040, 0x7049},
    {V129, 0x10FB, 0x10FC}, {V129, 0x154A, 0x154A}, {V129, 0x155C, 0x155C}, {V129, 0x7080, 0x708E}, {V129, 0xF302, 0xF302},
    {V129_VF, 0x10ED, 0x10ED}, {V129_VF, 0x152E, 0x152E},
    {V344, 0x155D, 0x155D}, {V344, 0x7100, 0x7102}, {V344, 0xF304, 0xF304},
    {V344_VF, 0x1515, 0x1515}, {V344_VF, 0x1530, 0x1530},
    {V345, 0x1306, 0x1307}, {V345, 0x7180, 0x7180}, {V345, 0xF306, 0xF306},
    {V345X, 0x15AC, 0x15AD}, {V345X, 0x71C0, 0x71C3}, {V345X, 0xF307, 0xF307},
    {V345A, 0x15C8, 0x15C8}, {V345A, 0x15CE, 0x15CE}, {V345A, 0x7200, 0x720A}, {V345A, 0xF308, 0xF308},
    {V345_VF, 0x7240, 0x7241},
    {V345X_VF, 0x7280, 0x7281},
    {V345A_VF, 0x72C0, 0x72C1},
};
// clang-format on

uint32_t TypeOfDevice(uint16_t id) {
    for (const DEVICES_OF_TYPE& row : kDevices) {
        if (id >= row.First && id <= row.Last) return row.Type;
    }
    return 0;
}

}  // namespace

const LORVEX_CHIP* FindChip(uint16_t device_id) {
    static auto* const chips = new std::map<uint32_t, LORVEX_CHIP>;
    const uint32_t type = TypeOfDevice(device_id);
    if (type == 0) return nullptr;
    LORVEX_CHIP& chip = (*chips)[type];
    if (chip.Type == type) return &chip;

    for (const TOPIC_OF_TYPES& row : kTopics) {
        if (row.Types & Bit(type)) chip.TopicList.push_back(row.Topic);
    }
    chip.Name = "lorvex";
    chip.RegisterSpace = type >= V345 || IsVirtual(type) ? 0x4'0000 : 0x2'0000;
    chip.InterruptTableSize = 0x4000;
    chip.Topics = chip.TopicList;
    chip.Type = type;
    return &chip;
}

}  // namespace lorvex_model
