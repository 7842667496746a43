using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>What a hero has done in a match, apart from its frame: that is gone when answers of the server come.</summary>
/// <param name="Info">tells the hero, whatever he wore</param>
/// <param name="Worn">the prototype that he came as: a hero, or one of his skins</param>
/// <param name="Items">what he carries, place by place; 0: nothing</param>
/// <param name="Raise">what his player has put into the pot of a ladder match</param>
/// <param name="IsRemote">he fights at a distance</param>
public sealed record HeroResult(EntityRef Hero, int Team, string Nickname, string UserId, long Info, long Worn,
    int Level, Score Did, Fp TotalCoins, Fp Raise, int[] Items, bool IsRemote)
{
    /// <summary>How good he was; see <see cref="MatchScores.GetMvpScore"/>.</summary>
    public float Score { get; internal set; }

    /// <summary>The hero's, for tasks; 0: nobody has asked.</summary>
    public HeroType Role { get; init; }

    /// <summary>The house puts so many tickets into a ladder match's pot, for everybody.</summary>
    public const int FromHouse = 100;

    /// <summary>What stands for his player in the pot.</summary>
    public int Stake => FromHouse + Raise.FloorToInt;

    public static unsafe HeroResult Of(Frame frame, EntityRef hero)
    {
        var (unit, player) = (frame.Get<CharacterData>(hero), frame.Get<PlayerData>(hero));
        var carried = frame.Find<Inventory>(hero);
        var items = new List<int>();
        if (carried != null)
            foreach (ref var item in frame.Open(carried->Items)) items.Add(item.Index);
        return new(hero, unit.TeamID, player.Nickname.ToString(), player.UserId.ToString(), player.Info.Id,
            frame.Has<View>(hero) ? frame.Get<View>(hero).Prototype.Id : 0, unit.Level + 1, frame.Get<Score>(hero),
            unit.TotalCoins, player.RaiseCount, [.. items], Inventory.IsRemoteHero(frame, hero));
    }
}
