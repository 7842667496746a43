using Velmora.Client.Heroes;

namespace Velmora.Client.Rewards;

/// <summary>The player's chests. The server decides what they contain.</summary>
public static class TreasureChest
{
    static readonly PerPlayer<Task> opening = new(static () => Task.CompletedTask);

    public static ChestStage CurrentStage => ChestStage.Of(UserManager.Instance.Heirlooms);

    /// <summary>
    /// Number of chests that can be opened: the small ones for which the player has keys, and the big one if the player
    /// has opened all small chests of the stage.
    /// </summary>
    public static int OpenableCount => CurrentStage.Keys / ChestStage.KeysPerChest + (CurrentStage.IsFull ? 1 : 0);

    public static bool IsBusy => !opening.Value.IsCompleted;

    /// <summary>
    /// Opens all small chests for which the player has keys. If all small chests of the stage are open, opens the big
    /// one.
    /// </summary>
    /// <returns>the contents; null if no chest was opened, in which case the player keeps the keys</returns>
    public static async Task<(Outcome Outcome, IReadOnlyList<RewardInfo>? Contents)> Open()
    {
        if (IsBusy) return (Outcome.Refused, null);
        var request = TapDataStorage.Instance.Execute(new OpenChests(CurrentStage.Stage, CurrentStage.Opened));
        opening.Value = request;
        var (outcome, contents) = await request;
        return (outcome, contents == null
            ? null : [RewardInfo.Tickets(contents.Tickets),
                .. contents.Parts.Select(static part => RewardInheritInfo.Of(HeirloomSets.FindHeirloom(part.Id)!,
                    part.Count))]);
    }
}
