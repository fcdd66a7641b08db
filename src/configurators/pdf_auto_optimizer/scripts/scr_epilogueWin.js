// A script can write no file but a form's data, so the answer of main() goes into the one field of a new document.
function menuHandler()
{
    var form = app.newDoc();
    var field = form.addField("Output", "text", 0, [36, 36, 72, 144]);
    try {
        field.value = main();
    } catch (error) {
        field.value = "ERROR: " + error;
    }
    form.exportAsXFDF({ cPath: "%resfile%" });
    form.closeDoc(true);
}

try {
    app.addMenuItem({ cName: "BrandexPDFAO", cParent: "File", nPos: 0, cExec: "menuHandler();" });
    app.hideMenuItem("BrandexPDFAO");
} catch (error) {
    console.println("ERROR: " + error);
}
