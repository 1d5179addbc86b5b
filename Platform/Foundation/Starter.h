#pragma once

namespace Platform {

// A program begins as its starter leaves it: some launchers ignore the ends of their children or hold signals back, a
// service may have closed its streams, and whatever reads the output may go before the program does. After this, all
// programs begin alike. What nohup has ignored stays so. Call it first thing in main(), before anything opens a file.
void takeOverFromStarter();

} // namespace Platform
