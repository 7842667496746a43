/*
 * Reports hero selection by comparing each closed tick with the status and player records kept
 * from the previous call, and printing only what changed. Frames must therefore arrive in order.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Prints how heroes are chosen, with the time since the lobby opened.</summary>
sealed class LobbyTimeline(Action<double, string> printLine)
{
    readonly RuntimePlayer?[] players = new RuntimePlayer?[Frame.MaxPlayers];
    /// <summary>
    /// Starts at -1 so that the first frame's status counts as new.
    /// </summary>
    GamePlayStatus phase = (GamePlayStatus)(-1);

    public void OnTickClosed(Frame frame)
    {
        // Tests the status of the previous call, so the tick that reaches Game still prints that
        // play begins.
        if (phase >= GamePlayStatus.Game) return;
        ref var global = ref frame.Global;
        bool isNew = global.Status != phase;
        phase = global.Status;
        if (isNew) Print(phase switch
        {
            GamePlayStatus.ConfirmStartGame => "waiting for confirmation",
            GamePlayStatus.Lobby => "hero selection begins",
            GamePlayStatus.Prepare => "hero selection ends",
            _ => "play begins",
        });
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            var (oldRecord, newRecord) = (players[slot], frame.GetPlayerData(slot));
            players[slot] = newRecord;
            if (newRecord == null || newRecord == oldRecord || phase >= GamePlayStatus.Game) continue;
            if (global.isBanPick && newRecord.IsBanPick && oldRecord is not { IsBanPick: true })
                Print($"  it is the turn of {newRecord.Nickname}");
            // Without an earlier record, -1 and unlocked stand in: a first record with hero 0 is
            // printed, one with -1 and no lock is not.
            if (newRecord.HeroIndex != (oldRecord?.HeroIndex ?? -1) || newRecord.Lock != (oldRecord?.Lock ?? false))
                Print($"  team {newRecord.TeamID}: {newRecord.Nickname} {(newRecord.Lock ? "takes" : "considers")} "
                    + $"hero {newRecord.HeroIndex}");
        }
        // Bots are listed just once, on the tick that enters Prepare.
        if (!isNew || phase != GamePlayStatus.Prepare) return;
        for (int team = 0; team < Globals.Teams; team++)
            foreach (ref var bot in frame.Open(global.Bots(team)))
                Print($"  team {bot.TeamID}: {bot.Nickname} takes hero {bot.HeroIndex}");

        // The cast keeps fractions: half a second's ticks give 0.5, not 0.
        void Print(string text) => printLine((double)frame.Tick / MatchPlan.TickRate, text);
    }
}
