// The rows of a register screen as a text file.
#include <cstdio>

#include "rof/message_box.h"
#include "windows/viewers/register_screen_parts.h"

namespace {

void WriteRows(FILE* file, const ROF_REGISTER_SCREEN& screen) {
    const ROF_SCREEN_KIND* kind = RofFindScreenKind(screen.Kind);
    if (kind == nullptr || screen.FirstRow == nullptr) return;
    const bool long_offsets = screen.Kind == ROF_REGISTER_MPHY || screen.Kind == ROF_REGISTER_MVRX;
    const bool names = !long_offsets && screen.Kind != ROF_REGISTER_PHY;
    fprintf(file, "%s\n%s\n", kind->DumpTitle,
            long_offsets ? "Offset      Value"
            : names      ? "Offset   Value     Description"
                         : "Offset   Value");
    for (const ROF_REGISTER_ROW* row = screen.FirstRow; row != nullptr; row = row->Next) {
        fprintf(file, "0x%0*X  %s", long_offsets ? 8 : 5,
                row->Offset + RofRegisterSelectors().OffsetBase, row->Field.Text);
        if (names) fprintf(file, "  %s", row->Name);
        fputc('\n', file);
    }
}

}  // namespace

void RofDumpRegisterScreen(const ROF_REGISTER_SCREEN* screen) {
    const char* name = RofInputBox("Please enter filename to dump contents:", nullptr,
                                   ROF_INPUT_TEXT, ROF_BOX_COLOR_NORMAL);
    if (name[0] == '\0') return;
    FILE* file = fopen(name, "w");
    if (file == nullptr) {
        RofMessageBox("Cannot open file for writing.", ROF_BOX_KIND_OK, ROF_BOX_COLOR_ERROR);
        return;
    }
    const ROF_STATUS notice =
        RofShowNotice("Dumping Contents...", 0, 0, ROF_STYLE_COLOR, ROF_STYLE_COLOR);
    WriteRows(file, *screen);
    fclose(file);
    if (notice == VEK_SUCCESS) RofHideNotice();
}
