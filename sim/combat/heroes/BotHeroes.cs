using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Bots think here, before their heroes are steered like everybody else's; hits and pins are passed on to them.</summary>
static unsafe class BotHeroes
{
    /// <summary>Seconds: so long a bot thinks about giving up, and so long it doesn't for a person.</summary>
    const int LongestThought = 9, LoyalTime = 60;

    public static void Update(Frame frame, in Hero hero)
    {
        ref var unit = ref hero.Unit;
        if (unit.AiStartMoveTime == 0) unit.AiStartMoveTime = frame.Random.Next(2, 9);
        if (unit.SurrenderTime == 0) unit.SurrenderTime = DrawSurrenderTime(frame);
        if (!hero.Player.AITakeover || frame.Global.GameTime <= unit.AiStartMoveTime || !frame.Has<HFSMAgent>(hero.Entity)) return;

        if (hero.Player.IsAiDisable) hero.Abilities.IsAutoAttack = false;
        else HFSM.Update(frame, hero.Entity);
        var bot = frame.Find<AiConfig>(hero.Entity);
        if (bot != null)
        {
            frame.SetPlayerInput(hero.Slot, bot->Input);
            bot->Input.Clear();
        }
        if (unit.SurrenderTime > LongestThought) unit.SurrenderTime -= frame.DeltaTime;
        if (!SurrenderVotes.HasVote(unit) || !frame.Global.Vote(unit.TeamID).IsSurrender || unit.SurrenderTime > LongestThought) return;
        if (unit.SurrenderTime > 0) unit.SurrenderTime -= frame.DeltaTime;
        if (unit.SurrenderTime > 0) return;
        unit.SurrenderTime = DrawSurrenderTime(frame);
        SurrenderVotes.Vote(frame, hero.Entity, unit, hero.Player, true, false);
    }

    /// <summary>A bot plays on for somebody whose line has just broken, and gives up nothing in his place: he may be back in a minute.</summary>
    public static void StandIn(ref CharacterData unit) => unit.SurrenderTime = LongestThought + LoyalTime;

    static Fp DrawSurrenderTime(Frame frame) => frame.Random.Next(3, LongestThought + 1);

    public static void Hear(Frame frame, EntityRef origin, EntityRef target)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null || !frame.Has<CharacterData>(origin)) return;
        switch (unit->Type)
        {
            case UnitType.Minion when frame.Has<MinionAI>(origin):
                FpVec2 a = frame.Get<Transform2D>(origin).Position, b = frame.Get<Transform2D>(target).Position;
                frame.Global.FarmingCellCenter = new(Fp.FromRaw(a.X.Raw + b.X.Raw >> 1), Fp.FromRaw(a.Y.Raw + b.Y.Raw >> 1));
                break;
            case UnitType.Tower or UnitType.Base:
                frame.Signals.OnPinnedMessage(PinedMessageType.Defend, frame.Get<Transform2D>(target).Position, unit->TeamID);
                break;
            case UnitType.Hero when frame.Has<HFSMAgent>(target):
                if (frame.Has<PlayerData>(origin)) HFSM.TriggerEvent(frame, target, "OnDamageFromHero");
                else if (frame.Has<MinionAI>(origin)) HFSM.TriggerEvent(frame, target, "OnDamageFromMinion");
                break;
        }
    }

    public static void Hear(Frame frame, PinedMessageType type, FpVec2 position, int teamID)
    {
        if (teamID is 0 or 1)
        {
            if (type == PinedMessageType.Defend) frame.Global.DefendLocations[teamID] = position;
            else if (type == PinedMessageType.Attack) frame.Global.AttackLocations[teamID] = position;
        }
        Tell(frame, teamID, type == PinedMessageType.Attack ? "OnTagAttack" : "OnTagDefend");
    }

    /// <summary>For how many seconds bots remember where a player wants them: from one end of the garden to the other it takes nearly as long.</summary>
    const int CallTime = 30;

    /// <summary>An attack or a way back is over sooner; then they see for themselves.</summary>
    const int MoveTime = 8;

    /// <summary>Units by which a building has to lie behind a hero to be a shelter for him.</summary>
    const int Behind = 6;

    /// <summary>What is under attack is pinned again and again: a player's own pins are kept aside, so that nothing covers them.</summary>
    public static void Call(Frame frame, int team, FpVec2 place, int seconds = CallTime)
    {
        if (team is 0 or 1) frame.Global.Calls[team] = new() { Until = frame.Global.GameTime + seconds, Place = frame.Navigation.Nearest(place) };
    }

    /// <summary>The three signals speak to bots, too.</summary>
    public static void Heed(Frame frame, in Hero hero, InputMessageType signal)
    {
        int team = hero.Unit.TeamID;
        if (team is not (0 or 1) || hero.Unit.IsDead) return;
        var place = frame.Get<Transform2D>(hero.Entity).Position;
        switch (signal)
        {
            case InputMessageType.Gather:
                Call(frame, team, place);
                break;
            case InputMessageType.Attack:
                // Whoever is far away comes to the fight; at the front, and without one, to him who wants it.
                if (Gank.GetTarget(frame, hero.Entity, out var foe)) Call(frame, team, frame.Get<Transform2D>(foe).Position, MoveTime);
                else if (AIUtils.IsAtFront(frame, hero.Entity)) Call(frame, team, place, MoveTime);
                else frame.Global.Calls[team] = default;
                Tell(frame, team, "OnTagAttack");
                break;
            case InputMessageType.Defend:
                Call(frame, team, Shelter(frame, team, place), MoveTime);
                Tell(frame, team, "OnCollectiveRetreat");
                break;
        }
    }

    /// <summary>The foremost of the own buildings that lies behind a place.</summary>
    static FpVec2 Shelter(Frame frame, int team, FpVec2 place)
    {
        var home = frame.LanePaths.GetHeroSpawnPoint(team, 0);
        int tower = frame.Global.Towers(team);
        while (tower > 0 && FpVec2.Distance(home, frame.LanePaths.GetTowerPoint(team, tower)) > FpVec2.Distance(home, place) - Behind) tower--;
        return frame.LanePaths.GetTowerPoint(team, tower);
    }

    static void Tell(Frame frame, int team, string news)
    {
        foreach (var entity in frame.With<HFSMAgent, CharacterData>())
            if (frame.Get<CharacterData>(entity).TeamID == team) HFSM.TriggerEvent(frame, entity, news);
    }
}
