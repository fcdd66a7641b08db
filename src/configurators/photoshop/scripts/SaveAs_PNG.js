step(function () { $doc.saveAs(resultFile("png"), new PNGSaveOptions(), true); });
