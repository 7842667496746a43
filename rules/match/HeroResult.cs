using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>
/// A hero's result in a match. It is a copy, because the frame of the match is deleted before the server responds.
/// </summary>
/// <param name="Info">identifies the hero, whatever skin it wears</param>
/// <param name="Worn">the prototype that was played: the hero itself, or one of its skins</param>
/// <param name="Did">the hero's statistics, such as kills and damage</param>
/// <param name="Items">the equipment by slot; 0 for an empty slot</param>
/// <param name="Raise">the tickets that the player has added to the pot of a ladder match</param>
/// <param name="IsRemote">whether the hero fights at a distance</param>
public sealed record HeroResult(EntityRef Hero, int Team, string Nickname, string UserId, long Info, long Worn,
    int Level, Score Did, Fp TotalCoins, Fp Raise, int[] Items, bool IsRemote)
{
    /// <summary>The rating of the hero's performance; see <see cref="MatchScores.GetMvpScore"/>.</summary>
    public float Score { get; internal set; }

    /// <summary>The hero's role, for tasks; 0 if it isn't known.</summary>
    public HeroType Role { get; init; }

    /// <summary>Tickets that the game adds to the pot of a ladder match for each player.</summary>
    public const int GameStake = 100;

    /// <summary>All tickets in the pot for this player: the game's and their own.</summary>
    public int Stake => GameStake + Raise.FloorToInt;

    public static unsafe HeroResult Of(Frame frame, EntityRef hero)
    {
        var unit = frame.Get<CharacterData>(hero);
        var player = frame.Get<PlayerData>(hero);
        var inventory = frame.Find<Inventory>(hero);
        var items = new List<int>();
        if (inventory != null)
            foreach (ref var item in frame.Open(inventory->Items)) items.Add(item.Index);
        return new(hero, unit.TeamID, player.Nickname.ToString(), player.UserId.ToString(), player.Info.Id,
            frame.Has<View>(hero) ? frame.Get<View>(hero).Prototype.Id : 0, unit.Level + 1, frame.Get<Score>(hero),
            unit.TotalCoins, player.RaiseCount, [.. items], Inventory.IsRemoteHero(frame, hero));
    }
}
