step(function () {
    var file = resultFile("pdf");
    saveWithPreset(function (preset) {
        var options = new PDFSaveOptions();
        options.pDFPreset = preset;
        $doc.saveAs(file, options);
    });
});
