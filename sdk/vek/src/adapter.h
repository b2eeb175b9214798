// The structure behind an adapter handle, the table of open adapters, and the call of a slot.
// A new structure is zero except where a field says otherwise. What the family sets is its own to
// give back in its ReleaseAdapter.
#pragma once
#include <cstdint>
#include <type_traits>

#include "function_table.h"
#include "vek/device.h"
#include "vek/flags.h"
#include "vek/flash.h"
#include "vek/operations.h"
#include "vek/os.h"
#include "vek/records.h"
#include "vek/status.h"

struct OsDeviceDetails;

struct VEK_MAPPED_REGION {
    void* Address;  // null: not mapped
    uint64_t PhysicalAddress;
};

// A pair of configuration dwords through which the registers can be reached without a mapping.
struct VEK_CONFIG_WINDOW {
    uint32_t AddressDword;
    uint32_t DataDword;
    uint32_t EnableMask;
    VEK_SPIN_LOCK Lock;  // the family initialises it with the three numbers
};

struct VEK_TRANSMIT_BUFFER {
    uint64_t PhysicalAddress;
    void* Address;
    uint32_t UseCount;
    uint32_t Owner;  // the owner's number plus 1; 0: free
};

struct VEK_LOADED_PACKET {
    uint32_t Buffer;  // its number in the pool
    uint32_t Length;
};

// The packets of one transmit ring: see traffic/transmit_slots.h.
struct VEK_TRANSMIT_SLOTS {
    uint32_t Count;
    uint32_t* Sent;             // for each slot the buffer of the packet that was sent from it
    uint32_t Oldest;            // the first slot that may still be under way
    VEK_LOADED_PACKET* Loaded;  // has room for Count
    uint32_t LoadedCount;
    uint32_t NextLoaded;  // the one that a burst sends first
    bool Repeats;
    bool GivenUp;  // what was loaded, for other packets
};

struct VEK_TRANSMIT_BUFFER_POOL {
    VEK_TRANSMIT_BUFFER* Entries;
    uint32_t Count;
    uint32_t FreeCount;
    uint32_t Next;  // where the search for a free buffer starts
    uint32_t BufferSize;
    VEK_TRANSMIT_SLOTS* Rings;  // one for each queue; null until the first ring is allocated
    uint32_t RingCount;
    VEK_SPIN_LOCK Lock;  // guards Next, the use counts, the owners and the rings; FreeCount against
                         // writers
    void* BlastRecord;   // the family's, from VekAllocateMemory; freed with the pool
};

struct VEK_USER_EVENT {
    VEK_USER_EVENT_CALLBACK Callback;  // null: none
    void* Context;
};

// Of an adapter that is itself a virtual function of a 1 GbE or 10 GbE port.
struct VEK_VIRTUAL_FUNCTION {
    uint8_t IsVirtual;
    uint32_t Number;
    VEK_DEVICE_LOCATION ParentLocation;
    VEK_ADAPTER_HANDLE Parent;
    uint32_t CounterWraps[4];
};

struct VEK_BYPASS_PIN {
    uint32_t Register;
    uint32_t ValueMask;
    uint32_t DirectionMask;
};

struct VEK_BYPASS_INFO {
    VEK_BYPASS_PIN Pins[3];
    uint8_t IsBypassAdapter;
};

// The 40 GbE family's Qlx PHY. A 16-bit count is called after its register in MDIO device 31.
struct VEK_EXTERNAL_PHY_STATISTICS {
    uint64_t TransmitCounterA;
    uint64_t ReceiveCounterA;
    uint64_t TransmitCounterB;
    uint16_t TransmitF60A;
    uint16_t TransmitF603;
    uint16_t TransmitF604;
    uint16_t TransmitF607;
    uint16_t TransmitF646;
    uint32_t TransmitF644AndF645;
    uint64_t ReceiveCounterB;
    uint64_t ReceiveCounterC;
    uint16_t ReceiveF60B;
    uint16_t ReceiveF605;
    uint32_t ReceiveF684AndF685;
};

constexpr uint32_t VEK_EXTERNAL_PHY_NONE = 0;
constexpr uint32_t VEK_EXTERNAL_PHY_WITH_EEPROM = 1;
constexpr uint32_t VEK_EXTERNAL_PHY_WITH_FLASH = 2;

constexpr uint32_t VEK_LINK_SETTING_UNUSED = 0xFFFF;  // a speed or loopback mode

struct VEK_ADAPTER_STRUCTURE {
    // Set by the opening before the family is called, except the MAC type and the private area.
    VEK_MAC_TYPE MacType;
    VEK_INIT_FLAGS InitFlags;  // the family may change them
    VEK_DEVICE_LOCATION Location;
    VEK_DEVICE_IDS Ids;
    OsDeviceDetails* OsDetails;
    int32_t BaseDriverIndex;  // -1: none
    void* PrivateData;        // the family's; begins with its hardware structure
    void* TulmAdapter;        // the diagnostics' record that owns this adapter

    VEK_ADAPTER_FUNCTION_TABLE Table;
    VEK_ADAPTER_EXTENSION_TABLE* Extension;  // null only after an opening that ran out of memory

    // State of the controller.
    uint8_t HardwareInitialized;
    uint8_t Started;  // the legacy families' own
    uint8_t Stopped;  // 1 at first; VekStartAdapter and VekStopAdapter keep it, after the slot
    uint8_t PciXMode;
    uint8_t ResetFlag;  // 1 GbE: while it is 0, a reset also sets the packet buffer up
    uint8_t MphyReady;
    uint8_t SidebandAccess;
    uint32_t* SavedExtendedControl;  // 1 GbE
    uint32_t ResetDelay;             // milliseconds
    VEK_USER_EVENT Events[VEK_EVENT_COUNT];
    VEK_LINK_SETTINGS LinkSettings;  // at first: speeds and loopback mode unused

    // Ways to the registers.
    VEK_MAPPED_REGION Registers;
    VEK_MAPPED_REGION Auxiliary;    // holds the MSI-X table
    VEK_MAPPED_REGION ThirdRegion;  // the switch's global registers
    uint64_t IoBase;
    VEK_CONFIG_WINDOW ConfigWindow;

    // Storage.
    VEK_EEPROM_INFO Eeprom;
    VEK_FLASH_INFO Flash;
    VEK_OTP_INFO Otp;

    // External PHY.
    uint32_t ExternalPhyKind;
    uint32_t ExternalPhyAddresses[4];  // by port
    uint8_t ExternalPhyIndex;
    uint8_t ExternalPhyInfoValid;
    VEK_PHY_FLASH_INFO PhyFlash;
    VEK_PHY_EEPROM_INFO PhyEeprom;
    VEK_EXTERNAL_PHY_STATISTICS ExternalPhyStatistics;

    // Transmitting and receiving.
    uint32_t MaxFrameSize;
    uint32_t ReceiveSizeLimit;
    uint32_t TransmitMode;
    uint8_t FramesTagged;  // frames to be sent begin with an 8-byte fabric tag
    uint32_t LastReceiveHash;
    uint32_t TransmitResourceMethod;
    uint32_t ReceiveResourceMethod;
    VEK_TRANSMIT_BUFFER_POOL TransmitBuffers;
    VEK_ADAPTER_CONFIGURATION Configuration;

    // Offloads and filters. The library allocates the three tables that the records point to and
    // frees them after ReleaseAdapter; a family that frees one itself clears the pointer.
    VEK_CAPABILITY_MASK Capabilities;
    VEK_CAPABILITY_MASK EnabledOffloads;
    uint32_t TsoSegmentSize;
    VEK_LINKSEC_CONFIGURATION LinkSec;
    uint32_t LinkSecActive;
    VEK_IPSEC_CONFIGURATION IpSec;
    VEK_FIVE_TUPLE_CONFIGURATION FiveTuple;
    VEK_FLOW_FILTER_CONFIGURATION FlowFilter;
    uint32_t IpSecTableSize;  // entries, as allocated
    uint32_t FiveTupleTableSize;
    uint32_t FlowFilterTableSize;
    VEK_MULTIPLE_RX_QUEUE_CONFIGURATION MultipleRxQueue;
    VEK_TIME_SYNC_CONFIGURATION TimeSync;

    VEK_VIRTUAL_FUNCTION VirtualFunction;
    VEK_BYPASS_INFO Bypass;
};

// ---- The table of open adapters; it has no lock

constexpr uint32_t VEK_MAX_ADAPTERS = 128;

// Whether the handle is that of an open adapter. The caller's place is not used.
bool _VekIsAdapterHandleValid(VEK_ADAPTER_HANDLE handle, const char* file = __builtin_FILE(),
                              uint32_t line = __builtin_LINE());

inline VEK_ADAPTER_STRUCTURE* _VekHandleToStructurePtr(VEK_ADAPTER_HANDLE handle) { return handle; }

// Registers a new structure with empty tables. *handle is null when there is none; after a failure
// it may be one without an extension table.
VEK_STATUS _VekAllocateAdapter(const VEK_DEVICE_LOCATION& location, VEK_ADAPTER_HANDLE* handle);
void _VekFreeAdapter(VEK_ADAPTER_HANDLE handle);

// Forgets every adapter without freeing it: for the start of the library.
void _VekClearHandleTable();

// ---- Calling a slot: CallSlot(handle->Table.SetLed, handle, on)

// An empty table for an adapter that has none.
const VEK_ADAPTER_EXTENSION_TABLE& ExtensionOf(VEK_ADAPTER_HANDLE handle);

template <typename Result, typename... Parameters>
Result CallSlotOr(std::type_identity_t<Result> if_empty, Result (*slot)(Parameters...),
                  std::type_identity_t<Parameters>... arguments) {
    return slot != nullptr ? slot(arguments...) : if_empty;
}

template <typename... Parameters>
VEK_STATUS CallSlot(VEK_STATUS (*slot)(Parameters...),
                    std::type_identity_t<Parameters>... arguments) {
    return CallSlotOr(VEK_NOT_IMPLEMENTED, slot, arguments...);
}
