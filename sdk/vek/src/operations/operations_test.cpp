#include "vek/operations.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

#include "testing/empty_adapter_fixture.h"
#include "testing/trace_fixture.h"

namespace {

constexpr uint64_t kBadHandle = VEK_INVALID_HANDLE;
constexpr uint64_t kRefused = VEK_INVALID_PARAMETER;
constexpr uint64_t kMissing = VEK_NOT_IMPLEMENTED;
constexpr uint64_t kSpyAnswer = 0x5A;
constexpr uint32_t kExtension = 1000;  // added to the number of an entry of the extension table

// Every argument and result as a number, so that one driver serves all signatures.
using NUMBERS = std::vector<uint64_t>;
std::vector<NUMBERS> calls;

template <typename T>
uint64_t ToNumber(T value) {
    uint64_t number = 0;
    memcpy(&number, &value, std::min(sizeof value, sizeof number));
    return number;
}

template <typename T>
T FromNumber(uint64_t number) {
    T value = {};
    memcpy(&value, &number, std::min(sizeof value, sizeof number));
    return value;
}

template <typename Result, typename... Parameters>
Result Spy(Parameters... arguments) {
    calls.push_back({ToNumber(arguments)...});
    return FromNumber<Result>(kSpyAnswer);
}

// An operation that hands its arguments to its slot as they are.
struct ROW {
    uint32_t Slot;
    uint64_t IfInvalid;
    std::vector<bool> IsPointer;
    void (*SpyFunction)();
    std::function<uint64_t(const NUMBERS&)> Call;
    uint64_t EmptyAnswer = kMissing;
    std::vector<size_t> Required = {};  // arguments that must not be null; the handle is number 0
    uint64_t NullAnswer = kRefused;

    ROW Needs(std::vector<size_t> arguments, uint64_t answer = kRefused) {
        Required = arguments;
        NullAnswer = answer;
        return *this;
    }
    ROW IfEmpty(uint64_t answer) {
        EmptyAnswer = answer;
        return *this;
    }
};

template <typename Result, typename... Parameters>
ROW Row(uint32_t slot, Result (*operation)(Parameters...), uint64_t if_invalid) {
    const auto call = [operation](const NUMBERS& arguments) {
        return [&]<size_t... I>(std::index_sequence<I...>) {
            return ToNumber(operation(FromNumber<Parameters>(arguments[I])...));
        }
        (std::index_sequence_for<Parameters...>());
    };
    return {slot,
            if_invalid,
            {std::is_pointer_v<Parameters>...},
            reinterpret_cast<void (*)()>(Spy<Result, Parameters...>),
            call};
}

const ROW kRows[] = {
    Row(74, VekStartAdapter, kBadHandle),
    Row(75, VekStopAdapter, kBadHandle),
    Row(76, VekResetAdapter, kBadHandle),
    Row(77, VekResetPhy, kBadHandle),
    Row(78, VekSetRegisterAccessMethod, kBadHandle),
    Row(79, VekSetLed, kBadHandle),
    Row(80, VekInitializeAdminQ, kBadHandle),
    Row(81, VekStopAdminQ, kBadHandle),
    Row(82, VekSendAdminQCommand, kBadHandle).Needs({1, 3}),
    Row(83, VekCleanupAdminQ, kBadHandle),
    Row(84, VekReceiveAdminQEvent, kBadHandle).Needs({1, 3}),
    Row(85, VekGetRegisterBaseAddress, 0).IfEmpty(0),
    Row(86, VekReadMacRegister32, kRefused).Needs({2}),
    Row(87, VekReadMacRegister16, kRefused).Needs({2}),
    Row(88, VekReadMacRegister8, kRefused).Needs({2}),
    Row(89, VekWriteMacRegister32, kBadHandle),
    Row(90, VekWriteMacRegister16, kBadHandle),
    Row(91, VekWriteMacRegister8, kBadHandle),
    Row(92, VekGetIoBaseAddress, 0).IfEmpty(0),
    Row(93, VekReadAuxiliaryRegister32, kBadHandle).Needs({2}),
    Row(94, VekWriteAuxiliaryRegister32, kBadHandle),
    Row(95, VekGetAuxiliaryRegionSize, 0).IfEmpty(0),
    Row(96, VekGetPhyAddress, 0xFFFFFFFF).IfEmpty(0xFFFFFFFF),
    Row(97, VekGetPhyId, kRefused).Needs({1}),
    Row(98, VekReadPhyRegister16, kBadHandle).Needs({2}),
    Row(99, VekReadPhyRegister16Ex, kBadHandle).Needs({3}),
    Row(100, VekWritePhyRegister16, kBadHandle),
    Row(101, VekWritePhyRegister16Ex, kBadHandle),
    Row(102, VekReadMphyRegister, kBadHandle).Needs({2}),
    Row(103, VekWriteMphyRegister, kBadHandle),
    Row(104, VekFilterPhyRegisterValue, 1).IfEmpty(3),
    Row(105, VekGetExternalPhyFirmwareVersion, kRefused).Needs({1}),
    Row(106, VekReadI2CEeprom8, kBadHandle).Needs({2}),
    Row(107, VekWriteI2CEeprom8, kBadHandle),
    Row(108, VekReadI2CByte, kBadHandle).Needs({3}),
    Row(109, VekReadI2CCombined, kBadHandle).Needs({2}),
    Row(110, VekReadI2CByteByMdioPort, kBadHandle).Needs({4}),
    Row(111, VekWriteI2CByte, kBadHandle),
    Row(112, VekWriteI2CCombined, kBadHandle),
    Row(113, VekReadI2CBlock, kBadHandle).Needs({3}),
    Row(114, VekWriteI2CBlock, kBadHandle),
    Row(115, VekSetMphyGbeMode, kRefused),
    Row(116, VekSetMphyQueltMode, kRefused),
    Row(117, VekSetMphyQueltLoopback, kRefused),
    Row(118, VekAllocateTransmitResources, kBadHandle),
    Row(119, VekAllocateTxBlastResources, kBadHandle).Needs({2}, kBadHandle),
    Row(120, VekAllocateReceiveResources, kBadHandle),
    Row(121, VekFreeTransmitResources, kBadHandle),
    Row(122, VekFreeReceiveResources, kBadHandle),
    Row(123, VekFreeReceiveResourcesPerQueue, kBadHandle),
    Row(124, VekAllocateReceiveResourcesPerQueue, kBadHandle),
    Row(125, VekDisableRxQueue, kBadHandle),
    Row(126, VekSetTransmitUnit, kBadHandle),
    Row(127, VekSetReceiveUnit, kBadHandle),
    Row(128, VekSetInterrupts, kBadHandle),
    Row(129, VekTransmitDataOnQueue, kBadHandle),
    Row(130, VekTransmitDataOnQueueAndConfirm, kBadHandle),
    Row(131, VekTransmitDataAndDescriptorOnQueueAndConfirm, kBadHandle),
    Row(132, VekTransmitDescriptorOnQueue, kBadHandle),
    Row(133, VekReceiveDataOnQueue, kBadHandle),
    Row(134, VekReceiveDataAndDescriptorOnQueue, kBadHandle),
    Row(135, VekGetTransmitResourceCountOnQueue, kBadHandle),
    Row(136, VekGetReceiveResourceCountOnQueue, kRefused).Needs({2}),
    Row(137, VekTransmitDataAndDescriptorOnQueue, kBadHandle),
    Row(138, VekGetTxMode, 2).IfEmpty(2),
    Row(139, VekSetTxMode, kBadHandle),
    Row(140, VekSetRxDescriptorType, 0),
    Row(141, VekSetTxDescriptorType, 0),
    Row(142, VekGetRxDescriptorType, 0).IfEmpty(0),
    Row(143, VekGetTxDescriptorType, 0).IfEmpty(0),
    Row(144, VekSetResourceCalculationMethod, 0),
    Row(145, VekGetDefaultResourceCalculationMethod, 0).IfEmpty(0),
    Row(146, VekResetLink, kBadHandle),
    Row(147, VekGetLinkState, kBadHandle).Needs({1}),
    Row(148, VekGetLinkSettings, kBadHandle).Needs({1}),
    Row(149, VekGetAutoNegotiationAdvertisement, kBadHandle).Needs({1}),
    Row(150, VekSetLinkSettingsOverride, kBadHandle),
    Row(151, VekGetLinkCapabilities, kBadHandle).Needs({1}, kBadHandle),
    Row(152, VekHasLinkStatusChanged, 0).IfEmpty(3),
    Row(153, VekGetFecMode, kBadHandle),
    Row(154, VekSetFecMode, kBadHandle),
    Row(155, VekReadAdapterMacAddress, kBadHandle).Needs({1}),
    Row(156, VekGetEepromSize, kBadHandle).Needs({1}),
    Row(157, VekCalculateEepromSizeWord, kBadHandle).Needs({1}),
    Row(158, VekUpdateEepromSizeWord, kBadHandle),
    Row(159, VekVerifyEepromSizeWord, kBadHandle),
    Row(160, VekIsEepromPresent, 0).IfEmpty(3),
    Row(161, VekReadEeprom16, kBadHandle).Needs({2}),
    Row(162, VekReadEepromBuffer16, kBadHandle).Needs({3}),
    Row(163, VekWriteEeprom16, kBadHandle),
    Row(164, VekWriteEepromBuffer16, kBadHandle).Needs({3}),
    Row(165, VekUpdateEepromChecksum, kBadHandle),
    Row(166, VekVerifyEepromChecksum, kBadHandle),
    Row(167, VekCalculateEepromChecksum, kBadHandle).Needs({1}),
    Row(169, VekGetManageabilityChecksumType, 0).IfEmpty(0),
    Row(170, VekWriteEepromImage, kBadHandle).Needs({1}),
    Row(171, VekWriteEepromImageKeepConfig, kBadHandle).Needs({1}),
    Row(172, VekWriteSharedEepromImage, kBadHandle).Needs({1}),
    Row(173, VekWriteEepromImageToBuffer, kBadHandle).Needs({1}),
    Row(174, VekManuallyDetectEeprom, kBadHandle),
    Row(177, VekReadPbaString, kBadHandle).Needs({1}),
    Row(178, VekReadETrackId, kBadHandle).Needs({1}),
    Row(179, VekWriteETrackId, kBadHandle),
    Row(180, VekMapFlash, kBadHandle),
    Row(185, VekGetFlashAccessMode, 1).IfEmpty(3),
    Row(186, VekIsFlashModuleSupported, 0).IfEmpty(0),
    Row(187, VekGetFlashModuleSize, kBadHandle),
    Row(188, VekReadFlashModuleSizeField, kBadHandle),
    Row(189, VekGetModuleFromComboImage, kBadHandle).Needs({2}),
    Row(190, VekGetFlashModulePointer, kBadHandle),
    Row(191, VekGetFlashModuleOffset, kBadHandle),
    Row(192, VekReadFlash32, kBadHandle).Needs({2}),
    Row(193, VekReadFlash16, kBadHandle).Needs({2}),
    Row(194, VekReadFlash8, kBadHandle).Needs({2}),
    Row(195, VekReadFlashImage, kBadHandle),
    Row(196, VekReadFlashModule, kBadHandle).Needs({3}),
    Row(197, VekFlashWriteEnable, kBadHandle),
    Row(198, VekFlashWriteDisable, kBadHandle),
    Row(199, VekWriteFlash32, kBadHandle),
    Row(200, VekWriteFlash16, kBadHandle),
    Row(201, VekWriteFlash8, kBadHandle),
    Row(202, VekEraseFlashImage, kBadHandle),
    Row(205, VekWriteFlashModuleWithChecksum, kBadHandle),
    Row(206, VekWriteFlashImage, kBadHandle).Needs({1}),
    Row(207, VekWriteFlashImageEx, kBadHandle).Needs({1}),
    Row(208, VekWriteFlashRegion, kBadHandle).Needs({1}),
    Row(209, VekWriteFlashRegionEx, kBadHandle).Needs({1}),
    Row(211, VekGetFlashSectorSize, kBadHandle).Needs({1}),
    Row(212, VekSetFlashUpdateMode, 0),
    Row(215, VekVerifyFlash, kBadHandle).Needs({2}),
    Row(216, VekGetEepromFlashSize, 0).IfEmpty(0),
    Row(220, VekValidateImageForUpdate, kBadHandle).Needs({2}),
    Row(221, VekReadSbMvrxRegister, kBadHandle).Needs({3}),
    Row(222, VekWriteSbMvrxRegister, kBadHandle),
    Row(223, VekAddUdpTunnel, kBadHandle),
    Row(224, VekDelUdpTunnel, kBadHandle),
    Row(225, VekSendNvmUpdateCommand, kBadHandle),
    Row(230, VekGetAdapterStatistics, kBadHandle).Needs({1}),
    Row(231, VekClearAdapterStatistics, kBadHandle),
    Row(232, VekGetAdapterStatisticsEx, kBadHandle),
    Row(233, VekGetHwStatFailures, 0).IfEmpty(0),
    Row(234, VekGetStatisticsCount, 0).IfEmpty(0),
    Row(235, VekGetStatisticsNames, kBadHandle),
    Row(236, VekGetStatisticsValues, kBadHandle),
    Row(237, VekGetPortNumber, 0).IfEmpty(0),
    Row(238, VekGetMediaType, 0xFFFF).IfEmpty(0xFFFF),
    Row(239, VekGetSfpModuleType, kRefused),
    Row(240, VekGetSfpType, 2).IfEmpty(2),
    Row(241, VekGetReceiveDescriptor, kBadHandle).Needs({1}),
    Row(242, VekGetReceiveDescriptorByIndex, kBadHandle).Needs({2}),
    Row(243, VekGetTransmitDescriptor, kBadHandle).Needs({1}),
    Row(244, VekGetTransmitDescriptorByIndex, kBadHandle).Needs({2}),
    Row(245, VekGetTransmitBufferOnQueue, 0).IfEmpty(0),
    Row(246, VekGetReceiveBufferOnQueue, 0).IfEmpty(0),
    Row(247, VekReturnReceiveBufferOnQueue, kRefused),
    Row(248, VekSetCurrentTxQueue, kBadHandle),
    Row(249, VekSetCurrentRxQueue, kBadHandle),
    Row(250, VekResetQueueState, kBadHandle),
    Row(251, VekGetCurrentTxQueue, 0).IfEmpty(0),
    Row(252, VekGetCurrentRxQueue, 0).IfEmpty(0),
    Row(253, VekGetTxQueueCount, 0).IfEmpty(1),
    Row(254, VekGetRxQueueCount, 0).IfEmpty(1),
    Row(255, VekGetFilterCapability, 0).IfEmpty(0),
    Row(256, VekIsQueueEnabled, 0).IfEmpty(0),
    Row(257, VekGetTransmitDescriptorCount, kBadHandle).Needs({1}, kBadHandle),
    Row(258, VekGetReceiveDescriptorCount, kBadHandle).Needs({1}, kBadHandle),
    Row(259, VekBlinkAdapterLeds, kRefused),
    Row(260, VekBlinkPortLeds, kRefused),
    Row(261, VekLoadPackets, kRefused).Needs({2, 5}),
    Row(262, VekReadPacketBufferInfo, kRefused),
    Row(263, VekTransmitPackets, kRefused).Needs({5}),
    Row(264, VekAssignTransmitBuffers, kRefused),
    Row(265, VekWriteReceiveAddressEntry, kRefused).Needs({1}),
    Row(266, VekReadReceiveAddress, kRefused).Needs({2}),
    Row(271, VekSetMediaType, kBadHandle),
    Row(272, VekSetPhyAddress, kBadHandle),
    Row(273, VekGetConfigurationByteMap, kBadHandle),
    Row(274, VekSetConfigurationByteMap, kBadHandle),
    Row(275, VekGetPacketBufferSize, 0).IfEmpty(0),
    Row(277, VekReadPacketBufferMemory, kRefused).Needs({2}),
    Row(278, VekWritePacketBufferMemory, kRefused),
    Row(279, VekReadFifoMemory, kRefused).Needs({3}),
    Row(280, VekGetPacketBufferRange, kRefused).Needs({2, 3}),
    Row(281, VekGetMsixInformation, kRefused).Needs({1, 2, 3, 4, 5}),
    Row(282, VekSetSwitchPortMode, kRefused).Needs({1}),
    Row(283, VekGetPepNumber, kRefused).Needs({1}),
    Row(284, VekSetVxlanUdpPort, kBadHandle),
    Row(285, VekGetMsiCapability, kBadHandle).Needs({1, 2}),
    Row(286, VekGetPciExpressInfo, kRefused).Needs({1}),
    Row(287, VekInitializeCapabilities, kRefused),
    Row(289, VekIsVlanEnabled, 0).IfEmpty(0),
    Row(290, VekSetVlanFilter, kRefused),
    Row(291, VekSetQuvixMode, kRefused),
    Row(292, VekSetFifoSize, kRefused).Needs({2}),
    Row(293, VekGetOffloadCapabilities, 0),
    Row(294, VekGetReceiveAddressCount, 0).IfEmpty(0),
    Row(296, VekGetMaxIpSecSaCount, 0).IfEmpty(0),
    Row(298, VekGetUsedIpSecSaCount, 0).IfEmpty(0),
    Row(299, VekEnableVirtualDevices, kRefused),
    Row(300, VekGetVirtualDeviceInfo, kRefused).Needs({1, 2}),
    Row(301, VekWriteMailbox, kRefused),
    Row(302, VekReadMailbox, kRefused),
    Row(303, VekGetPhyType, 0xFFFFFFFF).IfEmpty(0xFFFFFFFF),
    Row(304, VekSetStoreBadPacket, 0).IfEmpty(0),
    Row(305, VekReadPciConfig, 0).Needs({1}),
    Row(306, VekSetLineLoopback, kBadHandle),
    Row(307, VekSetupBcnFilter, kBadHandle),
    Row(308, VekSetAdapterConfiguration, kBadHandle),
    Row(309, VekGetPacketBufferTotal, 0).IfEmpty(0),
    Row(310, VekGetPacketBufferBounds, kBadHandle).Needs({2, 3}),
    Row(311, VekReadPacketBufferDword, 0).Needs({2}, 0),
    Row(312, VekGetTransmitDescriptorCountOnQueue, 0),
    Row(314, VekGetTimestamps, 0),
    Row(315, VekSetPromiscuousMode, 0),
    Row(316, VekWriteReceiveAddress, 0),
    Row(317, VekSetQueueRate, kBadHandle),
    Row(318, VekGetNumOfSupportedVfs, 0),
    Row(319, VekGetRssHwSpecs, kBadHandle),
    Row(320, VekSetupRss, kBadHandle),
    Row(321, VekReadRetaEntry, 0).IfEmpty(0),
    Row(322, VekFindReceiveAddress, 0).IfEmpty(0),
    Row(326, VekEnableRxFcoeFiltering, kBadHandle),
    Row(327, VekSetFcoeLegacyMode, kBadHandle),
    Row(328, VekReadMacAddressFromNvm, kBadHandle).Needs({2}),
    Row(329, VekWriteMacAddressToEeprom, kBadHandle).Needs({2}),
    Row(330, VekReadMacAddressByIndex, kBadHandle).Needs({2}),
    Row(331, VekWriteMacAddressByIndex, kBadHandle).Needs({2}),
    Row(332, VekWriteIndirectRegister, kRefused),
    Row(333, VekReadIndirectRegister, kRefused).Needs({2}),
    Row(334, VekGetNvmVersionString, kRefused).Needs({1}),
    Row(335, VekGetInvmVersionString, kBadHandle).Needs({1}),
    Row(336, VekIsFlashModuleIdValid, 0).IfEmpty(0),
    Row(337, VekGetSystemTime, kRefused),
    Row(338, VekGetTxTimestamp, kRefused),
    Row(339, VekGetRxTimestamp, kRefused),
    Row(340, VekClearTxTimestamp, kRefused),
    Row(341, VekClearRxTimestamp, kRefused),
    Row(342, VekGetRxTimestampSequenceId, kRefused),
    Row(343, VekSetTimeIncrement, kRefused),
    Row(344, VekDumpTimeSyncState, kRefused),
    Row(345, VekSetSystemTime, kRefused),
    Row(346, VekAdjustSystemTime, kRefused),
    Row(347, VekSetWakeUpFilter, kBadHandle),
    Row(348, VekClearWakeUpStatus, kBadHandle),
    Row(349, VekGetWakeUpStatus, kBadHandle),
    Row(350, VekGetFlexFilterData, kBadHandle),
    Row(351, VekSetNoSnoop, kBadHandle),
    Row(352, VekSetManageabilityFilters, kBadHandle),
    Row(353, VekTestCsrAccessViaPciIo, 0).IfEmpty(0),
    Row(354, VekSetEeeItem, kBadHandle),
    Row(355, VekGetEeeCapabilities, kBadHandle),
    Row(356, VekReadXmdioRegister, kBadHandle),
    Row(357, VekSetEeeDefaults, kBadHandle),
    Row(358, VekSetEee, kBadHandle),
    Row(359, VekSetK1, kBadHandle),
    Row(360, VekSetK1Config, kBadHandle),
    Row(361, VekSetJumboFrameWorkaround, kBadHandle),
    Row(362, VekCheckOverheating, kBadHandle).Needs({1}),
    Row(363, VekResetExternalPhyLink, kBadHandle),
    Row(364, VekGetManageabilityMode, kBadHandle),
    Row(365, VekLoadFirmware, kBadHandle).Needs({1}),
    Row(366, VekGetFirmwareVersionString, kBadHandle).Needs({1}),
    Row(367, VekGetFirmwareStatus, kBadHandle).Needs({1}),
    Row(368, VekIsManageabilityEnabled, 0).IfEmpty(0),
    Row(381, VekReadThermalData, kRefused).Needs({1}),
    Row(388, VekReadAltRam32, kRefused),
    Row(389, VekWriteAltRam32, kRefused),
    Row(390, VekReadAltRam, kRefused).Needs({3}),
    Row(391, VekWriteAltRam, kRefused).Needs({3}),
    Row(392, VekGetAltRamSize, kRefused).Needs({1}),
    Row(395, VekWritePhyFlash8, kRefused),
    Row(396, VekWritePhyFlash16, kRefused),
    Row(397, VekWritePhyFlash32, kRefused),
    Row(399, VekReadPhyFlash8, kRefused).Needs({2}),
    Row(400, VekReadPhyFlash16, kRefused).Needs({2}),
    Row(401, VekReadPhyFlash32, kRefused).Needs({2}),
    Row(403, VekErasePhyFlash, kRefused),
    Row(405, VekUploadFirmwareModule, kRefused).Needs({2}),
    Row(406, VekGetPhyFirmwareModuleInfo, kRefused).Needs({2, 3}),
    Row(407, VekWritePhyEeprom8, kRefused),
    Row(409, VekReadPhyEeprom8, kRefused).Needs({2}),
    Row(411, VekErasePhyEeprom, kRefused),
    Row(413, VekIsNvmFeatureConfigSupported, 0).IfEmpty(0),
    Row(414, VekReadNvmFeatureConfigDirect, kBadHandle).Needs({2, 4}),
    Row(415, VekWriteNvmFeatureConfigDirect, kBadHandle).Needs({1}, kBadHandle),
    Row(416, VekWriteNvmFeatureConfig, kBadHandle).Needs({1}, kBadHandle),
    Row(417, VekReadNvmFeatureConfig, kBadHandle).Needs({2, 4}),
    Row(418, VekGetPhyIdNvmConfiguration, 0).IfEmpty(0),
    Row(419, VekWritePhyIdNvmByte, kBadHandle),
    Row(420, VekReadPhyIdNvmByte, kBadHandle),
    Row(421, VekWritePhyIdNvmImage, kBadHandle),
    Row(422, VekReadPhyIdNvmImage, kBadHandle),
    Row(kExtension + 0, VekEnableQueue, kBadHandle),
    Row(kExtension + 1, VekDisableQueue, kBadHandle),
    Row(kExtension + 3, VekVfReleaseAdapter, kBadHandle),
    Row(kExtension + 4, VekVfInitializeAdminQ, kBadHandle),
    Row(kExtension + 5, VekVfStopAdminQ, kBadHandle),
    Row(kExtension + 6, VekVfSendAdminQCommand, kBadHandle),
    Row(kExtension + 7, VekVfNotImplemented7, kBadHandle),
    Row(kExtension + 8, VekVfSendMessageToPf, kBadHandle).Needs({1}, kBadHandle),
    Row(kExtension + 9, VekVfReceiveMessageFromPf, kBadHandle).Needs({1}, kBadHandle),
    Row(kExtension + 10, VekVfSendMessageToPfWithBuffer, kBadHandle).Needs({2}, kBadHandle),
    Row(kExtension + 11, VekVfReceiveMessageFromPfWithBuffer, kBadHandle).Needs({1}, kBadHandle),
    Row(kExtension + 12, VekVfGetCurrentTxQueue, kBadHandle),
    Row(kExtension + 13, VekVfGetCurrentRxQueue, kBadHandle),
    Row(kExtension + 14, VekVfReceiveAdminQEvent, kBadHandle),
    Row(kExtension + 15, VekVfNotImplemented15, kBadHandle),
    Row(kExtension + 16, VekVfReadPrivateRegister, kBadHandle),
    Row(kExtension + 17, VekVfWritePrivateRegister, kBadHandle),
    Row(kExtension + 18, VekVfAllocateTransmitResources, kBadHandle),
    Row(kExtension + 19, VekVfAllocateTransmitResourcesPerQueue, kBadHandle),
    Row(kExtension + 20, VekVfAllocateReceiveResources, kBadHandle),
    Row(kExtension + 21, VekVfAllocateReceiveResourcesPerQueue, kBadHandle),
    Row(kExtension + 22, VekVfFreeTransmitResources, kBadHandle),
    Row(kExtension + 23, VekVfFreeTransmitResourcesPerQueue, kBadHandle),
    Row(kExtension + 24, VekVfFreeReceiveResources, kBadHandle),
    Row(kExtension + 25, VekVfFreeReceiveResourcesPerQueue, kBadHandle),
    Row(kExtension + 27, VekPreserveFeatureConfiguration, kBadHandle),
};

void PutIntoSlot(VEK_ADAPTER_HANDLE handle, uint32_t slot, void (*function)()) {
    char* place =
        slot >= kExtension
            ? reinterpret_cast<char*>(handle->Extension) + (slot - kExtension) * sizeof function
            : reinterpret_cast<char*>(&handle->Table) + (slot - VEK_FIRST_SLOT) * sizeof function;
    memcpy(place, &function, sizeof function);
}

// Whatever an operation asks before it calls its own slot is answered so that it goes on.
struct ROOMY_ADAPTER : EMPTY_ADAPTER {
    ROOMY_ADAPTER() {
        Table.GetTxQueueCount = [](VEK_ADAPTER_HANDLE) { return 20u; };
        Table.GetRxQueueCount = [](VEK_ADAPTER_HANDLE) { return 30u; };
        Table.GetCurrentTxQueue = [](VEK_ADAPTER_HANDLE) { return 12u; };
        Table.GetCurrentRxQueue = [](VEK_ADAPTER_HANDLE) { return 13u; };
        Table.GetAuxiliaryRegionSize = [](VEK_ADAPTER_HANDLE) { return 400u; };
        Table.GetPhyIdNvmConfiguration = [](VEK_ADAPTER_HANDLE) { return uint8_t{1}; };
        Table.IsFlashModuleSupported = [](VEK_ADAPTER_HANDLE, uint32_t) { return uint8_t{1}; };
        Table.GetAltRamSize = [](VEK_ADAPTER_HANDLE, uint32_t* size) {
            *size = 100;
            return VEK_SUCCESS;
        };
        Handle->MaxFrameSize = 64;
        Handle->SidebandAccess = 1;
        Handle->PhyFlash.Size = Handle->PhyEeprom.Size = 100;
        Handle->PhyFlash.Detected = Handle->PhyEeprom.Detected = 1;
        calls.clear();
    }

    template <typename Result, typename... Parameters>
    void Watch(Result (*&slot)(Parameters...)) {
        slot = Spy<Result, Parameters...>;
    }
};

// All different, and acceptable as queue, module, offset and as a length with its packet length.
NUMBERS GoodArguments(const ROW& row, void* first) {
    constexpr uint8_t kNumbers[] = {0, 16, 8, 4, 2, 3, 5, 7};
    static uint64_t buffers[std::size(kNumbers)][8];
    NUMBERS arguments = {ToNumber(first)};
    for (size_t i = 1; i < row.IsPointer.size(); ++i) {
        arguments.push_back(row.IsPointer[i] ? ToNumber(+buffers[i]) : kNumbers[i]);
    }
    return arguments;
}

void ExpectAnswer(const ROW& row, const NUMBERS& arguments, uint64_t answer, bool reaches_slot) {
    calls.clear();
    EXPECT_EQ(row.Call(arguments), answer);
    EXPECT_EQ(calls, std::vector<NUMBERS>(reaches_slot ? 1 : 0, arguments));
}

TEST(PublicOperations, ValidateRefuseAndReachTheirOwnSlot) {
    for (const ROW& row : kRows) {
        SCOPED_TRACE(row.Slot);
        ROOMY_ADAPTER adapter;
        VEK_VF_RECORD vf = {nullptr, adapter.Handle, {}};
        const bool on_vf =
            row.Slot >= kExtension + 3 && row.Slot <= kExtension + 25 && row.Slot != kExtension + 9;
        void* const first = on_vf ? static_cast<void*>(&vf) : adapter.Handle;
        const NUMBERS good = GoodArguments(row, first);

        PutIntoSlot(adapter.Handle, row.Slot, nullptr);
        ExpectAnswer(row, good, row.EmptyAnswer, false);
        PutIntoSlot(adapter.Handle, row.Slot, row.SpyFunction);
        ExpectAnswer(row, good, kSpyAnswer, true);

        for (size_t i = 1; i < good.size(); ++i) {
            if (!row.IsPointer[i]) continue;
            SCOPED_TRACE(i);
            NUMBERS with_null = good;
            with_null[i] = 0;
            const bool required = std::ranges::count(row.Required, i) != 0;
            ExpectAnswer(row, with_null, required ? row.NullAnswer : kSpyAnswer, !required);
        }

        ExpectAnswer(row, GoodArguments(row, nullptr), row.IfInvalid, false);
        ASSERT_EQ(VekReleaseAdapter(adapter.Handle), VEK_SUCCESS);
        ExpectAnswer(row, good, row.IfInvalid, false);
    }
}

TEST(PublicOperations, RefuseNumbersJustBeyondTheirLimit) {
    const struct {
        uint32_t slot;
        size_t argument;
        uint64_t good, bad, answer;
    } cases[] = {
        {80, 1, 1, 0, kRefused},
        {82, 2, 1, 0, kRefused},
        {82, 4, 1, 0, kRefused},
        {84, 4, 1, 0, kRefused},
        {93, 1, 99, 100, kRefused},
        {94, 1, 99, 0x4000'0000, kRefused},  // times 4 it would be 0
        {129, 1, 19, 20, kBadHandle},
        {130, 1, 19, 20, kBadHandle},
        {131, 1, 19, 20, kBadHandle},
        {132, 1, 19, 20, kBadHandle},
        {133, 1, 29, 30, kBadHandle},
        {134, 1, 29, 30, kBadHandle},
        {135, 1, 19, 20, kBadHandle},
        {136, 1, 29, 30, kRefused},
        {137, 1, 19, 20, kBadHandle},
        {261, 1, 19, 20, kRefused},
        {261, 3, 2, 0, kRefused},
        {261, 3, 6, 7, kRefused},
        {261, 4, 4, 8, kRefused},
        {261, 4, 1, 0, kRefused},
        {263, 1, 19, 20, kRefused},
        {388, 1, 99, 100, kRefused},
        {389, 1, 99, 100, kRefused},
        {390, 2, 84, 85, kRefused},
        {391, 2, 84, 0xFFFF'FFF8, kRefused},  // added to the address it would be 8
        {405, 3, 1, 0, kRefused},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.slot);
        const ROW& row = *std::ranges::find(kRows, c.slot, &ROW::Slot);
        ROOMY_ADAPTER adapter;
        PutIntoSlot(adapter.Handle, row.Slot, row.SpyFunction);
        NUMBERS arguments = GoodArguments(row, adapter.Handle);
        arguments[c.argument] = c.good;
        ExpectAnswer(row, arguments, kSpyAnswer, true);
        arguments[c.argument] = c.bad;
        ExpectAnswer(row, arguments, c.answer, false);
    }
}

TEST(PublicOperations, KeepFromTheFamilyWhatTheAdapterDoesNotHave) {
    const struct {
        uint32_t slot;
        uint64_t answer;
    } cases[] = {
        {93, kMissing},
        {94, kMissing},
        {221, VEK_FEATURE_NOT_SUPPORTED},
        {222, VEK_FEATURE_NOT_SUPPORTED},
        {388, kRefused},
        {419, VEK_NOT_SUPPORTED_IN_MODE},
        {420, VEK_NOT_SUPPORTED_IN_MODE},
        {421, VEK_NOT_SUPPORTED_IN_MODE},
        {422, VEK_NOT_SUPPORTED_IN_MODE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.slot);
        const ROW& row = *std::ranges::find(kRows, c.slot, &ROW::Slot);
        EMPTY_ADAPTER adapter;
        PutIntoSlot(adapter.Handle, row.Slot, row.SpyFunction);
        ExpectAnswer(row, GoodArguments(row, adapter.Handle), c.answer, false);
    }
}

TEST(PublicOperations, SupplyTheCurrentQueueThePollsAndTheUpdateFlag) {
    ROOMY_ADAPTER adapter;
    VEK_ADAPTER_HANDLE handle = adapter.Handle;
    VEK_ADAPTER_FUNCTION_TABLE& table = adapter.Table;
    uint32_t count = 0;
    EXPECT_EQ(VekTransmitData(handle, nullptr, 60, nullptr), VEK_NOT_IMPLEMENTED);
    adapter.Watch(table.TransmitData);
    adapter.Watch(table.TransmitDataAndConfirm);
    adapter.Watch(table.TransmitDataAndDescriptorOnQueueAndConfirm);
    adapter.Watch(table.TransmitDescriptorOnQueue);
    adapter.Watch(table.TransmitDataAndDescriptorOnQueue);
    adapter.Watch(table.GetTransmitResourceCountOnQueue);
    adapter.Watch(table.ReceiveData);
    adapter.Watch(table.ReceiveDataAndDescriptorOnQueue);
    adapter.Watch(table.GetReceiveResourceCountOnQueue);
    adapter.Watch(table.VerifyOrUpdateManageabilityChecksums);

    (void)VekTransmitData(handle, nullptr, 60, nullptr);
    (void)VekTransmitDataAndConfirm(handle, nullptr, 60, 0, nullptr);
    (void)VekTransmitDataOnQueueAndConfirm(handle, 1, nullptr, 60, 0, nullptr);
    (void)VekTransmitDataAndDescriptorOnQueueAndConfirm(handle, 1, nullptr, 60, 0, nullptr,
                                                        nullptr);
    (void)VekTransmitDescriptor(handle, nullptr);
    (void)VekTransmitDataAndDescriptor(handle, nullptr, 60, nullptr, nullptr);
    (void)VekGetTransmitResourceCount(handle, nullptr);
    (void)VekReceiveData(handle, nullptr, nullptr, nullptr);
    (void)VekReceiveDataAndDescriptor(handle, nullptr, nullptr, nullptr, nullptr);
    (void)VekGetReceiveResourceCount(handle, &count);
    (void)VekUpdateManageabilityChecksums(handle, nullptr, 7);
    (void)VekVerifyManageabilityChecksums(handle, nullptr, 7);
    const uint64_t h = ToNumber(handle);
    const std::vector<NUMBERS> expected = {
        {h, 12, 0, 60, 0},
        {h, 12, 0, 60, 500, 0},
        {h, 1, 0, 60, 500, 0},
        {h, 1, 0, 60, 500, 0, 0},
        {h, 12, 0},
        {h, 12, 0, 60, 0, 0},
        {h, 12, 0},
        {h, 13, 0, 0, 0},
        {h, 13, 0, 0, 0, 0},
        {h, 13, ToNumber(&count)},
        {h, 0, 7, 1},
        {h, 0, 7, 0},
    };
    EXPECT_EQ(calls, expected);
}

TEST(PublicOperations, AnswerForAFamilyWithOneQueueAndNoCapabilities) {
    EMPTY_ADAPTER adapter;
    VEK_ADAPTER_HANDLE handle = adapter.Handle;
    EXPECT_EQ(VekSetCurrentTxQueue(handle, 0), VEK_SUCCESS);
    EXPECT_EQ(VekSetCurrentRxQueue(handle, 0), VEK_SUCCESS);

    adapter.Table.GetTransmitDescriptor = [](VEK_ADAPTER_HANDLE, void*) { return VEK_TIMEOUT; };
    adapter.Table.GetReceiveDescriptor = [](VEK_ADAPTER_HANDLE, void*) { return VEK_NO_LINK; };
    char record[64];
    EXPECT_EQ(VekGetTransmitDescriptorByIndex(handle, 0, record), VEK_TIMEOUT);
    EXPECT_EQ(VekGetReceiveDescriptorByIndex(handle, 0, record), VEK_NO_LINK);

    uint32_t pools = 9, vectors = 9, table_offset = 9, capability = 9;
    uint64_t table_address = 9;
    uint8_t spread = 9, found = 9;
    EXPECT_EQ(VekGetQueueLimits(handle, &pools, nullptr, &spread), VEK_SUCCESS);
    EXPECT_EQ(std::tuple(pools, spread), std::tuple(1, 1));
    EXPECT_EQ(
        VekGetMsixInformation(handle, &vectors, &table_address, &table_offset, &capability, &found),
        VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(vectors | table_address | table_offset | capability | found, 0u);

    handle->Location = BareLocation(3, 0, 5);
    EXPECT_EQ(VekGetPortNumber(handle), 5u);
}

TEST(PublicOperations, AskForTheFrameSizeBeforeTheyLoadPackets) {
    ROOMY_ADAPTER adapter;
    adapter.Watch(adapter.Table.LoadPackets);
    adapter.Table.GetMaxFrameSize = [](VEK_ADAPTER_HANDLE handle) {
        return handle->MaxFrameSize = 100;
    };
    uint32_t count = 1;
    EXPECT_EQ(VekLoadPackets(adapter.Handle, 0, "", 100, 100, &count), kSpyAnswer);
    EXPECT_EQ(VekLoadPackets(adapter.Handle, 0, "", 101, 101, &count), kRefused);
}

TEST(PublicOperations, TraceAccessesAfterTheSlotHasAnswered) {
    EMPTY_ADAPTER adapter;
    adapter.Table.ReadMacRegister32 = [](VEK_ADAPTER_HANDLE, uint32_t offset, uint32_t* value) {
        *value = offset + 1;
        return offset < 0x24 ? VEK_SUCCESS : VEK_TIMEOUT;
    };
    const TRACE_RECORDER trace(VEK_TRACE_MAC_READ | VEK_TRACE_PHY_WRITE);
    EXPECT_EQ(_VekReadMacRegister64Value(adapter.Handle, 0x10), 0x15'0000'0011u);
    EXPECT_EQ(_VekReadMacRegister64Value(adapter.Handle, 0x20), 0x21u);
    EXPECT_EQ(VekWritePhyRegister16Ex(adapter.Handle, 1, 2, 3), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(trace.Count("Read  MAC Register offset 0x00000010 = 0x00000011\n"), 1u);
    EXPECT_EQ(trace.Count("0x00000024"), 0u);
    EXPECT_EQ(trace.Count("FAILED to Write PHY Register page 0x0001, offset 0x00000002\n"), 1u);
}

TEST(NvmImageParameter, NeedsAPlaceForItsAnswer) {
    EMPTY_ADAPTER adapter;
    adapter.Handle->Extension->GetNvmImageParameter = [](uint32_t*) { return VEK_SUCCESS; };
    uint32_t value = 0;
    EXPECT_EQ(VekGetNvmImageParameter(adapter.Handle, &value), VEK_SUCCESS);
    EXPECT_EQ(VekGetNvmImageParameter(adapter.Handle, nullptr), VEK_INVALID_PARAMETER);
}

TEST(VirtualFunctionRecord, IsTheLibrarysOrTheFamilysAndNeverBoth) {
    static VEK_VF_RECORD familys;
    EMPTY_ADAPTER adapter;
    VEK_VF_RECORD* vf = &familys;
    EXPECT_EQ(VekVfInitializeAdapter(adapter.Handle, 0, &vf, 0), VEK_NOT_IMPLEMENTED);
    EXPECT_EQ(vf, nullptr);

    adapter.Handle->Extension->VfInitializeAdapter = [](VEK_ADAPTER_HANDLE, uint32_t number,
                                                        VEK_VF_RECORD** record, uint32_t) {
        if (number == 1) *record = &familys;
        return VEK_SUCCESS;
    };
    ASSERT_EQ(VekVfInitializeAdapter(adapter.Handle, 1, &vf, 0), VEK_SUCCESS);
    EXPECT_EQ(vf, &familys);
    ASSERT_EQ(VekVfInitializeAdapter(adapter.Handle, 0, &vf, 0), VEK_SUCCESS);
    EXPECT_EQ(vf->Port, adapter.Handle);
    VekFreeMemory(vf);
}

}  // namespace
