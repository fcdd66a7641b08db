// Find unavailable images
checkDocument(function (doc) {
    var graphics = doc.allGraphics;
    for (var i = 0; i < graphics.length; i++) {
        if (graphics[i].itemLink != null && graphics[i].itemLink.status == LinkStatus.linkMissing)
            return "Unavailable images were found in the document";
    }
});
