// The 40 GbE module's entry: recognising a controller, opening and releasing an adapter, and the
// private area that an open adapter carries. One thread drives an adapter at a time.
#pragma once
#include <cstdint>

#include "module5/hardware/brenq_hw.h"
#include "module5/hardware/brenq_link_commands.h"
#include "module5/hardware/brenq_switch_commands.h"
#include "vek/os.h"
#include "vek/pci.h"
#include "vek/records.h"
#include "vek/status.h"

constexpr VEK_MAC_TYPE VEK_MAC_BRENQ_DISCRETE = 0x50001;
constexpr VEK_MAC_TYPE VEK_MAC_BRENQ_INTEGRATED = 0x50003;
constexpr VEK_MAC_TYPE VEK_MAC_BRENQ_VF = 0x50064;

constexpr uint32_t BRENQ_STATISTICS_COUNT = 102;

struct brenq_queue_ring;
struct wardel_sc_dev;

// The small EEPROM on the board that says which PHY is fitted.
struct BRENQ_PHY_ID_NVM {
    uint8_t DeviceAddress;
    uint8_t MdioPort;
    uint32_t Size;  // bytes
    bool Present;
};

// Zero-filled by the opening. The release frees it with all that its pointers lead to.
struct VEK_BRENQ_ADAPTER_INTERFACE {
    brenq_hw Hw;  // first: other libraries take the private area for it
    wardel_sc_dev* RdmaDevice;

    // Access to the controller.
    bool DirectRegisterAccess;  // the firmware guards neither registers nor flash
    bool AdminQInitialized;     // started by this module and not yet stopped
    bool AdminQRunning;         // set by every start; a stop leaves it
    int32_t ToolsAdminQReferences;
    bool FlashSizeDiscovered;  // integrated flash, with direct register access
    bool HasUdpTunnel[256];    // by the firmware's index: ours, and not yet deleted

    // Queues: only on an adapter that is open for transmit and receive.
    uint32_t TxQueueCount;
    uint32_t RxQueueCount;
    uint32_t CurrentTxQueue;
    uint32_t CurrentRxQueue;
    uint32_t FirstQueue;  // the controller's number for this function's queue 0
    uint32_t QueueMapBase;
    brenq_queue_ring* TxQueues;
    brenq_queue_ring* RxQueues;
    brenq_filter_settings FilterSettings;

    // The internal switch: known only to an adapter with an admin queue of its own.
    brenq_switch_config_header* SwitchConfiguration;  // its elements follow it; null: none
    brenq_vsi_context MainVsi;
    uint16_t MainVsiSeid;
    uint32_t MacSeid;
    uint32_t PfSeid;
    bool VebPresent;
    uint16_t VebSeid;
    uint16_t VebUplinkSeid;
    bool VlanFilteringEnabled;
    uint8_t VlanFilteringMode;  // these three while it is enabled
    uint16_t FirstFilteredVlan;
    brenq_vsi_properties MainVsiBeforeFiltering;
    bool HashesPackets;  // or it could not be ended
    bool IsPromiscuous;  // or it could not be ended
    bool StoresBadPackets;
    VEK_VF_RECORD* FirstVf;  // of a list; the records are their callers'

    // Link and loopback.
    bool HasLinkSettings;  // that name speeds or ask for negotiation
    brenq_phy_config PhyBeforeLinkSettings;
    bool Is40GbCapable;      // selects the 40 Gb/s MAC's loopback register
    uint32_t SavedMacSetup;  // from before MAC loopback was entered
    bool LineLooped;         // or it could not be ended
    bool VsiLoopback;
    uint32_t VsiLoopbackNumber;  // the VSI that transmitted frames are switched to meanwhile

    // The external PHY.
    uint32_t ExternalPhyType;  // 0: none
    uint32_t ExternalPhyId;
    uint32_t PhyFlashAddress;  // of the PHY at which the detection found the flash
    uint32_t HeldPhyAddress;   // of the PHY whose flash interface the ownership includes
    BRENQ_PHY_ID_NVM PhyIdNvm;

    // Counters since the last clearing, and what the hardware's stood at then.
    uint64_t Statistics[BRENQ_STATISTICS_COUNT];
    uint64_t StatisticsBase[BRENQ_STATISTICS_COUNT];
};

// For the handle of an open adapter of this module.
VEK_BRENQ_ADAPTER_INTERFACE* _VekBrenqInterface(VEK_ADAPTER_HANDLE handle);
inline brenq_hw* _VekBrenqHw(VEK_ADAPTER_HANDLE handle) { return &_VekBrenqInterface(handle)->Hw; }

// With a blank NVM or direct register access no firmware stands between software and the flash or
// the guarded registers.
inline bool _VekBrenqBypassesFirmware(VEK_ADAPTER_HANDLE handle) {
    const VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    return brenq->Hw.nvm.blank || brenq->DirectRegisterAccess;
}

// Driverless mode, on an adapter that has a base driver to go through.
bool _VekBrenqUsesBaseDriver(VEK_ADAPTER_HANDLE handle);

// 0 for a function that is not of this family.
VEK_MAC_TYPE _VekBrenqGetMacTypeFromPci(const PCI_DEVICE* header);
bool _VekBrenqIsDeviceSupported(const PCI_DEVICE* header);

// Stores the MAC type that the adapter's IDs stand for; false when they stand for none.
bool _VekBrenqSetMacTypeFromIds(VEK_ADAPTER_HANDLE handle);

// Opens the adapter whose structure *handle names. A failure leaves nothing allocated, mapped or
// running, and an adapter without operations.
VEK_STATUS _VekBrenqInitializeAdapter(VEK_DEVICE_LOCATION location, VEK_DEVICE* device,
                                      VEK_ADAPTER_HANDLE* handle, uint32_t init_flags);

// Always succeeds, also on an adapter whose opening failed.
VEK_STATUS _VekBrenqReleaseAdapter(VEK_ADAPTER_HANDLE handle);
