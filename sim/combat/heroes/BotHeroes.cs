using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Turns the bots' decisions into input for their heroes. Also notifies bots of hits, pins and calls.
/// </summary>
static unsafe class BotHeroes
{
    /// <summary>Maximum time that a bot takes to vote on a surrender.</summary>
    const int MaxVoteSeconds = 9;

    /// <summary>Seconds for which a bot doesn't vote after it has taken over from a player.</summary>
    const int TakeOverVoteDelay = 60;

    public static void Update(Frame frame, in Hero hero)
    {
        ref var unit = ref hero.Unit;
        if (unit.AiStartMoveTime == 0) unit.AiStartMoveTime = frame.Random.Next(2, 9);
        if (unit.SurrenderTime == 0) unit.SurrenderTime = DrawSurrenderTime(frame);
        if (!hero.Player.AITakeover || frame.Global.GameTime <= unit.AiStartMoveTime
            || !frame.Has<HFSMAgent>(hero.Entity)) return;

        if (hero.Player.IsAiDisable) hero.Abilities.IsAutoAttack = false;
        else HFSM.Update(frame, hero.Entity);
        var bot = frame.Find<AiConfig>(hero.Entity);
        if (bot != null)
        {
            frame.SetPlayerInput(hero.Slot, bot->Input);
            bot->Input.Clear();
        }
        VoteOnSurrender(frame, hero);
    }

    static void VoteOnSurrender(Frame frame, in Hero hero)
    {
        ref var unit = ref hero.Unit;
        // A bot that has taken over from a player waits first, even while no vote is open.
        if (unit.SurrenderTime > MaxVoteSeconds) unit.SurrenderTime -= frame.DeltaTime;
        if (unit.SurrenderTime > MaxVoteSeconds) return;
        // The rest of the time only passes during a vote.
        if (!SurrenderVotes.HasVote(unit) || !frame.Global.Vote(unit.TeamID).IsSurrender) return;
        if (unit.SurrenderTime > 0) unit.SurrenderTime -= frame.DeltaTime;
        if (unit.SurrenderTime > 0) return;
        unit.SurrenderTime = DrawSurrenderTime(frame);
        SurrenderVotes.Vote(frame, hero.Entity, unit, hero.Player, isAgree: true, isRefuse: false);
    }

    /// <summary>
    /// Delays the surrender vote of a bot that takes over from a disconnected player, because the player may be back in
    /// a minute.
    /// </summary>
    public static void BeginTakeOver(ref CharacterData unit) => unit.SurrenderTime = MaxVoteSeconds + TakeOverVoteDelay;

    static Fp DrawSurrenderTime(Frame frame) => frame.Random.Next(3, MaxVoteSeconds + 1);

    /// <summary>Notifies bots that a unit has hit another one.</summary>
    public static void HandleHit(Frame frame, EntityRef origin, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || !frame.Has<CharacterData>(origin)) return;
        switch (unit->Type)
        {
            case UnitType.Minion when frame.Has<MinionAI>(origin):
                var a = frame.Get<Transform2D>(origin).Position;
                var b = frame.Get<Transform2D>(target).Position;
                frame.Global.FarmingCellCenter =
                    new(Fp.FromRaw((a.X.Raw + b.X.Raw) >> 1), Fp.FromRaw((a.Y.Raw + b.Y.Raw) >> 1));
                break;
            case UnitType.Tower or UnitType.Base:
                var place = frame.Get<Transform2D>(target).Position;
                frame.Signals.OnPinnedMessage(PinedMessageType.Defend, place, unit->TeamID);
                break;
            case UnitType.Hero when frame.Has<HFSMAgent>(target):
                if (frame.Has<PlayerData>(origin)) HFSM.TriggerEvent(frame, target, "OnDamageFromHero");
                else if (frame.Has<MinionAI>(origin)) HFSM.TriggerEvent(frame, target, "OnDamageFromMinion");
                break;
        }
    }

    /// <summary>Notifies the bots of a team of a pin on the map.</summary>
    public static void HandlePin(Frame frame, PinedMessageType type, FpVec2 position, int teamID)
    {
        if (teamID is 0 or 1)
        {
            if (type == PinedMessageType.Defend) frame.Global.DefendLocations[teamID] = position;
            else if (type == PinedMessageType.Attack) frame.Global.AttackLocations[teamID] = position;
        }
        NotifyBots(frame, teamID, type == PinedMessageType.Attack ? "OnTagAttack" : "OnTagDefend");
    }

    /// <summary>Seconds for which bots follow a player's call. Crossing the whole map takes nearly as long.</summary>
    const int CallTime = 30;

    /// <summary>
    /// Seconds for which bots follow a call to attack or retreat. These actions take less time than crossing the map.
    /// </summary>
    const int MoveTime = 8;

    /// <summary>Minimum distance between a hero and a building behind it that gives the hero cover.</summary>
    const int CoverDistance = 6;

    /// <summary>
    /// Calls the bots of a team to a place. Calls are stored separately from pins, because buildings under attack set
    /// pins repeatedly, which would replace a call.
    /// </summary>
    public static void CallTeam(Frame frame, int team, FpVec2 place, int seconds = CallTime)
    {
        if (team is not (0 or 1)) return;
        frame.Global.Calls[team] = new()
        {
            Until = frame.Global.GameTime + seconds, Place = frame.Navigation.Nearest(place)
        };
    }

    /// <summary>Lets the bots of a player's team follow the player's signal to attack, retreat or gather.</summary>
    public static void FollowSignal(Frame frame, in Hero hero, InputMessageType signal)
    {
        int team = hero.Unit.TeamID;
        if (team is not (0 or 1) || hero.Unit.IsDead) return;
        var place = frame.Get<Transform2D>(hero.Entity).Position;
        switch (signal)
        {
            case InputMessageType.Gather:
                CallTeam(frame, team, place);
                break;
            case InputMessageType.Attack:
                // Bots join the player's fight. If there is none, they come to a player at the front.
                if (Gank.GetTarget(frame, hero.Entity, out var opponent))
                    CallTeam(frame, team, frame.Get<Transform2D>(opponent).Position, MoveTime);
                else if (AIUtils.IsAtFront(frame, hero.Entity)) CallTeam(frame, team, place, MoveTime);
                else frame.Global.Calls[team] = default;
                NotifyBots(frame, team, "OnTagAttack");
                break;
            case InputMessageType.Defend:
                CallTeam(frame, team, FindShelter(frame, team, place), MoveTime);
                NotifyBots(frame, team, "OnCollectiveRetreat");
                break;
        }
    }

    /// <summary>Returns the position of the team's foremost building behind a place.</summary>
    static FpVec2 FindShelter(Frame frame, int team, FpVec2 place)
    {
        var home = frame.LanePaths.GetHeroSpawnPoint(team, 0);
        int tower = frame.Global.Towers(team);
        Fp maxDistance = FpVec2.Distance(home, place) - CoverDistance;
        while (tower > 0 && FpVec2.Distance(home, frame.LanePaths.GetTowerPoint(team, tower)) > maxDistance) tower--;
        return frame.LanePaths.GetTowerPoint(team, tower);
    }

    static void NotifyBots(Frame frame, int team, string eventName)
    {
        foreach (var entity in frame.With<HFSMAgent, CharacterData>())
            if (frame.Get<CharacterData>(entity).TeamID == team) HFSM.TriggerEvent(frame, entity, eventName);
    }
}
