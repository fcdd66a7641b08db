#pragma once

#include "pdf/content/element.h"
#include "pdf/content/resource_manager.h"

// Returns operators that paint the elements, and enters the resources that they use. Between two elements only what differs in
// their states is written, and every save has its restore.
std::string GenerateContent(const GOElements &elements, GOResourceManager &resources);
