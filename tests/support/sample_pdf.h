#pragma once

#include <QByteArray>

// Two pages of 200 x 100 points. Readers find the objects without a cross-reference table.
inline const QByteArray twoPagePdf = "%PDF-1.4\n"
                                     "1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
                                     "2 0 obj <</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 100]>> endobj\n"
                                     "3 0 obj <</Type/Page/Parent 2 0 R>> endobj\n"
                                     "4 0 obj <</Type/Page/Parent 2 0 R>> endobj\n"
                                     "trailer <</Root 1 0 R>>\n%%EOF\n";
