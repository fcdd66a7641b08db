// $arg1 is the number of pages in each file. $arg2 goes before the name and $arg3 behind it; in both, the words "start", "end"
// and "total" stand for the first page, the last page and the page count.
step(function () {
    var pagesPerFile = Math.floor(Number($arg1));
    if (!(pagesPerFile >= 1))
        throw new Error("The number of pages per file must be at least 1");
    var name = $filename.replace(/^_[0-9A-Z]{7}_/, "");
    function fill(pattern, start, end)
    {
        var numbers = { start: start, end: end, total: $doc.numPages };
        var text = pattern.replace(/start|end|total/g, function (word) { return pageNumber(numbers[word]); });
        return text.replace(/[\/\\:,]/g, "_");
    }
    // Without a page number in its name each file would replace the one before.
    var needsNumber = $doc.numPages > pagesPerFile && !/start|end/.test($arg2 + " " + $arg3);
    var suffix = needsNumber ? $arg3 + "_start" : $arg3;
    for (var start = 1; start <= $doc.numPages; start += pagesPerFile) {
        var end = Math.min(start + pagesPerFile - 1, $doc.numPages);
        var path = $outfolder + "/" + fill($arg2, start, end) + name + fill(suffix, start, end) + ".pdf";
        $doc.extractPages({ nStart: start - 1, nEnd: end - 1, cPath: path });
        $outfiles.push(path);
    }
    if ($make_jobfolder)
        $jobfolder = $filename;
});
