// The test modes of the K367 PHY and its successors, whose test logic lies behind an address and a
// data register.
#include "ieee/twisted_pair.h"
#include "vek/operations.h"
#include "vek/pci_ids.h"

namespace {

constexpr IEEE_REGISTER CONTROL = Phy(0, 0);
constexpr IEEE_REGISTER ADDRESS = Phy(0, 16);
constexpr IEEE_REGISTER DATA = Phy(0, 17);
constexpr IEEE_REGISTER CONTROL_2 = Phy(0, 18);
constexpr IEEE_REGISTER LOOPBACK_CONTROL = Phy(0, 19);

// A row for each PHY this code can drive, matched by its exact Id. The same steps serve them all,
// with other addresses.
struct MODEL {
    uint32_t Id;
    uint32_t A1, A2, A3, A4, A5, A6;  // indirect addresses
    uint32_t LoopbackControl;
};

constexpr MODEL kModels[] = {
    {VEK_PHY_ID_K367, 0x888A, 0x888B, 0x280E, 0x2810, 0x280F, 0x2817, 0x1401},
    {VEK_PHY_ID_K330_INTERNAL, 0x888A, 0x888B, 0x280E, 0x2810, 0x280F, 0x2817, 0x1401},
    {VEK_PHY_ID_K369, 0x38AC, 0x38AD, 0x180E, 0x1810, 0x180F, 0x1817, 0x1001},
    {VEK_PHY_ID_K467, 0xB412, 0xB413, 0x940C, 0x9414, 0x940D, 0x9411, 0x1001},
    {VEK_PHY_ID_K475_INTERNAL, 0x38B4, 0x38B5, 0x180E, 0x1810, 0x180F, 0x1817, 0x1001},
};

// The 10 Mb/s tests in which the PHY makes the packets.
constexpr struct {
    // Tests 4, 6, 7 and 8 have no row; SetUp10Mbps treats them one by one.
    uint32_t Test;
    uint32_t Pattern;
    uint32_t Length;
    // How long A1 holds 3 before it goes back to 0.
    uint32_t PauseMs;
} kGeneratorTests[] = {
    {1, 4, 0x05CA, 0},    //
    {2, 1, 0x002E, 100},  //
    {3, 3, 0x05CA, 100},  //
    {5, 1, 0x05CA, 100},  //
    {9, 4, 0x05CA, 0},
};

constexpr IEEE_STEP kTest6[] = {
    Put(CONTROL, 0),
    Clear(Phy(0, 21), 0x0008),
    Set(Phy(776, 18), 0x0001),
    Clear(CONTROL_2, 0x0600),
};
constexpr IEEE_STEP kTest13[] = {
    Set(LOOPBACK_CONTROL, 0x0400),
    Set(CONTROL, PHY_CONTROL_100),
};
// The first step replaces the 0x6000 that SetUp100Mbps has just written, which drops loopback and
// adds full duplex.
constexpr IEEE_STEP kTest14[] = {
    Put(CONTROL, 0x2100),
    Set(CONTROL_2, 0x0400),
    Clear(CONTROL_2, 0x0004),
};

struct INDIRECT_WRITE {
    uint32_t Address;
    uint32_t Value;
};

// Writes the pairs in order, each address before its data. DATA reaches whatever ADDRESS last
// named, so after the call a bare write to DATA goes to the last pair's address; SetUp10Mbps
// builds on that twice.
void WriteIndirect(IEEE_PHY* phy, std::initializer_list<INDIRECT_WRITE> writes) {
    for (const INDIRECT_WRITE& write : writes) {
        phy->Play({Put(ADDRESS, write.Address), Put(DATA, write.Value)});
    }
}

// Null for an unknown Id: the set-up then reports VEK_NOT_IMPLEMENTED and the stop does nothing.
const MODEL* ModelOf(const IEEE_PHY& phy) {
    for (const MODEL& model : kModels) {
        if (model.Id == phy.Id) return &model;
    }
    return nullptr;
}

// Zeroes the model's six indirect addresses before a test chooses its own values. The last line
// uses two addresses common to all models and leaves ADDRESS at 0x9410, so a set-up has to name
// its address before it writes DATA.
void Prepare(IEEE_PHY* phy, const MODEL& m) {
    WriteIndirect(phy, {{m.A2, 3}, {m.A2, 0}, {m.A1, 4}, {m.A1, 0}});
    WriteIndirect(phy, {{m.A3, 0}, {m.A4, 0}, {m.A6, 0}, {m.A5, 0}});
    phy->Write(LOOPBACK_CONTROL, m.LoopbackControl);
    phy->Play({m.Id == VEK_PHY_ID_K467 ? Put(CONTROL_2, 0x840E) : Set(CONTROL_2, 0x0004)});
    WriteIndirect(phy, {{0x940E, 1}, {0x9410, 3}});
}

void SetUp10Mbps(IEEE_PHY* phy, const MODEL& m) {
    // Clears auto-negotiation and both speed bits and sets loopback, which gives 10 Mb/s whatever
    // the PHY ran before.
    phy->Play({Change(CONTROL, 0x3040, 0x4000)});
    WriteIndirect(phy, {{m.A3, 1}, {m.A4, 1}, {m.A5, 3}, {m.A5, 0}});
    for (const auto& row : kGeneratorTests) {
        if (row.Test != phy->Test) continue;
        phy->Write(DATA, row.Pattern);  // the address is still A5
        WriteIndirect(phy, {{m.A6, row.Length}, {m.A1, 3}});
        // ADDRESS now names A1, so this 0 ends what the 3 began. Test 2 writes 1 to A5, 0x002E to
        // A6 and 3 to A1, waits 100 ms and writes 0 to A1.
        phy->Play({Pause(row.PauseMs), Put(DATA, 0)});
    }
    if (phy->Test == 4) phy->Write(CONTROL, 0);
    if (phy->Test == 6) phy->Play(kTest6);
    // Reported after the common steps have run; Done stays true.
    if (phy->Test == 7) phy->Status = VEK_NOT_IMPLEMENTED;
    if (phy->Test == 8) {
        (void)VekSetTransmitUnit(phy->Handle, 1);
        phy->Play({Clear(CONTROL, 0x1100)});
        WriteIndirect(phy, {{m.A1, 0}});
    }
}

void SetUp100Mbps(IEEE_PHY* phy, const MODEL& m) {
    // 100 Mb/s in loopback. The tests below refine it, 11 by adding full duplex.
    phy->Write(CONTROL, 0x6000);
    if (phy->Test == 10) WriteIndirect(phy, {{m.A2, 3}});
    if (phy->Test == 11) phy->Write(CONTROL, 0x6100);
    if (phy->Test == 12) WriteIndirect(phy, {{m.A2, 1}});
    if (phy->Test == 13) phy->Play(kTest13);
    if (phy->Test == 14) phy->Play(kTest14);
}

}  // namespace

// Prepare runs for any test on a known model, but Done becomes true for tests 1 to 14 alone, so a
// gigabit test ends with VEK_NOT_IMPLEMENTED.
void IeeeSetupK367(IEEE_PHY* phy) {
    if (const MODEL* model = ModelOf(*phy)) {
        Prepare(phy, *model);
        phy->Done = IeeeIs10Mbps(phy->Test) || IeeeIs100Mbps(phy->Test);
        if (IeeeIs10Mbps(phy->Test)) SetUp10Mbps(phy, *model);
        if (IeeeIs100Mbps(phy->Test)) SetUp100Mbps(phy, *model);
    }
    if (!phy->Done) phy->Status = VEK_NOT_IMPLEMENTED;
}

void IeeeStopK367(IEEE_PHY* phy) {
    const MODEL* model = ModelOf(*phy);
    if (model == nullptr) return;
    // A5 holds the 10 Mb/s pattern and A2 the 100 Mb/s one; both are cleared because the stop does
    // not look at which test ran. A1 needs no step, as the set-up has already put it back to 0.
    for (const uint32_t address : {model->A5, model->A2}) {
        phy->Play({Put(Phy(ADDRESS.Number), address), Put(Phy(DATA.Number), 0)});
    }
}
