step(function () { saveAsMarkup("xml", "xml-1-00"); });
