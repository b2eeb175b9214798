// The properties of the function's main VSI, between the firmware and the adapter's MainVsi.
#pragma once
#include "module5/brenq_adapter.h"
#include "module5/firmware/brenq_admin_operations.h"

inline brenq_vsi_properties& _VekBrenqMainVsiProperties(VEK_ADAPTER_HANDLE handle) {
    return _VekBrenqInterface(handle)->MainVsi.properties;
}

inline brenq_status _VekBrenqReadMainVsi(VEK_ADAPTER_HANDLE handle) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    return _VekBrenqFirmwareResult(
        handle, [&] { return brenq_aq_get_vsi_params(&brenq->Hw, &brenq->MainVsi); });
}

// The firmware takes over the BRENQ_VSI_SECTION_ bits of `sections`.
inline brenq_status _VekBrenqUpdateMainVsi(VEK_ADAPTER_HANDLE handle, uint16_t sections) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq->MainVsi.properties.valid_sections = sections;
    return _VekBrenqFirmwareResult(
        handle, [&] { return brenq_aq_update_vsi_params(&brenq->Hw, &brenq->MainVsi); });
}

// A VEB between the main VSI and its uplink; it becomes the adapter's VebSeid.
inline brenq_status _VekBrenqAddVebAboveMainVsi(VEK_ADAPTER_HANDLE handle,
                                                uint8_t traffic_classes) {
    VEK_BRENQ_ADAPTER_INTERFACE* brenq = _VekBrenqInterface(handle);
    brenq->VebSeid = 0;
    return _VekBrenqFirmwareResult(handle, [&] {
        return brenq_aq_add_veb(&brenq->Hw, brenq->MainVsi.uplink_seid, brenq->MainVsiSeid,
                                traffic_classes, brenq->Hw.pf_number != 0, &brenq->VebSeid, false);
    });
}
