/*
 * Drives the mailbox protocols on a modelled machine: first a physical and a virtual function
 * joined by JORSK_PAIR, then a physical function and a modelled switch manager. Nothing moves by
 * itself, so the tests call the passes of each side and then look at registers, states, counters
 * and the messages that came through. Where streams are compared, `Record` replaces a mailbox's
 * handlers and collects its messages in `arrived`, so it has to run before the first of them is
 * sent. Faulty peers are played by writing raw headers, with CRCs from the bitwise `WithCrc` here.
 * The random runs have fixed seeds and repeat exactly.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "module6/hardware/jorsk_pair_fixture.h"
#include "testing/trace_fixture.h"

namespace {

using enum jorsk_mbx_state;
using MESSAGES = std::vector<WORDS>;

// In the physical function's registers.
constexpr uint32_t kPfHeader = 0x18010;
// Eight words behind the other half: a header and seven data words.
constexpr uint32_t kVfHeader = 0x18018;
// The manager writes its header here, and the function writes the one below.
constexpr uint32_t kManagerHeader = 0x18400;
constexpr uint32_t kOwnHeader = 0x18600;

// Global and keyed by mailbox, because a handler is a plain function pointer and cannot capture a
// list.
std::map<const jorsk_mbx_info*, MESSAGES> arrived;

// Keeps every message that arrives.
void Record(jorsk_mbx_info* mailbox) {
    // The end row alone, so every message falls to it whatever its id.
    static constexpr jorsk_message_handler kKeepAll[] = {
        {JORSK_TLV_END, nullptr,
         [](jorsk_hw*, const uint32_t* const* results, jorsk_mbx_info* at) {
             // In this row results[0] points to the message itself. It is copied out because the
             // receive FIFO is used again.
             arrived[at].emplace_back(results[0], results[0] + jorsk_tlv_words(*results[0]));
             return JORSK_SUCCESS;
         }},
    };
    ASSERT_EQ(mailbox->ops.register_handlers(mailbox, kKeepAll), JORSK_SUCCESS);
    // A mailbox of an earlier test may have had the same address.
    arrived[mailbox].clear();
}

// One that nobody has a handler for.
WORDS Message(uint32_t words, uint32_t number = 0) {
    // The length above bit 22 counts the words after the header: ten words give 0x0241'0077. The
    // others mix `number` with their position, so a lost, repeated or swapped word shows.
    WORDS message = {(words - 1) << 22 | 0x1'0077};
    while (message.size() < words)
        message.push_back(number * 0x1'0001 + message.size() * 0x9E37'79B9);
    return message;
}

// Bit by bit, over the data and the header's low half.
uint32_t WithCrc(const WORDS& data, uint32_t header) {
    // Uses no table, so that a mistake in the driver's table cannot hide in the expected values.
    uint32_t crc = 0xFFFF;
    const auto feed = [&](uint32_t word, int bits) {
        for (int bit = 0; bit < bits; ++bit)
            crc = crc >> 1 ^ ((crc ^ word >> bit) & 1 ? 0xAC9A : 0);
    };
    for (const uint32_t word : data) feed(word, 32);
    // The high half has to be 0 when it is passed in; it receives the CRC.
    feed(header, 16);
    return crc << 16 | header;
}

// ---- Between two functions

TEST(JorskMailbox, AMessagePassesInChunksUnderOneCrc) {
    JORSK_PAIR pair;
    jorsk_mbx_info* mailbox = &pair.Info.mailbox;
    const WORDS message = Message(10);
    // Before the first connect nothing can be queued.
    EXPECT_EQ(mailbox->ops.enqueue_message(pair.Pf, mailbox, message.data()),
              JORSK_FAIL_MBX_UNUSABLE);
    // Leaves only the writes of the connect itself in the log.
    MachineClearLog();
    ASSERT_EQ(mailbox->ops.connect(pair.Pf, mailbox), JORSK_SUCCESS);
    // The order is part of the protocol: a disconnect header in the peer's half, the own connect
    // header, then one write to the control register.
    EXPECT_EQ(pair.Writes(),
              (REGISTER_WRITES{
                  {kVfHeader, WithCrc({}, 0x11D)}, {kPfHeader, 0x7F'010C}, {0x18801, 0x3A}}));
    EXPECT_EQ(mailbox->ops.connect(pair.Pf, mailbox), JORSK_FAIL_MBX_BUSY);
    // While connecting, the queue is empty and yet reports no room.
    EXPECT_TRUE(mailbox->ops.tx_is_empty(mailbox));
    EXPECT_FALSE(mailbox->ops.tx_has_room(mailbox, 1));
    ASSERT_EQ(pair.Vf->mailbox.ops.connect(pair.Vf, &pair.Vf->mailbox), JORSK_SUCCESS);
    pair.Exchange();
    Record(&pair.Vf->mailbox);

    ASSERT_EQ(mailbox->ops.enqueue_message(pair.Pf, mailbox, message.data()), JORSK_SUCCESS);
    // Type 8, head 1 and tail 8: seven words from position 1. The CRC covers those seven, not the
    // whole message.
    EXPECT_EQ(pair.Register(kPfHeader), WithCrc({message.begin(), message.begin() + 7}, 0x188));
    EXPECT_EQ(pair.Register(kPfHeader + 7), message[6]);
    EXPECT_EQ(pair.VfPass(), JORSK_SUCCESS);
    EXPECT_EQ(pair.Register(0x18801), 0x30u);  // acknowledged
    EXPECT_EQ(pair.PfPass(), JORSK_SUCCESS);
    // The last three words move the tail from 8 to 11, while the CRC now runs over all ten.
    EXPECT_EQ(pair.Register(kPfHeader), WithCrc(message, 0x1B8));
    // Position 8 falls on the first data word again.
    EXPECT_EQ(pair.Register(kPfHeader + 1), message[7]);
    pair.Exchange(2);
    EXPECT_EQ(arrived[&pair.Vf->mailbox], MESSAGES{message});
    // Once acknowledged, the message has left the whole FIFO free.
    EXPECT_TRUE(mailbox->ops.tx_has_room(mailbox, 512));
    EXPECT_EQ(mailbox->counters.tx_words, 10u);
}

TEST(JorskMailbox, MessagesArriveWholeAndInOrderAtAnyPace) {
    JORSK_PAIR pair;
    pair.Connect();
    const struct {
        jorsk_hw* hw;
        jorsk_mbx_info* mailbox;
    } sides[] = {{pair.Pf, &pair.Info.mailbox}, {pair.Vf, &pair.Vf->mailbox}};
    MESSAGES sent[2];
    for (const auto& side : sides) Record(side.mailbox);
    std::mt19937 random(3);
    // Long enough for the FIFOs' 16-bit positions to wrap.
    for (uint32_t step = 0; step < 100'000; ++step) {
        // One side at random makes a pass, so either may run several times before the other
        // answers.
        const uint32_t who = random() % 2;
        const auto [hw, mailbox] = sides[who];
        ASSERT_EQ(mailbox->ops.process(hw, mailbox), JORSK_SUCCESS);
        // At most 122 words, within the 127 that each side offers in its connect header.
        const auto words = static_cast<uint16_t>(1 + random() % 122);
        if (random() % 16 != 0 || !mailbox->ops.tx_has_room(mailbox, words)) continue;
        sent[who].push_back(Message(words, step));
        ASSERT_EQ(mailbox->ops.enqueue_message(hw, mailbox, sent[who].back().data()),
                  JORSK_SUCCESS);
    }
    // A full FIFO of 512 words needs at least 74 chunks of seven, so 80 rounds leave some to
    // spare.
    pair.Exchange(80);
    // More than 65,536 words sent proves that the positions did wrap.
    EXPECT_GT(pair.Info.mailbox.counters.tx_words, 0x1'0000u);
    // What one side recorded is what the other sent, hence the crossed indices.
    EXPECT_TRUE(arrived[sides[0].mailbox] == sent[1]);
    EXPECT_TRUE(arrived[sides[1].mailbox] == sent[0]);
}

// Both sides have their usual handlers.
void ExpectTestMessagesPass(JORSK_PAIR& pair) {
    uint32_t message[JORSK_TEST_MESSAGE_WORDS];
    ASSERT_EQ(jorsk_tlv_msg_test_create(message, 0xFF'FFFF), JORSK_SUCCESS);
    // Starts from 1 so that the 0 expected below must come from the handlers.
    pair.Info.mailbox.test_result = pair.Vf->mailbox.test_result = 1;
    ASSERT_EQ(jorsk_send(pair.Vf, message), JORSK_SUCCESS);
    ASSERT_EQ(pair.Info.mailbox.ops.enqueue_message(pair.Pf, &pair.Info.mailbox, message), 0);
    pair.Exchange(12);
    EXPECT_EQ(pair.Info.mailbox.test_result, 0);
    EXPECT_EQ(pair.Vf->mailbox.test_result, 0);
}

TEST(JorskMailbox, AWrongHeaderIsAnsweredWithItsCodeAndTheConnectionRecovers) {
    // After connecting, both sides stand at position 1, so 0x118 would be a correct empty data
    // header and each case departs from a correct header in one respect. In 0x1FC1'0000 the length
    // is 127 words after the header, 128 in all and one more than the FIFO's limit. The changed
    // word has a CRC made for 0x1'0001 while the register holds 0x1'0003.
    struct {
        const char* what;
        uint32_t header;
        uint32_t first_word;
        int32_t status;
    } const cases[] = {
        {"reserved bits", WithCrc({}, 0x1118), 0, -498},
        {"unknown type", WithCrc({}, 0x119), 0, -503},
        {"head 0", WithCrc({}, 0x018), 0, -506},
        {"head of what was not sent", WithCrc({}, 0x218), 0, -506},
        {"tail 15", WithCrc({}, 0x1F8), 0, -507},
        {"eight words", WithCrc({}, 0x198), 0, -507},
        {"disconnect with data", WithCrc({}, 0x12D), 0, -507},
        {"disconnect with wrong CRC", 0x11D, 0, -497},
        {"changed word", WithCrc({0x1'0001}, 0x128), 0x1'0003, -497},
        {"message of 128 words", WithCrc({0x1FC1'0000}, 0x128), 0x1FC1'0000, -501},
        {"message of 4095 bytes", WithCrc({0xFFF1'0000}, 0x128), 0xFFF1'0000, -501},
        {"connect with size 64", 0x40'010C, 0, -501},
        {"connect with size 3", 0x3'010C, 0, -501},
        {"connect with a tail", 0x7F'011C, 0, -507},
        {"error with head 15", 0xF0E, 0, -506},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // A new pair for each case, so no case inherits the positions or CRCs of another.
        JORSK_PAIR pair;
        pair.Connect();
        pair.SetRegister(kVfHeader, c.header);
        pair.SetRegister(kVfHeader + 1, c.first_word);
        EXPECT_EQ(pair.PfPass(), c.status);
        // The mask leaves out the head, which is not under test. What remains is the code above
        // type 14: -497 gives 0xFE0F'000E.
        EXPECT_EQ(pair.Register(kPfHeader) & 0xFFFF'F0FF,
                  static_cast<uint32_t>(c.status) << 16 | 14);
        EXPECT_EQ(pair.VfPass(), JORSK_SUCCESS);
        // The error header throws the virtual function back to connecting, and the exchange below
        // completes the new handshake.
        EXPECT_EQ(pair.Vf->mailbox.state, CONNECT);
        pair.Exchange();
        // Failures of the transfer are reported by status and do not count as faulty messages.
        EXPECT_EQ(pair.Info.mailbox.counters.rx_parse_errors, 0u);
        ExpectTestMessagesPass(pair);
    }
}

TEST(JorskMailbox, ThePeersSizeDecidesWhatIsSent) {
    JORSK_PAIR pair;
    jorsk_mbx_info* mailbox = &pair.Info.mailbox;
    ASSERT_EQ(mailbox->ops.connect(pair.Pf, mailbox), JORSK_SUCCESS);
    // Both are queued while the peer's limit is still unknown, the longer one first.
    for (const uint32_t words : {64, 63}) {
        ASSERT_EQ(mailbox->ops.enqueue_message(pair.Pf, mailbox, Message(words).data()), 0);
    }
    // 255 words are more than this side's FIFO of 128, so it repeats its own offer and goes on
    // connecting.
    pair.SetRegister(kVfHeader, 0xFF'010C);
    EXPECT_EQ(pair.PfPass(), JORSK_SUCCESS);
    EXPECT_EQ(mailbox->state, CONNECT);
    // A limit of 63 is accepted. The message of 64 words is dropped and the one of 63 is just
    // short enough.
    pair.SetRegister(kVfHeader, 0x3F'010C);
    EXPECT_EQ(pair.PfPass(), JORSK_SUCCESS);
    EXPECT_EQ(mailbox->state, OPEN);
    EXPECT_EQ(mailbox->counters.tx_dropped, 1u);
    // The first word sent is the header of the second message: the first was left out whole, not
    // cut.
    EXPECT_EQ(pair.Register(kPfHeader + 1), Message(63)[0]);
}

TEST(JorskMailbox, AnErrorCostsOnlyTheMessageThatWasBegun) {
    JORSK_PAIR pair;
    pair.Connect();
    Record(&pair.Info.mailbox);
    // The first message takes three chunks and so is under way when the error strikes; the second
    // waits behind it.
    for (const uint32_t words : {20, 3}) ASSERT_EQ(jorsk_send(pair.Vf, Message(words).data()), 0);
    pair.Exchange(1);
    // Inverts a data word but leaves the header, so that just the CRC can notice.
    pair.SetRegister(kVfHeader + 2, ~pair.Register(kVfHeader + 2));
    EXPECT_EQ(pair.PfPass(), JORSK_FAIL_MBX_CRC);
    EXPECT_EQ(pair.VfPass(), JORSK_SUCCESS);
    pair.Exchange();
    EXPECT_EQ(arrived[&pair.Info.mailbox], MESSAGES{Message(3)});
    // The message that was begun is given up, not sent again, and the sender counts it.
    EXPECT_EQ(pair.Vf->mailbox.counters.tx_dropped, 1u);
}

TEST(JorskMailbox, AFullFifoIsWaitedForOnce) {
    JORSK_PAIR pair;
    pair.Connect();
    const auto send = [&](uint32_t words, jorsk_status status) {
        return MillisecondsOf(
            [&] { EXPECT_EQ(jorsk_send(pair.Vf, Message(words).data()), status); });
    };
    // Longer than the whole FIFO, so waiting could not help and the refusal is immediate.
    EXPECT_EQ(send(513, JORSK_FAIL_MBX_SIZE), 0u);
    // Five times 100 words leave room for 12, as the other side makes no pass. Thirteen therefore
    // have to wait and twelve still fit.
    for (int n = 0; n < 5; ++n) EXPECT_EQ(send(100, JORSK_SUCCESS), 0u);
    EXPECT_NEAR(send(13, JORSK_FAIL_MBX_FULL), 1020, 20);
    // The retries are used up and only a new connect refills them, so the second refusal takes no
    // time.
    EXPECT_EQ(send(13, JORSK_FAIL_MBX_FULL), 0u);
    EXPECT_EQ(send(12, JORSK_SUCCESS), 0u);
    EXPECT_EQ(pair.Vf->mailbox.counters.tx_busy, 2u);
}

TEST(JorskMailbox, EitherSideMayLeaveAndComeBack) {
    JORSK_PAIR pair;
    pair.Connect();
    // Both rounds use the same pair, so the second starts from a connection that was already made
    // anew.
    for (const bool physical : {false, true}) {
        jorsk_hw* hw = physical ? pair.Pf : pair.Vf;
        jorsk_mbx_info* mailbox = physical ? &pair.Info.mailbox : &pair.Vf->mailbox;
        // Thirty words do not pass in one exchange, so the side leaves with a message under way.
        ASSERT_EQ(mailbox->ops.enqueue_message(hw, mailbox, Message(30).data()), JORSK_SUCCESS);
        pair.Exchange(1);
        mailbox->ops.disconnect(hw, mailbox);
        EXPECT_EQ(mailbox->state, CLOSED);
        EXPECT_TRUE(mailbox->ops.tx_is_empty(mailbox));
        // The side that left takes its header back.
        EXPECT_EQ(pair.Register(physical ? kPfHeader : kVfHeader), 0u);
        pair.Exchange();
        ASSERT_EQ(mailbox->ops.connect(hw, mailbox), JORSK_SUCCESS);
        // The side that stayed must accept the new connect without reporting an error.
        EXPECT_EQ(physical ? pair.VfPass() : pair.PfPass(), JORSK_SUCCESS);
        pair.Exchange();
        ExpectTestMessagesPass(pair);
    }
}

TEST(JorskMailbox, APeersDisconnectHeaderEndsTheConnection) {
    JORSK_PAIR pair;
    pair.Connect();
    pair.SetRegister(kVfHeader, WithCrc({}, 0x11D));
    EXPECT_EQ(pair.PfPass(), JORSK_SUCCESS);
    // An open mailbox does not close when its peer leaves; it offers a new handshake.
    EXPECT_EQ(pair.Register(kPfHeader), 0x7F'010Cu);
    pair.Exchange();

    // With the peer's disconnect already in the register, leaving finds its answer at once and
    // need not wait out its limit.
    pair.SetRegister(kVfHeader, WithCrc({}, 0x11D));
    const uint64_t start = MachineTime();
    pair.Info.mailbox.ops.disconnect(pair.Pf, &pair.Info.mailbox);
    EXPECT_LT(MachineTime() - start, 38u);
}

TEST(JorskMailbox, RefusesDisorderedHandlers) {
    static constexpr jorsk_attribute_rule kTwice[] = {{1, 2, 0}, {1, 2, 0}, {JORSK_TLV_END, 0, 0}};
    static constexpr jorsk_attribute_rule kTooHigh[] = {{32, 2, 0}, {JORSK_TLV_END, 0, 0}};
    constexpr auto any = jorsk_tlv_msg_error;
    constexpr jorsk_message_handler kEnd = {JORSK_TLV_END, nullptr, any};
    // Each table breaks one rule: a row without handler, a message id twice, an attribute id
    // twice, an attribute id of 32, and an end row without handler.
    const jorsk_message_handler tables[][3] = {
        {{1, nullptr, nullptr}, kEnd},
        {{2, nullptr, any}, {2, nullptr, any}, kEnd},
        {{1, kTwice, any}, kEnd},
        {{1, kTooHigh, any}, kEnd},
        {{JORSK_TLV_END, nullptr, nullptr}},
    };
    JORSK_PAIR pair;
    for (const auto& table : tables) {
        EXPECT_EQ(jorsk_pfvf_mbx_init(pair.Pf, &pair.Info.mailbox, table, 1), JORSK_FAIL_PARAMETER);
    }
    // Index 64 is refused before the handlers are looked at, so null does no harm here.
    EXPECT_EQ(jorsk_pfvf_mbx_init(pair.Pf, &pair.Info.mailbox, nullptr, 64),
              JORSK_FAIL_MBX_UNUSABLE);
}

// The buffers lie inside the record, where the sanitizer does not guard them.
void ExpectWithinBuffers(const jorsk_mbx_info& m) {
    // Message and beginning are measured from the start of the buffer, so the sum must not pass
    // its 128 words.
    ASSERT_LE(m.rx.tail + m.pushed, 128);
    // The cast keeps the difference right after a wrap: tail 5 and head 65530 give 11, where int
    // arithmetic gives a negative number.
    ASSERT_LE(static_cast<uint16_t>(m.tx.tail - m.tx.head), 512);
    // What is acknowledged or under way must lie within what is queued.
    ASSERT_LE(m.pulled + m.tail_length, static_cast<uint16_t>(m.tx.tail - m.tx.head));
}

TEST(JorskMailbox, ARandomPeerGetsOnlyTheKnownAnswers) {
    JORSK_PAIR pair;
    pair.Connect();
    jorsk_mbx_info* mailbox = &pair.Info.mailbox;
    std::mt19937 random(4);
    std::set<int32_t> statuses;
    for (int step = 0; step < 30'000; ++step) {
        if (mailbox->ops.tx_has_room(mailbox, 100) && random() % 8 == 0) {
            (void)mailbox->ops.enqueue_message(pair.Pf, mailbox, Message(1 + random() % 20).data());
        }
        // An honest side keeps the CRC right; what it sends, and some of its headers, are not.
        if (pair.Vf->mailbox.ops.tx_has_room(&pair.Vf->mailbox, 200) && random() % 4 == 0) {
            // The mask keeps most lengths and ids small, so that many messages get past the first
            // checks.
            WORDS words(200);
            for (uint32_t& word : words) word = random() & 0x00F1'000F;
            // Sometimes the length rises to as much as 191 words, past the receiver's limit but
            // within the 200 words provided.
            if (random() % 32 == 0) words[0] |= random() % 192 << 22;
            (void)jorsk_send(pair.Vf, words.data());
        }
        (void)pair.VfPass();
        if (random() % 8 == 0) {
            // Half the time the header is hit, otherwise any of the eight words of that half.
            const uint32_t reg = kVfHeader + (random() % 2 ? 0 : random() % 8);
            // Changes one group of four bits at most; when the random value is 0, nothing changes.
            pair.SetRegister(reg, pair.Register(reg) ^ (random() & 0xF) << random() % 8 * 4);
        }
        statuses.insert(pair.PfPass());
        ASSERT_NO_FATAL_FAILURE(ExpectWithinBuffers(*mailbox));
        ASSERT_NO_FATAL_FAILURE(ExpectWithinBuffers(pair.Vf->mailbox));
    }
    // Equality works both ways: no other status may appear, and each of these must have occurred.
    EXPECT_EQ(statuses, (std::set<int32_t>{-507, -506, -503, -501, -498, -497, 0}));
    // Shows that the connection kept recovering and real messages got through between the errors.
    EXPECT_GT(mailbox->counters.rx_messages, 1000u);
    EXPECT_GT(mailbox->counters.tx_messages, 100u);
}

// ---- To the switch manager

// How many calls it takes.
int BringHostUp(jorsk_hw* hw) {
    bool ready = false;
    int calls = 0;
    // Gives up after 20 calls, which the callers' limits then report as a failure. The delay lets
    // the manager answer between two calls.
    for (; !ready && calls < 20; ++calls) {
        EXPECT_EQ(hw->mac.ops.get_host_state(hw, &ready), JORSK_SUCCESS);
        MachineDelay(100);
    }
    return calls;
}

TEST(JorskManager, TheHostComesUpWithOrWithoutOne) {
    for (const bool test_platform : {false, true}) {
        JORSK_OPEN_BENCH bench(test_platform ? "platform=1" : "");
        jorsk_hw* hw = bench.Hw();
        // Set beforehand, so that the false expected below must have been written by the call.
        bool ready = true;
        EXPECT_EQ(hw->mac.ops.get_host_state(hw, &ready), JORSK_FAIL_HOST_NOT_READY);
        EXPECT_FALSE(ready);

        MachineClearLog();
        ASSERT_EQ(hw->mailbox.ops.connect(hw, &hw->mailbox), JORSK_SUCCESS);
        REGISTER_WRITES writes = {{kOwnHeader, 0x1'0001}, {0x18842, 0x3A}};
        // On the test platform the function first fills in the manager's half itself, since nobody
        // else will.
        if (test_platform)
            writes.insert(writes.begin(), {{kManagerHeader, 0x1'0001}, {0x18842, 0x100}});
        EXPECT_EQ(bench.Writes(), writes);
        EXPECT_LE(BringHostUp(hw), 4);
        EXPECT_EQ(hw->mac.dglort_map, 0xFF00'7000u);
        // The flag serves as a count: one bare map request reached the manager, or none on the
        // test platform, though the map is the same in both.
        EXPECT_EQ(JorskModelManager(bench.Device).Received, MESSAGES(!test_platform, {0x1'0100}));

        ASSERT_EQ(jorsk_call_start_hw(hw), JORSK_SUCCESS);
        // Starting the hardware takes readiness away again, even though the map is already known.
        EXPECT_EQ(hw->mac.ops.get_host_state(hw, &ready), JORSK_FAIL_HOST_NOT_READY);
        bench.SetRegister(0x8006, 0x4000);
        EXPECT_EQ(BringHostUp(hw), 1);
        bench.SetRegister(0x20C4, 0);
        ready = true;
        // Here not being ready is no error: the call succeeds and just clears the flag.
        EXPECT_EQ(hw->mac.ops.get_host_state(hw, &ready), JORSK_SUCCESS);
        EXPECT_FALSE(ready);

        const uint64_t start = MachineTime();
        hw->mailbox.ops.disconnect(hw, &hw->mailbox);
        EXPECT_LT(MachineTime() - start, 200u);  // it was answered
        EXPECT_EQ(bench.Register(kOwnHeader), 0u);
        // The same record must be able to connect again after it was closed.
        ASSERT_EQ(hw->mailbox.ops.connect(hw, &hw->mailbox), JORSK_SUCCESS);
        ServeManager(hw);
        EXPECT_EQ(hw->mailbox.state, OPEN);
    }
}

TEST(JorskManager, MessagesArriveWholeAndInOrderRoundTheRing) {
    JORSK_OPEN_BENCH bench;
    ConnectManager(bench);
    jorsk_hw* hw = bench.Hw();
    Record(&hw->mailbox);
    MESSAGES sent, sent_by_manager;
    std::mt19937 random(5);
    for (uint32_t step = 0; step < 1500; ++step) {
        for (uint32_t n = random() % 3; n > 0; --n) {
            // Odd steps send up to 8 words and even ones up to 510, so short and long messages
            // meet the end of the ring at varying places.
            sent.push_back(Message(1 + random() % (step % 2 ? 8 : 510), step));
            ASSERT_EQ(jorsk_send(hw, sent.back().data()), JORSK_SUCCESS);
        }
        // The manager sends in bursts of eight, none longer than the 127 words that the receive
        // FIFO takes.
        for (uint32_t n = step % 8 == 0 ? 8 : 0; n > 0; --n) {
            sent_by_manager.push_back(Message(1 + random() % 127, step));
            JorskModelManagerSends(bench.Device, sent_by_manager.back());
        }
        ServeManager(hw, 1);
    }
    ServeManager(hw, 20);
    EXPECT_TRUE(JorskModelManager(bench.Device).Received == sent);
    EXPECT_TRUE(arrived[&hw->mailbox] == sent_by_manager);
}

TEST(JorskManager, AWrongHeaderIsAnsweredWithAnErrorAndANewHandshake) {
    // The function's tail is 2 and its head 12.
    struct {
        // The head is in the high half, the version in bits 12 to 15 and the tail below:
        // 0x0002'100C is head 2, version 1 and tail 12. An error sets 0x1000 in the high half.
        const char* what;
        uint32_t header;
        int32_t status;
    } const cases[] = {
        {"version 2", 0x0002'200C, -504},
        {"head 0", 0x0000'100C, -506},
        {"head 512", 0x0200'100C, -506},
        {"head of what was not sent", 0x0003'100C, -506},
        {"tail 0", 0x0002'1000, -507},
        {"tail 512", 0x0002'1200, -507},
        {"message of 128 words", 0x0002'100D, -501},
        {"its own error", 0x1002'100C, 0},
        {"it has started anew", 0x0001'0001, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        JORSK_OPEN_BENCH bench;
        ConnectManager(bench);
        jorsk_hw* hw = bench.Hw();
        MachineDelay(100);
        // Makes sure of the starting point, as each case is a small change to this header.
        ASSERT_EQ(bench.Register(kManagerHeader), 0x0002'100Cu);
        bench.SetRegister(kManagerHeader, c.header);
        // Position 12 is where the function reads next. The word counts just in the case whose
        // tail is 13.
        bench.SetRegister(kManagerHeader + 12, 0x1FC1'0000);
        EXPECT_EQ(hw->mailbox.ops.process(hw, &hw->mailbox), c.status);
        // Both answers start again from head 1 and tail 1; after a failure the error mark is
        // added.
        EXPECT_EQ(bench.Register(kOwnHeader), c.status != 0 ? 0x1001'0001u : 0x1'0001u);
        ServeManager(hw);
        EXPECT_EQ(jorsk_update_xcast_mode_pf(hw, 0x70FF, 2), JORSK_SUCCESS);
        ServeManager(hw);
        // The request shows the layout of a number attribute: message header, attribute header,
        // then mode 2 above glort 0x70FF.
        EXPECT_EQ(JorskModelManager(bench.Device).Received,
                  (MESSAGES{{0x0081'0001, 0x0040'0002, 0x0002'70FF}}));
    }
}

TEST(JorskManager, ARandomOneGetsOnlyTheKnownAnswers) {
    JORSK_OPEN_BENCH bench;
    ConnectManager(bench);
    jorsk_hw* hw = bench.Hw();
    std::mt19937 random(6);
    std::set<int32_t> statuses;
    for (int step = 0; step < 10'000; ++step) {
        if (hw->mailbox.ops.tx_has_room(&hw->mailbox, 100)) {
            (void)jorsk_send(hw, Message(1 + random() % 60).data());
            // Mostly ids made of the bits 0x400, 0x100, 2 and 1 and lengths up to three words,
            // near enough to real messages to reach the handlers. One word in 64 is wholly random.
            WORDS words(1 + random() % 8);
            for (uint32_t& word : words)
                word = random() & (random() % 64 ? 0x00C1'0503 : UINT32_MAX);
            JorskModelManagerSends(bench.Device, words);
        }
        MachineDelay(100);
        if (random() % 8 == 0) {
            // Flips a single bit of the header.
            bench.SetRegister(kManagerHeader, bench.Register(kManagerHeader) ^ 1u << random() % 32);
        }
        statuses.insert(hw->mailbox.ops.process(hw, &hw->mailbox));
        ASSERT_NO_FATAL_FAILURE(ExpectWithinBuffers(hw->mailbox));
    }
    // There is a version error in place of the CRC error of the other protocol.
    EXPECT_EQ(statuses, (std::set<int32_t>{-507, -506, -504, -501, 0}));
    EXPECT_GT(hw->mailbox.counters.rx_parse_errors, 1000u);
}

TEST(JorskManager, ItsMessagesAreCheckedBeforeTheyCount) {
    struct {
        // Refused are a glort bit outside the mask, a mask with a gap, a mask without its top bit,
        // an empty mask, VLAN 4096 and a port outside the map. The last row must stay last: its
        // map matches glort 0x1234 alone, and the requests below depend on that.
        uint32_t id, value;
        bool accepted;
    } const cases[] = {
        {0x100, 0xFF00'7001, false}, {0x100, 0xF0F0'7000, false}, {0x100, 0x7F00'7000, false},
        {0x100, 0x0000'0000, false}, {0x400, 0x1000'7001, false}, {0x400, 0x0005'7100, false},
        {0x400, 0x0FFF'70FF, true},  {0x100, 0xFFFF'1234, true},
    };
    JORSK_OPEN_BENCH bench;
    ConnectManager(bench);
    jorsk_hw* hw = bench.Hw();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        const bool is_map = c.id == 0x100;
        const auto kept = [&] { return is_map ? hw->mac.dglort_map : hw->mac.default_vlan; };
        const uint32_t before = kept();
        // Cleared for each case, so the count below is 0 or 1.
        hw->mailbox.counters = {};
        // Two words follow the message header: the attribute's header, for attribute 1 or 13 with
        // four bytes, and the value.
        JorskModelManagerSends(bench.Device,
                               {0x0081'0000 | c.id, is_map ? 0x40'0001u : 0x40'000Du, c.value});
        ServeManager(hw);
        EXPECT_EQ(hw->mailbox.counters.rx_parse_errors, !c.accepted);
        EXPECT_EQ(kept(), !c.accepted ? before : is_map ? c.value : c.value >> 16);
    }

    // The model returns this record in its replies; the last check finds it in the function's
    // copy.
    JorskModelManager(bench.Device).ErrorRecord[6] = 42;
    // With no ports the glort is not looked at. With one, the same glort is refused.
    EXPECT_EQ(jorsk_update_lport_state_pf(hw, 0x1235, 0, true), JORSK_SUCCESS);
    EXPECT_EQ(jorsk_update_lport_state_pf(hw, 0x1235, 1, true), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(jorsk_update_xcast_mode_pf(hw, 0x1234, 4), JORSK_FAIL_PARAMETER);
    EXPECT_EQ(jorsk_update_lport_state_pf(hw, 0x1234, 3, true), JORSK_SUCCESS);
    JorskModelManagerSends(bench.Device, Message(2));
    // Id 119 is the 0x77 that `Message` puts into its header.
    EXPECT_NE(HardwareTraceOf([&] {
                  ServeManager(hw);
              }).find("jorsk_tlv_msg_error: Unknown message ID 119\n"),
              std::string::npos);
    // The refused requests were not sent: the manager has seen just the one for three ports from
    // glort 0x1234.
    EXPECT_EQ(JorskModelManager(bench.Device).Received,
              (MESSAGES{{0x0081'0200, 0x0040'000C, 0x3'1234}}));
    EXPECT_EQ(hw->manager_error.words[6], 42u);
}

}  // namespace
