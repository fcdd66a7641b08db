step(function () {
    var preferences = $doc.printPreferences;
    preferences.activePrinterPreset = app.printerPresets.item($print_preset);
    preferences.printer = Printer.postscriptFile;
    preferences.pageRange = PageRange.allPages;
    preferences.printFile = resultFile("ps");
    $doc.print(false);
});
