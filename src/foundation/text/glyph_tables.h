/*
 * Holds the glyph names of seven one-byte encodings as plain word lists, which readCodes in
 * glyph_names.cpp expands into arrays indexed by code. A number sets the current code, and each
 * name takes that code and moves it on by one. In the first list "161 exclamdown" runs on to fl at
 * 175, and "177 endash" then leaves 176 without a glyph. Words are separated by one space, also
 * where a string literal ends and the next begins; without that space two names would merge and
 * all names up to the next number would move down by one code.
 */
#pragma once

#include <string_view>

// The glyph names of each code: a number says where the names behind it begin. These tables are those of the PDF standard,
// annex D, with names for the two kinds of space and hyphen.

// clang-format off
inline constexpr std::string_view kStandardGlyphs =
    "32 space exclam quotedbl numbersign dollar percent ampersand quoteright parenleft parenright asterisk plus comma hyphen "
    "period slash zero one two three four five six seven eight nine colon semicolon less equal greater question at A B C D E "
    "F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright asciicircum underscore quoteleft a b c d e "
    "f g h i j k l m n o p q r s t u v w x y z braceleft bar braceright asciitilde 161 exclamdown cent sterling fraction yen "
    "florin section currency quotesingle quotedblleft guillemotleft guilsinglleft guilsinglright fi fl 177 endash dagger "
    "daggerdbl periodcentered 182 paragraph bullet quotesinglbase quotedblbase quotedblright guillemotright ellipsis "
    "perthousand 191 questiondown 193 grave acute circumflex tilde macron breve dotaccent dieresis 202 ring cedilla 205 "
    "hungarumlaut ogonek caron emdash 225 AE 227 ordfeminine 232 Lslash Oslash OE ordmasculine 241 ae 245 dotlessi 248 lslash "
    "oslash oe germandbls";

// The list starts at 24, because eight accents stand before the space, from breve at 24 to tilde
// at 31. Codes 127, 159 and 173 have no glyph. The last two are 0x9F and 0xAD, the bytes that
// decodeUnmarked in encoding.cpp takes as a hint of Shift-JIS, so the two places must agree. Code
// 39 is quotesingle and 96 is grave here, while the standard list has quoteright and quoteleft
// there.
inline constexpr std::string_view kPDFDocGlyphs =
    "24 breve caron circumflex dotaccent hungarumlaut ogonek ring tilde space exclam quotedbl numbersign dollar percent "
    "ampersand quotesingle parenleft parenright asterisk plus comma hyphen period slash zero one two three four five six "
    "seven eight nine colon semicolon less equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z "
    "bracketleft backslash bracketright asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z "
    "braceleft bar braceright asciitilde 128 bullet dagger daggerdbl ellipsis emdash endash florin fraction guilsinglleft "
    "guilsinglright minus perthousand quotedblbase quotedblleft quotedblright quoteleft quoteright quotesinglbase trademark "
    "fi fl Lslash OE Scaron Ydieresis Zcaron dotlessi lslash oe scaron zcaron 160 Euro exclamdown cent sterling currency yen "
    "brokenbar section dieresis copyright ordfeminine guillemotleft logicalnot 174 registered macron degree plusminus "
    "twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior ordmasculine guillemotright onequarter "
    "onehalf threequarters questiondown Agrave Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute "
    "Ecircumflex Edieresis Igrave Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply "
    "Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex atilde adieresis aring ae "
    "ccedilla egrave eacute ecircumflex edieresis igrave iacute icircumflex idieresis eth ntilde ograve oacute ocircumflex "
    "otilde odieresis divide oslash ugrave uacute ucircumflex udieresis yacute thorn ydieresis";

// One run of 224 names fills the codes 32 to 255 without a gap, so a name added or removed moves
// all that follow. The codes 127, 129, 141, 143, 144 and 157 are filled with bullet, whose own
// code is 149. GlyphNameToCode has a special case for this, as its search would return 127. Code
// 160 is nbspace and 173 is sfthyphen, so that they can be told from space at 32 and hyphen at 45
// in both directions.
inline constexpr std::string_view kWinAnsiGlyphs =
    "32 space exclam quotedbl numbersign dollar percent ampersand quotesingle parenleft parenright asterisk plus comma hyphen "
    "period slash zero one two three four five six seven eight nine colon semicolon less equal greater question at A B C D E "
    "F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright asciicircum underscore grave a b c d e f g "
    "h i j k l m n o p q r s t u v w x y z braceleft bar braceright asciitilde bullet Euro bullet quotesinglbase florin "
    "quotedblbase ellipsis dagger daggerdbl circumflex perthousand Scaron guilsinglleft OE bullet Zcaron bullet bullet "
    "quoteleft quoteright quotedblleft quotedblright bullet endash emdash tilde trademark scaron guilsinglright oe bullet "
    "zcaron Ydieresis nbspace exclamdown cent sterling currency yen brokenbar section dieresis copyright ordfeminine "
    "guillemotleft logicalnot sfthyphen registered macron degree plusminus twosuperior threesuperior acute mu paragraph "
    "periodcentered cedilla onesuperior ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave "
    "Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave Iacute Icircumflex "
    "Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply Oslash Ugrave Uacute Ucircumflex Udieresis "
    "Yacute Thorn germandbls agrave aacute acircumflex atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis "
    "igrave iacute icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash ugrave uacute "
    "ucircumflex udieresis yacute thorn ydieresis";

// The upper half follows its own order, so an accented letter has another code than in WinAnsi:
// Adieresis is 128 here and 196 there. Numbers restart the count after each gap. For example, "180
// yen mu" sets 180 and 181, and "187 ordfeminine" leaves 182 to 186 without a glyph.
// CodeToGlyphName returns an empty text for such codes. The no-break space has the name nbspace
// here too, at code 202, and the list ends with caron at 255.
inline constexpr std::string_view kMacRomanGlyphs =
    "32 space exclam quotedbl numbersign dollar percent ampersand quotesingle parenleft parenright asterisk plus comma hyphen "
    "period slash zero one two three four five six seven eight nine colon semicolon less equal greater question at A B C D E "
    "F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright asciicircum underscore grave a b c d e f g "
    "h i j k l m n o p q r s t u v w x y z braceleft bar braceright asciitilde 128 Adieresis Aring Ccedilla Eacute Ntilde "
    "Odieresis Udieresis aacute agrave acircumflex adieresis atilde aring ccedilla eacute egrave ecircumflex edieresis iacute "
    "igrave icircumflex idieresis ntilde oacute ograve ocircumflex odieresis otilde uacute ugrave ucircumflex udieresis "
    "dagger degree cent sterling section bullet paragraph germandbls registered copyright trademark acute dieresis 174 AE "
    "Oslash 177 plusminus 180 yen mu 187 ordfeminine ordmasculine 190 ae oslash questiondown exclamdown logicalnot 196 florin "
    "199 guillemotleft guillemotright ellipsis nbspace Agrave Atilde Otilde OE oe endash emdash quotedblleft quotedblright "
    "quoteleft quoteright divide 216 ydieresis Ydieresis fraction currency guilsinglleft guilsinglright fi fl daggerdbl "
    "periodcentered quotesinglbase quotedblbase perthousand Acircumflex Ecircumflex Aacute Edieresis Egrave Iacute "
    "Icircumflex Idieresis Igrave Oacute Ocircumflex 241 Ograve Uacute Ucircumflex Ugrave dotlessi circumflex tilde macron "
    "breve dotaccent ring cedilla hungarumlaut ogonek caron";

// Small capitals stand at the codes of the lower-case letters, from Asmall at 97 to Zsmall at 122,
// and old-style figures at those of the digits, 48 to 57. Superior and inferior figures follow no
// such rule: onesuperior is 218 and sevensuperior 224, but ninesuperior comes next at 225 and
// eightsuperior is at 161. Their codes must therefore be looked up and not calculated. Many runs
// hold a single name, as in "61 threequartersemdash 63 questionsmall", which leaves 62 empty. The
// codes 252 to 255 have no glyph.
inline constexpr std::string_view kMacExpertGlyphs =
    "32 space exclamsmall Hungarumlautsmall centoldstyle dollaroldstyle dollarsuperior ampersandsmall Acutesmall "
    "parenleftsuperior parenrightsuperior twodotenleader onedotenleader comma hyphen period fraction zerooldstyle oneoldstyle "
    "twooldstyle threeoldstyle fouroldstyle fiveoldstyle sixoldstyle sevenoldstyle eightoldstyle nineoldstyle colon semicolon "
    "61 threequartersemdash 63 questionsmall 68 Ethsmall 71 onequarter onehalf threequarters oneeighth threeeighths "
    "fiveeighths seveneighths onethird twothirds 86 ff fi fl ffi ffl parenleftinferior 93 parenrightinferior Circumflexsmall "
    "hypheninferior Gravesmall Asmall Bsmall Csmall Dsmall Esmall Fsmall Gsmall Hsmall Ismall Jsmall Ksmall Lsmall Msmall "
    "Nsmall Osmall Psmall Qsmall Rsmall Ssmall Tsmall Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted "
    "rupiah Tildesmall 129 asuperior centsuperior 135 Aacutesmall Agravesmall Acircumflexsmall Adieresissmall Atildesmall "
    "Aringsmall Ccedillasmall Eacutesmall Egravesmall Ecircumflexsmall Edieresissmall Iacutesmall Igravesmall "
    "Icircumflexsmall Idieresissmall Ntildesmall Oacutesmall Ogravesmall Ocircumflexsmall Odieresissmall Otildesmall "
    "Uacutesmall Ugravesmall Ucircumflexsmall Udieresissmall 161 eightsuperior fourinferior threeinferior sixinferior "
    "eightinferior seveninferior Scaronsmall 169 centinferior twoinferior 172 Dieresissmall 174 Caronsmall osuperior "
    "fiveinferior 178 commainferior periodinferior Yacutesmall 182 dollarinferior 185 Thornsmall 187 nineinferior "
    "zeroinferior Zcaronsmall AEsmall Oslashsmall questiondownsmall oneinferior Lslashsmall 201 Cedillasmall 207 OEsmall "
    "figuredash hyphensuperior 214 exclamdownsmall 216 Ydieresissmall 218 onesuperior twosuperior threesuperior foursuperior "
    "fivesuperior sixsuperior sevensuperior ninesuperior zerosuperior 228 esuperior rsuperior tsuperior 233 isuperior "
    "ssuperior dsuperior 241 lsuperior Ogoneksmall Brevesmall Macronsmall bsuperior nsuperior msuperior commasuperior "
    "periodsuperior Dotaccentsmall Ringsmall";

// Greek letters stand at the codes of Latin ones, not in the order of the Greek alphabet: Alpha is
// 65, Beta 66 and Chi 67, with the small letters 32 higher. Names such as theta1 at 74 and sigma1
// at 86 end in a digit, which does no harm, because readCodes looks only at the first character to
// tell a number from a name. Code 45 is minus, and hyphen is not in the list, so GlyphNameToCode
// returns -1 for it. Codes 127 to 159, 240 and 255 are empty.
inline constexpr std::string_view kSymbolGlyphs =
    "32 space exclam universal numbersign existential percent ampersand suchthat parenleft parenright asteriskmath plus comma "
    "minus period slash zero one two three four five six seven eight nine colon semicolon less equal greater question "
    "congruent Alpha Beta Chi Delta Epsilon Phi Gamma Eta Iota theta1 Kappa Lambda Mu Nu Omicron Pi Theta Rho Sigma Tau "
    "Upsilon sigma1 Omega Xi Psi Zeta bracketleft therefore bracketright perpendicular underscore radicalex alpha beta chi "
    "delta epsilon phi gamma eta iota phi1 kappa lambda mu nu omicron pi theta rho sigma tau upsilon omega1 omega xi psi zeta "
    "braceleft bar braceright similar 160 Euro Upsilon1 minute lessequal fraction infinity florin club diamond heart spade "
    "arrowboth arrowleft arrowup arrowright arrowdown degree plusminus second greaterequal multiply proportional partialdiff "
    "bullet divide notequal equivalence approxequal ellipsis arrowvertex arrowhorizex carriagereturn aleph Ifraktur Rfraktur "
    "weierstrass circlemultiply circleplus emptyset intersection union propersuperset reflexsuperset notsubset propersubset "
    "reflexsubset element notelement angle gradient registerserif copyrightserif trademarkserif product radical dotmath "
    "logicalnot logicaland logicalor arrowdblboth arrowdblleft arrowdblup arrowdblright arrowdbldown lozenge angleleft "
    "registersans copyrightsans trademarksans summation parenlefttp parenleftex parenleftbt bracketlefttp bracketleftex "
    "bracketleftbt bracelefttp braceleftmid braceleftbt braceex 241 angleright integral integraltp integralex integralbt "
    "parenrighttp parenrightex parenrightbt bracketrighttp bracketrightex bracketrightbt bracerighttp bracerightmid "
    "bracerightbt";

// The number in a name is not its code: a1 is 33, a105 is 48 and a10 is 65. Only the bare numbers
// 32, 128, 161 and 241 set the code, and the letter in front keeps the names from being read as
// numbers. The names are out of numerical order in many places, and sorting them would assign
// wrong glyphs. The second run ends with a96 at 141, so 142 to 160 are empty, as are 127, 240 and
// 255.
inline constexpr std::string_view kZapfDingbatsGlyphs =
    "32 space a1 a2 a202 a3 a4 a5 a119 a118 a117 a11 a12 a13 a14 a15 a16 a105 a17 a18 a19 a20 a21 a22 a23 a24 a25 a26 a27 a28 "
    "a6 a7 a8 a9 a10 a29 a30 a31 a32 a33 a34 a35 a36 a37 a38 a39 a40 a41 a42 a43 a44 a45 a46 a47 a48 a49 a50 a51 a52 a53 a54 "
    "a55 a56 a57 a58 a59 a60 a61 a62 a63 a64 a65 a66 a67 a68 a69 a70 a71 a72 a73 a74 a203 a75 a204 a76 a77 a78 a79 a81 a82 "
    "a83 a84 a97 a98 a99 a100 128 a89 a90 a93 a94 a91 a92 a205 a85 a206 a86 a87 a88 a95 a96 161 a101 a102 a103 a104 a106 a107 "
    "a108 a112 a111 a110 a109 a120 a121 a122 a123 a124 a125 a126 a127 a128 a129 a130 a131 a132 a133 a134 a135 a136 a137 a138 "
    "a139 a140 a141 a142 a143 a144 a145 a146 a147 a148 a149 a150 a151 a152 a153 a154 a155 a156 a157 a158 a159 a160 a161 a163 "
    "a164 a196 a165 a192 a166 a167 a168 a169 a170 a171 a172 a173 a162 a174 a175 a176 a177 a178 a179 a193 a180 a199 a181 a200 "
    "a182 241 a201 a183 a184 a197 a185 a194 a198 a186 a195 a187 a188 a189 a190 a191";
// clang-format on
