#pragma once

#include <cstdint>
#include <string>

// What outlives a job, and what restore leaves alone.
struct PSSystemParameters
{
    // An empty password is no password.
    std::string systemParamsPassword;
    std::string startJobPassword;
    std::int32_t maxFormCache = 131072;
    std::int32_t maxPatternCache = 131072;
    std::uint32_t randomSeed = 42424242;
};

// What each job begins with anew, and what restore brings back. Only the three stack limits have an effect; 0 is no limit.
struct PSUserParameters
{
    std::int32_t maxFontItem = 67108864;
    std::int32_t minFontCompress = 1250;
    std::int32_t maxUPathItem = 25000;
    std::int32_t maxFormItem = 50000;
    std::int32_t maxPatternItem = 50000;
    std::int32_t maxScreenItem = 25000;
    std::int32_t maxOpStack = 0;
    std::int32_t maxDictStack = 0;
    std::int32_t maxExecStack = 0;
    std::int32_t maxLocalVM = 0;
    std::int32_t vmReclaim = 0;
    std::int32_t vmThreshold = 0;
    bool idiomRecognition = false;
};
