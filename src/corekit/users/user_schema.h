/*
 * Defines the tables of the user file and turns a stored role number into a UserRole.
 */
#pragma once

#include "corekit/users/user_db.h"

#include <algorithm>

namespace ZECore {

// Can run at every opening, since existing tables are left alone. AUTOINCREMENT never gives out a
// removed row's id again, so an old id cannot come to mean a new user or group. A row in names
// refers to no user and can outlive him.
inline constexpr char userSchema[] = R"(
CREATE TABLE IF NOT EXISTS groups(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE, allgroups INT DEFAULT 0,
  allsubmitpoints INT DEFAULT 0, allcheckpoints INT DEFAULT 0);
CREATE TABLE IF NOT EXISTS users(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE, fullname TEXT, email TEXT, password TEXT,
  role INT DEFAULT 0, groupid INT REFERENCES groups(id) ON DELETE SET NULL);
CREATE TABLE IF NOT EXISTS points(id INTEGER PRIMARY KEY AUTOINCREMENT, flowid TEXT NOT NULL, elementid TEXT NOT NULL, type INT NOT NULL,
  UNIQUE(flowid, elementid));
CREATE TABLE IF NOT EXISTS grouppoints(groupid INT REFERENCES groups(id) ON DELETE CASCADE, pointid INT REFERENCES points(id) ON DELETE CASCADE,
  PRIMARY KEY(groupid, pointid));
CREATE TABLE IF NOT EXISTS groupgroups(groupid INT REFERENCES groups(id) ON DELETE CASCADE, seenid INT REFERENCES groups(id) ON DELETE CASCADE,
  PRIMARY KEY(groupid, seenid));
CREATE TABLE IF NOT EXISTS names(name TEXT PRIMARY KEY, since TEXT NOT NULL);
)";

// The role for the number in a user's row.
inline UserRole storedRole(int number)
{
    // Numbers outside the enum become the nearest role: -1 gives Operator, 7 gives Administrator.
    return UserRole(std::clamp(number, int(UserRole::Operator), int(UserRole::Administrator)));
}

} // namespace ZECore
