#include "module5/rdma/wardel_tables.h"

#include "module5/rdma/wardel_device.h"
#include "module5/rdma/wardel_qp.h"

namespace {

constexpr BIT_FIELD ARP_QUERY = Bits(44, 44);
constexpr BIT_FIELD ARP_PERMANENT = Bits(43, 43);
constexpr BIT_FIELD ARP_ADD = Bits(42, 42);
constexpr BIT_FIELD ARP_INDEX = Bits(11, 0);
constexpr BIT_FIELD ADDRESS_DELETE = Bits(62, 62);
constexpr BIT_FIELD ADDRESS_IGNORE_USERS = Bits(61, 61);
constexpr BIT_FIELD ADDRESS_INDEX = Bits(5, 0);
constexpr BIT_FIELD PORT_ADD = Bits(62, 62);
constexpr BIT_FIELD PUSH_FREE = Bits(62, 62);
constexpr BIT_FIELD PUSH_INDEX = Bits(9, 0);
constexpr uint32_t kLastPushPage = 4095;

constexpr BIT_FIELD HASH_MANAGE = Bits(62, 61);
constexpr BIT_FIELD HASH_IPV4 = Bits(60, 60);
constexpr BIT_FIELD HASH_VLAN_VALID = Bits(59, 59);
constexpr BIT_FIELD HASH_TYPE = Bits(44, 42);
constexpr BIT_FIELD HASH1_QP = Bits(49, 32);
constexpr BIT_FIELD HASH1_SECOND_PORT = Bits(31, 16);
constexpr BIT_FIELD HASH1_FIRST_PORT = Bits(15, 0);
constexpr BIT_FIELD HASH2_VLAN = Bits(43, 32);
constexpr BIT_FIELD HASH2_HANDLE = Bits(9, 0);
constexpr uint32_t kHashOfBothEnds = 1;

uint64_t MacWord(const uint8_t (&mac)[6]) {
    uint64_t word = 0;
    for (const uint8_t byte : mac) word = word << 8 | byte;
    return word;
}

void PutAddress(uint64_t* pair, const uint32_t* address, bool ipv4) {
    pair[0] = ipv4 ? address[0] : uint64_t{address[2]} << 32 | address[3];
    pair[1] = ipv4 ? 0 : uint64_t{address[0]} << 32 | address[1];
}

wardel_status SubmitArp(wardel_sc_cqp* cqp, const char* label, uint16_t index,
                        wardel_command_words words, uint64_t scratch, bool post) {
    if (index > MaxBits(ARP_INDEX)) return WARDEL_BAD_ARP_INDEX;
    words.header() |= index;
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_ARP, label, words, scratch, post);
}

}  // namespace

wardel_status wardel_sc_add_arp_cache_entry(wardel_sc_cqp* cqp, const wardel_arp_entry* entry,
                                            uint64_t scratch, bool post) {
    const uint64_t header =
        wardel_field(ARP_ADD, 1) | wardel_field(ARP_PERMANENT, entry->permanent);
    return SubmitArp(cqp, "ARP_CACHE_ENTRY WQE", entry->index,
                     {{0, entry->value, MacWord(entry->mac), header}}, scratch, post);
}

wardel_status wardel_sc_del_arp_cache_entry(wardel_sc_cqp* cqp, uint16_t index, uint64_t scratch,
                                            bool post) {
    return SubmitArp(cqp, "ARP_CACHE_DEL_ENTRY WQE", index, {}, scratch, post);
}

wardel_status wardel_sc_query_arp_cache_entry(wardel_sc_cqp* cqp, uint16_t index, uint64_t scratch,
                                              bool post) {
    return SubmitArp(cqp, "QUERY_ARP_CACHE_ENTRY WQE", index,
                     {{0, 0, 0, wardel_field(ARP_QUERY, 1)}}, scratch, post);
}

wardel_status wardel_sc_alloc_local_mac_ipaddr_entry(wardel_sc_cqp* cqp, uint64_t scratch,
                                                     bool post) {
    return wardel_cqp_submit(cqp, WARDEL_CQP_ALLOCATE_LOCAL_ADDRESS,
                             "ALLOCATE_LOCAL_MAC_IPADDR WQE", {}, scratch, post);
}

wardel_status wardel_sc_add_local_mac_ipaddr_entry(wardel_sc_cqp* cqp,
                                                   const wardel_local_address* entry,
                                                   uint64_t scratch, bool post) {
    const wardel_command_words words = {
        {0, 0, 0, wardel_field(ADDRESS_INDEX, entry->index), MacWord(entry->mac)}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_LOCAL_ADDRESS, "ADD_LOCAL_MAC_IPADDR WQE",
                             words, scratch, post);
}

wardel_status wardel_sc_del_local_mac_ipaddr_entry(wardel_sc_cqp* cqp, uint64_t scratch,
                                                   uint8_t index, bool ignore_ref_count,
                                                   bool post) {
    wardel_command_words words;
    words.header() = wardel_field(ADDRESS_INDEX, index) |
                     wardel_field(ADDRESS_IGNORE_USERS, ignore_ref_count) |
                     wardel_field(ADDRESS_DELETE, 1);
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_LOCAL_ADDRESS, "DEL_LOCAL_MAC_IPADDR WQE",
                             words, scratch, post);
}

wardel_status wardel_sc_manage_apbvt_entry(wardel_sc_cqp* cqp, const wardel_apbvt_entry* entry,
                                           uint64_t scratch, bool post) {
    const wardel_command_words words = {{0, 0, entry->port, wardel_field(PORT_ADD, entry->add)}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_APBVT, "MANAGE_APBVT WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_manage_push_page(wardel_sc_cqp* cqp, const wardel_push_page* page,
                                         uint64_t scratch, bool post) {
    if (page->index > kLastPushPage) return WARDEL_BAD_PUSH_PAGE;
    const wardel_command_words words = {
        {0, 0, page->handle,
         wardel_field(PUSH_INDEX, page->index) | wardel_field(PUSH_FREE, page->free)}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_PUSH_PAGE, "MANAGE_PUSH_PAGES WQE", words,
                             scratch, post);
}

wardel_status wardel_sc_manage_qhash_table_entry(wardel_sc_cqp* cqp,
                                                 const wardel_qhash_entry* entry, uint64_t scratch,
                                                 bool post) {
    wardel_command_words words;
    words.q[0] = MacWord(entry->mac);
    words.q[1] = wardel_field(HASH1_FIRST_PORT, entry->first_port) |
                 wardel_field(HASH1_QP, entry->qp_number);
    words.q[2] = wardel_field(HASH2_HANDLE, cqp->dev->handle) |
                 wardel_field(HASH2_VLAN, entry->vlan_valid ? entry->vlan_id : 0);
    PutAddress(&words.q[6], entry->first_address, entry->ipv4);
    if (entry->type == kHashOfBothEnds) {
        words.q[1] |= wardel_field(HASH1_SECOND_PORT, entry->second_port);
        PutAddress(&words.q[4], entry->second_address, entry->ipv4);
    }
    words.header() =
        wardel_field(HASH_TYPE, entry->type) | wardel_field(HASH_VLAN_VALID, entry->vlan_valid) |
        wardel_field(HASH_IPV4, entry->ipv4) | wardel_field(HASH_MANAGE, entry->manage);
    return wardel_cqp_submit(cqp, WARDEL_CQP_MANAGE_QUAD_HASH, "MANAGE_QHASH WQE", words, scratch,
                             post);
}

wardel_status wardel_sc_cqp_nop(wardel_sc_cqp* cqp, uint64_t scratch, bool post) {
    return wardel_cqp_submit(cqp, WARDEL_CQP_NOP, "NOP WQE", {}, scratch, post);
}

wardel_status wardel_sc_suspend_qp(wardel_sc_cqp* cqp, const wardel_sc_qp* qp, uint64_t scratch) {
    const wardel_command_words words = {
        {0, 0, 0, wardel_field(WARDEL_HEADER_QP_ID, qp->user.params.qp_id)}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_SUSPEND_QP, "SUSPEND_QP WQE", words, scratch, true);
}

wardel_status wardel_sc_resume_qp(wardel_sc_cqp* cqp, const wardel_sc_qp* qp, uint64_t scratch) {
    const wardel_command_words words = {
        {0, 0, qp->handle, wardel_field(WARDEL_HEADER_QP_ID, qp->user.params.qp_id)}};
    return wardel_cqp_submit(cqp, WARDEL_CQP_RESUME_QP, "RESUME_QP WQE", words, scratch, true);
}
