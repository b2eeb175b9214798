// The adapter record of the test library, its table of diagnostic operations, and the records
// that tests take. Order and natural alignment of all fields are part of the contract.
// Records that hold a TULM_SHARED are cleared with `*record = {}` and copied by assignment.
#pragma once
#include <cstddef>
#include <cstdint>

#include "vek/pci.h"
#include "vek/records.h"
#include "vek/status.h"

struct TULM_ADAPTER_NODE;

// Changed by one thread while others read it; copies and counts like an ordinary number.
// On the compiler's own atomics, because <atomic> costs every file that includes it 0.3 s.
template <typename T>
struct TULM_SHARED {
    T Value;

    TULM_SHARED() = default;
    TULM_SHARED(T value) : Value(value) {}
    TULM_SHARED(const TULM_SHARED& other) : Value(T(other)) {}
    operator T() const { return __atomic_load_n(&Value, __ATOMIC_ACQUIRE); }
    TULM_SHARED& operator=(const TULM_SHARED& other) { return *this = T(other); }
    TULM_SHARED& operator=(T value) {
        __atomic_store_n(&Value, value, __ATOMIC_RELEASE);
        return *this;
    }
    T operator+=(T count) { return __atomic_add_fetch(&Value, count, __ATOMIC_ACQ_REL); }
    T operator-=(T count) { return __atomic_sub_fetch(&Value, count, __ATOMIC_ACQ_REL); }
    T operator++() { return *this += 1; }
    T operator++(int) { return (*this += 1) - 1; }
};

using TULM_STOP_WORD = TULM_SHARED<int32_t>;  // the caller's; 1 ends the test

constexpr int32_t TULM_STOP = 1;

constexpr uint32_t TULM_MAX_PACKET_SIZE = 16384;
constexpr uint32_t TULM_TEST_TEXT_SIZE = 271;  // bytes of the `text` that some tests fill

// What TulmPerformDiagnosticTest runs and TulmGetSupportedTests lists.
enum TULM_TEST_ID : uint32_t {
    TULM_TEST_EEPROM = 1,
    TULM_TEST_FIFO = 2,
    TULM_TEST_REGISTERS = 3,
    TULM_TEST_INTERRUPT = 4,
    TULM_TEST_MAC_LOOPBACK = 5,
    TULM_TEST_PHY_LOOPBACK = 6,
    TULM_TEST_TRANSCEIVER_LOOPBACK = 7,
    TULM_TEST_EXTERNAL_LOOPBACK = 8,
    TULM_TEST_LINK = 11,
    TULM_TEST_NETWORK = 12,
    TULM_TEST_TDR = 13,
    TULM_TEST_IP_SECURITY = 14,
    TULM_TEST_MODEM = 15,
    TULM_TEST_KXB = 16,
    TULM_TEST_LOOPBACK = 17,
    TULM_TEST_EXTENDED_LOOPBACK = 18,
    TULM_TEST_TSO = 19,
    TULM_TEST_TX_CHECKSUM_OFFLOAD = 20,
    TULM_TEST_RX_CHECKSUM_OFFLOAD = 21,
    TULM_TEST_VLAN = 22,
    TULM_TEST_QUVIX = 23,
    TULM_TEST_NFS = 24,
    TULM_TEST_DCE = 25,
    TULM_TEST_RX_QUEUES = 26,
    TULM_TEST_LINKSEC = 27,
    TULM_TEST_IPSEC = 28,
    TULM_TEST_IPSEC_WITH_TSO = 29,
    TULM_TEST_TIME_SYNC = 30,
    TULM_TEST_RX_FILTERS = 31,
    TULM_TEST_FIVE_TUPLE_FILTERS = 32,
    TULM_TEST_SCTP_TX_CRC = 33,
    TULM_TEST_BCN_TX = 34,
    TULM_TEST_BCN_RX_SHORT = 35,
    TULM_TEST_BCN_RX = 36,
    TULM_TEST_RSC = 37,
    TULM_TEST_IOV = 38,
    TULM_TEST_FCOE = 39,
    TULM_TEST_SCTP_RX_CRC = 40,
    TULM_TEST_RSS = 41,
    TULM_TEST_PHY_POWER_DOWN = 42,
    TULM_TEST_LINK_DISCONNECT = 43,
    TULM_TEST_MSIX_INTERRUPTS = 44,
    TULM_TEST_STRANDEL_FILTERS = 45,
    TULM_TEST_WAKE_UP_FILTERS = 46,
    TULM_TEST_HARDWARE_ALARMS = 47,
    TULM_TEST_EEE = 48,
    TULM_TEST_SHADOW_RAM = 49,
    TULM_TEST_DMAC = 50,
    TULM_TEST_QAV_ONE_QUEUE = 51,
    TULM_TEST_QAV_TWO_QUEUES = 52,
    TULM_TEST_QAV_MIXED_QUEUES = 53,
    TULM_TEST_QAV_CONSTANT_INTERVAL = 54,
    TULM_TEST_FLASH_SECURITY = 55,
    TULM_TEST_SWITCH_LOOPBACK = 56,
    TULM_TEST_NVGRE_FILTERING = 57,
    TULM_TEST_NVGRE_OFFLOAD = 58,
    TULM_TEST_VXLAN_FILTERING = 59,
    TULM_TEST_VXLAN_OFFLOAD = 60,
    TULM_TEST_PUSH_MODE = 61,
    TULM_TEST_PE_BASIC = 62,
    TULM_TEST_FLASH = 63,
    TULM_TEST_NVM_AUTOLOAD = 64,
    TULM_TEST_PCS_PHY_LOOPBACK = 65,
    TULM_TEST_PORT_VLAN = 66,
};
constexpr uint32_t TULM_MAX_TESTS = 67;  // an array of this size holds every list of tests

enum TULM_TEST_STATE : uint32_t {
    TULM_STATE_IDLE = 0,
    TULM_STATE_TESTING = 1,  // an entry point is inside a test
    TULM_STATE_WAITING_FOR_LINK = 2,
    TULM_STATE_SEARCHING = 3,  // for a responder
    TULM_STATE_RESPONDER_FOUND = 4,
    TULM_STATE_TRANSMITTING = 5,
    TULM_STATE_RECEIVING = 6,
    TULM_STATE_EXCHANGING = 7,  // both
    TULM_STATE_PEER_SPEED = 8,  // plus the index of the speed that the peer test tries
};

enum TULM_LOOPBACK_MODE : uint32_t {
    TULM_LOOPBACK_NONE = 0,
    TULM_LOOPBACK_MAC = 1,
    TULM_LOOPBACK_PHY = 2,
    TULM_LOOPBACK_TRANSCEIVER = 3,
    TULM_LOOPBACK_EXTERNAL = 4,  // a plug; the only mode that needs a link
    TULM_LOOPBACK_MPHY = 5,
    TULM_LOOPBACK_SWITCH = 6,          // the controller's internal switch
    TULM_LOOPBACK_PCS = 7,             // of an external PHY
    TULM_LOOPBACK_UNCHANGED = 0xFFFF,  // in link settings
};

enum TULM_DATA_PATTERN : uint16_t {
    TULM_PATTERN_INCREMENTING = 0,
    TULM_PATTERN_RANDOM = 1,  // drawn from the adapter's random table
    TULM_PATTERN_CUSTOM = 3,  // the caller's `data`
};

// A value for TULM_TXRX_PARAMETERS::PacketFormat.
constexpr uint64_t TulmPacketFormat(uint8_t packet_type, uint16_t pattern) {
    return 0xFFFF'FFFF'FF00'0000 | uint64_t{packet_type} << 16 | pattern;
}
constexpr uint16_t TulmDataPattern(uint64_t packet_format) {
    return static_cast<uint16_t>(packet_format);
}

struct TULM_TXRX_PARAMETERS {        // 176 bytes
    uint64_t PacketCountLimit;       // bound for tests that count up to one
    uint64_t PacketsToSend;          // 0xFFFFFFFF: no limit; what 0 means differs by test
    uint64_t PacketsToReceive;       // 0 or 0xFFFFFFFF: no target
    uint64_t TransmitDescriptor[2];  // low 16 bits of [1], when not 0, replace the length on most
                                     // adapters
    uint64_t SecondDescriptor[2];    // sent ahead of the packet when either word is not 0
    bool UseCustomDescriptor;        // transmit with the two descriptors above
    uint32_t PacketSize;             // bytes; the builder raises it to the header length
    uint32_t MinRandomPacketSize;    // bounds for GenerateRandomPacketSize
    uint32_t MaxRandomPacketSize;
    uint32_t HwStatErrorThreshold;          // hardware errors that StopOnHwStatError tolerates
    uint32_t PacketPacingMicrosecondValue;  // pause after each packet; 0: the test's own default
    uint32_t TxQueueNumber;                 // 0xFFFFFFFF: all queues in turn
    uint32_t RxQueueNumber;                 // 0xFFFFFFFF: all enabled queues in turn
    uint32_t TxFifoCfg;                     // not read
    uint32_t RxFifoCfg;                     // not read
    uint8_t ExpectedSourceAddress[6];       // for RestrictToExpectedSource; all zero: any
    uint32_t NumberOfDestinationAddresses;  // above 1: that many derived addresses in turn
    uint32_t DiagTestMaxMissingPackets;     // missing packets that a loopback test tolerates
    uint32_t EnableOffloads;                // VEK_CAPABILITY_MASK bits to enable for the test
    uint64_t PacketFormat;                  // ones in bits 63 to 24, packet type, data pattern (16)
    uint32_t PacketVerifyPercentage;        // share of the bytes compared; 0 counts as 100
    uint32_t BytesPerTransmit;              // not 0: send bursts of that many bytes
    uint32_t Threads;                       // above 1: transmit and receive on threads of their own
    uint32_t TestComplexity;                // not read
    bool ClearStatsCounts;                  // clear the statistics first
    bool StopOnDescWbError;                 // a CRC error in the write-back makes a packet bad
    bool IgnoreLinkStatus;                  // wait a fixed time and take the link as valid
    bool UseTulmHardwareStats;              // count sent packets through GetHardwareTransmitCount
    bool ContinueAfterVerifyError;          // a damaged packet does not end the test
    bool ConfirmEveryTransmit;              // wait until the hardware reports each packet as sent
    bool DontResetAdapter;                  // start the adapter instead of resetting it
    bool DontStartAdapter;                  // with DontResetAdapter: leave it as it is
    bool ContinueOnMissingPacket;           // a missing packet does not end the test
    bool AcceptBroadcastPackets;            // take frames to the broadcast address
    bool CalculatePacketDataCrc;            // fill the CRC field of the test header
    bool GenerateRandomPacketData;          // these four: build every packet anew
    bool GenerateRandomPayloadData;
    bool GenerateRandomPacketSize;  // between the two bounds above
    bool GenerateRandomPayloadSize;
    bool SmartEchoDisabled;         // the responder leaves the addresses as they came
    bool TxPacketPacingDisabled;    // no pause after a packet
    bool StopOnHwStatError;         // end when the hardware counted too many errors
    bool VlanStrippingEnabled;      // tag packets and expect the tag in the receive status
    bool VlanFilteringEnabled;      // tag packets with enabled VLAN IDs only
    bool AddFabricTag;              // 8 bytes in front of every frame
    bool EnableCustomProtocolInfo;  // keep the header chain that the caller prepared
    bool VerifyHwGeneratedCrc;      // not read
    bool VerifyPacketDataCrc;       // check the CRC field of received test headers
    bool VerifyReceiveData;         // compare received with expected packets
    bool RestrictToExpectedSource;  // take frames from ExpectedSourceAddress only
    bool EnableThreadedTxrx;        // one lock-step worker per queue; no entry point has that
    bool DropBadPackets;            // the hardware drops damaged frames
    bool LineLoopback;              // not read
    bool DisableK1;                 // switch K1 off where the PHY has it
};

struct TULM_STATISTICS {  // 21 numbers; all zero after TulmClearAdapterStatistics
    TULM_SHARED<uint64_t> TransmitBitsPerSecond;  // the first eleven: CalculateThroughput
    TULM_SHARED<uint64_t> ReceiveBitsPerSecond;
    TULM_SHARED<uint64_t> TransmitMegabits;  // bits per second >> 20
    TULM_SHARED<uint64_t> ReceiveMegabits;
    TULM_SHARED<uint64_t> TotalMegabits;  // sum of the two
    TULM_SHARED<uint64_t> StopTime;       // time stamps of the measured interval
    TULM_SHARED<uint64_t> StartTime;
    TULM_SHARED<uint64_t> TransmittedBytes;  // the hardware's counts at its end
    TULM_SHARED<uint64_t> ReceivedBytes;
    TULM_SHARED<uint64_t> TransmittedBytesAtStart;  // and at its start
    TULM_SHARED<uint64_t> ReceivedBytesAtStart;
    TULM_SHARED<uint64_t> PacketsReceived;  // frames meant for this adapter
    TULM_SHARED<uint64_t> BadPackets;       // of these, failed validation
    TULM_SHARED<uint64_t> GoodPackets;      // passed it
    TULM_SHARED<uint64_t> PacketsSent;
    TULM_SHARED<uint64_t> TransmitFailures;     // responder: echoes that could not be sent
    TULM_SHARED<uint64_t> ReceiveFailures;      // responder: failed receives
    TULM_SHARED<uint64_t> VerificationErrors;   // packets that differed from the expected one
    TULM_SHARED<uint64_t> VerificationSuccess;  // packets that equalled it
    TULM_SHARED<uint64_t> DataCrcErrors;        // wrong CRC field in a test header
    TULM_SHARED<uint64_t> DataCrcSuccess;       // right one
};

struct TULM_IEEE_STATISTICS {  // 48 bytes; also travels between two stations
    uint64_t GoodPacketsReceived;
    uint64_t CrcErrors;
    uint64_t MissedPackets;    // no room in the receive ring
    uint64_t PacketsExpected;  // written by callers, never by a family
    uint64_t ReceiveErrors;
    uint64_t PacketsReceived;  // all, good or not
};

using TULM_PROGRESS_CALLBACK = void(void* context);  // fits VekRegisterTimerCallback as well

struct TULM_TXRX_CALLBACK_RECORD {
    uint32_t Interval;                 // milliseconds from the end of one call to the next; 0: none
    TULM_PROGRESS_CALLBACK* Callback;  // runs on the test's thread, between packets
    uint64_t LastCall;                 // time stamp; 0: call at the first check
    void* Context;                     // handed to the callback, nothing else is
};

struct TULM_CORRUPT_PACKET_AREA {  // 32780 bytes; the last failed comparison
    uint32_t Stored;               // 1 after a comparison that failed, 0 after one that passed
    uint8_t ReceivedPacket[TULM_MAX_PACKET_SIZE];  // first packet of the call: pass the received
                                                   // one first
    uint8_t ExpectedPacket[TULM_MAX_PACKET_SIZE];  // second packet
    uint32_t BadOffset;                            // first byte that differs
    uint32_t CompareSize;                          // bytes compared, the shorter length
};

struct TULM_INTERRUPT_TEST_ROW {  // one MSI-X vector
    uint64_t PhysicalAddress;     // of the word that receives the vector's message
    void* Message;                // the same word for this program
    uint32_t MessageData;         // what the device must write there: the complement of Cause
    uint32_t Cause;               // the vector's bit
};

struct TULM_INTERRUPT_TEST_AREA {   // filled by TulmSetupInterruptTest, freed by the test
    uint32_t RowCount;              // 0 when there is no MSI-X or no memory
    TULM_INTERRUPT_TEST_ROW* Rows;  // by rising bit
    void* MessagePage;              // 4096 bytes of DMA memory that hold the rows' words
    uint64_t TableAddress;          // base address of the BAR with the MSI-X table
    uint32_t TableOffset;           // of the table in that BAR
    uint32_t MsixCapability;        // offset in configuration space; 0: leave MSI-X alone
    void* MsiPage;                  // 4096 bytes for the MSI message; null without MSI
    uint64_t MsiPagePhysicalAddress;
    uint32_t MsiCapability;  // offset in configuration space; 0: none
};

enum TULM_SCRIPT_OPERATION : uint32_t {
    TULM_SCRIPT_READ = 1,
    TULM_SCRIPT_COMPARE = 2,
    TULM_SCRIPT_WRITE = 3,
    TULM_SCRIPT_DELAY = 4,
};

enum TULM_SCRIPT_MEMORY : uint32_t {
    TULM_MEMORY_CSR = 1,  // MAC registers
    TULM_MEMORY_PHY = 2,
    TULM_MEMORY_FIFO = 3,  // packet-buffer memory
    TULM_MEMORY_EEPROM = 4,
    TULM_MEMORY_FLASH = 5,
    TULM_MEMORY_PCI = 6,   // configuration space, by dword index
    TULM_MEMORY_MSIX = 7,  // has a name, but is never accessed
};

struct TULM_REGISTER_SCRIPT_LINE {
    uint32_t Operation;   // TULM_SCRIPT_OPERATION
    uint32_t MemoryType;  // TULM_SCRIPT_MEMORY
    uint32_t Offset;      // PHY: page or device in the upper 16 bits
    uint32_t Value;       // delay: microseconds
    uint32_t Mask;        // bits that take part
    uint32_t Line;        // line number in the file
    TULM_REGISTER_SCRIPT_LINE* Next;
};

struct TULM_REGISTER_TEST_ROW {  // 28 bytes; MAC and PHY register tables alike
    uint32_t Register;           // PHY: page or device in the upper 16 bits
    uint32_t ReadMask;           // bits compared
    uint32_t Expected;           // after masking
    uint32_t ReadValue;          // MAC: value read; PHY: value before the test
    uint32_t WriteMask;          // PHY: the value to write goes here
    uint32_t WriteValue;         // MAC only; 0: ReadMask is written
    uint16_t Delay;              // microseconds after the write
    bool Write;                  // write before reading
    bool Passed;                 // a MAC row that passed is not read again
};

struct TULM_HEADER_SLOT {      // one header; its multi-byte fields are in host order until written
    uint32_t Length;           // bytes on the wire
    uint32_t Type;             // header type code; 0: free
    uint8_t Header[1024];      // options, RPC credential and verifier follow the fixed fields
    bool AppendCrc;            // link headers: CRC-32 of the frame behind it
    bool PadTo64;              // link headers: asks for frames of at least 64 bytes
    bool FcCrc;                // FCoE: write the Fibre Channel CRC, else the hardware does
    bool DeviceHeader;         // FCoE: 64 bytes more
    uint8_t FcTrailer[8];      // FCoE: CRC, end of frame, reserved
    bool ComputeChecksum;      // IPv4, UDP: in software, else left to the hardware
    bool HasExtensions;        // IPv6
    uint16_t ExtensionLength;  // IPv6: bytes used of the next field
    uint8_t ExtensionArea[256];  // IPv6: extension headers as on the wire
    uint32_t SegmentSize;        // TCP: maximum segment size
    uint32_t ChecksumMode;       // TCP: 0 full, 1 pseudo-header with length, 2 without length
    bool ContinueSequence;       // TCP: the next header goes on where this payload ends
    uint8_t VlanTagCount;        // CTSL2, SIA: 0 to 2
    uint8_t CommandTagCount;     // CTSL2, CTSL3, SIA: command-tag words
    uint16_t TagWord;            // CTSL2
    uint16_t EtherType;          // SIA: 0x8847, in mode 1 the inner EtherType
    uint16_t InnerEtherType;     // CTSL2; SIA: 0 when it has no second EtherType
    uint32_t ModeWord;           // SIA: 0x8848 in mode 1, else 0
    uint8_t ChunkCount;          // SCTP: chunks in ChunkArea
    uint16_t ChunkBytes;         // SCTP: bytes used of it
    uint8_t ChunkArea[65536];    // SCTP
};

struct TULM_PACKET_CONTEXT {    // half a megabyte; builders answer 0 for an adapter without one
    TULM_HEADER_SLOT Slots[8];  // used from 0 upwards; 0 is the innermost header
    uint32_t FabricTag[2];      // goes in front of a frame with AddFabricTag
    uint32_t NextTcpSequence;   // for the next TCP header added
    uint32_t PacketSequence;    // of the next test packet; starts at 1
    bool HeadersPreset;         // never set: lengths are computed, headers validated
    bool ChainPrepared;         // packet type 55: build from the chain that stands here
    uint32_t TaggedPacketSize;  // PacketSize as the last tagged frame left it, its 8 bytes included
    uint32_t AskedPacketSize;   // PacketSize that this frame was built from
};

struct TULM_QUEUE_COUNTER {  // one per receive queue, for multi-queue receive
    TULM_SHARED<uint64_t> PacketsReceived;
    bool InUse;  // takes part
};

struct TULM_THREAD_QUEUE_ENTRY {  // one per queue, for lock-step workers and the Quvix test
    uint8_t* TransmitBuffer;      // 16384 bytes; null in the Quvix test, as the next one
    uint8_t* ReceiveBuffer;
    uint8_t MacAddress[6];               // of this queue's traffic
    TULM_PACKET_CONTEXT* PacketContext;  // the worker's own copy
    TULM_SHARED<uint64_t> PacketsSent;
    TULM_SHARED<uint64_t> PacketsReceived;
};

struct TULM_MULTI_ADAPTER_ROW {  // 16 rows for the whole process
    TULM_ADAPTER_NODE* Adapter;
    uint8_t Destination[6];  // the address that this adapter sends to
    uint32_t Role;           // 0 takes no part, 1 sends and receives, 2 only sends, 3 only receives
    uint32_t NoLink;         // 1 when the last run ended because this adapter had no link
};

struct TULM_EXTERNAL_LOOPBACK_COUNTS {  // packets per speed; 0 skips it; a family reads its speeds
    uint32_t At10Mbps;
    uint32_t At100Mbps;
    uint32_t At1Gbps;  // some adapters take their 10 Gb/s count from here
    uint32_t Reserved;
    uint32_t At10Gbps;
    uint32_t At40Gbps;
};

struct TULM_CABLE_PAIR {
    uint32_t Status;    // 0 good, 1 short, 2 open, 3 test error, 4 mismatch
    uint32_t Distance;  // metres to the fault
};

// The grade beside it: 9 good, 6 to 3 mismatch on 1 to 4 pairs, 0 fault; serial links 0 to 5.
struct TULM_CABLE_QUALITY {  // 44 bytes
    uint32_t Status;         // of the pair that decided, or 5: serial link, graded by its signal
    uint32_t Distance;
    uint32_t FaultCount;       // pairs with a fault
    TULM_CABLE_PAIR Pairs[4];  // in the order of the PHY's result fields
};

struct TULM_TIMESYNC_SAMPLE {
    int64_t Offset;  // between slave and master clock
    uint64_t T1;
};

struct TULM_TIMESYNC_PARAMETERS {
    TULM_TXRX_PARAMETERS Parameters;
    uint32_t Slave;                  // 0 master test, else slave test
    VEK_SCALED_TIME ClockPeriod;     // of the adapter's time-stamp clock
    VEK_SCALED_TIME ClockOutPeriod;  // for the clock-out pin
    bool ClockOut;                   // cleared when the pin cannot be set up
    VEK_SCALED_TIME SyncInterval;    // master: between two Sync messages
    uint32_t SamplesPerCorrection;   // slave: 0 never corrects the rate
    bool NoAdjust;                   // slave: measure only
    uint64_t SystemTime;             // from here on results, kept from run to run
    uint64_t TransmitTimestamp;      // of the last message sent
    uint64_t ReceiveTimestamp;       // of the last message received
    int64_t PathDelay;
    uint64_t SyncSent;
    uint64_t FollowUpSent;
    uint64_t DelayReqSent;
    uint64_t DelayRespSent;
    uint64_t SyncReceived;
    uint64_t FollowUpReceived;
    uint64_t DelayReqReceived;
    uint64_t DelayRespReceived;
    uint64_t T1;  // Sync left the master
    int64_t T2;   // Sync reached the slave
    int64_t T3;   // Delay_Req left the slave
    int64_t T4;   // Delay_Req reached the master
    uint16_t SequenceId;
    TULM_TIMESYNC_SAMPLE* Samples;  // slave: for the duration of a run
    uint32_t SampleCount;
};

// Signatures that several slots share. They declare functions, too:
//     TULM_FEATURE_TEST _TulmGenericTestVlan;
using TULM_ADAPTER_OPERATION = VEK_STATUS(TULM_ADAPTER_NODE* adapter);
using TULM_HARDWARE_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop);
using TULM_FEATURE_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);
using TULM_LOOPBACK_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                      VEK_LINK_SETTINGS* settings, uint16_t data_length,
                                      const uint8_t* data, TULM_STOP_WORD* stop);
using TULM_PACKET_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                    const uint8_t* destination, uint16_t data_length,
                                    const uint8_t* data, TULM_STOP_WORD* stop);
using TULM_TRAFFIC_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
                                     VEK_LINK_SETTINGS* settings, const uint8_t* destination,
                                     uint16_t data_length, const uint8_t* data,
                                     TULM_STOP_WORD* stop);
using TULM_COUNTED_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings,
                                     TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop);
using TULM_TIMESYNC_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter,
                                      TULM_TIMESYNC_PARAMETERS* timesync, TULM_STOP_WORD* stop);
using TULM_PRESET_LOOPBACK_TEST = VEK_STATUS(TULM_ADAPTER_NODE* adapter, bool phy,
                                             TULM_STOP_WORD* stop);
using TULM_BYTE_COUNTER = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint64_t* bytes);
using TULM_TUNNEL_FILTER_SETUP = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint32_t queue,
                                            TULM_TXRX_PARAMETERS* parameters);

// Cleared and filled by the family when the adapter is opened, only read afterwards. An empty
// slot is an operation that the family does not offer. What a slot may rely on:
// - `adapter` is open; `parameters`, `stop`, records and outputs are never null.
// - Null may be: `settings` (the adapter's present ones, or its default loopback), a `destination`
//   that is only read (broadcast), `data` with `data_length` 0.
// - `parameters` and `settings` are the caller's and may come back changed.
// - A test ends when *stop reads TULM_STOP, and looks before every packet, register or attempt.
// - `text` has TULM_TEST_TEXT_SIZE bytes and receives, line by line, what the operator should know.
// clang-format off
struct TULM_DIAGNOSTICS_FUNCTION_TABLE {
    // `settings` is required.
    TULM_LOOPBACK_TEST* Loopback;                                                             // 2
    TULM_PACKET_TEST* TransmitAndReceiveSamePacket;                                           // 3
    TULM_PACKET_TEST* TransmitSamePacket;                                                     // 4
    // `destination` is not read.
    VEK_STATUS (*CustomBlastTransmit)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
        const uint8_t* destination, TULM_STOP_WORD* stop);                                    // 5
    // 10, 100 or 1000, not a speed mask.
    VEK_STATUS (*SetupExternalLoopback)(
        TULM_ADAPTER_NODE* adapter, uint32_t megabits_per_second,
        TULM_TXRX_PARAMETERS* parameters);                                                    // 6
    // Stores the hardware's count in Statistics.PacketsSent. Empty: packets are counted in
    // software.
    VEK_STATUS (*GetHardwareTransmitCount)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters);                        // 7
    // Its status does not decide the opening.
    TULM_ADAPTER_OPERATION* InitializeDiagnostics;                                            // 8
    // The caller clears the record first.
    VEK_STATUS (*GetDefaultLinkSettings)(
        TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings);                             // 9
    // Fields that a family does not count keep the caller's value.
    VEK_STATUS (*GetIeeeStatistics)(
        TULM_ADAPTER_NODE* adapter, TULM_IEEE_STATISTICS* statistics);                        // 10
    VEK_STATUS (*SetValueAndFlag)(TULM_ADAPTER_NODE* adapter, uint32_t value, bool flag);     // 11
    // Receives one packet; on success *good is the hardware's verdict on its IPv4 checksum.
    VEK_STATUS (*CheckReceiveChecksumOffload)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, TULM_STOP_WORD* stop,
        bool* good);                                                                          // 12
    // Its status is the status of the opening.
    VEK_STATUS (*SetDefaultLoopbackMode)(TULM_ADAPTER_NODE* adapter, uint32_t init_flags);    // 13
    VEK_STATUS (*TestIovMailbox)(
        TULM_ADAPTER_NODE* adapter, TULM_ADAPTER_NODE* virtual_function,
        TULM_STOP_WORD* stop);                                                                // 14
    // `descriptor` has 4 words. `damaged`: the frame left with a wrong CRC, which must be reported.
    VEK_STATUS (*CheckSctpCrcOffload)(
        TULM_ADAPTER_NODE* adapter, const uint32_t* descriptor, uint32_t expected_crc,
        const uint8_t* frame, bool damaged);                                                  // 15
    // The caller has allocated the filter table.
    VEK_STATUS (*SetupFiveTupleFilters)(
        TULM_ADAPTER_NODE* adapter, VEK_FIVE_TUPLE_CONFIGURATION* configuration);             // 16
    // `enable` sets all four outputs; otherwise *addresses is the number of addresses to remove.
    VEK_STATUS (*SetupQuvixForTest)(
        TULM_ADAPTER_NODE* adapter, uint32_t* addresses, uint32_t* pools,
        uint32_t* queues_per_pool, uint8_t* spread, bool enable);                             // 17
    // `loopback_mode` wins over the one in `settings`.
    VEK_STATUS (*TestLoopback)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
        VEK_LINK_SETTINGS* settings, uint16_t data_length, const uint8_t* data,
        TULM_STOP_WORD* stop, uint32_t loopback_mode);                                        // 18
    TULM_LOOPBACK_TEST* TestPhyLoopback;                                                      // 19
    TULM_LOOPBACK_TEST* TestPcsPhyLoopback;                                                   // 20
    TULM_LOOPBACK_TEST* TestMacLoopback;                                                      // 21
    TULM_LOOPBACK_TEST* TestSwitchLoopback;                                                   // 22
    TULM_LOOPBACK_TEST* TestTransceiverLoopback;                                              // 23
    // What a pass leaves in *failing_register differs by family: judge by the status.
    VEK_STATUS (*TestRegisters)(
        TULM_ADAPTER_NODE* adapter, uint32_t* failing_register, TULM_STOP_WORD* stop);        // 24
    TULM_ADAPTER_OPERATION* TestInterrupt;                                                    // 25
    TULM_HARDWARE_TEST* TestFifo;                                                             // 26
    TULM_HARDWARE_TEST* TestLink;                                                             // 27
    TULM_TRAFFIC_TEST* TestTransmit;                                                          // 28
    // `payload_file` is read for the custom data pattern only.
    VEK_STATUS (*TestCustomBlastTransmit)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters,
        VEK_LINK_SETTINGS* settings, const uint8_t* destination, const char* payload_file,
        TULM_STOP_WORD* stop);                                                                // 29
    // `data` describes what the sender builds.
    TULM_LOOPBACK_TEST* TestReceive;                                                          // 30
    // Shows its phase in *stop: 3 waiting for link, 4 sending, 1 no link.
    TULM_COUNTED_TEST* TestTransmitWithConfirm;                                               // 31
    // Shows its phase in *stop: 4 receiving, 1 done.
    TULM_COUNTED_TEST* TestReceivePackets;                                                    // 32
    TULM_TRAFFIC_TEST* TestTransmitAndReceive;                                                // 33
    VEK_STATUS (*TestSender)(
        TULM_ADAPTER_NODE* adapter, uint32_t packet_count, VEK_LINK_SETTINGS* settings,
        uint16_t data_length, const uint8_t* data, TULM_STOP_WORD* stop);                     // 34
    // A stop command from the other station sets *stop to 1.
    TULM_FEATURE_TEST* TestResponder;                                                         // 35
    TULM_ADAPTER_OPERATION* TestEeprom;                                                       // 36
    TULM_TIMESYNC_TEST* TestTimesyncMasterMode;                                               // 37
    TULM_TIMESYNC_TEST* TestTimesyncSlaveMode;                                                // 38
    TULM_PACKET_TEST* TestTransmitAndReceiveLockStep;                                         // 39
    // Writes the broadcast address into the 6 bytes of `destination`.
    VEK_STATUS (*TestReceiveDump)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint8_t* destination,
        TULM_STOP_WORD* stop);                                                                // 40
    VEK_STATUS (*TestIpSecurity)(
        TULM_ADAPTER_NODE* adapter, const void* vectors, TULM_STOP_WORD* stop);               // 41
    TULM_ADAPTER_OPERATION* TestModem;                                                        // 42
    // `media` is 1 or 3; any other value is false.
    bool (*CheckMediaSelect)(TULM_ADAPTER_NODE* adapter, uint32_t media);                     // 43
    // Not every result writes a grade: preset it.
    VEK_STATUS (*GetCableQuality)(
        TULM_ADAPTER_NODE* adapter, uint32_t* grade, TULM_CABLE_QUALITY* quality);            // 44
    TULM_ADAPTER_OPERATION* TestFirmwareInterface;                                            // 45
    TULM_ADAPTER_OPERATION* TestKxb;                                                          // 46
    VEK_STATUS (*GetKxbStatus)(
        TULM_ADAPTER_NODE* adapter, uint32_t* state, uint32_t* code,
        uint32_t* firmware_field);                                                            // 47
    // Empty or "Not Implemented": the entry point runs a loopback test of its own.
    TULM_PRESET_LOOPBACK_TEST* PerformPreconfiguredLoopbackTest;                              // 48
    TULM_PRESET_LOOPBACK_TEST* PerformExtendedPreconfiguredLoopbackTest;                      // 49
    TULM_ADAPTER_OPERATION* TestCircuitBreaker;                                               // 50
    TULM_FEATURE_TEST* TestTxChecksumOffload;                                                 // 51
    TULM_FEATURE_TEST* TestVlan;                                                              // 52
    TULM_FEATURE_TEST* TestPortVlan;                                                          // 53
    TULM_FEATURE_TEST* TestQuvix;                                                             // 54
    TULM_FEATURE_TEST* TestDceArbiter;                                                        // 55
    TULM_FEATURE_TEST* TestMultipleRxQueues;                                                  // 56
    TULM_FEATURE_TEST* TestRxChecksumOffload;                                                 // 57
    TULM_FEATURE_TEST* TestNfsPacketType;                                                     // 58
    TULM_ADAPTER_OPERATION* TestPhyPowerDown;                                                 // 59
    // True prepares the PHY; a second call with false judges.
    VEK_STATUS (*TestLinkDisconnect)(TULM_ADAPTER_NODE* adapter, bool prepare);               // 60
    TULM_FEATURE_TEST* TestLinkSec;                                                           // 61
    TULM_FEATURE_TEST* TestIpSec;                                                             // 62
    TULM_FEATURE_TEST* TestIpSecWithTso;                                                      // 63
    // Keeps the numbering.
    TULM_ADAPTER_OPERATION* Unused64;                                                         // 64
    // `filter` is 0 to 7.
    VEK_STATUS (*TestBcnRx)(
        TULM_ADAPTER_NODE* adapter, TULM_TXRX_PARAMETERS* parameters, uint32_t filter,
        TULM_STOP_WORD* stop);                                                                // 65
    TULM_FEATURE_TEST* TestBcnTx;                                                             // 66
    TULM_HARDWARE_TEST* TestIov;                                                              // 67
    TULM_FEATURE_TEST* TestTimeSync;                                                          // 68
    // Always called without `settings`.
    TULM_FEATURE_TEST* TestWakeUpFilters;                                                     // 69
    TULM_FEATURE_TEST* TestSctpTxCrcOffload;                                                  // 70
    TULM_FEATURE_TEST* TestSctpRxCrcOffload;                                                  // 71
    TULM_HARDWARE_TEST* TestRxFilters;                                                        // 72
    TULM_FEATURE_TEST* TestRscOffload;                                                        // 73
    TULM_FEATURE_TEST* TestFcoeCrcOffload;                                                    // 74
    TULM_ADAPTER_OPERATION* TestFlashSecurity;                                                // 75
    TULM_HARDWARE_TEST* TestNvmAutoload;                                                      // 76
    TULM_ADAPTER_OPERATION* CalculateThroughput;                                              // 77
    TULM_BYTE_COUNTER* GetTransmittedByteCount;                                               // 78
    TULM_BYTE_COUNTER* GetReceivedByteCount;                                                  // 79
    // *count: capacity in, full count out. Not every family reports a short array as a failure.
    VEK_STATUS (*GetSupportedTests)(
        TULM_ADAPTER_NODE* adapter, uint32_t* count, uint32_t* tests);                        // 80
    // Without `counts` the test fails.
    VEK_STATUS (*TestExternalLoopback)(
        TULM_ADAPTER_NODE* adapter, const TULM_EXTERNAL_LOOPBACK_COUNTS* counts, char* text,
        TULM_STOP_WORD* stop);                                                                // 81
    VEK_STATUS (*TestTdr)(TULM_ADAPTER_NODE* adapter, char* text, TULM_STOP_WORD* stop);      // 82
    // A time-out of 0 means 20000. Empty: the generic wait runs.
    bool (*WaitForLink)(
        TULM_ADAPTER_NODE* adapter, TULM_STOP_WORD* stop, uint32_t timeout_milliseconds,
        bool ignore_link);                                                                    // 83
    TULM_ADAPTER_OPERATION* TestFanFailure;                                                   // 84
    TULM_FEATURE_TEST* TestFiveTupleFilters;                                                  // 85
    TULM_FEATURE_TEST* TestRssOffload;                                                        // 86
    TULM_FEATURE_TEST* TestFcoeTxRxFeatures;                                                  // 87
    TULM_ADAPTER_OPERATION* TestMsiXInterrupts;                                               // 88
    TULM_FEATURE_TEST* TestStrandelFilters;                                                   // 89
    TULM_FEATURE_TEST* TestNvgreFiltering;                                                    // 90
    TULM_FEATURE_TEST* TestNvgreOffload;                                                      // 91
    TULM_FEATURE_TEST* TestVxlanFiltering;                                                    // 92
    TULM_FEATURE_TEST* TestVxlanOffload;                                                      // 93
    TULM_HARDWARE_TEST* TestMemoryShorts;                                                     // 94
    TULM_HARDWARE_TEST* TestEcc;                                                              // 95
    TULM_ADAPTER_OPERATION* CheckOverheat;                                                    // 96
    TULM_ADAPTER_OPERATION* TestOverheatingAlarms;                                            // 97
    VEK_STATUS (*TestEee)(
        TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings, TULM_STOP_WORD* stop);       // 98
    TULM_ADAPTER_OPERATION* TestPeBasic;                                                      // 99
    TULM_ADAPTER_OPERATION* TestIwarpLoopback;                                                // 100
    TULM_ADAPTER_OPERATION* TestShadowRam;                                                    // 101
    TULM_ADAPTER_OPERATION* TestDmac;                                                         // 102
    // `test` is one of the four TULM_TEST_QAV identifiers; `settings` is not read.
    VEK_STATUS (*TestQav)(
        TULM_ADAPTER_NODE* adapter, uint32_t test, VEK_LINK_SETTINGS* settings,
        TULM_STOP_WORD* stop);                                                                // 103
    TULM_HARDWARE_TEST* TestPushMode;                                                         // 104
    TULM_ADAPTER_OPERATION* TestFlash;                                                        // 105
    // Adds the filter; may change parameters->EnableOffloads.
    TULM_TUNNEL_FILTER_SETUP* ConfigureFiltersForTunneledPackets;                             // 106
    // Removes the filter.
    TULM_TUNNEL_FILTER_SETUP* ConfigureFiltersForTunneledPacketsEx;                           // 107
};
// clang-format on

struct TULM_ADAPTER_NODE {
    VEK_ADAPTER_HANDLE VekHandle;  // null while the adapter is not open
    // Its own; tests read it anew. Zeros unless it was opened with VEK_INIT_SHADOW_RAM or
    // VEK_INIT_TRANSMIT_RECEIVE, and where the family cannot read it.
    uint8_t MacAddress[6];
    TULM_DIAGNOSTICS_FUNCTION_TABLE Functions;  // slots 2 to 107
    TULM_STATISTICS Statistics;
    VEK_DEVICE_LOCATION Location;
    PCI_DEVICE PciDevice;                       // configuration header
    VEK_DEVICE VekDevice;                       // directly behind PciDevice: callers rely on it
    void* ModuleData;                           // from InitializeDiagnostics; freed at release
    TULM_REGISTER_SCRIPT_LINE* RegisterScript;  // first line; owned
    uint32_t InitFlags;                         // VEK_INIT_FLAGS
    TULM_TXRX_CALLBACK_RECORD Progress;
    TULM_SHARED<uint32_t> TestState;  // TULM_TEST_STATE
    TULM_CORRUPT_PACKET_AREA CorruptPacket;
    TULM_INTERRUPT_TEST_AREA InterruptTest;
    VEK_LINK_STATE LinkState;               // as last read
    uint8_t RandomTable[256];               // a permutation of 0 to 255 for random payload
    TULM_PACKET_CONTEXT* PacketContext;     // owned; null without VEK_INIT_FLAGS bit 31
    TULM_QUEUE_COUNTER* QueueCounters;      // owned; likewise
    uint32_t QueueCounterCount;             // rows of it: receive queues at opening
    uint32_t DefaultLoopbackMode;           // TULM_LOOPBACK_MODE; 0: the adapter has none
    TULM_THREAD_QUEUE_ENTRY* ThreadQueues;  // null except while workers or the Quvix test run
    uint32_t ThreadQueueCount;              // rows of it; indexed by queue number
    // Reads all ones only when the adapter has gone, and may be read at any time. From the family.
    uint32_t AnsweringRegister;
    // For tests that need a count while somebody clears the statistics: all that were sent, and
    // those received that the statistics no longer show.
    TULM_SHARED<uint64_t> AllPacketsSent, ClearedPacketsReceived;
};

// Slot k of the table is the k-th pointer of the record.
static_assert(offsetof(TULM_ADAPTER_NODE, Functions) == 2 * sizeof(void*));
static_assert(offsetof(TULM_ADAPTER_NODE, Statistics) == 108 * sizeof(void*));
static_assert(offsetof(TULM_ADAPTER_NODE, VekDevice) ==
              offsetof(TULM_ADAPTER_NODE, PciDevice) + sizeof(PCI_DEVICE));
static_assert(sizeof(TULM_TXRX_PARAMETERS) == 176 && sizeof(TULM_IEEE_STATISTICS) == 48);
static_assert(sizeof(TULM_CORRUPT_PACKET_AREA) == 32780 && sizeof(TULM_REGISTER_TEST_ROW) == 28);
static_assert(sizeof(TULM_CABLE_QUALITY) == 44);
