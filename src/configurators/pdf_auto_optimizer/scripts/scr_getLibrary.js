// Answers with one of pdfAutoOptimizer's lists, or with a text that begins with "ERROR:".
function main()
{
    try {
        return pdfAutoOptimizer.%method%.join("/::/");
    } catch (error) {
        var answer = "ERROR: " + (error.description || error);
        console.println(answer);
        console.println("pdfAutoOptimizer last error message:");
        console.println(pdfAutoOptimizer.getLastErrorMessage());
        return answer;
    }
}
