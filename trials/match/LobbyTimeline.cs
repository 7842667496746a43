using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Prints how heroes are chosen, with the time since the lobby opened.</summary>
sealed class LobbyTimeline(Action<double, string> write)
{
    readonly RuntimePlayer?[] players = new RuntimePlayer?[Frame.MaxPlayers];
    GamePlayStatus phase = (GamePlayStatus)(-1);

    public void OnTickClosed(Frame frame)
    {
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
            var (before, now) = (players[slot], frame.GetPlayerData(slot));
            players[slot] = now;
            if (now == null || now == before || phase >= GamePlayStatus.Game) continue;
            if (global.isBanPick && now.IsBanPick && before is not { IsBanPick: true })
                Print($"  it is the turn of {now.Nickname}");
            if (now.HeroIndex != (before?.HeroIndex ?? -1) || now.Lock != (before?.Lock ?? false))
                Print($"  team {now.TeamID}: {now.Nickname} {(now.Lock ? "takes" : "considers")} hero {now.HeroIndex}");
        }
        if (!isNew || phase != GamePlayStatus.Prepare) return;
        for (int team = 0; team < Globals.Teams; team++)
            foreach (ref var bot in frame.Open(global.Bots(team)))
                Print($"  team {bot.TeamID}: {bot.Nickname} takes hero {bot.HeroIndex}");

        void Print(string text) => write((double)frame.Tick / MatchPlan.TickRate, text);
    }
}
