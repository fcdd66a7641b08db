// The system name table of the language: the names that binary tokens can give by index.

#include "pdf/postscript/interpreter/binary_encoding.h"

// clang-format off
static constexpr std::string_view kLowSystemNames[] = {
    "abs", "add", "aload", "anchorsearch", "and", "arc", "arcn", "arct", "arcto", "array", "ashow", "astore", "awidthshow",
    "begin", "bind", "bitshift", "ceiling", "charpath", "clear", "cleartomark", "clip", "clippath", "closepath", "concat",
    "concatmatrix", "copy", "count", "counttomark", "currentcmykcolor", "currentdash", "currentdict", "currentfile",
    "currentfont", "currentgray", "currentgstate", "currenthsbcolor", "currentlinecap", "currentlinejoin", "currentlinewidth",
    "currentmatrix", "currentpoint", "currentrgbcolor", "currentshared", "curveto", "cvi", "cvlit", "cvn", "cvr", "cvrs", "cvs",
    "cvx", "def", "defineusername", "dict", "div", "dtransform", "dup", "end", "eoclip", "eofill", "eoviewclip", "eq", "exch",
    "exec", "exit", "file", "fill", "findfont", "flattenpath", "floor", "flush", "flushfile", "for", "forall", "ge", "get",
    "getinterval", "grestore", "gsave", "gstate", "gt", "identmatrix", "idiv", "idtransform", "if", "ifelse", "image",
    "imagemask", "index", "ineofill", "infill", "initviewclip", "inueofill", "inufill", "invertmatrix", "itransform", "known",
    "le", "length", "lineto", "load", "loop", "lt", "makefont", "matrix", "maxlength", "mod", "moveto", "mul", "ne", "neg",
    "newpath", "not", "null", "or", "pathbbox", "pathforall", "pop", "print", "printobject", "put", "putinterval", "rcurveto",
    "read", "readhexstring", "readline", "readstring", "rectclip", "rectfill", "rectstroke", "rectviewclip", "repeat", "restore",
    "rlineto", "rmoveto", "roll", "rotate", "round", "save", "scale", "scalefont", "search", "selectfont", "setbbox",
    "setcachedevice", "setcachedevice2", "setcharwidth", "setcmykcolor", "setdash", "setfont", "setgray", "setgstate",
    "sethsbcolor", "setlinecap", "setlinejoin", "setlinewidth", "setmatrix", "setrgbcolor", "setshared", "shareddict", "show",
    "showpage", "stop", "stopped", "store", "string", "stringwidth", "stroke", "strokepath", "sub", "systemdict", "token",
    "transform", "translate", "truncate", "type", "uappend", "ucache", "ueofill", "ufill", "undef", "upath", "userdict",
    "ustroke", "viewclip", "viewclippath", "where", "widthshow", "write", "writehexstring", "writeobject", "writestring",
    "wtranslation", "xor", "xshow", "xyshow", "yshow", "FontDirectory", "SharedFontDirectory", "Courier", "Courier-Bold",
    "Courier-BoldOblique", "Courier-Oblique", "Helvetica", "Helvetica-Bold", "Helvetica-BoldOblique", "Helvetica-Oblique",
    "Symbol", "Times-Bold", "Times-BoldItalic", "Times-Italic", "Times-Roman", "execuserobject", "currentcolor",
    "currentcolorspace", "currentglobal", "execform", "filter", "findresource", "globaldict", "makepattern", "setcolor",
    "setcolorspace", "setglobal", "setpagedevice", "setpattern",
};

// An entry's position is its meaning: GetSystemName serves position n of this table for index 256
// + n, so "=" answers to 256 and "]", at position 5, to 261. Inserting, removing or sorting
// entries shifts the later names and silently changes what existing binary tokens refer to. The
// commas matter as much, since C++ joins adjacent string literals: a lost comma still compiles,
// merges two names into one and moves the rest down by one. Single letters differ by case, so "A"
// and "a" are separate entries.
static constexpr std::string_view kHighSystemNames[] = {
    "=", "==", "ISOLatin1Encoding", "StandardEncoding", "[", "]", "atan", "banddevice", "bytesavailable", "cachestatus",
    "closefile", "colorimage", "condition", "copypage", "cos", "countdictstack", "countexecstack", "cshow",
    "currentblackgeneration", "currentcacheparams", "currentcolorscreen", "currentcolortransfer", "currentcontext",
    "currentflat", "currenthalftone", "currenthalftonephase", "currentmiterlimit", "currentobjectformat", "currentpacking",
    "currentscreen", "currentstrokeadjust", "currenttransfer", "currentundercolorremoval", "defaultmatrix", "definefont",
    "deletefile", "detach", "deviceinfo", "dictstack", "echo", "erasepage", "errordict", "execstack", "executeonly", "exp",
    "false", "filenameforall", "fileposition", "fork", "framedevice", "grestoreall", "handleerror", "initclip", "initgraphics",
    "initmatrix", "instroke", "inustroke", "join", "kshow", "ln", "lock", "log", "mark", "monitor", "noaccess", "notify",
    "nulldevice", "packedarray", "quit", "rand", "rcheck", "readonly", "realtime", "renamefile", "renderbands", "resetfile",
    "reversepath", "rootfont", "rrand", "run", "scheck", "setblackgeneration", "setcachelimit", "setcacheparams",
    "setcolorscreen", "setcolortransfer", "setfileposition", "setflat", "sethalftone", "sethalftonephase", "setmiterlimit",
    "setobjectformat", "setpacking", "setscreen", "setstrokeadjust", "settransfer", "setucacheparams", "setundercolorremoval",
    "sin", "sqrt", "srand", "stack", "status", "statusdict", "true", "ucachestatus", "undefinefont", "usertime", "ustrokepath",
    "version", "vmreclaim", "vmstatus", "wait", "wcheck", "xcheck", "yield", "defineuserobject", "undefineuserobject",
    "UserObjects", "cleardictstack", "A", "B", "C", "D", "E", "F", "G", "H", "I", "J", "K", "L", "M", "N", "O", "P", "Q", "R",
    "S", "T", "U", "V", "W", "X", "Y", "Z", "a", "b", "c", "d", "e", "f", "g", "h", "i", "j", "k", "l", "m", "n", "o", "p", "q",
    "r", "s", "t", "u", "v", "w", "x", "y", "z", "setvmthreshold", "<<", ">>", "currentcolorrendering", "currentdevparams",
    "currentoverprint", "currentpagedevice", "currentsystemparams", "currentuserparams", "defineresource", "findencoding",
    "gcheck", "glyphshow", "languagelevel", "product", "pstack", "resourceforall", "resourcestatus", "revision", "serialnumber",
    "setcolorrendering", "setdevparams", "setoverprint", "setsystemparams", "setuserparams", "startjob", "undefineresource",
    "GlobalFontDirectory", "ASCII85Decode", "ASCII85Encode", "ASCIIHexDecode", "ASCIIHexEncode", "CCITTFaxDecode",
    "CCITTFaxEncode", "DCTDecode", "DCTEncode", "LZWDecode", "LZWEncode", "NullEncode", "RunLengthDecode", "RunLengthEncode",
    "SubFileDecode", "CIEBasedA", "CIEBasedABC", "DeviceCMYK", "DeviceGray", "DeviceRGB", "Indexed", "Pattern", "Separation",
};
// clang-format on

std::string_view GetSystemName(std::uint32_t index)
{
    // The indices form two blocks with a gap between them. The low table has 226 entries, which
    // take 0 to 225, and the high one starts at 256 whatever the length of the low one. The start
    // must therefore stay a constant of its own: if it were computed from the low table's size,
    // one added low name would renumber the whole high block.
    static constexpr std::uint32_t kFirstHighIndex = 256;
    // The index is unsigned, so this one comparison is enough and no negative value can reach the
    // array. Index 0 gives "abs" and 225 gives "setpattern", while 226 fails here and goes on to
    // the next test. The bound follows the table's own size, so there is no separate count to keep
    // in step.
    if (index < std::size(kLowSystemNames))
        return kLowSystemNames[index];
    // The first test comes before the subtraction because unsigned arithmetic wraps: 230 - 256
    // would be 4294967270, not -26. An index in the gap from 226 to 255 stops there, and one past
    // the end of the high table stops at the second test. Index 262 passes both and reads position
    // 6, "atan".
    if (index >= kFirstHighIndex && index - kFirstHighIndex < std::size(kHighSystemNames))
        return kHighSystemNames[index - kFirstHighIndex];
    // An index without a name gives an empty view and no error, so callers have to test for it.
    // The answer is unambiguous because neither table holds an empty name. Views of real names
    // point at string literals and stay valid for the whole run of the program.
    return {};
}
