#include "scripts/register_script.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "adapters/adapter_fixture.h"
#include "testing/trace_fixture.h"
#include "tulm/test_support.h"

namespace {

using namespace std::string_literals;

constexpr uint32_t kPlainRegister = 0x100;

struct RegisterScript : testing::Test {
    void SetUp() override { ASSERT_EQ(listed.Open(), VEK_SUCCESS); }
    void TearDown() override { std::filesystem::remove(path); }

    const char* File(const std::string& text) {
        std::ofstream(path, std::ios::binary) << text;
        return path.c_str();
    }
    VEK_STATUS Load(const std::string& text) {
        return TulmLoadRegisterScript(adapter, File(text), &line);
    }
    VEK_STATUS Play(const std::string& text) {
        return TulmRunRegisterScriptFile(adapter, File(text), &offset, &value, &line);
    }
    uint32_t Register() { return ModelRegister(listed.Bench.Device, kPlainRegister); }

    std::string Loaded() {
        std::string all;
        for (const auto* l = adapter->RegisterScript; l != nullptr; l = l->Next) {
            char text[80];
            FormatText(text, "%u:%u,%u,%x,%x,%x;", l->Line, l->Operation, l->MemoryType, l->Offset,
                       l->Value, l->Mask);
            all += text;
        }
        return all;
    }

    LISTED_ADAPTER listed;
    TULM_ADAPTER_NODE* adapter = listed.Adapter;
    const std::string path =
        testing::TempDir() + "script-" + std::to_string(std::random_device()());
    uint32_t offset = 0;
    uint32_t value = 0;
    uint32_t line = 0;
};

TEST_F(RegisterScript, ReadsEveryFormOfLine) {
    const std::string filler(254, 'x');
    const std::pair<std::string, const char*> cases[] = {
        {"", ""},
        {"# one\n\n\r\n write csr 0 0\n\twrite phy 0x10002 aB\r\n", "5:3,2,10002,ab,ffffffff;"},
        {"read fifo 1 0\ncompare msix 2 3 anything F0 and more",
         "1:1,3,1,0,ffffffff;2:2,7,2,3,f0;"},
        {"delay 1000\n", "1:4,1,0,3e8,ffffffff;"},
        {"read pci 1 -1 " + std::string(200, 'm') + " 3\n", "1:1,6,1,ffffffff,3;"},
        {"#" + filler + "write csr 1 1\nread flash 2 0\n", "2:1,5,2,0,ffffffff;"},
        {"#" + filler + "\nread eeprom 2 0\n", "2:1,4,2,0,ffffffff;"},
    };
    for (const auto& [text, loaded] : cases) {
        SCOPED_TRACE(text);
        EXPECT_EQ(Load(text), VEK_SUCCESS);
        EXPECT_EQ(Loaded(), loaded);
    }
}

TEST_F(RegisterScript, StopsAtTheFirstWrongLineAndSaysWhy) {
    const std::pair<std::string, const char*> cases[] = {
        {"READ csr 0 0", "Unknown command 'READ' at line 3\n"},
        {"compared csr 0 0", "Unknown command 'compared' at line 3\n"},
        {"wait 10", "Unknown command 'wait' at line 3\n"},
        {"read reg 0 0", "Unknown memory type 'reg' at line 3\n"},
        {"read " + std::string(200, 'c') + " 0 0", "Unknown memory type 'cccccccc"},
        {"read csr 0", "General syntax error at line 3: 'read csr 0\n'\n"},
        {"write csr 0 0 mask", "General syntax error at line 3"},
        {"\t", "General syntax error at line 3"},
        {"delay 1000 x", "General syntax error at line 3"},
        {"delay soon", "General syntax error at line 3"},
        {"delay -1", "General syntax error at line 3"},
        {"write csr 100 100000001", "General syntax error at line 3"},
        {"write csr 100 1\0 mask 1"s, "General syntax error at line 3"},
        {"delay", ""},
    };
    for (const auto& [text, message] : cases) {
        SCOPED_TRACE(text);
        const TRACE_RECORDER trace(VEK_TRACE_ERROR);
        line = 0;
        EXPECT_EQ(Load("# first\ndelay 1\n" + text + "\ndelay 2\n"), TULM_SCRIPT_SYNTAX_ERROR);
        EXPECT_EQ(line, 3u);
        EXPECT_EQ(Loaded(), "2:4,1,0,1,ffffffff;");
        EXPECT_TRUE(trace.Has(message)) << MachineDebuggerText();
    }
}

TEST_F(RegisterScript, AnyContentLoadsOrIsASyntaxError) {
    const std::string pieces[] = {"read csr ",
                                  "write pci 1 2",
                                  "delay ",
                                  "delay 5\n",
                                  "#",
                                  " ",
                                  "\t",
                                  "\n",
                                  "\r",
                                  "0x",
                                  "-",
                                  "ff ",
                                  "%s%n",
                                  "\0"s,
                                  std::string(250, '9'),
                                  std::string(300, 'w')};
    std::mt19937 random(1);
    const TRACE_RECORDER trace(VEK_TRACE_ERROR);
    for (int round = 0; round < 2000; ++round) {
        std::string text;
        for (uint32_t count = random() % 12; count > 0; --count) {
            const bool noise = random() % 8 == 0;
            text += noise ? std::string(1, static_cast<char>(random()))
                          : pieces[random() % std::size(pieces)];
        }
        const VEK_STATUS status = Load(text);
        if (status == VEK_SUCCESS) continue;
        ASSERT_EQ(status, TULM_SCRIPT_SYNTAX_ERROR) << text;
        ASSERT_LE(line, std::ranges::count(text, '\n') + 1) << text;
    }
}

TEST_F(RegisterScript, WhatDoesNotLoadIsNotRun) {
    EXPECT_EQ(TulmRunRegisterScriptFile(adapter, File("write csr 100 1\nwrong\n"), nullptr, nullptr,
                                        nullptr),
              TULM_SCRIPT_SYNTAX_ERROR);
    EXPECT_EQ(
        TulmRunRegisterScriptFile(adapter, (path + "-missing").c_str(), nullptr, nullptr, nullptr),
        TULM_SCRIPT_SYNTAX_ERROR);
    EXPECT_EQ(TulmLoadRegisterScript(adapter, testing::TempDir().c_str(), nullptr),
              TULM_SCRIPT_SYNTAX_ERROR);
    MachineFail(MACHINE_ALLOCATION, 2);
    EXPECT_EQ(Play("write csr 100 1\ndelay 1\n"), VEK_ALLOCATION_FAILED);
    EXPECT_EQ(line, 2u);
    EXPECT_EQ(Register(), 0u);
}

TEST_F(RegisterScript, WritesUnderItsMasksAndEndsAtAFailedCompare) {
    const uint64_t start = MachineTime();
    EXPECT_EQ(Play("write csr 100 AABBCCDD\n"
                   "write csr 100 12345678 mask FF\n"
                   "delay 5000000\n"
                   "compare csr 100 0000CC00 mask FF00\n"
                   "compare msix 0 AABBCC78\n"
                   "compare csr 100 AABBCC79\n"
                   "write csr 100 0\n"),
              TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ((std::vector{offset, value, line}), (std::vector{kPlainRegister, 0xAABBCC78, 6u}));
    EXPECT_EQ(Register(), 0xAABBCC78);
    EXPECT_NEAR(MachineTime() - start, 5'000'000, 100'000);
}

TEST_F(RegisterScript, NarrowMemoriesAreWidenedWithZeros) {
    BrenqModelSetWord(listed.Bench.Device, 0x7000, 0xABCD);
    BrenqModelFlash(listed.Bench.Device)[0x30000] = 0x5A;
    EXPECT_EQ(Play("compare pci 0 15805456\n"
                   "compare eeprom 7000 ABCD\n"
                   "compare flash 30000 5A\n"
                   "compare eeprom 7000 FFFF00CD mask FFFF00FF\n"
                   "write eeprom 7000 1234 mask F00F\n"),
              VEK_SUCCESS)
        << "line " << line << " read " << value;
    EXPECT_EQ(BrenqModelWord(listed.Bench.Device, 0x7000), 0x1BC4);
}

TEST_F(RegisterScript, AFailedReadFailsItsCompareAndSparesItsWrite) {
    static std::vector<uint32_t> written;
    written.clear();
    VEK_ADAPTER_FUNCTION_TABLE& table = adapter->VekHandle->Table;
    table.ReadPhyRegister16Ex = [](auto, auto, auto, auto) { return VEK_TIMEOUT; };
    table.WritePhyRegister16Ex = [](auto, uint32_t page, uint32_t number, uint16_t word) {
        written = {page, number, word};
        return VEK_SUCCESS;
    };
    EXPECT_EQ(Play("write phy 30007 12345\nwrite phy 1 1 mask 1\ncompare phy 1 0\n"),
              TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(written, (std::vector{3u, 7u, 0x2345u}));
    EXPECT_EQ(line, 3u);
}

TEST_F(RegisterScript, ReachesThePacketBufferOfAControllerThatShowsIt) {
    EXPECT_EQ(Play("compare fifo 0 0\n"), TULM_REGISTER_TEST_FAILED);  // this one does not

    static std::vector<uint32_t> buffer;
    buffer = {0, 0x1122'3344, 0};
    VEK_ADAPTER_FUNCTION_TABLE& table = adapter->VekHandle->Table;
    table.ReadPacketBufferMemory = [](auto, uint32_t index, uint32_t* dword) {
        if (index >= buffer.size()) return VEK_INVALID_PARAMETER;
        *dword = buffer[index];
        return VEK_SUCCESS;
    };
    table.WritePacketBufferMemory = [](auto, uint32_t index, uint32_t dword) {
        buffer.at(index) = dword;
        return VEK_SUCCESS;
    };
    const TRACE_RECORDER trace(VEK_TRACE_DIAGNOSTICS);
    EXPECT_EQ(Play("write fifo 2 FEDCBA98\n"
                   "write fifo 1 AABBCCDD mask F000000F\n"
                   "write fifo 3 1 mask 1\n"
                   "read fifo 2 0\n"
                   "compare fifo 1 A122334D\n"
                   "compare fifo 2 0 mask 80000000\n"),
              TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(buffer, (std::vector{0u, 0xA122'334D, 0xFEDC'BA98}));
    EXPECT_EQ((std::vector{offset, value, line}), (std::vector{2u, 0xFEDC'BA98, 6u}));
    EXPECT_TRUE(trace.Has("Line 4: Read 0xfedcba98 from FIFO register 0x2"));
    EXPECT_TRUE(trace.Has("Bit 31 mismatch error"));
}

TEST(RegisterScriptOnAPhy, TheUpperHalfOfTheOffsetNamesTheDevice) {
    LISTED_ADAPTER listed("device=0x1589");
    ASSERT_EQ(listed.Open(kBrenqOwnQueueFlags), VEK_SUCCESS);
    TULM_ADAPTER_NODE* adapter = listed.Adapter;
    ASSERT_EQ(VekWritePhyRegister16Ex(adapter->VekHandle, 3, 0x1234, 0xABCD), VEK_SUCCESS);
    (void)_TulmAddRegisterScriptLine(adapter, TULM_SCRIPT_WRITE, TULM_MEMORY_PHY, 0x3'1234, 0x55,
                                     0xFF, 1);
    (void)_TulmAddRegisterScriptLine(adapter, TULM_SCRIPT_COMPARE, TULM_MEMORY_PHY, 0x3'1234, 0,
                                     TULM_WHOLE_VALUE, 2);
    uint32_t value = 0;
    EXPECT_EQ(TulmRunRegisterScript(adapter, nullptr, &value, nullptr), TULM_REGISTER_TEST_FAILED);
    EXPECT_EQ(value, 0xAB55u);
}

}  // namespace
