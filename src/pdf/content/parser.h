#pragma once

#include "pdf/content/resource_manager.h"
#include "pdf/content/visitor.h"

// Hands the elements of a content stream to the visitor. The inside of a form or a tiling pattern is handed over where it is
// first used, to a depth of 30, and never again in this walk.
void ParseContent(std::string_view operators, GOResourceManager &resources, GOVisitor &visitor,
                  const GOProcessingContext &context = {});

// Returns the elements as a tree, without the insides of forms and patterns. What cannot be read is carried through.
GOElements ReadContent(std::string_view operators, GOResourceManager &resources);
