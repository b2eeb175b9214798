// What tests change on an adapter. Each record here puts it back as it was when it was made.
#pragma once
#include "tulm/diagnostics.h"
#include "vek/device.h"
#include "vek/operations.h"

inline VEK_STATUS ReadLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    *settings = {};
    settings->Size = sizeof *settings;
    return VekGetLinkSettings(adapter->VekHandle, settings);
}

// For link settings that a test makes up: the port goes on with its own flow control.
inline void KeepFlowControl(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    VEK_LINK_SETTINGS own;
    (void)ReadLinkSettings(adapter, &own);
    settings->AutoNegAdvertisedFlowControl = own.AutoNegAdvertisedFlowControl;
}

// Nothing happens for null. A link that does not come up shows in the test that follows.
inline void ApplyLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS* settings) {
    if (settings != nullptr) (void)VekResetLink(adapter->VekHandle, settings, nullptr);
}

// For the end of a test. With settings that name none of its speeds, a port would stay in the
// test's loopback or without a link: then it gets all that it has.
void RestoreLinkSettings(const TULM_ADAPTER_NODE* adapter, VEK_LINK_SETTINGS settings);

// The link settings. Some ports keep the speed of a test even for the next program.
struct SAVED_LINK_SETTINGS {
    explicit SAVED_LINK_SETTINGS(const TULM_ADAPTER_NODE* adapter)
        : Adapter(adapter), Known(ReadLinkSettings(adapter, &Settings) == VEK_SUCCESS) {
        // Left unchanged, the loopback would be the test's.
        if (Settings.LoopbackMode == TULM_LOOPBACK_UNCHANGED)
            Settings.LoopbackMode = TULM_LOOPBACK_NONE;
    }
    ~SAVED_LINK_SETTINGS() {
        if (Known) ApplyLinkSettings(Adapter, &Settings);
    }
    SAVED_LINK_SETTINGS(const SAVED_LINK_SETTINGS&) = delete;

    const TULM_ADAPTER_NODE* const Adapter;
    VEK_LINK_SETTINGS Settings;
    const bool Known;
};

// The enabled offloads.
struct SAVED_OFFLOADS {
    explicit SAVED_OFFLOADS(const TULM_ADAPTER_NODE* adapter)
        : Handle(adapter->VekHandle), Offloads(VekGetEnabledOffloads(Handle)) {}
    ~SAVED_OFFLOADS() { (void)VekSetChecksumOffload(Handle, Offloads); }
    SAVED_OFFLOADS(const SAVED_OFFLOADS&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    const VEK_CAPABILITY_MASK Offloads;
};

// The types of the descriptors. Only legacy ones carry the VLAN tags of a transmit.
struct SAVED_DESCRIPTOR_TYPES {
    explicit SAVED_DESCRIPTOR_TYPES(const TULM_ADAPTER_NODE* adapter)
        : Handle(adapter->VekHandle),
          Transmit(VekGetTxDescriptorType(Handle)),
          Receive(VekGetRxDescriptorType(Handle)) {}
    ~SAVED_DESCRIPTOR_TYPES();
    SAVED_DESCRIPTOR_TYPES(const SAVED_DESCRIPTOR_TYPES&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    const uint32_t Transmit, Receive;
};

// The description of the last packet, and whether it has a fabric tag. Offloads that are on treat
// every frame by it, and the switch takes the tag off, so this begins with an empty one, under
// which frames leave as they are. It comes back for a packet that the caller may send again.
struct SAVED_DESCRIPTION {
    explicit SAVED_DESCRIPTION(const TULM_ADAPTER_NODE* adapter);
    ~SAVED_DESCRIPTION();
    SAVED_DESCRIPTION(const SAVED_DESCRIPTION&) = delete;

    const VEK_ADAPTER_HANDLE Handle;
    VEK_ADAPTER_CONFIGURATION Last{};
    const bool Tagged;
};

// The link settings with the port's loopback, which on most families outlives a reset. They come
// back after a test that has left others: with its speeds, the port might have no link.
struct SAVED_LOOPBACK {
    explicit SAVED_LOOPBACK(const TULM_ADAPTER_NODE* adapter);
    ~SAVED_LOOPBACK();
    SAVED_LOOPBACK(const SAVED_LOOPBACK&) = delete;

    const TULM_ADAPTER_NODE* const Adapter;
    VEK_LINK_SETTINGS Settings;
};
