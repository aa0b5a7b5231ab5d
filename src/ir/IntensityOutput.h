#pragma once

namespace qeva {

class FrequencyBands;
struct IntensityIR;
struct PropagationPair;

/// Writes all that has been traced for a pair as an intensity impulse response: the bins of the
/// record that is rendered, a path for each early reflection, audible or not, and last the direct
/// sound. The bands are those that the pair is traced in. It reads only what the background half
/// may read.
void outputPairIntensityIR(const PropagationPair& pair, const FrequencyBands& bands,
                           IntensityIR& out);

} // namespace qeva
