#include "vbscript/errors.h"

#include <QMap>

using namespace Qt::StringLiterals;

namespace vbs {

// The table also has the numbers that only Err.Raise can produce here.
QString errorText(int code)
{
    static const QMap<int, QString> texts{
        {5, u"Invalid procedure call or argument"_s},
        {6, u"Overflow"_s},
        {7, u"Out of memory"_s},
        {9, u"Subscript out of range"_s},
        {10, u"This array is fixed or temporarily locked"_s},
        {11, u"Division by zero"_s},
        {13, u"Type mismatch"_s},
        {14, u"Out of string space"_s},
        {17, u"Can't perform requested operation"_s},
        {18, u"Script was interrupted"_s},
        {28, u"Out of stack space"_s},
        {35, u"Sub or Function not defined"_s},
        {48, u"Error in loading DLL"_s},
        {51, u"Internal error"_s},
        {52, u"Bad file name or number"_s},
        {53, u"File not found"_s},
        {54, u"Bad file mode"_s},
        {55, u"File already open"_s},
        {57, u"Device I/O error"_s},
        {58, u"File already exists"_s},
        {61, u"Disk full"_s},
        {62, u"Input past end of file"_s},
        {67, u"Too many files"_s},
        {68, u"Device unavailable"_s},
        {70, u"Permission denied"_s},
        {71, u"Disk not ready"_s},
        {74, u"Can't rename with different drive"_s},
        {75, u"Path/File access error"_s},
        {76, u"Path not found"_s},
        {91, u"Object variable not set"_s},
        {92, u"For loop not initialized"_s},
        {94, u"Invalid use of Null"_s},
        {322, u"Can't create necessary temporary file"_s},
        {424, u"Object required"_s},
        {429, u"Can't create object"_s},
        {430, u"Class doesn't support Automation"_s},
        {432, u"File name or class name not found during Automation operation"_s},
        {438, u"Object doesn't support this property or method"_s},
        {440, u"Automation error"_s},
        {445, u"Object doesn't support this action"_s},
        {446, u"Object doesn't support named arguments"_s},
        {447, u"Object doesn't support current locale setting"_s},
        {448, u"Named argument not found"_s},
        {449, u"Argument not optional"_s},
        {450, u"Wrong number of arguments or invalid property assignment"_s},
        {451, u"Object not a collection"_s},
        {452, u"Invalid ordinal"_s},
        {453, u"Specified DLL function not found"_s},
        {455, u"Code resource lock error"_s},
        {457, u"This key is already associated with an element of this collection"_s},
        {458, u"Variable uses an Automation type not supported in VBScript"_s},
        {462, u"The remote server machine does not exist or is unavailable"_s},
        {481, u"Invalid picture"_s},
        {500, u"Variable is undefined"_s},
        {501, u"Illegal assignment"_s},
        {502, u"Object not safe for scripting"_s},
        {503, u"Object not safe for initializing"_s},
        {504, u"Object not safe for creating"_s},
        {505, u"Invalid or unqualified reference"_s},
        {506, u"Class not defined"_s},
        {507, u"An exception occurred"_s},
        {1001, u"Out of memory"_s},
        {1002, u"Syntax error"_s},
        {1003, u"Expected ':'"_s},
        {1005, u"Expected '('"_s},
        {1006, u"Expected ')'"_s},
        {1007, u"Expected ']'"_s},
        {1010, u"Expected identifier"_s},
        {1011, u"Expected '='"_s},
        {1012, u"Expected 'If'"_s},
        {1013, u"Expected 'To'"_s},
        {1014, u"Expected 'End'"_s},
        {1015, u"Expected 'Function'"_s},
        {1016, u"Expected 'Sub'"_s},
        {1017, u"Expected 'Then'"_s},
        {1018, u"Expected 'Wend'"_s},
        {1019, u"Expected 'Loop'"_s},
        {1020, u"Expected 'Next'"_s},
        {1021, u"Expected 'Case'"_s},
        {1022, u"Expected 'Select'"_s},
        {1023, u"Expected expression"_s},
        {1024, u"Expected statement"_s},
        {1025, u"Expected end of statement"_s},
        {1026, u"Expected integer constant"_s},
        {1027, u"Expected 'While' or 'Until'"_s},
        {1028, u"Expected 'While', 'Until' or end of statement"_s},
        {1029, u"Expected 'With'"_s},
        {1030, u"Identifier too long"_s},
        {1031, u"Invalid number"_s},
        {1032, u"Invalid character"_s},
        {1033, u"Unterminated string constant"_s},
        {1034, u"Unterminated comment"_s},
        {1037, u"Invalid use of 'Me' keyword"_s},
        {1038, u"'loop' without 'do'"_s},
        {1039, u"Invalid 'exit' statement"_s},
        {1040, u"Invalid 'for' loop control variable"_s},
        {1041, u"Name redefined"_s},
        {1042, u"Must be first statement on the line"_s},
        {1043, u"Cannot assign to non-ByVal argument"_s},
        {1044, u"Cannot use parentheses when calling a Sub"_s},
        {1045, u"Expected literal constant"_s},
        {1046, u"Expected 'In'"_s},
        {1047, u"Expected 'Class'"_s},
        {1048, u"Must be defined inside a Class"_s},
        {1049, u"Expected Let or Set or Get in property declaration"_s},
        {1050, u"Expected 'Property'"_s},
        {1051, u"Number of arguments must be consistent across properties specification"_s},
        {1052, u"Cannot have multiple default property/method in a Class"_s},
        {1053, u"Class initialize or terminate do not have arguments"_s},
        {1054, u"Property set or let must have at least one argument"_s},
        {1055, u"Unexpected 'Next'"_s},
        {1056, u"'Default' can be specified only on 'Property' or 'Function' or 'Sub'"_s},
        {1057, u"'Default' specification must also specify 'Public'"_s},
        {1058, u"'Default' specification can only be on Property Get"_s},
        {5008, u"Illegal assignment"_s},
        {5016, u"Regular Expression object expected"_s},
        {5017, u"Syntax error in regular expression"_s},
        {5018, u"Unexpected quantifier"_s},
        {5019, u"Expected ']' in regular expression"_s},
        {5020, u"Expected ')' in regular expression"_s},
        {5021, u"Invalid range in character set"_s},
        {32811, u"Element not found"_s},
    };
    return texts.value(code, u"Unknown runtime error"_s);
}

Failure failureOf(int code)
{
    return {code, errorText(code), u"VBScript runtime error"_s};
}

void fail(Error error, const QString &subject)
{
    Failure failure = failureOf(int(error));
    if (!subject.isEmpty())
        failure.description += u": '%1'"_s.arg(subject);
    throw failure;
}

} // namespace vbs
