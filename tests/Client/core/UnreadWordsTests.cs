/*
 * Inserts a row that nobody asks for into a copy of the game's texts. It must be the only finding,
 * so unread rows in the real data fail too.
 */
using Velmora.Screen.Storage;
using Velmora.Sim.Tests;
using Velmora.Tools;

namespace Velmora.Client.Tests.Core;

public sealed class UnreadWordsTests
{
    [Fact]
    public void Names_the_only_row_that_nobody_asks_for()
    {
        using var copy = new DataCopy(DataPath.Root);
        int line = copy.Replace("texts/game.tsv", "公告\t", "没人说过\t沒人說過\tNever said\tNunca dicho\tNunca dito\t\n公告\t");
        Assert.StartsWith($"data/texts/game.tsv:{line}: nobody asks for \"没人说过\"", Assert.Single(UnreadWords.Find(copy.Root)));
    }
}
