// A document's text names the states of its links and fonts: "link:linkMissing font:notAvailable".
var UserInteractionLevels = standIn.names("neverInteract");
var SaveOptions = standIn.names("no");
var LinkStatus = standIn.names("normal linkMissing linkOutOfDate linkEmbedded");
var FontStatus = standIn.names("installed notAvailable");
var PageRange = standIn.names("allPages");
var ExportFormat = standIn.names("pdfType jpg");
var Printer = standIn.names("postscriptFile");
var JPEGOptionsQuality = standIn.names("low medium high maximum");
var JPEGOptionsFormat = standIn.names("baselineEncoding progressiveEncoding");
var ExportRangeOrAllPages = standIn.names("exportRange");

standIn.presets = function (names) {
    var presets = names.map(name => ({ name: name, toString: () => name }));
    presets.item = name => presets.find(preset => preset.name == name);
    return presets;
};

var app = {
    // The frontmost comes first.
    documents: [standIn.foreignDocument],
    printerPresets: standIn.presets(["[Default]", "Plates"]),
    pdfExportPresets: standIn.presets(["[Press]", "[Press Quality]"]),
    pdfExportPreferences: {},
    jpegExportPreferences: {},
    updateFonts: function () { standIn.fonts = host.list(programFolder + "/Fonts/Helmfern"); },

    open: function (file) {
        if (app.scriptPreferences && app.scriptPreferences.userInteractionLevel != UserInteractionLevels.neverInteract)
            throw new Error("A dialog waits for an answer");
        var doc = standIn.openDocument(file, SaveOptions.no);
        app.documents.unshift(app.documents.pop());
        var statesOf = kind => doc.story[0].split(" ").filter(word => word.startsWith(kind + ":")).map(word => word.split(":")[1]);
        doc.story.push("fonts=" + standIn.fonts.join(","));
        doc.pages = [1, 2];
        doc.fonts = statesOf("font").map(status => ({ status: status }));
        doc.links = statesOf("link").map(status => ({
            status: status,
            update: function () {
                doc.story.push("updated=" + this.status);
                if (this.status == LinkStatus.linkOutOfDate)
                    this.status = LinkStatus.normal;
            }
        }));
        doc.allGraphics = doc.links.map(link => ({ itemLink: link })).concat({ itemLink: null });
        doc.printPreferences = {};
        doc.print = () => doc.writeTo(doc.printPreferences.printFile, standIn.describe(doc.printPreferences));
        doc.save = function (target) {
            doc.writeTo(target, "saved");
            return doc;
        };
        doc.exportFile = function (format, target, preset) {
            var settings = format == ExportFormat.jpg ? app.jpegExportPreferences : { preset: preset };
            doc.writeTo(target, standIn.describe({ format: format }) + " " + standIn.describe(settings));
        };
        return doc;
    }
};

// The server has no dialogs, and so no preferences for them.
if (!progId.startsWith("InDesignServer"))
    app.scriptPreferences = {};

standIn.objects.push({
    DoScript: function (script, language) {
        if (language != 1246973031)
            throw new Error("Unknown script language");
        return standIn.runScript(script);
    }
});
