#include "module0/virtual/k30x_mailbox.h"

#include "module0/hardware/common/dovra_mailbox.h"
#include "module0/k30x_adapter.h"
#include "vek/registers.h"

namespace {

constexpr uint32_t MAILBOX_CAUSES = 0xC80;

constexpr uint32_t kRequestPolls = 1000;
constexpr uint32_t kMessagePolls = 501;
constexpr uint32_t kMessagePauseUs = 1000;
constexpr uint32_t kAcknowledgementPolls = 500;
constexpr uint32_t kAcknowledgementPauseUs = 5000;

struct MESSAGE {
    explicit MESSAGE(void* message)
        : Mailbox(static_cast<uint16_t*>(message)[0]),
          Length(static_cast<uint16_t*>(message)[1]),
          Words(static_cast<uint32_t*>(message) + 1) {}

    uint16_t Mailbox;
    uint16_t Length;
    uint32_t* Words;
};

VEK_STATUS InTime(bool done) { return done ? VEK_SUCCESS : VEK_TIMEOUT; }

}  // namespace

VEK_STATUS _VekK30xWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    const MESSAGE sent(message);
    return InTime(dovra_write_mbx(_VekK30xHw(handle), sent.Words, sent.Length, sent.Mailbox) ==
                  DOVRA_SUCCESS);
}

VEK_STATUS _VekK30xReadMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    const MESSAGE room(message);
    const bool requested =
        VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kRequestPolls, kMessagePauseUs, [&] {
            return _VekReadMacRegister32Value(handle, MAILBOX_CAUSES) >> room.Mailbox % 32 & 1;
        });
    return InTime(requested && dovra_read_mbx(_VekK30xHw(handle), room.Words, room.Length,
                                              room.Mailbox) == DOVRA_SUCCESS);
}

VEK_STATUS _VekK30xVirtWriteMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    dovra_hw* hw = _VekK30xHw(handle);
    const MESSAGE sent(message);
    if (dovra_write_mbx(hw, sent.Words, sent.Length, 0) != DOVRA_SUCCESS) return VEK_TIMEOUT;
    return InTime(VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kAcknowledgementPolls,
                          kAcknowledgementPauseUs,
                          [hw] { return dovra_check_for_ack(hw, 0) == DOVRA_SUCCESS; }));
}

VEK_STATUS _VekK30xVirtReadMailbox(VEK_ADAPTER_HANDLE handle, void* message) {
    if (message == nullptr) return VEK_INVALID_PARAMETER;
    dovra_hw* hw = _VekK30xHw(handle);
    const MESSAGE room(message);
    const bool arrived = VekPoll(POLL_ORDER::PAUSE_BETWEEN_READS, kMessagePolls, kMessagePauseUs,
                                 [hw] { return dovra_check_for_msg(hw, 0) == DOVRA_SUCCESS; });
    return InTime(arrived && dovra_read_mbx(hw, room.Words, room.Length, 0) == DOVRA_SUCCESS);
}
