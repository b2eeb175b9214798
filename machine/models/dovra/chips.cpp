// Which device is which chip, and which topics each chip has.
#include <algorithm>
#include <map>

#include "machine/models/dovra/controller.h"
#include "machine/models/dovra/interrupts.h"

namespace dovra_model {

// These are defined in other source files; extern gives the const objects a linkage that kTopics
// can refer to.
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

// One row of the table: the chips from First to Last, both included, have the topic. A topic whose
// types do not lie side by side has several rows, such as kVectorTopic. Such rows must not
// overlap, or a chip would get the topic twice.
struct TOPIC_OF_TYPES {
    uint32_t First;
    uint32_t Last;
    const TOPIC* Topic;
};

// In the order in which they are created and reset. A group of types that uses an offset in its
// own way gets a topic of its own, and leaves the range of the common one.
// clang-format off
constexpr TOPIC_OF_TYPES kTopics[] = {
    {K302, K462, &kFlashPartTopic},
    {K461, K462, &kShadowRamTopic},
    {K302, K462, &kMacTopic},
    {K302, K302, &kK302WidthsTopic},
    {K303, ZWBR, &kWidthsTopic},
    {K302, K390, &kEtherTypeWidthTopic},
    {K365, K462, &kResetValuesTopic},
    {K365, K365, &kCircuitBreakerTopic},
    {K302, K462, &kInterruptTopic},
    {K365, K462, &kExtendedInterruptTopic},
    {K364, K333, &kVectorTopic},
    {K365, K462, &kVectorTopic},
    {QXV8, ZWBR, &kIndirectWindowTopic},
    {K305B, K305B, &kControlAliasTopic},
    {K306B, K306B, &kControlAliasTopic},
    {K302, K390, &kSerialEepromTopic},
    {K365, K476, &kSerialEepromTopic},
    {K300, K390, &kWordReadTopic},
    {K365, K462, &kWordReadTopic},
    {K303, K462, &kCopperPhyTopic},
    {K303, K303, &kMdioPinsTopic},
    {K304, K462, &kMdioTopic},
    {K304, K304, &kVlanFlawTopic},
    {K302, K365, &kPacketBufferSharesTopic},
    {K361, K362, &kSecondSemaphoreTopic},
    {K363, K333, &kWordWriteTopic},
    {K361, ZWBR, &kInterconnectTopic},
    {QXV8, ZWBR, &kChipsetTopic},
    {QXV8, ZWBD, &kChipsetFlashTopic},
    {ZWBR, ZWBR, &kRqkFlashTopic},
    {QXV8, ZWB2, &kChipsetNvmStateTopic},
    {ZWB2, ZWB2, &kZwb2AddressTopic},
    {ZWBD, ZWBR, &kDmkAddressTopic},
    {K365, K462, &kI2cCommandTopic},
    {K365, K462, &kSerialLinkTopic},
    {K365, K462, &kI2cPinTopic},
    {K475, K475, &kThermalSensorTopic},
    {K475, K476, &kThermalTopic},
    {K475, K475, &kEeeTopic},
    {K461, K462, &kEeeTopic},
    {K364, K333, &kTimeStampTopic},
    {QXV10, QXV10, &kTimeStampTopic},
    {K366, K462, &kTimeStampTopic},
    {K365, K365, &kPagedBufferTopic},
    {K366, K462, &kBufferWindowTopic},
    {K330, K476, &kFunctionStateTopic},
    {K365, K462, &kQueueMemoryTopic},
    {K366, K366, &kIpSecTopic},
    {K366, K366, &kVirtualCapabilityTopic},
    {K365, K365, &kByteWindowTopic},
    {K366, K462, &kMphyTopic},
    {K361, K362, &kConfigurationDoneTopic},
    {K390, K390, &kConfigurationDoneTopic},
    {K365, K462, &kConfigurationDoneTopic},
    {K302, K462, &kWireTopic},
    {K302, K302, &kK302TransmitTopic},
    {K303, K475_VF, &kTransmitTopic},
    {K366, K476, &kFurtherTransmitTopic},
    {K303, K462, &kReceiveChecksumTopic},
    {K365, K475_VF, &kReceiveEnableTopic},
    {K366, K476, &kFurtherReceiveTopic},
    {K330, K462, &kWakeUpTopic},
    {K361, K462, &kSemaphoreTopic},
    {K361, K462, &kFirmwareTopic},
    {K461, K462, &kFirmwareNoticeTopic},
    {K366, K366, &kMailboxTopic},
    {K475, K476, &kMailboxTopic},
    {K366_VF, K475_VF, &kVirtualFunctionTopic},
    {K302, K390, &kFiberTopic},
    {K300, K300, &kFlashPinsOfK300Topic},
    {K301, K390, &kFlashAccessTopic},
    {K365, K462, &kFlashAccessTopic},
    {K461, K462, &kFlashAccessAliasTopic},
    {K461, K462, &kFlashUpdateTopic},
    {QXV8, ZWBD, &kSpiCycleTopic},
    {ZWBR, ZWBR, &kRqkSpiCycleTopic},
};
// clang-format on

// Each type has a block of device IDs; three older IDs lie outside.
constexpr uint16_t kFirstBlock = 0x4040;
// With 64 IDs to a block, 0x4040 to 0x407F are the first type and 0x4080 begins the second.
constexpr uint16_t kBlockSize = 0x40;

// Whole device IDs, not types, since one block can hold devices with different media.
constexpr uint16_t kFiberDevices[] = {0x4040, 0x4081, 0x40C3, 0x4104, 0x4141, 0x4181, 0x41C2,
                                      0x4204, 0x4345, 0x4346, 0x4347, 0x4348, 0x4382, 0x4684,
                                      0x46C4, 0x46C5, 0x4704, 0x4705, 0x4744, 0x47C5};
// No ID here is in kFiberDevices too, so the order of the two searches in UsualMedia does not
// matter.
constexpr uint16_t kSerdesDevices[] = {0x4182, 0x4205, 0x4349, 0x434A, 0x434B, 0x4383,
                                       0x4483, 0x4685, 0x46C6, 0x46C7, 0x4706, 0x4707,
                                       0x4709, 0x470A, 0x4745, 0x4780, 0x4781, 0x47C6};

// Computes the type from the ID's block, counted from 1, so 0 is free to mean no chip. For 0x4345
// it is 0x305 / 0x40 + 1 = 13. The numbers of the types must therefore follow the order of the
// blocks.
uint32_t TypeOfDevice(uint16_t id) {
    // The older IDs come first because they lie below kFirstBlock and would otherwise end as 0.
    if (id == 0x1014 || id == 0x1078) return K301;
    if (id == 0x107B) return K306B;
    return id < kFirstBlock ? 0 : (id - kFirstBlock) / kBlockSize + 1;
}

}  // namespace

// Returns the description of the device's chip, or null for an unknown ID. It is built at the
// first request for a type and then shared by all of that type's device IDs.
const DOVRA_CHIP* FindChip(uint16_t device_id) {
    // Allocated once and never freed, so a returned pointer stays good until the program ends. A
    // map does not move its entries when others are added, which keeps earlier pointers valid too.
    static auto* const chips = new std::map<uint32_t, DOVRA_CHIP>;
    const uint32_t type = TypeOfDevice(device_id);
    // IDs above the last block give numbers beyond K475_VF and are turned away here, before the
    // map gets an entry for them.
    if (type == 0 || type > K475_VF) return nullptr;
    DOVRA_CHIP& chip = (*chips)[type];
    // An entry just made by the line above does not have its type yet; a finished one does and is
    // returned as it is.
    if (chip.Type == type) return &chip;

    // The list takes over the order of the rows, and with it the order of creation and reset, so a
    // new row belongs where its topic should come up.
    for (const TOPIC_OF_TYPES& row : kTopics) {
        if (type >= row.First && type <= row.Last) chip.TopicList.push_back(row.Topic);
    }
    chip.Name = "dovra";
    // K366_VF is named apart from the types that HasVectorTable accepts.
    if (HasVectorTable(type) || type == K366_VF) chip.InterruptTableSize = VECTOR_TABLE_SPACE;
    chip.RegisterSpace = REGISTER_SPACE;
    // The same types that have kChipsetFlashTopic and kSpiCycleTopic in the table; ZWBR has topics
    // of its own for both and gets no additional space.
    if (type >= QXV8 && type <= ZWBD) chip.RegisterSpace += CHIPSET_FLASH_SPACE;
    // Set only after the loop, when the list has all its entries.
    chip.Topics = chip.TopicList;
    // Comes last, as it marks the entry as finished for the check above.
    chip.Type = type;
    return &chip;
}

// Goes by the device ID alone and does not ask whether FindChip knows it: an ID in neither list,
// even an unknown one, counts as copper. A new fiber or SerDes device must therefore be entered
// above.
MEDIA UsualMedia(uint16_t device_id) {
    if (std::ranges::count(kFiberDevices, device_id) != 0) return MEDIA::FIBER;
    return std::ranges::count(kSerdesDevices, device_id) != 0 ? MEDIA::SERDES : MEDIA::COPPER;
}

}  // namespace dovra_model
