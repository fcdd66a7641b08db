#pragma once

#include "pdf/objects/copy.h"

// Gives every layer of the source its counterpart in the target, an equal one that is there or a new one, and tells the
// strategy, so that copied pages lead straight to it. States, order and other configurations come along.
void CopyLayers(const GADoc &source, const GADoc &target, GACloneStrategy &strategy);
