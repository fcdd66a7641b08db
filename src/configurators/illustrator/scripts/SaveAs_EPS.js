step(function () { $doc.saveAs(resultFile("eps"), new EPSSaveOptions()); });
