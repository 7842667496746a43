using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Applies the input of players and bots to their heroes.</summary>
public sealed unsafe partial class HeroMovementSystem : GameSystem,
    ISignalCreateBots, ISignalOnPlayerDataSet, ISignalOnAttack, ISignalOnPinnedMessage
{
    /// <summary>Seconds without activity after which the player is warned and counts as idle.</summary>
    const int IdleTime = 30;

    public override void Update(Frame frame)
    {
        ref var match = ref frame.Global;
        if (match.Status == GamePlayStatus.Finished) return;
        for (int team = 0; team < Globals.Teams; team++)
            SurrenderVotes.ExpireVote(ref match.Vote(team), match.GameTime);
        UpdateTowerBaseProtectDuration(frame);
        SurrenderVotes.CountTeams(frame);    // before the commands, because a surrender vote needs the number of voters
        InputCommand(frame);
        foreach (var entity in frame.With<Transform2D, KCC, PlayerData, CharacterData, Abilities, Score>().SkipCulled())
            UpdateHero(frame, new(frame, entity));
    }

    void UpdateHero(Frame frame, in Hero hero)
    {
        BotHeroes.Update(frame, hero);
        var entity = hero.Entity;
        ref var unit = ref hero.Unit;
        ref var input = ref hero.Input;
        if (frame.GetPlayerCommand(hero.Slot) is PinnedMessage pin)
        {
            frame.Signals.OnPinnedMessage(pin.Type, pin.Position, unit.TeamID);
            BotHeroes.CallTeam(frame, unit.TeamID, pin.Position);
            frame.Events.Pin(hero.Player.Player, unit.TeamID, pin.Type, pin.Position);
        }
        hero.UpdateRecall();
        if (!frame.Config.IsSpawnMinion) ClearMinion(frame);            // practice mode can switch minions off

        unit.InputInfo.IsAttackMinion = input.IsAttackMinion == 1;
        unit.InputInfo.IsAttackTowerBase = input.IsAttackTowerBase == 1;
        if (unit.InputInfo.IsAttackMinion || unit.InputInfo.IsAttackTowerBase)
            hero.Abilities.LockTarget = EntityRef.None;
        if (unit.IsUnderAttack)
        {
            unit.IsUnderAttack = false;
            frame.Destroy(hero.Abilities.Recovery.CurrentProjectile);
            frame.Destroy(unit.RecoveryEntity);
        }
        if (!unit.IsDead)
        {
            UpdateIdleTime(frame, hero, input.Direction != 0);
            hero.Aim(input);
            hero.Cast(input);
        }
        if (input.cancelSkillId != 0) frame.Events.CancelSkill(entity, input.cancelSkillId - 1);
        hero.Steer(ref input);
        hero.LeaveObstacle();
    }

    public void CreateBots(Frame frame) => HeroCreation.CreateHeroes(frame);
    public void OnPlayerDataSet(Frame frame, int slot) => HeroCreation.HandleRecordChange(frame, slot);
    public void OnAttack(Frame frame, EntityRef origin, EntityRef target) => BotHeroes.HandleHit(frame, origin, target);
    public void OnPinnedMessage(Frame frame, PinedMessageType type, FpVec2 position, int teamID) =>
        BotHeroes.HandlePin(frame, type, position, teamID);

    /// <summary>
    /// Updates for how long the player has been idle. Only a hero that walks or uses an ability counts as active. Input
    /// alone doesn't count, because players could put something heavy on a key.
    /// </summary>
    static void UpdateIdleTime(Frame frame, in Hero hero, bool isSteered)
    {
        ref Fp idle = ref hero.Unit.HangUpCheckTime;
        bool walks = isSteered && frame.Get<KCC>(hero.Entity).Velocity != FpVec2.Zero;
        if (walks || frame.Tick - hero.Abilities.CurReleaseAbilityFrame <= 1)
        {
            idle = 0;
            return;
        }
        idle += frame.DeltaTime;
        if (idle > IdleTime) frame.Get<Score>(hero.Entity).HangUpTime += frame.DeltaTime;
        // The warning comes once.
        bool isLastTick = idle >= IdleTime - frame.DeltaTime && idle < IdleTime;
        if (isLastTick) frame.Events.HangUpPrompt(hero.Player.UserId);
    }

    /// <summary>Counts down the time for which towers and palaces take half damage.</summary>
    public static void UpdateTowerBaseProtectDuration(Frame frame)
    {
        ref var match = ref frame.Global;
        Fp deltaTime = frame.DeltaTime;
        for (int team = 0; team < Globals.Teams; team++)
        {
            if (match.TowerProtection(team) > 0) match.TowerProtection(team) -= deltaTime;
            if (match.BaseProtection(team) > 0) match.BaseProtection(team) -= deltaTime;
        }
    }

    /// <summary>Returns the hero in a player's slot, or none.</summary>
    public static EntityRef GetHeroEntity(Frame frame, int slot)
    {
        if (slot < 0) return EntityRef.None;
        foreach (var entity in frame.With<PlayerData>())
            if (frame.Get<PlayerData>(entity).Player.Slot == slot) return entity;
        return EntityRef.None;
    }

    /// <summary>Whether an enemy is in range.</summary>
    public static bool IsEnemyExistRange(Frame frame, EntityRef owner, in CharacterData unit, int range)
    {
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, range))
        {
            var other = frame.Find<CharacterData>(hit.Entity);
            if (other != null && hit.Entity != owner && other->TeamID != unit.TeamID) return true;
        }
        return false;
    }

    /// <summary>Removes all minions.</summary>
    public static void ClearMinion(Frame frame)
    {
        foreach (var entity in frame.With<Transform2D, CharacterData, MinionAI>().SkipCulled()) frame.Destroy(entity);
    }
}
