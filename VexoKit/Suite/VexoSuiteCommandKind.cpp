/*
 * Finds a command's application and its tool arguments by expanding the product table into arrays
 * indexed by the command's number, so table order and enum order must agree.
 */
#include "VexoKit/Suite/VexoSuiteCommandKind.h"

VexoSuiteApp target(VexoSuiteCommandKind kind) {
#define VEXO_ONE(...) 1,
#define VEXO_COUNT(name, symbol, ...) std::initializer_list<int>{__VA_ARGS__}.size(),
    constexpr size_t counts[]{VEXO_SUITE(VEXO_NOTHING, VEXO_COUNT, VEXO_ONE)};
#undef VEXO_COUNT
#undef VEXO_ONE
    size_t app = 0;
    // Steps through the applications until the running total exceeds the command's number. With
    // counts 3 and 2, command 3 isn't below 3, so it moves on to application 1, whose total is 5.
    for (size_t first = counts[0]; first <= size_t(kind); first += counts[++app]) {
    }
    return VexoSuiteApp::Case(app);
}

QStringView commandLine(VexoSuiteCommandKind kind) {
#define VEXO_LINE(name, style, ...) u"" __VA_ARGS__,
    // The leading empty literal joins with the table's text and leaves an empty line where there
    // is none.
    static constexpr QStringView lines[]{VEXO_SUITE(VEXO_NOTHING, VEXO_COMMANDS, VEXO_LINE)};
#undef VEXO_LINE
    return lines[size_t(kind)];
}
