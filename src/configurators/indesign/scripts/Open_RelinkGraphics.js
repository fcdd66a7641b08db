// Re-link all graphics. An update may reorder the links, so the search starts again after each. There are no more rounds than
// links, which also ends the work on a link that stays out of date.
checkDocument(function (doc) {
    for (var round = doc.links.length; round > 0; round--) {
        var i = 0;
        while (i < doc.links.length && doc.links[i].status != LinkStatus.linkOutOfDate)
            i++;
        if (i == doc.links.length)
            return;
        doc.links[i].update();
    }
});
