/*
 * Checks the reader of descriptions from both sides. A wrong line must give its exact message and
 * line number and leave no device behind; right ones must show up in configuration space, in the
 * system's record and in the registry. Each text starts a new computer, so nothing carries over
 * from the one before. The texts count on the families "plain" and "moxel" being known.
 */
#include <gtest/gtest.h>

#include "machine/model.h"
#include "machine/system/registry.h"

namespace {

TEST(Description, AWrongLineIsNamedAndLeavesNoComputer) {
    const struct {
        const char* line;
        const char* message;
    } cases[] = {
        {"adaptor 0:4:0.0 plain", "unknown statement \"adaptor\""},
        {"adapter 0:4:0.0", "expected: adapter SEGMENT:BUS:DEVICE.FUNCTION FAMILY SETTINGS"},
        {"adapter 4:0.0 plain", "bad place \"4:0.0\""},
        {"adapter 0:256:0.0 plain", "bad place \"0:256:0.0\""},
        {"adapter 0:4:32.0 plain", "bad place \"0:4:32.0\""},
        {"adapter 0:4:0.8 plain", "bad place \"0:4:0.8\""},
        {"adapter 0:4:0. plain", "bad place \"0:4:0.\""},
        {"adapter 0:3:0.0 plain", "place \"0:3:0.0\" is taken"},
        {"adapter 0:4:0.0 plane", "unknown family \"plane\""},
        {"adapter 0:4:0.0 plain imag=a", "unknown setting \"imag\""},
        {"adapter 0:4:0.0 plain =1", "unknown setting \"\""},
        {"adapter 0:4:0.0 plain image=", "setting \"image\" needs a value"},
        {"adapter 0:4:0.0 plain device", "setting \"device\" needs a value"},
        {"adapter 0:4:0.0 plain device=1 device=2", "setting \"device\" is given twice"},
        {"adapter 0:4:0.0 plain device=0x10000", "bad value \"0x10000\" of setting \"device\""},
        {"adapter 0:4:0.0 plain revision=-1", "bad value \"-1\" of setting \"revision\""},
        {"adapter 0:4:0.0 plain hold=all", "bad value \"all\" of setting \"hold\""},
        {"adapter 0:4:0.0 plain size=0", "no place for a resource of 0 bytes"},
        {"adapter 0:4:0.0 plain size=5000", "no place for a resource of 5000 bytes"},
        {"adapter 0:3:0.1 plain image=b",
         "setting \"image\" differs from that of 0:3:0.0, the same controller"},
        {"administrator maybe", "expected: administrator yes, or administrator no"},
        {"driver", "expected: driver VERSION, or driver none"},
        {"driver 1.3.2", "bad version \"1.3.2\""},
        {"driver 1.3.2.7.1", "bad version \"1.3.2.7.1\""},
        {"registry Software 1", "expected: registry KEY NAME NUMBER"},
        {"registry Software Name 4294967296", "bad number \"4294967296\""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.line);
        const std::string text = std::string("adapter 0:3:0.0 plain image=a\n\n") + c.line;
        EXPECT_STREQ(MachineTryStart(text.c_str()),
                     (std::string("machine.txt:3: ") + c.message).c_str());
        // The first line had made a device, so an empty list shows that the whole computer was
        // taken down.
        EXPECT_TRUE(MachineDevices().empty());
    }
}

TEST(Description, EveryStatementTakesEffect) {
    // Mixes both line endings, a leading tab, a double blank, a comment after a statement and a
    // last line without a newline.
    MachineStart(
        "# a comment\r\n"
        "\tadapter 1:3:31.7  moxel device=0x8001 subvendor=9 subsystem=0xAB revision=2 # b=c\r\n"
        "administrator no\r\n"
        "driver 2.0.65535.4\n"
        "registry Software\\Two Words Name 0x10");
    MACHINE_DEVICE* device = MachineDevice("1:3:31.7");
    ASSERT_NE(device, nullptr);
    // The device is in the upper half and the vendor in the lower. The line sets no vendor, so
    // 0x5457 is the model's own.
    EXPECT_EQ(MachineReadConfig(device, 0x00, 4), 0x8001'5457u);
    // The lowest byte is the revision from the line; the three above it are the class, again the
    // model's.
    EXPECT_EQ(MachineReadConfig(device, 0x08, 4), 0x0200'0002u);
    EXPECT_EQ(MachineReadConfig(device, 0x2C, 4), 0x00AB'0009u);
    EXPECT_EQ(MachineSystem().User, MACHINE_USER::ORDINARY);
    EXPECT_EQ(MachineSystem().DriverVersion[2], 65535);
    // Asks in another case than the text was written in. The number is stored as four bytes,
    // lowest first, and the length is given because three of them are zero.
    EXPECT_EQ(MachineRegistryValue("software\\two words", "NAME").value().Data,
              std::string("\x10\0\0\0", 4));

    MachineStart("driver none");
    EXPECT_FALSE(MachineSystem().DriverInstalled);
    // This text does not mention the user, so the "no" of the computer before must be gone.
    EXPECT_EQ(MachineSystem().User, MACHINE_USER::ADMINISTRATOR);
    EXPECT_FALSE(MachineRegistryKeyExists("Software\\Two Words"));
}

}  // namespace
