using Velmora.Running;

namespace Velmora.Rules;

// Divides the pot of a ladder match. Winners get at most twice their stake, and the best loser gets a fifth back.
// Remainders below ten go to the best hero of each side. If the match wasn't really played, all players get their own
// tickets back, and players who were idle never get more than that. All machines must get the same result, so
// everything is calculated in single precision.
public sealed partial class MatchScores
{
    /// <summary>The share of the stake that the best loser gets back.</summary>
    public const float ConsolationShare = .2f;

    /// <summary>Returns what the player gets from the pot, minus the stake.</summary>
    public int GetCashIncome(HeroResult hero)
    {
        int addedTickets = hero.Raise.FloorToInt;
        if (!LastedLongEnough) return addedTickets - hero.Stake;
        int winnerStakes = 0, loserStakes = 0, bestLoserStakes = 0;
        foreach (var player in Heroes)
            if (player.Team == WinTeam) winnerStakes += player.Stake;
            else
            {
                loserStakes += player.Stake;
                if (IsBest(player)) bestLoserStakes += player.Stake;
            }
        int consolation = (int)(ConsolationShare * bestLoserStakes);
        int pot = winnerStakes + loserStakes - consolation;
        int forWinners = Math.Min(2 * winnerStakes, pot);
        int forLosers = pot - forWinners;
        bool isWinner = hero.Team == WinTeam;
        int share = (int)GetShare(hero);
        int payout = share / 10 * 10;
        if (IsBest(hero))
        {
            float remainders = 0;
            foreach (var teamMate in GetTeam(hero.Team))
                if (!IsBest(teamMate)) remainders += GetShare(teamMate) % 10;
            payout = share + Round(remainders);
            if (!isWinner) payout = Round((payout + consolation) / 10f) * 10;
        }
        return (CountsFor(hero) ? payout : Math.Min(payout, addedTickets)) - hero.Stake;

        float GetShare(HeroResult player) => isWinner
            ? GetExactStake(player) / winnerStakes * forWinners
            : GetExactStake(player) / loserStakes * forLosers;

        static float GetExactStake(HeroResult player) => HeroResult.GameStake + player.Raise.ToFloat();
    }

    /// <summary>
    /// Returns how many tickets the player wins or loses in total: what they get from the pot, minus what they have
    /// added to it.
    /// </summary>
    public int GetTickets(HeroResult hero) => GetCashIncome(hero) + HeroResult.GameStake;

    /// <summary>Returns the stake of the local hero: all tickets in the pot for this player.</summary>
    public int GetLocalInvestmentCash() => LocalHero?.Stake ?? 0;

    /// <summary>Returns what the local hero's player gets from the pot, minus the stake.</summary>
    [PartnerApi] public int GetLocalCashIncome() => LocalHero == null ? 0 : GetCashIncome(LocalHero);

    static int Round(double number) => (int)Math.Round(number);
}
