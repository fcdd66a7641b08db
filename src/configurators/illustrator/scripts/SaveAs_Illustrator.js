step(function () { $doc.saveAs(resultFile("ai"), new IllustratorSaveOptions()); });
