// How the diagnostics table of an open adapter gets filled by the adapter's family.
#pragma once
#include "tulm/diagnostics.h"

// Clears the table and has the family that serves the location fill it.
// TULM_FUNCTION_TABLE_INIT_FAILED, and an empty table, when that family has no diagnostics.
VEK_STATUS _TulmInitializeFunctionTable(VEK_DEVICE_LOCATION location, TULM_ADAPTER_NODE* adapter);
void _TulmClearFunctionTable(TULM_ADAPTER_NODE* adapter);

// The fills, each in its family's folder `diagnostics`.
TULM_ADAPTER_OPERATION _TulmK30xInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmK20xInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmV12xInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmLorvexInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmMoxelInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmBrenqInitializeFunctionTable;
TULM_ADAPTER_OPERATION _TulmJorskInitializeFunctionTable;
