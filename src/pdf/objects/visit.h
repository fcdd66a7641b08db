#pragma once

#include "pdf/objects/value.h"

// Walks what is reachable from a value, depth first and in the order of the entries, each indirect object once. It uses a work
// list, so a long chain of objects needs no stack.
class GAVisitor
{
public:
    virtual ~GAVisitor() = default;
    void Walk(const GAObject &root);

protected:
    // Decides whether a value inside a container is visited and followed. The key is empty for an array element.
    virtual bool Enter(const GAObject &container, GNameAtom key, const GAObject &value) = 0;
    virtual void Visit(const GAObject &value) = 0;

    // Lets a visitor put another object in the place of one that it meets.
    virtual GAObject Substitute(const GAObject &value) const { return value; }
};
