#include "ieee/twisted_pair.h"

#include "entry/test_frame.h"
#include "vek/link.h"
#include "vek/pci_ids.h"

namespace {

constexpr uint32_t PHY_ID_REVISION = 0xF;

constexpr uint32_t kNormalOperation = 15;
constexpr uint32_t kTestModes[] = {0x3B00, 0x5B00, 0x7300, 0x9B00};  // tests 16 to 19

constexpr IEEE_REGISTER FAST_SPECIAL_CONTROL = Phy(17);
constexpr uint32_t FAST_SELECTED_BY_2 = 0x8000;
constexpr uint32_t FAST_SELECTED_BY_3 = 0x4000;
constexpr uint32_t FAST_SELECTED_BY_4 = 0x1000;
constexpr uint32_t FAST_FORCE_LINK_100 = 0x0800;
constexpr uint32_t FAST_FORCE_LINK_10 = 0x0002;

void SetUpVendor(TULM_ADAPTER_NODE* adapter, IEEE_PHY* phy, TULM_IEEE_TEST_RECORD* record) {
    if (phy->Vendor == VEK_PHY_VENDOR_OWN_SECOND) return IeeeSetupK367(phy);
    void (*table)(IEEE_PHY*) = nullptr;
    if (phy->Vendor == VEK_PHY_VENDOR_M88) table = IeeeSetupM88;
    if (phy->Vendor == VEK_PHY_VENDOR_OWN_FIRST) table = IeeeSetupOvq;
    if (phy->Vendor == VEK_PHY_VENDOR_K368) table = IeeeSetupK368;
    if (table == nullptr) return;
    (void)GenericSetupIeeeTest(adapter, phy->Test, record);
    table(phy);
}

void EnterGigabitTestMode(IEEE_PHY* phy) {
    phy->Play({Clear(PHY_CONTROL, PHY_CONTROL_NEGOTIATE, 100), Pause(500)});
    const uint32_t control = phy->Read(PHY_CONTROL).value_or(0);
    if (control & PHY_CONTROL_NEGOTIATE) phy->Write(PHY_CONTROL, control & ~PHY_CONTROL_NEGOTIATE);
    phy->Play({Clear(PHY_GIGABIT_CONTROL, 0xFF00, 100), Pause(100)});
    IeeeWriteGigabitTestMode(phy);
    if (phy->Id != VEK_PHY_ID_K273) return;
    const VEK_STATUS status = phy->Status;
    phy->Play({Pause(3000), Put(PHY_CONTROL, PHY_CONTROL_RESET_TO_1000)});
    phy->Status = status;
}

// All registers are read before the first is written.
void ApplySelectors(IEEE_PHY* phy, const TULM_IEEE_TEST_RECORD& record) {
    const bool m88 = phy->Vendor == VEK_PHY_VENDOR_M88;
    const bool ovq = phy->Vendor == VEK_PHY_VENDOR_OWN_FIRST;
    const IEEE_STEP mode = IeeeSelectOvqPortMode(record);
    IEEE_STEP port = Change(PHY_PORT_CONTROL, 0, 0);
    if (m88) port = IeeeSelectM88PortControl(*phy, record);
    if (ovq) port = IeeeSelectOvqPortControl(record);
    IEEE_STEP control = Change(PHY_CONTROL, 0, 0);
    if (record.AutonegSelect == IEEE_AUTONEG_OFF) control.Clear = PHY_CONTROL_NEGOTIATE;
    if (record.AutonegSelect == IEEE_AUTONEG_RESTART) {
        control.Set = PHY_CONTROL_NEGOTIATE | PHY_CONTROL_RESTART;
    }

    const std::optional<uint32_t> old_mode = ovq ? phy->Read(mode.Register) : std::nullopt;
    const std::optional<uint32_t> old_port = phy->Read(port.Register);
    const std::optional<uint32_t> old_control = phy->Read(control.Register);
    phy->WriteChanged(port, old_port);
    if (m88) phy->WriteChanged(port, old_port);
    phy->WriteChanged(control, old_control);
    if (ovq) phy->WriteChanged(mode, old_mode);
}

}  // namespace

IEEE_PHY::IEEE_PHY(const TULM_ADAPTER_NODE* adapter, uint32_t test)
    : IEEE_PLAYER{adapter->VekHandle},
      Test(test),
      MacType(VekGetMacType(Handle)),
      IdStatus(VekGetPhyId(Handle, &Id)) {
    Id &= ~PHY_ID_REVISION;
    (void)VekGetPhyIdHighWord(Handle, &Vendor);
}

void IeeeWriteGigabitTestMode(IEEE_PHY* phy) {
    phy->Done = true;
    if (phy->Test != kNormalOperation) {
        return phy->Play({Set(PHY_GIGABIT_CONTROL, kTestModes[phy->Test - 16], 100)});
    }
    const std::optional<uint32_t> old = phy->Read(PHY_GIGABIT_CONTROL);
    phy->Play({Pause(100), Put(PHY_CONTROL, PHY_CONTROL_NEGOTIATE), Pause(100)});
    phy->WriteChanged(Clear(PHY_GIGABIT_CONTROL, PHY_GIGABIT_TEST_MODE), old);
}

VEK_STATUS IeeeSetupGigabitTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                TULM_IEEE_TEST_RECORD* record) {
    record->TestId = test;
    IEEE_PHY phy(adapter, test);
    if (IeeeIs10Mbps(test) || IeeeIs100Mbps(test) || IeeeIs1000BaseT(test)) {
        SetUpVendor(adapter, &phy, record);
    }
    const VEK_STATUS status = phy.Status;
    if (phy.Done) return status;
    if (!IeeeIs1000BaseT(test)) {
        ApplySelectors(&phy, *record);
        return status;
    }
    record->TrafficMode = IEEE_TRAFFIC_NOT_SET;
    EnterGigabitTestMode(&phy);
    return VekFirstFailure(status, phy.Status);
}

VEK_STATUS IeeeSetupFastEthernetTest(TULM_ADAPTER_NODE* adapter, uint32_t test,
                                     TULM_IEEE_TEST_RECORD* record) {
    IEEE_PHY phy(adapter, test);
    (void)GenericSetupIeeeTest(adapter, test, record);
    if (test >= kNormalOperation) return _TulmMakeStatus(TULM_TEST_MODE_NOT_SUPPORTED);
    if (phy.Vendor == VEK_PHY_VENDOR_K368) IeeeSetupK368FastEthernet(&phy);
    if (phy.Done) return phy.Status;

    IEEE_STEP step = Clear(FAST_SPECIAL_CONTROL, FAST_FORCE_LINK_100 | FAST_FORCE_LINK_10);
    IeeeSelect(&step, record->PhyControl2, FAST_SELECTED_BY_2);
    IeeeSelect(&step, record->PhyControl3, FAST_SELECTED_BY_3);
    IeeeSelect(&step, record->PhyControl4, FAST_SELECTED_BY_4);
    if (record->PhyControl1 == IEEE_SET) {
        const uint32_t speed = record->TestSpeed;
        if (speed & (VEK_SPEED_100M | VEK_SPEED_100M_HALF)) step.Set |= FAST_FORCE_LINK_100;
        if (speed & (VEK_SPEED_10M | VEK_SPEED_10M_HALF)) step.Set |= FAST_FORCE_LINK_10;
    }
    phy.Play({step});
    return phy.Status;
}

VEK_STATUS IeeeStopTwistedPairTest(TULM_ADAPTER_NODE* adapter) {
    IEEE_PHY phy(adapter, IEEE_STOP);
    phy.Play({Clear(PHY_GIGABIT_CONTROL, PHY_GIGABIT_TEST_MODE)});
    if (phy.Vendor == VEK_PHY_VENDOR_OWN_FIRST) IeeeStopOvq(&phy);
    if (phy.Vendor == VEK_PHY_VENDOR_M88) IeeeStopM88(&phy);
    if (phy.Vendor == VEK_PHY_VENDOR_K368) IeeeStopK368(&phy);
    if (phy.Vendor == VEK_PHY_VENDOR_OWN_SECOND) IeeeStopK367(&phy);
    return phy.IdStatus;
}
