#pragma once

// Gives the layer below us our languages for what it says to people. Every application does so as it starts.
void installPlatformTexts();
