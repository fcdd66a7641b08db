step(function () {
    var options = new PDFSaveOptions();
    options.pDFPreset = $pdf_preset;
    $doc.saveAs(resultFile("pdf"), options);
});
