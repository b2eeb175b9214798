// Which device is which chip, and which topics each chip has.
#include <algorithm>
#include <map>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/interrupts.h"

namespace dovra_model {

extern const TOPIC kMacTopic;
extern const TOPIC kK302WidthsTopic;
extern const TOPIC kWidthsTopic;
extern const TOPIC kEtherTypeWidthTopic;
extern const TOPIC kResetValuesTopic;
extern const TOPIC kCircuitBreakerTopic;
extern const TOPIC kInterruptTopic;
extern const TOPIC kExtendedInterruptTopic;
extern const TOPIC kVectorTopic;
extern const TOPIC kIndirectWindowTopic;
extern const TOPIC kControlAliasTopic;
extern const TOPIC kFirmwareTopic;
extern const TOPIC kFirmwareNoticeTopic;
extern const TOPIC kMailboxTopic;
extern const TOPIC kVirtualFunctionTopic;
extern const TOPIC kConfigurationDoneTopic;
extern const TOPIC kSerialEepromTopic;
extern const TOPIC kWordReadTopic;
extern const TOPIC kCopperPhyTopic;
extern const TOPIC kChipsetTopic;
extern const TOPIC kChipsetFlashTopic;
extern const TOPIC kRqkFlashTopic;
extern const TOPIC kChipsetNvmStateTopic;
extern const TOPIC kZwb2AddressTopic;
extern const TOPIC kDmkAddressTopic;
extern const TOPIC kMdioTopic;
extern const TOPIC kMdioPinsTopic;
extern const TOPIC kVlanFlawTopic;
extern const TOPIC kPacketBufferSharesTopic;
extern const TOPIC kSecondSemaphoreTopic;
extern const TOPIC kWordWriteTopic;
extern const TOPIC kInterconnectTopic;
extern const TOPIC kI2cCommandTopic;
extern const TOPIC kMphyTopic;
extern const TOPIC kWireTopic;
extern const TOPIC kK302TransmitTopic;
extern const TOPIC kTransmitTopic;
extern const TOPIC kFurtherTransmitTopic;
extern const TOPIC kReceiveChecksumTopic;
extern const TOPIC kReceiveEnableTopic;
extern const TOPIC kFurtherReceiveTopic;
extern const TOPIC kWakeUpTopic;
extern const TOPIC kFiberTopic;
extern const TOPIC kSemaphoreTopic;
extern const TOPIC kShadowRamTopic;
extern const TOPIC kFlashPartTopic;
extern const TOPIC kFlashAccessTopic;
extern const TOPIC kFlashAccessAliasTopic;
extern const TOPIC kFlashPinsOfK300Topic;
extern const TOPIC kFlashUpdateTopic;
extern const TOPIC kSpiCycleTopic;
extern const TOPIC kRqkSpiCycleTopic;
extern const TOPIC kSerialLinkTopic;
extern const TOPIC kByteWindowTopic;
extern const TOPIC kI2cPinTopic;
extern const TOPIC kThermalTopic;
extern const TOPIC kThermalSensorTopic;
extern const TOPIC kEeeTopic;
extern const TOPIC kTimeStampTopic;
extern const TOPIC kPagedBufferTopic;
extern const TOPIC kBufferWindowTopic;
extern const TOPIC kFunctionStateTopic;
extern const TOPIC kQueueMemoryTopic;
extern const TOPIC kIpSecTopic;
extern const TOPIC kVirtualCapabilityTopic;

namespace {

struct TOPIC_OF_TYPES {
    uint32_t First;
    uint32_t Last;
    const TOPIC* Topic;
};

// In the order in which they are created and reset. A group of types that uses an offset in its
// own way gets a topic of its own, and leaves the range of the common one.
// clang-format off
constexpr TOPIC_OF_TYPES kTopics[] = {
    {1, 32, &kFlashPartTopic},
    {31, 32, &kShadowRamTopic},
    {1, 32, &kMacTopic},
    {1, 1, &kK302WidthsTopic},
    {2, 25, &kWidthsTopic},
    {1, 18, &kEtherTypeWidthTopic},
    {26, 32, &kResetValuesTopic},
    {26, 26, &kCircuitBreakerTopic},
    {1, 32, &kInterruptTopic},
    {26, 32, &kExtendedInterruptTopic},
    {16, 17, &kVectorTopic},
    {26, 32, &kVectorTopic},
    {19, 25, &kIndirectWindowTopic},
    {6, 6, &kControlAliasTopic},
    {8, 8, &kControlAliasTopic},
    {1, 18, &kSerialEepromTopic},
    {26, 30, &kSerialEepromTopic},
    {4, 18, &kWordReadTopic},
    {26, 32, &kWordReadTopic},
    {2, 32, &kCopperPhyTopic},
    {2, 2, &kMdioPinsTopic},
    {3, 32, &kMdioTopic},
    {3, 3, &kVlanFlawTopic},
    {1, 26, &kPacketBufferSharesTopic},
    {13, 14, &kSecondSemaphoreTopic},
    {15, 17, &kWordWriteTopic},
    {13, 25, &kInterconnectTopic},
    {19, 25, &kChipsetTopic},
    {19, 24, &kChipsetFlashTopic},
    {25, 25, &kRqkFlashTopic},
    {19, 23, &kChipsetNvmStateTopic},
    {23, 23, &kZwb2AddressTopic},
    {24, 25, &kDmkAddressTopic},
    {26, 32, &kI2cCommandTopic},
    {26, 32, &kSerialLinkTopic},
    {26, 32, &kI2cPinTopic},
    {29, 29, &kThermalSensorTopic},
    {29, 30, &kThermalTopic},
    {29, 29, &kEeeTopic},
    {31, 32, &kEeeTopic},
    {16, 17, &kTimeStampTopic},
    {21, 21, &kTimeStampTopic},
    {27, 32, &kTimeStampTopic},
    {26, 26, &kPagedBufferTopic},
    {27, 32, &kBufferWindowTopic},
    {28, 30, &kFunctionStateTopic},
    {26, 32, &kQueueMemoryTopic},
    {27, 27, &kIpSecTopic},
    {27, 27, &kVirtualCapabilityTopic},
    {26, 26, &kByteWindowTopic},
    {27, 32, &kMphyTopic},
    {13, 14, &kConfigurationDoneTopic},
    {18, 18, &kConfigurationDoneTopic},
    {26, 32, &kConfigurationDoneTopic},
    {1, 32, &kWireTopic},
    {1, 1, &kK302TransmitTopic},
    {2, 34, &kTransmitTopic},
    {27, 30, &kFurtherTransmitTopic},
    {2, 32, &kReceiveChecksumTopic},
    {26, 34, &kReceiveEnableTopic},
    {27, 30, &kFurtherReceiveTopic},
    {28, 32, &kWakeUpTopic},
    {13, 32, &kSemaphoreTopic},
    {13, 32, &kFirmwareTopic},
    {31, 32, &kFirmwareNoticeTopic},
    {27, 27, &kMailboxTopic},
    {29, 30, &kMailboxTopic},
    {33, 34, &kVirtualFunctionTopic},
    {1, 18, &kFiberTopic},
    {4, 4, &kFlashPinsOfK300Topic},
    {9, 18, &kFlashAccessTopic},
    {26, 32, &kFlashAccessTopic},
    {31, 32, &kFlashAccessAliasTopic},
    {31, 32, &kFlashUpdateTopic},
    {19, 24, &kSpiCycleTopic},
    {25, 25, &kRqkSpiCycleTopic},
};
// clang-format on

// Each type has a block of device IDs; three older IDs lie outside.
constexpr uint16_t kFirstBlock = 0x4040;
constexpr uint16_t kBlockSize = 0x40;
constexpr uint32_t kLastType = 34;

constexpr uint16_t kFiberDevices[] = {0x4040, 0x4081, 0x40C3, 0x4104, 0x4141, 0x4181, 0x41C2,
                                      0x4204, 0x4345, 0x4346, 0x4347, 0x4348, 0x4382, 0x4684,
                                      0x46C4, 0x46C5, 0x4704, 0x4705, 0x4744, 0x47C5};
constexpr uint16_t kSerdesDevices[] = {0x4182, 0x4205, 0x4349, 0x434A, 0x434B, 0x4383,
                                       0x4483, 0x4685, 0x46C6, 0x46C7, 0x4706, 0x4707,
                                       0x4709, 0x470A, 0x4745, 0x4780, 0x4781, 0x47C6};

uint32_t TypeOfDevice(uint16_t id) {
    if (id == 0x1014 || id == 0x1078) return 9;
    if (id == 0x107B) return 8;
    return id < kFirstBlock ? 0 : (id - kFirstBlock) / kBlockSize + 1;
}

}  // namespace

const DOVRA_CHIP* FindChip(uint16_t device_id) {
    static auto* const chips = new std::map<uint32_t, DOVRA_CHIP>;
    const uint32_t type = TypeOfDevice(device_id);
    if (type == 0 || type > kLastType) return nullptr;
    DOVRA_CHIP& chip = (*chips)[type];
    if (chip.Type == type) return &chip;

    for (const TOPIC_OF_TYPES& row : kTopics) {
        if (type >= row.First && type <= row.Last) chip.TopicList.push_back(row.Topic);
    }
    chip.Name = "dovra";
    if (HasVectorTable(type) || type == 33) chip.InterruptTableSize = VECTOR_TABLE_SPACE;
    chip.RegisterSpace = REGISTER_SPACE;
    if (type >= 19 && type <= 24) chip.RegisterSpace += CHIPSET_FLASH_SPACE;
    chip.Topics = chip.TopicList;
    chip.Type = type;
    return &chip;
}

MEDIA UsualMedia(uint16_t device_id) {
    if (std::ranges::count(kFiberDevices, device_id) != 0) return MEDIA::FIBER;
    return std::ranges::count(kSerdesDevices, device_id) != 0 ? MEDIA::SERDES : MEDIA::COPPER;
}

}  // namespace dovra_model
