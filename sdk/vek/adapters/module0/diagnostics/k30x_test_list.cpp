#include "module0/diagnostics/k30x_test_list.h"

#include "families/test_list.h"
#include "module0/diagnostics/k30x_diagnostics.h"
#include "module0/flash/k30x_flash_identification.h"
#include "module0/link/k30x_link_modes.h"
#include "module0/link/k30x_link_settings.h"
#include "vek/device.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t KXB_WORD = 0x10;
constexpr uint16_t KXB_ENABLED = 0x000C;

constexpr struct {
    VEK_CAPABILITY_MASK Needs;
    TULM_TEST_ID Test;
} kTestsByCapability[] = {
    {VEK_CAPABILITY_LINKSEC, TULM_TEST_LINKSEC},
    {VEK_CAPABILITY_IPSEC, TULM_TEST_IPSEC},
    {VEK_CAPABILITY_IPSEC | VEK_CAPABILITY_TSO, TULM_TEST_IPSEC_WITH_TSO},
    {VEK_CAPABILITY_TIME_SYNC, TULM_TEST_TIME_SYNC},
    {VEK_CAPABILITY_RSS, TULM_TEST_RSS},
    {VEK_CAPABILITY_FIVE_TUPLE_OLD, TULM_TEST_FIVE_TUPLE_FILTERS},
};

bool IsFlashAbsent(const TULM_ADAPTER_NODE* adapter) {
    return VekGetFlashAccessMode(adapter->VekHandle) == K461_FLASH_ABSENT;
}

bool LacksFlashWindow(const TULM_ADAPTER_NODE* adapter) {
    VEK_FLASH_INFO flash{};
    return VekGetFlashInformation(adapter->VekHandle, &flash) == VEK_SUCCESS &&
           flash.FlashBarAddress == 0;
}

bool HasPhyLoopback(const TULM_ADAPTER_NODE* adapter) {
    if (K30xIndexOf(adapter) == K30X_K390) return K30xIsCopper(adapter);
    if (K30xIndexOf(adapter) < K30X_K365) return true;
    const uint32_t mode = VekGetLinkMode(adapter->VekHandle);
    if (mode == K30X_LINK_MODE_SGMII) {
        return _VekK30xIsSfpModulePlugged(adapter->VekHandle) || K30xIsCopper(adapter);
    }
    return mode == VEK_LINK_MODE_COPPER || mode == VEK_LINK_MODE_SERDES;
}

bool HasCableTests(const TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    const bool offered = (K30xIsCopper(adapter) && index >= K30X_K300) ||
                         adapter->VekDevice.DeviceId == VEK_DEVICE_K366_F1;
    return offered &&
           (index != K30X_K476 || VekGetLinkMode(adapter->VekHandle) == K30X_LINK_MODE_SGMII);
}

bool HasMacLoopback(const TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (index >= K30X_K304 && index <= K30X_K305) return false;
    const bool needs_copper = index == K30X_K361 || (index >= K30X_K365 && index <= K30X_K330);
    return !needs_copper || K30xIsCopper(adapter);
}

bool HasKxb(VEK_ADAPTER_HANDLE handle) {
    uint16_t word = 0;
    return _TulmK30xIsKxbDevice(handle->Ids.DeviceId) && _VekK30xIsNvmInFlash(handle) &&
           VekReadEeprom16(handle, KXB_WORD, &word) == VEK_SUCCESS &&
           (word & KXB_ENABLED) == KXB_ENABLED;
}

void ListPortTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (!K30xIsOneOf(index, K30X_K330, K30X_K475, K30X_K476)) list->Add({TULM_TEST_FIFO});
    list->Add({TULM_TEST_INTERRUPT, TULM_TEST_NETWORK, TULM_TEST_LINK, TULM_TEST_LOOPBACK,
               TULM_TEST_EXTENDED_LOOPBACK, TULM_TEST_RX_FILTERS});
    if (HasPhyLoopback(adapter)) list->Add({TULM_TEST_PHY_LOOPBACK});
    if (HasCableTests(adapter)) list->Add({TULM_TEST_EXTERNAL_LOOPBACK, TULM_TEST_TDR});
    if (HasMacLoopback(adapter)) list->Add({TULM_TEST_MAC_LOOPBACK});
    if (HasKxb(adapter->VekHandle)) list->Add({TULM_TEST_KXB});
    if (K30xIsOneOf(index, K30X_K364, K30X_K365, K30X_K366, K30X_K330, K30X_K475, K30X_K476,
                    K30X_K461, K30X_K462)) {
        list->Add({TULM_TEST_MSIX_INTERRUPTS});
    }
}

void ListFeatureTests(const TULM_ADAPTER_NODE* adapter, TEST_LIST* list) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    if (index >= K30X_K361) {
        list->Add({TULM_TEST_TSO, TULM_TEST_VLAN, TULM_TEST_TX_CHECKSUM_OFFLOAD,
                   TULM_TEST_RX_CHECKSUM_OFFLOAD});
    }
    if ((index >= K30X_K365 && index <= K30X_K476) || index == K30X_QXV10) {
        list->Add({TULM_TEST_QUVIX});
    }
    if (index == K30X_K366) list->Add({TULM_TEST_BCN_TX, TULM_TEST_BCN_RX});
    if (K30xPhyTypeOf(adapter) == dovra_phy_qnl) {
        list->Add({TULM_TEST_PHY_POWER_DOWN, TULM_TEST_LINK_DISCONNECT});
    }
    for (const auto& [needs, test] : kTestsByCapability) {
        if (VekIsCapabilitySupported(adapter->VekHandle, needs)) list->Add({test});
    }
    if (index >= K30X_K330) {
        list->Add({TULM_TEST_SCTP_TX_CRC, TULM_TEST_SCTP_RX_CRC, TULM_TEST_WAKE_UP_FILTERS});
    }
    if (index == K30X_K475) list->Add({TULM_TEST_HARDWARE_ALARMS});
    if (index >= K30X_K475 && index != K30X_K476 &&
        VekGetLinkMode(adapter->VekHandle) == VEK_LINK_MODE_COPPER) {
        list->Add({TULM_TEST_EEE});
    }
    if (index == K30X_K461) {
        list->Add({TULM_TEST_SHADOW_RAM, TULM_TEST_DMAC, TULM_TEST_FLASH_SECURITY,
                   TULM_TEST_QAV_ONE_QUEUE, TULM_TEST_QAV_TWO_QUEUES,
                   TULM_TEST_QAV_CONSTANT_INTERVAL, TULM_TEST_QAV_MIXED_QUEUES});
    }
}

}  // namespace

bool _TulmK30xIsKxbDevice(uint16_t device_id) { return device_id == VEK_DEVICE_K364_T1; }

bool _TulmK30xHasEepromTest(const TULM_ADAPTER_NODE* adapter) {
    const VEK_MAC_TYPE index = K30xIndexOf(adapter);
    return index != K30X_K462 && !(index == K30X_K461 && IsFlashAbsent(adapter));
}

VEK_STATUS _TulmK30xGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                      uint32_t* tests) {
    TEST_LIST list{tests, *count};
    list.Add({TULM_TEST_REGISTERS});
    if (K30xIndexOf(adapter) != K30X_K462 && !IsFlashAbsent(adapter)) list.Add({TULM_TEST_EEPROM});
    if (LacksFlashWindow(adapter)) list.Add({TULM_TEST_FLASH});
    if (VekIsManageabilityEnabled(adapter->VekHandle) == 0) {
        ListPortTests(adapter, &list);
        ListFeatureTests(adapter, &list);
    }
    *count = list.Count;
    return list.Status();
}
