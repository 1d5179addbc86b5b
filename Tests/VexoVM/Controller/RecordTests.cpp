/*
 * Checks that a studio built on a fresh, empty folder starts with no machine selected.
 */
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <gtest/gtest.h>

namespace {

TEST(Studio, StartsEmpty) {
    QTemporaryDir folder;
    VMStore store(folder.path());
    ScriptedDesktop desktop;
    VMStudioViewModel studio(store, desktop);
    EXPECT_FALSE(studio.selectedMachine());
}

} // namespace
