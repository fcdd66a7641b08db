#pragma once

#include "pdf/postscript/charstrings/reference_data.h"
#include "pdf/postscript/interpreter/interpreter.h"

// The checks of a Type 1 font dictionary. An entry of the wrong form throws GFPostScriptException (invalidfont).

GFHintData ReadHintData(const PSInterpreter &interpreter, const PSObject &font, const PSObject &privateDict);

// Returns -1 when charstrings are not encrypted.
int ReadLenIV(const PSInterpreter &interpreter, const PSObject &privateDict);

// Checks PaintType, StrokeWidth, CDevProc, Metrics and Metrics2.
void CheckRenderingEntries(const PSInterpreter &interpreter, const PSObject &font);
