function findPreset(name)
{
    for (var i = 0; i < app.pdfExportPresets.length; i++) {
        if (app.pdfExportPresets[i].name == name)
            return app.pdfExportPresets[i];
    }
    throw new Error("The application has no such preset");
}

step(function () {
    var file = resultFile("pdf");
    app.pdfExportPreferences.pageRange = PageRange.allPages;
    saveWithPreset(function (name) {
        $doc.exportFile(ExportFormat.pdfType, file, findPreset(name));
    });
});
