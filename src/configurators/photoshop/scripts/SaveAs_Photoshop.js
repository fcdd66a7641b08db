step(function () { $doc.saveAs(resultFile("psd"), new PhotoshopSaveOptions(), true); });
