using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Everything before play begins: confirmation, hero selection, bots for empty seats, and a short countdown.
/// </summary>
public sealed partial class LobbySystem : GameSystem, ISignalOnPlayerDataSet
{
    /// <summary>Seconds between hero selection and the start of play.</summary>
    public const int PrepareTime = 5;

    /// <summary>Seconds after which bots fill the empty seats.</summary>
    static readonly Fp BotFillTime = (Fp)0.2;

    /// <summary>Seconds after which the tutorial chooses the heroes.</summary>
    static readonly Fp TutorialTime = Fp.SafeDiv(1, 3);

    /// <summary>If the teams take turns: seconds that a turn lasts.</summary>
    static readonly Fp TurnTime = 20;

    /// <summary>If the teams take turns: seconds before the end of a turn at which missing heroes are chosen.</summary>
    static readonly Fp AutomaticChoiceTime = 1;

    /// <summary>If the teams take turns: seconds of hero selection after which no turn begins.</summary>
    static readonly Fp LastTurnStart = 80;

    public override void OnInit(Frame frame)
    {
        ref var global = ref frame.Global;
        global.Status = frame.Config.Mode.Opponents == Opponents.Strangers ? GamePlayStatus.ConfirmStartGame
            : GamePlayStatus.Lobby;
        frame.Disable<GameplaySystems>();
        frame.Disable<GameControlSystem>();
        frame.Disable<NavigationSystem>();
        global.Towers(0) = frame.LanePaths.TowerCount;
        global.Towers(1) = frame.LanePaths.TowerCount;
        global.ChangeAiHeroSelectRandomTime = frame.Random.Next((Fp)1.5, 3);
        for (int team = 0; team < Globals.Teams; team++) global.Bots(team) = frame.NewList<RuntimePlayerData>();
        global.CompleteBanPickPlayer = frame.NewList<int>();
        global.CallbackPlayers = frame.NewMap<int, RuntimePlayerData>();
        global.LockedPlayers = frame.NewMap<int, RuntimePlayerData>();
        global.HelpSelectedHeroIndexes = frame.NewList<int>();
    }

    public override void Update(Frame frame)
    {
        ref var global = ref frame.Global;
        global.GameTime += frame.DeltaTime;
        if (global.Status == GamePlayStatus.Prepare)
        {
            if (global.GameTime > PrepareTime) StartGame(frame);
        }
        else if (global.isBanPick) UpdateTurns(frame);
        else RunSelection(frame);
    }

    static void RunSelection(Frame frame)
    {
        ref var global = ref frame.Global;
        var config = frame.Config;
        if (config.Mode.Opponents == Opponents.Strangers)
        {
            if (global.Status == GamePlayStatus.ConfirmStartGame) HandleRefusals(frame);
            if (config.AiPlayerCount + global.ConfirmStartGameCount < config.PlayersCount) return;
            // The last confirmation has come too late: some players have left the match.
            if (global.Status == GamePlayStatus.ConfirmStartGame && global.GameTime > config.ConfirmTime) return;
            if (global.Status == GamePlayStatus.ConfirmStartGame)
            {
                global.GameTime = 0;
                global.Status = GamePlayStatus.Lobby;
                global.BanPickStep = 1;
                global.BanPickTime = TurnTime;
                global.isBanPick = config.MatchModeType == MatchModeType.LadderMatching;
                BanPick(frame);
            }
        }
        bool isTimeOver = global.GameTime >= config.LobbyTime;
        if (isTimeOver || HaveAllLocked(frame))
        {
            if (!isTimeOver) ChooseBotHeroes(frame);
            EnterPrepare(frame);
            return;
        }
        if (global.GameTime >= TutorialTime && frame.IsTutorial) SetUpTutorial(frame);
        Fp remainingTime = config.LobbyTime - global.GameTime;
        if (config.IsClone && remainingTime > 0 && remainingTime <= frame.DeltaTime) ConfirmCloneHeroes(frame);
        if (!config.IsFillAi || global.GameTime <= BotFillTime) return;
        if (global.GameTime <= BotFillTime + frame.DeltaTime) SetAiPlayer(frame);
        else if (global.Status == GamePlayStatus.Lobby && global.ChangeAiHeroSelectRandomTime != 0)
        {
            ChangeBotHeroes(frame);
            UpdateAiPlayers(frame);
        }
    }

    /// <summary>
    /// Ends the confirmation once a player declines, so that the other players needn't wait. Players who have confirmed
    /// can't decline.
    /// </summary>
    static void HandleRefusals(Frame frame)
    {
        ref var global = ref frame.Global;
        if (global.GameTime >= frame.Config.ConfirmTime) return;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerCommand(slot) is SurrenderCommand { IsRefuse: true }
                && frame.GetPlayerData(slot) is { IsConfirmStartGame: false })
                global.RefusedBy |= 1 << slot;
        if (global.RefusedBy != 0) global.GameTime = frame.Config.ConfirmTime;
    }

    /// <summary>
    /// Whether the match was cancelled because of this player. That is a player who declined or, if nobody declined,
    /// who didn't confirm in time.
    /// </summary>
    public static bool HasCancelled(Frame frame, int slot) =>
        frame.Global.RefusedBy != 0 ? (frame.Global.RefusedBy & (1 << slot)) != 0
            : frame.GetPlayerData(slot) is { IsConfirmStartGame: false };

    /// <summary>
    /// Whether hero selection can end early, because all players have locked a hero. Players who are still connecting
    /// must lock one, too, but bots needn't. In clone mode, hero selection always takes the full time. The tutorial
    /// chooses the heroes itself.
    /// </summary>
    static bool HaveAllLocked(Frame frame)
    {
        var config = frame.Config;
        if (config.IsClone || frame.IsTutorial
            || config.IsFillAi && frame.Global.GameTime <= BotFillTime + frame.DeltaTime) return false;
        int playerCount = 0;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            if (!player.Lock) return false;
            playerCount++;
        }
        return playerCount > 0 && playerCount + config.AiPlayerCount >= config.PlayersCount;
    }

    /// <summary>Ends hero selection, and starts the countdown to play.</summary>
    static void EnterPrepare(Frame frame)
    {
        frame.Global.GameTime = 0;
        DetectPlayerHeroes(frame);
        frame.Global.Status = GamePlayStatus.Prepare;
    }

    static void SetUpTutorial(Frame frame)
    {
        var firstMatches = FirstMatches.Of(frame);
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { HeroIndex: -1 } player)
                frame.SetPlayerData(slot, WithHero(frame, player, firstMatches.Learner));
        foreach (ref var bot in frame.Open(frame.Global.Bots(1)))
        {
            GiveHero(frame, ref bot, firstMatches.Opponent);
            bot.Lock = true;
        }
        EnterPrepare(frame);
        foreach (var entity in frame.With<TowerData, CharacterData>().SkipCulled())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            // The player's own buildings must not fall, and the enemy's fall soon.
            Fp health = unit.TeamID == 0 ? 1_000_000 : 1000;
            unit.BaseStats.Health.Value = health;
            unit.BaseStats.Health.MaxValue = health;
            // These resistances are lower than usual, because the player attacks the towers alone.
            unit.BaseStats.PhysicalResistance.Value = 900;
            unit.BaseStats.MagicResistance.Value = 900;
        }
    }

    /// <summary>From time to time, lets a random bot change or lock its hero, as players do.</summary>
    static void ChangeBotHeroes(Frame frame)
    {
        if (frame.Config.MatchModeType == MatchModeType.Practice)
        {
            ChangeAIHeroSelect(frame, 1, 0, true);
            return;
        }
        ref var global = ref frame.Global;
        Fp period = global.ChangeAiHeroSelectRandomTime;
        Fp time = global.GameTime;
        // Bots can change their heroes in the tick after each of these times: 2 seconds, and every period before and
        // after that.
        const int referenceTime = 2;
        Fp changeTime = referenceTime + FpMath.Floor((time - referenceTime) / period) * period;
        if (changeTime >= time || time > changeTime + frame.DeltaTime) return;

        int leftBotCount = frame.Open(global.Bots(0)).Count;
        int rightBotCount = frame.Open(global.Bots(1)).Count;
        bool hasBots = leftBotCount + rightBotCount > 0;
        int team = leftBotCount > 0 ? 0 : 1;
        if (leftBotCount > 0 && rightBotCount > 0) team = frame.Random.Next(0, 2);
        int botCount = team == 0 ? leftBotCount : rightBotCount;
        int botIndex = hasBots ? frame.Random.Next(0, botCount) : 0;
        // Drawn in any case: without this draw, all later random numbers would change.
        bool isFixed = frame.Random.Next(Fp.Zero, 1) < Fp.SafeDiv(time, frame.Config.LobbyTime);
        if (hasBots) ChangeAIHeroSelect(frame, team, botIndex, isFixed);
    }

    /// <summary>Handles a new record of a player, and corrects the hero if the player can't have it.</summary>
    public void OnPlayerDataSet(Frame frame, int slot)
    {
        if (frame.GetPlayerData(slot) is not { } player) return;
        player = RemoveUnknownHero(frame, player);
        ref var global = ref frame.Global;
        bool isInTurns = global is { isBanPick: true, Status: GamePlayStatus.Lobby };
        player = isInTurns ? CheckTurn(frame, slot, player) : CheckChoice(frame, slot, player);
        if (!isInTurns) TakeHeroFromBots(frame, player);
        // Clients may send their record again, for example after reconnecting. A second record neither adds nor
        // withdraws a confirmation.
        if (frame.GetPreviousRecord(slot) is RuntimePlayer { IsConfirmStartGame: true })
            player = player with { IsConfirmStartGame = true };
        else if (player.IsConfirmStartGame) global.ConfirmStartGameCount++;

        var seats = frame.Open(global.CallbackPlayers);
        if (seats.Has(slot)) frame.Free(ref seats[slot].UnLockHero);
        seats.Set(slot, CreateSeat(frame, player));

        var lockedPlayers = frame.Open(global.LockedPlayers);
        if (lockedPlayers.Has(slot))
        {
            ref var choice = ref lockedPlayers[slot];
            // The player's hero was locked automatically, and the client may not know that yet.
            if (choice.Lock && !player.Lock)
                player = player with
                {
                    Lock = true, HeroIndex = choice.HeroIndex, BanPickTime = choice.BanPickTime,
                    IsBanPick = choice.IsBanPick, HeroPrototype = choice.HeroPrototype,
                };
            frame.SetPlayerData(slot, player);
            return;
        }
        frame.SetPlayerData(slot, player);
        if (!frame.IsVerified || !isInTurns || !player.Lock || frame.Open(global.CompleteBanPickPlayer).Contains(slot))
            return;
        frame.SetPlayerData(slot, player with { IsBanPick = false, BanPickTime = 0 });
        CompleteTurn(frame, slot);
    }

    void StartGame(Frame frame)
    {
        if (!frame.IsVerified) return;
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        frame.Enable<GameControlSystem>();
        frame.Enable<NavigationSystem>();
        frame.Global.Status = GamePlayStatus.Game;
        frame.Global.GameTime = 0;
        frame.Global.FarmingCellCenter = new(-10, 5);
        frame.Signals.CreateBots();
        frame.Events.GameStarted();
    }
}
