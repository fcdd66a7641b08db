#pragma once

#include "supportkit/variables/variable_text.h"

class JobBasic;
class TidewellBasic;

// The value of a variable for one job: a text, a number, true or false, a date or a list of texts; a null one of these when the
// job has no such value. Invalid only for an unknown variable.
QVariant variableValue(const ZECore::Variable &variable, const JobBasic &job, const TidewellBasic *root);
