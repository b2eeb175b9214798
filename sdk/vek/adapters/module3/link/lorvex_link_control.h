// The link of a 10 GbE port.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// The result is that of the identification, as the hardware code gave it.
VEK_STATUS _VekLorvexInitializePhy(VEK_ADAPTER_HANDLE handle);
