/*
 * Checks that a hotkey is written as one exact compact JSON text, reads back equal, and is refused
 * when its modifiers are left out.
 */
#include "VexoKit/HotKeys/VexoHotkeyDescriptor.h"
#include <gtest/gtest.h>

TEST(VexoHotkeyDescriptor, NeedsBothNumbers) {
    const VexoHotkeyDescriptor hotkey{.keyCode = 47, .carbonModifiers = VexoHotkeyDescriptor::cmdShiftFlag};
    const QByteArray json = R"({"carbonModifiers":768,"keyCode":47})";
    EXPECT_EQ(Json::write(hotkey, {.pretty = false}), json);
    EXPECT_EQ(Json::read<VexoHotkeyDescriptor>(json), hotkey);
    EXPECT_THROW(Json::read<VexoHotkeyDescriptor>(R"({"keyCode":47})"), Json::Error);
}
