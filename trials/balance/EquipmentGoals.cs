using Velmora.Engine;
using Velmora.Sim;
using static Velmora.Trials.Goal;

namespace Velmora.Trials;

/// <summary>
/// Checks that no piece of equipment is the right answer for everybody: a team whose heroes all buy the same large
/// piece first, or wear the same boots, must not win much more often than a team with the recommended equipment.
/// </summary>
static class EquipmentGoals
{
    const int MaxWins = 58;

    /// <summary>Minimum price of a large piece.</summary>
    const int LargePiece = 1500;

    /// <param name="pieceIndex">the only piece to check; 0: all</param>
    public static bool PrintAll(Content content, int count, int seed, int pieceIndex)
    {
        var pieces = content.Assets.All<CommodityInfo>()
            .Where(info => pieceIndex > 0 ? info.Index == pieceIndex : IsBoots(info) || info.Price >= LargePiece)
            .OrderBy(static info => info.Index).ToArray();
        var winsByPiece = pieces.Select(piece => (piece.Index, Wins: GetWins(content, count, seed, piece)))
            .OrderByDescending(static pair => pair.Wins).ToArray();
        foreach (var (index, wins) in winsByPiece) Console.WriteLine($"{index} first: wins {wins:0} %");
        return Print(winsByPiece.All(static pair => pair.Wins <= MaxWins),
            $"no large piece and no boots are best for every hero: a team that buys them first wins at most "
                + $"{MaxWins} %: {winsByPiece[0].Wins:0} % with {winsByPiece[0].Index}");
    }

    static bool IsBoots(CommodityInfo info) =>
        info.Type == CommodityType.Move && info.SynthesisIndexs.Any(static part => part > 0);

    /// <summary>Returns the win rate of the team with the piece. Both teams of each line-up get it once.</summary>
    static double GetWins(Content content, int count, int seed, CommodityInfo piece) =>
        Enumerable.Range(0, count).AsParallel().Select(i =>
        {
            int team = i / 2 % 2;
            int[] heroes = BalanceCommand.DrawHeroes(content, seed, i, -1);
            return WatchedMatch.Play(content, seed + i / 2, heroes, BalanceCommand.MaxMinutes,
                prepare: frame => BuyFirst(frame, team, piece)).Winner == team;
        }).Percent(static isWon => isWon);

    /// <summary>
    /// Puts the piece at the start of a team's shopping lists. It replaces the recommended boots, which come first, or
    /// the last piece.
    /// </summary>
    static void BuyFirst(Frame frame, int team, CommodityInfo piece)
    {
        foreach (var hero in frame.With<Inventory, CharacterData>())
        {
            if (frame.Get<CharacterData>(hero).TeamID != team) continue;
            var list = frame.Open(frame.Get<Inventory>(hero).Preset);
            int position = list.IndexOf(piece.Index);
            if (position < 0) position = IsBoots(piece) ? 0 : list.Count - 1;
            for (; position > 0; position--) list[position] = list[position - 1];
            list[0] = piece.Index;
        }
    }
}
