step(function () {
    app.pdfExportPreferences.pageRange = PageRange.allPages;
    $doc.exportFile(ExportFormat.pdfType, resultFile("pdf"), app.pdfExportPresets.item($pdf_preset));
});
