step(function () {
    var options = new PDFSaveOptions();
    options.presetFile = $pdf_preset.replace(/^\[(.*)\]$/, "$1");
    options.embedColorProfile = $include_ICC_profile;
    $doc.saveAs(resultFile("pdf"), options, true);
});
