#pragma once

#include <QTest>

// Waits for what the event loop has to bring.
template<class Condition>
bool eventually(Condition condition, int milliseconds = 5000)
{
    return QTest::qWaitFor(condition, milliseconds);
}
