// The diagnostics table of the 10 GbE cluster adapters, its small operations, its list of tests and
// the EEPROM test.
#include "adapters/family_tables.h"
#include "engine/lock_step.h"
#include "engine/stations.h"
#include "engine/traffic_tests.h"
#include "entry/test_frame.h"
#include "families/test_list.h"
#include "module4/diagnostics/moxel_tests.h"
#include "module4/moxel_adapter.h"
#include "module4/moxel_phy.h"
#include "module4/moxel_registers.h"
#include "tulm/tests.h"

namespace {

// Takes the number from the statistics record in memory and reads no register, so a caller that
// needs a current value has to have the statistics read first, as
// _TulmMoxelGetHardwareTransmitCount does. `position` is not checked against the size of Counters.
uint64_t Counter(const TULM_ADAPTER_NODE* adapter, uint32_t position) {
    return _VekMoxelInterface(adapter->VekHandle)->Statistics.Counters[position];
}

// The tests do without the block when there is no memory for it.
VEK_STATUS _TulmMoxelInitializeDiagnostics(TULM_ADAPTER_NODE* adapter) {
    if (adapter == nullptr) return VEK_INVALID_PARAMETER;
    adapter->ModuleData = VekAllocate<VEK_MOXEL_STATISTICS>();
    return VEK_SUCCESS;
}

VEK_STATUS _TulmMoxelSetDefaultLoopbackMode(TULM_ADAPTER_NODE* adapter, uint32_t init_flags) {
    // Without the transmit and receive flag the function table gets no PHY loopback either. The
    // mode then keeps whatever value it had, and that counts as success.
    if ((init_flags & VEK_INIT_TRANSMIT_RECEIVE) == 0) return VEK_SUCCESS;
    adapter->DefaultLoopbackMode = TulmIsTestSupported(adapter, TULM_TEST_PHY_LOOPBACK)
                                       ? TULM_LOOPBACK_PHY
                                       : TULM_LOOPBACK_EXTERNAL;
    return VEK_SUCCESS;
}

// A list that was too short shows in *count only.
VEK_STATUS _TulmMoxelGetSupportedTests(TULM_ADAPTER_NODE* adapter, uint32_t* count,
                                       uint32_t* tests) {
    // TenGigabitPhy and PhyType are asked separately, so neither loopback entry rules out the
    // other here.
    const VEK_MOXEL_ADAPTER_INTERFACE* moxel = _VekMoxelInterface(adapter->VekHandle);
    // On entry *count is the room in `tests`. It is overwritten with the list's own count below,
    // so a caller has to set it again before another call.
    TEST_LIST list{tests, *count};
    if (moxel->TenGigabitPhy) list.Add({TULM_TEST_PHY_LOOPBACK, TULM_TEST_LOOPBACK});
    if (moxel->PhyType == MOXEL_PHY_SERDES) list.Add({TULM_TEST_EXTERNAL_LOOPBACK});
    if (HasFlashWindow(adapter)) list.Add({TULM_TEST_FLASH});
    list.Add({TULM_TEST_EEPROM, TULM_TEST_NETWORK});
    *count = list.Count;
    return VEK_SUCCESS;
}

// The two byte counts are as fresh as the last reading of the statistics.
VEK_STATUS _TulmMoxelGetTransmittedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counter(adapter, MOXEL_TRANSMITTED_BYTES);
    return VEK_SUCCESS;
}

VEK_STATUS _TulmMoxelGetReceivedByteCount(TULM_ADAPTER_NODE* adapter, uint64_t* bytes) {
    *bytes = Counter(adapter, MOXEL_RECEIVED_BYTES);
    return VEK_SUCCESS;
}

// Has the statistics read anew before it asks Counter, which the two byte counts do not. A reading
// that fails is not reported, and `parameters` is not used.
VEK_STATUS _TulmMoxelGetHardwareTransmitCount(TULM_ADAPTER_NODE* adapter,
                                              TULM_TXRX_PARAMETERS* parameters) {
    (void)VekGetAdapterStatisticsEx(adapter->VekHandle, 1, 0);
    // Assigned, not added, so a number that the software has counted in PacketsSent until now is
    // replaced.
    adapter->Statistics.PacketsSent = Counter(adapter, MOXEL_TRANSMITTED_PACKETS);
    return VEK_SUCCESS;
}

// Works in two stages that end in the same status, so only the trace tells them apart. The
// checksum does not make the second stage needless: a changed bit in the last section's signature
// gets past it and is found by the signature check.
VEK_STATUS _TulmMoxelTestEeprom(TULM_ADAPTER_NODE* adapter) {
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Verifying EEPROM Checksum\n");
    if (_VekMoxelVerifyEepromChecksum(adapter->VekHandle) != VEK_SUCCESS) {
        return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "EEPROM Checksum check passed\n");
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "Validating EEPROM signature\n");
    // Sections count from 1 and the last number is included. The first bad signature ends the
    // test, so the sections after it are not looked at.
    for (uint16_t section = 1; section <= MOXEL_EEPROM_SECTIONS; ++section) {
        if (_VekMoxelVerifyEepromSignature(adapter->VekHandle, section) == VEK_SUCCESS) continue;
        VekDebugPrint(TULM_TRACE_TEST_ERROR, "EEPROM Signature check failed\n");
        return _TulmMakeStatus(TULM_EEPROM_TEST_FAILED);
    }
    VekDebugPrint(VEK_TRACE_DIAGNOSTICS, "EEPROM Signature check passed\n");
    return VEK_SUCCESS;
}

}  // namespace

// Joins the adapter's own functions with the generic traffic tests. Entries that are not named
// here keep the value they came in with.
VEK_STATUS _TulmMoxelInitializeFunctionTable(TULM_ADAPTER_NODE* adapter) {
    adapter->AnsweringRegister = MOXEL_RESET;
    TULM_DIAGNOSTICS_FUNCTION_TABLE* table = &adapter->Functions;
    table->Loopback = _TulmMoxelLoopback;
    // The generic transmit test below will do for sending alone. This direction needs its own
    // function, because the completions have to be collected while the test runs, which
    // TakeWaitingPackets does.
    table->TransmitAndReceiveSamePacket = _TulmMoxelTransmitAndReceiveSamePacket;
    table->TransmitSamePacket = _TulmGenericTransmitSamePacket;
    table->GetHardwareTransmitCount = _TulmMoxelGetHardwareTransmitCount;
    table->InitializeDiagnostics = _TulmMoxelInitializeDiagnostics;
    table->SetDefaultLoopbackMode = _TulmMoxelSetDefaultLoopbackMode;
    table->TestTransmit = _TulmGenericTestTransmit;
    table->TestCustomBlastTransmit = _TulmGenericTestCustomBlastTransmit;
    table->TestReceive = _TulmGenericTestReceive;
    table->TestTransmitWithConfirm = _TulmGenericTestTransmitWithConfirm;
    table->TestReceivePackets = _TulmGenericTestReceivePackets;
    table->TestTransmitAndReceive = _TulmGenericTestTransmitAndReceive;
    table->TestSender = _TulmGenericTestSender;
    table->TestResponder = _TulmGenericTestResponder;
    table->TestEeprom = _TulmMoxelTestEeprom;
    table->TestTransmitAndReceiveLockStep = _TulmGenericTestTransmitAndReceiveLockStep;
    table->TestReceiveDump = _TulmGenericTestReceiveDump;
    table->PerformPreconfiguredLoopbackTest = _TulmMoxelPerformPreconfiguredLoopbackTest;
    table->CalculateThroughput = _TulmCalculateThroughput;
    table->GetTransmittedByteCount = _TulmMoxelGetTransmittedByteCount;
    table->GetReceivedByteCount = _TulmMoxelGetReceivedByteCount;
    table->GetSupportedTests = _TulmMoxelGetSupportedTests;
    table->TestExternalLoopback = _TulmMoxelTestExternalLoopback;
    // An adapter opened without packets keeps a null entry here, in step with
    // _TulmMoxelSetDefaultLoopbackMode, which then sets no mode.
    if ((adapter->InitFlags & VEK_INIT_TRANSMIT_RECEIVE) != 0) {
        table->TestPhyLoopback = _TulmMoxelTestPhyLoopback;
    }
    return VEK_SUCCESS;
}
