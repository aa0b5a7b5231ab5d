// A response of 4 s, one input and two outputs at 48 kHz in blocks of 256, against zita-convolver
// in its fastest mode. Both run in turns and may use partitions of the same sizes: up to 1,024
// samples, which the engine asks for so that responses change quickly, and up to 8,192, the other's
// limit. Prints the median ratio of their processor times, all threads counted, and fails above 1.

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <random>
#include <vector>

#include "dsp/convolution/Convolution.h"

#if __has_include(<zita-convolver.h>)
#include <zita-convolver.h>
#define HAS_ZITA_CONVOLVER
#endif

namespace {

// The response is 192,000 samples long, or 750 blocks.
constexpr size_t blockLength = 256, irLength = 4 * 48000;

// The seed is fixed, so runs are repeatable, and a shorter result equals the beginning of a longer
// one.
std::vector<float> noise(size_t length) {
    std::mt19937 random(1);
    std::normal_distribution<float> value(0, 0.01f);
    std::vector<float> samples(length);
    for (float& sample : samples) sample = value(random);
    return samples;
}

class Ours {
public:
    // The limit is given as a duration. The extra 1 % keeps rounding from pushing it just below
    // the wanted size: 1,024 becomes about 1,034 samples, still far from 2,048.
    Ours(const std::vector<float>& ir, size_t largestPartition)
        : context_(engine_.newContext(
              {.sampleRate = 48000,
               .largestPartitionDuration = 1.01f * float(largestPartition) / 48000})),
          instance_(engine_.newInstance(context_, {1, 2, 2, 2})) {
        qeva::AudioBuffer buffer;
        buffer.resize(2, ir.size());
        for (size_t channel = 0; channel < 2; ++channel)
            std::ranges::copy(ir, buffer.channel(channel));
        engine_.setIR(context_, instance_, buffer, {});
        input_.resize(1, blockLength);
    }

    void process(const float* block) {
        std::copy_n(block, blockLength, input_.channel(0));
        const qeva::Convolution::InstanceBuffer element{instance_, &input_, &output_};
        engine_.convolve(context_, &element, 1, blockLength);
    }

private:
    qeva::Convolution engine_;
    // The order of the members matters: engine_ must exist before context_ is made from it, and
    // instance_ is made from both.
    size_t context_, instance_;
    qeva::AudioBuffer input_, output_;
};

#ifdef HAS_ZITA_CONVOLVER
class Theirs {
public:
    Theirs(const std::vector<float>& ir, size_t largestPartition) {
        engine_.set_options(Convproc::OPT_VECTOR_MODE);
        // The block length serves as both the period and the smallest partition; largestPartition
        // caps the sizes above it.
        engine_.configure(1, 2, ir.size(), blockLength, blockLength, largestPartition, 0);
        // impdata_create takes a pointer to non-const samples, hence the copy.
        std::vector<float> samples = ir;
        for (int output = 0; output < 2; ++output)
            engine_.impdata_create(0, output, 1, samples.data(), 0, int(samples.size()));
        engine_.start_process(0, SCHED_OTHER);
    }
    // The worker threads have to stop before cleanup frees what they work on.
    ~Theirs() {
        engine_.stop_process();
        engine_.cleanup();
    }

    void process(const float* block) {
        std::copy_n(block, blockLength, engine_.inpdata(0));
        // With true, the call waits for results that the worker threads still owe, rather than
        // going on without them.
        engine_.process(true);
    }

private:
    Convproc engine_;
};
#else
// Stands in when the library is absent, so that compare() needs no second version. Its times mean
// nothing and aren't printed.
struct Theirs {
    Theirs(const std::vector<float>&, size_t) {}
    void process(const float*) {}
};
#endif

/// Processor time per block, of all threads.
template <typename Convolver>
double microseconds(Convolver& convolver, const std::vector<float>& input) {
    const auto now = [] {
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e6 + double(time.tv_nsec) * 1e-3;
    };
    const double start = now();
    // The input must be a whole number of blocks, or the last one would read past its end. 16,384
    // samples make 64 blocks.
    for (size_t i = 0; i < input.size(); i += blockLength) convolver.process(&input[i]);
    return (now() - start) / double(input.size() / blockLength);
}

// Takes a copy, since nth_element reorders it. Needs at least one value; of an even number it
// picks the upper middle one, such as the 501st smallest of 1,000.
double median(std::vector<double> values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

bool compare(size_t largestPartition) {
    // The input spans two partitions of the largest size, 8,192, so work that falls due only once
    // per partition is spread alike over the rounds.
    const std::vector<float> ir = noise(irLength), input = noise(2 * 8192);
    Ours ours(ir, largestPartition);
    Theirs theirs(ir, largestPartition);
    std::vector<double> ourTimes, theirTimes, ratios;
    for (int round = 0; round < 1000; ++round) {
        ourTimes.push_back(microseconds(ours, input));
        theirTimes.push_back(microseconds(theirs, input));
        // Dividing within a round pairs times taken one right after the other, so a slow spell
        // largely cancels out.
        ratios.push_back(ourTimes.back() / theirTimes.back());
    }
    std::printf("partitions to %4zu: %5.1f us per block", largestPartition, median(ourTimes));
#ifdef HAS_ZITA_CONVOLVER
    const bool isFastEnough = median(ratios) <= 1;
    std::printf("  zita-convolver %5.1f us  ratio %.2f%s\n", median(theirTimes), median(ratios),
                isFastEnough ? "" : "  TOO SLOW");
    return isFastEnough;
#else
    std::printf("  (zita-convolver isn't installed)\n");
    return true;
#endif
}

} // namespace

int main() {
    // Both run before the results are combined, so the second line is printed even if the first
    // comparison fails.
    const bool small = compare(1024), large = compare(8192);
    return small && large ? 0 : 1;
}
