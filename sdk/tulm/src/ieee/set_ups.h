// The set-up and stop routines among which ieee.cpp chooses. A failed access does not end their
// sequences; most give the status of their last one.
#pragma once
#include <cstdint>

#include "ieee/ieee.h"

using IEEE_SET_UP = VEK_STATUS(TULM_ADAPTER_NODE* adapter, uint32_t test,
                               TULM_IEEE_TEST_RECORD* record);

// Fills the record for a twisted-pair test, and restarts the link at its speed.
IEEE_SET_UP GenericSetupIeeeTest;

// The 1 GbE and the 100 Mb family.
IEEE_SET_UP IeeeSetupGigabitTest;
IEEE_SET_UP IeeeSetupFastEthernetTest;
TULM_ADAPTER_OPERATION IeeeStopTwistedPairTest;

IEEE_SET_UP IeeeSetupLorvexTest;
TULM_ADAPTER_OPERATION IeeeStopLorvexTest;

IEEE_SET_UP IeeeSetupBrenqTest;
TULM_ADAPTER_OPERATION IeeeStopBrenqTest;

// The internal PHY of the embedded controllers.
IEEE_SET_UP IeeeSetupSidebandTest;
TULM_ADAPTER_OPERATION IeeeStopSidebandTest;

// Their external PHY on I2C. Search and stop give VEK_NOT_IMPLEMENTED when there is none.
VEK_STATUS IeeeFindI2cPhyAddress(TULM_ADAPTER_NODE* adapter, uint8_t* address);
IEEE_SET_UP IeeeSetupI2cPhyTest;
TULM_ADAPTER_OPERATION IeeeStopI2cPhyTest;

// The number of the adapter's PCI function.
uint32_t IeeeGetPort(const TULM_ADAPTER_NODE* adapter);
