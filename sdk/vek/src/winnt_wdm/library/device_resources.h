// The resource lists that Windows keeps in the registry, and their translated forms.
#pragma once
#include <cstdint>

#include "vek/records.h"
#include "vek/status.h"

// Replaces the record's resources and interrupt. A list that ends early gives what it holds.
void _VekFillResourcesFromList(const uint8_t* list, uint32_t length, VEK_DEVICE* device);

// The answer of VekSystemUsesTranslatedResources when the library started.
bool _VekAreResourcesTranslated();

// Replaces the resources as the bus sees them by those that the processor sees. After a failure
// the record is as it was; VEK_RESOURCE_UNAVAILABLE when the system's map does not list them.
VEK_STATUS _VekTranslateResources(VEK_DEVICE* device);
