step(function () { $doc.saveAs(resultFile("raw"), new RawSaveOptions(), true); });
