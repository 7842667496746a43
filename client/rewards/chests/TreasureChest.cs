using Velmora.Client.Heroes;

namespace Velmora.Client.Rewards;

/// <summary>The player's chests. What comes out is decided by the server.</summary>
public static class TreasureChest
{
    static readonly PerPlayer<Task> opening = new(static () => Task.CompletedTask);

    public static ChestStage Now => ChestStage.Of(UserManager.Instance.Gear);

    /// <summary>How many wait for him: small ones that his keys are enough for, and the big one of a full stage.</summary>
    public static int Waiting => Now.Keys / ChestStage.KeysOfChest + (Now.IsFull ? 1 : 0);

    public static bool IsBusy => !opening.Value.IsCompleted;

    /// <summary>All small ones that can be opened, or the big one of a full stage.</summary>
    /// <returns>what was in it; null: nothing was opened, and nothing is lost</returns>
    public static async Task<(Outcome Outcome, IReadOnlyList<RewardInfo>? Got)> Open()
    {
        if (IsBusy) return (Outcome.Refused, null);
        var doing = TapDataStorage.Instance.Do(new OpenChests(Now.Stage, Now.Opened));
        opening.Value = doing;
        var (outcome, got) = await doing;
        return (outcome, got == null
            ? null : [RewardInfo.Tickets(got.Tickets), .. got.Parts.Select(static part => RewardInheritInfo.Of(GearPage.Piece(part.Id)!, part.Count))]);
    }
}
