#pragma once

#include <QString>

namespace vbs {

// The language's own error numbers. Scripts see them in Err.Number.
enum class Error {
    InvalidArgument = 5,
    Overflow = 6,
    OutOfMemory = 7,
    SubscriptOutOfRange = 9,
    FixedArray = 10,
    DivisionByZero = 11,
    TypeMismatch = 13,
    Interrupted = 18,
    OutOfStack = 28,
    ObjectNotSet = 91,
    LoopNotInitialized = 92,
    InvalidUseOfNull = 94,
    ObjectRequired = 424,
    CannotCreateObject = 429,
    FileOrClassNotFound = 432,
    NoSuchMember = 438,
    WrongArgumentCount = 450,
    NotACollection = 451,
    DuplicateKey = 457,
    UndefinedVariable = 500,
    IllegalAssignment = 501,
    UnqualifiedReference = 505,
    UndefinedClass = 506,

    ScriptTooLong = 1001,
    Syntax = 1002,
    ExpectedOpeningBracket = 1005,
    ExpectedClosingBracket = 1006,
    ExpectedSquareBracket = 1007,
    ExpectedIdentifier = 1010,
    ExpectedEqualSign = 1011,
    ExpectedIf = 1012,
    ExpectedTo = 1013,
    ExpectedEnd = 1014,
    ExpectedFunction = 1015,
    ExpectedSub = 1016,
    ExpectedThen = 1017,
    ExpectedWend = 1018,
    ExpectedLoop = 1019,
    ExpectedNext = 1020,
    ExpectedCase = 1021,
    ExpectedSelect = 1022,
    ExpectedExpression = 1023,
    ExpectedStatement = 1024,
    ExpectedEndOfStatement = 1025,
    ExpectedInteger = 1026,
    ExpectedLoopCondition = 1028,
    ExpectedWith = 1029,
    IdentifierTooLong = 1030,
    InvalidNumber = 1031,
    InvalidCharacter = 1032,
    UnterminatedString = 1033,
    LoopWithoutDo = 1038,
    InvalidExit = 1039,
    InvalidLoopVariable = 1040,
    NameRedefined = 1041,
    NotFirstOnLine = 1042,
    BracketsAroundArguments = 1044,
    ExpectedLiteral = 1045,
    ExpectedIn = 1046,
    ExpectedClass = 1047,
    OutsideOfClass = 1048,
    ExpectedAccessor = 1049,
    ExpectedProperty = 1050,
    InconsistentProperty = 1051,
    SecondDefaultMember = 1052,
    EventWithArguments = 1053,
    SetterWithoutArgument = 1054,
    UnexpectedNext = 1055,
    DefaultOnField = 1056,
    DefaultNotPublic = 1057,
    DefaultOnSetter = 1058,

    PatternSyntax = 5017,
    PatternQuantifier = 5018,
    PatternSquareBracket = 5019,
    PatternBracket = 5020,
    PatternRange = 5021,
    ElementNotFound = 32811
};

// An error of the running script: what "On Error Resume Next" passes over and the Err object shows.
struct Failure
{
    // An Error, or any number that a script or an outside object has raised.
    int code = 0;
    QString description;
    QString source;
    QString helpFile;
    int helpContext = 0;
    // The place of the innermost statement that the error has ended.
    int line = 0;
    int column = 0;
};

// The language's text for an error number.
QString errorText(int code);

Failure failureOf(int code);

// Throws a Failure. The subject, such as the name of a variable, is added to the text.
[[noreturn]] void fail(Error error, const QString &subject = {});

} // namespace vbs
