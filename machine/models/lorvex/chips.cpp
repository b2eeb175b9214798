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

template <typename... TYPE>
constexpr uint32_t Types(TYPE... type) {
    return (Bit(type) | ...);
}

constexpr uint32_t PORTS = Types(1, 2, 4, 6, 7, 8);

struct TOPIC_OF_TYPES {
    uint32_t Types;
    const TOPIC* Topic;
};

// In the order in which they are created and reset.
// clang-format off
constexpr TOPIC_OF_TYPES kTopics[] = {
    {PORTS, &kNvmTopic},
    {PORTS & ~Types(8), &kEepromControlTopic},
    {Types(8), &kMovedEepromControlTopic},
    {PORTS, &kFlashTopic},
    {PORTS & ~Types(8), &kFlashAccessTopic},
    {Types(8), &kMovedFlashAccessTopic},
    {Types(6, 7, 8), &kFlashCommandTopic},
    {PORTS, &kMacTopic},
    {Types(1), &kMacOfV128Topic},
    {PORTS & ~Types(1), &kMacFromV129Topic},
    {PORTS & ~Types(8), &kSemaphoreTopic},
    {Types(8), &kMovedSemaphoreTopic},
    {Types(4), &kSemaphoreProbeTopic},
    {PORTS, &kHostInterfaceTopic},
    {PORTS, &kInterruptTopic},
    {PORTS, &kLinkStatusTopic},
    {Types(1), &kTransmitOfV128Topic},
    {PORTS & ~Types(1), &kTransmitFromV129Topic},
    {PORTS, &kReceiveTopic},
    {PORTS & ~Types(1), &kReceiveFromV129Topic},
    {PORTS, &kMdioTopic},
    {PORTS, &kCopperPhyTopic},
    {Types(1), &kNlPhyTopic},
    {Types(1, 2, 4), &kI2cTopic},
    {Types(6, 7, 8), &kI2cFromV345Topic},
    {Types(6, 7, 8), &kFirmwareServicesTopic},
    {Types(8), &kTokenTopic},
    {Types(7, 8), &kInternalPhyTopic},
    {Types(8), &kSidebandCommandTopic},
    {Types(8), &kM88PhyTopic},
    {Types(7, 8), &kCagePhyTopic},
    {Types(2), &kSensorsTopic},
    {Types(2, 4), &kBypassTopic},
    {PORTS & ~Types(1), &kSecurityTopic},
    {PORTS & ~Types(1), &kMailboxTopic},
    {Types(3, 5, 9, 10, 11), &kVirtualFunctionTopic},
    {Types(1), &kLinkModesOfV128Topic},
    {Types(2), &kLinkModesOfV129Topic},
    {PORTS & ~Types(1), &kFilterTopic},  // before the flow filters, which take what is left
    {PORTS & ~Types(1), &kFcoeTopic},
    {PORTS & ~Types(1), &kFlowFilterTopic},
    {PORTS & ~Types(1), &kCoalescingTopic},
    {PORTS & ~Types(1), &kIpSecTopic},
    {PORTS & ~Types(1), &kTimeStampTopic},
    {PORTS & ~Types(1), &kWakeUpTopic},
    {PORTS, &kPacketBufferTopic},
    {Types(1), &kFifosOfV128Topic},
    {PORTS & ~Types(1), &kFifosFromV129Topic},
};

struct DEVICES_OF_TYPE {
    uint32_t Type;
    uint16_t First;
    uint16_t Last;
};

constexpr DEVICES_OF_TYPE kDevices[] = {
    {1, 0x10C7, 0x10C8}, {1, 0x7040, 0x7049},
    {2, 0x10FB, 0x10FC}, {2, 0x154A, 0x154A}, {2, 0x155C, 0x155C}, {2, 0x7080, 0x708E}, {2, 0xF302, 0xF302},
    {3, 0x10ED, 0x10ED}, {3, 0x152E, 0x152E},
    {4, 0x155D, 0x155D}, {4, 0x7100, 0x7102}, {4, 0xF304, 0xF304},
    {5, 0x1515, 0x1515}, {5, 0x1530, 0x1530},
    {6, 0x1306, 0x1307}, {6, 0x7180, 0x7180}, {6, 0xF306, 0xF306},
    {7, 0x15AC, 0x15AD}, {7, 0x71C0, 0x71C3}, {7, 0xF307, 0xF307},
    {8, 0x15C8, 0x15C8}, {8, 0x15CE, 0x15CE}, {8, 0x7200, 0x720A}, {8, 0xF308, 0xF308},
    {9, 0x7240, 0x7241},
    {10, 0x7280, 0x7281},
    {11, 0x72C0, 0x72C1},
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
    chip.RegisterSpace = type >= 6 || IsVirtual(type) ? 0x4'0000 : 0x2'0000;
    chip.InterruptTableSize = 0x4000;
    chip.Topics = chip.TopicList;
    chip.Type = type;
    return &chip;
}

}  // namespace lorvex_model
