/*
 * Plays a duel between two clients to its end and checks that both finish in the same state. The
 * host enters first and passes the name of its room on through room; the guest waits for it and
 * then joins. Both go through Enter, which leads from the menu into the battle and adds the
 * checksum of the client's final state to the shared endChecksums.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>Two players in one process, each with their own client.</summary>
[Trait("Needs", "server")]
public sealed class DuelTests
{
    [Fact, Trait("Long", "")]
    public void Duel_ends_the_same_for_both_players_when_one_surrenders() => TestDevice.Play(async host =>
    {
        var room = new TaskCompletionSource<string>();
        var endChecksums = new HashSet<ulong>();
        var guestClient = host.RunOtherClient(async guest =>
        {
            await room.Task;
            await Enter(guest);
            await guest.Until(() => guest.IsShown("WinLogo"));
        });
        var match = await Enter(host);
        int hostSlot = match.LocalSlots[0];
        bool isBotPlaying = false;                        // if the machine is busy, a bot may play for the other client
        // Slots are 0 and 1, so 1 - hostSlot is the guest. Once a bot has played for it, the flag
        // stays set and the guest's position is not compared.
        match.TickVerified += frame =>
            isBotPlaying |= (frame.GetPlayerInputFlags(1 - hostSlot) & SlotTick.NotPresent) != 0;
        var hostStart = GetPosition(hostSlot);
        var guestStart = GetPosition(1 - hostSlot);
        host.Screen.App.Keys.PressKey(Key.Up);
        await host.Until(() => FpVec2.Distance(hostStart, GetPosition(hostSlot)) > 3);
        if (!isBotPlaying) Assert.Equal(guestStart, GetPosition(1 - hostSlot));
        Assert.NotNull(RoomNavigator.ReadSavedState(host.Screen.App.Preferences));
        await host.Press("settingBtn");
        await host.Press("surrenderBtn");
        await host.Press("confirmLabel");
        await host.Until(() => host.IsShown("DefeatLogo"));
        Assert.Null(RoomNavigator.ReadSavedState(host.Screen.App.Preferences));     // no match to return to
        await guestClient;
        // Equal checksums fall together in the set, so one entry means the same end. The guest is
        // awaited first so that its checksum is in.
        Assert.Single(endChecksums);

        FpVec2 GetPosition(int slot) =>
            match.Verified.Get<Transform2D>(HeroMovementSystem.GetHeroEntity(match.Verified, slot)).Position;

        async Task<Session> Enter(TestDevice device)
        {
            device.Show(new MainMenu());
            MenuManager.Instance!.PlayGame((int)MatchModeType.Solo);
            await device.Until(static () => MenuManager.Room != null);
            // Takes effect for the host alone; for the guest the name is already set, and the next
            // line compares it with the guest's own room.
            room.TrySetResult(MenuManager.Room!.Name);
            Assert.Equal(await room.Task, MenuManager.Room.Name);
            await device.Until(static () => MenuManager.Room.Players.Count(static player =>
                player.Properties.Get(PlayerProperties.Side, MenuManager.ObserverTeamId) < 2) == 2);
            if (device != host) await device.Press("start");              // in a duel, the guest can start, too
            await device.Until(() => device.IsShown("HeroesContainer"));
            var match = RunningMatches.Current!;
            bool hasEnded = false;
            match.TickVerified += frame =>
            {
                // Takes the first finished tick and no later one, so that both clients sum up the
                // same state.
                if (hasEnded || frame.Global.Status != GamePlayStatus.Finished) return;
                hasEnded = true;
                endChecksums.Add(frame.Checksum());
            };
            device.Screen.App.Stage.Tap(device.Screen.App.Scenes.All[^1].Root.Find("HeroesContainer").Children[0]);
            await device.Press("LockInButton");
            await device.Until(() => match.Verified.Global.Status >= GamePlayStatus.Game);
            return match;
        }
    });
}
