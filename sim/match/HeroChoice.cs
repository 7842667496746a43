using Velmora.Engine;

namespace Velmora.Sim;

// Heroes of players and bots. A hero is identified by its index in the match settings; -1 is none.
public sealed partial class LobbySystem
{
    const int MaxHeroes = 256;

    /// <summary>Maximum number of bots in a team: the length of the arrays in Globals.</summary>
    const int MaxBots = 3;

    /// <summary>User ID by which the client recognises bots.</summary>
    public const string BotUserId = "-1";

    static bool IsHero(Frame frame, int index) =>
        index >= 0 && index < frame.Config.BotPrototypes.Length && index < frame.Config.BotName.Length;

    /// <summary>
    /// Returns a player's record without its hero if that hero doesn't exist. Modified clients can send any number.
    /// </summary>
    static RuntimePlayer RemoveUnknownHero(Frame frame, RuntimePlayer player) =>
        player.HeroIndex == -1 || IsHero(frame, player.HeroIndex) ? player
            : player with { HeroIndex = -1, Lock = false };

    /// <summary>
    /// Returns a player's new record. If another player has the new hero or the player's choice is final, the record
    /// gets the previous hero. This happens when clients send their choices at the same time.
    /// </summary>
    static RuntimePlayer CheckChoice(Frame frame, int slot, RuntimePlayer player)
    {
        var previous = frame.GetPreviousRecord(slot) as RuntimePlayer ?? new();
        bool isFinal = previous.HeroIndex >= 0 && (previous.Lock || frame.Global.Status == GamePlayStatus.Prepare);
        if (previous.HeroIndex == player.HeroIndex) return player;
        bool isRejected = isFinal || !frame.Config.IsClone && IsTaken(frame, slot, player.TeamID, player.HeroIndex);
        return isRejected ? RestoreHero(player, previous) : player;
    }

    /// <summary>
    /// Whether another player has taken a hero. Team mates never play the same hero. Opponents can play the same hero,
    /// unless the teams take turns: a locked hero is then taken for both teams. Heroes of bots don't count, because a
    /// bot gives up its hero if a player wants it. In clone mode, this method isn't used.
    /// </summary>
    /// <param name="slot">player who wants the hero; a hero that this player has already chosen isn't taken</param>
    public static bool IsTaken(Frame frame, int slot, int team, int hero)
    {
        for (int other = 0; other < frame.PlayerCount; other++)
        {
            if (other == slot || frame.GetPlayerData(other) is not { HeroIndex: >= 0 } player) continue;
            bool blocksHero = player.TeamID == team || frame.Global.isBanPick && player.Lock;
            if (player.HeroIndex == hero && blocksHero) return true;
        }
        return false;
    }

    /// <summary>
    /// Returns the previous record with the player's new data, as far as it doesn't depend on the hero. New fields that
    /// don't must be added here.
    /// </summary>
    static RuntimePlayer RestoreHero(RuntimePlayer player, RuntimePlayer previous) => previous with
    {
        TeamID = player.TeamID, Nickname = player.Nickname, UserId = player.UserId, AvatrUrl = player.AvatrUrl,
        UnLockHero = player.UnLockHero, ClickToMove = player.ClickToMove,
        IsConfirmStartGame = player.IsConfirmStartGame, IsBanPick = player.IsBanPick, BanPickTime = player.BanPickTime
    };

    static RuntimePlayer WithHero(Frame frame, RuntimePlayer player, int hero)
    {
        if (!IsHero(frame, hero)) return player;
        return player with
        {
            HeroIndex = hero, HeroName = frame.Config.BotName[hero], HeroPrototype = frame.Config.BotPrototypes[hero],
        };
    }

    static void GiveHero(Frame frame, ref RuntimePlayerData seat, int hero)
    {
        if (!IsHero(frame, hero)) return;
        seat.HeroIndex = hero;
        seat.HeroName = QString64.Truncate(frame.Config.BotName[hero]);
        seat.HeroPrototype = frame.Config.BotPrototypes[hero];
    }

    /// <summary>Copies a player's record into the frame.</summary>
    static RuntimePlayerData CreateSeat(Frame frame, RuntimePlayer player)
    {
        var ownedHeroes = frame.NewList<int>();
        foreach (int hero in player.UnLockHero ?? [])
            if (IsHero(frame, hero) && frame.Open(ownedHeroes).Count < MaxHeroes) frame.Open(ownedHeroes).Add(hero);
        return new()
        {
            HeroIndex = player.HeroIndex, TeamID = player.TeamID, AI = player.AI, ClickToMove = player.ClickToMove,
            IsBanPick = player.IsBanPick, Lock = player.Lock, UnLockHero = ownedHeroes,
            HeroPrototype = player.HeroPrototype,
            BanPickTime = player.BanPickTime, HeroName = QString64.Truncate(player.HeroName),
            Nickname = QString64.Truncate(player.Nickname), UserId = QString64.Truncate(player.UserId),
        };
    }

    // ---- pools: lists from which a random hero is drawn

    /// <summary>Fills a pool with all heroes, and returns their number.</summary>
    /// <param name="includeNotDrawn">whether to include the heroes in <see cref="FirstMatches.NotDrawn"/></param>
    static int FillGeneralPool(Frame frame, Span<int> pool, bool includeNotDrawn)
    {
        int count = 0;
        var firstMatches = FirstMatches.Of(frame);
        for (int hero = 0; hero < Math.Min(frame.Config.BotPrototypes.Length, pool.Length); hero++)
            if (includeNotDrawn || firstMatches.CanBeRandom(hero)) AddHero(pool, ref count, hero);
        return count;
    }

    static int FillPool(Span<int> pool, ReadOnlySpan<int> heroes)
    {
        heroes.CopyTo(pool);
        return heroes.Length;
    }

    static void AddHero(Span<int> pool, ref int count, int hero)
    {
        pool[count] = hero;
        count++;
    }

    static void RemoveHero(Span<int> pool, ref int count, int hero)
    {
        int index = pool[..count].IndexOf(hero);
        if (index < 0) return;
        pool[(index + 1)..count].CopyTo(pool[index..]);
        count--;
    }

    /// <summary>
    /// Removes the heroes of players and bots from a pool, and returns the new number of heroes in it.
    /// </summary>
    /// <param name="onlyTeam">team whose heroes are removed; -1: both teams</param>
    static int RemoveTaken(Frame frame, Span<int> pool, int count, int onlyTeam = -1)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            int playerTeam = player.TeamID == 0 ? 0 : 1;
            if (onlyTeam < 0 || playerTeam == onlyTeam) RemoveHero(pool, ref count, player.HeroIndex);
        }
        for (int team = 0; team < Globals.Teams; team++)
            if (onlyTeam < 0 || team == onlyTeam)
                foreach (ref var bot in frame.Open(frame.Global.Bots(team))) RemoveHero(pool, ref count, bot.HeroIndex);
        return count;
    }

    /// <summary>
    /// Draws a random hero from a pool, and removes it from the pool. Returns -1 if the pool is empty.
    /// </summary>
    static int ChooseRandom(Frame frame, Span<int> pool, ref int count)
    {
        if (count == 0) return -1;
        int hero = pool[frame.Random.Next(0, count)];
        RemoveHero(pool, ref count, hero);
        return hero;
    }

    /// <summary>
    /// Draws a random hero that the player owns from a pool. If the player owns none of the heroes in the pool, draws
    /// any hero in the pool.
    /// </summary>
    static int ChooseRandomOwned(Frame frame, RuntimePlayer player, Span<int> pool, ref int count)
    {
        Span<int> ownedHeroes = stackalloc int[MaxHeroes];
        int ownedCount = 0;
        foreach (int hero in pool[..count])
            if (player.UnLockHero?.Contains(hero) == true) AddHero(ownedHeroes, ref ownedCount, hero);
        if (ownedCount == 0) return ChooseRandom(frame, pool, ref count);
        int chosenHero = ChooseRandom(frame, ownedHeroes, ref ownedCount);
        RemoveHero(pool, ref count, chosenHero);
        return chosenHero;
    }

    // ---- bots

    /// <summary>Fills the empty seats of both teams with bots. The bots have no hero yet.</summary>
    static void SetAiPlayer(Frame frame)
    {
        ref var global = ref frame.Global;
        for (int i = 0; i < MaxBots; i++)
        {
            global.BotHeroes(0)[i] = -1;
            global.BotHeroes(1)[i] = -1;
        }
        frame.Scratch.UsedNames.Clear();
        for (int team = 0; team < 2; team++)
        {
            int playerCount = 0;
            for (int slot = 0; slot < frame.PlayerCount; slot++)
                if (frame.GetPlayerData(slot)?.TeamID == team) playerCount++;
            var seats = frame.Open(global.Bots(team));
            for (int seat = playerCount; seat < Math.Min(frame.Config.TeamSize, MaxBots); seat++)
            {
                var name = QString64.Truncate(AIUserData.GetNick(frame));
                seats.Add(new() { HeroIndex = -1, TeamID = team, AI = true, UserId = BotUserId, Nickname = name });
            }
        }
    }

    /// <summary>Lets a bot choose a random hero.</summary>
    /// <param name="isFixed">whether the bot locks its hero instead if it already has one</param>
    static void ChangeAIHeroSelect(Frame frame, int team, int position, bool isFixed)
    {
        ref var global = ref frame.Global;
        var config = frame.Config;
        var firstMatches = FirstMatches.Of(frame);
        Span<int> pool = stackalloc int[MaxHeroes];
        bool usesFirstMatches = config.Mode
            is { BotStrength: BotSkill.ByExperience, Opponents: not Opponents.RoomMembers };
        int count;
        if (usesFirstMatches && config.TotalField < FirstMatches.Count)
            count = FillPool(pool, team == 0 ? firstMatches.Friends : firstMatches.Foes);
        else if (usesFirstMatches && config.MatchLevel == 2) count = FillPool(pool, firstMatches.Later);
        else count = FillGeneralPool(frame, pool, config.MatchModeType == MatchModeType.Practice);
        count = RemoveTaken(frame, pool, count);
        if ((uint)position >= MaxBots) return;
        ref bool isLocked = ref global.BotLocks(team)[position];
        ref int botHero = ref global.BotHeroes(team)[position];
        if (isLocked || count == 0) return;
        int hero = ChooseRandom(frame, pool, ref count);
        if (botHero == -1 || !isFixed) botHero = hero;
        else isLocked = true;
    }

    /// <summary>
    /// Takes a bot's hero away if a player of the same team has chosen it, even if the bot has locked the hero. The bot
    /// then chooses another one.
    /// </summary>
    static void TakeHeroFromBots(Frame frame, RuntimePlayer player)
    {
        if (player.HeroIndex < 0 || (uint)player.TeamID >= Globals.Teams || frame.Config.IsClone
            || frame.Global.Status != GamePlayStatus.Lobby) return;
        int position = 0;
        foreach (ref var bot in frame.Open(frame.Global.Bots(player.TeamID)))
        {
            if (bot.HeroIndex == player.HeroIndex)
            {
                bot.HeroIndex = -1;
                bot.Lock = false;
                frame.Global.BotHeroes(player.TeamID)[position] = -1;
                frame.Global.BotLocks(player.TeamID)[position] = false;
            }
            position++;
        }
    }

    /// <summary>Lets the bots that have no hero yet choose one, because hero selection ends.</summary>
    static void ChooseBotHeroes(Frame frame)
    {
        for (int team = 0; team < 2; team++)
            for (int i = 0; i < frame.Open(frame.Global.Bots(team)).Count; i++)
            {
                ref int botHero = ref frame.Global.BotHeroes(team)[i];
                if (botHero != -1) continue;
                ChangeAIHeroSelect(frame, team, i, isFixed: false);
                UpdateAiPlayers(frame);
            }
    }

    /// <summary>Copies the heroes that the bots have chosen into their records.</summary>
    static void UpdateAiPlayers(Frame frame)
    {
        ref var global = ref frame.Global;
        for (int team = 0; team < Globals.Teams; team++)
            UpdateTeam(frame, global.Bots(team), global.BotHeroes(team), global.BotLocks(team));

        static void UpdateTeam(Frame frame, ListOf<RuntimePlayerData> seats, in Array3<int> heroes,
            in Array3<bool> locks)
        {
            int i = 0;
            foreach (ref var seat in frame.Open(seats))
            {
                if (heroes[i] != -1)
                {
                    GiveHero(frame, ref seat, heroes[i]);
                    seat.Lock = locks[i];
                }
                i++;
            }
        }
    }

    // ---- the end of hero selection

    /// <summary>Gives a hero to every player and bot without one.</summary>
    static void DetectPlayerHeroes(Frame frame)
    {
        ref var global = ref frame.Global;
        var config = frame.Config;
        var firstMatches = FirstMatches.Of(frame);
        Span<int> pool = stackalloc int[MaxHeroes], easyPool = stackalloc int[MaxHeroes];
        bool isQuickMatch = config.MatchModeType == MatchModeType.Matching;
        bool isFirstMatch = isQuickMatch && config.TotalField == 0;
        int count = isQuickMatch && config.TotalField >= FirstMatches.Count && config.MatchLevel == 2
            ? FillPool(pool, firstMatches.Later)
            : FillGeneralPool(frame, pool, config.MatchModeType == MatchModeType.Practice || config.IsClone);
        count = RemoveTaken(frame, pool, count);
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            if (player.HeroIndex != -1)
            {
                frame.SetPlayerData(slot, player with { Lock = true });
                continue;
            }
            int hero = ChooseRandomOwned(frame, player, pool, ref count);
            frame.SetPlayerData(slot, WithHero(frame, player, hero));
        }

        for (int team = 0; team < Globals.Teams; team++)
        {
            int easyCount = FillPool(easyPool, team == 0 ? firstMatches.Friends : firstMatches.Foes);
            easyCount = RemoveTaken(frame, easyPool, easyCount, team);
            foreach (ref var bot in frame.Open(global.Bots(team)))
            {
                if (bot.HeroIndex != -1) continue;
                int hero = isFirstMatch
                    ? ChooseRandom(frame, easyPool, ref easyCount) : ChooseRandom(frame, pool, ref count);
                GiveHero(frame, ref bot, hero);
            }
        }
    }

    /// <summary>
    /// In clone mode, sets the hero that all players of a team get. It is the first hero that two of them have chosen
    /// or, if there is none, a random one of their choices.
    /// </summary>
    static void ConfirmCloneHeroes(Frame frame)
    {
        if (!frame.Config.IsClone) return;
        Span<int> allHeroes = stackalloc int[MaxHeroes], choices = stackalloc int[2 * Frame.MaxPlayers];
        int count = FillGeneralPool(frame, allHeroes, includeNotDrawn: true);
        int count0 = 0, count1 = 0;
        var team0 = choices[..Frame.MaxPlayers];
        var team1 = choices[Frame.MaxPlayers..];
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            int hero = player.HeroIndex != -1 ? player.HeroIndex : allHeroes[frame.Random.Next(0, count)];
            if (player.TeamID == 0) AddHero(team0, ref count0, hero);
            else AddHero(team1, ref count1, hero);
        }
        SetTeamHero(frame, 0, team0[..count0]);
        SetTeamHero(frame, 1, team1[..count1]);

        static void SetTeamHero(Frame frame, int team, ReadOnlySpan<int> choices)
        {
            if (choices.Length == 0) return;
            int hero = choices[frame.Random.Next(0, choices.Length)];
            for (int i = 1; i < choices.Length; i++)
                if (choices[..i].Contains(choices[i]))
                {
                    hero = choices[i];
                    break;
                }
            for (int slot = 0; slot < frame.PlayerCount; slot++)
            {
                if (frame.GetPlayerData(slot) is not { } player || player.TeamID != team) continue;
                var skin = player.HeroIndex == hero ? player.HeroPrototype : frame.Config.BotPrototypes[hero];
                frame.SetPlayerData(slot, WithHero(frame, player, hero) with { HeroPrototype = skin, Lock = true });
                frame.Events.ConfirmCloneHero(PlayerRef.Of(slot), hero);
            }
        }
    }
}
