#pragma once

#include "supportkit/element/flow_element_interface.h"

#include <QList>
#include <QtPlugin>

#include <memory>

// A library of framework elements.
class IBrandexPlugin
{
public:
    virtual ~IBrandexPlugin() = default;

    // Returns the same instances every time.
    virtual QList<std::shared_ptr<FlowElementInterface>> elementList() = 0;
};
Q_DECLARE_INTERFACE(IBrandexPlugin, "com.helmfern.IBrandexPlugin/1.0")
