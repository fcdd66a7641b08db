step(function () { $doc = $doc.save(resultFile("indd")); });
