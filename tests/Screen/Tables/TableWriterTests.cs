using Velmora.Screen.Tables;

namespace Velmora.Screen.Tests.Tables;

public sealed class TableWriterTests
{
    [Fact]
    public void Each_widget_gets_a_line_and_all_that_was_written_stays()
    {
        const string hasty = """
            { "about": "\u732B // no comment", "parts": { "cell": {"id":"cell","at":[0,0, 1.50,2]} },   // at the end of a line

              // over the widgets
              "widgets": [ { "id": "a", "kids": [ { "id": "b" }, { "id": "c", "set": { "x": true, "y": { "text": "" } } }, ], "hide": true },

                { "row": "cell", "rows": [ {}, {} ] }, { "rows": [ { "id": "1" } ], "kids": [] } ],
              "states": { "other": { "b": false, "c": "猫" } }
            }
            """, tidy = """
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
        Assert.Equal(tidy, TableWriter.Write(hasty));
        Assert.Equal(tidy, TableWriter.Write(tidy));
    }
}
