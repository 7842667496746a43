/*
 * Checks that TableWriter.Write lays out a screen table in a fixed way while keeping its values
 * and comments. The same expected text is compared with the result for an untidy table and for the
 * tidy one.
 */
using Velmora.Screen.Tables;

namespace Velmora.Screen.Tests.Tables;

public sealed class TableWriterTests
{
    [Fact]
    public void Formatted_screen_table_has_a_line_for_each_widget_and_the_same_content()
    {
        // Contains what is easily lost: slashes within a string, an escaped character beside a
        // plain one, the final zero of 1.50, comments, empty lines, and a trailing comma that has
        // to go.
        const string unformatted = """
            { "about": "\u732B // no comment",
              "parts": { "cell": {"id":"cell","at":[0,0, 1.50,2]} },   // at the end of a line

              // over the widgets
              "widgets": [ { "id": "a", "kids": [ { "id": "b" }, { "id": "c",
                "set": { "x": true, "y": { "text": "" } } }, ], "hide": true },

                { "row": "cell", "rows": [ {}, {} ] }, { "rows": [ { "id": "1" } ], "kids": [] } ],
              "states": { "other": { "b": false, "c": "猫" } }
            }
            """;
        // Filled lists of widgets get a line for each entry, while empty ones and empty rows stay
        // on the line of their parent.
        const string formatted = """
            {
              "about": "\u732B // no comment",
              "parts": {
                "cell": { "id": "cell", "at": [0, 0, 1.50, 2] }
              }, // at the end of a line

              // over the widgets
              "widgets": [
                { "id": "a", "kids": [
                  { "id": "b" },
                  { "id": "c", "set": { "x": true, "y": { "text": "" } } }
                ], "hide": true },

                { "row": "cell", "rows": [{}, {}] },
                { "rows": [
                  { "id": "1" }
                ], "kids": [] }
              ],
              "states": {
                "other": {
                  "b": false,
                  "c": "猫"
                }
              }
            }

            """;
        Assert.Equal(formatted, TableWriter.Write(unformatted));
        // Formatting twice must change nothing, or each save would alter the table again.
        Assert.Equal(formatted, TableWriter.Write(formatted));
    }
}
