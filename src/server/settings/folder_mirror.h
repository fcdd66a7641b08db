#pragma once

#include <QString>

#include <filesystem>

struct stat;

// Makes one tree equal to another and can go on where a killed program has stopped. Names may be in any encoding.
class FolderMirror
{
public:
    // What to do with entries of the copy that the original doesn't have.
    enum class Others { Remove, Keep };

    explicit FolderMirror(Others others) : m_others(others) {}

    // False when something can't be read or written. An original that has just disappeared is no failure.
    [[nodiscard]] bool update(const std::filesystem::path &from, const std::filesystem::path &to);

    // Why the last copy failed, with the name of the file. Empty when something else has failed.
    QString problem() const { return m_problem; }

    // How many files and folders had to be copied or removed so far.
    int changes() const { return m_changes; }

private:
    bool updateContent(const std::filesystem::path &from, const std::filesystem::path &to);
    bool replace(const std::filesystem::path &from, const std::filesystem::path &to);

    const Others m_others;
    int m_changes = 0;
    QString m_problem;
};
