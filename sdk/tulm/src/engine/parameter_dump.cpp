// The parameters of a packet test in the trace.
#include <cstring>

#include "engine/test_steps.h"

namespace {

constexpr char kRule[] = "------------------------------------------------------";
constexpr char kDots[] = "...............................................";
constexpr char kPrefix[] = "TxrxParameters->";
static_assert(sizeof kRule - 1 == 54 && sizeof kDots - 1 == 47);

void PrintLine(const char* text) { VekDebugPrint(TULM_TRACE_PACKETS, "%s\n", text); }

void PrintField(const char* name, const char* value) {
    VekDebugPrint(TULM_TRACE_PACKETS, "%s%s%s %s\n", kPrefix, name,
                  kDots + std::strlen(kPrefix) + std::strlen(name), value);
}

void PrintNumber(const char* name, uint64_t value) {
    char text[12];
    FormatText(text, "%d", Low32(value));
    PrintField(name, text);
}

void PrintFlag(const char* name, bool value) { PrintField(name, TruthText(value)); }

}  // namespace

void _TulmPrintTxrxParameters(const TULM_TXRX_PARAMETERS* parameters) {
    if (!VekIsTraceEnabled(TULM_TRACE_PACKETS)) return;
    const TULM_TXRX_PARAMETERS& p = *parameters;
    char text[20];
    PrintLine(kRule);
    PrintLine("           TULM_TXRX_PARAMETERS");
    PrintLine(kRule);

    PrintLine("--- Packet tx/rx options ---");
    PrintNumber("PacketCountLimit", p.PacketCountLimit);
    PrintNumber("PacketsToReceive", p.PacketsToReceive);
    PrintNumber("PacketsToSend", p.PacketsToSend);
    PrintNumber("PacketSize", p.PacketSize);
    PrintNumber("MinRandomPacketSize", p.MinRandomPacketSize);
    PrintNumber("MaxRandomPacketSize", p.MaxRandomPacketSize);
    PrintNumber("HwStatErrorThreshold", p.HwStatErrorThreshold);
    PrintNumber("PacketPacingMicrosecondValue", p.PacketPacingMicrosecondValue);
    PrintNumber("TxQueueNumber", p.TxQueueNumber);
    PrintNumber("RxQueueNumber", p.RxQueueNumber);
    PrintNumber("TxFifoCfg", p.TxFifoCfg);
    PrintNumber("RxFifoCfg", p.RxFifoCfg);
    const uint8_t* a = p.ExpectedSourceAddress;
    FormatText(text, "%02x-%02x-%02x-%02x-%02x-%02x", a[0], a[1], a[2], a[3], a[4], a[5]);
    PrintField("ExpectedSourceAddress", text);
    PrintNumber("NumberOfDestinationAddresses", p.NumberOfDestinationAddresses);
    PrintNumber("DiagTestMaxMissingPackets", p.DiagTestMaxMissingPackets);
    PrintNumber("EnableOffloads", p.EnableOffloads);

    PrintLine("--- Miscellaneous tx/rx options ---");
    FormatText(text, "0x%x", Low32(p.PacketFormat));
    PrintField("PacketFormat", text);
    PrintNumber("PacketVerifyPercentage", p.PacketVerifyPercentage);
    PrintNumber("BytesPerTransmit", p.BytesPerTransmit);
    PrintNumber("Threads", p.Threads);
    PrintNumber("TestComplexity", p.TestComplexity);
    PrintFlag("ClearStatsCounts", p.ClearStatsCounts);
    PrintFlag("StopOnDescWbError", p.StopOnDescWbError);
    PrintFlag("IgnoreLinkStatus", p.IgnoreLinkStatus);
    PrintFlag("UseTulmHardwareStats", p.UseTulmHardwareStats);
    PrintFlag("ContinueAfterVerifyError", p.ContinueAfterVerifyError);
    PrintFlag("ConfirmEveryTransmit", p.ConfirmEveryTransmit);
    PrintFlag("DontResetAdapter", p.DontResetAdapter);
    PrintFlag("DontStartAdapter", p.DontStartAdapter);
    PrintFlag("ContinueOnMissingPacket", p.ContinueOnMissingPacket);
    PrintFlag("AcceptBroadcastPackets", p.AcceptBroadcastPackets);
    PrintFlag("CalculatePacketDataCrc", p.CalculatePacketDataCrc);
    PrintFlag("GenerateRandomPacketData", p.GenerateRandomPacketData);
    PrintFlag("GenerateRandomPacketSize", p.GenerateRandomPacketSize);
    PrintFlag("GenerateRandomPayloadData", p.GenerateRandomPayloadData);
    PrintFlag("GenerateRandomPayloadSize", p.GenerateRandomPayloadSize);
    PrintFlag("SmartEchoDisabled", p.SmartEchoDisabled);
    PrintFlag("TxPacketPacingDisabled", p.TxPacketPacingDisabled);
    PrintFlag("StopOnHwStatError", p.StopOnHwStatError);
    PrintFlag("VlanStrippingEnabled", p.VlanStrippingEnabled);
    PrintFlag("VlanFilteringEnabled", p.VlanFilteringEnabled);
    PrintFlag("AddFabricTag", p.AddFabricTag);
    PrintFlag("EnableCustomProtocolInfo", p.EnableCustomProtocolInfo);

    PrintLine("--- Packet/data verification options ---");
    PrintFlag("VerifyHwGeneratedCrc", p.VerifyHwGeneratedCrc);
    PrintFlag("VerifyPacketDataCrc", p.VerifyPacketDataCrc);
    PrintFlag("VerifyReceiveData", p.VerifyReceiveData);
    PrintFlag("RestrictToExpectedSource", p.RestrictToExpectedSource);
    PrintFlag("EnableThreadedTxrx", p.EnableThreadedTxrx);
    PrintFlag("DropBadPackets", p.DropBadPackets);
    PrintFlag("LineLoopback", p.LineLoopback);
    PrintFlag("DisableK1", p.DisableK1);
    PrintLine(kRule);
}
