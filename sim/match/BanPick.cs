using Velmora.Engine;

namespace Velmora.Sim;

// Hero selection in ladder matches. The teams take turns: first one player of the left team chooses a hero, then two of
// the right team, two of the left team and one of the right team.
public sealed unsafe partial class LobbySystem
{
    static void UpdateTurns(Frame frame)
    {
        if (!frame.IsVerified) return;
        ref var global = ref frame.Global;
        if (global.BanPickTime > 0)
        {
            global.BanPickTime -= frame.DeltaTime;
            var seats = frame.Open(global.CallbackPlayers);
            for (int slot = 0; slot < frame.PlayerCount; slot++)
            {
                if (!seats.Has(slot) || frame.GetPlayerData(slot) is not { IsBanPick: true } player) continue;
                player = player with { BanPickTime = global.BanPickTime };
                frame.SetPlayerData(slot, player);
                ref var seat = ref seats[slot];
                if (global.BanPickTime < AutomaticChoiceTime && !seat.Lock)
                    HelpSelectionHero(frame, slot, player, seat.HeroIndex);
            }
            return;
        }
        int doneCount = frame.Open(global.CompleteBanPickPlayer).Count;
        if (doneCount != global.ConfirmStartGameCount && global.GameTime < LastTurnStart)
            StartNextTurn(frame, doneCount);
        else EnterPrepare(frame);
    }

    static void StartNextTurn(Frame frame, int doneCount)
    {
        ref var global = ref frame.Global;
        switch (doneCount)
        {
            case 1: global.BanPickStep = 2; break;
            case 3: global.BanPickStep = 3; break;
            case 5: global.BanPickStep = 4; break;
        }
        global.BanPickTime = TurnTime;
        BanPick(frame);
    }

    /// <summary>Marks the players whose turn it is.</summary>
    static void BanPick(Frame frame)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { } player) frame.SetPlayerData(slot, WithTurn(frame, slot, player));
    }

    /// <summary>
    /// Returns the player's record with the current turn: whether it is the player's turn, and the seconds left.
    /// </summary>
    static RuntimePlayer WithTurn(Frame frame, int slot, RuntimePlayer player)
    {
        bool isLeft = player.TeamID == 0;
        int positionInTeam = 0;
        for (int other = 0; other < slot; other++)
        {
            if (frame.GetPlayerData(other) is not { } record) continue;
            bool isOtherLeft = record.TeamID == 0;
            if (isOtherLeft == isLeft) positionInTeam++;
        }
        // number of the turn, whether it is the left team, position in the team
        var turn = ((int)frame.Global.BanPickStep, isLeft, positionInTeam);
        bool isTurn = turn is (1, true, 0) or (2, false, 0 or 1) or (3, true, 1 or 2) or (4, false, 2)
            && !frame.Open(frame.Global.CompleteBanPickPlayer).Contains(slot);
        return player with { IsBanPick = isTurn, BanPickTime = isTurn ? frame.Global.BanPickTime : 0 };
    }

    /// <summary>
    /// Returns a player's new record. If it isn't the player's turn or the hero is taken, the record gets the previous
    /// hero.
    /// </summary>
    static RuntimePlayer CheckTurn(Frame frame, int slot, RuntimePlayer player)
    {
        var previous = frame.GetPreviousRecord(slot) as RuntimePlayer ?? new();
        player = WithTurn(frame, slot, player);
        bool isAllowed = !previous.Lock && player.IsBanPick && !IsTaken(frame, slot, player.TeamID, player.HeroIndex);
        bool isUnchanged = previous.Lock && player.HeroIndex == previous.HeroIndex;
        if (!isAllowed && !isUnchanged) return RestoreHero(player, previous);
        return player with { Lock = player.Lock || previous.Lock };
    }

    /// <summary>
    /// Ends the turn of a player who hasn't locked a hero. The player keeps the last choice if that hero isn't taken.
    /// Otherwise the player gets a random hero that they own.
    /// </summary>
    static void HelpSelectionHero(Frame frame, int slot, RuntimePlayer player, int hero)
    {
        ref var global = ref frame.Global;
        if (hero < 0 || IsTaken(frame, slot, player.TeamID, hero))
        {
            Span<int> pool = stackalloc int[MaxHeroes];
            int count = 0;
            var seats = frame.Open(global.CallbackPlayers);
            var playerSeat = seats.Find(slot);
            if (playerSeat != null)
                foreach (int ownedHero in frame.Open(playerSeat->UnLockHero))
                    if (count < MaxHeroes) AddHero(pool, ref count, ownedHero);
            foreach (ref var seat in seats) RemoveHero(pool, ref count, seat.Value.HeroIndex);
            foreach (int index in frame.Open(global.HelpSelectedHeroIndexes)) RemoveHero(pool, ref count, index);
            if (count == 0)
            {
                // Other players have taken all heroes that this player owns. The player gets another hero when hero
                // selection ends.
                frame.SetPlayerData(slot, player with { IsBanPick = false, BanPickTime = 0 });
                CompleteTurn(frame, slot);
                return;
            }
            hero = pool[frame.Random.Next(0, count)];
            frame.Open(global.HelpSelectedHeroIndexes).Add(hero);
            player = WithHero(frame, player, hero);
            frame.SetPlayerData(slot, player);
        }
        var lockedPlayers = frame.Open(global.LockedPlayers);
        if (lockedPlayers.Has(slot)) return;
        player = player with { Lock = true, IsBanPick = false, BanPickTime = 0 };
        frame.SetPlayerData(slot, player);
        frame.Events.BPConfirmHero(QString64.Truncate(player.UserId), hero);
        CompleteTurn(frame, slot);
        AddLockedPlayer(frame, slot, frame.GetPlayerData(slot)!);       // CompleteTurn may have changed the record
    }

    static void CompleteTurn(Frame frame, int slot)
    {
        var finishedSlots = frame.Open(frame.Global.CompleteBanPickPlayer);
        if (!finishedSlots.Contains(slot)) finishedSlots.Add(slot);
        if (finishedSlots.Count == frame.Global.ConfirmStartGameCount) EnterPrepare(frame);
        else if (finishedSlots.Count is 1 or 3 or 5) StartNextTurn(frame, finishedSlots.Count);
    }

    static void AddLockedPlayer(Frame frame, int slot, RuntimePlayer player) =>
        frame.Open(frame.Global.LockedPlayers).Set(slot, new()
        {
            HeroIndex = player.HeroIndex, IsBanPick = player.IsBanPick, HeroPrototype = player.HeroPrototype,
            BanPickTime = player.BanPickTime, HeroName = QString64.Truncate(player.HeroName), Lock = true,
        });
}
