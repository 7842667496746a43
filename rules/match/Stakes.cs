using Velmora.Running;

namespace Velmora.Rules;

/// <summary>
/// Who gets what of a ladder match's pot. Winners double their stakes at most, the best loser gets a fifth back, and what is
/// less than ten goes to the best of a side. Where nobody has played, everybody has his raises back, and who stood around gets no
/// more than that. All machines have to split it alike, so this is reckoned in single precision.
/// </summary>
public sealed partial class MatchScores
{
    /// <summary>The share of his stake that the best loser gets back.</summary>
    public const float Comfort = .2f;

    /// <summary>What he gets out of the pot, less what he has put in.</summary>
    public int GetCashIncome(HeroResult hero)
    {
        int raised = hero.Raise.FloorToInt;
        if (!IsPlayed) return raised - hero.Stake;
        int won = 0, lost = 0, best = 0;
        foreach (var player in Heroes)
            if (player.Team == WinTeam) won += player.Stake;
            else
            {
                lost += player.Stake;
                if (IsBest(player)) best += player.Stake;
            }
        int comfort = (int)(Comfort * best), pot = won + lost - comfort, forWinners = Math.Min(2 * won, pot), forLosers = pot - forWinners;
        bool isWinner = hero.Team == WinTeam;
        int share = (int)(isWinner ? Exact(hero) / won * forWinners : Exact(hero) / lost * forLosers), payout = share / 10 * 10;
        if (IsBest(hero))
        {
            float rests = 0;
            foreach (var mate in Team(hero.Team))
                if (!IsBest(mate)) rests += (isWinner ? Exact(mate) / won * forWinners : forLosers * (Exact(mate) / lost)) % 10;
            payout = share + Round(rests);
            if (!isWinner && (payout += comfort) % 10 != 0) payout = Round(payout / 10f) * 10;
        }
        return (HasPlayed(hero) ? payout : Math.Min(payout, raised)) - hero.Stake;

        static float Exact(HeroResult player) => 100 + player.Raise.ToFloat();
    }

    /// <summary>What the match changes in his purse: what he gets, less what he has raised. The rest of his stake was the house's.</summary>
    public int GetTickets(HeroResult hero) => GetCashIncome(hero) + HeroResult.FromHouse;

    public int GetLocalInvestmentCash() => Own?.Stake ?? 0;
    [ForPartners] public int GetLocalCashIncome() => Own == null ? 0 : GetCashIncome(Own);

    static int Round(double number) => (int)Math.Round(number);
}
