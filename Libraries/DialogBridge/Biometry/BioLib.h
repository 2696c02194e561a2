// The fingerprint sensors of the machine, which plug-in libraries bring.
//
// The settings "Biometry/Plugins" name the plug-ins. What they don't offer as expected is passed
// over; only a sensor that can't describe itself fails the search.
#pragma once

#include <memory>
#include <string>
#include <vector>

// A sensor. Its numbers, also the results (0 for success), belong to the plug-in, which stays
// loaded for as long as one of its sensors is in use. Whether calls may overlap is up to the
// plug-in; cancel is made to end one that runs.
class BioUnit {
public:
    virtual ~BioUnit() = default;
    virtual std::string manufacturer() const = 0;
    virtual std::string name() const = 0;
    virtual unsigned sensorSubType() const = 0;
    virtual unsigned capabilities() const = 0;
    virtual unsigned formatMaskCapture() const = 0;
    virtual unsigned formatMaskExtract() const = 0;
    virtual int connect(unsigned purpose, long cardHandle, long cardContext) = 0;
    virtual int disconnect() = 0;
    virtual int cancel() = 0;
    // The caller gives samples back with memFree.
    virtual int sensorCaptureSample(unsigned purpose, unsigned format, unsigned char** sample,
                                    unsigned* length, unsigned* quality) = 0;
    virtual int extractSample(unsigned purpose, unsigned format, unsigned char* sample,
                              unsigned length, unsigned sampleFormat, unsigned char** result,
                              unsigned* resultLength, unsigned* quality) = 0;
    virtual int memFree(void* memory) = 0;
};

class BioLib {
public:
    // The sensors of all plug-ins in the settings, or of the named libraries; every call loads them
    // anew. Throws std::runtime_error for a sensor that can't describe itself.
    static std::vector<std::shared_ptr<BioUnit>> enumBioUnits();
    static std::vector<std::shared_ptr<BioUnit>> enumBioUnits(const std::string* libraries,
                                                              int count);
};
