/*
 * Sets up the context's threads and gives access to its settings. The sample rate takes one path,
 * from the constructor too, so that the crossover is always updated along with it. Thread affinity
 * applies to two pools, the one for updates and that of the workers, and is accepted by both or by
 * neither.
 */
#include "engine/GeometricAudioContext.h"

#include "scene/Tuning.h"

namespace qeva {

GeometricAudioContext::GeometricAudioContext(const qevAudioContextConfiguration* configuration)
    : settings_(configuration ? *configuration : InternalSettings::defaults) {
    // Looks redundant, but it brings a negative rate up to 0 and prepares the crossover for the
    // first time.
    setSampleRate(settings_.sampleRate);
    updatePool_.setPriority(ThreadPriority::low);
    updatePool_.setThreadCount(tuning::updateThreadCount);
}

// Queued jobs, such as geometry deleters, refer to this context, so they must finish while its
// members still exist.
GeometricAudioContext::~GeometricAudioContext() { updatePool_.finishJobs(); }

bool GeometricAudioContext::getProperty(qevAudioContextProperty property, float* value) const {
    return value && settings_.getProperty(property, *value);
}

bool GeometricAudioContext::setProperty(qevAudioContextProperty property, float value) {
    return settings_.setProperty(property, value);
}

void GeometricAudioContext::setSampleRate(float rate) {
    // Keeps updates from running while the rate and the crossover don't match.
    std::lock_guard updates(updateLock_);
    settings_.sampleRate = std::max(rate, 0.0f);
    crossover_.update(settings_.bands, settings_.sampleRate,
                      settings_.live.has(qevAudioContextFlag_FixedRandomSeed));
}

bool GeometricAudioContext::getFrequencyBandCenters(float* centers, size_t capacity) const {
    // Too small an array is refused as a whole rather than filled in part.
    if (!centers || capacity < settings_.bands.size()) return false;
    for (const FrequencyBands::Band& band : settings_.bands) *centers++ = band.centre;
    return true;
}

uint64_t GeometricAudioContext::getThreadAffinity() const { return threadAffinity_; }

bool GeometricAudioContext::setThreadAffinity(uint64_t mask) {
    bool accepted = true;
    // `&=` doesn't stop at a refusal, so both pools are tried, and both have to be set back
    // afterwards.
    for (ThreadPool* pool : {&updatePool_, &workers_.pool()}) accepted &= pool->setAffinity(mask);
    if (!accepted) {
        // Threads that start later would otherwise try the refused one.
        for (ThreadPool* pool : {&updatePool_, &workers_.pool()})
            pool->setAffinity(threadAffinity_);
        return false;
    }
    threadAffinity_ = mask;
    return true;
}

AudioContext::Flags GeometricAudioContext::getFlags() const { return settings_.live.flags; }

bool GeometricAudioContext::setFlags(Flags flags) {
    settings_.live.flags = flags;
    return true;
}

} // namespace qeva
