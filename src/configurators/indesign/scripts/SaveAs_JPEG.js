// One file for each page.
step(function () {
    var preferences = app.jpegExportPreferences;
    preferences.jpegQuality = JPEGOptionsQuality[$jpeg_quality.toLowerCase()];
    preferences.jpegRenderingStyle = JPEGOptionsFormat[$jpeg_format.toLowerCase() + "Encoding"];
    preferences.jpegExportRange = ExportRangeOrAllPages.exportRange;
    var pageCount = $doc.pages.length;
    for (var page = 1; page <= pageCount; page++) {
        // With a plus sign the number counts from the start of the document, whatever its sections call their pages.
        preferences.pageString = "+" + page;
        $doc.exportFile(ExportFormat.jpg, resultFile("jpg", pageCount > 1 ? "_" + page : ""));
    }
    if ($make_jobfolder)
        $jobfolder = $filename;
});
