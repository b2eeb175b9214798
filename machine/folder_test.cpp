#include "machine/folder.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "machine/model.h"
#include "machine/system/driver_service.h"

namespace {

constexpr size_t kImageBytes = 4096;
constexpr char kDescription[] = "adapter 0:3:0.0 imaged image=a\nadapter 0:3:0.1 imaged image=a\n";

// Its Data is its image.
constexpr MACHINE_MODEL kImagedModel = {
    "imaged",
    [](const char*) {
        MACHINE_DEVICE* device = MachineNewDevice({});
        device->Data = MachineMapImage(
            device, "image", kImageBytes,
            [](MACHINE_DEVICE*, uint8_t* bytes, size_t size) { std::memset(bytes, 0xFF, size); });
        return device;
    },
    nullptr,
    nullptr,
    nullptr,
    nullptr,
};

uint8_t* Image(const char* place) { return static_cast<uint8_t*>(MachineDevice(place)->Data); }

struct Folder : testing::Test {
    Folder() {
        MachineAddModel(&kImagedModel);
        EXPECT_NE(mkdtemp(path.data()), nullptr);
    }
    ~Folder() override {
        MachineStart("");
        MachineRemoveModel(&kImagedModel);
        std::filesystem::remove_all(path);
    }

    const char* Open(const char* description) {
        std::ofstream(path + "/machine.txt") << description;
        return MachineOpenFolder(path.c_str());
    }

    // Another process opens the folder, does its work, and stops without giving anything back.
    pid_t StartProcess(void (*work)()) {
        const pid_t child = fork();
        if (child != 0) return child;
        if (MachineOpenFolder(path.c_str()) == nullptr) work();
        raise(SIGSTOP);
        _exit(1);
    }

    static void AwaitWork(pid_t child) { waitpid(child, nullptr, WUNTRACED); }

    static void Kill(pid_t child) {
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }

    std::string path = testing::TempDir() + "machine-XXXXXX";
};

TEST_F(Folder, AnotherProcessIsSeenUntilItDiesAndLeavesWhatItWrote) {
    ASSERT_STREQ(Open(kDescription), nullptr);
    const MACHINE_PLACE place = MachineDevice("0:3:0.1")->Place;
    const pid_t child = StartProcess([] {
        MachineChangeService([](MACHINE_SERVICE& s) { s.Exists = s.Running = true; });
        MachineOpenDriver();
        MachineMarkInUse(MachineDevice("0:3:0.1")->Place, true);
        Image("0:3:0.1")[5] = 0x42;
    });
    AwaitWork(child);
    EXPECT_TRUE(MachineOpenDriver());
    EXPECT_TRUE(MachineOpenDriver());
    EXPECT_EQ(MachineDriverUseCount(), 2u);
    EXPECT_TRUE(MachineIsMarkedInUse(place));
    EXPECT_FALSE(MachineIsInUse(MachineDevice("0:3:0.0")));
    EXPECT_FALSE(MachineMarkInUse(place, true));
    EXPECT_FALSE(MachineMarkInUse(place, false));
    EXPECT_EQ(Image("0:3:0.0")[5], 0x42);

    Kill(child);
    EXPECT_EQ(MachineDriverUseCount(), 1u);
    EXPECT_TRUE(MachineMarkInUse(place, true));

    ASSERT_STREQ(Open(kDescription), nullptr);
    EXPECT_TRUE(MachineService().Running);
    EXPECT_EQ(MachineDriverUseCount(), 0u);
    EXPECT_EQ(Image("0:3:0.0")[5], 0x42);
    EXPECT_EQ(Image("0:3:0.0")[6], 0xFF);
}

TEST_F(Folder, ProcessesThatStartTogetherLoseNoChange) {
    std::ofstream(path + "/machine.txt") << kDescription;
    pid_t children[4];
    for (pid_t& child : children) {
        child = StartProcess([] {
            __atomic_fetch_sub(Image("0:3:0.0"), 1, __ATOMIC_SEQ_CST);
            for (int i = 0; i < 25; ++i) {
                MachineChangeFile("tally", [](std::optional<std::string>& content) {
                    content = content.value_or("") + "x";
                    return true;
                });
            }
        });
    }
    for (const pid_t child : children) AwaitWork(child);
    for (const pid_t child : children) Kill(child);
    ASSERT_STREQ(MachineOpenFolder(path.c_str()), nullptr);
    EXPECT_EQ(Image("0:3:0.0")[0], 0xFF - 4);
    EXPECT_EQ(MachineReadFile("tally"), std::string(100, 'x'));
}

TEST_F(Folder, ANewOneHasTwoAdaptersOfTwoFunctions) {
    ASSERT_STREQ(MachineOpenFolder((path + "/not/there").c_str()), nullptr);
    for (const char* place : {"0:3:0.0", "0:3:0.1", "0:5:0.0", "0:5:0.1"}) {
        ASSERT_NE(MachineDevice(place), nullptr) << place;
        EXPECT_STREQ(MachineDevice(place)->Model->Family, "brenq");
    }
    EXPECT_TRUE(std::filesystem::exists(path + "/not/there/qsfp-b.nvm"));
}

TEST_F(Folder, AWrongLineNeitherReplacesNorCreatesAnImage) {
    std::ofstream(path + "/a") << "short";
    EXPECT_STREQ(Open(kDescription), "machine.txt:1: \"a\" has 5 bytes, not 4096");
    EXPECT_EQ(std::filesystem::file_size(path + "/a"), 5u);

    EXPECT_STREQ(Open("adapter 0:3:0.0 imaged image=no/b"),
                 "machine.txt:1: cannot use \"no/b\": No such file or directory");
    EXPECT_STRNE(Open("adapter 0:3:0.0 imaged image=b revision=x"), nullptr);
    EXPECT_FALSE(std::filesystem::exists(path + "/b"));
    EXPECT_STRNE(MachineOpenFolder((path + "/a").c_str()), nullptr);
}

TEST_F(Folder, AnImageIsNobodyElsesFile) {
    const std::string another = "another controller or part", own = "the machine itself";
    const struct {
        std::string image, owner;
    } cases[] = {
        {"a", another},        {"./a", another}, {path + "/a", another},    {"link", another},
        {"service", own},      {"lock", own},    {"machine.txt", own},      {"marks/x", own},
        {"debugger.log", own}, {"b.new", own},   {"marks/../service", own},
    };
    std::filesystem::create_symlink("a", path + "/link");
    for (const auto& c : cases) {
        const std::string text = kDescription + ("adapter 0:3:1.0 imaged image=" + c.image);
        EXPECT_STREQ(Open(text.c_str()),
                     ("machine.txt:3: \"" + c.image + "\" belongs to " + c.owner).c_str());
    }
    EXPECT_FALSE(std::filesystem::exists(path + "/service"));
    EXPECT_STREQ(MachineTryStart("adapter 0:3:0.0 imaged image=a\nadapter 1:3:0.0 imaged image=a"),
                 "machine.txt:2: \"a\" belongs to another controller or part");
}

}  // namespace
