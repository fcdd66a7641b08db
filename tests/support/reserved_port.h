#pragma once

#include <QtGlobal>

// A port on which a program that the test starts can listen. The system gives it to nobody else until the test program ends.
quint16 reservePort();
