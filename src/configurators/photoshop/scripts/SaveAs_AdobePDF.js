step(function () {
    var file = resultFile("pdf");
    saveWithPreset(function (preset) {
        var options = new PDFSaveOptions();
        options.presetFile = preset.replace(/^\[(.*)\]$/, "$1");
        options.embedColorProfile = $include_ICC_profile;
        $doc.saveAs(file, options, true);
    });
});
