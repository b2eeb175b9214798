#include "module6/hardware/jorsk_tlv.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "module6/hardware/jorsk_mbx.h"

namespace {

using WORDS = std::vector<uint32_t>;

WORDS last_reply;

// The message lies in a block of its own size, so the sanitizer sees any read behind it.
jorsk_status Deliver(const WORDS& words) {
    const jorsk_message_handler handlers[] = {
        {0, JORSK_TEST_ATTRIBUTES, jorsk_tlv_msg_test},
        {JORSK_TLV_END, nullptr, jorsk_tlv_msg_error},
    };
    static jorsk_mbx_info mailbox;
    mailbox.ops.enqueue_message = [](jorsk_hw*, jorsk_mbx_info*, const uint32_t* reply) {
        last_reply.assign(reply, reply + jorsk_tlv_words(*reply));
        return JORSK_SUCCESS;
    };
    last_reply.clear();
    return jorsk_tlv_msg_parse(nullptr, WORDS(words).data(), &mailbox, handlers);
}

WORDS TestMessage(uint32_t flags) {
    WORDS words(JORSK_TEST_MESSAGE_WORDS, 0xEEEE'EEEE);
    EXPECT_EQ(jorsk_tlv_msg_test_create(words.data(), flags), JORSK_SUCCESS);
    words.resize(jorsk_tlv_words(words[0]));
    return words;
}

TEST(JorskTlv, LaysEveryKindOfAttributeOut) {
    // clang-format off
    EXPECT_EQ(TestMessage(0x8FFE), (WORDS{
        0x0781'0000,
        0x0060'0001, 0x7372'6F6A, 0x0000'006B,
        0x0060'0002, 0x7856'3412, 0x0FED'BC9A,
        0x0010'0003, 0x87,
        0x0020'0004, 0x8765,
        0x0040'0005, 0x8765'4321,
        0x0080'0006, 0x7654'3210, 0xFEDC'BA98,
        0x0010'0007, 0xEE,
        0x0020'0008, 0xEDCC,
        0x0040'0009, 0xFEDC'A988,
        0x0080'000A, 0x6543'2110, 0xEDCB'A987,
        0x0080'000B, 0x1234'5678, 0x9ABC'DEF0,
        0x0080'000C, 0x0010'0003, 0x87,
    }));
    // clang-format on
    EXPECT_EQ(TestMessage(0x1000), WORDS{0x1'0000});  // an empty nest is left out
    EXPECT_EQ(TestMessage(UINT32_MAX).size(), JORSK_TEST_MESSAGE_WORDS);

    uint32_t message[4] = {0x1'0002};
    EXPECT_EQ(jorsk_tlv_attr_put_value(message, 1, 7, 3), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(jorsk_tlv_attr_put_le_struct(message, 1, message, 6), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(message[0], 0x1'0002u);
}

TEST(JorskTlv, EveryMessageEndsInItsStatus) {
    constexpr int32_t kNoReply = 1;
    struct {
        const char* what;
        WORDS words;
        int32_t status;
        int32_t verdict;
    } const cases[] = {
        {"all of it", TestMessage(0xFF'FFFF), 0, 0},
        {"an attribute in place of a message", {0}, -2, kNoReply},
        {"unknown message", {0x0041'0009, 0xFFFF'FFFF}, 0x7FFF'FFFF, kNoReply},
        {"a message in place of an attribute", {0x0041'0000, 0x1'000C}, -2, kNoReply},
        {"unknown attribute", {0x00C1'0000, 0x1F, 0x0010'0003, 0x86}, 0, -9},
        {"attribute 32 ends the parse", {0x00C1'0000, 0x20, 0x0010'0003, 0x86}, 0, 0},
        {"the later one counts", {0x0101'0000, 0x0010'0003, 0x86, 0x0010'0003, 0x87}, 0, 0},
        {"wrong size of a number", {0x0081'0000, 0x0020'0003, 0x87}, -2, kNoReply},
        {"structure of six bytes", {0x00C1'0000, 0x0060'000B, 0, 0}, -2, kNoReply},
        {"length of no whole words", {0x0051'0000, 0x0010'0003, 0x87}, -2, kNoReply},
        {"string behind the end", {0x0041'0000, 0x0500'0001}, -2, kNoReply},
        {"string without terminator", {0x0081'0000, 0x0040'0001, 0x7372'6F6A}, -2, kNoReply},
        {"empty string attribute", {0x0041'0000, 0x0000'0001}, -2, kNoReply},
        {"wrong VLAN", {0x00C1'0000, 0x0060'0002, 0x7856'3412, 0x0FEE'BC9A}, 0, -9},
        {"fault two levels down", {0x0101'0000, 0x00C0'000C, 0x0080'000C, 0x0010'0007, 1}, 0, -9},
        {"nested attribute too long", {0x0081'0000, 0x0040'000C, 0x0040'0005}, 0, -2},
        {"an answer is not answered", {0x0081'0000, 0x0040'000D, 5}, 0, kNoReply},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(Deliver(c.words), c.status);
        const WORDS reply = {0x0081'0000, 0x0040'000D, static_cast<uint32_t>(c.verdict)};
        EXPECT_EQ(last_reply, c.verdict == kNoReply ? WORDS() : reply);
    }

    for (const uint32_t length : {80, 81}) {
        WORDS words(2 + (length + 3) / 4);
        words[0] = static_cast<uint32_t>(words.size() - 1) << 22 | 0x1'0000;
        words[1] = length << 20 | 1;
        EXPECT_EQ(Deliver(words), length == 80 ? 0 : -2);
    }
}

TEST(JorskTlv, ReadsNoWordOutsideADamagedMessage) {
    std::mt19937 random(1);
    uint32_t answered = 0;
    for (int run = 0; run < 20'000; ++run) {
        WORDS words = TestMessage(random());
        for (uint32_t n = random() % 3; n > 0; --n) {
            words[random() % words.size()] ^= 1u
                                              << (random() % 2 ? random() % 5 : 20 + random() % 7);
        }
        words.resize(jorsk_tlv_words(words[0]));
        const jorsk_status status = Deliver(words);
        ASSERT_TRUE(status == 0 || status == -2 || status == JORSK_NOT_SUPPORTED) << status;
        answered += !last_reply.empty();
    }
    EXPECT_GT(answered, 5'000u);
    EXPECT_LT(answered, 19'000u);
}

}  // namespace
