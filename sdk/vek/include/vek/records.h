// The records that pass between families, core, diagnostics and other programs.
// Places and sizes are fixed; reserved bytes are 0; a flag is 0 or 1.
#pragma once
#include <cstdint>

struct VEK_ADAPTER_STRUCTURE;
using VEK_ADAPTER_HANDLE = VEK_ADAPTER_STRUCTURE*;

// The module's number << 16 | its own index of the controller; 0: not known.
using VEK_MAC_TYPE = uint64_t;

#pragma pack(push, 1)  // these three are read at any address
struct VEK_DEVICE_LOCATION {
    uint32_t Slot;         // bus 7:0, device 12:8, function 15:13, segment 31:24
    char InstanceId[256];  // of the operating system, without "PCI\"
    uint32_t Marker;       // 0xA55A5AA5: from the operating system's enumeration
};

struct VEK_DEVICE_RESOURCE {
    uint32_t Kind;  // 0 none, 1 I/O, 2 memory
    uint64_t Base;
};

struct VEK_DEVICE {
    uint32_t Marker;  // 0xA55A5AA5
    uint16_t VendorId;
    uint16_t DeviceId;
    uint16_t SubsystemId;  // before its vendor, unlike VEK_DEVICE_IDS
    uint16_t SubsystemVendorId;
    uint8_t RevisionId;
    uint32_t Class;
    uint8_t Subclass;
    uint32_t ResourceCount;
    VEK_DEVICE_RESOURCE Resources[6];
    uint8_t InterruptPresent;
    uint32_t InterruptLine;
    uint32_t InterruptVector;
    uint32_t InterruptLevel;
    uint32_t InterruptAffinity;
    uint32_t Reserved1;
    uint64_t Reserved2;
    VEK_DEVICE_LOCATION Location;
    uint8_t Allocated;  // a driver is bound to the device
};
#pragma pack(pop)

struct VEK_DEVICE_IDS {  // also the key of a name look-up (VEK_DEVICE_NAME_KEY)
    uint16_t VendorId;
    uint16_t DeviceId;
    uint16_t SubsystemVendorId;
    uint16_t SubsystemId;
    uint8_t RevisionId;
};

struct VEK_SCALED_TIME {  // Mantissa * 1000^Exponent
    uint64_t Mantissa;
    int32_t Exponent;
};

struct VEK_LINK_SETTINGS {
    uint32_t Size;  // 32
    uint8_t AutoNegEnabled;
    uint32_t AutoNegAdvertisedSpeedDuplex;  // speed bits; 0xFFFF: not in use
    uint32_t AutoNegAdvertisedFlowControl;
    uint32_t ForcedSpeedDuplex;  // one speed bit; 0xFFFF: not in use
    uint32_t LoopbackMode;       // TULM_LOOPBACK_MODE; 0xFFFF: as it is
    uint8_t WaitForLink;
    uint8_t Reserved[7];
};

struct VEK_LINK_STATE {
    uint32_t Size;  // 32
    uint8_t LinkEstablished;
    uint32_t LinkSpeedDuplex;  // one speed bit; without link 0 or 0xFFFF, by family
    uint32_t LinkFlowControl;
    uint8_t MediaPresent;  // each family's second link bit
    uint32_t MediaType;
    uint32_t LoopbackMode;
    uint32_t AutoNegMode;  // 40 GbE only
};

struct VEK_ADAPTER_CONFIGURATION {  // how the next packet is laid out, for transmit offloads
    uint16_t Packet;                // 0x02 IPv4, 0x04 IPv6, 0x10 TCP, 0x20 UDP, 0x30 SCTP, ...
    uint16_t MacHeaderLength;
    uint16_t IpHeaderLength;
    uint16_t Ipv4;
    uint16_t L4HeaderLength;
    uint16_t L4Protocol;  // 0 UDP, 1 TCP, 2 SCTP
    uint8_t LlcSnap;
    uint16_t TcpChecksumOffset;
    uint16_t TcpHeaderOffset;
    uint16_t Reserved1;
    uint32_t SegmentSize;
    uint16_t PayloadLength;
    uint16_t Reserved2;  // 10: where an IPv4 header has its checksum
    uint8_t EspTrailerLength;
    uint8_t Changed;  // set by VekSetAdapterConfiguration, cleared by a transmit
    uint16_t FcoeFrameLength;
    uint8_t OuterIpHeaderLength;
    uint8_t TunnelLength;
    uint8_t Reserved3[2];
};

struct VEK_LINKSEC_CONFIGURATION {  // the block of VekSetConfigurationBlock
    uint8_t MacAddress[6];
    uint16_t Reserved1;
    uint32_t TransmitKey[4];
    uint32_t ReceiveKey[4];
    uint32_t Reserved2[32];
    uint32_t TransmitPacketNumber;
    uint32_t SecondPacketNumber;
    uint32_t TransmitAssociation;  // 2 selects the second
    uint32_t ReceiveEnabled;
    uint32_t ReceiveAssociation;
    uint32_t Reserved3[3];
    uint32_t TransmitThreshold;
    uint32_t ReceivePort;
    uint32_t ReceiveMode;
    uint32_t TransmitMode;
    uint8_t InsertSci;
    uint8_t ReceiveOptionA;
    uint8_t ReceiveOptionB;
    uint8_t ConfiguredExternally;
};

// Here and in the filters below, addresses, SPIs and ports are plain numbers: 192.168.0.1 is
// 0xC0A80001.
struct VEK_IPSEC_ASSOCIATION {
    uint32_t Key[4];
    uint32_t Salt;
    uint32_t Address[4];  // IPv4 in the last word
    uint32_t Spi;
    uint32_t Mode;  // 0 AH, 1 authenticate only, 2 encrypt
    uint32_t TcpSequence;
    uint32_t Sequence;
    uint8_t Remove;
    uint8_t Ipv6;
    uint8_t Reserved[2];
};

struct VEK_IPSEC_CONFIGURATION {
    VEK_IPSEC_ASSOCIATION* Associations;
    uint16_t Count;
    uint8_t Current;
    uint8_t TransmitEnabled;
    uint8_t ReceiveEnabled;
    uint8_t ClearFirst;
    uint8_t ConfiguredExternally;
};

struct VEK_FIVE_TUPLE_FILTER {
    uint32_t SourceAddress;
    uint32_t DestinationAddress;
    uint16_t SourcePort;
    uint16_t DestinationPort;
    uint8_t Protocol;  // 0 TCP, 1 UDP, 2 SCTP; the "queue" of generated filters is this byte
    uint8_t Queue;
    uint8_t Mask;
    uint8_t Priority;
    uint8_t QueueEnabled;
    uint8_t Remove;
    uint8_t Reserved[2];
};

struct VEK_FIVE_TUPLE_CONFIGURATION {
    VEK_FIVE_TUPLE_FILTER* Filters;
    uint8_t Count;
    uint8_t CurrentFilter;
    uint8_t ClearFirst;
    uint32_t PacketSource;  // 0 Filters, 1 Generated, 2 random
    uint16_t ProtocolMask;
    uint32_t QueuePerProtocol[3];
    VEK_FIVE_TUPLE_FILTER Generated[10];
};

struct VEK_FLOW_FILTER {
    uint16_t VlanId;
    uint16_t Reserved1;
    uint32_t SourceAddress[4];       // IPv4 in the last word
    uint32_t DestinationAddress[4];  // IPv4 in the last word
    uint16_t SourcePort;
    uint16_t DestinationPort;
    uint16_t FlexBytes;
    uint8_t Reserved2;
    uint8_t Protocol;  // the "queue" of generated filters is this byte
    uint8_t ExtendedA;
    uint8_t Reserved3[5];
    uint16_t ExtendedB;
    uint32_t ExtendedC;
    uint8_t Queue;
    uint8_t Reserved4;  // 1 in the tests' filters
    uint8_t Remove;
    uint32_t Mode;
};

struct VEK_FLOW_FILTER_CONFIGURATION {
    VEK_FLOW_FILTER* Filters;
    uint8_t PerfectMatch;
    uint8_t CurrentFilter;
    uint8_t Reserved;
    uint8_t Reinitialize;
    uint32_t PacketSource;  // as in VEK_FIVE_TUPLE_CONFIGURATION
    uint16_t ProtocolMask;
    uint32_t GeneratedQueue;
    VEK_FLOW_FILTER Generated[10];
};

struct VEK_MULTIPLE_RX_QUEUE_CONFIGURATION {
    uint8_t Quvix;  // receive pools on
    uint32_t QueuesPerPool;
    uint32_t Reserved;
};

struct VEK_TIME_SYNC_CONFIGURATION {
    uint32_t Master;
    VEK_SCALED_TIME ClockPeriod;
    VEK_SCALED_TIME ClockOutPeriod;
    uint64_t ClockOutDelay;
    uint8_t ClockOutPin;
    uint8_t Reserved[7];
};

struct VEK_PHY_FLASH_INFO {
    uint32_t MakerId;
    uint32_t DeviceId;
    uint32_t Size;
    uint8_t Detected;
    uint8_t Owned;
    uint8_t Reserved[2];
};

struct VEK_PHY_EEPROM_INFO {
    uint32_t PhyAddress;  // on MDIO or I2C
    uint32_t Size;
    uint8_t Detected;
    uint8_t Reserved[3];
};

constexpr uint32_t VEK_EEPROM_KIND_MICROWIRE = 0;  // 1 GbE only
constexpr uint32_t VEK_EEPROM_KIND_SERIAL = 1;
constexpr uint32_t VEK_EEPROM_KIND_SHADOW_RAM = 2;  // the words are kept in the flash
constexpr uint32_t VEK_EEPROM_KIND_NONE = 3;

struct VEK_EEPROM_INFO {
    uint32_t WordCount;
    uint32_t Kind;
    uint8_t Present[2];  // there is one; it has been looked for
    // For the families that have to probe their EEPROM.
    uint16_t AddressBits;
    uint16_t PageSize;
    uint8_t TypeProbed;
    uint8_t Reserved;
};

struct VEK_PCI_EXPRESS_INFO {  // Raw and its fields, each with its bits reversed
    uint8_t Valid;
    uint64_t Raw;
    uint8_t Field1;
    uint8_t Field2;
    uint8_t Field3;
    uint16_t Field4;
    uint32_t Field5;
    uint8_t Field6;
    uint8_t Field7;
    uint8_t Flag7;
    uint8_t Field8;
    uint8_t Flag8;
    uint8_t Field9;
};

struct VEK_VF_RECORD {
    void* Data;  // the family's
    VEK_ADAPTER_HANDLE Port;
    uint8_t MacAddress[6];
};

// What an adapter can do, and which offloads are on.
using VEK_CAPABILITY_MASK = uint32_t;
constexpr uint32_t VEK_CAPABILITY_IPV4_CHECKSUM = 0x1;
constexpr uint32_t VEK_CAPABILITY_TCP_CHECKSUM = 0x4;
constexpr uint32_t VEK_CAPABILITY_UDP_CHECKSUM = 0x8;
// On some adapters that of IPv4 only: 0x40 adds TCP and UDP. Elsewhere 0x20, 0x40 and 0x80 have no
// effect.
constexpr uint32_t VEK_CAPABILITY_RX_CHECKSUM = 0x10;
constexpr uint32_t VEK_CAPABILITY_TSO = 0x2000;
constexpr uint32_t VEK_CAPABILITY_LINKSEC = 0x4000;
constexpr uint32_t VEK_CAPABILITY_IPSEC = 0x8000;
constexpr uint32_t VEK_CAPABILITY_TIME_SYNC = 0x10000;
constexpr uint32_t VEK_CAPABILITY_RSC = 0x20000;
constexpr uint32_t VEK_CAPABILITY_FIVE_TUPLE_OLD = 0x40000;
constexpr uint32_t VEK_CAPABILITY_BCN = 0x80000;
constexpr uint32_t VEK_CAPABILITY_TRAFFIC_CLASSES = 0x100000;
constexpr uint32_t VEK_CAPABILITY_SCTP_TX_CRC = 0x200000;
constexpr uint32_t VEK_CAPABILITY_SCTP_RX_CRC = 0x400000;
constexpr uint32_t VEK_CAPABILITY_FCOE = 0x800000;
constexpr uint32_t VEK_CAPABILITY_RSS = 0x1000000;
constexpr uint32_t VEK_CAPABILITY_STRANDEL = 0x2000000;
constexpr uint32_t VEK_CAPABILITY_FIVE_TUPLE = 0x4000000;
constexpr uint32_t VEK_CAPABILITY_TIME_SYNC_ROLES = 0x8000000;
constexpr uint32_t VEK_CAPABILITY_CTSL2 = 0x10000000;
constexpr uint32_t VEK_CAPABILITY_CTSL3 = 0x20000000;
constexpr uint32_t VEK_CAPABILITY_SIA = 0x40000000;

static_assert(sizeof(VEK_DEVICE_LOCATION) == 264 && sizeof(VEK_DEVICE) == 388);
static_assert(sizeof(VEK_DEVICE_IDS) == 10 && sizeof(VEK_SCALED_TIME) == 16);
static_assert(sizeof(VEK_LINK_SETTINGS) == 32 && sizeof(VEK_LINK_STATE) == 32);
static_assert(sizeof(VEK_ADAPTER_CONFIGURATION) == 36 && sizeof(VEK_LINKSEC_CONFIGURATION) == 220);
static_assert(sizeof(VEK_IPSEC_ASSOCIATION) == 56 && sizeof(VEK_IPSEC_CONFIGURATION) == 16);
static_assert(sizeof(VEK_FIVE_TUPLE_FILTER) == 20 && sizeof(VEK_FIVE_TUPLE_CONFIGURATION) == 232);
static_assert(sizeof(VEK_FLOW_FILTER) == 64 && sizeof(VEK_FLOW_FILTER_CONFIGURATION) == 664);
static_assert(sizeof(VEK_MULTIPLE_RX_QUEUE_CONFIGURATION) == 12);
static_assert(sizeof(VEK_TIME_SYNC_CONFIGURATION) == 56);
static_assert(sizeof(VEK_PHY_FLASH_INFO) == 16 && sizeof(VEK_PHY_EEPROM_INFO) == 12);
static_assert(sizeof(VEK_EEPROM_INFO) == 16 && sizeof(VEK_PCI_EXPRESS_INFO) == 40);
