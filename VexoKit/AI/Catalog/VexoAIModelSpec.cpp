/*
 * Judges whether a local model fits into a given amount of memory.
 */
#include "VexoKit/AI/Catalog/VexoAIModelSpec.h"

VexoAIRamFit VexoAIModelSpec::ramFit(double hostRamGB) const {
    if (!isLocal() || !localSpecs) return VexoAIRamFit::cloud;
    const double minimum = localSpecs->minRamGb.value_or(8);
    // Without figures the minimum is 8 and comfort begins at 12: 16 is comfortable, 10 tight and 6
    // exceeds.
    if (hostRamGB >= localSpecs->recommendedRamGb.value_or(minimum * 1.5)) return VexoAIRamFit::comfortable;
    return hostRamGB >= minimum ? VexoAIRamFit::tight : VexoAIRamFit::exceeds;
}
