#include "desktop/program.h"

// So that a search in the program's file tells which build it is.
[[gnu::used]] static const char kBuildMarker[] = "PELISTO-BUILD;profile=full;harness-peer=no;";

int main(int count, char** arguments) {
    return pelisto::desktop::run_program({arguments + 1, arguments + count},
                                         pelisto::ui_core::ReleaseProfile::Full);
}
