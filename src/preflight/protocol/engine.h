#pragma once

#include <QLibrary>
#include <QString>

#include <cstdint>

// Where the preflight engine is installed, and its shared library.
namespace preflight {

// The records "[Velmora Server]" and "[VelmoraServer]" of installed-programs.ini.
enum class EngineRecord { Newer, Older };

// The folder of the record's program. Empty when there is no such record.
QString engineFolder(EngineRecord record);

// The same, but a missing record throws the start-up error that the protocol has for it.
QString requireEngineFolder(EngineRecord record);

// A library of plain functions, each of which returns 0 for success.
class EngineLibrary
{
public:
    // What call() returns when the library is not loaded or lacks the function.
    static constexpr std::int32_t notThere = 9999;

    // The names of all its functions begin with the prefix.
    explicit EngineLibrary(const char *prefix) : m_prefix(prefix) {}

    // Loads "<name>.so" from the folder, or throws the start-up error.
    void load(const QString &folder, const QString &name);

    // The function's type is made from the arguments, so a block that the library only reads must be passed as const.
    template<class... Arguments>
    std::int32_t call(const char *function, Arguments... arguments)
    {
        const QFunctionPointer address = m_library.isLoaded() ? m_library.resolve(m_prefix + function) : nullptr;
        return address ? reinterpret_cast<std::int32_t (*)(Arguments...)>(address)(arguments...) : notThere;
    }

private:
    const QByteArray m_prefix;
    QLibrary m_library;
};

// The text as the libraries take it: UTF-16 that ends with a zero. The pointer is good as long as the text is unchanged.
inline const char16_t *wide(const QString &text)
{
    return reinterpret_cast<const char16_t *>(text.utf16());
}

} // namespace preflight
