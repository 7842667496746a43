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

    /// <summary>Number of matches after which a win rate is compared with the limit.</summary>
    const int MatchesPerStep = 40;

    /// <param name="pieceIndex">the only piece to check; 0: all</param>
    public static bool PrintAll(Content content, int maxCount, int seed, int pieceIndex)
    {
        var pieces = content.Assets.All<CommodityInfo>()
            .Where(info => pieceIndex > 0 ? info.Index == pieceIndex : IsBoots(info) || info.Price >= LargePiece)
            .OrderBy(static info => info.Index).ToArray();
        double bestWins = 0;
        int bestPiece = 0;
        foreach (var piece in pieces)
        {
            var (wins, count) = GetWins(content, maxCount, seed, piece);
            Console.WriteLine($"{piece.Index} first: wins {wins:0} % of {count} matches");
            if (wins <= bestWins) continue;
            bestWins = wins;
            bestPiece = piece.Index;
        }
        return Print(bestWins <= MaxWins, "no large piece and no boots are best for every hero: "
            + $"a team that buys them first wins at most {MaxWins} %: {bestWins:0} % with {bestPiece}");
    }

    static bool IsBoots(CommodityInfo info) =>
        info.Type == CommodityType.Move && info.SynthesisIndexs.Any(static part => part > 0);

    /// <summary>
    /// Returns the win rate of the team with the piece. Plays until the rate is surely above the limit or probably
    /// below it, or until <paramref name="maxCount"/> matches. Both teams of each line-up get the piece once.
    /// </summary>
    static (double Percent, int Count) GetWins(Content content, int maxCount, int seed, CommodityInfo piece)
    {
        int wins = 0, count = 0;
        while (true)
        {
            int step = Math.Min(MatchesPerStep, maxCount - count);
            wins += Enumerable.Range(count, step).AsParallel().Count(i => IsWon(content, seed, i, piece));
            count += step;
            double percent = 100.0 * wins / count;
            double margin = GetMargin(MaxWins, count);
            if (count == maxCount || percent > MaxWins + margin || percent < MaxWins - margin / 2)
                return (percent, count);
        }
    }

    static bool IsWon(Content content, int seed, int match, CommodityInfo piece)
    {
        int team = match / 2 % 2;
        int[] heroes = BalanceCommand.DrawHeroes(content, seed, match, -1);
        return WatchedMatch.Play(content, seed + match / 2, heroes, BalanceCommand.MaxMinutes,
            prepare: frame => BuyFirst(frame, team, piece)).Winner == team;
    }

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
