#include "foundation/files/places.h"

#include "foundation/errors/exception.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <random>

static std::string getVariable(const char *name)
{
    const char *value = std::getenv(name);
    return value ? value : "";
}

static GPathName getSettingsFolder()
{
    if (const auto root = getVariable("NEVARO_ROOT"); !root.empty())
        return GPathName(root).Join("config");
    if (const auto config = getVariable("XDG_CONFIG_HOME"); !config.empty())
        return GPathName(config).Join("nevaro");
    return GPathName(getVariable("HOME")).Join(".config/nevaro");
}

GPathName GetWellKnownFolder(GPlace place)
{
    switch (place) {
    case GPlace::Temp: {
        const auto folder = getVariable("TMPDIR");
        return GPathName(folder.empty() ? "/tmp" : folder);
    }
    case GPlace::CMaps:
        return GPathName("/usr/share/poppler/cMap");
    case GPlace::Resources:
        return GPathName("/usr/share/nevaro");
    case GPlace::FontMetrics:
        return GPathName("/usr/share/fonts");
    case GPlace::ICCProfiles:
        return GPathName("/usr/share/color/icc");
    case GPlace::UserPrefs:
        return getSettingsFolder();
    }
    return {};
}

static void fillWithLetters(std::string &text, std::size_t from, std::size_t to)
{
    static constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    thread_local std::minstd_rand random(std::random_device{}());
    for (std::size_t i = from; i < to; ++i)
        text[i] = letters[random() % letters.size()];
}

GUniqueFile OpenUniqueFile(const GPathName &pattern, unsigned mode)
{
    const GExceptionContext context(pattern.GetNativeString());
    std::string path = pattern.GetNativeString();
    const auto to = path.rfind('X') + 1;
    const auto from = path.find_last_not_of('X', to == 0 ? 0 : to - 1) + 1;
    for (int attempt = 0; to > 0 && attempt < 1000; ++attempt) {
        fillWithLetters(path, from, to);
        const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
        if (descriptor >= 0)
            return {GPathName(path), descriptor};
        if (errno != EEXIST)
            throw GSystemException();
    }
    throw GSimpleException(GError::NoUniqueName);
}

GPathName MakeUniqueTempPath(const GPathName &pattern)
{
    const auto [path, descriptor] = OpenUniqueFile(pattern, 0600);
    ::close(descriptor);
    return path;
}
