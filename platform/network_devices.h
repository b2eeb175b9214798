// The devices of the base network drivers, as a kind of device for CreateFileA.
#pragma once
#include "platform/handles.h"

std::shared_ptr<PLATFORM_DEVICE> PlatformOpenNetworkDevice(const char* name);
